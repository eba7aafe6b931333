// Stepping through a range, an array, a map or an iterator.
#pragma once
#include "vorexbasic/value/heap.h"

namespace vorex::basic2 {

/// Lies in three locals of the loop's function.
struct Walk {
    /// A range: from the number last given to the last of all. An array, which may change meanwhile. An iterator.
    /// For a map, the keys that it had at the start.
    Value source;
    Value position;  // how many items it has given
    Value beside;    // of a range: 1 or -1. Of a map: the map

    void start(Heap& heap, Value walked);
    /// False, with nothing done, for the one range whose start nothing comes before.
    bool start_range(const Value& range) {
        const std::int64_t first = range.first.integer, last = range.second.integer;
        const std::int64_t towards = first <= last ? 1 : -1;
        const auto before = static_cast<std::int64_t>(static_cast<std::uint64_t>(first) - towards);
        // One before the first of all integers is the last of them.
        if (before == last) return false;
        source = Value(Kind::range, {before}, {last});
        position = 0;
        beside = towards;
        return true;
    }
    /// Gives the next key of a map, or the next item of anything else. False at the end.
    bool next(Value& item);
    /// Gives the key and its value, or the position and the item. A walk uses either this or the other.
    bool next(Value& key, Value& item);
};

}  // namespace vorex::basic2
