// Declarations that follow from the rows of ops/: a function, a modifier for each of its options, and a keyword.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/vm/engine.h"
#include "vorexcore/ops/signature.h"

namespace vorex::basic2 {

/// The function gets one argument for each parameter of the signature, in its order; NULL where none was given.
struct SignedFunction {
    const ops::Signature& signature;
    std::size_t positional;  // the parameters beyond these are written as options
    std::string name;        // in full and in small letters, as is the next
    std::string options_namespace;
    std::string keyword;  // may be empty
    Native code;
};

/// The keywords are bound inside that namespace, if one is named.
void declare_signed_functions(Engine& engine, const std::vector<SignedFunction>& functions,
                              std::string_view keyword_namespace = {});

}  // namespace vorex::basic2
