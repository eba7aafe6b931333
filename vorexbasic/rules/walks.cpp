#include "vorexbasic/rules/walks.h"

#include "vorexbasic/value/cells.h"

namespace vorex::basic2 {

void Walk::start(Heap& heap, Value walked) {
    if (walked.is(Kind::range) && start_range(walked)) return;
    position = 0;
    beside.clear();
    if (walked.is(Kind::range)) {
        source = new_iterator(walked.first.integer, walked.second.integer, 1);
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
