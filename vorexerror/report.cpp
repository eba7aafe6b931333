/*
 * Builds the Markdown report of an error and picks its sentences. The choosing is done by `say`,
 * with a different rule table for each kind of text, while `report_place` and `markdown_report`
 * only lay out what they are given. `format_report` joins the two for runtime errors, and the
 * parse report uses the same layout.
 */
#include "vorexerror/report.h"

#include "vorexerror/ascii.h"
#include "vorexerror/markdown.h"
#include "vorexerror/rules.h"
#include "vorexerror/text_lines.h"

namespace vorex {

std::string friendly_message(std::string_view statement, std::string_view message) {
    return say(rewording, statement, message);
}

std::string resource_message(std::string_view statement, std::string_view message) {
    return say(resource_tips, statement, message);
}

std::string language_note(std::string_view statement, std::string_view message) {
    // Errors of the Python program and of the engine it called have separate tables, and the
    // statement's name decides between them.
    if (!is_word(statement, "python")) return say(python_engine_tips, statement, message);
    const auto lines = lines_of(message);  // of a traceback, the last one is the error
    return say(python_program_tips, statement, lines.empty() ? "" : lines.back());
}

std::string markdown_report(std::string_view place, std::string_view message, std::string_view tip) {
    std::string out = "## Vorex-tan here!\n\n";
    if (!place.empty()) out.append("**Location:** ").append(place) += "\n\n";
    out.append(message) += "\n\n---\n\n**Vorex-tan's Tip:** ";
    out.append(tip) += "\n\nPress **F1** for help\n";
    return out;
}

std::string report_place(std::optional<std::string_view> file, std::uint64_t line, std::string_view column) {
    std::string out;
    if (file) out.append("`").append(*file) += "` ";
    return out.append("line ").append(std::to_string(line)).append(", column ").append(column);
}

// The default tip is chosen by the original message, not by its friendly rewording, whose words
// the table doesn't know.
std::string format_report(std::string_view statement, std::string_view message, std::optional<std::string_view> hint,
                          std::optional<std::string_view> file, std::uint64_t line, std::uint64_t column) {
    return markdown_report(line ? report_place(file, line, std::to_string(column)) : "",
                           friendly_message(statement, message),
                           hint ? std::string(*hint) : say(default_tips, statement, message));
}

}  // namespace vorex
