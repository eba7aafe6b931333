"""What a file of a game may import."""
import dis
import itertools


def modules(code, path):
    """Paths without their ends, such as "lib/rules"."""
    found = set()
    for name, level, members in dis._find_imports(code):
        folder = path.split("/")[:-level] if level else []
        module = folder + [part for part in name.split(".") if part]
        for parts in [module, *(module + [member] for member in members or ())]:
            found.update(itertools.accumulate(parts, "{}/{}".format))
    for inside in code.co_consts:
        if isinstance(inside, type(code)):
            found.update(modules(inside, path))
    return sorted(found)
