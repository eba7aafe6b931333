#include "vorexcore/javascript/natives.h"

#include <fmt/format.h>
#include <js/CallAndConstruct.h>
#include <jsfriendapi.h>

#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/own_scripts.h"
#include "vorexcore/javascript/texts.h"
#include "vorexcore/javascript/values.h"
#include "vorexcore/script/invocation.h"

extern const std::string_view javascript_prelude;

namespace vorex::javascript {
namespace {

using script::Entry;

// ---- a call ----

void read_options(Engine& engine, JS::HandleValue given, script::Invocation& call) {
    const JS::RootedObject options(engine.js, &given.toObject());
    for_each_field(engine.js, options, call.intake, [&](const std::string& name, JS::HandleValue value) {
        const auto option = call.option(name);
        call.set(option, option.index ? to_game(engine, value, option.expected, call.intake) : GameValue());
    });
}

bool invoke(JavaScriptCaller& caller, const Entry& entry, const JS::CallArgs& given) {
    Engine& engine = caller.engine;
    script::Invocation call(caller, entry);
    const bool has_options = entry.signature && given.length() && is_plain_record(engine, given[given.length() - 1]);
    const unsigned positional = given.length() - has_options;
    for (unsigned i = 0; i < positional && !call.intake.failed(); ++i)
        call.add(to_game(engine, given[i], call.expected(), call.intake));
    if (has_options) read_options(engine, given[positional], call);

    if (call.intake.failed()) [[unlikely]] {
        const std::string prefix = entry.is_private ? "" : fmt::format("vorex.{}(): ", entry.name);
        return call.intake.refusal && raise(engine, *call.intake.refusal, prefix);
    }
    return to_javascript(engine, call.run(), given.rval(), entry.gives_for(given.length()), entry.name);
}

bool call_entry(JSContext* js, unsigned count, JS::Value* values) {
    const JS::CallArgs given = JS::CallArgsFromVp(count, values);
    const auto& entry = *static_cast<const Entry*>(js::GetFunctionNativeReserved(&given.callee(), 0).toPrivate());
    return guarded(js, [&](JavaScriptCaller& caller) { return invoke(caller, entry, given); });
}

// ---- the module ----

bool define(JSContext* js, JS::HandleObject holder, const Entry& entry) {
    JSFunction* const function = js::NewFunctionWithReserved(js, call_entry, 0, 0, entry.name.c_str());
    if (!function) return false;
    const JS::RootedObject native(js, JS_GetFunctionObject(function));
    js::SetFunctionNativeReserved(native, 0, JS::PrivateValue(const_cast<Entry*>(&entry)));
    // Variables are getters. They aren't listed, so that `{ ...vorex }` draws no random number.
    return entry.variable ? JS_DefineProperty(js, holder, entry.name.c_str(), native, nullptr, 0)
                          : JS_DefineProperty(js, holder, entry.name.c_str(), native, JSPROP_ENUMERATE);
}

bool take_object(Engine& engine, const char* name, JS::PersistentRootedObject& into) {
    JS::RootedValue value(engine.js);
    if (!JS_GetProperty(engine.js, engine.prelude, name, &value)) return false;
    into = &value.toObject();
    return true;
}

}  // namespace

bool install_module(Engine& engine) {
    JSContext* const js = engine.js;
    const JS::RootedObject module(js, JS_NewPlainObject(js)), host(js, JS_NewPlainObject(js));
    if (!module || !host || !JS_DefineFunctions(js, host, prelude_natives) || !JS_InitReflectParse(js, engine.global))
        return false;
    for (const Entry& entry : script::module_entries())
        if (!define(js, entry.is_private ? host : module, entry)) return false;

    JS::RootedValueArray<2> arguments(js);
    arguments[0].setObject(*module);
    arguments[1].setObject(*host);
    return run_own_script(js, javascript_prelude, arguments, &engine.prelude) &&
           take_object(engine, "coordinatePrototype", engine.coordinate_prototype) &&
           take_object(engine, "rangePrototype", engine.range_prototype);
}

std::optional<std::string> exports_source(Engine& engine) {
    JS::RootedValue text(engine.js);
    if (!engine.call_prelude("exportsSource", JS::HandleValueArray::empty(), &text)) return {};
    return text_of(engine.js, text.toString());
}

}  // namespace vorex::javascript
