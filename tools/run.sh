#!/usr/bin/env bash
# run.sh [OPTION...]: builds Orvex and starts it for this user; where no I2P router answers, with a stand-in.
# The options go to orvexd.
set -euo pipefail
cd "$(dirname "$0")/.."

echo "Orvex: building, then starting it for $(id -un)"
tools/setup.sh
tools/build.sh release orvexd orvex-router

# A new user's remote controls run on this machine.
if ! [ -e ~/.Orvex/orvex.conf ] && ! [ -e ~/.Orvex/orvex.conf.bak ]; then
	mkdir -p -m 700 ~/.Orvex
	(umask 077 && printf '[ExternalConnect]\nECAddress=127.0.0.1\n' > ~/.Orvex/orvex.conf)
fi

# setting GROUP KEY DEFAULT: what the user's configuration file says
setting() {
	local value
	value=$(awk -F= -v group="[$1]" -v key="$2" \
		'/^\[/ { inside = $0 == group } inside && $1 == key { print substr($0, length(key) + 2) }' \
		~/.Orvex/orvex.conf 2>/dev/null || true)
	echo "${value:-$3}"
}

port=$(setting i2p I2PSamTcpPort 7656)
host=127.0.0.1
if [ "$(setting i2p I2PServerInternal 1)" = 0 ]; then
	host=$(setting i2p I2PServerIP 127.0.0.1)
fi

router_answers() {
	timeout 5 bash -c 'exec 3<>"/dev/tcp/$0/$1" && echo "HELLO VERSION MIN=3.0 MAX=3.0" >&3 &&
		read -r answer <&3 && [[ $answer == "HELLO REPLY "* ]]' "$host" "$port" 2>/dev/null
}

if router_answers; then
	echo "The I2P router at $host:$port answers."
elif [[ $host == 127.* ]]; then
	echo "No I2P router answers at $host:$port: a stand-in takes its place, and only programs on this machine can be reached."
	# It ends with orvexd, which takes over this process. Its first line comes when it listens, or never.
	exec 3< <(trap '' INT; exec setpriv --pdeathsig TERM build/release/bin/orvex-router "$port" </dev/null)
	read -r _ <&3 || true
	exec 3<&-
else
	echo "No I2P router answers at $host:$port: Orvex goes on trying."
fi

options=(--log-stdout "$@")
if [ -z "$(setting ExternalConnect ECPassword '')" ]; then
	options+=(--ec-config)
fi
exec build/release/bin/orvexd "${options[@]}"
