#include "vorexbasic/rules/parts.h"

#include <algorithm>

#include "vorexbasic/value/cells.h"

namespace vorex::basic2 {
namespace {

constexpr std::string_view past_array = "index-out-of-bounds", past_text = "text-out-of-bounds";

std::size_t index_position(const Value& index, std::size_t size, std::string_view past_the_edge = past_array) {
    if (!index.is(Kind::integer)) refuse(index, "bad-index");
    if (static_cast<std::uint64_t>(index.integer()) >= size)
        fail(past_the_edge, {{"index", index.integer()}, {"size", size}});
    return index.integer();
}

/// The first and the last place that a range means; both the same for a number.
std::pair<std::size_t, std::size_t> slice_positions(const Value& index, std::size_t size, std::string_view code) {
    const bool is_range = index.is(Kind::range);
    const std::size_t first = index_position(is_range ? Value(index.first.integer) : index, size, code);
    return {first, is_range ? index_position(index.second.integer, size, code) : first};
}

Value array_slice(Heap& heap, const ArrayCell& array, const Value& range) {
    const auto [from, to] = slice_positions(range, array.size, past_array);
    const std::size_t first = std::min(from, to), count = std::max(from, to) - first + 1;
    Value slice = heap.new_array(count);
    array_of(slice).append(array.values().subspan(first, count));
    if (from > to) std::ranges::reverse(array_of(slice).values());
    return slice;
}

Value coordinate_with_component(const Value& coordinate, std::size_t place, const Value& part) {
    if (!coordinate.is(Kind::coordinate) && place < 2) {
        Value pair[] = {coordinate_component(coordinate, 0), coordinate_component(coordinate, 1)};
        pair[place] = part;
        return new_coordinate(pair);
    }
    std::vector<Value> parts = coordinate_components(coordinate);
    parts.resize(std::max(parts.size(), place + 1), 0);
    parts[place] = part;
    return new_coordinate(parts);
}

Value index_write(Heap& heap, const Value& target, const Value& index, Value item) {
    if (target.is_coordinate())
        return coordinate_with_component(target, index_position(index, coordinate_size(target)), item);
    if (target.is(Kind::array)) {
        array_of(target).items[index_position(index, array_of(target).size)] = std::move(item);
    } else if (target.is(Kind::map)) {
        const std::size_t before = map_of(target).size;
        map_of(target).set(index, std::move(item));
        heap.charge(map_of(target).size - before);
    } else {
        refuse(target, "not-indexable");
    }
    return Value::absent();
}

[[noreturn]] void unknown_field(std::string_view field, std::string_view type) {
    fail("unknown-field", {{"field", field}, {"type", type}});
}

/// Which part of a coordinate, a vector or an object a name means, if any.
std::optional<std::size_t> find_member(const Value& value, MemberName name) {
    const std::string_view text = text_of(name.text);
    if (value.is_coordinate()) {
        const std::size_t place = std::string_view("xyzw").find(text);
        if (text.size() == 1 && place != text.npos) return place;
    } else if (value.is(Kind::vector)) {
        if (text == "start" || text == "stop") return text == "stop";
    } else if (value.is(Kind::object)) {
        const std::int32_t field = look_up_member(object_of(value).type->field_of, name.number);
        if (field >= 0) return field;
    }
    return std::nullopt;
}

std::size_t member_position(const Value& value, MemberName name) {
    if (const auto place = find_member(value, name)) return *place;
    const bool has_fields = value.is_coordinate() || value.is(Kind::vector) || value.is(Kind::object);
    if (!has_fields) refuse(value, "no-fields", {{"field", text_of(name.text)}});
    unknown_field(text_of(name.text), value_type_name(value));
}

}  // namespace

Value index_read(Heap& heap, const Value& from, const Value& index) {
    if (index.is(Kind::real_range)) fail("range-has-fractions", {{"range", value_to_text(index)}});
    if (from.is(Kind::map)) return map_of(from).get(index);
    if (from.is(Kind::array)) {
        const ArrayCell& array = array_of(from);
        return index.is(Kind::range) ? array_slice(heap, array, index) : array.items[index_position(index, array.size)];
    }
    if (from.is(Kind::text)) {
        const auto [first, last] = slice_positions(index, character_count(from), past_text);
        return text_slice(from, first, last);
    }
    if (!from.is_coordinate()) refuse(from, "not-callable");
    return coordinate_component(from, index_position(index, coordinate_size(from)));
}

Value index_read_chain(Heap& heap, const Value& from, std::span<const Value> indexes) {
    Value reached = from;
    for (const Value& index : indexes) reached = index_read(heap, reached, index);
    return reached;
}

// Only a coordinate gives a copy, and its parts are numbers: so a copy goes back one level at most.
Value index_write_chain(Heap& heap, const Value& target, std::span<const Value> indexes, Value item) {
    if (indexes.empty()) fail("index-needs-argument");
    if (indexes.size() == 1) return index_write(heap, target, indexes[0], std::move(item));
    const std::span<const Value> last_two = indexes.last(2);
    const Value outer = index_read_chain(heap, target, indexes.first(indexes.size() - 2));
    Value copy = index_write(heap, index_read(heap, outer, last_two[0]), last_two[1], std::move(item));
    return copy.is(Kind::absent) ? copy : index_write(heap, outer, last_two[0], std::move(copy));
}

std::optional<std::uint32_t> method_of_value(const Basic2Program& program, const Value& value, std::uint32_t name) {
    if (!value.is(Kind::object)) return std::nullopt;
    const Basic2Type& type = *object_of(value).type;
    std::int32_t method = look_up_member(type.method_of, name);
    if (method < 0 && type.number < program.types.size())
        method = look_up_member(program.types[type.number]->method_of, name);
    return method < 0 ? std::nullopt : std::optional<std::uint32_t>(method);
}

bool has_member(const Basic2Program& program, const Value& from, MemberName name) {
    if (from.is(Kind::map)) return !map_of(from).get(name.text).is_nothing();
    return method_of_value(program, from, name.number) || find_member(from, name);
}

Value member_read(Heap& heap, const Basic2Program& program, const Value& from, MemberName name) {
    if (from.is(Kind::map)) return map_of(from).get(name.text);
    if (const auto method = method_of_value(program, from, name.number)) {
        Value receiver = from;
        return heap.new_function(Kind::bound_method, *method, {&receiver, 1});
    }
    const std::size_t place = member_position(from, name);
    if (from.is_coordinate()) return coordinate_component(from, place);
    return from.is(Kind::vector) ? parts_of(from)[place] : object_of(from).items[place];
}

Value member_write(Heap& heap, const Value& target, MemberName name, Value item) {
    if (target.is(Kind::map)) return index_write(heap, target, name.text, std::move(item));
    const std::size_t place = member_position(target, name);
    if (target.is_coordinate()) return coordinate_with_component(target, place, item);
    if (target.is(Kind::vector)) {
        if (!item.is_coordinate()) refuse(item, "vector-needs-coordinates");
        return place == 0 ? new_vector(item, parts_of(target)[1]) : new_vector(parts_of(target)[0], item);
    }
    object_of(target).items[place] = std::move(item);
    return Value::absent();
}

void override_fields(ObjectCell& object, const Value& values) {
    const Basic2Type& type = *object.type;
    if (values.is(Kind::null)) return;
    if (!values.is(Kind::map)) refuse(values, "type-values-need-map", {{"name", type.name}});

    std::optional<std::string_view> first_unknown;
    for (const auto& [key, value] : map_of(values).entries()) {
        const auto field = std::ranges::find(type.fields, text_of(key));
        if (field != type.fields.end()) {
            object.items[field - type.fields.begin()] = value;
        } else if (!first_unknown || text_of(key) < *first_unknown) {
            first_unknown = text_of(key);
        }
    }
    if (first_unknown) unknown_field(*first_unknown, type.name);
}

}  // namespace vorex::basic2
