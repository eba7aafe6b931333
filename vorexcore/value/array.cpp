#include "vorexcore/value/array.h"

#include <sys/mman.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include "vorexcore/value/appending.h"
#include "vorexcore/value/bury.h"
#include "vorexcore/value/room.h"

namespace vorex {

namespace {

std::size_t product(std::span<const std::size_t> shape) {
    return std::accumulate(shape.begin(), shape.end(), std::size_t(1), std::multiplies());
}

/// Steps to the next index in row-major order.
void advance(Shape& index, const Shape& shape) {
    for (std::size_t at = shape.size(); at-- > 0 && ++index[at] == shape[at];) index[at] = 0;
}

std::size_t place_of(std::span<const std::size_t> index, const Shape& shape) {
    std::size_t place = 0;
    for (std::size_t i = 0; i < shape.size(); ++i) place = place * shape[i] + index[i];
    return place;
}

}  // namespace

void prefer_large_pages(const void* begin, std::size_t bytes) {
    constexpr std::uintptr_t large_page = 2 << 20;
    const auto from = reinterpret_cast<std::uintptr_t>(begin);
    const auto first = (from + large_page - 1) & ~(large_page - 1), end = (from + bytes) & ~(large_page - 1);
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);  // it may say no
}

std::optional<std::size_t> element_count(std::span<const std::size_t> shape) {
    std::size_t count = 1;
    bool empty = false;
    for (const std::size_t size : shape) {
        empty |= size == 0;
        if (size > MAX_ARRAY_ELEMENTS / count) return {};
        count *= std::max<std::size_t>(size, 1);
    }
    return empty ? 0 : count;
}

Array::Array(std::vector<GameValue> elements) : storage(std::move(elements)), dimensions{own.size()} {}
Array::Array(std::vector<GameValue> elements, Shape shape, bool from_lists)
    : from_lists(from_lists), storage(std::move(elements)), dimensions(std::move(shape)) {}
Array::Array(GameValue parent, std::size_t base, Shape shape, bool from_lists)
    : from_lists(from_lists), dimensions(std::move(shape)), parent(std::move(parent)), base(base) {}
Array::~Array() { bury(storage); }

std::size_t Array::size() const {
    if (is_view()) return product(dimensions);
    auto hold = guard();
    return own.size();
}

std::size_t Array::rank() const {
    auto hold = guard();
    return dimensions.size();
}

Shape Array::shape() const {
    auto hold = guard();
    return dimensions;
}

std::vector<GameValue> Array::elements() const {
    std::vector<GameValue> copies = with_room_for(size());  // before the lock
    if (!is_view()) {
        auto hold = guard();
        copies.assign(own.begin(), own.end());
        return copies;
    }
    const Array& whole = parent.as<Array>();
    const std::size_t count = product(dimensions);
    std::lock_guard hold(whole.lock);
    if (base <= whole.own.size() && count <= whole.own.size() - base)
        copies.assign(whole.own.begin() + base, whole.own.begin() + base + count);
    return copies;
}

std::size_t Array::offset_of_many(std::span<const std::int64_t> index) const {
    constexpr auto nowhere = std::numeric_limits<std::size_t>::max();
    if (index.size() != dimensions.size()) return nowhere;
    std::size_t place = 0;
    for (std::size_t i = 0; i < index.size(); ++i) {
        const auto at = static_cast<std::size_t>(index[i]);  // a negative index is beyond every size
        if (at >= dimensions[i]) return nowhere;
        place = place * dimensions[i] + at;
    }
    return place;
}

GameValue Array::get_in_view(std::span<const std::int64_t> index) const {
    const std::size_t at = offset_of_many(index);
    const Array& whole = parent.as<Array>();
    std::lock_guard hold(whole.lock);
    return at < whole.own.size() && base + at < whole.own.size() ? whole.own[base + at] : GameValue::unset();
}

bool Array::set_in_view(std::span<const std::int64_t> index, GameValue& value) {
    const std::size_t at = offset_of_many(index);
    const Array& whole = parent.as<Array>();
    std::lock_guard hold(whole.lock);
    if (at >= whole.own.size() || base + at >= whole.own.size()) return false;
    parent.as<Array>().own[base + at].swap(value);
    return true;
}

bool Array::append_at(std::span<const std::int64_t> index, const GameValue& seen, const GameValue& more) {
    const Array& whole = is_view() ? parent.as<Array>() : *this;
    std::lock_guard hold(whole.lock);
    const std::size_t at = offset(index);
    if (at >= whole.own.size() || base + at >= whole.own.size()) return false;
    GameValue& element = whole.own[base + at];
    return append_if_same(element, seen, more);
}

GameValue Array::get_at(std::size_t place) const {
    if (is_view()) return place < size() ? parent.as<Array>().get_at(base + place) : GameValue::unset();
    std::lock_guard hold(lock);  // a view that alone holds this array may itself be shared
    return place < own.size() ? own[place] : GameValue::unset();
}

void Array::own_from(std::size_t first) {
    own = std::span(storage).subspan(first);
    if (dimensions.size() == 1) dimensions[0] = own.size();
}

void Array::drop_shifted() {
    storage.erase(storage.begin(), storage.end() - std::ssize(own));
    own_from(0);
}

bool Array::set_at(std::size_t place, GameValue value) {
    auto hold = guard();
    if (place >= own.size()) return false;
    own[place].swap(value);
    return true;
}

bool Array::push(GameValue value) {
    if (is_view()) return true;
    auto hold = guard();
    if (own.size() >= MAX_ARRAY_ELEMENTS) return false;
    const std::size_t first = shifted();
    storage.push_back(std::move(value));
    own_from(first);
    return true;
}

GameValue Array::pop() {
    GameValue last = GameValue::unset();
    if (is_view()) return last;
    auto hold = guard();
    if (own.empty()) return last;
    last.swap(own.back());
    const std::size_t first = shifted();
    storage.pop_back();
    own_from(first);
    return last;
}

GameValue Array::shift() {
    GameValue first = GameValue::unset();
    if (is_view()) return first;
    auto hold = guard();
    if (own.empty()) return first;
    first.swap(own.front());
    own_from(shifted() + 1);
    if (shifted() > own.size()) drop_shifted();  // moves fewer elements than were taken since the last time
    return first;
}

std::optional<std::string> Array::redim(Shape shape, const GameValue& fill) {
    if (is_view()) return "cannot REDIM a sliced array view — it shares storage with its parent";
    const auto count = element_count(shape);
    if (!count) return "an array holds at most " + std::to_string(MAX_ARRAY_ELEMENTS) + " elements";

    // Everything new is made before the lock is taken, and everything old dies after it is let go.
    const bool list = shape.size() == 1;
    std::vector<GameValue> next, dropped;
    for (std::size_t i = list ? std::min(size(), *count) : 0; i < *count; ++i) next.push_back(deep_copy(fill));

    auto hold = guard();
    if (shape.size() != dimensions.size())
        return "REDIM PRESERVE cannot change the number of dimensions (" + std::to_string(dimensions.size()) + " → " +
               std::to_string(shape.size()) + "); only the size of each dimension may change";
    if (list) {
        const std::size_t first = shifted(), end = first + *count;
        if (end > storage.capacity()) storage.reserve(std::max(end, 2 * storage.size()));
        own_from(first);
        if (*count < own.size())
            dropped.assign(std::make_move_iterator(own.begin() + *count), std::make_move_iterator(own.end()));
        // Another thread may have changed the length since: then some of the new elements aren't needed, or a few
        // plain zeros are.
        for (GameValue& value : next)
            if (storage.size() < end) storage.push_back(std::move(value));
        storage.resize(end);
        own_from(first);
    } else {
        Shape index(dimensions.size());
        for (GameValue& value : own) {
            const bool fits = std::ranges::equal(index, shape, std::less());
            if (fits) next[place_of(index, shape)].swap(value);
            advance(index, dimensions);
        }
        storage.swap(next);
        own_from(0);
    }
    dimensions = std::move(shape);
    return {};
}

GameValue Array::slice(std::span<const std::int64_t> leading) const {
    const Shape all = shape();
    if (leading.size() >= all.size()) return GameValue::unset();
    std::size_t from = 0;
    for (std::size_t i = 0; i < leading.size(); ++i) {
        const auto at = static_cast<std::size_t>(leading[i]);
        if (at >= all[i]) return GameValue::unset();
        from += at * product(std::span(all).subspan(i + 1));
    }
    return GameValue::make<Array>(is_view() ? parent : GameValue::share(*this), base + from,
                                  Shape(all.begin() + leading.size(), all.end()), from_lists);
}

GameValue make_list(std::vector<GameValue> elements) { return GameValue::make<Array>(std::move(elements)); }

GameValue make_array(std::vector<GameValue> elements, Shape shape, bool from_lists) {
    if (element_count(shape) != elements.size()) return GameValue::unset();
    return GameValue::make<Array>(std::move(elements), std::move(shape), from_lists);
}

GameValue make_filled_array(Shape shape, const GameValue& fill) {
    const auto count = element_count(shape);
    if (!count) return GameValue::unset();
    std::vector<GameValue> elements = with_room_for(*count);
    const bool plain = fill.kind() != Kind::ARRAY && fill.kind() != Kind::OBJECT;
    if (plain) {
        elements.assign(*count, fill);
    } else {
        while (elements.size() < *count) elements.push_back(deep_copy(fill));
    }
    return GameValue::make<Array>(std::move(elements), std::move(shape));
}

GameValue make_array_of_rows(std::vector<GameValue> values, const Shape& sizes) {
    if (element_count(sizes) != values.size()) return GameValue::unset();
    const Shape shape(sizes.rbegin(), sizes.rend());
    std::vector<GameValue> elements(values.size());
    Shape index(sizes.size()), reversed(sizes.size());
    for (GameValue& value : values) {
        std::ranges::reverse_copy(index, reversed.begin());
        elements[place_of(reversed, shape)].swap(value);
        advance(index, sizes);
    }
    return GameValue::make<Array>(std::move(elements), shape);
}

}  // namespace vorex
