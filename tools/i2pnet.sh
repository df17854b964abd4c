#!/usr/bin/env bash
# A private I2P network of real routers (i2pd), in a network namespace of its own: nothing gets out. As root.
#   i2pnet.sh up           eight routers; router I has its SAM bridge on 127.0.0.1, port 7656 + I, inside
#   i2pnet.sh run COMMAND  runs it inside
#   i2pnet.sh restart I    ends router I and starts it again
#   i2pnet.sh down         ends everything and leaves no trace
# I2PNET_DIR is the folder for all its files, and names the network. Routers 1 to 3 know the way for all others.
set -euo pipefail

folder=${I2PNET_DIR:?is not set}
namespace=${folder##*/}
routers=(1 2 3 4 5 6 7 8)

configure() {
	local is_guide=false
	[ "$1" -gt 3 ] || is_guide=true
	mkdir -p "$folder/$1"
	cat >"$folder/$1/i2pd.conf" <<-END
		log = file
		logfile = $folder/$1/log
		loglevel = warn
		host = 25.$1.0.1
		address4 = 25.$1.0.1
		port = $((20000 + $1))
		nat = false
		reservedrange = false
		netid = 77
		floodfill = $is_guide
		bandwidth = X
		[http]
		enabled = false
		[httpproxy]
		enabled = false
		[socksproxy]
		enabled = false
		[sam]
		enabled = true
		port = $((7656 + $1))
		[reseed]
		threshold = 0
		urls =
		yggurls =
		[addressbook]
		defaulturl = http://nothing.i2p/hosts.txt
		subscriptions = http://nothing.i2p/hosts.txt
		[ssu2]
		enabled = false
		[ntcp2]
		published = true
	END
}

# Routers crash now and then when a session ends. Then they begin anew, as a service would.
start() {
	setsid ip netns exec "$namespace" bash -c 'until "$@"; do sleep 1; done' start \
		i2pd --datadir="$folder/$1" --conf="$folder/$1/i2pd.conf" --tunconf=/dev/null \
		</dev/null >"$folder/$1/output" 2>&1 &
	echo $! >"$folder/$1/process" # and the number of the group
}

# Ends the routers that are named.
stop() {
	local processes=() process
	for i in "$@"; do
		process=$(cat "$folder/$i/process" 2>/dev/null) && processes+=("-$process")
	done
	kill -- "${processes[@]}" 2>/dev/null || true
	for process in "${processes[@]}"; do
		for _ in {1..50}; do
			kill -0 -- "$process" 2>/dev/null || continue 2
			sleep 0.1
		done
		kill -KILL -- "$process" 2>/dev/null || true
	done
}

# The name under which others keep a router's description: the hash of its identity, which stands in front.
name_of() {
	local certificate hash
	certificate=$(od -An -tu1 -j385 -N2 "$1" | awk '{ print $1 * 256 + $2 }')
	hash=$(head -c $((387 + certificate)) "$1" | sha256sum | cut -c1-64)
	# shellcheck disable=SC2001,SC2059 # the bytes are the format
	printf "$(sed 's/../\\x&/g' <<<"$hash")" | base64 | tr '+/' '-~'
}

introduce_all() {
	local name from to known
	for from in "${routers[@]}"; do
		name=$(name_of "$folder/$from/router.info")
		for to in "${routers[@]}"; do
			known=$folder/$to/netDb/r${name:0:1}
			mkdir -p "$known"
			[ "$from" = "$to" ] || cp "$folder/$from/router.info" "$known/routerInfo-$name.dat"
		done
	done
}

case ${1:-} in
up)
	ip netns add "$namespace"
	ip -n "$namespace" link set lo up
	for i in "${routers[@]}"; do
		ip -n "$namespace" addr add "25.$i.0.1/32" dev lo
		configure "$i"
		start "$i"
	done
	for i in "${routers[@]}"; do # each describes itself in its first seconds
		for _ in {1..100}; do
			[ ! -s "$folder/$i/router.info" ] || break
			sleep 0.1
		done
	done
	sleep 1
	stop "${routers[@]}"
	introduce_all
	for i in "${routers[@]}"; do start "$i"; done
	;;
run)
	shift
	exec ip netns exec "$namespace" "$@"
	;;
restart)
	stop "$2"
	start "$2"
	;;
down)
	stop "${routers[@]}"
	ip netns del "$namespace" 2>/dev/null || true
	rm -rf "$folder"
	;;
*)
	sed -n 2,8p "$0"
	exit 2
	;;
esac
