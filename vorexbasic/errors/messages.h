// The words for errors: a table from a code to its message and tip.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "vorexbasic/errors/error.h"

namespace vorex::basic2 {

/// A line of a table of messages, or of the doc comment that declares an error. Its views lie in what was read.
struct MessageLine {
    enum class Kind { comment, message, tip, unreadable };
    Kind kind;
    std::string_view code, text;
};
MessageLine read_message_line(std::string_view line);

/// Puts each value where its name stands in braces. What was put in is not looked at again.
std::string fill_placeholders(std::string_view text, const ErrorValues& params);

class Messages {
public:
    /// An empty table, or one that adds to another, which must outlive it: `Messages program(&Messages::builtin())`.
    explicit Messages(const Messages* beneath = nullptr) : beneath(beneath) {}
    static Messages parse_text(std::string_view text);
    /// The engine's own table, read at first use.
    static const Messages& builtin();

    struct Entry {
        std::string message;
        std::optional<std::string> tip;
    };
    const Entry* find(std::string_view code) const;
    void insert_message(std::string_view code, std::string_view message);
    /// Does nothing for a code that wasn't inserted here.
    void set_tip(std::string_view code, std::string_view tip);

private:
    const Messages* beneath;
    std::map<std::string, Entry, std::less<>> entries;
};

std::string message_text(const Messages& messages, const VorexError& error);
std::optional<std::string> message_tip(const Messages& messages, const VorexError& error);
/// "main.vorex:12: " and the message, with the tip on a line below.
std::string message_error_display(const Messages& messages, const VorexError& error);

}  // namespace vorex::basic2
