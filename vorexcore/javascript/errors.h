// Errors in both directions: the engine's refusals for the game to catch, and reports of what it hasn't caught.
#pragma once
#include <string_view>

#include "vorexcore/javascript/engine.h"
#include "vorexcore/script/answer.h"

namespace vorex::javascript {

/// Throws it, with that in front of its text. Answers false, for a native to return.
bool raise(Engine& engine, const script::Refusal& refusal, std::string_view prefix = {});

/// Takes the pending exception, if there is one, and reports it at the innermost line of the game.
void report_exception(JavaScriptCaller& caller);
/// The same for any value. The stack serves if the value has none of its own, and may be null.
void report_thrown(JavaScriptCaller& caller, JS::HandleValue thrown, JS::HandleObject stack);
/// The main module can't begin: a file doesn't parse, or what is imported at that place isn't there.
void report_unloadable(JavaScriptCaller& caller, const SourcePosition& import);

/// Where an Error was made; null for any other value.
JSObject* own_stack(JSContext* js, JS::HandleValue thrown);
/// The innermost calls that run now; null if there are none.
JSObject* present_stack(JSContext* js);
/// What Caller::find_line answers.
SourcePosition find_place(Engine& engine, const script::Caller::Wanted& wanted);

}  // namespace vorex::javascript
