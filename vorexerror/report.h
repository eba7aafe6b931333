// What a game's author reads when something goes wrong, in the words of Vorex-tan.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vorex {

/// The Markdown report of a runtime error. Line 0 means that no place is known. Without a hint, the message or the
/// statement's name chooses the tip.
std::string format_report(std::string_view statement, std::string_view message, std::optional<std::string_view> hint,
                          std::optional<std::string_view> file, std::uint64_t line, std::uint64_t column);

/// The engine's message as a whole, friendly sentence; a message that isn't known stays as it is.
std::string friendly_message(std::string_view statement, std::string_view message);
/// The tip for a failed resource or graphics operation.
std::string resource_message(std::string_view statement, std::string_view message);
/// The tip for an error that was raised while Python code ran.
std::string language_note(std::string_view statement, std::string_view message);

/// Where a line of a program that was put together from several files came from.
struct LineOrigin {
    std::string_view file;
    std::uint64_t line = 0;  // 0: from no file
};

struct ParseMessage {
    std::string message, tip;
};
/// What a failed parse probably means, guessed from the parser's own text. `open_block` is where the innermost block
/// begins that is open there, if anybody knows.
ParseMessage friendly_parse_message(std::string_view error, LineOrigin open_block = {});
/// The Markdown report of a program that can't be read; `origins` has an entry for each of its lines, or none at all.
std::string format_parse_error(std::string_view error, std::span<const LineOrigin> origins = {},
                               LineOrigin open_block = {});
/// The message for a failed IMPORT.
std::string import_error_text(std::string_view error);

}  // namespace vorex
