// Assignments. Arrays, maps and objects change where they lie; a coordinate or a text gives a changed copy, which is
// written back into the place that it came from, and so on outwards.
#include <algorithm>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;

bool is_part(const Basic2Expr& expression) { return expression.kind == Kind::member || expression.kind == Kind::call; }

bool are_same(const Basic2Expr& one, const Basic2Expr& other) {
    return one.kind == other.kind && one.text == other.text && one.integer == other.integer && one.real == other.real &&
           !one.literal && !other.literal && one.unary == other.unary && one.binary == other.binary &&
           one.spread == other.spread && std::ranges::equal(one.operands, other.operands, are_same);
}

/// 1 for a sum that begins with the place, as in `host.hits = host.hits + 1`. -1 if something is taken away there, too,
/// so that a list needn't begin with the old one. 0 for anything else.
std::int64_t growth_of(const Basic2Expr& place, const Chain& value) {
    if (value.size() != 1 || value[0].kind != Basic2Stage::Kind::expression) return 0;
    const Basic2Expr* first = &value[0].arguments[0];
    if (first->kind != Kind::binary) return 0;
    std::int64_t growth = 1;
    for (; first->kind == Kind::binary; first = &first->operands[0]) {
        if (first->binary == Basic2BinaryOp::Subtract)
            growth = -1;
        else if (first->binary != Basic2BinaryOp::Add)
            return 0;
    }
    return are_same(place, *first) ? growth : 0;
}

/// What names the function, if a target goes through one: `f` of `f(1)`.
const Basic2Expr& named_by(const Basic2Expr& target) { return target.kind == Kind::call ? target.operands[0] : target; }

}  // namespace

void Compiler::compile_assignment_statement(const Basic2Statement& statement) {
    using Statement = Basic2Statement::Kind;
    const Basic2Expr& target = *statement.expression;
    const Globals& globals = symbols.globals;
    const std::string* global = root_global(target);

    if (statement.kind != Statement::assign && !global)
        refuse(statement.kind == Statement::atomic ? "atomic-needs-global" : "const-needs-global",
               {{"name", target.text}});
    if (statement.kind == Statement::constant || statement.kind == Statement::enum_member) {
        if (!initialised_constants.insert(*global).second)
            refuse(statement.kind == Statement::constant ? "constant-assigned" : "enum-member-twice",
                   {{"name", target.text}});
    } else if (global && globals.constants.contains(*global)) {
        refuse(globals.enum_members.contains(*global) ? "enum-member-assigned" : "constant-assigned",
               {{"name", name_after_last_dot(*global)}});
    }

    const bool atomic = global && globals.atomic.contains(*global) && !resolve_callable(target) &&
                        is_atomic_update(target, statement.value, *global);
    if (atomic) emit(Op::AtomicBegin, global_slot(*global));
    if (!compile_compound_update(target, statement.value)) {
        compile_chain(statement.value);
        pin_repeated_parts(target);
        growing = {&target, growth_of(target, statement.value)};
        compile_store(target, false);
        growing = {};
        pinned.clear();
    }
    if (atomic) emit(Op::AtomicEnd, global_slot(*global));
}

/// Whether an assignment reads the variable that it changes. Such a one may not call a function.
bool Compiler::is_atomic_update(const Basic2Expr& target, const Chain& value, const std::string& global) const {
    std::string called;
    for (const Basic2Stage& stage : value) {
        if (!called.empty()) break;
        if (stage.kind == Basic2Stage::Kind::keyword) called = name_after_last_dot(stage.name);
        if (stage.kind == Basic2Stage::Kind::async_call) called = "ASYNC";
    }
    bool reads = false;
    const auto scan = [&](const Basic2Expr& node) {
        if (const std::string* variable = global_of(node)) reads |= *variable == global;
        if (called.empty() && node.kind == Kind::async) called = "ASYNC";
        if (called.empty() && node.kind == Kind::call && resolve_callable(node.operands[0]))
            called = dotted_name(node.operands[0]);
    };
    if (!global_of(target)) for_each_node(target, scan);
    for_each_node(value, scan);
    if (reads && !called.empty()) refuse("atomic-update-calls-function", {{"name", global}, {"function", called}});
    return reads;
}

/// `x = x + more` and `x = x - less`, where nothing on the right could change `x` meanwhile.
bool Compiler::compile_compound_update(const Basic2Expr& target, const Chain& value) {
    if (target.kind != Kind::name || value.size() > 1 || value[0].kind != Basic2Stage::Kind::expression) return false;
    const Basic2Expr& sum = value[0].arguments[0];
    if (sum.kind != Kind::binary || (sum.binary != Basic2BinaryOp::Add && sum.binary != Basic2BinaryOp::Subtract))
        return false;
    const Basic2Expr &left = sum.operands[0], &right = sum.operands[1];
    if (left.kind != Kind::name || left.text != target.text || contains(right, Kind::call) || resolve_callable(target))
        return false;
    const std::uint32_t* slot = find_local(target);
    const std::string* global = global_of(target);
    if (!slot && !global) return false;
    compile_expression(right);
    emit({.op = slot ? Op::GrowLocal : Op::GrowGlobal, .a = slot ? *slot : global_slot(*global), .binary = sum.binary});
    return true;
}

/// Writing back goes through the containers of a target again, but `points(Pick()).x = 9` must pick only once.
void Compiler::pin_repeated_parts(const Basic2Expr& target) {
    if (!is_part(target)) return;
    for (const Basic2Expr* container = &target.operands[0]; is_part(*container); container = &container->operands[0]) {
        // A long way is kept too, or the code would grow with the square of its length.
        const Basic2Expr& outer = container->operands[0];
        if (outer.kind == Kind::call || outer.depth > 4) pinned[&outer];
        for (const Basic2Expr& index : std::span(container->operands).subspan(1))
            if (contains(index, Kind::call)) pinned[&index];
    }
}

void Compiler::compile_store(const Basic2Expr& target, bool written_back) {
    if (const auto* slot = find_local(target)) {
        emit(Op::StoreLocal, *slot);
    } else if (const Callee callee = resolve_callable(named_by(target))) {
        compile_store_through(target, callee, written_back);
    } else if (const std::string* global = global_of(target)) {
        emit(Op::StoreGlobal, global_slot(*global));
    } else if (target.kind == Kind::name) {
        emit(Op::StoreGlobal, global_slot(target.text));
    } else if (target.kind == Kind::member && target.operands[0].kind == Kind::self) {
        const std::uint32_t field = field_index(target.text);
        emit(Op::SetLocalField, self_slot(), field);
    } else if (is_part(target)) {
        compile_store_into_part(target);
    } else {
        emit(Op::NoPlace);
    }
}

void Compiler::compile_store_through(const Basic2Expr& target, Callee callee, bool written_back) {
    const FunctionDeclaration* function = callee.function;
    if (!function || !function->setter_number) {
        if (written_back) return void(emit(Op::NoPlace));
        if (target.kind == Kind::call) refuse("function-not-settable", {{"name", dotted_name(target.operands[0])}});
        refuse(function && function->value ? "value-read-only" : "function-assigned", {{"name", target.text}});
    }
    const ArgumentList arguments = target.kind == Kind::call ? std::span(target.operands).subspan(1) : ArgumentList();
    if (spreads(arguments)) {
        emit(Op::ArgsStart);
        emit(Op::ArgsTake);
        compile_argument_frame({{}, arguments});
        emit(Op::CallWith, accessor_of(*function, Access::set), no_remap);
    } else {
        compile_all(arguments);
        emit(Op::Call, accessor_of(*function, Access::set), arguments.size() + 1);
    }
    emit(Op::Pop);
}

void Compiler::compile_store_into_part(const Basic2Expr& target) {
    if (target.kind == Kind::member) refuse_missing_member(target);
    if (const FunctionDeclaration* record = record_of(target)) {
        compile_part_access(*record, target, Access::set_part);
        return void(emit(Op::Pop));
    }
    const Basic2Expr& container = target.operands[0];
    compile_expression(container);
    // A setter must see every change, also one that was made in place.
    const bool always_back = lies_behind_setter(container);
    const std::uint32_t kept = always_back ? hidden_local(" changed") : 0;
    if (always_back) {
        emit(Op::StoreLocal, kept);
        emit(Op::LoadLocal, kept);
    }

    if (target.kind == Kind::member)
        emit(Op::WithMember, member_name(target.text));
    else
        compile_arguments_for({Op::WithIndex}, &Instr::a, {Op::WithIndexWith}, std::span(target.operands).subspan(1));

    const std::uint32_t changed_in_place = emit(Op::SkipIfAbsent);
    always_back ? void(emit(Op::StoreLocal, kept)) : compile_store(container, true);
    patch_jump(changed_in_place);
    if (!always_back) return;
    emit(Op::LoadLocal, kept);
    compile_store(container, true);
}

bool Compiler::lies_behind_setter(const Basic2Expr& container) const {
    const Callee callee = resolve_callable(named_by(container));
    if (callee) return callee.function && callee.function->setter_number;
    return is_part(container) && lies_behind_setter(container.operands[0]);
}

const FunctionDeclaration* Compiler::record_of(const Basic2Expr& part) const {
    const Basic2Expr& container = part.operands[0];
    if (part.kind == Kind::call && (part.operands.size() != 2 || part.operands[1].spread)) return nullptr;
    const FunctionDeclaration* function = resolve_callable(named_by(container)).function;
    if (!function || !function->part_number || pinned.contains(&container)) return nullptr;
    return container.kind == Kind::call && spreads(std::span(container.operands).subspan(1)) ? nullptr : function;
}

void Compiler::compile_part_access(const FunctionDeclaration& record, const Basic2Expr& part, Access access) {
    const Basic2Expr& container = part.operands[0];
    const ArgumentList arguments =
        container.kind == Kind::call ? std::span(container.operands).subspan(1) : ArgumentList();
    const bool sets = access == Access::set_part;
    part.kind == Kind::member ? emit_text(part.text) : compile_expression(part.operands[1]);
    if (sets) emit({.op = Op::Integer, .number = &part == growing.place ? growing.growth : 0});
    compile_all(arguments);
    emit(Op::Call, accessor_of(record, access), arguments.size() + (sets ? 3 : 1));
}

}  // namespace vorex::basic2
