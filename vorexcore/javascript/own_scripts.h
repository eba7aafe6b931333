// The scripts that are ours: compiled by the first program that needs one, and kept for all.
#pragma once
#include <js/TypeDecls.h>
#include <js/ValueArray.h>

#include <string_view>

namespace vorex::javascript {

/// The source, which lives as long as the process, is one function that hands back an object.
bool run_own_script(JSContext* js, std::string_view source, const JS::HandleValueArray& arguments,
                    JS::MutableHandleObject handed_back);

}  // namespace vorex::javascript
