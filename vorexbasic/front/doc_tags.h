// The lines of a function's doc comment that begin with "!": what they say about it, and the errors that it declares.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "vorexbasic/front/declarations.h"

namespace vorex::basic2 {

struct DocTag {
    std::string_view text;  // behind the "!"
    std::uint32_t line;
};

/// Tags that only describe, such as `category` and `example`, are checked and not kept: nothing here shows them.
void apply_doc_tags(std::span<const DocTag> tags, FunctionDeclaration& function, ByName<DeclaredError>& errors);

}  // namespace vorex::basic2
