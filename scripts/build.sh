#!/usr/bin/env bash
# Builds a preset (release by default) and any targets named after it.
set -euo pipefail
cd "$(dirname "$0")/.."

preset=${1:-release}
[ $# -gt 0 ] && shift
scripts/install.sh
[ -f "build/$preset/build.ninja" ] || cmake --preset "$preset" >"/tmp/vorex-configure-$$.log" || { cat "/tmp/vorex-configure-$$.log"; exit 1; }
rm -f "/tmp/vorex-configure-$$.log"
cmake --build "build/$preset" ${1:+--target "$@"}
