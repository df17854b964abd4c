#!/usr/bin/env bash
# router.sh HOME HOST PORT PROXY: sees to it that an I2P router answers at HOST:PORT, the address of its SAM
# bridge. Where none does on this machine, Debian's i2pd is installed. Without a service it runs for this user, as
# long as the orvexd with the folder HOME; PROXY is then the port of its web proxy.
set -euo pipefail

home=$1 host=$2 port=$3 proxy=$4

# shellcheck disable=SC2016 # the inner shell expands them
answers() {
	timeout --foreground 5 bash -c 'exec 3<>"/dev/tcp/$0/$1" && echo "HELLO VERSION MIN=3.0 MAX=3.0" >&3 &&
		read -r answer <&3 && [[ $answer == "HELLO REPLY "* ]]' "$host" "$port" 2>/dev/null
}

# wait_for_answer SECONDS
wait_for_answer() {
	local end=$((SECONDS + $1))
	until answers; do
		[ $SECONDS -lt $end ] || return 1
		sleep 0.2
	done
}

# How many seconds ago this machine's own i2pd was started. Fails when it doesn't run as a service.
service_age() {
	local up start
	if [ -d /run/systemd/system ]; then
		systemctl --quiet is-active i2pd || return
		start=$(systemctl show --property=ActiveEnterTimestampMonotonic --value i2pd) # microseconds
		read -r up _ </proc/uptime
		echo $((${up%.*} - start / 1000000))
	else
		[ -d "/proc/$(cat /run/i2pd/i2pd.pid 2>/dev/null || echo none)" ] || return
		echo $(($(date +%s) - $(stat -c %Y /run/i2pd/i2pd.pid)))
	fi
}

start_own() {
	local data=$home/i2pd
	(umask 077 && mkdir -p "$data")
	# Debian's AppArmor profile keeps the installed program out of this folder, but not a copy of it.
	cp --remove-destination "$(PATH=$PATH:/usr/sbin command -v i2pd)" "$data/i2pd"
	(
		trap '' HUP INT TERM # it outlives orvexd by a moment, however that ends
		exec 8>"$data/lock"
		flock 8
		rm -f "$data/log" # it would grow for ever
		setsid "$data/i2pd" --datadir="$data" --certsdir=/usr/share/i2pd/certificates \
			--log=file --logfile="$data/log" --http.enabled=false --socksproxy.enabled=false \
			--httpproxy.port="$proxy" --sam.enabled=true --sam.port="$port" &
		router=$!
		# This script's parent becomes orvexd, or starts one in the background, or has found one. That one holds the
		# lock for as long as it lives.
		tail --pid=$PPID -f /dev/null
		flock --shared "$home/varkLock" true
		kill $router
		for _ in {1..30}; do
			sleep 0.1
			kill -0 $router || exit
		done
		kill -KILL $router # some hang at their end
	) </dev/null >/dev/null 2>&1 &
}

if [ -e "$home/i2pd/lock" ] && flock --shared --nonblock "$home/varkLock" true; then
	# The one of the last run may still be ending. If it stays, another start is under way.
	flock --wait 5 "$home/i2pd/lock" true || true
fi
if answers; then
	exit
fi
if [[ $host != 127.* && $host != localhost ]]; then
	echo "No I2P router answers at $host:$port. Orvex goes on trying."
elif (exec 3<>"/dev/tcp/$host/$port") 2>/dev/null; then
	echo "No I2P router answers at port $port, but another program: I2PSamTcpPort in $home/orvex.conf names the port."
elif ! "$(dirname -- "$0")/setup.sh" i2pd; then
	echo "Orvex reaches nobody without an I2P router. It goes on trying."
elif age=$(service_age) && [ "$age" -lt 30 ] &&
	echo "Waiting for the SAM bridge of this machine's I2P router (i2pd), which has just been started" &&
	wait_for_answer $((30 - age)); then
	echo "The I2P router of this machine (i2pd) answers."
else
	if [ -n "$age" ]; then
		echo "This machine's I2P router (i2pd) has no SAM bridge at port $port, so Orvex brings one of its own. To use" \
			"that one, write \"enabled = true\" below \"[sam]\" in /etc/i2pd/i2pd.conf, and restart it."
	fi
	start_own
	if wait_for_answer 20; then
		echo "An I2P router (i2pd) runs for as long as Orvex."
	else
		echo "The I2P router doesn't start. $home/i2pd/log may tell why."
	fi
fi
