// PRINT and INPUT.
#include "vorexcore/host/pictures/console.h"

#include <algorithm>

#include "vorexcore/script/helper.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer print(HelperCall& call) {
    PrintStyle style{.newline = call.flag("newline", true), .words = call.flag("words")};
    if (const auto rate = call.optional("rate"))
        style.rate = static_cast<std::uint32_t>(std::clamp<double>(rate->number(), 0, UINT32_MAX));
    print_lines(call.context, call.text("text"), style);
    return {};
}

Answer input(HelperCall& call) {
    auto line = input_line(call.context, call.optional_text("prompt"), call.optional_text("cursor"));
    if (!line) return {};
    return *std::move(line);
}

constexpr ops::OpParam print_takes[] = {
    {"text", Value, "One line or several."},
    {"newline", TrueFalse, "No leaves the cursor behind the text."},
    {"words", TrueFalse, "A word that doesn't fit the line goes to the next."},
    {"rate", Number, "Characters appear one by one, this many milliseconds apart."},
};
constexpr ops::OpParam input_takes[] = {
    {"prompt", Value, "Shown before what is typed."},
    {"cursor", Value, "Marks where the next character goes."},
};

constexpr Helper rows[] = {
    {takes("print", print_takes, "Show text where the cursor is.", 1), print, Gives::value, "PRINT"},
    {takes("input", input_takes, "The line that the player types; nothing if none comes."), input, Gives::value,
     "INPUT"},
};

}  // namespace

std::span<const Helper> console_helpers() { return rows; }

}  // namespace vorex::script
