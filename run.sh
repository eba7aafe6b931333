#!/usr/bin/env bash
# Builds the server if needed and serves a game: ./run.sh examples/<game> [options of vorexnet-server]
set -euo pipefail
if [ $# -eq 0 ]; then
    echo "Usage: ./run.sh GAME_FOLDER [OPTIONS]" >&2
    exit 2
fi
project=$(cd "$(dirname "$0")" && pwd)
"$project/scripts/build.sh" release vorexnet-server
exec "$project/build/release/bin/vorexnet-server" "$@"
