/*
 * Allocates containers, links them into the heap's ring and frees them. A container normally dies
 * when its last holder lets go, which leads through `bury` to `bury_container`, where it leaves
 * the ring. Containers that hold each other never get there alone, so `collect` finds them by
 * walking the ring and empties them, after which the same path frees them. Allocations are charged
 * in values, and that sum decides when a collection is due.
 */
#include "vorexbasic/value/heap.h"

#include <algorithm>
#include <memory>

#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/memory.h"

namespace vorex::basic2 {
namespace {

/// What a cell itself takes, in values.
constexpr std::size_t cell_weight = 3;

// The items go first, while the cell can still say where they are. Destroying them may bury
// further containers, which `bury_container` then queues. Items placed directly behind the cell
// share its block and go with the last `free`.
void free_container(Container* dead) {
    std::ranges::destroy(dead->values());
    if (dead->kind == Kind::array) {
        // The items can start `front` places into their block, and `free` needs the block's
        // beginning: with a `front` of 3 that is three places back.
        std::free(dead->items - static_cast<ArrayCell*>(dead)->front);
    } else if (dead->kind == Kind::map) {
        std::free(dead->items);
        delete[] static_cast<MapCell*>(dead)->slots;
    } else if (dead->kind == Kind::future) {
        std::destroy_at(static_cast<FutureCell*>(dead));
    }
    std::free(dead);
}

// What dies while another is being freed waits in a list: a chain of a million arrays must not take the stack.
void bury_container(Container* dead) {
    thread_local Container* waiting = nullptr;
    thread_local bool busy = false;
    // The neighbours are joined before `after` is reused as the link of the waiting list.
    dead->before->after = dead->after;
    dead->after->before = dead->before;
    dead->after = std::exchange(waiting, dead);
    // When a free is already running further up the stack, its loop takes this one too. If A holds
    // B and B holds C, freeing A only queues B, and the loop then frees B, which queues C.
    if (std::exchange(busy, true)) return;
    while (waiting) free_container(std::exchange(waiting, waiting->after));
    busy = false;
}

Value fill(Container* cell, std::span<Value> items) {
    // The places are raw memory, so the values are constructed there, not assigned: an assignment
    // would first let go of whatever the old bytes seemed to hold.
    std::uninitialized_move(items.begin(), items.end(), cell->items);
    cell->size = items.size();
    return Value::holding(cell->kind, cell);
}

void for_each_child(const Container& cell, auto visit) {
    for (const Value& item : cell.values())
        if (item.is_container()) visit(item.cell<Container>());
}

}  // namespace

// `Cell` has no virtual destructor, so the kind must lead to the cell's real type. Texts are plain
// malloc blocks with nothing to destroy.
void bury(Kind kind, Cell* dead) {
    switch (kind) {
        case Kind::text: return std::free(dead);
        case Kind::coordinate:
        case Kind::vector: return delete static_cast<PartsCell*>(dead);
        case Kind::iterator: return delete static_cast<IteratorCell*>(dead);
        case Kind::error: return delete static_cast<ErrorCell*>(dead);
        default: return bury_container(static_cast<Container*>(dead));
    }
}

/// A cell with places for so many items behind it.
template <class SomeCell>
SomeCell* Heap::make(Kind kind, std::size_t places) {
    // Cell and items share one block, with the items right behind the cell. The places stay
    // unconstructed until the caller fills them.
    auto* cell = new (allocate(sizeof(SomeCell) + places * sizeof(Value))) SomeCell;
    cell->kind = kind;
    if (places) cell->items = reinterpret_cast<Value*>(cell + 1);
    // `ring` is no real container but the fixed point of a circular list, so linking and unlinking
    // need no test for an empty list or an end.
    cell->before = &ring;
    cell->after = ring.after;
    ring.after->before = cell;
    ring.after = cell;
    charge(cell_weight + places);
    return cell;
}

Value Heap::new_array(std::size_t capacity) {
    // An array's items lie in a block of their own so that they can grow, hence no places here and
    // a separate charge: a capacity of 10 costs 3 + 10.
    Value array = Value::holding(Kind::array, make<ArrayCell>(Kind::array, 0));
    array_of(array).reserve_more(capacity);
    charge(capacity);
    return array;
}

Value Heap::new_array(std::span<Value> items) {
    Value array = new_array(items.size());
    for (Value& item : items) array_of(array).push(std::move(item));
    return array;
}

Value Heap::new_map(std::initializer_list<std::pair<std::string_view, Value>> entries) {
    Value map = Value::holding(Kind::map, make<MapCell>(Kind::map, 0));
    for (const auto& [key, value] : entries) map_of(map).set(key, value);
    return map;
}

Value Heap::new_object(const Basic2Type& type, std::span<Value> fields) {
    auto* cell = make<ObjectCell>(Kind::object, fields.size());
    cell->type = &type;
    return fill(cell, fields);
}

Value Heap::new_function(Kind kind, std::uint32_t function, std::span<Value> carried) {
    auto* cell = make<FunctionCell>(kind, carried.size());
    cell->function = function;
    return fill(cell, carried);
}

Value Heap::new_future() { return Value::holding(Kind::future, make<FutureCell>(Kind::future, 1)); }

// Arrays and maps are made anew on each call, so changing one doesn't alter another made from the
// same description. Ranges and coordinates start with zeros.
Value Heap::new_value(const Constant& described) {
    const Value origin(Kind::pair, {});
    switch (described.kind) {
        case Constant::Kind::null: break;
        case Constant::Kind::absent: return Value::absent();
        case Constant::Kind::integer: return described.integer;
        case Constant::Kind::real: return described.real;
        case Constant::Kind::text: return new_text(described.text);
        case Constant::Kind::function: return Value::function(described.integer);
        case Constant::Kind::range: return {Kind::range, {}};
        case Constant::Kind::coordinate: return origin;
        case Constant::Kind::vector: return new_vector(origin, origin);
        case Constant::Kind::array: return new_array();
        case Constant::Kind::map: return new_map();
    }
    return {};
}

// Holders that aren't containers are variables, registers or the host. What none of them reaches is garbage.
std::size_t Heap::collect() {
    const auto for_each_cell = [&](auto visit) {
        for (Container* cell = ring.after; cell != &ring; cell = cell->after) visit(*cell);
    };
    // First each cell's holders are copied, then one is taken off for each reference from a
    // container. What remains counts holders outside. If a variable holds A, and A and B hold each
    // other, A goes from 2 to 1 and B from 1 to 0. The passes must stay separate, or a later copy
    // would overwrite a subtraction.
    for_each_cell([](Container& cell) { cell.outside = cell.holders; });
    for_each_cell([](Container& cell) { for_each_child(cell, [](Container& child) { --child.outside; }); });

    std::vector<Container*> reached;
    for_each_cell([&](Container& cell) {
        if (cell.outside) reached.push_back(&cell);
    });
    std::size_t alive = 0;
    // The list grows while it is walked, so it goes by index. In the example above, B is reached
    // from A here and survives.
    for (std::size_t next = 0; next < reached.size(); ++next) {
        alive += cell_weight + reached[next]->size;
        for_each_child(*reached[next], [&](Container& child) {
            // A nonzero count also marks a cell as already listed, so none is listed twice and
            // cycles end.
            if (std::exchange(child.outside, 1) == 0) reached.push_back(&child);
        });
    }

    // Each is held until all are empty, so that none is freed under the loop.
    std::vector<Value> garbage;
    for_each_cell([&](Container& cell) {
        if (cell.outside) return;
        // `holding` doesn't count itself as a holder, so the count is raised by hand to match what
        // the `Value` will later let go of.
        garbage.push_back(Value::holding(cell.kind, &cell));
        ++cell.holders;
    });
    for (const Value& dead : garbage) {
        Container& cell = dead.cell<Container>();
        // The size is 0 before the first item is destroyed, so `free_container` later finds
        // nothing left to destroy. The cells themselves are freed when `garbage` goes, after its
        // size was read for the answer.
        std::destroy_n(cell.items, std::exchange(cell.size, 0));
    }
    made = 0;
    // With 50000 values alive, the next collection waits until more than 50000 have been charged;
    // with few alive, the minimum applies.
    due = std::max(least_due, alive);
    return garbage.size();
}

}  // namespace vorex::basic2
