#!/usr/bin/env bash
# own_window.sh PROGRAMS HOME [PROCESS]: opens the window of the orvexd that has its settings in the folder HOME, as
# soon as it is ready. It runs, or PROCESS becomes it. Then this one stays until the window is closed: it is no part
# of start.sh, whose arguments are links, too, and everybody on the machine can read those of a process.
set -euo pipefail
tools=$(CDPATH='' cd -- "$(dirname -- "$0")" && pwd)
programs=$1
home=$2
starting=${3:-}

waited=0
until [ -s "$home/remoteaddress" ]; do # orvexd takes remote controls while this file is there
	kill -0 "$starting" 2>/dev/null ||
		{ [ -e "$home/varkLock" ] && ! flock --shared --nonblock "$home/varkLock" true; } || exit 1
	sleep 0.1
	[ $((waited += 1)) -ne 100 ] ||
		echo "The window opens as soon as orvexd has its port. $home/logfile tells what is in its way." \
			"If orvexd has run since before an update, end it, and start Orvex again."
done
"$tools/window.sh" "$programs" --own-daemon --config-dir="$home"

if [ -n "$starting" ] && sleep 1 && [ -s "$home/remoteaddress" ] && # Ctrl-C ends both
	flock --shared --nonblock "$home/varkLockRGUI" true; then # an earlier window may still be open
	echo "The window is closed. Orvex goes on until you press Ctrl-C; \"make run\" brings the window back."
fi
