// The lines at which a program is to stop.
#pragma once
#include <atomic>
#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/syntax/symbol.h"

namespace vorex::debug {

struct BreakpointKey {
    std::optional<std::string> file;  // none: that line of every file
    std::uint64_t line = 0;

    auto operator<=>(const BreakpointKey&) const = default;
};
/// "15" or "main.bas:15".
std::optional<BreakpointKey> parse_breakpoint_location(std::string_view text);
/// Of a file only the name counts, in any case, and not its folder.
bool breakpoint_matches_file(const BreakpointKey& key, std::string_view file);
bool breakpoint_matches_location(const BreakpointKey& key, const SourcePosition& at);

struct Breakpoint {
    std::optional<std::string> condition = {};
    std::optional<std::string> log_message = {};  // is told in place of a stop
    std::uint64_t ignore_count = 0;               // so many hits are let pass
    std::atomic<std::uint64_t> hits = 0;
};

/// A log message is text with expressions between braces.
struct MessagePiece {
    std::string_view text;
    bool is_expression;
};
std::vector<MessagePiece> pieces_of(std::string_view log_message);

/// Any thread may use it.
class Breakpoints {
public:
    using Table = std::map<BreakpointKey, std::shared_ptr<Breakpoint>>;

    /// In place of one with the same key.
    void add(BreakpointKey key, std::shared_ptr<Breakpoint> breakpoint = std::make_shared<Breakpoint>());
    bool remove(const BreakpointKey& key);
    void clear();

    /// What the table holds now. Every change makes a new one, so the pointer tells whether there was any.
    std::shared_ptr<const Table> snapshot() const;

private:
    mutable std::mutex lock;
    std::shared_ptr<const Table> table = std::make_shared<const Table>();
};

}  // namespace vorex::debug
