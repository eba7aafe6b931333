#include "vorexcore/debug/breakpoints.h"

#include <utility>

#include "vorexerror/ascii.h"
#include "vorexerror/numbers.h"
#include "vorexerror/trim.h"

namespace vorex::debug {
namespace {

std::string_view without_folder(std::string_view path) { return path.substr(path.rfind('/') + 1); }

}  // namespace

std::optional<BreakpointKey> parse_breakpoint_location(std::string_view text) {
    text = trim(text);
    BreakpointKey key;
    if (const std::size_t colon = text.rfind(':'); colon != text.npos) {
        key.file = text.substr(0, colon);
        text.remove_prefix(colon + 1);
    }
    const auto line = parse_number<std::uint64_t>(text);
    if (!line) return {};
    key.line = *line;
    return key;
}

bool breakpoint_matches_file(const BreakpointKey& key, std::string_view file) {
    return !key.file || same_letters(without_folder(*key.file), without_folder(file));
}

bool breakpoint_matches_location(const BreakpointKey& key, const SourcePosition& at) {
    return key.line == at.line && (at.file ? breakpoint_matches_file(key, *at.file) : !key.file);
}

std::vector<MessagePiece> pieces_of(std::string_view rest) {
    std::vector<MessagePiece> pieces;
    for (;;) {
        const std::size_t open = rest.find('{'), close = rest.find('}', open);
        if (close == rest.npos) break;
        if (open > 0) pieces.push_back({rest.substr(0, open), false});
        pieces.push_back({rest.substr(open + 1, close - open - 1), true});
        rest.remove_prefix(close + 1);
    }
    if (!rest.empty()) pieces.push_back({rest, false});
    return pieces;
}

void Breakpoints::add(BreakpointKey key, std::shared_ptr<Breakpoint> breakpoint) {
    const std::lock_guard hold(lock);
    const auto changed = std::make_shared<Table>(*table);
    changed->insert_or_assign(std::move(key), std::move(breakpoint));
    table = changed;
}

bool Breakpoints::remove(const BreakpointKey& key) {
    const std::lock_guard hold(lock);
    const auto changed = std::make_shared<Table>(*table);
    if (!changed->erase(key)) return false;
    table = changed;
    return true;
}

void Breakpoints::clear() {
    const std::lock_guard hold(lock);
    table = std::make_shared<const Table>();
}

std::shared_ptr<const Breakpoints::Table> Breakpoints::snapshot() const {
    const std::lock_guard hold(lock);
    return table;
}

}  // namespace vorex::debug
