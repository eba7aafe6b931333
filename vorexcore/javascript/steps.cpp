#include "vorexcore/javascript/steps.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <js/CompilationAndEvaluation.h>
#include <js/SourceText.h>
#include <jsapi.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "vorexcore/javascript/engine.h"

namespace vorex::javascript {
namespace {

// None of them changes once the first game is loaded.
std::vector<const void*> between_steps;  // what compiled scripts ask from isn't among them: it lies outside the library
dl_find_object library;
std::ptrdiff_t distance = 0;  // from the callback's return address to the one we are after, in the frame above

/// Walking the frames takes too long to do it at every interrupt.
bool note_place(JSContext* js) {
    const void* const* const own = return_address();
    std::array<void*, 8> frames;
    void** const end = frames.data() + backtrace(frames.data(), frames.size());
    void** const asked_by = std::find(frames.data(), end, *own);
    if (end - asked_by < 2 || _dl_find_object(*asked_by, &library) != 0) return true;
    const void* const place = asked_by[1];
    while (own[distance] != place) ++distance;  // what only looks like it further down won't do so each time
    if (!is_between_steps(own)) between_steps.push_back(place);
    JS_RequestInterruptCallback(js);
    return true;
}

}  // namespace

bool learn_steps(JSContext* js) {
    // Loops and calls, each often enough to be interpreted at first and compiled then.
    constexpr std::string_view steps = "(function f(n) { for (let i = 0; i < 20; ++i) if (n) f(n - 1); })(1)";
    const JS::RootedObject global(js, new_global(js));
    if (!global || !JS_AddInterruptCallback(js, note_place)) return false;
    const JSAutoRealm realm(js, global);
    const JS::CompileOptions options(js);
    JS::SourceText<mozilla::Utf8Unit> text;
    JS::RootedValue ignored(js);
    JS_RequestInterruptCallback(js);
    return text.init(js, steps.data(), steps.size(), JS::SourceOwnership::Borrowed) &&
           JS::Evaluate(js, options, text, &ignored);
}

bool is_between_steps(const void* const* return_address) {
    const void* const place = return_address[distance];
    return place < library.dlfo_map_start || place >= library.dlfo_map_end ||
           std::ranges::find(between_steps, place) != between_steps.end();
}

}  // namespace vorex::javascript
