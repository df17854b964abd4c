#!/usr/bin/env bash
# Builds everything with the address and undefined-behaviour sanitizers, then runs all tests.
set -euo pipefail
CDPATH='' cd -- "$(dirname -- "$0")/.."

echo "Orvex: building with sanitizers, then running all tests"
tools/setup.sh --no-services strace xvfb openbox i2pd
tools/build.sh sanitize

# what a crashed test leaves behind goes too
TMPDIR=$(mktemp -d)
chmod a+x "$TMPDIR" # some tests play another user
export TMPDIR
trap 'rm -rf "$TMPDIR"' EXIT
# Memory that was freed is used again after 16 MB, not 256: some tests spent a third of their time on fresh
# memory.
export ASAN_OPTIONS=quarantine_size_mb=16
# more than there are processors, because some tests wait for most of their time
ctest --test-dir build/sanitize --parallel $(($(nproc) * 3 / 2)) --output-on-failure </dev/null
