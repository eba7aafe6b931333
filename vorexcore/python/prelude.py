"""The engine, for games in Python."""
# This is the Python half of the module; C++ builds the rest and runs this once for each program. Names that begin with
# "_" stay private. Those that aren't defined here are natives: the helpers of script/ and prelude_natives.cpp.
# It imports only what is built into Python, since every player's program pays for it.
import _frozen_importlib as _bootstrap
import _io
import builtins as _builtins
import sys as _sys
import time as _time

basic = _basic
shader = _shader
sprites = _sprites
purchases = _purchases
purchase_login = _purchase_login
purchase_logout = _purchase_logout
register = _register


# ---- the screen and the keyboard ----

class _Out:
    __slots__ = ()

    def write(self, text):
        _print(text, newline=False)
        return len(text)

    def flush(self):
        pass


class _Err(_Out):
    __slots__ = ()

    def write(self, text):
        _write_error(text)
        return len(text)


_plain_print = _builtins.print


def print(*objects, sep=" ", end="\n", file=None, flush=False, words=False, rate=None):
    """Show text where the cursor is. `words` wraps between words; `rate` types a character every so many ms."""
    if file is not None and file is not _screen:
        if words or rate is not None:
            raise TypeError("print(): words= and rate= are for the screen, not a file")
        return _plain_print(*objects, sep=sep, end=end, file=file, flush=flush)
    if file is None and _sys.stdout is not _screen and not words and rate is None:  # contextlib.redirect_stdout
        return _plain_print(*objects, sep=sep, end=end, flush=flush)
    if rate is not None:
        rate = min(max(0.0, float(rate)), 4294967295.0)
    text = (" " if sep is None else sep).join(map(str, objects)) + ("\n" if end is None else end)
    _print(text, newline=False, words=bool(words), rate=rate)


def _text_or_none(value):
    return None if value is None else str(value)


def input(prompt=None, cursor=None):
    """The line that the player types."""
    line = _input(_text_or_none(prompt), _text_or_none(cursor))
    if line is None:
        raise EOFError
    return line


def cooldown(*arguments, **options):
    """cooldown(ticks, resolution=60, *, key=None): True at first, and then once each time the ticks have passed."""
    if len(arguments) > 2:
        raise TypeError("cooldown() takes ticks and an optional resolution; name the key with key=")
    if not arguments and "ticks" not in options:
        raise TypeError("cooldown() needs ticks")
    for name in options:
        if name not in ("ticks", "resolution", "key")[len(arguments):]:
            raise TypeError(f"cooldown() has no parameter called {name}")
    return bool(_cooldown(*arguments, **options))


# ---- files ----

class _Saving:
    """Holds a whole file, and saves it when it is closed or collected. What follows `kept` is added to the file as it
    is by then."""
    close = _as_method(_close_writer)

    def __init__(self, path, kept):
        super().__init__(kept)
        self.seek(0, 2)
        self._vorex_path, self._vorex_kept = path, kept
        _note_writer(self)

    def __enter__(self):
        self._vorex_in_block = True
        _forget_writer(self)  # what a stop cuts short here isn't to be saved
        return super().__enter__()


class _TextWriter(_Saving, _io.StringIO):
    _vorex_close = _io.StringIO.close


class _BytesWriter(_Saving, _io.BytesIO):
    _vorex_close = _io.BytesIO.close


def open(file, mode="r", *ignored, **also_ignored):
    """A file of the game. It is read whole when it is opened, and written when it is closed."""
    path, binary = str(file), "b" in mode
    load = _load_bytes if binary else _load_text
    reading = "r" in mode and "+" not in mode
    _may_open(not reading)
    if reading:
        return _io.BytesIO(load(path)) if binary else _io.StringIO(load(path), None)  # None: CR LF reads as LF
    if "w" not in mode and "a" not in mode:
        raise ValueError("open(): mode %r is not supported on game files" % (mode,))
    kept = None if "w" in mode else load(path) if _has_file(path) else b"" if binary else ""
    return (_BytesWriter if binary else _TextWriter)(path, kept)


# ---- blocks ----

class _Block:
    __slots__ = ("_begin", "_arguments", "_open")

    def __init__(self, begin, *arguments):
        self._begin, self._arguments, self._open = begin, arguments, []

    def __enter__(self):
        self._open.append(self._begin(*self._arguments))
        return self

    def __exit__(self, kind, error, traceback):
        _close_block(self._open.pop())
        return False


class frame(_Block):
    """with vorex.frame(): what the block draws is shown at once, at its end."""
    __slots__ = ()

    def __init__(self):
        super().__init__(_frame)


class scene(_Block):
    """with vorex.scene(name): at its end the world is put back, and what the block has started is stopped."""
    __slots__ = ()

    def __init__(self, name, fast=False):
        super().__init__(_scene, name, bool(fast))


class memorybuffer(_Block):
    """with vorex.memorybuffer(name): what the block draws becomes an image. `from_` is an image to start from."""
    __slots__ = ()

    def __init__(self, name, width=None, height=None, from_=None):
        super().__init__(_memorybuffer, name, width, height, from_)


def with_layer(layer):
    """with vorex.with_layer(layer): the block draws on that layer."""
    return _Block(_with_layer, layer)


def with_room(room):
    """with vorex.with_room(room): what the block makes belongs to that room."""
    return _Block(_with_room, room)


# ---- shapes and grids ----

class Mutation:
    """A shape in the engine: polygons are drawn from it, and behaviors move its points."""
    __slots__ = ("_vorex_mutation",)
    __hash__ = None

    def __init__(self, points):
        self._vorex_mutation = _Mutation(points if isinstance(points, Mutation) else list(points))

    @property
    def points(self):
        """Where they are now."""
        return _shape_points(self._vorex_mutation)

    def assign(self, points):
        """New points. A shape that is in use keeps their number."""
        _shape_assign(self._vorex_mutation, points if isinstance(points, Mutation) else list(points))

    def copy(self):
        return Mutation(self)

    def __reduce__(self):
        return Mutation, (self.points,)

    def __len__(self):
        return len(self.points)

    def __getitem__(self, index):
        return self.points[index]

    def __iter__(self):
        return iter(self.points)

    def __add__(self, other):
        return Mutation(self.points + other.points) if isinstance(other, Mutation) else NotImplemented

    def __eq__(self, other):
        return self.points == other.points if isinstance(other, Mutation) else NotImplemented

    def __repr__(self):
        return "Mutation(%r)" % (self.points,)


class _GridRow:
    __slots__ = ("_cells", "_y", "_width")

    def __init__(self, cells, y, width):
        self._cells, self._y, self._width = cells, y, width

    def __getitem__(self, x):
        return _grid_get(self._cells, x, self._y)

    def __setitem__(self, x, value):
        _grid_set(self._cells, x, self._y, value)

    def __len__(self):
        return self._width

    def __iter__(self):
        return (self[x] for x in range(self._width))


class Grid:
    """Cells in the engine, as grid[y][x]. A tile map that is bound to them shows their changes at update_map."""
    __slots__ = ("_vorex_grid", "width", "height")

    def __init__(self, width, height, fill=0):
        self.width, self.height = int(width), int(height)
        # So that a size beyond 64 bits is refused like any other that is too large.
        self._vorex_grid = _Grid(float(self.width), float(self.height), fill)

    def __getitem__(self, y):
        if not 0 <= y < self.height:
            raise IndexError("row %r is outside the %d x %d grid" % (y, self.width, self.height))
        return _GridRow(self._vorex_grid, y, self.width)

    def __len__(self):
        return self.height

    def __iter__(self):
        return (self[y] for y in range(self.height))

    def rows(self):
        """A copy, as a list of lists."""
        return [list(row) for row in self]

    def __repr__(self):
        return "Grid(%d, %d)" % (self.width, self.height)


# ---- players ----

_sums = {}  # whether the statement that writes at a file's line and column is one


def _is_adding():
    """Whether the running statement adds to the field that it writes."""
    place = tuple(_running_place())
    if place not in _sums:
        file, line, column = place
        lines = _code_of(file).encode().split(b"\n")[line - 1:line + 49]  # few statements are longer
        lines[:1] = [first[column - 1:] for first in lines[:1]]
        _sums[place] = _begin_with_sum(lines)
    return _sums[place]


def _begin_with_sum(lines):
    """Whether their first statement says place += more, place = place + more, or place = [*place, more]."""
    for end in range(1, len(lines) + 1):
        try:
            statement = _builtins.compile(b"\n".join(lines[:end]), "", "exec", 0x400).body[0]  # no code, but its tree
        except SyntaxError:  # it goes on
            continue
        return _is_sum(statement, lambda part: lines[part.lineno - 1][part.col_offset:part.end_col_offset])
    return False


def _kind_of(part):
    return type(part).__name__


def _waits(part):
    """Others may read the place meanwhile."""
    parts = part if type(part) is list else [getattr(part, name, None) for name in getattr(part, "_fields", ())]
    return _kind_of(part) in ("Await", "Yield", "YieldFrom") or any(map(_waits, parts))


def _is_nothing(part):
    """0, "" or None, as a field without a value counts. Beside any other default, a sum doesn't begin with the field."""
    return not getattr(part, "value", getattr(part, "elts", True))


def _is_sum(statement, text_of):
    is_step = lambda part: _kind_of(getattr(part, "op", None)) in ("Add", "Sub")
    if _kind_of(statement) not in ("Assign", "AugAssign") or _waits(statement.value):
        return False
    if _kind_of(statement) == "AugAssign":
        return is_step(statement)
    first, place = statement.value, statement.targets[0]
    while _kind_of(first) == "BinOp" and is_step(first):
        first = first.left
    if _kind_of(first) == "List" and first.elts and _kind_of(first.elts[0]) == "Starred":
        first = first.elts[0].value
    if first is statement.value or _kind_of(place) != "Subscript":
        return False
    if _kind_of(getattr(first, "op", None)) == "Or" and all(map(_is_nothing, first.values[1:])):  # (place or 0)
        first = first.values[0]
    if _kind_of(first) == "Call" and first.args and text_of(first.func) == text_of(place.value) + b".get":
        return text_of(first.args[0]) == text_of(place.slice) and all(map(_is_nothing, first.args[1:] + first.keywords))
    return text_of(first) == text_of(place)


class _LiveDict:
    """Reads like the dict that `copy` gives, anew each time."""
    __slots__ = ()

    def get(self, key, default=None):
        try:
            return self[key]
        except KeyError:
            return default

    def keys(self):
        return self.copy().keys()

    def __iter__(self):
        return iter(self.copy())

    def __len__(self):
        return len(self.copy())

    def __repr__(self):
        return repr(self.copy())


class _Record(_LiveDict):
    __slots__ = ("_kind", "_slot")

    def __init__(self, kind, slot=None):
        self._kind, self._slot = kind, slot

    def copy(self):
        return _read_record(self._kind, self._slot)

    def __getitem__(self, key):
        for value in _read_record(self._kind, self._slot, str(key)).values():  # of the only one, however it is spelled
            return value
        raise KeyError(key)

    def __setitem__(self, key, value):
        if _write_record(self._kind, str(key), value, self._slot):
            _write_record(self._kind, str(key), value, self._slot, _is_adding())

    def __contains__(self, key):
        return bool(_read_record(self._kind, self._slot, str(key)))

    def values(self):
        return self.copy().values()

    def items(self):
        return self.copy().items()

    def __eq__(self, other):
        return self.copy() == (other.copy() if isinstance(other, _Record) else other)


class _Players(_LiveDict):
    """Each player under the number of its slot, and "count". Asking for one doesn't copy all the others."""
    __slots__ = ()

    def copy(self):
        return _read_record("players")

    def __getitem__(self, key):
        if not self._has(key, "name"):  # whoever `in` has found stays, and "slot" would ask anew
            raise KeyError(key)
        return _count_players() if key == "count" else _Record("player", int(key))

    def __contains__(self, key):
        return self._has(key, "slot")

    def _has(self, key, field):
        text = str(key)
        if not (text.isascii() and text.isdigit() and len(text) <= 3):
            return text == "count"
        return text == str(int(text)) and bool(_read_record("player", int(text), field))

    def items(self):
        return [(key, value if key == "count" else _Record("player", int(key))) for key, value in self.copy().items()]

    def values(self):
        return [value for _, value in self.items()]


me = _Record("me")
host = _Record("host")
players = _Players()


# ---- calls ----

def call(fn, *args, guard=None, guard_fails=False):
    """Call fn where `guard` lets it run ("host", "player", "client", "single"; "once": one at a time), else skip it."""
    if guard is None:
        if guard_fails:
            raise TypeError("call(): guard_fails= goes with guard=")
        return fn(*args)
    words = [guard] if isinstance(guard, str) else [str(word) for word in guard]
    block = _guard(getattr(fn, "__func__", fn), guard=words, guard_fails=bool(guard_fails))
    if not block:
        return None
    try:
        return fn(*args)
    finally:
        _close_block(block)


def remote(fn):
    """A decorator: other programs of the game may run this function, with with_player or with_client."""
    fn._vorex_remote = _offer(fn, f"__PYWITH_{fn.__module__}.{fn.__qualname__}")
    return fn


def _remote_name(caller, fn):
    name = getattr(fn, "_vorex_remote", None)
    if name is None:
        raise TypeError("%s(): decorate %s with @vorex.remote, so every interpreter knows it"
                        % (caller, getattr(fn, "__name__", fn)))
    return name


def with_player(slot, fn, args=(), sync=False):
    """Run a remote function in that player's program; `sync` waits until it has run."""
    _with_player(slot, _remote_name("with_player", fn), list(args), bool(sync))


def with_client(fn, args=(), sync=False):
    """Run a remote function on the clients: from the host on all, from a player's program on its own."""
    _with_client(_remote_name("with_client", fn), list(args), bool(sync))


# ---- behaviors ----

class _Command:
    __slots__ = ("name", "args", "kwargs")

    def __init__(self, name, args, kwargs):
        self.name, self.args, self.kwargs = name, args, kwargs

    def __repr__(self):
        given = [repr(value) for value in self.args] + ["%s=%r" % pair for pair in self.kwargs.items()]
        return "%s(%s)" % (self.name, ", ".join(given))


def _native(name):
    return globals()["_" + name]


def _named(name, function):
    function.__name__ = function.__qualname__ = name
    function.__doc__ = _native(name).__doc__
    return function


def _command_maker(name):
    return _named(name, lambda *args, **kwargs: _Command(name, args, kwargs))


globals().update({name: _command_maker(name) for name in _behavior_commands()})


def param(name, default=0):
    """In a command: a value that each sprite may give when it takes the behavior."""
    return {"@param": name, "default": default}


def variance(base, low, high):
    """In a command: base plus an amount between low and high, drawn for each sprite."""
    return {"@variance": base, "low": low, "high": high}


def varianceint(base, low, high, nonzero=False):
    """The same with a whole amount, which is never 0 with `nonzero`."""
    return {"@varianceint": base, "low": low, "high": high, "nonzero": nonzero}


def _names(includes):
    return [includes] if isinstance(includes, str) else [str(name) for name in includes]


def behavior(name, *commands, includes=(), on_collision=None, after_collision=None):
    """Define a behavior from commands such as vorex.bvelocity(1, 0). Handlers get a dict of the contact."""
    if not all(isinstance(command, _Command) for command in commands):
        raise TypeError("a behavior command is made by vorex.bvelocity(...) and the rest")
    made = [_native(command.name)(*command.args, **command.kwargs) for command in commands]
    _behavior(name, *made, includes=_names(includes), on_collision=on_collision, after_collision=after_collision)


# ---- patterns: each value of a step may be a function of the sprite's id ----

class _Step:
    __slots__ = ("parts", "_arguments")

    def __init__(self, kind, first, second, when, arguments):
        self.parts, self._arguments = (kind, first, second, when), arguments

    def __repr__(self):
        return "%s%r" % (self.parts[0], self.parts[1:])


def run(behavior, duration=None, when=None):
    """A step: run a behavior until it is done, for `duration` ticks, or while `when` holds."""
    return _Step("run", behavior, duration, when, (behavior, duration, when))


def _plain_step(kind):
    return _named(kind, lambda when=None: _Step(kind, None, None, when, (when,)))


show, hide, disable, solid, ghost = map(_plain_step, ("show", "hide", "disable", "solid", "ghost"))


def fade(speed=None, when=None):
    """A step: fade the sprite out, in a second at speed 1."""
    return _Step("fade", speed, None, when, (speed, when))


def retag(tag, when=None):
    """A step: change the sprite's tag."""
    return _Step("retag", tag, None, when, (tag, when))


def gotopattern(name, when=None):
    """A step: go on with another pattern."""
    return _Step("gotopattern", name, None, when, (name, when))


def bevent(name, sync=False, when=None):
    """A step: fire an event with the sprite's id. With `sync` its handler runs before the pattern goes on."""
    return _Step("bevent", name, sync, when, (name, bool(sync), when))


def waitfor(event, timeout=None):
    """A step: wait for an event, for at most `timeout` ticks."""
    return _Step("waitfor", event, timeout, None, (event, timeout))


def pattern(name, *steps, loop=False, includes=()):
    """Define a pattern: what a sprite does, step after step."""
    for step in steps:
        if not isinstance(step, _Step):
            raise TypeError("a pattern step is made by vorex.run(...), vorex.show() and the rest, not %r" % (step,))
    made = [_native(step.parts[0])(*step._arguments) for step in steps]
    _pattern(name, *made, loop=bool(loop), includes=_names(includes))


# ---- queries ----

def collisions(boundaries=False):
    """(a, b) for sprites that overlap now; with `boundaries` (a, b, tag, edge), where b is -1 for a boundary."""
    return [tuple(one.values()) for one in _collisions(bool(boundaries))]


def mapdata(region, layer=None, with_index=False):
    """(x, y, meta) for the cells of ((x1, y1), (x2, y2)) that have a text; `with_index` adds tiles, and their cells."""
    return [tuple(cell.values()) for cell in _mapdata(region, layer, bool(with_index))]


# ---- SQL ----

def define_sql(name, text, params=None, defaults=None, nulls=None):
    """Name a statement. `params` says "NUMBER" or "STRING" for each @name; `nulls` what a column's NULL reads as."""
    nulls = dict(nulls or {})
    for column, value in nulls.items():
        if value is None:
            raise ValueError(f"nulls[{column}] is a number or a string")
    defaults = {key: value for key, value in dict(defaults or {}).items() if value is not None}
    _define_sql(name, text, dict(params or {}), defaults, nulls)


class Row(dict):
    """A row of a result. Its columns are found in any letter case, also as attributes."""

    def __getitem__(self, name):
        wanted = str(name).lower()
        for key, value in self.items():
            if key.lower() == wanted:
                return value
        raise KeyError(name)

    def __getattr__(self, name):
        try:
            return self[name]
        except KeyError:
            raise AttributeError(name) from None


class Result:
    """What a write has changed."""
    __slots__ = ("rows_affected", "last_id")

    def __init__(self, rows_affected, last_id):
        self.rows_affected, self.last_id = rows_affected, last_id

    def __repr__(self):
        return "Result(rows_affected=%d, last_id=%d)" % (self.rows_affected, self.last_id)


class Database:
    """A database of the game. Closing it saves it."""
    __slots__ = ("handle",)

    def __init__(self, path, mode="r"):
        self.handle = _open_database(str(path), str(mode))

    def call(self, block, /, **parameters):
        """Run a statement of define_sql: a list of Rows, or a Result."""
        answer = _call_sql(self.handle, block, parameters)
        return Result(**answer) if isinstance(answer, dict) else [Row(row) for row in answer]

    def close(self):
        handle, self.handle = self.handle, None
        _close_database(handle)

    def __enter__(self):
        return self

    def __exit__(self, kind, error, traceback):
        self.close()
        return False


def open_database(path, mode="r"):
    """A Database: "r" to read it, "rw" to write it too."""
    return Database(path, mode)


# ---- imports ----

_LIBRARY = frozenset("""
    abc ast bisect builtins collections contextlib copy dataclasses enum functools heapq itertools json keyword math
    operator random re reprlib stat string sys time types typing urllib vorex weakref __future__ __main__
""".split())
_OURS = ("urllib", "urllib.error", "urllib.request")
_is_games = {}  # for each name that the game has imported, whether that is one of its own modules


def _game_file(name):
    """The path of a module; a folder for a package without a file of its own, None if the game has neither."""
    stem = name.replace(".", "/")
    for path in (stem + "/__init__.py", stem + ".py"):
        if _has_code(path):
            return path
    return stem + "/" if _has_modules(stem) else None


class _Importer:
    """Finds and loads the game's modules, and those of the library that are ours."""

    @classmethod
    def find_spec(cls, name, path=None, target=None):
        top = name.partition(".")[0]
        if _is_games.get(top):
            file = _game_file(name)
            return file and _bootstrap.ModuleSpec(name, cls, origin=file, is_package=file.endswith(("/", "/__init__.py")))
        return _bootstrap.ModuleSpec(name, cls, is_package=name == top) if name in _OURS else None

    @staticmethod
    def create_module(spec):
        return None

    @staticmethod
    def exec_module(module):
        spec = module.__spec__
        if spec.origin is None:
            module._fetch = _fetch
            exec(_own_code(spec.name), module.__dict__)
        elif not spec.origin.endswith("/"):
            module.__file__ = spec.origin
            exec(_game_code(spec.origin), module.__dict__)


def _admit(name):
    top = name.partition(".")[0]
    if top not in _is_games:
        is_games = top not in ("vorex", "__main__", "sys", "builtins") and _game_file(top) is not None
        if not is_games and top not in _LIBRARY:
            raise ModuleNotFoundError(f"No module named {top!r}", name=top)
        if is_games:
            _sys.modules.pop(top, None)  # the library may have a `token` or `io` for its own use
        _is_games[top] = is_games


class _SystemRandom:
    def __init__(self, *arguments):
        raise NotImplementedError("random.SystemRandom is not available in Vorex; use random.random() and friends")


_plain_import = _builtins.__import__


def _import(name, globals=None, locals=None, fromlist=(), level=0):
    # The library imports what it likes. Its parts that are written in C do so with a list, a statement never does.
    by_game = level == 0 and type(fromlist) is not list and not _caller_file().startswith(("/", "<frozen ", "<vorex"))
    if by_game:
        _admit(name)
    module = _plain_import(name, globals, locals, fromlist, level)
    if by_game and name == "random" and not _is_games[name]:
        module.SystemRandom = _SystemRandom
    if by_game and name == "contextlib" and not _is_games[name] and hasattr(module, "chdir"):
        del module.chdir
        module.__all__.remove("chdir")
    return module


def _caller_file():
    caller = _sys._getframe(1).f_back
    return caller.f_code.co_filename if caller else ""


# ---- the interpreter ----

def _sleep(seconds):
    if seconds < 0:
        raise ValueError("sleep length must be non-negative")
    _vorex.delay(seconds * 1000)


def _set_recursion_limit(limit, grant=_sys.setrecursionlimit):
    grant(min(limit, 2000))  # more might not fit the stack of a thread


_screen = _sys.stdout = _sys.__stdout__ = _Out()
_sys.stderr = _sys.__stderr__ = _Err()
_sys.stdin = _sys.__stdin__ = None
_sys.meta_path.insert(0, _Importer)
_sys.setrecursionlimit = _set_recursion_limit
_time.sleep = _sleep
_builtins.print, _builtins.input, _builtins.open, _builtins.__import__ = print, input, open, _import
# A trace function is how the engine stops a program, and the interval is that of all programs.
del _sys.settrace, _sys.setprofile, _sys.setswitchinterval, _sys.addaudithook
# Tracebacks would quote the server's files that are named like the game's.
_sys.modules["io"].open = None
# The package itself comes from memory, and so doesn't know where its other codecs lie.
_sys.modules["encodings"].__path__ = [_sys.path[0] + "/encodings"]
