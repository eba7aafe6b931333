#!/usr/bin/env python3
"""Fails on an include against the order of the folders in docs/architecture.md."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent


def layers():
    """The folders of "The house", from the first, which includes no other, to the last."""
    house = (ROOT / "docs/architecture.md").read_text().split("## The house")[1].split("```")[1]
    folders, parent = [], ""
    for indent, folder in re.findall(r"^( *)([\w/-]+/)(?= |$)", house, re.MULTILINE):
        if not indent:
            parent = folder
        if folder != "vorexcore/":
            folders.append(parent + folder if indent else folder)
    return folders


def faults(order):
    def layer_of(path):
        return max((folder for folder in order if path.startswith(folder)), key=len, default=None)

    for file in sorted(ROOT.glob("vorex*/**/*")):
        if file.suffix not in (".h", ".cpp"):
            continue
        name = file.relative_to(ROOT).as_posix()
        own = layer_of(name)
        if not own:
            yield f"{name}: its folder isn't in docs/architecture.md"
            continue
        for number, line in enumerate(file.read_text().splitlines(), 1):
            if not (include := re.match(r'#\s*include "(.+?)"', line)):
                continue
            other = layer_of(include[1])
            if not other:
                yield f"{name}:{number}: {include[1]} isn't a module's header by its path from the root"
            elif order.index(other) > order.index(own):
                yield f"{name}:{number}: {own} includes {include[1]}, which stands below it"


if found := list(faults(layers())):
    sys.exit("\n".join(found))
