/*
 * Builds, extends, counts and cuts texts, each one block with a header and its bytes behind it.
 * New texts go through `joined_text`, which checks the size and notes whether all bytes are ASCII.
 * Counting and slicing use that note to treat bytes as characters, and otherwise walk the UTF-8.
 */
#include "vorexbasic/value/text.h"

#include <algorithm>
#include <functional>
#include <new>

#include "vorexbasic/value/memory.h"

namespace vorex::basic2 {
namespace {

// A byte outside ASCII has its top bit set, and so has the union of all bytes then. An empty text
// counts as ASCII.
bool all_ascii(std::string_view text) {
    unsigned char bits = 0;
    for (const char byte : text) bits |= byte;
    return bits < 0x80;
}

// In UTF-8 the later bytes of a character have the form 10xxxxxx.
bool begins_character(char byte) { return (byte & 0xC0) != 0x80; }

/// The byte at which the character after the one at `start` begins.
std::size_t next_character(std::string_view text, std::size_t start) {
    do ++start;
    while (start < text.size() && !begins_character(text[start]));
    return start;
}

}  // namespace

void check_text_size(std::size_t bytes) {
    if (bytes > longest_text) fail("text-too-long", {{"limit", longest_text}});
}

Value new_text(std::string_view text) { return joined_text(text, {}); }

Value joined_text(std::string_view left, std::string_view right) {
    // The check comes before the sizes are narrowed to 32 bits, which the limit fits easily.
    check_text_size(left.size() + right.size());
    const auto size = static_cast<std::uint32_t>(left.size() + right.size());
    auto* cell = new (allocate(sizeof(TextCell) + size))
        TextCell{.size = size, .capacity = size, .is_ascii = all_ascii(left) && all_ascii(right)};
    std::ranges::copy(right, std::ranges::copy(left, cell->bytes()).out);
    return Value::holding(Kind::text, cell);
}

void append_text(Value& text, std::string_view more) {
    auto* cell = &text.cell<TextCell>();
    const std::size_t size = cell->size + more.size();
    check_text_size(size);
    if (size > cell->capacity) {
        // Half as much again is reserved, so repeated appends rarely reallocate: 10 bytes plus 2
        // give a capacity of 18.
        const std::size_t capacity = std::min(size + size / 2, longest_text);
        // The cell may move, so the value's pointer is replaced directly, without touching the
        // holder count. Any second holder would keep the old address. If memory runs out, this
        // throws before the assignment and the text stays as it was.
        text.first.cell = cell = static_cast<TextCell*>(reallocate(cell, sizeof(TextCell) + capacity));
        cell->capacity = capacity;
    }
    std::ranges::copy(more, cell->bytes() + cell->size);
    cell->size = size;
    // The bytes have changed, so a remembered hash no longer fits.
    cell->known_hash = 0;
    cell->is_ascii &= all_ascii(more);
}

// The top bit is forced on, which leaves 0 free to mean that no hash is known.
std::uint32_t hash_of(std::string_view text) { return std::hash<std::string_view>()(text) | 0x8000'0000; }

std::size_t character_count(const Value& text) {
    if (text.cell<TextCell>().is_ascii) return text_of(text).size();
    return std::ranges::count_if(text_of(text), begins_character);
}

Value text_slice(const Value& text, std::size_t from, std::size_t to) {
    const std::string_view all = text_of(text);
    // From 4 to 2 gives `first` 2 and `count` 3, the same stretch as from 2 to 4; only the order
    // differs below.
    const std::size_t first = std::min(from, to), count = std::max(from, to) - first + 1;
    std::size_t start = first, end = first + count;
    if (!text.cell<TextCell>().is_ascii) {
        start = 0;
        for (std::size_t skipped = 0; skipped < first; ++skipped) start = next_character(all, start);
        end = start;
        for (std::size_t taken = 0; taken < count; ++taken) end = next_character(all, end);
    }
    const std::string_view part = all.substr(start, end - start);
    Value slice = new_text(part);
    if (from <= to) return slice;

    // Whole characters are copied from the front of `part` to the back of the slice, so their
    // bytes keep their order: "aé" becomes "éa". `part` still views the original text, so nothing
    // is overwritten before it is read.
    char* const slice_end = slice.cell<TextCell>().bytes() + part.size();
    for (std::size_t at = 0, next; at < part.size(); at = next) {
        next = next_character(part, at);
        std::ranges::copy(part.substr(at, next - at), slice_end - next);
    }
    return slice;
}

}  // namespace vorex::basic2
