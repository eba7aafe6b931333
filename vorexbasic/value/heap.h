// Makes a program's containers, and frees those that only hold each other.
#pragma once
#include <initializer_list>
#include <span>
#include <string_view>

#include "vorexbasic/code/program.h"
#include "vorexbasic/value/containers.h"

namespace vorex::basic2 {

/// It must outlive every container that it has made. A span of values that isn't const is moved from.
class Heap {
public:
    Heap() = default;
    Heap(const Heap&) = delete;
    ~Heap() { collect(); }

    /// An empty array with room for so many items.
    Value new_array(std::size_t capacity = 0);
    Value new_array(std::span<Value> items);
    Value new_map(std::initializer_list<std::pair<std::string_view, Value>> entries = {});
    Value new_object(const Basic2Type& type, std::span<Value> fields);
    /// A closure, a bound call or a bound method.
    Value new_function(Kind kind, std::uint32_t function, std::span<Value> carried);
    Value new_future();
    Value new_value(const Constant& described);

    /// Counts memory that a dead cycle could keep, in values, towards the next collection.
    void charge(std::size_t values) { made += values; }
    /// When as many values were made as were alive last time: one huge array isn't walked again and again.
    bool collection_is_due() const { return made > due; }
    /// Empties the containers that nothing but containers reaches, and answers how many those were.
    std::size_t collect();

private:
    template <class SomeCell>
    SomeCell* make(Kind kind, std::size_t places);

    static constexpr std::size_t least_due = 8192;
    Container ring;
    std::size_t made = 0, due = least_due;
};

}  // namespace vorex::basic2
