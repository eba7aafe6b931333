// The texts that authors of games read, beside the words of the message that choose them.
#include "vorexerror/rules.h"

namespace vorex {

namespace {

// Rewordings for `friendly_message`. No row is without a condition, so an unknown message comes
// back from `say` unchanged. The row with `Expected signature` has to stand before its shorter
// twin, whose pattern fits the same messages and would take the signature into `{details}`. For
// example, `Wrong number of arguments for 'MID$': needs 3` fails the first for want of a
// signature; the second finds `MID$` and the trimmed `needs 3`. The two `Cannot access` rows share
// a pattern and are told apart by `has`. Places like `{message}`, `{last}` and `{STATEMENT}` come
// from `say`, not from the pattern.
constexpr Rule rewording_rows[] = {
    {.is = "Division by zero", .text = "Whoops! You tried to divide by zero — that's a number no-no even for me!"},
    {.match = "Undefined function or subroutine: '{name}'",
     .text = "Hmm, I can't find a function called `{name}`! Double-check the name?"},
    {.match = "Wrong number of arguments for '{name}':{details}\n  Expected signature: {signature}",
     .trim = "details",
     .text = "`{name}` {details} Here's what it expects:\n\n`{signature}`"},
    {.match = "Wrong number of arguments for '{name}':{details}",
     .trim = "details",
     .text = "`{name}` {details} Double-check the call?"},
    {.match = "Array index out of bounds: {what}",
     .text = "You tried to reach `{what}`, but that's past the edge of the array!"},
    {.match = "Cannot assign to constant '{name}'",
     .text = "`{name}` is a constant — I promised not to change it! Use a regular variable if you need to update it."},
    {.is = "Audio not available",
     .text = "I'd love to play sounds, but the audio system isn't ready yet! Call `SCREEN` first to get things going."},
    {.is = "Graphics not initialized",
     .text = "Hold on — I need a screen to draw on first! Use `SCREEN` to set one up."},
    {.match = "Graphics error in {what}: {details}",
     .text = "Something went wrong while drawing (`{what}`)! {details}"},
    {.match = "Cannot access '.{name}'{rest}",
     .has = {"variable is not initialized as an object or array"},
     .open = "name",
     .text =
         "I tried to look up `.{name}` but the variable hasn't been set up as an object yet! Try using `DIM` first."},
    {.match = "Cannot access '.{name}'{rest}",
     .has = {"expected an object but got"},
     .open = "name",
     .text = "I tried to look up `.{name}` but this variable isn't an object — it's a different type!"},
    {.has = {"variable is not initialized as an array"},
     .text = "I tried to index into this variable, but it hasn't been set up as an array yet! Try `DIM` to declare it "
             "first."},
    {.match = "Cannot modify sprite {id}:{rest}",
     .has = {"not owned by this player"},
     .trim = "id",
     .open = "id",
     .text = "That sprite ({id}) belongs to another player! `RESERVE SPRITE` gives you a free number."},
    {.has = {"requires a BASIC SUB, not native function"},
     .text = "I can only use a SUB you've defined for `{STATEMENT}` — `{last}` is a built-in function, not a SUB!"},
    {.match = "Undefined SUB for {kind}: {name}",
     .text = "I can't find a SUB called `{name}` for `{kind}`! Make sure it's defined before this line."},
    {.has = {"must be a SUB, not a native function"},
     .text = "Event handlers need to be SUBs you've defined — I can't use built-in functions for that!"},
    {.match = "No SUB named '{rest}",
     .has = {"found for event"},
     .text = "I can't find that SUB for the event handler! {message}"},
    {.has = {"expects", "arguments, but", "were provided"},
     .text = "The event handler has the wrong number of parameters! {message}"},
    {.match = "Unknown screen mode {rest}",
     .text = "I don't recognize that screen mode! {message} Try `SCREEN 13` for classic 320x200, or `SCREEN width, "
             "height` for custom sizes."},
    {.is = "Program executed too many statements without yielding",
     .text = "Your program has been running for a really long time without taking a breather! I need you to add a "
             "`YIELD` (or `PAUSE`, `DELAY`, etc.) inside your main loop so I can keep the screen updated."},
    {.match = "Shader compilation failed for '{name}': {details}",
     .text = "I couldn't compile the shader `{name}`! {details}\n\nDouble-check your SHADER block syntax."},
    {.match = "Shader '{name}' not found",
     .text = "I can't find a shader called `{name}`! Make sure you define it with `SHADER \"{name}\" ... END SHADER` "
             "before using it."},
    {.match = "Failed to create shader '{name}': {details}",
     .text = "The graphics chip wouldn't run shader `{name}`!\n\nDetails: {details}"},
};

// Tips for `format_report` when the caller gives no hint. Rows that look at the message stand
// before those that look at the statement, because what went wrong says more than where: a `PRINT`
// that divides by zero gets the tip about the divisor, not the one about text on the screen.
// Statement names must be written in capitals here, since `fits` turns the caller's name into
// capitals before it compares. The last row asks for nothing and catches the rest; without it,
// `say` would hand back the message itself as the tip. New rows go above it.
constexpr Rule default_tips_rows[] = {
    {.is = "Division by zero",
     .text = "Make sure the divisor isn't zero before dividing. You can check with `IF x <> 0 THEN`."},
    {.has = {"out of bounds|Array index"},
     .text = "Array indices start at 0. Check that your index is within the array's declared size."},
    {.has = {"Undefined function"},
     .text = "Check that you've spelled the function name correctly, and that it's defined before you call it."},
    {.has = {"Graphics not initialized|not available"},
     .text = "Most graphics commands need `SCREEN` to be called first to set up the display."},
    {.statement = "IF", .text = "IF statements need matching THEN and END IF. Check your conditional structure."},
    {.statement = "DIM",
     .text = "DIM declares arrays. Say how many elements and of which type: `DIM arrayName(size) AS INTEGER`."},
    {.statement = "FOR", .text = "FOR loops need matching NEXT statements. Check your loop structure."},
    {.statement = "PRINT", .text = "PRINT displays text on the screen. Make sure you have a screen initialized first."},
    {.statement = "INPUT", .text = "INPUT waits for user input. Make sure your program flow reaches this point."},
    {.statement = "WHILE", .text = "WHILE loops need matching WEND. Make sure the loop can eventually exit."},
    {.statement = "SCREEN",
     .text = "Try `SCREEN 320, 200` for a classic resolution, or check the documentation for valid screen modes."},
    {.statement = "SPRITE", .text = "Sprites need to be enabled with `ENABLE SPRITE n` before use."},
    {.text =
         "Double-check the command syntax in the documentation, or try simplifying your code to isolate the issue."},
};

// Here `about` looks into the statement's name, so the same words `not found` lead to different
// advice. For a statement `DrawImage` and the message `'hero' not found`, the font row fails, and
// the image row fits and names `hero`. Without quotes in the message, `unnamed` gives a sentence
// that needs no name. Words in `about` and `has_small` must be in small letters, because they are
// compared with text that was turned into them. `render|draw` is a wide net and stands behind the
// rows for single resources; a message with both `draw` and `GPU` ends there too.
constexpr Rule resource_tips_rows[] = {
    {.has = {"not found"},
     .about = {"font"},
     .text = "I couldn't find a font called `{name}`! Make sure it's loaded with `LOADFONT` first.",
     .unnamed = "I couldn't find that font! Make sure it's loaded with `LOADFONT` first."},
    {.has = {"Failed to load font|font load"},
     .text = "I had trouble loading the font `{name}`! The font file might be corrupted or in an unsupported format.",
     .unnamed = "I had trouble loading that font! The file might be corrupted or in an unsupported format."},
    {.has = {"not found"},
     .about = {"texture|image"},
     .text = "I couldn't find an image called `{name}`! Make sure it's loaded with `LOADIMG` first.",
     .unnamed = "I couldn't find that image! Make sure it's loaded with `LOADIMG` first."},
    {.has = {"Failed to create texture|texture creation"},
     .text = "I ran into trouble creating a texture! The image might be too large or in an unsupported format."},
    {.has_small = {"shader", "compile|compilation"},
     .text = "There's a problem with your shader `{name}`! Double-check the SHADER block syntax.",
     .unnamed = "There's a problem with your shader! Double-check the SHADER block syntax."},
    {.has = {"not found"},
     .about = {"shader"},
     .text = "I can't find a shader called `{name}`! Make sure it's defined before using it.",
     .unnamed = "I can't find that shader! Make sure it's defined before using it."},
    {.has = {"not found"},
     .about = {"layer"},
     .text = "I can't find that layer! Make sure it exists before drawing to it."},
    {.has = {"not found"},
     .about = {"sprite"},
     .text = "I can't find that sprite! Make sure it's enabled before using it."},
    {.has = {"render|draw"}, .text = "Something went wrong while rendering! {message}"},
    {.has = {"GPU|WebGPU"},
     .text = "The graphics system ran into a problem! This might be a hardware or driver issue.\n\nDetails: {message}"},
    {.text = "Something went wrong in `{statement}`! {message}"},
};

// `language_note` passes only the last line of the traceback, so `starts` meets the exception's
// name at its beginning: `ZeroDivisionError: division by zero` finds its row this way. Names are
// compared as text and know nothing of Python's class hierarchy, which is why
// `ModuleNotFoundError` is listed beside its base `ImportError`. The first three rows look for
// words anywhere in the line, because the exception's name alone wouldn't tell these cases apart.
// The texts go through `fill`, so curly brackets can't be shown: a Python `{}` in a tip would be
// read as a place without a name and vanish.
constexpr Rule python_program_tips_rows[] = {
    {.has = {"module 'vorex' has no attribute"},
     .text = "Names in `vorex` are lowercase with no `$`: BASIC's `LEFT$` is `vorex.left`, and `FIXED$` is "
             "`vorex.fixed_str` (beside `vorex.fixed`)."},
    {.has = {"'_Record' object has no attribute"},
     .text = "Fields are read and written in brackets: `vorex.me[\"score\"]`."},
    {.has = {"cannot be passed to Vorex"},
     .text = "The engine takes numbers, strings, tuples of numbers (coordinates), lists and dicts."},
    {.starts = "NameError",
     .text = "Python doesn't know that name. Check its spelling, and that it is defined (or imported) before this line "
             "runs."},
    {.starts = "ZeroDivisionError",
     .text = "Make sure the divisor isn't zero before dividing. You can check with `if x != 0:`."},
    {.starts = "IndexError", .text = "Lists start at 0, so the last item of a list `a` is `a[len(a) - 1]`."},
    {.starts = "KeyError", .text = "That key is not in the dict. `d.get(key)` returns None instead of failing."},
    {.starts = "FileNotFoundError",
     .text = "Paths are relative to the game folder, the same files BASIC's LOADTEXT reaches."},
    {.starts = "ModuleNotFoundError|ImportError",
     .text =
         "A game can import its own .py files and Vorex's standard library: math, random, time, json, re, collections, "
         "itertools, functools, operator, dataclasses, enum, typing, string, copy, heapq, bisect, abc and contextlib."},
    {.starts = "RecursionError",
     .text = "A function keeps calling itself without stopping. Check the case that should end the recursion."},
    {.starts = "SyntaxError|IndentationError",
     .text = "Python could not read the file, so nothing ran. The line shown is where it stopped understanding."},
    {.text = "Read the traceback from the bottom up: the last line is the error, and the lines above it show where it "
             "happened."},
};

// For errors that the engine raised under a statement other than `python`. The whole message is
// compared, not just its last line, and advice is given in Python's way of writing, with BASIC
// commands wrapped in `vorex.basic`. The second row takes either wording, so `Audio not available`
// also leads to the advice to open a screen. As the rows for messages come first, `SCREEN` and
// `SPRITE` get their own tips only when neither of those fits. Division by zero is compared
// exactly, capital letter included.
constexpr Rule python_engine_tips_rows[] = {
    {.is = "Division by zero",
     .text = "Make sure the divisor isn't zero before dividing. You can check with `if x != 0:`."},
    {.has = {"Graphics not initialized|not available"},
     .text = "Most graphics need a screen first, for example `vorex.basic(\"SCREEN 320, 200\")`."},
    {.statement = "SCREEN",
     .text = "Try `vorex.basic(\"SCREEN 320, 200\")` for a classic resolution, or check the documentation for valid "
             "screen modes."},
    {.statement = "SPRITE", .text = "Sprites need to be enabled before use: `vorex.basic(\"ENABLE SPRITE 1\")`."},
    {.text = "This came from the engine, called from the Python line shown. The documentation for the keyword above "
             "describes what it expects."},
};

// Keys are either a word from `mistake_in`, such as `THEN` or `CALL`, or the parser's list of
// expected rules. As `has` finds parts of words, order settles lists that name several: `EOI or
// ident` gets the row for EOI. `expression` steps aside when `statement` is listed too, so that
// the later row can answer. `string` is compared as a whole, since it is also part of other rule
// names. A new key must not contain the words of an earlier row: one with `END` in it would end at
// the unclosed block. Texts and tips are shown without `fill`, so places wouldn't be replaced.
constexpr Rule parse_errors_rows[] = {
    {.has = {"string_content|double_quote"},
     .text = "Looks like a string isn't closed — missing a quote mark (`\"`)?",
     .tip = "Strings need a `\"` at both the start and end.\n\nExample: `PRINT \"Hello, World!\"`"},
    {.has = {"EOI"},
     .text = "There's something unexpected at the end of this line.",
     .tip = "Check for extra characters or missing line breaks."},
    {.has = {"expression"},
     .lacks = {"statement"},
     .text = "I was expecting a value or expression here.",
     .tip = "This could be a number, string, variable, or calculation."},
    {.has = {"ident"},
     .text = "I need a name (variable, function, etc.) here.",
     .tip = "Names must start with a letter and can contain letters, numbers, and underscores."},
    {.has = {"number|integer|float_number"},
     .text = "I was expecting a number here.",
     .tip = "Try a whole number like `42` or a decimal like `3.14`."},
    {.has = {"statement"},
     .text = "I don't recognize this as a valid statement.",
     .tip = "Check the spelling and make sure you're using a supported command."},
    {.has = {"THEN"},
     .text = "I need a `THEN` after your `IF` condition!",
     .tip = "`IF` statements need `THEN`: `IF condition THEN`"},
    {.has = {"NEXT|WEND|END"},
     .text = "Looks like a block isn't closed properly.",
     .tip = "Make sure every `IF` has `END IF`, every `FOR` has `NEXT`, and every `WHILE` has `WEND`."},
    {.has = {"comma|,"},
     .text = "I was expecting a comma here to separate values.",
     .tip = "Check that your arguments are separated by commas."},
    {.has = {"right_paren|)"},
     .text = "Looks like there's a missing closing parenthesis.",
     .tip = "Every `(` needs a matching `)` somewhere."},
    {.has = {"left_paren|("},
     .text = "I was expecting an opening parenthesis here.",
     .tip = "Function calls need parentheses: `FUNCTION(args)`"},
    {.has = {"ELSEIF"},
     .text = "Another `IF` can't follow an `ELSE` in its line.",
     .tip = "Write it over several lines, with `ELSEIF condition THEN` in one word and `END IF` at the end."},
    {.has = {"GOTO"},
     .text = "This can't stand in an `IF` of one line.",
     .tip = "Write it over several lines: `IF condition THEN` on the first, and `END IF` on the last."},
    {.has = {"CALL"},
     .text = "I don't recognize this as a valid statement.",
     .tip = "Check the spelling. If it is a SUB of yours, write `CALL` before it: `CALL Name(1, 2)`"},
    {.has = {"ALPHA"},
     .text = "I was expecting an opening parenthesis here.",
     .tip = "This option takes its value in parentheses: `ALPHA(0.5)`"},
    {.is = "string",
     .text = "I need a text in double quotes here.",
     .tip = "Only the text itself will do, as in `EVENT \"jump\"`, and no variable."},
    {.has = {"AS"},
     .text = "I need `AS` and a type here.",
     .tip = "Say what a variable holds, and how many: `DIM scores(10) AS INTEGER`"},
    {.text = "I got confused by the syntax here.", .tip = "Double-check the spelling and structure of this line."},
};

// The encoding row comes first, so `Cannot read 'a.bas': not valid UTF-8` gets advice about saving
// the file and not about its path. `Cannot read 'lib.bas'` goes on to the second row and names
// `lib.bas`; a message without quotes takes `unnamed`, which shows the whole message in brackets
// so that the path isn't lost. `import_error_text` passes an empty statement, so conditions on the
// statement would never fit here, and `{statement}` would leave a gap. The last row shows the
// engine's words for whatever else fails.
constexpr Rule import_errors_rows[] = {
    {.has = {"valid UTF-8"},
     .text = "I can't read the letters in `{name}`. Save it again in your editor, with UTF-8 as its encoding."},
    {.has = {"not found|Cannot read"},
     .text = "I can't find the file `{name}` — is the path right?",
     .unnamed = "I can't find that file — is the path right? ({message})"},
    {.has = {"Circular import"},
     .text = "Uh oh, there's a circular import loop! That would go on forever. ({message})"},
    {.has = {"IMPORT requires"}, .text = "The `IMPORT` line doesn't look right — it should be: `IMPORT \"filename\"`"},
    {.text = "Something went wrong loading the file: {message}"},
};

}  // namespace

// The spans give other files access to the tables, whose arrays are private to this one. Each
// takes its length from its array, so a new row needs no change here. The header's `extern`
// declaration is what makes these constants visible outside, as a `const` at namespace level is
// otherwise local to its file. `constinit` has them ready before any code runs, so even the
// start-up code of another file can use them. The arrays live as long as the program, which keeps
// the pointers from `choose` valid.
constinit const std::span<const Rule> rewording = rewording_rows;
constinit const std::span<const Rule> default_tips = default_tips_rows;
constinit const std::span<const Rule> resource_tips = resource_tips_rows;
constinit const std::span<const Rule> python_program_tips = python_program_tips_rows;
constinit const std::span<const Rule> python_engine_tips = python_engine_tips_rows;
constinit const std::span<const Rule> parse_errors = parse_errors_rows;
constinit const std::span<const Rule> import_errors = import_errors_rows;

}  // namespace vorex
