// Arrays of any number of dimensions, and views of their parts.
#pragma once
#include <mutex>
#include <span>
#include <vector>

#include "vorexcore/value/spin_lock.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// The size of each dimension.
using Shape = std::vector<std::size_t>;

/// How many elements a shape has; nothing if an array may not be that large.
std::optional<std::size_t> element_count(std::span<const std::size_t> shape);

/// Elements in row-major order (the last index varies fastest), shared by all values that refer to the array. Every
/// operation is safe beside others; elements are copied out, never worked on under the lock.
///
/// An array that a single value refers to is seen by that value's owner alone, so it needs no lock.
class Array : public Counted {
public:
    static constexpr Kind KIND = Kind::ARRAY;

    /// A list.
    explicit Array(std::vector<GameValue> elements);
    /// As many elements as the shape says.
    Array(std::vector<GameValue> elements, Shape shape, bool from_lists = false);
    ~Array() override;

    /// A script has written it as lists in lists, the first index outside, and so to_rows() gives it back.
    const bool from_lists = false;

    bool is_view() const { return parent.is_set(); }
    std::size_t size() const;
    std::size_t rank() const;
    Shape shape() const;
    /// Copies of all elements; none if a view's parent has shrunk below it.
    std::vector<GameValue> elements() const;

    /// What `look` makes of the element where it lies, or of null where there is none. An object's lock is the only one
    /// that may be taken meanwhile.
    template <class Look>
    std::invoke_result_t<Look, const GameValue*> look_at(std::span<const std::int64_t> index, const Look& look) const {
        if (is_view()) [[unlikely]]
            return look_in_view(index, look);
        const HeldLock hold = guard();
        const auto at = offset(index);
        return look(at < own.size() ? std::as_const(own).data() + at : nullptr);
    }
    /// Unset where there is no such element: a wrong number of indices, or one that is negative or too large.
    GameValue get(std::span<const std::int64_t> index) const {
        return look_at(index, [](const GameValue* element) { return element ? *element : GameValue::unset(); });
    }
    GameValue get(std::int64_t index) const { return get(std::span(&index, 1)); }
    /// False where there is no such element.
    bool set(std::span<const std::int64_t> index, GameValue value) { return exchange(index, value); }
    /// The same, and hands back what was there: whoever holds a lock lets it die later.
    bool exchange(std::span<const std::int64_t> index, GameValue& value) {
        if (is_view()) return set_in_view(index, value);
        auto hold = guard();
        const auto at = offset(index);
        if (at >= own.size()) return false;
        own[at].swap(value);
        return true;
    }
    bool set(std::int64_t index, GameValue value) { return set(std::span(&index, 1), std::move(value)); }

    /// append_if_same() for an element.
    bool append_at(std::span<const std::int64_t> index, const GameValue& seen, const GameValue& more);

    /// The element at a place in row-major order, or unset.
    GameValue get_at(std::size_t place) const;
    /// Stores the element at a place in row-major order, of a whole array.
    bool set_at(std::size_t place, GameValue value);

    // For lists; they do nothing to a view, and give an unset value where nothing can be taken.
    bool push(GameValue value);  // false if the list is full
    GameValue pop();
    GameValue shift();

    /// Changes the size of each dimension and keeps the elements that still fit; new ones are copies of `fill`. On
    /// failure changes nothing and says why.
    std::optional<std::string> redim(Shape shape, const GameValue& fill);

    /// The part that the leading indices choose, as an array that shares these elements; unset if they choose none.
    GameValue slice(std::span<const std::int64_t> leading) const;

private:
    Array(GameValue parent, std::size_t base, Shape shape, bool from_lists);

    HeldLock guard() const { return HeldLock(held_by(1) ? nullptr : &lock); }
    /// The element's place, or one beyond all elements.
    std::size_t offset(std::span<const std::int64_t> index) const {
        if (index.size() == 1 && dimensions.size() == 1) return static_cast<std::size_t>(index[0]);
        if (index.size() == 2 && dimensions.size() == 2) {
            const auto row = static_cast<std::size_t>(index[0]), column = static_cast<std::size_t>(index[1]);
            if (row < dimensions[0] && column < dimensions[1]) return row * dimensions[1] + column;
        }
        return offset_of_many(index);
    }
    std::size_t offset_of_many(std::span<const std::int64_t> index) const;
    template <class Look>
    [[gnu::noinline]] std::invoke_result_t<Look, const GameValue*> look_in_view(std::span<const std::int64_t> index,
                                                                                const Look& look) const {
        const GameValue copy = get_in_view(index);
        return look(copy.is_set() ? &copy : nullptr);
    }
    GameValue get_in_view(std::span<const std::int64_t> index) const;
    bool set_in_view(std::span<const std::int64_t> index, GameValue& value);
    std::size_t shifted() const { return storage.size() - own.size(); }
    /// After `storage` has changed: its elements begin at that place.
    void own_from(std::size_t first);
    void drop_shifted();

    mutable SpinLock lock;              // guards the elements and the shape; a view's shape never changes
    std::vector<GameValue> storage;     // begins with the empty places that shift() has left
    std::span<GameValue> own{storage};  // the rest of it
    Shape dimensions;
    const GameValue parent = GameValue::unset();  // of a view: the whole array
    const std::size_t base = 0;

    friend class GameValue;
};

GameValue make_list(std::vector<GameValue> elements);
/// Unset if the shape has another number of elements.
GameValue make_array(std::vector<GameValue> elements, Shape shape, bool from_lists = false);
/// Each element is a copy of its own; unset if the array would be too large.
GameValue make_filled_array(Shape shape, const GameValue& fill);

// In lists inside lists, as literals and the network write an array of several dimensions, the outermost list runs over
// the last index and the innermost ones over the first: the rows of a picture are the rows of grid(x, y).

/// The array that was written as nested lists: `sizes` from the outermost to the innermost, and the values as they
/// stand there. Unset if their number doesn't fit.
GameValue make_array_of_rows(std::vector<GameValue> values, const Shape& sizes);

/// An array as nested lists: `element` turns a value into a Result, `list` a std::vector of Results into one.
template <class Result, class Element, class List>
Result to_rows(const Array& array, Element element, List list) {
    const Shape shape = array.shape();
    const auto elements = array.elements();
    Shape strides(shape.size(), 1);
    for (std::size_t i = shape.size(); i-- > 1;) strides[i - 1] = strides[i] * shape[i];
    const auto level = [&](const auto& deeper, std::size_t depth, std::size_t at) -> Result {
        if (depth == shape.size()) return element(at < elements.size() ? elements[at] : GameValue::unset());
        const std::size_t dimension = array.from_lists ? depth : shape.size() - 1 - depth;
        std::vector<Result> results;
        results.reserve(shape[dimension]);
        for (std::size_t i = 0; i < shape[dimension]; ++i)
            results.push_back(deeper(deeper, depth + 1, at + i * strides[dimension]));
        return list(std::move(results));
    };
    return shape.empty() ? list(std::vector<Result>()) : level(level, 0, 0);
}

}  // namespace vorex
