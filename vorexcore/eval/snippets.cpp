#include "vorexcore/eval/snippets.h"

#include <algorithm>
#include <utility>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/eval/own_names.h"
#include "vorexcore/eval/procedures.h"

namespace vorex {

struct Snippets::Built {
    Function top_level;  // its names and its statements
    bool lasts = false;
};

namespace {

/// The program keeps pointers into the tree of these.
bool leaves_definitions(Pair program) {
    constexpr RuleNumber lasting[] = {classic::sub_def,     classic::function_def, classic::type_def,
                                      classic::pattern_def, classic::behavior_def, classic::with_player,
                                      classic::with_client, classic::async_expr};
    for (std::vector<Pair> open{program}; !open.empty();) {
        const Pair next = open.back();
        open.pop_back();
        if (std::ranges::count(lasting, next.rule())) return true;
        for (Pair child : next.children()) open.push_back(child);
    }
    return false;
}

/// Makes a text's own names the top level of a thread for a while, whatever calls the thread is in. The main program's
/// names can't take them in: other threads rely on those not changing.
class TopLevel {
public:
    TopLevel(const Names& text, GameValue* slots, ExecContext& context)
        : context(context),
          control(context.control),
          outer_text(std::exchange(control.base.text, &text)),
          outer_base(std::exchange(control.base.slots, slots)),
          outer_slots(std::exchange(control.slots, slots)),
          outer_frame(std::exchange(control.frame, &control.base)),
          outer_position(context.position) {}
    TopLevel(const TopLevel&) = delete;
    ~TopLevel() {
        // What loops have left in their variables.
        const std::vector<Symbol*>& names = control.base.text->list;
        for (std::size_t i = 0; i < names.size(); ++i)
            if (control.base.slots[i].is_set()) names[i]->global.store(std::move(control.base.slots[i]));
        context.give_back(control.base.slots);
        control.base.text = outer_text;
        control.base.slots = outer_base;
        control.slots = outer_slots;
        control.frame = outer_frame;
        context.position = outer_position;
    }

private:
    ExecContext& context;
    ExecContext::Control& control;
    const Names* const outer_text;
    GameValue *const outer_base, *const outer_slots;
    Frame* const outer_frame;
    const SourcePosition* const outer_position;
};

}  // namespace

Snippets::Snippets(Program& program) : program(program) {
    if (!program.call_function) equip_basic(program);
}

Result<std::shared_ptr<const Snippets::Built>> Snippets::build(std::string_view text, const ExecContext& context) {
    constexpr std::size_t most_passing = 1000;  // a script may put a new number into its text at every frame
    const std::lock_guard hold(lock);
    if (const auto known = built.find(text); known != built.end()) return known->second;

    const std::string lines = std::string(text) + '\n';
    const ParsedText parsed = parse_basic(classic::program, lines, &program);
    if (!parsed) return Failure{parsed.error().text};
    const SourcePosition here = context.where();
    const std::vector<SourceLine> origins(std::ranges::count(lines, '\n'), {here.file, here.line});
    const auto made = std::make_shared<Built>(Function{.names = program.main_names}, leaves_definitions(parsed.pair()));
    made->top_level.body = Builder(program, made->top_level.names, lines, origins).main(parsed.pair());

    if (!made->lasts && ++passing > most_passing) {
        std::erase_if(built, [](const auto& entry) { return !entry.second->lasts; });
        passing = 1;
    }
    return built.emplace(text, made).first->second;
}

Result<> Snippets::run(std::string_view text, ExecContext& context) {
    const std::shared_ptr<const Built> code = TRY(build(text, context));
    GameValue* const slots = context.take(code->top_level.names.list.size());
    if (!slots) {
        context.report("", "Too many calls inside each other");
        return {};
    }
    const TopLevel top_level(code->top_level.names, slots, context);
    context.reset_budget();
    define_procedures(code->top_level.body, context);
    run_top_level(code->top_level.body, context);
    return {};
}

}  // namespace vorex
