#!/usr/bin/env bash
# Installs what is missing, builds everything and runs all tests.
set -euo pipefail
cd "$(dirname "$0")"
scripts/install.sh tests
scripts/build.sh release
ctest --preset release -j "$(nproc)" "$@"
