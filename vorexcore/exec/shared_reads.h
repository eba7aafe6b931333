// `HOST.hits = HOST.hits + 1` in two programs or handlers at once: neither waits, and both count.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>

#include "vorexcore/value/value.h"

namespace vorex {

/// What becomes of a new value for a shared field that was worked out from its old one, if others have written there
/// meanwhile.
enum class Overtaken : std::uint8_t {
    stands,     // it replaces theirs
    adds,       // what it has added to the old one is added to theirs
    gives_way,  // it isn't stored: whoever wrote it decides, or works it out again
};

/// How a field was when it was read.
struct SharedRead {
    std::uint64_t version = 0;  // no other value of any field has the same
    Kind kind = Kind::INTEGER;
    bool is_own = false;  // it was written there, not read
    std::uint32_t statement = 0;
    GameValue amount = {};  // the number; of a text or list, how long it was
    std::string end = {};   // a text's last bytes, which a longer one still has there
};

/// What one run of game code has last read of each shared field. What it writes itself counts as read, too.
class SharedReads {
public:
    void note(const void* field, std::uint64_t version, const GameValue& value, bool is_own = false);
    /// Null if it hasn't read the field.
    const SharedRead* find(const void* field) const {
        const auto found = reads.find(field);
        return found == reads.end() || found->second.statement != statement ? nullptr : &found->second;
    }
    void let_go() { reads.clear(); }
    /// Whoever walks through all players for days must not remember them all.
    bool are_many() const { return reads.size() > 1000; }

    /// For a statement that changes a field from what it has read there: what was read before that doesn't matter to
    /// it, and what counts is how the field was first, since it can read that again or call a function that does.
    void begin_statement() { ++statement, in_statement = true; }
    /// Goes on after a statement that has run within this one: what that has written counts.
    void go_on_after(const SharedReads& inner);

    bool in_statement = false;

private:
    std::uint32_t statement = 0;
    std::unordered_map<const void*, SharedRead> reads;
};

/// Who writes a shared field, and what is to happen if others were quicker. That is asked only when they were.
struct SharedWriter {
    SharedReads& reads;
    std::function<Overtaken()> when_overtaken;
};

/// What the field holds `now`, and what `written` had added to it as it was read.
GameValue added_anew(const GameValue& now, const GameValue& written, const SharedRead& read);

}  // namespace vorex
