#include "vorexcore/javascript/own_scripts.h"

#include <js/BuildId.h>
#include <js/CallAndConstruct.h>
#include <js/CompilationAndEvaluation.h>
#include <js/SourceText.h>
#include <js/experimental/JSStencil.h>
#include <jsapi.h>

#include <map>
#include <mutex>

namespace vorex::javascript {
namespace {

/// As bytes, since the engines share nothing that they could change. Null if there is no memory.
const JS::TranscodeBuffer* compiled(JSContext* js, const JS::CompileOptions& options, std::string_view source) {
    static std::mutex lock;
    static std::map<const char*, JS::TranscodeBuffer> all;
    const std::lock_guard hold(lock);
    if (const auto known = all.find(source.data()); known != all.end()) return &known->second;
    // It tells apart bytes that other builds have written, and ours never leave the process.
    if (all.empty()) JS::SetProcessBuildIdOp([](JS::BuildIdCharVector* id) { return id->append('v'); });

    JS::SourceText<mozilla::Utf8Unit> text;
    if (!text.init(js, source.data(), source.size(), JS::SourceOwnership::Borrowed)) return nullptr;
    const RefPtr<JS::Stencil> stencil = JS::CompileGlobalScriptToStencil(js, options, text);
    JS::TranscodeBuffer bytes;
    if (!stencil || JS::EncodeStencil(js, stencil, bytes) != JS::TranscodeResult::Ok) return nullptr;
    return &all.emplace(source.data(), std::move(bytes)).first->second;
}

}  // namespace

bool run_own_script(JSContext* js, std::string_view source, const JS::HandleValueArray& arguments,
                    JS::MutableHandleObject handed_back) {
    JS::CompileOptions options(js);
    options.setFileAndLine("<vorex>", 1).setForceFullParse();  // or each program parses what it calls
    const JS::TranscodeBuffer* const bytes = compiled(js, options, source);
    RefPtr<JS::Stencil> stencil;
    if (!bytes || JS::DecodeStencil(js, JS::DecodeOptions(options), {bytes->begin(), bytes->length()},
                                    getter_AddRefs(stencil)) != JS::TranscodeResult::Ok)
        return false;

    const JS::RootedScript script(js, JS::InstantiateGlobalStencil(js, JS::InstantiateOptions(options), stencil));
    JS::RootedValue function(js), result(js);
    if (!script || !JS_ExecuteScript(js, script, &function) ||
        !JS::Call(js, JS::UndefinedHandleValue, function, arguments, &result))
        return false;
    handed_back.set(&result.toObject());
    return true;
}

}  // namespace vorex::javascript
