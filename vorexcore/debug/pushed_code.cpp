/*
 * Compiles a text against the names that the innermost frame can see, and runs it as if it stood
 * in that frame. `build` extends the frame's list of names with those that the text needs and
 * keeps the outcome for the next time. `run` takes slots for the longer list and lends them to the
 * frame through WiderFrame, whose destructor puts the frame back and saves the values of added
 * names, in globals or in the frame's `others`.
 */
#include "vorexcore/debug/pushed_code.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "vorexcore/debug/evaluator.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/own_names.h"
#include "vorexcore/eval/procedures.h"
#include "vorexerror/trim.h"

namespace vorex::debug {

// Either `expression` is set or `body.body` holds the statements; `body.names` sets the number of
// slots for both.
struct PushedCode::Built {
    Function body;  // the frame's own function with more names, and the text's statements
    std::optional<Expr> expression;
};

namespace {

/// Gives the innermost frame the slots of another function for a while, whose first names are its own.
class WiderFrame {
public:
    WiderFrame(const Function& wider, GameValue* slots, ExecContext& context)
        : context(context),
          frame(*context.control.frame),
          names(wider.names.list),
          own_count(slot_names(frame, context.program).size()),
          own_function(std::exchange(frame.function, frame.function ? &wider : nullptr)),
          own_text(std::exchange(frame.text, frame.function ? nullptr : &wider.names)),
          own_slots(std::exchange(frame.slots, slots)),
          position(context.position) {
        context.control.slots = slots;
        // The frame's names come first in the wider list, so each value keeps its slot number.
        // With 2 own names and 4 in all, slots 0 and 1 are swapped in, and 2 and 3 are left for
        // the rest.
        std::swap_ranges(own_slots, own_slots + own_count, slots);
        if (!frame.others) return;
        // The search must succeed, or the index would lie past the last name; `build` ensures it
        // by adding the names of `others` to the list.
        for (auto& [name, value] : *frame.others) slots[std::ranges::find(names, name) - names.begin()] = value;
        frame.others.reset();
    }
    WiderFrame(const WiderFrame&) = delete;
    ~WiderFrame() {
        GameValue* const slots = std::exchange(frame.slots, own_slots);
        context.control.slots = own_slots;
        context.position = position;
        frame.function = own_function;
        frame.text = own_text;
        std::swap_ranges(own_slots, own_slots + own_count, slots);
        // Added names have no slot in the frame's own array, so their values must be moved out
        // before the slots are given back. Unset ones are dropped.
        for (std::size_t slot = own_count; slot < names.size(); ++slot)
            if (slots[slot].is_set()) keep(*names[slot], std::move(slots[slot]));
        context.give_back(slots);
    }

private:
    void keep(Symbol& name, GameValue value) {
        // In the base frame an added name becomes a global; in a call it lasts only with that
        // frame.
        if (&frame == &context.control.base) return name.global.store(std::move(value));
        if (!frame.others) frame.others = std::make_unique<decltype(frame.others)::element_type>();
        frame.others->emplace_back(&name, std::move(value));
    }

    ExecContext& context;
    Frame& frame;
    const std::vector<Symbol*>& names;
    // Must be declared before `own_function`: once the frame's function is exchanged, slot_names
    // would count the wider list instead.
    const std::size_t own_count;
    const Function* const own_function;
    const Names* const own_text;
    GameValue* const own_slots;
    const SourcePosition* const position;
};

/// What stands in front of the name of a SUB in a NAMESPACE.
std::string namespace_of(const Function& function) {
    // `A.B.C` gives `A.B`; a name without a dot, such as that of the main frame, gives an empty
    // text.
    const std::string& name = function.name->name;
    const std::size_t dot = name.rfind('.');
    return dot == name.npos ? "" : name.substr(0, dot);
}

}  // namespace

const std::vector<Symbol*>& slot_names(const Frame& frame, const Program& program) {
    static const std::vector<Symbol*> none;
    if (frame.function) return frame.function->names.list;
    return frame.text ? frame.text->list : frame.label ? none : program.main_names.list;
}

Result<const PushedCode::Built*> PushedCode::build(Form form, std::string_view text, ExecContext& context) {
    Program& program = context.program;
    const Frame& frame = *context.control.frame;
    Names names{slot_names(frame, program)};
    if (frame.others)
        for (const auto& [name, value] : *frame.others) names.slot(name);
    // Slot numbers follow the order of the names, so code built for one list can't serve a frame
    // with another.
    Key key(form, text, frame.function, names.list);
    const std::lock_guard hold(lock);
    if (const auto known = built.find(key); known != built.end()) return known->second.get();

    const bool is_expression = form == Form::expression;
    const std::string source = is_expression ? std::string(trim(text)) : std::string(text) + '\n';
    const ParsedText parsed = parse_basic(is_expression ? classic::expression : classic::program, source, &program);
    // The parser may match only the beginning of the text, so what it matched is compared with the
    // whole.
    if (is_expression && (!parsed || trim(parsed.pair().text()) != source))
        return Failure{fmt::format("`{}` is not an expression", source)};
    if (!parsed) return Failure{parsed.error().text};

    const auto made = std::make_shared<Built>();
    Function& body = made->body;
    body.name = program.intern(main_frame);
    body.names = std::move(names);
    // Parameters and `self_slot` stay valid in the copy because the function's own names keep
    // their places at the front.
    if (const Function* own = frame.function) {
        body.name = own->name;
        body.parameters = own->parameters;
        body.by_reference = own->by_reference;
        body.any_by_reference = own->any_by_reference;
        body.self_slot = own->self_slot;
    }
    std::vector<SourceLine> origins;
    // One origin more than there are line breaks: `a`, a break, `b` and the added final break give
    // origins 1 to 3.
    while (std::ssize(origins) <= std::ranges::count(source, '\n'))
        origins.push_back({program.file_name(evaluated_file), static_cast<std::uint32_t>(origins.size() + 1)});
    Builder builder(program, body, source, origins);
    builder.space = namespace_of(body);
    if (is_expression)
        made->expression = builder.expression(parsed.pair());
    else
        body.body = builder.main(parsed.pair());
    // The map keeps the code alive, so the caller gets a plain pointer.
    return built.emplace(std::move(key), made).first->second.get();
}

GameValue PushedCode::run(const Built& code, ExecContext& context) {
    GameValue* const slots = context.take(code.body.names.list.size());
    // Without slots the frame is still untouched, so there is nothing to restore.
    if (!slots) {
        context.report("", "Too many calls inside each other");
        return {};
    }
    const WiderFrame wider(code.body, slots, context);
    // The value is worked out before `wider` is destroyed, while the lent slots are still in
    // place.
    if (code.expression) return code.expression->eval(context);
    define_procedures(code.body.body, context);
    run_top_level(code.body.body, context);
    return {};
}

}  // namespace vorex::debug
