#include "vorexbasic/value/containers.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>

#include "vorexbasic/value/memory.h"

namespace vorex::basic2 {

void ArrayCell::reserve_more(std::size_t count) {
    const std::size_t wanted = size + count;
    if (wanted <= capacity) return;
    if (wanted > longest_array) fail("array-too-long", {{"count", count}});

    // A queue moves back to the start of its block. Unless that frees half of it, the block grows too.
    const bool mostly_free = front >= size;
    if (front) std::memmove(static_cast<void*>(items - front), static_cast<const void*>(items), size * sizeof(Value));
    items -= front;
    capacity += std::exchange(front, 0);
    if (mostly_free && wanted <= capacity) return;

    const std::size_t places = std::min(std::max<std::size_t>(wanted, 2 * size), longest_array);
    items = static_cast<Value*>(reallocate(items, places * sizeof(Value)));
    capacity = places;
}

void ArrayCell::append(std::span<const Value> more) {
    reserve_more(more.size());
    std::uninitialized_copy(more.begin(), more.end(), items + size);
    size += more.size();
}

Value ArrayCell::pop() { return size ? std::move(items[--size]) : Value(); }

Value ArrayCell::dequeue() {
    if (!size) return {};
    --size, --capacity, ++front;
    return std::move(*items++);
}

void ArrayCell::truncate(std::size_t new_size) {
    while (size > new_size) items[--size].clear();
}

MapKey::MapKey(const Value& key) {
    if (key.is(Kind::text)) {
        std::uint32_t& known = key.cell<TextCell>().known_hash;
        value = &key;
        text = text_of(key);
        hash = known ? known : known = hash_of(text);
    } else if (key.is(Kind::integer)) {
        text = {digits, std::to_chars(digits, std::end(digits), key.integer()).ptr};
        hash = hash_of(text);
    } else {
        refuse(key, "bad-map-key");
    }
}

static constexpr std::uint32_t small_map = 8;

static std::uint32_t& hash_in(const MapCell::Entry& entry) { return entry.key.cell<TextCell>().known_hash; }

static bool has_key(const MapCell::Entry& entry, std::string_view key) {
    const std::string_view own = text_of(entry.key);
    return own.size() == key.size() && (own.data() == key.data() || own == key);
}

Value* MapCell::find(const MapKey& key) const {
    if (!slots) {
        for (Entry& entry : entries())
            if (hash_in(entry) == key.hash && has_key(entry, key.text)) return &entry.value;
        return nullptr;
    }
    const std::uint32_t mask = 2 * capacity - 1;
    for (std::uint32_t place = key.hash & mask; slots[place].hash; place = (place + 1) & mask) {
        if (slots[place].hash != key.hash) continue;
        if (Entry& entry = entries()[slots[place].entry]; has_key(entry, key.text)) return &entry.value;
    }
    return nullptr;
}

Value MapCell::get(const MapKey& key) const {
    const Value* found = find(key);
    return found ? *found : Value();
}

void MapCell::set(const MapKey& key, Value value) {
    if (Value* found = find(key)) {
        *found = std::move(value);
        return;
    }
    Value text = key.to_value();
    if (count() == capacity) grow();
    hash_in(*new (items + size) Entry{std::move(text), std::move(value)}) = key.hash;
    if (slots) enter(key.hash, count());
    size += 2;
}

void MapCell::enter(std::uint32_t hash, std::uint32_t entry) {
    const std::uint32_t mask = 2 * capacity - 1;
    std::uint32_t place = hash & mask;
    while (slots[place].hash) place = (place + 1) & mask;
    slots[place] = {hash, entry};
}

void MapCell::grow() {
    if (size >= longest_array) fail("array-too-long", {{"count", 1}});
    const std::uint32_t before = capacity, wanted = std::max(2 * capacity, 4u);
    items = static_cast<Value*>(reallocate(items, wanted * sizeof(Entry)));
    const std::unique_ptr<Slot[]> old(std::exchange(slots, wanted > small_map ? new Slot[2 * wanted]() : nullptr));
    capacity = wanted;
    if (old) {
        for (const Slot& slot : std::span(old.get(), 2 * before))
            if (slot.hash) enter(slot.hash, slot.entry);
    } else if (slots) {
        for (std::uint32_t entry = 0; entry < count(); ++entry) enter(hash_in(entries()[entry]), entry);
    }
}

std::vector<const MapCell::Entry*> MapCell::sorted() const {
    std::vector<const Entry*> all;
    all.reserve(count());
    for (const Entry& entry : entries()) all.push_back(&entry);
    std::ranges::sort(all, {}, [](const Entry* entry) { return text_of(entry->key); });
    return all;
}

void future_deliver(const Value& future, Value result) {
    FutureCell& cell = future_of(future);
    if (cell.result()) return;
    new (cell.items) Value(std::move(result));
    cell.size = 1;
    for (const auto& wake : std::exchange(cell.waiters, {})) wake();
}

}  // namespace vorex::basic2
