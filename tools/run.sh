#!/usr/bin/env bash
# run.sh [OPTION...]: builds Orvex and starts it for this user, with its window where there is a screen, and
# with a stand-in where no I2P router answers. The options go to orvexd.
set -euo pipefail
cd "$(dirname "$0")/.."

echo "Orvex: building, then starting it for $(id -un)"
tools/setup.sh
screen=${DISPLAY:-}${WAYLAND_DISPLAY:-}
tools/build.sh release orvexd orvex-router ${screen:+orvexgui}

# A new user's remote controls run on this machine.
if ! [ -e ~/.Orvex/orvex.conf ] && ! [ -e ~/.Orvex/orvex.conf.bak ]; then
	mkdir -p -m 700 ~/.Orvex
	(umask 077 && printf '[ExternalConnect]\nECAddress=127.0.0.1\n' > ~/.Orvex/orvex.conf)
fi

# setting GROUP KEY DEFAULT [FILE]: what the user's configuration file says
setting() {
	local value
	value=$(awk -F= -v group="[$1]" -v key="$2" \
		'/^\[/ { inside = $0 == group } inside && $1 == key { print substr($0, length(key) + 2) }' \
		~/.Orvex/"${4:-orvex.conf}" 2>/dev/null || true)
	echo "${value:-$3}"
}

# set_settings FILE GROUP KEY=VALUE...
set_settings() {
	local file=~/.Orvex/$1 group=[$2]
	shift 2
	(umask 077 && touch "$file" && awk -F= -v group="$group" -v new="$(printf '%s\n' "$@")" '
		BEGIN { count = split(new, lines, "\n"); for (i in lines) { split(lines[i], pair, "="); isNew[pair[1]] = 1 } }
		/^\[/ { inside = $0 == group }
		inside && $1 in isNew { next }
		{ print }
		$0 == group { print new; isDone = 1 }
		END { if (!isDone) print group "\n" new }' "$file" >"$file.new" && mv "$file.new" "$file")
}

ec_port=$(setting ExternalConnect ECPort 4712)
orvexd_answers() { (exec 3<>"/dev/tcp/127.0.0.1/$ec_port") 2>/dev/null; }

# It logs in with the digest of the password, which stands in the same folder.
window() {
	if [[ $(setting EC Host localhost remote.conf) =~ ^(localhost|127\..*)$ ]]; then
		set_settings remote.conf EC Host=localhost "Port=$ec_port" \
			"Password=$(setting ExternalConnect ECPassword '')"
	fi
	build/release/bin/orvexgui --skip || true
}

if [ -n "$screen" ] && orvexd_answers; then
	[ $# -eq 0 ] || build/release/bin/orvexd "$@"
	window
	exit
fi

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
	if [ -n "$screen" ]; then
		# a digest to which nobody knows a password
		set_settings orvex.conf ExternalConnect AcceptExternalConnections=1 \
			"ECPassword=$(od -An -N16 -tx1 /dev/urandom | tr -d ' \n' | tr a-f A-F)"
		echo "Other remote controls need a password: set one in the window's preferences, \"Remote Controls\"."
	else
		options+=(--ec-config)
	fi
fi
if [ -n "$screen" ]; then
	{
		for _ in {1..300}; do
			! orvexd_answers || break
			sleep 0.1
		done
		window
		! orvexd_answers ||
			echo "The window is closed. Orvex goes on until you press Ctrl-C; \"make run\" brings the window back."
	} &
fi
exec build/release/bin/orvexd "${options[@]}"
