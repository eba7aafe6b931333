/*
 * Pins down the exact wording that turns raw error messages into friendly reports. Runtime errors
 * are matched by their message and statement, while parse errors are judged by the rules that were
 * expected, the reported column and the code at that place. Reports are Markdown, and small
 * helpers here cut out the tip or the location so that a test can look at one part. A message of
 * no known form must come through unchanged or inside a general sentence, so its content is not
 * lost.
 */
#include "vorexerror/report.h"

#include <gtest/gtest.h>

namespace vorex {

namespace {

TEST(Report, TellsWhereWhatAndWhatToDo) {
    // The arguments are statement, message, tip, file, line and column. `{}` as the tip lets the
    // function choose one by itself.
    EXPECT_EQ(format_report("PRINT", "Division by zero", {}, "main.bas", 12, 0),
              "## Vorex-tan here!\n\n"
              "**Location:** `main.bas` line 12, column 0\n\n"
              "Whoops! You tried to divide by zero — that's a number no-no even for me!\n\n"
              "---\n\n"
              "**Vorex-tan's Tip:** Make sure the divisor isn't zero before dividing. You can check with `IF x <> 0 "
              "THEN`.\n\n"
              "Press **F1** for help\n");
    EXPECT_EQ(format_report("", "Oh", "", "main.bas", 0, 5),
              "## Vorex-tan here!\n\nOh\n\n---\n\n**Vorex-tan's Tip:** \n\nPress **F1** for help\n");
    // Without a file the location begins with the line number, and no empty pair of backquotes
    // appears.
    EXPECT_NE(format_report("", "Oh", {}, {}, 7, 3).find("**Location:** line 7, column 3\n"), std::string::npos);
}

TEST(Report, ChoosesATipByMessageThenStatement) {
    // Cuts the chosen tip out of a full report. The 7 is the length of `Tip:** `, so the piece
    // starts at the first letter of the tip and ends with its line.
    const auto tip = [](std::string_view statement, std::string_view message) {
        const std::string report = format_report(statement, message, {}, {}, 0, 0);
        const auto from = report.find("Tip:** ") + 7;
        return report.substr(from, report.find('\n', from) - from);
    };
    // The message `Oh` matches nothing, so the statement decides, in upper or lower case.
    EXPECT_EQ(tip("print", "Oh"), "PRINT displays text on the screen. Make sure you have a screen initialized first.");
    // The statement must match as a whole: `PRINT #` does not get the tip for `PRINT` but the
    // general one.
    EXPECT_EQ(
        tip("PRINT #", "Oh"),
        "Double-check the command syntax in the documentation, or try simplifying your code to isolate the issue.");
    // Here the message is known, and it wins over the statement `IF`.
    EXPECT_EQ(tip("IF", "Sound is not available"),
              "Most graphics commands need `SCREEN` to be called first to set up the display.");
}

TEST(FriendlyMessage, RewordsWhatItKnows) {
    // Pairs of raw and friendly message. A pattern that is not complete leaves the message as it
    // was: `'GO'` yields the name GO and `''` an empty name, but a lone quote changes nothing. The
    // `.hp` row without its closing quote is different, for there the rest of the message is taken
    // as the name. Spaces around a sprite number are dropped, so `  7 ` is shown as 7.
    const std::string_view cases[][2] = {
        {"Undefined function or subroutine: 'GO'", "Hmm, I can't find a function called `GO`! Double-check the name?"},
        {"Undefined function or subroutine: ''", "Hmm, I can't find a function called ``! Double-check the name?"},
        {"Undefined function or subroutine: '", "Undefined function or subroutine: '"},
        {"Wrong number of arguments for 'MOVE': expected 2, got 3", "`MOVE` expected 2, got 3 Double-check the call?"},
        {"Wrong number of arguments for 'MOVE': expected 2, got 3\n  Expected signature: MOVE(x, y)",
         "`MOVE` expected 2, got 3 Here's what it expects:\n\n`MOVE(x, y)`"},
        {"Wrong number of arguments for MOVE", "Wrong number of arguments for MOVE"},
        {"Graphics error in CLS: a: b", "Something went wrong while drawing (`CLS`)! a: b"},
        {"Cannot access '.hp' - expected an object but got INTEGER",
         "I tried to look up `.hp` but this variable isn't an object — it's a different type!"},
        {"Cannot access '.hp - expected an object but got INTEGER",
         "I tried to look up `.hp - expected an object but got INTEGER` but this variable isn't an object — it's a "
         "different type!"},
        {"Cannot modify sprite  7 : not owned by this player",
         "That sprite (7) belongs to another player! `RESERVE SPRITE` gives you a free number."},
        {"ON KEY requires a BASIC SUB, not native function: ABS",
         "I can only use a SUB you've defined for `ON KEY` — `ABS` is a built-in function, not a SUB!"},
        {"Undefined SUB for TIMER: Tick",
         "I can't find a SUB called `Tick` for `TIMER`! Make sure it's defined before this line."},
        {"Handler expects 2 arguments, but 1 were provided",
         "The event handler has the wrong number of parameters! Handler expects 2 arguments, but 1 were provided"},
        {"Shader '' not found",
         "I can't find a shader called ``! Make sure you define it with `SHADER \"\" ... END "
         "SHADER` before using it."},
        {"Shader ' not found", "Shader ' not found"},
        {"Program executed too many statements without yielding (5 stmts since last yield)",
         "Program executed too many statements without yielding (5 stmts since last yield)"}};
    // The statement is the same for all rows, so names such as `TIMER` and `CLS` must come out of
    // the message itself.
    for (const auto& [message, friendly] : cases) EXPECT_EQ(friendly_message("on key", message), friendly);
}

TEST(ResourceMessage, NamesWhatIsMissing) {
    // The statement, in any case, tells what kind of thing is missing, and the quotes in the
    // message tell its name.
    EXPECT_EQ(resource_message("SetFont", "font 'Big' not found"),
              "I couldn't find a font called `Big`! Make sure it's loaded with `LOADFONT` first.");
    // With no quoted name the sentence says `that font` instead of showing an empty name.
    EXPECT_EQ(resource_message("SETFONT", "not found"),
              "I couldn't find that font! Make sure it's loaded with `LOADFONT` first.");
    // Shader names stand in double quotes, unlike the font's single ones.
    EXPECT_EQ(resource_message("SET LAYER", "Shader \"x\": Compilation failed"),
              "There's a problem with your shader `x`! Double-check the SHADER block syntax.");
    // An unknown statement keeps its spelling, and the message is added unchanged.
    EXPECT_EQ(resource_message("Cls", "no"), "Something went wrong in `Cls`! no");
}

TEST(LanguageNote, ReadsTheLastLineOfATraceback) {
    // The trailing line break and the carriage returns must be skipped, or the last line would
    // seem empty and `KeyError` would not be found.
    EXPECT_EQ(language_note("python", "Traceback:\n  File\r\nKeyError: 'a'\r\n"),
              "That key is not in the dict. `d.get(key)` returns None instead of failing.");
    // Without any error text the general advice for the language is given.
    EXPECT_TRUE(language_note("PYTHON", "").starts_with("Read the traceback from the bottom up"));
    // The first argument can also be a topic that is no language; its note does not depend on the
    // message, so `KeyError` has no effect here.
    EXPECT_EQ(language_note("sprite", "KeyError"),
              "Sprites need to be enabled before use: `vorex.basic(\"ENABLE SPRITE 1\")`.");
}

/// As the parser writes it.
std::string parse_error(const std::string& place, const std::string& code, const std::string& expected) {
    // Only the place, the code and the expected rules vary. The 3 in the margin and the caret are
    // fixed, so the line and column have to be read from the place after the arrow.
    return " --> " + place + "\n  |\n3 | " + code + "\n  |    ^---\n  |\n  = expected " + expected;
}

TEST(ParseMessage, GuessesFromWhatWasExpected) {
    // The first six rows share place and code, so the expected rules alone decide, and `statement`
    // outweighs `expression` when both are named. The shader rows depend on the column: in
    // `imageScale`, column 6 is just behind the five letters of `image`, which shows that a
    // reserved word was read there. Columns 1 and 99, or a name that is no longer than `image`,
    // give the general message.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"3:5", "PRINT x", "string_content", "Looks like a string isn't closed — missing a quote mark (`\"`)?"},
        {"3:5", "PRINT x", "EOI or statement", "There's something unexpected at the end of this line."},
        {"3:5", "PRINT x", "expression", "I was expecting a value or expression here."},
        {"3:5", "PRINT x", "expression, statement", "I don't recognize this as a valid statement."},
        {"3:5", "PRINT x", "color, size", "I was expecting a comma here to separate values."},
        {"3:5", "PRINT x", "nothing", "I got confused by the syntax here."},
        {"3:26", "USE NUMBER speed DEFAULT -2", "shader_default_value",
         "A shader setting's DEFAULT can't be negative."},
        {"3:6", "imageScale", "shader_binop", "In a shader, a name can't start with `IMAGE`, and `imageScale` does."},
        {"3:12", "screen_sizex", "shader_binop",
         "In a shader, a name can't start with `SCREEN_SIZE`, and `screen_sizex` does."},
        {"3:1", "imageScale", "shader_binop", "I got confused by the syntax here."},
        {"3:3", "image", "shader_binop", "I got confused by the syntax here."},
        {"3:99", "imageScale", "shader_binop", "I got confused by the syntax here."}};
    for (const auto& [place, code, expected, message] : cases)
        EXPECT_EQ(friendly_parse_message(parse_error(place, code, expected)).message, message) << code;
    // The tip offers a usable name: a prefix is put in front and the letters become small.
    EXPECT_NE(friendly_parse_message(parse_error("3:6", "imageScale", "shader_binop")).tip.find("like `my_imagescale`"),
              std::string::npos);
    // Text without a place or expected rules must still give a message.
    EXPECT_EQ(friendly_parse_message("anything").message, "I got confused by the syntax here.");
}

TEST(ParseMessage, SeesInTheCodeWhatTheGrammarHasNoNamesFor) {
    // What can follow a finished value. Quite different mistakes end in this same list, so rows
    // that use it can be told apart only by their code and column.
    const std::string after_value = "kw_or, kw_and, add_op, or postfix_op";
    // The column splits the code into what was read and what was not. `PRINT (1 + 2` has 12
    // characters and fails at column 13, its end, with a bracket still open, so `)` is missing. `x
    // = MAX(1 2)` fails at column 11, on the 2 inside the brackets, so a comma is missing. `THEN`
    // is unexpected after `WHILE`, but after `IF (x = 1` it points to the open bracket.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"3:1", "", "end_sub or statement", "Looks like a block isn't closed properly. It begins at `a.bas` line 7."},
        {"3:5", "NEXT", "lvalue_postfix", "Looks like a block isn't closed properly. It begins at `a.bas` line 7."},
        {"3:5", "END SUB", "word_boundary or lvalue_postfix",
         "Looks like a block isn't closed properly. It begins at `a.bas` line 7."},
        {"3:9", "IF x = 1", after_value, "I need a `THEN` after your `IF` condition!"},
        {"3:7", "PRINT \"hello", "EOI, not_expr, or print_sep",
         "Looks like a string isn't closed — missing a quote mark (`\"`)?"},
        {"3:13", "PRINT (1 + 2", after_value, "Looks like there's a missing closing parenthesis."},
        {"3:11", "x = MAX(1 2)", after_value, "I was expecting a comma here to separate values."},
        {"3:9", "DIM a(10)", after_value, "I need `AS` and a type here."},
        {"3:11", "IF (x = 1 THEN PRINT 2", after_value, "Looks like there's a missing closing parenthesis."},
        {"3:5", "LET x = 5", "lvalue_postfix", "I don't recognize this as a valid statement."},
        {"3:5", "    SET COLOR red", "shader_comment, end_when, or shader_stmt_line",
         "I don't recognize this as a valid statement."},
        {"3:5", "x = ", "not_expr", "I was expecting a value or expression here."},
        {"3:25", "IF a THEN b = 1 ELSE IF c THEN d = 2", "lvalue_postfix",
         "Another `IF` can't follow an `ELSE` in its line."},
        {"3:16", "IF a THEN GOTO b", "lvalue_postfix", "This can't stand in an `IF` of one line."},
        {"3:16", "IF a THEN BEEP ELSE b = 1", "word_boundary or lvalue_postfix",
         "No `ELSE` can follow this statement in its line."},
        {"3:14", "SET SPRITE 1 ALPHA 0.5", after_value, "I was expecting an opening parenthesis here."},
        {"3:7", "EVENT name$", "string, event_target, or lvalue_postfix", "I need a text in double quotes here."},
        {"3:12", "STOP TIMER name$", "EOI or string", "I need a text in double quotes here."},
        {"3:7", "CALL Jump", "receiver_index", "I was expecting an opening parenthesis here."},
        {"3:18", "CALL EVENT Jump()", "local_modifier or guard_modifier", "I need `AS` and a name here."},
        {"3:26", "CALL TIMER Jump() EVERY 3 AS \"t\"", "kw_or, postfix_op, or time_unit",
         "I need a time with its unit here."},
        {"3:7", "CLOSE 1", "file_handle or lvalue_postfix", "I need the number of a file here."},
        {"3:7", "PRINT #file, 3", "EOI, not_expr, or file_handle", "I need the number of a file here."},
        {"3:6", "PUSH hero.bag, 3", "lvalue_postfix",
         "Only a variable's own name can stand here, and no field or element."},
        {"3:6", "SWAP a(1), b", "lvalue_postfix",
         "Only a variable's own name can stand here, and no field or element."},
        {"3:8", "INPUT a(1)", "EOI", "Only a variable's own name can stand here, and no field or element."},
        {"3:6", "x = {gold 12}", "string", "I need a `:` between a name and its value here."},
        {"3:2", "hp", "array_bounds", "I need `AS` and a type here."},
        {"3:13", "WHILE x < 3 THEN", after_value, "There's something unexpected at the end of this line."},
        {"3:16", "SET SPRITE 1, 2", after_value, "I was expecting a comma here to separate values."}};
    // The last argument is the place where the open block begins. It is given for all rows but may
    // appear only in the messages about a block that isn't closed.
    for (const auto& [place, code, expected, message] : cases)
        EXPECT_EQ(friendly_parse_message(parse_error(place, code, expected), {"a.bas", 7}).message, message) << code;
    // The sixth character tells the two calls apart, since they fail at different columns: `Greet
    // 3` at its 3 in column 7, `Greet(3)` behind its end in column 9. Both must lead to the same
    // advice about `CALL`.
    for (const char* code : {"Greet(3)", "Greet 3"})
        EXPECT_EQ(friendly_parse_message(parse_error(code[5] == ' ' ? "3:7" : "3:9", code, "lvalue_postfix")).tip,
                  "Check the spelling. If it is a SUB of yours, write `CALL` before it: `CALL Name(1, 2)`");
    // A near miss of a known statement is answered with the right spelling.
    EXPECT_NE(friendly_parse_message(parse_error("3:6", "NEXT SPRITES", "lvalue_postfix")).tip.find("`NEXT SPRITE`"),
              std::string::npos);
}

TEST(ParseReport, PointsIntoTheFileThatALineCameFrom) {
    const std::string error = parse_error("2:8", "NEXT", "statement");
    // Returns the location line of the report, or empty text if the report has none.
    const auto place = [&](std::vector<LineOrigin> origins) {
        const std::string report = format_parse_error(error, origins);
        const auto from = report.find("**Location:**");
        return from == report.npos ? "" : report.substr(from, report.find('\n', from) - from);
    };
    EXPECT_EQ(place({}), "**Location:** line 2, column 8");
    EXPECT_EQ(place({{"main.bas", 1}}), "**Location:** line 2, column 8");
    EXPECT_EQ(place({{"main.bas", 1}, {"lib/a.bas", 4}}), "**Location:** `lib/a.bas` line 4, column 8");
    // An entry without a file marks a line that came from no file, so no location is shown at all.
    EXPECT_EQ(place({{"main.bas", 1}, {}}), "");
    // The parser's own text is kept word for word in a block that can be unfolded.
    EXPECT_TRUE(
        format_parse_error("a\nb").ends_with("Press **F1** for help\n\n<details>\n<summary>Details</summary>\n\n"
                                             "```\na\nb\n```\n\n</details>\n"));
}

TEST(ImportError, NamesTheFile) {
    // The file name is what stands between the single quotes.
    EXPECT_EQ(import_error_text("IMPORT 'lib.bas' not found"), "I can't find the file `lib.bas` — is the path right?");
    EXPECT_EQ(import_error_text("Cannot read 'lib.bas': stream did not contain valid UTF-8"),
              "I can't read the letters in `lib.bas`. Save it again in your editor, with UTF-8 as its encoding.");
    // With no name to show, the original message is added in brackets so that the reason isn't
    // lost.
    EXPECT_EQ(import_error_text("Cannot read it"), "I can't find that file — is the path right? (Cannot read it)");
    EXPECT_EQ(import_error_text("Too deep"), "Something went wrong loading the file: Too deep");
}

}  // namespace

}  // namespace vorex
