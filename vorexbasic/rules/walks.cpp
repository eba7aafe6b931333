#include "vorexbasic/rules/walks.h"

#include "vorexbasic/value/cells.h"

namespace vorex::basic2 {

void Walk::start(Heap& heap, Value walked) {
    position = 0;
    beside.clear();
    if (walked.is(Kind::range)) {
        const std::int64_t first = walked.first.integer, last = walked.second.integer;
        beside = first <= last ? 1 : -1;
        walked.first.integer = static_cast<std::uint64_t>(first) - beside.integer();
        // One before the first of all integers is the last of them.
        source = walked.first.integer == last ? new_iterator(first, last, 1) : walked;
    } else if (walked.is(Kind::map)) {
        source = heap.new_array(map_of(walked).count());
        for (const auto* entry : map_of(walked).sorted()) array_of(source).push(entry->key);
        beside = std::move(walked);
    } else if (walked.is(Kind::array) || walked.is(Kind::iterator)) {
        source = std::move(walked);
    } else if (walked.is(Kind::real_range)) {
        fail("range-has-fractions", {{"range", value_to_text(walked)}});
    } else {
        refuse(walked, "not-iterable");
    }
}

bool Walk::next(Value& item) {
    if (source.is(Kind::range) && source.first.integer != source.second.integer) {
        item = source.first.integer = static_cast<std::uint64_t>(source.first.integer) + beside.integer();
    } else if (source.is(Kind::array) && position.integer() < array_of(source).size) {
        item = array_of(source).items[position.integer()];
    } else if (source.is(Kind::iterator) && !source.cell<IteratorCell>().used_up) {
        item = source.cell<IteratorCell>().take();
    } else {
        source.clear();
        beside.clear();
        return false;
    }
    ++position.first.integer;
    return true;
}

bool Walk::next(Value& key, Value& item) {
    const std::int64_t place = position.integer();
    if (!next(item)) return false;
    if (beside.is(Kind::map)) {
        key = std::move(item);
        item = map_of(beside).get(key);
    } else {
        key = place;
    }
    return true;
}

}  // namespace vorex::basic2
