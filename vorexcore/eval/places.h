// Places that a program can store into: variables, elements, members, and what the text behind an & names.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/eval/variables.h"
#include "vorexcore/value/array.h"

namespace vorex {

// Nothing is stored once the program or the thread was stopped: the value may be a placeholder.
void store(const Expr& place, GameValue value, ExecContext& context);
/// The same for an assignment, which alone minds that a BYREF parameter stands for a constant.
void assign_to(const Expr& place, GameValue value, ExecContext& context);
/// Assigns the text `before` with `more` behind it. If the place alone still holds `before`, that grows where it lies.
void append_to(const Expr& place, const GameValue& before, const GameValue& more, ExecContext& context);
/// Stores into an element whose indices have been evaluated.
void store_element(const Expr& place, const std::vector<GameValue>& indices, GameValue value, ExecContext& context);
/// Stores into a member of an element whose indices have been evaluated.
void store_member_of_element(const Expr& place, const std::vector<GameValue>& indices, GameValue value,
                             ExecContext& context);
/// As DIM does: the variable begins anew where the statement stands, whatever lies further out.
void define(const Expr& variable, GameValue value, ExecContext& context);
/// As loops do with theirs: always in the innermost frame.
void set_innermost(const Expr& variable, GameValue value, ExecContext& context);

/// Whether both are the same place, made of names and numbers alone.
bool is_same_place(const Expr& one, const Expr& other);

/// What parentheses behind a value choose from it: an element, a part of an array or a field. The rest is for reports:
/// `what` stands before the parentheses, and is `called` if it might as well have been a function's name.
GameValue choose(const GameValue& from, std::span<const GameValue> indices, const Expr& what, ExecContext& context,
                 bool called = false);

/// The value of a variable that a NAMESPACE holds, if the member of a name turns out to be one.
inline GameValue dotted_variable(const Expr& access) {
    const Symbol* name = access.qualified;
    return name && name->stored.load(std::memory_order_relaxed) ? name->global.load() : GameValue::unset();
}
/// Which part of a coordinate a member names.
inline std::optional<std::size_t> axis_of(std::string_view member) {
    const std::size_t axis = member.size() == 1 ? std::string_view("XYZW").find(member[0]) : member.npos;
    return axis == member.npos ? std::nullopt : std::optional(axis);
}
/// What a name reads as before anything is stored there.
inline bool is_nothing(const GameValue& value) {
    return !value.is_set() || (value.is_integer() && value.as_integer() == 0);
}

// ---- for reports ----

std::string name_of(const Expr& place);
std::string joined(std::span<const GameValue> values);
template <std::integral Number>
std::string joined(const std::vector<Number>& numbers) {
    std::string text;
    for (const Number number : numbers) (text += text.empty() ? "" : ", ") += std::to_string(number);
    return text;
}
/// Elements are chosen by whole numbers; a negative one chooses none.
std::vector<std::int64_t> whole_numbers(std::span<const GameValue> indices);
void refuse_index(std::string_view array, const std::vector<std::int64_t>& at, const Shape& shape,
                  ExecContext& context);

}  // namespace vorex
