#!/usr/bin/env bash
# Builds the server if needed and serves a game: ./run.sh examples/<game> [options of vorexnet-server]
# Without options the game is there to be tried: on this machine only, without accounts, on a page that shows its pictures,
# and with its saves in a file of their own, so that no other game finds them.
set -euo pipefail
if [ $# -eq 0 ]; then
    echo "Usage: ./run.sh GAME_FOLDER [OPTIONS]" >&2
    exit 2
fi
project=$(cd "$(dirname "$0")" && pwd)
if [ $# -eq 1 ]; then
    game=$(realpath "$1")
    "$project/scripts/page.sh" "$game" "$project/build/pages$game.page"
    set -- "$game" --simulation --addr 127.0.0.1:9005 --player-dir "$project/build/pages$game.page" \
        --db-path "$project/build/saves$game.db"
fi
"$project/scripts/build.sh" release vorexnet-server
exec "$project/build/release/bin/vorexnet-server" "$@"
