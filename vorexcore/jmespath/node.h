// The tree of a compiled JMESPath query.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "vorexcore/jmespath/jmespath.h"

namespace vorex {

struct JmesPath::Node {
    enum Kind : std::uint8_t {
        current,            // @
        field,              // name
        literal,            // value
        index,              // of a list, from its end if negative
        slice,              // start, stop, step
        chain,              // a.b, a[0], a | b: the second is evaluated for the result of the first
        projection,         // a[*].b: for each element of a list
        object_projection,  // a.*.b: for each value of an object
        filter,             // a[?c].b: for each element for which the third holds
        flatten,            // lists inside a list become part of it
        list,               // [a, b]
        object,             // {name: a}: one field node a member, which holds the name and the value
        any,                // a || b
        all,                // a && b
        negation,           // !a
        comparison,         // a < b; name says which
        call,               // name(a, b)
        reference           // &a, for functions
    };
    Kind kind = current;
    std::string name = {};
    std::vector<Node> parts = {};
    record::Json value = {};
    std::optional<std::int64_t> start = {}, stop = {}, step = {};
};

}  // namespace vorex
