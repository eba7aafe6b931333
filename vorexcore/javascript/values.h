// JavaScript's values into the engine and back.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "vorexcore/javascript/engine.h"
#include "vorexcore/script/intake.h"

namespace vorex::javascript {

/// Unset for null and undefined, and when the intake has failed. Without a refusal there, the code must unwind.
GameValue to_game(Engine& engine, JS::HandleValue value, script::Expected expected, script::Intake& intake);

/// The name by which the engine knows a function from now on; the same function keeps it. Null if that fails.
const std::string* function_name(Engine& engine, JS::HandleObject callable);

/// An object as `{ ... }` writes it.
bool is_plain_record(Engine& engine, JS::HandleValue value);
/// Visits the fields that Object.keys names, until the intake has failed.
void for_each_field(JSContext* js, JS::HandleObject record, script::Intake& intake,
                    const std::function<void(const std::string& key, JS::HandleValue value)>& visit);

/// Gives the answer's value, undefined for nothing, or throws its refusal. `function` is the name of what has answered.
bool to_javascript(Engine& engine, const script::Answer& answer, JS::MutableHandleValue result,
                   script::Gives gives = script::Gives::value, std::string_view function = {});

}  // namespace vorex::javascript
