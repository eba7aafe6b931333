// SpiderMonkey itself: started once, for the first game that needs it, and ended with the process.
#pragma once
#include <memory>

#include "vorexerror/result.h"

struct JSContext;

namespace vorex::javascript {

/// Any thread may call it, any number of times.
Result<> start_library();

using OwnContext = std::unique_ptr<JSContext, void (*)(JSContext*)>;
/// An engine for the calling thread, which has no other. All share one built-in library. Null if there is no memory.
OwnContext new_context();

}  // namespace vorex::javascript
