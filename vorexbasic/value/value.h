// The one value of Vorex BASIC 2. Small kinds lie in the value itself, all others in a cell that its holders share.
//
// Only the holder of the engine's lock touches values, also when they die: nothing here is atomic.
#pragma once
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexbasic/errors/error.h"

namespace vorex::basic2 {

// clang-format off
enum class Kind : std::uint32_t {
    null, integer, real, range, real_range, pair, real_pair, function,
    absent,  // marks an argument that wasn't given
    // In a cell:
    text, coordinate, vector, iterator, error,
    // In a cell that the collector knows:
    array, map, object, future, closure, bound_call, bound_method,
};
// clang-format on

struct Cell {
    std::uint32_t holders = 1;
};
/// Frees a cell that has lost its last holder, and without recursion all that only it held.
void bury(Kind kind, Cell* dead);

/// 24 bytes, so that a range and a coordinate of two numbers need no cell. It may be moved as plain bytes.
struct Basic2Value {
    union Word {
        std::int64_t integer;
        double real;
        Cell* cell;
    };
    Kind kind = Kind::null;
    Word first{}, second{};

    Basic2Value() = default;
    Basic2Value(std::integral auto number) : kind(Kind::integer), first{static_cast<std::int64_t>(number)} {}
    Basic2Value(double number) : kind(Kind::real), first{.real = number} {}
    Basic2Value(Kind kind, Word first, Word second = {}) : kind(kind), first(first), second(second) {}
    /// Becomes the first holder of a new cell.
    static Basic2Value holding(Kind kind, Cell* cell) { return {kind, {.cell = cell}}; }
    static Basic2Value absent() { return {Kind::absent, {}}; }
    static Basic2Value function(std::uint32_t number) { return {Kind::function, {number}}; }

    [[gnu::always_inline]] Basic2Value(const Basic2Value& other) : Basic2Value(other.kind, other.first, other.second) {
        hold();
    }
    [[gnu::always_inline]] Basic2Value(Basic2Value&& other) noexcept
        : Basic2Value(std::exchange(other.kind, Kind::null), other.first, other.second) {}
    [[gnu::always_inline]] ~Basic2Value() { let_go(); }
    [[gnu::always_inline]] Basic2Value& operator=(const Basic2Value& other) {
        other.hold();
        put(other.kind, other.first, other.second);
        return *this;
    }
    [[gnu::always_inline]] Basic2Value& operator=(Basic2Value&& other) noexcept {
        put(std::exchange(other.kind, Kind::null), other.first, other.second);
        return *this;
    }
    [[gnu::always_inline]] void set(std::int64_t number) { let_go(), kind = Kind::integer, first.integer = number; }
    [[gnu::always_inline]] void set(double number) { let_go(), kind = Kind::real, first.real = number; }
    [[gnu::always_inline]] void clear() { let_go(), kind = Kind::null; }

    bool is(Kind wanted) const { return kind == wanted; }
    bool is_nothing() const { return is(Kind::null) || is(Kind::absent); }
    bool is_number() const { return is(Kind::integer) || is(Kind::real); }
    bool is_coordinate() const { return is(Kind::pair) || is(Kind::real_pair) || is(Kind::coordinate); }
    bool is_function() const { return is(Kind::function) || kind >= Kind::closure; }
    /// Errors and futures aren't: most operations refuse them.
    bool is_plain() const { return !is(Kind::error) && !is(Kind::future); }
    bool is_counted() const { return kind >= Kind::text; }
    bool is_container() const { return kind >= Kind::array; }
    /// NULL, errors and zeros are false; all else is true, also "" and [].
    bool is_true() const {
        if (is(Kind::integer)) return first.integer != 0;
        return is(Kind::real) ? first.real != 0 : !is_nothing() && !is(Kind::error);
    }
    bool shares_cell_with(const Basic2Value& other) const {
        return is_counted() && kind == other.kind && first.cell == other.first.cell;
    }

    // Each of these is for a value that is known to be of that kind.
    std::int64_t integer() const { return first.integer; }
    double real() const { return first.real; }
    double number() const { return is(Kind::integer) ? static_cast<double>(first.integer) : first.real; }
    template <class SomeCell>
    SomeCell& cell() const {
        return *static_cast<SomeCell*>(first.cell);
    }

private:
    // g++ 12 loses track of the kind, and then takes a small integer for the address of a cell.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Warray-bounds"
    [[gnu::always_inline]] void hold() const {
        if (is_counted()) [[unlikely]]
            ++first.cell->holders;
    }
    [[gnu::always_inline]] void let_go() {
        if (is_counted()) [[unlikely]]
            if (--first.cell->holders == 0) bury(kind, first.cell);
    }
#pragma GCC diagnostic pop
    // The words come by value: letting go may free the place that they were read from.
    [[gnu::always_inline]] void put(Kind new_kind, Word one, Word two) {
        let_go(), kind = new_kind, first = one, second = two;
    }
};
using Value = Basic2Value;

/// Numbers by their worth, texts, ranges, coordinates and vectors by their parts, containers by identity.
bool values_equal(const Value& left, const Value& right);

/// What PRINT shows. A container inside itself, or deeper than 100, is `[...]` or `{...}`. Fails beyond `longest_text`.
std::string value_to_text(const Value& value);
void append_display(std::string& text, const Value& value);
/// What TYPEOF gives.
std::string_view value_type_name(const Value& value);
/// "an integer", "a map": how messages speak of a value.
std::string_view value_kind_phrase(const Value& value);
/// What a debugger shows beneath a value, each with its name.
std::vector<std::pair<std::string, Value>> value_to_view(const Value& value);

Value new_error(VorexError error);
const VorexError& error_of(const Value& error);

/// Fails with the error that an error value carries, or for a future with "future-not-resolved". Lets all else pass.
void require_plain(const Value& value);
/// Fails with that code and the value's phrase as `type`; an error or a future fails in its own way.
[[noreturn, gnu::cold]] void refuse(const Value& value, std::string_view code, ErrorValues more = {});

}  // namespace vorex::basic2
