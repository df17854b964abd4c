#!/usr/bin/env bash
# run.sh [OPTION...]: builds Orvex and starts it for this user: start.sh tells how. The options go to orvexd.
set -euo pipefail
tools=$(CDPATH='' cd -- "$(dirname -- "$0")" && pwd)

programs=$tools/../build/release/bin

if [ ! -w "$tools/.." ] && [ -x "$programs/orvexd" ]; then
	echo "Orvex: starting what the owner of this folder has built"
else
	echo "Orvex: building, then starting it for $(id -un)"
	"$tools/setup.sh"
	screen=${DISPLAY:-}${WAYLAND_DISPLAY:-}
	"$tools/build.sh" release orvexd ${screen:+orvexgui}
fi
exec "$tools/start.sh" "$programs" "$@"
