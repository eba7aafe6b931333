#!/usr/bin/env bash
# Makes the page of a game that is tried: scripts/page.sh GAME_FOLDER PAGE_FOLDER
# It is the viewer, with the game's pictures beside it and a list of them. After each file it names what the game loads it
# as, and the size of its frames: LOADIMG "hero.png", "hero" AS SPRITESHEET(16, 16), in whichever language.
set -euo pipefail
viewer=$(cd "$(dirname "$0")/../examples/viewer" && pwd)
if [ -n "$(ls -A "$2" 2>/dev/null)" ] && [ ! -e "$2/pictures.txt" ]; then
    echo "$2 holds something else, which the page would replace." >&2
    exit 1
fi
rm -rf "$2" && mkdir -p "$2" && page=$(cd "$2" && pwd)
cd "$1"
files() { find -L . -name '.?*' -prune -o -type f \( "$@" \) -printf '%P\n'; }
cp "$viewer/index.html" "$page"
files -iname '*.png' -o -iname '*.jpg' -o -iname '*.jpeg' >"$page/pictures.txt"
tr '\n' '\0' <"$page/pictures.txt" | xargs -0r cp --parents -t "$page"
quoted="[\"']([^\"']+)[\"']" size='.*spritesheet[^0-9]*([0-9]+)[^0-9]+([0-9]+)'
files -name '*.bas' -o -name '*.vorex' -o -name '*.py' -o -name '*.lua*' -o -name '*.js' -o -name '*.mjs' | tr '\n' '\0' |
    xargs -0r sed -nE "s/^.*load(img|png)[ (]*$quoted, *$quoted($size)?.*/\2\t\3\t\5\t\6/Ip" >>"$page/pictures.txt"
