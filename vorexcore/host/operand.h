// One argument of a statement, as classic BASIC wrote it or as another language hands it over.
#pragma once
#include <cstdint>
#include <vector>

#include "vorexcore/syntax/names.h"
#include "vorexcore/value/value.h"

namespace vorex {

struct Expr;

/// A value needs no more than `{.name = Name::id, .given = 5}`; arrays and objects serve as lists and records.
struct Operand {
    enum Form : std::uint8_t { value, list, record };  // a list's parts have no names, a record's have

    Form form = value;
    Name name = Name::none;
    std::uint32_t index = 0;           // of the expression among the statement's
    const Expr* expression = nullptr;  // still to be evaluated; without one, `given` holds
    GameValue given = {};
    std::vector<Operand> parts = {};
};

}  // namespace vorex
