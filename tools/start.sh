#!/usr/bin/env bash
# start.sh PROGRAMS [OPTION...]: starts the Orvex that lies in the folder PROGRAMS for this user. The options go
# to orvexd.
#
# what is there                          what happens
# -------------------------------------  -----------------------------------------------------------------------
# a marker file beside the programs      settings and records lie there, and not in ~/.Orvex
# the option --config-dir=FOLDER or -c   they lie in that folder: an Orvex of its own
# an I2P router answers                  it is used
# none, and one is wanted here           Debian's i2pd is installed and runs: as a service, or for this user
# none, and one is wanted elsewhere      orvexd goes on trying
# this user's orvexd runs                it gets the links, and its window opens
# no settings yet                        orvexd takes a free port, and lets only this machine in
# settings whose port somebody else has  the window finds orvexd at another one, until the port is free
# a screen                               the window opens, and needs no password
# no screen                              orvexd alone; a new one asks for a password
set -euo pipefail

tools=$(CDPATH='' cd -- "$(dirname -- "$0")" && pwd)
programs=$(CDPATH='' cd -- "$1" && pwd)
shift

home=$HOME/.Orvex
if [ -e "$programs/thisIsOrvexConfigDir" ]; then
	home=$programs
	echo "The settings lie in $home, because the file thisIsOrvexConfigDir is there."
fi
before=
for option in "$@"; do
	case $before$option in
	--config-dir[=:]* | -c[=:]*) home=${option#*[=:]} ;;
	"--config-dir "* | "-c "*) home=$option ;;
	-c?*) home=${option#-c} ;;
	esac
	before=
	[[ $option != --config-dir && $option != -c ]] || before="$option "
done
has_screen=${DISPLAY:-}${WAYLAND_DISPLAY:-}

# setting GROUP KEY DEFAULT: what the settings say
setting() {
	local value
	value=$(awk -v group="[$1]" -v start="$2=" '
		{ sub(/\r$/, "") }
		/^\[/ { inside = $0 == group }
		inside && index($0, start) == 1 { value = substr($0, length(start) + 1) }
		END { print value }' "$home/orvex.conf" 2>/dev/null || true)
	echo "${value:-$3}"
}

# It holds this lock for as long as it lives. While one starts, don't ask: it could take us for another one.
orvexd_runs() {
	[ -e "$home/varkLock" ] && ! flock --shared --nonblock "$home/varkLock" true
}

router_host=127.0.0.1
if [ "$(setting i2p I2PServerInternal 1)" = 0 ]; then
	router_host=$(setting i2p I2PServerIP 127.0.0.1)
fi
"$tools/router.sh" "$home" "$router_host" "$(setting i2p I2PSamTcpPort 7656)" "$(setting i2p I2PProxyPort 4444)" || true

if orvexd_runs; then
	if [ $# -gt 0 ] || [ -z "$has_screen" ]; then
		"$programs/orvexd" "$@"
	fi
	[ -z "$has_screen" ] || "$tools/own_window.sh" "$programs" "$home"
	exit
fi

options=(--log-stdout "$@")
if [ -n "$has_screen" ]; then
	options+=(--own-window)
	rm -f "$home/remoteaddress" # a killed orvexd has left it
	"$tools/own_window.sh" "$programs" "$home" $$ &
elif [ -z "$(setting ExternalConnect ECPassword '')" ]; then
	options+=(--ec-config)
fi
# Each line of a crash report has this name. Users post it where they ask for help, and their home is called like
# them.
exec -a orvexd "$programs/orvexd" "${options[@]}"
