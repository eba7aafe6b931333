/*
 * Reads frames, variables and single values out of a thread for a debugger. Whatever takes a frame
 * number goes through one walk over the calls, from the innermost outwards, so a number means the
 * same frame everywhere. A path is cut into parts first; the front ones pick a local or a global,
 * and each further part steps into the value found so far.
 */
#include "vorexbasic/debug/views.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <ranges>
#include <span>
#include <utility>

#include "vorexbasic/debug/stop.h"
#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

/// None if a quote is left open.
std::vector<std::string_view> parts_of_path(std::string_view path) {
    // Brackets and commas separate just as dots do: `player.items(2)` gives player, items and 2.
    constexpr std::string_view separators = "., ()";
    std::vector<std::string_view> parts;
    for (std::size_t at = 0; (at = path.find_first_not_of(separators, at)) != path.npos;) {
        const bool quoted = path[at] == '"';
        // An unquoted part may end with the path, so npos can only come from a quote without its
        // partner. The increment steps over the opening quote, and adding `quoted` below steps
        // over the closing one.
        const std::size_t end =
            quoted ? path.find('"', ++at) : std::min(path.find_first_of(separators, at), path.size());
        if (end == path.npos) return {};
        parts.push_back(path.substr(at, end - at));
        at = end + quoted;
    }
    return parts;
}

/// Takes the parts that name a variable off the front: a local, or else the global with the longest name.
std::optional<Value> take_variable(const VmThread& thread, std::size_t frame,
                                   std::span<const std::string_view>& parts) {
    if (parts.empty()) return {};
    for (VariableView& local : debug_locals(thread, frame)) {
        if (!is_word(parts[0], local.name)) continue;
        parts = parts.subspan(1);
        return std::move(local.value);
    }
    // For `a.b.c` this tries a.b.c, then a.b, then a. Parts that aren't used up stay behind as
    // steps into the value.
    for (std::size_t count = parts.size(); count > 0; --count) {
        if (auto global = thread.engine.global_value(fmt::to_string(fmt::join(parts.first(count), ".")))) {
            parts = parts.subspan(count);
            return global;
        }
    }
    return {};
}

std::optional<Value> child_of(const Value& value, std::string_view name) {
    // Arrays and maps may be long, and are listed only where nothing else helps.
    if (value.is(Kind::array)) {
        // from_chars takes no plus sign, so one is dropped here.
        if (name.starts_with('+')) name.remove_prefix(1);
        std::size_t index = 0;
        const auto read = std::from_chars(name.begin(), name.end(), index);
        // The whole part must be a number below the size: `2x` and `-1` find nothing, and the
        // first item is 0.
        if (read.ec != std::errc() || read.ptr != name.end() || index >= array_of(value).size) return {};
        return array_of(value).items[index];
    }
    // A key spelled exactly so wins over one that differs in its capitals.
    if (const Value* exact = value.is(Kind::map) ? map_of(value).find(name) : nullptr) return *exact;
    const std::string wanted = small_letters(name);
    for (auto& [child_name, child] : value_to_view(value))
        if (is_word(child_name, wanted)) return std::move(child);
    return {};
}

/// The first `count` of a thread's visible frames.
std::vector<CallFrame> innermost_frames(const VmThread& thread, std::size_t count) {
    std::vector<CallFrame> frames;
    const Step* stopped_at = thread.debugged ? thread.debugged->stopped_at : nullptr;
    for (CallFrame frame : thread.calls() | std::views::reverse) {
        if (frames.size() == count) break;
        // The exchange empties the pointer, so only the innermost call gets the remembered step
        // and the outer ones keep their own.
        if (stopped_at) frame.at = std::exchange(stopped_at, nullptr);
        if (position_of(frame).line != 0) frames.push_back(frame);
    }
    return frames;
}

}  // namespace

std::optional<CallFrame> visible_frame(const VmThread& thread, std::size_t number) {
    // One frame more than the number is enough, since numbers start at 0.
    const auto frames = innermost_frames(thread, number + 1);
    if (number >= frames.size()) return {};
    return frames[number];
}

std::vector<FrameView> debug_frames(const VmThread& thread) {
    std::vector<FrameView> views;
    for (const CallFrame& frame : innermost_frames(thread, thread.calls().size())) {
        const auto [file, line] = position_of(frame);
        views.push_back({std::nullopt, std::string(file), line});
        if (const Basic2Function* function = frame.routine->function) views.back().function = function->name;
    }
    return views;
}

std::vector<VariableView> debug_locals(const VmThread& thread, std::size_t number) {
    std::vector<VariableView> locals;
    if (const auto frame = visible_frame(thread, number)) {
        const Value* value = frame->base;
        for (const std::string& name : frame->routine->local_names()) {
            if (!name.starts_with(' ')) locals.push_back({name, value->is(Kind::absent) ? Value() : *value});
            // Moves on for hidden names too, because names and slots run side by side.
            ++value;
        }
    }
    return locals;
}

std::vector<VariableView> debug_globals(RunningEngine& engine) {
    std::vector<VariableView> globals;
    // The count of those already listed is the slot of the next name, so sorting has to wait until
    // the end.
    for (const std::string& name : engine.program().global_names)
        globals.push_back({name, engine.globals()[globals.size()]});
    std::ranges::sort(globals, {}, &VariableView::name);
    return globals;
}

std::optional<Value> debug_path_value(const VmThread& thread, std::size_t frame, std::string_view path) {
    const auto all_parts = parts_of_path(trim(path));
    std::span<const std::string_view> parts = all_parts;
    std::optional<Value> value = take_variable(thread, frame, parts);
    // Once a part finds nothing, the value stays empty through the rest.
    for (const std::string_view part : parts)
        if (value) value = child_of(*value, part);
    return value;
}

}  // namespace vorex::basic2
