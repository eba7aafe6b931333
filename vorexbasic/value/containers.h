// The cells that hold values: arrays, maps, objects, futures, and functions that carry something. A Heap makes them.
#pragma once
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/value/text.h"
#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

inline constexpr std::size_t longest_array = 1 << 26;

/// All that a container holds lies side by side, so the collector needs to know nothing of its kind.
struct Container : Cell {
    std::uint32_t size = 0;
    Value* items = nullptr;
    Container *before = this, *after = this;  // in the ring of all that its heap has made
    std::uint32_t outside = 0;                // for the collector: holders that aren't containers
    Kind kind = Kind::null;

    std::span<Value> values() const { return {items, size}; }
};

struct ArrayCell : Container {
    std::uint32_t front = 0, capacity = 0;  // the places of its block before `items`, and from there on

    /// Fails with "array-too-long" beyond `longest_array`.
    void reserve_more(std::size_t count);
    void push(Value item) {
        if (size == capacity) reserve_more(1);
        new (items + size++) Value(std::move(item));
    }
    /// `more` must not lie in this array.
    void append(std::span<const Value> more);
    /// NULL when it is empty.
    Value pop();
    Value dequeue();
    void truncate(std::size_t new_size);
};
inline ArrayCell& array_of(const Value& array) { return array.cell<ArrayCell>(); }

/// What a map is asked for. It lies in the text or value that it was made from.
class MapKey {
public:
    MapKey(std::string_view text) : text(text), hash(hash_of(text)) {}
    MapKey(const char* text) : MapKey(std::string_view(text)) {}
    MapKey(const std::string& text) : MapKey(std::string_view(text)) {}
    /// An integer stands for its digits. Fails with "bad-map-key" for all but those and texts.
    MapKey(const Value& key);
    MapKey(const MapKey&) = delete;

    Value to_value() const { return value ? *value : new_text(text); }
    std::string_view text;
    std::uint32_t hash;

private:
    const Value* value = nullptr;
    char digits[20];
};

/// Its items are keys and values in turn, in the order of their coming. Nothing ever takes one out.
struct MapCell : Container {
    struct Entry {
        Value key, value;
    };
    struct Slot {
        std::uint32_t hash, entry;
    };
    std::uint32_t capacity = 0;  // of entries
    Slot* slots = nullptr;       // twice as many; a small map has none and is searched from its start

    std::size_t count() const { return size / 2; }
    std::span<Entry> entries() const { return {reinterpret_cast<Entry*>(items), count()}; }
    /// In the byte order of their keys, which is how a program sees them. They last until the map grows.
    std::vector<const Entry*> sorted() const;

    Value* find(const MapKey& key) const;
    /// NULL for a key that it hasn't.
    Value get(const MapKey& key) const;
    void set(const MapKey& key, Value value);

private:
    void grow();
    void enter(std::uint32_t hash, std::uint32_t entry);
};
inline MapCell& map_of(const Value& map) { return map.cell<MapCell>(); }

/// Its items are its fields.
struct ObjectCell : Container {
    const Basic2Type* type;
};
inline ObjectCell& object_of(const Value& object) { return object.cell<ObjectCell>(); }

/// A closure's items are what it captured; a bound method's is its receiver; a bound call's are named here.
struct FunctionCell : Container {
    enum BoundCall { positional, named, closure, future };
    std::uint32_t function;
};

/// Its one item, once it has it, is the result.
struct FutureCell : Container {
    std::vector<std::function<void()>> waiters;  // called once, when it is filled; they hold no values

    const Value* result() const { return size ? items : nullptr; }
};
inline FutureCell& future_of(const Value& future) { return future.cell<FutureCell>(); }
/// Only the first value stays.
void future_deliver(const Value& future, Value result);

}  // namespace vorex::basic2
