// The name of purchases. It has its row, or a game would take it for a variable of its own, and read zero.
#include "vorexcore/exec/unbuilt.h"

#include "vorexcore/builtins/pseudo_variables.h"

namespace vorex {

namespace {

GameValue purchase(ExecContext& context) {
    report_unbuilt(context, "PURCHASE");
    return 0;
}

constexpr PseudoVariable variables[] = {
    {"PURCHASE", purchase,
     "The store: whether there is one, who is signed in, and the product that a FOR PURCHASE loop is at.",
     "In-App Purchase"},
};

}  // namespace

const std::span<const PseudoVariable> unbuilt_variables = variables;

}  // namespace vorex
