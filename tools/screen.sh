#!/usr/bin/env bash
# screen.sh: fails, and says why, where no window can be shown.
if [ -z "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
	echo "This shows a window, so it needs a screen." >&2
	exit 1
fi
