#!/usr/bin/env bash
# setup.sh [--no-services] [PACKAGE...]: installs the Debian packages that Orvex is built with, and those that are
# named. Quick and silent when they are all there. Without services nothing that comes with them is started.
set -euo pipefail

has_services=true
if [ "${1:-}" = --no-services ]; then
	has_services=false
	shift
fi
packages=(
	g++ cmake ninja-build ccache
	libwxgtk3.2-dev libcrypto++-dev libutf8proc-dev zlib1g-dev
	libgtest-dev libgmock-dev libbenchmark-dev
	"$@"
)

if ! command -v apt-get >/dev/null; then
	echo "Orvex is built on Debian 12 and its relatives; this system has no apt-get." >&2
	exit 1
fi

installed=$(dpkg-query -W -f '${Package} ${db:Status-Status}\n' "${packages[@]}" 2>/dev/null || true)
missing=()
for package in "${packages[@]}"; do
	grep -qxF "$package installed" <<<"$installed" || missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=(env LC_ALL=C DEBIAN_FRONTEND=noninteractive)
if [ "$(id -u)" -ne 0 ]; then
	if ! command -v sudo >/dev/null; then
		echo "Packages are missing. As root: apt-get install ${missing[*]}" >&2
		exit 1
	fi
	as_root=(sudo "${as_root[@]}")
fi

# Passes on what apt-get says, but turns its reports into one line that tells how far it is.
show_progress() {
	local line what
	while IFS= read -r line; do
		if [[ $line =~ ^(dl|pm)status:.*:([0-9]+)\.[0-9]+: ]]; then
			what=Installing
			[ "${BASH_REMATCH[1]}" = pm ] || what=Downloading
			[ ! -t 2 ] || printf '\r%-11s %3d %%' "$what" "${BASH_REMATCH[2]}" >&2
		else
			echo "$line"
		fi
	done
	[ ! -t 2 ] || printf '\r%17s\r' '' >&2
}

# apt ARGUMENT...: runs apt-get, as soon as no other program installs anything. What it said is in $said.
apt() {
	local result holder told=
	while :; do
		result=0
		said=$("${as_root[@]}" apt-get -qq -o APT::Status-Fd=1 "$@" 2>&1 | show_progress) || result=$?
		[ $result -ne 0 ] || return 0
		holder=$(grep -oE 'held by process .*|locked by another process.*' <<<"$said" | head -1) || return $result
		[ "$holder" = "$told" ] || echo "Waiting for another program that installs packages: $holder"
		told=$holder
		sleep 2
	done
}

# Debian asks this file before it starts a service.
policy=/usr/sbin/policy-rc.d
if ! $has_services && [ ! -e $policy ]; then
	"${as_root[@]}" sh -c "printf '#!/bin/sh\nexit 101\n' >$policy && chmod +x $policy"
	trap '"${as_root[@]}" rm $policy' EXIT
fi

echo "Installing ${missing[*]} (some minutes on a fresh system)"
apt update || true # one of several sources may be gone, and the others be enough
problems=$said
if ! apt -y --no-install-recommends install "${missing[@]}"; then
	printf '%s\n' "$problems" "$said" >&2
	echo "Packages are missing and could not be installed: ${missing[*]}" >&2
	exit 1
fi
if ! $has_services && [[ " ${missing[*]} " == *" i2pd "* ]]; then
	"${as_root[@]}" /usr/sbin/update-rc.d i2pd disable # else it starts with the machine
fi
