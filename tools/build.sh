#!/usr/bin/env bash
# build.sh PRESET [TARGET...]: configures the preset when needed, and builds.
set -euo pipefail
CDPATH='' cd -- "$(dirname -- "$0")/.."

preset=$1
shift
folder=build/$preset

mkdir -p build
foreign=$(find build ! -type l ! -writable -print -quit)
if [ -n "$foreign" ]; then
	echo "Somebody else has built here, perhaps you with sudo: you can't write $foreign." >&2
	printf 'This gives it back to you: sudo chown -R %q %q\n' "$(id -un)" "$PWD/build" >&2
	exit 1
fi

exec 9>"$folder.lock"
if ! flock --nonblock 9; then
	echo "Another build runs in this folder: waiting for its end"
	flock 9
fi

# ccache can't do without its folder.
ccache=${CCACHE_DIR:-${XDG_CACHE_HOME:-$HOME/.cache}/ccache}
if ! mkdir -p "$ccache" 2>/dev/null || [ ! -w "$ccache" ]; then
	export CCACHE_DISABLE=1
fi

if ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" 2>/dev/null; then
	cmake --fresh --preset "$preset" >/dev/null # it was made elsewhere, if at all
elif [ ! "$folder/build.ninja" -nt CMakePresets.json ]; then
	cmake --preset "$preset" >/dev/null
fi

# A compiler takes up to 600 MB. Where the memory is short for as many as there are processors, none would get on.
room=$(awk '/^MemAvailable:/ { print int($2 / 500000) }' /proc/meminfo)
if [ "$room" -lt "$(nproc)" ]; then
	export CMAKE_BUILD_PARALLEL_LEVEL="${CMAKE_BUILD_PARALLEL_LEVEL:-$((room > 0 ? room : 1))}"
fi
cmake --build "$folder" ${1:+--target "$@"}
