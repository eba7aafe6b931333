#include "vorexbasic/lower/lowering.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "vorexbasic/lower/draft.h"

namespace vorex::basic2 {
namespace {

StepOp step_for(Basic2BinaryOp op) {
    switch (op) {
        case Basic2BinaryOp::Add: return StepOp::add;
        case Basic2BinaryOp::Subtract: return StepOp::subtract;
        case Basic2BinaryOp::Multiply: return StepOp::multiply;
        case Basic2BinaryOp::Divide: return StepOp::divide;
        case Basic2BinaryOp::IntDivide: return StepOp::int_divide;
        case Basic2BinaryOp::Modulo: return StepOp::modulo;
        case Basic2BinaryOp::Range: return StepOp::make_range;
        default: return StepOp::binary;
    }
}

/// The instructions of one function. Targets count from its first.
struct FunctionCode {
    FunctionCode(const Basic2Program& program, std::uint32_t entry, std::uint32_t end, Folds folds)
        : code(program.code.begin() + entry, program.code.begin() + end), is_target(code.size() + 1) {
        for (Instr& instruction : code)
            if (std::uint32_t* target = instruction.target()) *target -= entry;
        while (code[body].op == Op::Defaults || code[body].op == Op::Require || code[body].op == Op::JumpIfPresent)
            body = code[body].op == Op::JumpIfPresent ? code[body].b : body + 1;
        if (folds == Folds::on) shorten_jumps();
        is_target[body] = true;
        for (Instr& instruction : code)
            if (const std::uint32_t* target = instruction.target()) is_target[*target] = true;
    }

    // CONTINUE and the branches of an IF often jump to the end of a loop, only to jump back from there.
    void shorten_jumps() {
        for (std::size_t at = code.size(); at-- > 0;) {
            if (code[at].op != Op::Jump || code[at].a >= code.size()) continue;
            if (const Instr& landing = code[code[at].a]; landing.op == Op::Jump && landing.a <= at && code[at].a > at)
                code[at].a = landing.a;
        }
    }

    std::vector<Instr> code;
    std::vector<bool> is_target;
    std::uint32_t body = 0;  // behind the code for defaults
};

class Lowering {
public:
    Lowering(Routine& routine, std::uint32_t entry, std::uint32_t end, ConstantPool* pool, Folds folds)
        : routine(routine),
          program(*routine.program),
          entry(entry),
          pool(pool),
          source(program, entry, end, folds),
          draft(routine.locals, source.code.size(), folds) {}

    void run() {
        for (; at < source.code.size(); ++at) {
            draft.move_to({program.instruction_files[entry + at], program.instruction_lines[entry + at],
                           atomic_global.value_or(0)});
            if (source.is_target[at]) draft.mark(at);
            if (draft.is_reachable()) lower(source.code[at]);
        }
        draft.finish(routine, source.body);
    }

private:
    using enum StepOp;

    void lower(const Instr& in);

    void load(const Constant& constant) {
        if (pool) return draft.note(pool->operand_of(constant));
        draft.emit(make_constant, draft.push(), routine.late_constants.size());
        routine.late_constants.push_back(constant);
    }
    void load(std::int64_t number) { load({.kind = Constant::Kind::integer, .integer = number}); }

    /// Takes the top cell and leaves a result in its place.
    void of_one(StepOp op, Operand c = 0, std::uint8_t detail = 0) {
        const Operand operand = draft.pop();
        draft.emit(op, draft.push(), operand, c, detail);
    }
    void of_two(StepOp op, std::uint8_t detail = 0) {
        const Operand right = draft.pop();
        of_one(op, right, detail);
    }
    /// Makes one value of the top cells.
    void of_many(StepOp op, std::size_t cells, Operand c) {
        const Operand first = draft.pop_settled(cells);
        draft.emit(op, draft.push(), first, c);
    }
    void calculate(Basic2BinaryOp op) { of_two(step_for(op), static_cast<std::uint8_t>(op)); }

    void grow(Basic2BinaryOp op, Operand variable) {
        const Operand right = draft.pop();
        draft.settle_notes_of(variable);
        draft.emit(step_for(op), variable, variable, right, static_cast<std::uint8_t>(op));
    }

    void read_member(std::uint32_t name) {
        const std::string& text = program.member_names[name];
        of_one(get_member, name, text == "x" ? 1 : text == "y" ? 2 : 0);
    }

    // ---- calls ----

    bool is_plain_call() const { return mode == CallMode::plain && !atomic_global; }

    /// Takes the top cells as the callee and its arguments, and leaves the result in the first.
    void call_with(StepOp op, std::size_t cells, Operand b = 0, Operand c = 0) {
        const CallMode how = mode == CallMode::plain && atomic_global ? CallMode::inside_atomic : mode;
        mode = CallMode::plain;
        const Operand first = draft.pop_settled(cells);
        while (!absent_cells.empty() && absent_cells.back() >= draft.height()) absent_cells.pop_back();
        draft.settle_globals();
        draft.emit(op, first, b, c, static_cast<std::uint8_t>(how));
        draft.push();
    }

    void call_by_number(std::uint32_t number, std::uint32_t count) {
        const bool all_given = absent_cells.empty() || absent_cells.back() + count < draft.height();
        const StepOp quick = program.functions[number].host_number ? call_native : call;
        call_with(is_plain_call() && all_given ? quick : call_function, count, number, count);
    }

    void call_or_read(std::uint32_t count) {
        if (count != 1 || !is_plain_call()) return call_with(call_value, count + 1, 0, count);
        const Operand index = draft.pop(), container = draft.pop();
        draft.settle_globals();
        draft.emit(get_item, draft.push(), container, index);
    }

    void call_remapped(std::uint32_t number, std::uint32_t remap) {
        const std::size_t fixed = remap == no_remap ? 0 : std::ranges::count(program.remap_table[remap], true);
        call_with(call_gathered, fixed, number, remap);
    }

    void reserve_places(std::uint32_t count) {
        reserved.push_back(draft.height());
        draft.emit(reserve, draft.cell(draft.height()), 0, count);
        for (; count > 0; --count) draft.push();
    }

    void fill_place(std::uint32_t position, bool screened) {
        const Operand place = draft.cell(reserved.back() + position);
        draft.store(place);
        if (screened) draft.emit(screen, place);
    }

    void call_reserved(std::uint32_t number) {
        const std::size_t count = draft.height() - reserved.back();
        reserved.pop_back();
        call_with(call_function, count, number, count);
    }

    // ---- changes to a part of a value ----

    /// The SkipIfAbsent behind the instruction becomes the step's `otherwise`, which says where both ways lead.
    void change(StepOp op, Operand a, Operand b, Operand c) {
        const Instr& skip = source.code.at(at + 1);
        if (skip.op != Op::SkipIfAbsent) throw std::logic_error("a change is followed by SkipIfAbsent");
        const Operand done = draft.leading_to(skip.a);
        draft.emit(op, a, b, c);
        draft.emit(otherwise, draft.push(), 0, done);
    }

    void change_item(std::uint32_t count) {
        if (count != 1) return change(set_items, draft.pop_settled(count + 2), 0, count);
        const Operand index = draft.pop(), container = draft.pop(), item = draft.pop();
        change(set_item, container, index, item);
    }

    void change_member(std::uint32_t name) {
        const Operand container = draft.pop(), item = draft.pop();
        change(set_member, container, name, item);
    }

    void change_field(std::uint32_t field) {
        const Operand object = draft.pop(), item = draft.pop();
        draft.emit(set_field, object, field, item);
    }

    // ---- the rest ----

    void fill_defaults(std::uint32_t table) {
        for (const auto& [slot, constant] : program.defaults_table[table]) {
            load(program.constants[constant]);
            draft.emit(fill_default, register_at(slot), draft.pop());
        }
    }

    void next_round(const Instr& in) {
        const Operand exit = draft.leading_to(in.b);
        draft.emit(unless_next, draft.push(), register_at(in.a), exit, in.both);
        if (in.both) draft.push();
    }

    /// For a step that works on the top cell where it lies.
    Operand settled_top() {
        draft.pop_settled(1);
        return draft.push();
    }

    void leave(StepOp op, Operand a = 0) {
        draft.emit(op, a);
        draft.close();
    }

    Routine& routine;
    const Basic2Program& program;
    const std::uint32_t entry;
    ConstantPool* const pool;
    const FunctionCode source;
    Draft draft;

    std::uint32_t at = 0;
    CallMode mode = CallMode::plain;  // of the next call
    std::optional<std::uint32_t> atomic_global;
    std::vector<std::size_t> reserved;      // the first cell of each call that is being filled
    std::vector<std::size_t> absent_cells;  // arguments that are left out
};

void Lowering::lower(const Instr& in) {
    switch (in.op) {
        case Op::Null: return load(Constant());
        case Op::Absent: return absent_cells.push_back(draft.height()), load({Constant::Kind::absent});
        case Op::Integer: return load(in.number);
        case Op::Constant: return load(program.constants[in.a]);
        case Op::Function: return load({.kind = Constant::Kind::function, .integer = in.a});
        case Op::LoadGlobal: return draft.note(global_at(in.a));
        case Op::LoadLocal: return draft.note(register_at(in.a));
        case Op::StoreGlobal: return draft.store(global_at(in.a));
        case Op::StoreLocal: return draft.store(register_at(in.a));
        case Op::Pop: return draft.drop();

        case Op::Unary: return of_one(unary, 0, static_cast<std::uint8_t>(in.unary));
        case Op::Truth: return of_one(truth);
        case Op::LocalWith: draft.note(register_at(in.a)); [[fallthrough]];
        case Op::BinaryWith: load(in.number); [[fallthrough]];
        case Op::Binary: return calculate(in.binary);
        case Op::GrowLocal: return grow(in.binary, register_at(in.a));
        case Op::GrowGlobal: return grow(in.binary, global_at(in.a));

        case Op::Jump: return draft.jump(in.a);
        case Op::JumpIfFalse: return draft.jump_if(false, in.a);
        case Op::JumpIfTrue: return draft.jump_if(true, in.a);
        case Op::JumpIfPresent: return draft.emit(if_present, register_at(in.a), 0, draft.leading_to(in.b));
        case Op::IterStart: return draft.emit(start_walk, register_at(in.a), draft.pop());
        case Op::IterNext: return next_round(in);

        case Op::MakeCoordinate: return in.a == 2 ? of_two(make_pair) : of_many(make_coordinate, in.a, in.a);
        case Op::MakeArray: return of_many(make_array, in.a, in.a);
        case Op::MakeMap: return of_many(make_map, 2 * in.a, 2 * in.a);
        case Op::MakeObject: return of_many(make_object, program.types[in.a]->fields.size(), in.a);
        case Op::Closure: return draft.emit(make_closure, draft.pop_settled(in.b), in.a, in.b), void(draft.push());
        case Op::SizedOf: return of_one(sized_of, in.a);
        case Op::SizedWith: return draft.settle_globals(), of_one(sized_with, in.a);
        case Op::Override: {
            const Operand values = draft.pop();
            return draft.emit(override_object, settled_top(), values);
        }

        case Op::GetMember: return read_member(in.a);
        case Op::HasMember: return of_one(has_member, in.a, in.b != 0);
        case Op::LocalMember: return draft.note(register_at(in.a)), read_member(in.b);
        case Op::GetField: return of_one(get_field, in.a);
        case Op::LocalField: return draft.note(register_at(in.a)), of_one(get_field, in.b);
        case Op::SetField: return change_field(in.a);
        case Op::SetLocalField: return draft.note(register_at(in.a)), change_field(in.b);
        case Op::WithIndex: return change_item(in.a);
        case Op::WithIndexWith: return change(set_gathered, draft.pop_settled(2), 0, 0);
        case Op::WithMember: return change_member(in.a);
        case Op::SkipIfAbsent: return;
        case Op::NoPlace: return draft.emit(no_place, draft.pop());

        case Op::Async: mode = CallMode::async; return;
        case Op::Defer: mode = CallMode::deferred; return;
        case Op::AtomicBegin: atomic_global = in.a; return;
        case Op::AtomicEnd: return atomic_global.reset();
        case Op::Call: return call_by_number(in.a, in.b);
        case Op::CallValue: return call_or_read(in.a);
        case Op::CallMember: return call_with(is_plain_call() ? call_method : call_member, in.b + 1, in.a, in.b + 1);
        case Op::Adopt: return call_with(adopt, 1, in.a, 1);
        case Op::Host: return draft.emit(host, draft.push());
        case Op::TaskFuture: return of_one(task_future);

        case Op::ArgsStart: return draft.emit(gather);
        case Op::ArgsPush:
        case Op::ArgsTake: return draft.emit(gather_one, draft.pop());
        case Op::ArgsSpread: return draft.emit(gather_spread, draft.pop());
        case Op::ArgsMerge: return draft.emit(gather_map, draft.pop());
        case Op::CallWith: return call_remapped(in.a, in.b);
        case Op::CallValueWith: return call_with(call_value_gathered, 1);
        case Op::CallMemberWith: return call_with(call_member_gathered, 1, in.a);
        case Op::Reserve: return reserve_places(in.a);
        case Op::ArgTo: return fill_place(in.a, in.b);
        case Op::MergeTo: return draft.emit(merge_to, draft.pop_settled(1), in.a, in.b);
        case Op::CallReserved: return call_reserved(in.a);
        case Op::Defaults: return fill_defaults(in.a);
        case Op::Require: return draft.emit(require, register_at(in.a));

        case Op::ScopeOpen: return draft.emit(open_scope, draft.pop(), in.a);
        case Op::ScopeClose: return draft.emit(close_scope, draft.push());
        case Op::Return: return leave(give_back, draft.pop());
        case Op::Evaluated: return leave(evaluated, in.a);
        case Op::End: return leave(end);
        case Op::Deliver: return leave(deliver, draft.pop_settled(1));
    }
}

}  // namespace

Operand ConstantPool::operand_of(const Constant& constant) {
    const bool is_real = constant.kind == Constant::Kind::real;
    const std::int64_t bits = is_real ? std::bit_cast<std::int64_t>(constant.real) : constant.integer;
    const auto [found, is_new] = known.try_emplace({constant.kind, bits, constant.text}, constant_at(constants.size()));
    if (is_new) constants.push_back(constant);
    return found->second;
}

std::shared_ptr<const Routine> lower_routine(const std::shared_ptr<const Basic2Program>& program,
                                             const Basic2Function* function, ConstantPool* pool, Folds folds) {
    auto routine = std::make_shared<Routine>();
    routine->program = program;
    routine->function = function;
    routine->parameters = function ? function->parameters.size() : 0;
    routine->locals = std::max<std::size_t>(routine->parameters, routine->local_names().size());
    if (function && !function->rest_index) routine->plain_count = routine->parameters;
    Lowering(*routine, function ? function->entry : 0, function ? function->end : program->main_end, pool, folds).run();
    return routine;
}

}  // namespace vorex::basic2
