#!/usr/bin/env bash
# Installs the Debian packages that Orvex is built with, and those that are named. Quick and silent when they
# are all there.
set -euo pipefail

packages=(
	g++ cmake ninja-build ccache
	libwxgtk3.2-dev libcrypto++-dev zlib1g-dev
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

as_root=(env DEBIAN_FRONTEND=noninteractive)
if [ "$(id -u)" -ne 0 ]; then
	if ! command -v sudo >/dev/null; then
		echo "Packages are missing. As root: apt-get install ${missing[*]}" >&2
		exit 1
	fi
	as_root=(sudo "${as_root[@]}")
fi

echo "Installing ${missing[*]} (some minutes on a fresh system)"
if ! log=$("${as_root[@]}" apt-get -qq update 2>&1 &&
	"${as_root[@]}" apt-get -qq -y --no-install-recommends -o DPkg::Lock::Timeout=600 install "${missing[@]}" 2>&1); then
	echo "$log" >&2
	echo "Packages are missing and could not be installed: ${missing[*]}" >&2
	exit 1
fi
