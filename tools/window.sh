#!/usr/bin/env bash
# window.sh PROGRAMS [OPTION...]: opens the window that lies in the folder PROGRAMS. The options go to orvexgui.
set -euo pipefail
root=$(CDPATH='' cd -- "$(dirname -- "$0")/.." && pwd)
programs=$(CDPATH='' cd -- "$1" && pwd)
shift

# Wayland takes a window's picture from the file that has the program's name. It stays out of the menus.
if [ -n "${WAYLAND_DISPLAY:-}" ]; then
	folder=${XDG_DATA_HOME:-$HOME/.local/share}/applications
	mkdir -p "$folder"
	cat >"$folder/orvexgui.desktop" <<-END
		[Desktop Entry]
		Type=Application
		Name=Orvex
		Exec="$programs/orvexgui" --own-daemon
		Icon=$root/src/gui/widgets/pictures/emblem.svg
		NoDisplay=true
	END
fi
exec -a orvexgui "$programs/orvexgui" "$@" # as start.sh starts orvexd
