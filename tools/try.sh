#!/usr/bin/env bash
# try.sh PROGRAMS: shows Orvex without any network, for whoever wants to see it first. Two people live in the folder
# PROGRAMS for as long as their windows are open. They know each other, and each one shares a small file.
set -euo pipefail
"$(dirname -- "$0")/screen.sh"
programs=$(CDPATH='' cd -- "$1" && pwd)

world=$(mktemp -d "$programs/try.XXXXXX")
trap 'trap "" INT TERM; set +e; kill $(jobs -p) 2>/dev/null; wait; rm -rf "$world"' EXIT
trap 'exit 130' INT TERM

# as PERSON PROGRAM [OPTION...] &: nothing of the real user's is read or changed
export XAUTHORITY=${XAUTHORITY:-$HOME/.Xauthority}
as() {
	exec env -u XDG_CONFIG_HOME -u XDG_DATA_HOME -u XDG_CACHE_HOME HOME="$world/$1" \
		"$programs/$2" --config-dir="$world/$1/.Orvex" "${@:3}" >"$world/$1/$2.log" 2>&1
}

wait_for() { # COMMAND...
	local end=$((SECONDS + 60))
	until "$@"; do
		if [ $SECONDS -gt $end ]; then
			tail -n 5 "$world"/*/*.log >&2
			exit 1
		fi
		sleep 0.1
	done
}

# move_in PERSON: gives him a home with a file. Orvex tells others at once of files that it knew when it started, but
# of new ones only after some minutes. So it gets to know this one first, without a router.
move_in() {
	local home=$world/$1/.Orvex
	mkdir -p "$home" "$world/$1/orvex Downloads"
	echo "Hello! $1" >"$world/$1/orvex Downloads/Greetings from $1.txt"
	cat >"$home/orvex.conf" <<-END
		[Pelda]
		Nick=$1
		NewVersionCheck=0
		[ExternalConnect]
		ECPort=0
		[i2p]
		I2PServerInternal=0
		I2PSamTcpPort=1
	END
	as "$1" orvexd --own-window &
	wait_for grep -qs "All new files are hashed" "$home/logfile"
	kill $!
	wait $! || true
	sed -i "s/^I2PSamTcpPort=1$/I2PSamTcpPort=$router_port/" "$home/orvex.conf"
}

start() {
	as "$1" orvexd &
	wait_for test -s "$world/$1/.Orvex/remoteaddress"
}

# A list of nodes with one in it: the version of its protocol, its number in Kad, and where it is reached.
write_node_of() {
	local home=$world/$1/.Orvex
	wait_for grep -qs ^udpPrivKey=. "$home/orvex.conf"
	wait_for test -s "$home/preferencesKad.dat"
	printf '\0\0\0\0\1\0\0\0\1\0\0\0\10'
	tail -c +3 "$home/preferencesKad.dat" | head -c 16
	sed -n 's/^udpPrivKey=//p' "$home/orvex.conf" | head -c 516 | tr -- '-~' '+/' | base64 -d
}

"$programs/orvex-router" 0 >"$world/router" &
wait_for grep -qs 127.0.0.1: "$world/router"
router_port=$(sed 's/.*127\.0\.0\.1:\([0-9]*\).*/\1/' "$world/router")
move_in Ann
move_in Bob
start Ann
write_node_of Ann >"$world/Bob/.Orvex/nodes.dat"
start Bob

as Ann orvexgui --own-daemon -title Ann -geometry 1000x700+0+0 &
ann=$!
as Bob orvexgui --own-daemon -title Bob -geometry 1000x700+300+150 &
bob=$!
cat <<-END
	Two windows open: Ann's at the upper left, and Bob's. Half a minute later each of them can find what the other one
	shares: choose "Searches", look for the word "greetings", and download it. To end it, close both windows.
END
wait $ann $bob || true
