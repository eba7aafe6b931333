#include "vorexcore/value/object.h"

#include <algorithm>

#include "vorexcore/value/appending.h"
#include "vorexcore/value/bury.h"
#include "vorexcore/value/letters.h"

namespace vorex {

namespace {

constexpr std::size_t few = 12;  // as many names are compared faster than one is hashed

/// False only if no name in other letters can be the same.
bool may_have_small_letter(std::string_view name) {
    return std::ranges::any_of(name, [](char letter) { return (letter >= 'a' && letter <= 'z') || letter & 0x80; });
}

}  // namespace

Object::Object(std::vector<Field> given, std::string class_name, std::size_t named_by_json)
    : class_name(std::move(class_name)), named_by_json(named_by_json) {
    for (Field& field : given) set(field.first, std::move(field.second));
}

Object::~Object() { bury(fields); }

std::size_t Object::find_among_many(std::string_view name) const {
    const auto found = places->find(name);
    return found == places->end() ? nowhere : found->second;
}

std::size_t Object::size() const {
    auto hold = guard();
    return fields.size();
}

GameValue Object::get(std::string_view name) const {
    auto hold = guard();
    const auto at = find(name);
    return at != nowhere ? fields[at].second : GameValue::unset();
}

std::size_t Object::find_anew(std::string_view name, Habit& habit) const {
    const std::size_t at = find_any_case(name);
    if (at != nowhere) habit.store(static_cast<std::uint32_t>(at), std::memory_order_relaxed);
    return at;
}

std::size_t Object::find_in_capitals(std::string_view name) const {
    if (all_capitals && !may_have_small_letter(name)) return nowhere;
    if (places) {
        if (!places_in_capitals) {
            auto made = std::make_unique<Places>();
            for (std::size_t i = 0; i < fields.size(); ++i) made->emplace(folded_case(fields[i].first), i);
            places_in_capitals = std::move(made);
        }
        const auto found = places_in_capitals->find(folded_case(name));
        return found == places_in_capitals->end() ? nowhere : found->second;
    }
    const auto place_of = [&](auto is_same) {
        const auto found = std::ranges::find_if(fields, is_same, &Field::first);
        return found == fields.end() ? nowhere : static_cast<std::size_t>(found - fields.begin());
    };
    const std::size_t at = place_of([&](std::string_view field) { return same_letters(field, name); });
    if (at != nowhere || (is_ascii(name) && std::ranges::all_of(fields, is_ascii, &Field::first))) return at;
    return place_of([folded = folded_case(name)](std::string_view field) { return folded_case(field) == folded; });
}

void Object::add(std::string_view name, GameValue& value) {
    const std::size_t at = fields.size();
    fields.emplace_back(name, std::move(value));
    all_capitals = all_capitals && !may_have_small_letter(name);
    if (places) {
        places->emplace(name, at);
        if (places_in_capitals) places_in_capitals->emplace(folded_case(name), at);
    } else if (fields.size() > few) {
        places = std::make_unique<Places>();
        for (std::size_t i = 0; i < fields.size(); ++i) places->emplace(fields[i].first, i);
    }
}

void Object::set(std::string_view name, GameValue value) {
    auto hold = guard();  // `value` outlives it, and with it the old one
    set_at(find(name), name, value);
}

bool Object::append_any_case(std::string_view name, const GameValue& seen, const GameValue& more) {
    auto hold = guard();
    const auto at = find_any_case(name);
    return at != nowhere && append_if_same(fields[at].second, seen, more);
}

std::vector<std::string> Object::keys() const {
    std::vector<std::string> names;
    auto hold = guard();
    for (const Field& field : fields) names.push_back(field.first);
    return names;
}

std::vector<Object::Field> Object::entries() const {
    auto hold = guard();
    return fields;
}

}  // namespace vorex
