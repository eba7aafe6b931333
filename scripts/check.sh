#!/usr/bin/env bash
# What needs no compiler: the format, and the order of the layers.
set -euo pipefail
cd "$(dirname "$0")/.."
find vorex* tests bench -name '*.h' -o -name '*.cpp' | xargs -P "$(nproc)" -n 32 clang-format-14 --dry-run --Werror
scripts/check_layers.py
