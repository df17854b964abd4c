#!/usr/bin/env bash
# Tries the I2P transport on real routers, in a private network of eight that is gone afterwards. For whoever
# changes the transport: it takes twenty minutes, needs root for the network, and installs i2pd.
set -euo pipefail
CDPATH='' cd -- "$(dirname -- "$0")/.."

as_root=()
[ "$(id -u)" -eq 0 ] || as_root=(sudo)

tools/setup.sh --no-services i2pd iproute2
tools/build.sh sanitize orvexd real_router_tests

TMPDIR=$(mktemp -d)
export TMPDIR
export I2PNET_DIR=$TMPDIR/i2pnet-$$
network() { "${as_root[@]}" env I2PNET_DIR="$I2PNET_DIR" TMPDIR="$TMPDIR" tools/i2pnet.sh "$@"; }
trap 'trap "" INT TERM; network down; "${as_root[@]}" rm -rf "$TMPDIR"' EXIT
trap 'exit 130' INT TERM

echo "Orvex: starting eight I2P routers, then testing on them"
network up
network run build/sanitize/tests/real_router_tests "$@"
