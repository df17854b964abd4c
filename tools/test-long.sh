#!/usr/bin/env bash
# Lets a small network live for two weeks. They take less than an hour, on a machine that has little else to do.
# ORVEX_SPEED=200 lets them pass more slowly, and ORVEX_DAYS=3 makes them fewer.
set -euo pipefail
CDPATH='' cd -- "$(dirname -- "$0")/.."

tools/setup.sh
tools/build.sh long two_weeks_tests

TMPDIR=$(mktemp -d)
export TMPDIR
trap 'rm -rf "$TMPDIR"' EXIT
echo "Orvex: two weeks of six people begin"
build/long/tests/two_weeks_tests "$@"
