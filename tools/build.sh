#!/usr/bin/env bash
# build.sh PRESET [TARGET...]: configures the preset when needed, and builds.
set -euo pipefail
cd "$(dirname "$0")/.."

preset=$1
shift
if [ ! "build/$preset/build.ninja" -nt CMakePresets.json ]; then
	cmake --preset "$preset" >/dev/null
fi
cmake --build "build/$preset" ${1:+--target "$@"}
