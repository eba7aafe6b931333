#!/usr/bin/env bash
# Installs what building needs, and only what is missing. `install.sh tests` adds what tests and benchmarks need.
set -euo pipefail
cd "$(dirname "$0")/.."

mapfile -t wanted < scripts/packages.txt
if [ "${1:-}" = tests ]; then
    mapfile -t -O ${#wanted[@]} wanted < scripts/test-packages.txt
    # Debian's npm conflicts with other builds of Node.
    command -v npm >/dev/null || wanted+=(npm)
fi

missing=()
for package in "${wanted[@]}"; do
    [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
    echo "Installing: ${missing[*]}"
    as_root=()
    [ "$(id -u)" -eq 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get update -qq
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
fi

if [ "${1:-}" = tests ] && ! cmp -s tests/package-lock.json build/npm/installed.json; then
    mkdir -p build/npm
    cp tests/package.json tests/package-lock.json build/npm
    (cd build/npm && npm ci --ignore-scripts --no-audit --no-fund)
    cp tests/package-lock.json build/npm/installed.json
fi
