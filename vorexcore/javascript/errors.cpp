/*
 * Carries errors between C++ and the game's JavaScript, in both directions. `raise` makes a
 * refusal into a pending exception; the reporting functions take a thrown value, look for its
 * places in the game's files, put it into words and pass both on to the debugger and the program.
 * Frames outside the game's files are left out on the way. Looking for words can fail or throw in
 * its turn, so such exceptions are cleared before they reach anyone else.
 */
#include "vorexcore/javascript/errors.h"

#include <js/SavedFrameAPI.h>
#include <js/Stack.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "vorexcore/javascript/debugging.h"
#include "vorexcore/javascript/texts.h"
#include "vorexcore/script/sources.h"
#include "vorexcore/value/letters.h"

namespace vorex::javascript {
namespace {

using script::Refusal;
using Places = std::vector<SourcePosition>;

constexpr std::uint32_t frames_kept = 128;  // as in an Error

// The number is one more than the refusal's kind, as `raise` passes it. The whole text is the
// single argument of "{0}", so braces within it are not taken for placeholders.
const JSErrorFormatString* format_of(void*, unsigned kind) {
    static constexpr JSErrorFormatString type{"refusal", "{0}", 1, JSEXN_TYPEERR},
        range{"refusal", "{0}", 1, JSEXN_RANGEERR}, internal{"refusal", "{0}", 1, JSEXN_INTERNALERR},
        plain{"refusal", "{0}", 1, JSEXN_ERR};
    switch (kind - 1) {
        case Refusal::type: return &type;
        case Refusal::value:
        case Refusal::index: return &range;
        case Refusal::recursion: return &internal;
        default: return &plain;
    }
}

/// Nothing for the prelude, the built-in library and what `eval` was given.
std::optional<SourcePosition> place_in_game(Engine& engine, const char* file, unsigned line, unsigned column) {
    if (!file || !engine.modules.is_games(file)) return {};
    return SourcePosition{engine.runner.session.program.file_name(file), line, column};
}

Places places_of(Engine& engine, JS::HandleObject stack) {
    JSContext* const js = engine.js;
    Places places;
    JS::RootedString file(js);
    // Goes from the innermost call outwards, and the other functions rely on that order: the first
    // place is where it happened.
    for (JS::RootedObject frame(js, stack); frame; JS::GetSavedFrameParent(js, nullptr, frame, &frame)) {
        std::uint32_t line = 0, column = 0;
        JS::GetSavedFrameSource(js, nullptr, frame, &file);
        JS::GetSavedFrameLine(js, nullptr, frame, &line);
        JS::GetSavedFrameColumn(js, nullptr, frame, &column);
        // The engine has taken each byte of the file's name for a letter.
        const JS::UniqueChars name = JS_EncodeStringToLatin1(js, file);
        if (const auto place = place_in_game(engine, name.get(), line, column)) places.push_back(*place);
    }
    return places;
}

Places present_places(Engine& engine) {
    const JS::RootedObject stack(engine.js, present_stack(engine.js));
    return places_of(engine, stack);
}

// The column is left out, so two calls on the same line count as one place. Files are compared by
// address, which works because `file_name` supplies them all.
bool same_line(const SourcePosition& one, const SourcePosition& other) {
    return one.file == other.file && one.line == other.line;
}

/// Where a file doesn't parse, or imports a name that isn't exported.
std::optional<SourcePosition> place_of_slip(Engine& engine, JS::HandleValue thrown) {
    if (!thrown.isObject()) return {};
    const JS::RootedObject error(engine.js, &thrown.toObject());
    const JSErrorReport* const report = JS_ErrorFromException(engine.js, error);
    // Only syntax errors carry a place of their own that the stack may lack, since the faulty file
    // never got to run.
    if (!report || report->exnType != JSEXN_SYNTAXERR) return {};
    // The column in a report counts from 0, and a `SourcePosition` counts from 1. Those of saved
    // frames are taken as they are.
    return place_in_game(engine, report->filename, report->lineno, report->column + 1);
}

std::string words_of(Engine& engine, JS::HandleValue thrown) {
    JS::RootedValue shown(engine.js, thrown);
    // A thrown string is its own text, and anything else goes through the prelude's `show`. If
    // that fails, `shown` is not relied upon and the plainer way below is tried.
    const bool is_shown = thrown.isString() || engine.call_prelude("show", JS::HandleValueArray(thrown), &shown);
    const auto text = is_shown && shown.isString() ? text_of(engine.js, shown.toString()) : std::nullopt;
    JS_ClearPendingException(engine.js);
    if (text) return *text;
    // There may be no stack or no memory left for any code to run.
    JS::ErrorReportBuilder plain(engine.js);
    // `own_stack` picks out real errors, and `NoSideEffects` keeps the builder from running the
    // game's code, such as a `toString` of its own.
    const bool is_error = own_stack(engine.js, thrown) &&
                          plain.init(engine.js, {engine.js, thrown, nullptr}, JS::ErrorReportBuilder::NoSideEffects);
    JS_ClearPendingException(engine.js);
    return is_error ? plain.toStringResult().c_str() : "an error that can't be put into words";
}

}  // namespace

// ---- places ----

JSObject* own_stack(JSContext* js, JS::HandleValue thrown) {
    // `throw 42` has no stack, and neither has an object that isn't an error. The callers then use
    // the stack that was captured when it was thrown or rejected.
    if (!thrown.isObject()) return nullptr;
    const JS::RootedObject error(js, &thrown.toObject());
    return JS::ExceptionStackOrNull(error);
}

JSObject* present_stack(JSContext* js) {
    // Capturing must neither disturb an exception that is already pending nor leave one behind.
    // The one cleared below is only that of the capture itself.
    const JS::AutoSaveExceptionState aside(js);
    JS::RootedObject stack(js);
    if (JS::CaptureCurrentStack(js, &stack, JS::StackCapture(JS::MaxFrames(frames_kept)))) return stack;
    JS_ClearPendingException(js);
    return nullptr;
}

SourcePosition find_place(Engine& engine, const script::Caller::Wanted& wanted) {
    JS::AutoFilename file;
    unsigned line = 0, column = 0;
    // The nearest script is cheap to ask for and often enough. The whole stack is captured only if
    // that is not in the game's files or `wanted` turns it down; an empty `wanted` takes any
    // place.
    if (JS::DescribeScriptedCaller(engine.js, &file, &line, &column))
        if (const auto place = place_in_game(engine, file.get(), line, column + 1);
            place && (!wanted || wanted(*place)))
            return *place;
    for (const SourcePosition& place : present_places(engine))
        if (!wanted || wanted(place)) return place;
    return {};
}

// ---- into the game ----

bool raise(Engine& engine, const Refusal& refusal, std::string_view prefix) {
    // Halting is no error that the game could catch: false without an exception unwinds the code,
    // and the interrupt makes sure that the engine attends to the stop.
    if (refusal.kind == Refusal::halted) {
        engine.interrupt_now();
        return false;
    }
    // Made valid after joining, because the engine's function expects UTF-8 and the refusal's text
    // may hold other bytes.
    const std::string text = valid_utf8(std::string(prefix) + refusal.text);
    JS_ReportErrorNumberUTF8(engine.js, format_of, nullptr, refusal.kind + 1u, text.c_str());
    return false;
}

// ---- out of it ----

void report_thrown(JavaScriptCaller& caller, JS::HandleValue thrown, JS::HandleObject stack) {
    // After a stop, an error is only a trace of the unwinding and of no interest to anyone.
    if (caller.context.stopped()) return;
    Engine& engine = caller.engine;
    const JS::RootedObject own(engine.js, own_stack(engine.js, thrown));
    Places places = places_of(engine, own ? own : stack);
    // What lies beneath a turn on the engine's stack hasn't called it.
    const Places beneath = caller.has_own_turn ? present_places(engine) : Places();
    // The outermost calls are compared from the end: places x, y, b, a with b, a beneath leave x,
    // y. The size is tested first, as `equal` would otherwise read past `places`, and being
    // strictly smaller it leaves at least one place.
    if (beneath.size() < places.size() && std::equal(beneath.rbegin(), beneath.rend(), places.rbegin(), same_line))
        places.resize(places.size() - beneath.size());
    // The slip goes in front as the true place of the error, unless the list already begins with
    // that line.
    if (const auto slip = place_of_slip(engine, thrown); slip && (places.empty() || !same_line(*slip, places.front())))
        places.insert(places.begin(), *slip);
    const std::string words = words_of(engine, thrown);
    // The debugger comes first, so that it can show the place before the program is told of the
    // error.
    if (engine.debugging)
        engine.debugging->show_uncaught(caller, thrown, places.empty() ? SourcePosition{} : places[0], words);
    script::report_uncaught(caller, words, places);
}

void report_exception(JavaScriptCaller& caller) {
    JSContext* const js = caller.engine.js;
    JS::ExceptionStack thrown(js);
    // After a stop nothing is pending, and then there is nothing to report. Taking the exception
    // also takes the stack from the moment of the throw, which serves for values without their
    // own.
    if (JS_IsExceptionPending(js) && JS::StealPendingExceptionStack(js, &thrown))
        report_thrown(caller, thrown.exception(), thrown.stack());
    JS_ClearPendingException(js);
}

void report_unloadable(JavaScriptCaller& caller, const SourcePosition& import) {
    Engine& engine = caller.engine;
    JS::RootedValue thrown(engine.js);
    if (!JS_IsExceptionPending(engine.js) || !JS_GetPendingException(engine.js, &thrown)) return;
    JS_ClearPendingException(engine.js);
    const std::string words = words_of(engine, thrown);
    // A file that doesn't parse is reported at its own faulty line. For any other failure, such as
    // a file that can't be found, the `import` that asked for it is the only place to show.
    if (const auto slip = place_of_slip(engine, thrown))
        script::report_syntax_error(caller, *slip, words);
    else
        script::report_uncaught(caller, words, std::span(&import, 1));
}

}  // namespace vorex::javascript
