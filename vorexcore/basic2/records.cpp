#include "vorexcore/basic2/records.h"

#include <fmt/format.h>

#include <cmath>
#include <ranges>

#include "vorexbasic/value/stopping.h"
#include "vorexcore/basic2/faults.h"
#include "vorexcore/value/shapes.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

/// Parameters can't be named like words of the language; keys can.
std::string_view key_of(std::string_view parameter) {
    constexpr std::pair<std::string_view, std::string_view> renamed[] = {
        {"looping", "loop"}, {"loop_", "loop"}, {"target", "to"}, {"kind", "type"}};
    for (const auto& [name, key] : renamed)
        if (name == parameter) return key;
    return parameter;
}

const Value& open_block(const HostCall& call, std::string_view keywords) {
    for (const auto keyword : std::views::split(keywords, ','))
        for (const auto& [name, value] : call.thread.scopes | std::views::reverse)
            if (same_letters(name, {keyword.begin(), keyword.end()})) return value;
    return call.scope_value(keywords.substr(0, keywords.find(',')));  // fails
}

Value entry_of(const Value& map, std::string_view key) { return map.is(Kind::map) ? map_of(map).get(key) : Value(); }

}  // namespace

// ---- lines ----

Value record_of_call(HostCall& call, std::size_t first) {
    Value record = call.heap().new_map();
    for (std::size_t place = first; place < call.arguments.size(); ++place)
        map_of(record).set(key_of(call.function.parameters[place]), call[place]);
    return record;
}

void store_in_block(HostCall& call, Value value) {
    const NativeRow& row = call.row<NativeRow>();
    Value map = open_block(call, row.block);
    const std::size_t dot = row.key.find('.');
    if (dot != row.key.npos) map = entry_of(map, row.key.substr(0, dot));
    if (map.is(Kind::map)) map_of(map).set(row.key.substr(dot + 1), std::move(value));
}

void append_to_block(HostCall& call, std::string_view block, std::string_view key, Value item) {
    const Value list = entry_of(open_block(call, block), key);
    if (list.is(Kind::array)) array_of(list).push(std::move(item));
}

Value open_record(HostCall& call) {
    Value record = record_of_call(call);
    for (const auto key : std::views::split(call.row<NativeRow>().key, ' '))
        map_of(record).set(std::string_view(key.begin(), key.end()), call.heap().new_array());
    return record;
}

Value set_field(HostCall& call) {
    store_in_block(call, call.arguments.size() == 1 ? call[0] : call.heap().new_array(call.arguments));
    return {};
}

Value set_record(HostCall& call) {
    store_in_block(call, record_of_call(call));
    return {};
}

Value append_record(HostCall& call) {
    const NativeRow& row = call.row<NativeRow>();
    append_to_block(call, row.block, row.key, record_of_call(call));
    return {};
}

Value close_record(HostCall& call) {
    const NativeRow& row = call.row<NativeRow>();
    append_to_block(call, row.block, row.key, call[0]);
    return {};
}

// ---- ends ----

BlockRecord::BlockRecord(Value map, std::string_view what) : map(std::move(map)), what(what) {
    halt_if_stopped();  // lists that hold one long list many times take for ever to read
    if (!this->map.is(Kind::map))
        refuse_call(fmt::format("{} is a map, and this is {}", what, value_kind_phrase(this->map)));
}

std::vector<Value> BlockRecord::list(std::string_view key) const {
    const Value list = (*this)[key];
    if (!list.is(Kind::array))
        refuse_call(fmt::format("{}'s `{}` is a list, and this is {}", what, key, value_kind_phrase(list)));
    const std::span<const Value> items = array_of(list).values();
    return {items.begin(), items.end()};
}

std::vector<BlockRecord> BlockRecord::records(std::string_view key, std::string_view what_each) const {
    std::vector<BlockRecord> all;
    for (Value& item : list(key)) all.emplace_back(std::move(item), what_each);
    return all;
}

std::vector<std::string> BlockRecord::names(std::string_view key) const {
    std::vector<std::string> all;
    if (has(key))
        for (const Value& item : list(key)) all.push_back(value_to_text(item));
    return all;
}

GameValue record_pair_to_coordinate(const Value& pair) {
    if (!pair.is(Kind::array) || array_of(pair).size != 2) return GameValue::unset();
    const std::span<const Value> parts = array_of(pair).values();
    for (const Value& part : parts)
        if (!part.is_number() || !std::isfinite(part.number())) return GameValue::unset();
    return coordinate(parts[0].number(), parts[1].number());
}

}  // namespace vorex::basic2
