// How a debugger shows values.
#pragma once
#include <string>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// A text that tells the kinds apart: texts in quotes, at most 100 elements of an array.
std::string value_display_text(const GameValue& value);

/// One variable, or one part of another: a line that a client can unfold.
struct VariableView {
    std::string name, value;
    std::string_view var_type;
    std::string scope;
    std::vector<VariableView> children;
};

/// With at most three levels of parts, and 200 of them in all.
VariableView debug_variable_view(std::string name, const GameValue& value, std::string scope);
/// The parts of a value, `depth` levels deep; each takes one from the budget.
std::vector<VariableView> value_children(const GameValue& value, int depth, int& budget);

/// A whole number without a point, as far as integers reach; any other as display() writes it.
std::string number_text(double value);

}  // namespace vorex
