/*
 * Compiles text against a running engine and gives it a thread of its own to run on. One path pads
 * the text, installs its declarations and hands the new thread back without running it. The other
 * borrows a stopped frame: it copies the locals, runs the compiled text to its end in slices, and
 * moves the results back into the slots. A cache may spare the second path its compilation, as
 * long as the engine's version still matches.
 */
#include "vorexbasic/debug/snippets.h"

#include <algorithm>
#include <utility>

#include "vorexbasic/compile/load.h"
#include "vorexbasic/debug/views.h"

namespace vorex::basic2 {
namespace {

/// A snippet that brings nothing but itself needn't be installed: its program lives as long as it does.
std::shared_ptr<const Routine> debug_compile(RunningEngine& engine, SourceFile file, const SnippetContext& context,
                                             bool installs) {
    // A copy, because the file is moved away inside the work while in_file still needs its name
    // for an error.
    const std::string name = file.path;
    return in_file(name, [&] {
        const CompiledSnippet snippet = compile_snippet(engine.program(), std::move(file), context);
        if (!installs && !snippet.changes_program) return lower_late(snippet.program, snippet.function);
        engine.install(snippet.program);
        return engine.code().routines[snippet.function];
    });
}

std::shared_ptr<const Routine> compile_for(RunningEngine& engine, const Routine& stopped, const std::string& text,
                                           EvaluateCache* cache) {
    const Basic2Function* function = stopped.function;
    const SnippetContext context{stopped.local_names(), function ? function->namespace_path : "", function != nullptr,
                                 true};
    const auto compile = [&] { return debug_compile(engine, {std::string(debug_file), text}, context, false); };
    if (!cache) return compile();

    // The same text can mean something else among other locals or in another namespace, so both
    // belong to the key.
    const EvaluateCache::Key key{text, context.namespace_path, context.locals};
    if (const auto known = cache->routines.find(key);
        known != cache->routines.end() && cache->version == engine.version())
        return known->second;
    auto routine = compile();
    // The version is read after compiling, which may itself have installed something. If it
    // differs from the stored one, the older routines go before the new one is kept.
    if (std::exchange(cache->version, engine.version()) != engine.version()) cache->routines.clear();
    return cache->routines[key] = std::move(routine);
}

void run_evaluation(VmThread& evaluation, ThreadHost& host) {
    RunOutcome outcome = RunOutcome::Yielded;
    // The limit is looked at between slices, and each slice counts in full, however few steps it
    // took.
    for (std::int64_t steps = 0; outcome == RunOutcome::Yielded && steps < most_evaluation_steps; steps += slice_steps)
        outcome = vm_run(evaluation, host);
    if (outcome == RunOutcome::Failed) throw evaluation.error;
    // An outcome that is still Yielded here means that the steps ran out.
    if (outcome != RunOutcome::Finished)
        throw VorexError{
            outcome == RunOutcome::Waiting ? "evaluate-waits" : "evaluate-too-long", {}, std::string(debug_file)};
}

}  // namespace

std::unique_ptr<VmThread> push_source(RunningEngine& engine, const std::string& file, std::string_view text,
                                      std::uint32_t first_line) {
    std::string padded(std::max(first_line, 1u) - 1, '\n');
    return start_snippet(engine, debug_compile(engine, {file, padded.append(text)}, {.evaluate = true}, true));
}

Value debug_evaluate(VmThread& thread, ThreadHost& host, std::size_t number, const std::string& text,
                     EvaluateCache* cache) {
    const std::optional<CallFrame> frame = visible_frame(thread, number);
    if (!frame) throw VorexError{"evaluate-no-call", {{"index", number}}, std::string(debug_file)};
    // The span lies over the stopped frame's own slots, so writing to it below changes that frame.
    const std::span<Value> locals(frame->base, frame->routine->local_names().size());
    std::vector<Value> copies;
    for (const Value& local : locals) copies.push_back(local.is(Kind::absent) ? Value() : local);

    const auto evaluation =
        start_snippet(thread.engine, compile_for(thread.engine, *frame->routine, text, cache), copies);
    evaluation->plain_only = true;
    evaluation->stop = thread.stop;
    evaluation->scopes = thread.scopes;
    // This throws unless the code finishes, and the frame's slots then keep what they held.
    run_evaluation(*evaluation, host);

    for (std::size_t slot = 0; slot < evaluation->evaluated.size(); ++slot) {
        // A parameter that still waits for its default goes on waiting.
        Value& changed = evaluation->evaluated[slot];
        // An absent slot was handed over as an empty Value, so a null that comes back counts as
        // untouched. Other slots are written back even when they are null.
        if (!locals[slot].is(Kind::absent) || !changed.is(Kind::null)) locals[slot] = std::move(changed);
    }
    return std::move(evaluation->result);
}

}  // namespace vorex::basic2
