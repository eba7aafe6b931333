#include "vorexcore/javascript/modules.h"

#include <js/Array.h>
#include <js/CompileOptions.h>
#include <js/SourceText.h>
#include <jsfriendapi.h>

#include <optional>
#include <set>

#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/natives.h"
#include "vorexcore/javascript/texts.h"

namespace vorex::javascript {
namespace {

/// A module's private value is its path. What `eval` runs may have none.
std::optional<std::pair<std::string, std::string>> import_of(JSContext* js, JS::HandleValue importer,
                                                             JS::HandleObject request) {
    const auto from = importer.isString() ? text_of(js, importer.toString()) : std::string();
    const auto name = text_of(js, JS::GetModuleRequestSpecifier(js, request));
    if (!from || !name) return {};
    return std::pair(*from, *name);
}

bool describe(JSContext* js, JS::HandleValue path, JS::HandleObject meta) {
    return JS_DefineProperty(js, meta, "url", path, JSPROP_ENUMERATE);
}

/// A function that links and runs the module, and gives its promise. The game never gets hold of the module itself.
bool module_runner(JSContext* js, JS::HandleValue module, JS::MutableHandleValue made) {
    const JSNative run = [](JSContext* js, unsigned count, JS::Value* values) {
        const JS::CallArgs call = JS::CallArgsFromVp(count, values);
        const JS::RootedObject module(js, &js::GetFunctionNativeReserved(&call.callee(), 0).toObject());
        return JS::ModuleInstantiate(js, module) && JS::ModuleEvaluate(js, module, call.rval());
    };
    JSFunction* const function = js::NewFunctionWithReserved(js, run, 0, 0, "import");
    if (!function) return false;
    made.setObject(*JS_GetFunctionObject(function));
    js::SetFunctionNativeReserved(&made.toObject(), 0, module);
    return true;
}

}  // namespace

Modules::Modules(JSContext* js) : js(js) {
    JSRuntime* const runtime = JS_GetRuntime(js);
    JS::SetModuleResolveHook(runtime, resolve);
    JS::SetModuleDynamicImportHook(runtime, import_later);
    JS::SetModuleMetadataHook(runtime, describe);
}

// ---- loading ----

JSObject* Modules::compile(const script::ModuleSource& source) {
    const auto entry = compiled.try_emplace(source.path, js).first;
    JS::PersistentRootedObject& module = entry->second;
    if (module) return module;
    JS::CompileOptions options(js);
    options.setFileAndLine(entry->first.c_str(), 1);
    JS::SourceText<mozilla::Utf8Unit> text;
    const JS::RootedString path(js, new_string(js, source.path));
    if (!path || !text.init(js, source.text.data(), source.text.size(), JS::SourceOwnership::Borrowed)) return nullptr;
    module = JS::CompileModule(js, options, text);
    if (module) JS::SetModulePrivate(module, JS::StringValue(path));
    return module;
}

const std::string* Modules::find(const Import& import) {
    if (const auto known = paths.find(import); known != paths.end()) return &known->second;
    Engine& engine = Engine::of(js);
    const auto& [importer, name] = import;
    const auto exports = name == "vorex" ? exports_source(engine) : "";
    if (!exports) return nullptr;
    const auto source = name == "vorex" ? script::ModuleSource{"<vorex module>", *exports}
                                        : engine.runner.code->find_module(name, importer);
    if (!source) raise(engine, {script::Refusal::missing_file, source.error()});
    if (!source || !compile(*source)) return nullptr;
    return &(paths[import] = source->path);
}

bool Modules::load_imports(const std::string& first, SourcePosition& at) {
    std::set<std::string> seen{first};
    JS::RootedObject module(js), requests(js);
    JS::RootedValue request(js);
    for (std::vector<std::string> open{first}; !open.empty();) {
        const std::string path = std::move(open.back());
        open.pop_back();
        module = module_at(path);
        requests = JS::GetRequestedModules(js, module);
        std::uint32_t count = 0;
        if (!JS::GetArrayLength(js, requests, &count)) return false;
        for (std::uint32_t i = 0; i < count; ++i) {
            if (!JS_GetElement(js, requests, i, &request)) return false;
            at.file = Engine::of(js).runner.session.program.file_name(path);
            JS::GetRequestedModuleSourcePos(js, request, &at.line, &at.column);
            ++at.column;
            const auto name = text_of(js, JS::GetRequestedModuleSpecifier(js, request));
            const std::string* const found = name ? find({path, *name}) : nullptr;
            if (!found) return false;
            if (seen.insert(*found).second) open.push_back(*found);
        }
    }
    return true;
}

JSObject* Modules::load(const script::ModuleSource& source, SourcePosition& at) {
    at = {Engine::of(js).runner.session.program.file_name(source.path), 1};
    return compile(source) && load_imports(source.path, at) ? module_at(source.path) : nullptr;
}

// ---- what the engine asks ----

JSObject* Modules::resolve(JSContext* js, JS::HandleValue importer, JS::HandleObject request) {
    Modules& modules = Engine::of(js).modules;
    const std::string* path = nullptr;
    guarded(js, [&](JavaScriptCaller&) {
        if (const auto import = import_of(js, importer, request)) path = modules.find(*import);
        return true;
    });
    return path ? modules.module_at(*path) : nullptr;
}

/// The files are read at once, so that an error names the line that asks. They run in a job, since they may import
/// the module that is running now.
bool Modules::import_later(JSContext* js, JS::HandleValue importer, JS::HandleObject request,
                           JS::HandleObject promise) {
    JS::RootedValue evaluation(js);
    const bool began = guarded(js, [&](JavaScriptCaller& caller) {
        Modules& modules = caller.engine.modules;
        const auto import = import_of(js, importer, request);
        const std::string* const path = import ? modules.find(*import) : nullptr;
        SourcePosition ignored;
        if (!path || !modules.load_imports(*path, ignored)) return false;
        const JS::RootedValue module(js, JS::ObjectValue(*modules.module_at(*path)));
        JS::RootedValue run(js);
        return module_runner(js, module, &run) &&
               caller.engine.call_prelude("later", JS::HandleValueArray(run), &evaluation);
    });
    if (!began) return false;  // the engine rejects the promise
    const JS::RootedObject evaluated(js, &evaluation.toObject());
    return JS::FinishDynamicModuleImport(js, evaluated, importer, request, promise);
}

}  // namespace vorex::javascript
