#!/usr/bin/env bash
# Runs clang-tidy by hand, over all modules or those whose path matches: scripts/tidy.sh vorexcore/net
# Needs Debian's clang-tidy-16. Editors can use build/clang/compile_commands.json, too.
set -euo pipefail
cd "$(dirname "$0")/.."
cmake --preset clang >/dev/null
run-clang-tidy-16 -quiet -p build/clang "^$PWD/${1:-vorex}"
