/*
 * Turns message tables into lookups and errors into readable text. A table is read line by line,
 * where a tip belongs to the message before it. To show an error, its code is looked up in the
 * table and then in those beneath, and its values fill the placeholders; a code that no table
 * knows is shown with its raw values instead.
 */
#include "vorexbasic/errors/messages.h"

#include <fmt/format.h>
#include <strings.h>

#include <algorithm>

#include "vorexerror/trim.h"

extern const std::string_view basic2_messages_file;

namespace vorex::basic2 {

MessageLine read_message_line(std::string_view line) {
    using enum MessageLine::Kind;
    line = trim(line);
    if (line.empty() || line.starts_with('#')) return {comment};
    // The first colon divides the line, so the text may hold more of them.
    const std::size_t colon = line.find(':');
    if (colon == line.npos) return {unreadable};

    const std::string_view key = trim(line.substr(0, colon)), text = trim(line.substr(colon + 1));
    if (key.empty() || text.empty()) return {unreadable};
    // Tested before the check on codes, which would refuse the capital in `Tip`. It also means
    // that no message can have the code `tip`.
    if (key.size() == 3 && strncasecmp(key.data(), "tip", 3) == 0) return {tip, {}, text};
    if (key.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") != key.npos) return {unreadable};
    return {message, key, text};
}

std::string fill_placeholders(std::string_view text, const ErrorValues& params) {
    std::string filled;
    for (std::size_t open; (open = text.find('{')) != text.npos;) {
        filled += text.substr(0, open);
        text.remove_prefix(open + 1);
        const std::size_t close = text.find_first_of("{}");
        const bool closed = close != text.npos && text[close] == '}';
        const auto value = closed ? std::ranges::find(params, text.substr(0, close), &ErrorValue::name) : params.end();
        // An unknown name or a brace that isn't closed leaves the `{` as it is, and the search
        // goes on right behind it. With name = x, `{{name}` becomes `{x`.
        if (value == params.end()) {
            filled += '{';
        } else {
            filled += value->text;
            text.remove_prefix(close + 1);
        }
    }
    return filled += text;
}

Messages Messages::parse_text(std::string_view text) {
    Messages table;
    std::string_view code;
    while (!text.empty()) {
        // A last line without a line break gives npos, and size - 1 then takes all that is left.
        const std::size_t end = std::min(text.find('\n'), text.size() - 1);
        const MessageLine line = read_message_line(text.substr(0, end + 1));
        text.remove_prefix(end + 1);
        // The code is remembered for tips that follow, across comments and unreadable lines. A tip
        // before the first message finds no entry and is dropped.
        if (line.kind == MessageLine::Kind::message) table.insert_message(code = line.code, line.text);
        if (line.kind == MessageLine::Kind::tip) table.set_tip(code, line.text);
    }
    return table;
}

const Messages& Messages::builtin() {
    static const Messages table = parse_text(basic2_messages_file);
    return table;
}

const Messages::Entry* Messages::find(std::string_view code) const {
    // An entry here hides the one beneath entirely: if it has no tip, the lower one's tip isn't
    // used.
    if (const auto found = entries.find(code); found != entries.end()) return &found->second;
    return beneath ? beneath->find(code) : nullptr;
}

void Messages::insert_message(std::string_view code, std::string_view message) {
    // Replaces the whole entry, old tip included, so a tip has to be set after its message.
    entries.insert_or_assign(std::string(code), Entry{std::string(message)});
}

void Messages::set_tip(std::string_view code, std::string_view tip) {
    if (const auto found = entries.find(code); found != entries.end()) found->second.tip = tip;
}

std::string message_text(const Messages& messages, const VorexError& error) {
    const Messages::Entry* entry = messages.find(error.code);
    return entry ? fill_placeholders(entry->message, error.params) : error.code + " " + debug_text(error.params);
}

std::optional<std::string> message_tip(const Messages& messages, const VorexError& error) {
    const Messages::Entry* entry = messages.find(error.code);
    if (!entry || !entry->tip) return std::nullopt;
    return fill_placeholders(*entry->tip, error.params);
}

std::string message_error_display(const Messages& messages, const VorexError& error) {
    const std::string place = error.file.empty() ? "line " : error.file + ":";
    std::string text = fmt::format("{}{}: {}", place, error.line, message_text(messages, error));
    if (const auto tip = message_tip(messages, error)) text += "\n    Vorex-tan's Tip: " + *tip;
    return text;
}

}  // namespace vorex::basic2
