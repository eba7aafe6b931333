// What the definition blocks share: TILEMAP, MUSIC, PATTERN, BEHAVIOR and the instruments.
//
// A block's value is a map, which its lines fill and its END reads. The natives for lines take all they need from their
// row: `block` names the block that they write into, or several with commas, and `key` is the entry of its map;
// "fields.name" is an entry of the map under "fields". A record that is made of a call has its parameters as keys.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/value/value.h"

namespace vorex::basic2 {

/// Answers the call as a record, with an empty array under each of the words of `key`.
Value open_record(HostCall& call);
/// Stores the one argument, or an array of several.
Value set_field(HostCall& call);
/// Stores the call as a record.
Value set_record(HostCall& call);
/// Adds the call as a record to an array.
Value append_record(HostCall& call);
/// Adds the one argument to an array: the END of a block inside another.
Value close_record(HostCall& call);

constexpr NativeRow opening(std::string_view name, std::string_view lists) {
    return {.name = name, .sort = NativeRow::plain, .run = open_record, .key = lists};
}
constexpr NativeRow line(std::string_view name, Value (*run)(HostCall&), std::string_view block, std::string_view key) {
    return {.name = name, .sort = NativeRow::plain, .run = run, .key = key, .block = block};
}

// For lines with code of their own. In a map that the program has spoiled they do nothing, and its END refuses it.

/// The arguments from that place on.
Value record_of_call(HostCall& call, std::size_t first = 0);
/// Under the row's key, in the row's block.
void store_in_block(HostCall& call, Value value);
void append_to_block(HostCall& call, std::string_view block, std::string_view key, Value item);

/// A block's map as its END reads it. The program can reach that map, so whatever isn't of its kind refuses the call.
class BlockRecord {
public:
    /// `what` is how a refusal speaks of it: "a TILEMAP".
    BlockRecord(Value map, std::string_view what);

    /// NULL if it isn't there.
    Value operator[](std::string_view key) const { return map_of(map).get(key); }
    bool has(std::string_view key) const { return !(*this)[key].is_nothing(); }
    std::vector<Value> list(std::string_view key) const;
    std::vector<BlockRecord> records(std::string_view key, std::string_view what_each) const;
    /// The display texts of a list that needn't be there.
    std::vector<std::string> names(std::string_view key) const;
    /// In the order of their keys.
    std::vector<std::pair<std::string, Value>> entries() const { return value_to_view(map); }

private:
    Value map;
    std::string_view what;
};

/// An array of numbers as a coordinate; unset for any other value.
GameValue record_pair_to_coordinate(const Value& pair);

}  // namespace vorex::basic2
