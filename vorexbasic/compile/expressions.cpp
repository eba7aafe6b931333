// Expressions and chains: each leaves one value on the stack.
#include <utility>

#include "vorexbasic/compile/compiler.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;

bool is_logical(const Basic2Expr& expression) {
    return expression.kind == Kind::binary && expression.binary >= Basic2BinaryOp::And;
}

}  // namespace

std::optional<Constant> Compiler::literal_constant(const Basic2Expr& expression) {
    switch (expression.kind) {
        case Kind::null: return Constant{};
        case Kind::integer: return Constant{Constant::Kind::integer, expression.integer};
        case Kind::real: return Constant{.kind = Constant::Kind::real, .real = expression.real};
        case Kind::text: return Constant{.kind = Constant::Kind::text, .text = expression.text};
        case Kind::unary: {
            if (expression.unary != Basic2UnaryOp::Negate) return {};
            const Basic2Expr& number = expression.operands[0];
            if (number.kind == Kind::real) return Constant{.kind = Constant::Kind::real, .real = -number.real};
            if (number.kind == Kind::integer && number.integer >= 0)
                return Constant{Constant::Kind::integer, -number.integer};
            return {};
        }
        default: return {};
    }
}

std::optional<Constant> Compiler::prototype_of(std::string_view type) {
    using enum Constant::Kind;
    constexpr std::pair<std::string_view, Constant::Kind> prototypes[] = {
        {"any", null},   {"future", null}, {"error", null},  {"integer", integer}, {"boolean", integer},
        {"float", real}, {"string", text}, {"range", range}, {"vector", vector},   {"coordinate", coordinate},
        {"map", map},    {"array", array},
    };
    for (const auto& [name, kind] : prototypes)
        if (is_word(type, name)) return Constant{kind};
    return {};
}

void Compiler::compile_expression(const Basic2Expr& expression) {
    const auto pin = pinned.find(&expression);
    if (pin == pinned.end()) return compile_node(expression);
    if (!pin->second) {
        compile_node(expression);
        pin->second = hidden_local(" part");
        emit(Op::StoreLocal, *pin->second);
    }
    emit(Op::LoadLocal, *pin->second);
}

void Compiler::compile_all(ArgumentList expressions) {
    for (const Basic2Expr& expression : expressions) compile_expression(expression);
}

void Compiler::compile_node(const Basic2Expr& expression) {
    if (auto constant = literal_constant(expression)) {
        if (constant->kind == Constant::Kind::null)
            emit(Op::Null);
        else if (constant->kind == Constant::Kind::integer)
            emit({.op = Op::Integer, .number = constant->integer});
        else
            emit(Op::Constant, add_constant(std::move(*constant)));
        return;
    }
    const std::size_t count = expression.operands.size();
    const auto emit_after_operands = [&](Instr instruction) {
        compile_all(expression.operands);
        emit(instruction);
    };
    switch (expression.kind) {
        case Kind::self: emit(Op::LoadLocal, self_slot()); break;
        case Kind::chain_value: emit(Op::LoadLocal, local_slot("_")); break;
        case Kind::name:
            if (const auto* slot = find_local(expression))
                emit(Op::LoadLocal, *slot);
            else if (!compile_shared(expression))
                refuse("unknown-name", {{"name", expression.text}});
            break;
        case Kind::coordinate: return emit_after_operands({Op::MakeCoordinate, std::uint32_t(count)});
        case Kind::array: return emit_after_operands({Op::MakeArray, std::uint32_t(count)});
        case Kind::map: return emit_after_operands({Op::MakeMap, std::uint32_t(count / 2)});
        case Kind::unary: return emit_after_operands({.op = Op::Unary, .unary = expression.unary});
        case Kind::call: return compile_call_expression(expression);
        case Kind::async: return compile_started_call(expression.operands[0], Op::Async);
        case Kind::member: return compile_member(expression);
        case Kind::binary: return compile_binary(expression);
        case Kind::sized: return compile_sized(expression);
        default: {
            const FunctionLiteral& literal = *expression.literal;
            const std::uint32_t line = std::exchange(body.line, literal.line);
            compile_function_literal("FUNCTION", literal.parameters, literal.body, true);
            body.line = line;
        }
    }
}

/// A name, with dots or without, of something that all functions share. Answers false if it isn't one.
bool Compiler::compile_shared(const Basic2Expr& expression) {
    if (const Callee callee = resolve_callable(expression)) {
        compile_function_value(callee);
        return true;
    }
    if (const std::string* global = global_of(expression)) {
        emit(Op::LoadGlobal, global_slot(*global));
        return true;
    }
    if (const std::string space = namespace_text(expression); !space.empty())
        refuse("namespace-not-value", {{"name", space}});
    return false;
}

void Compiler::compile_member(const Basic2Expr& member) {
    if (compile_shared(member)) return;
    refuse_missing_member(member);
    const Basic2Expr& base = member.operands[0];
    const std::string* hidden = base.kind == Kind::name ? lookup_global(dotted_name(member)) : nullptr;
    if (hidden && symbols.globals.enum_members.contains(*hidden)) {  // by a variable, if that has such a member
        compile_expression(base);
        // A map may lack an optional field: then only the capital tells `Item.potion` from `item.potion`.
        emit(Op::HasMember, member_name(member.text), !base.capital);
        const std::uint32_t has_it = emit(Op::JumpIfTrue);
        emit(Op::LoadGlobal, global_slot(*hidden));
        const std::uint32_t done = emit(Op::Jump);
        patch_jump(has_it);
        compile_expression(base);
        emit(Op::GetMember, member_name(member.text));
        return patch_jump(done);
    }
    if (base.kind == Kind::self && !own_method(member.text)) {
        const std::uint32_t field = field_index(member.text);
        emit(Op::LocalField, self_slot(), field);
    } else if (const auto* slot = find_local(base)) {
        emit(Op::LocalMember, *slot, member_name(member.text));
    } else {
        if (const FunctionDeclaration* record = record_of(member))
            compile_part_access(*record, member, Access::part);
        else
            compile_expression(base);
        emit(Op::GetMember, member_name(member.text));
    }
}

void Compiler::compile_binary(const Basic2Expr& operation) {
    const Basic2Expr &left = operation.operands[0], &right = operation.operands[1];
    if (is_logical(operation)) {
        const bool decides = operation.binary == Basic2BinaryOp::Or;
        Jumps decided;
        compile_jump_if(decides, left, decided);
        compile_expression(right);
        emit(Op::Truth);
        const std::uint32_t done = emit(Op::Jump);
        patch_jumps(decided, here());
        emit({.op = Op::Integer, .number = decides});
        patch_jump(done);
    } else if (right.kind != Kind::integer || !std::in_range<std::int32_t>(right.integer)) {
        compile_all(operation.operands);
        emit({.op = Op::Binary, .binary = operation.binary});
    } else if (const auto* slot = find_local(left)) {
        emit({.op = Op::LocalWith, .a = *slot, .number = right.integer, .binary = operation.binary});
    } else {
        compile_expression(left);
        emit({.op = Op::BinaryWith, .number = right.integer, .binary = operation.binary});
    }
}

void Compiler::compile_jump_if(bool wanted, const Basic2Expr& condition, Jumps& jumps) {
    if (condition.kind == Kind::unary && condition.unary == Basic2UnaryOp::Not)
        return compile_jump_if(!wanted, condition.operands[0], jumps);
    if (!is_logical(condition)) {
        compile_expression(condition);
        jumps.push_back(emit(wanted ? Op::JumpIfTrue : Op::JumpIfFalse));
        return;
    }
    // A true left side decides an OR, a false one an AND.
    const bool decides = condition.binary == Basic2BinaryOp::Or;
    Jumps past;
    compile_jump_if(decides, condition.operands[0], decides == wanted ? jumps : past);
    compile_jump_if(wanted, condition.operands[1], jumps);
    patch_jumps(past, here());
}

void Compiler::compile_sized(const Basic2Expr& sized) {
    compile_expression(sized.operands[0]);
    const std::optional<Constant> prototype = prototype_of(sized.text);
    const TypeDeclaration* type = prototype ? nullptr : table.find_type(body.path, small_letters(sized.text));
    if (!prototype && !type) refuse("unknown-type", {{"name", sized.text}});
    if (type && !type->fields.empty())
        emit(Op::SizedWith, number_of({.type = type}));
    else
        emit(Op::SizedOf, add_constant(prototype.value_or(Constant())));
}

void Compiler::compile_chain(const Chain& chain) {
    for (const Basic2Stage& stage : chain) {
        if (&stage != chain.data()) emit(Op::StoreLocal, local_slot("_"));
        compile_stage(stage);
    }
}

void Compiler::compile_stage(const Basic2Stage& stage) {
    switch (stage.kind) {
        case Basic2Stage::Kind::expression:
            if (stage.modifiers.empty()) return compile_expression(stage.arguments[0]);
            return compile_modified_call(stage.arguments[0], stage.modifiers);
        case Basic2Stage::Kind::keyword:
            if (!stage.for_future.empty()) return compile_by_variable(stage);
            if (!stage.text_block) return compile_keyword_call(stage);
            return compile_keyword_call(stage, [&] { emit_text(*stage.text_block); });
        case Basic2Stage::Kind::async_call: {
            // The bound function gets the call to start when it likes; the line gives that call's future at once.
            const std::uint32_t task = hidden_local(" task");
            compile_keyword_call(stage, [&] {
                compile_started_call(stage.arguments[0].operands[0], Op::Defer);
                emit(Op::StoreLocal, task);
                emit(Op::LoadLocal, task);
            });
            emit(Op::Pop);
            emit(Op::LoadLocal, task);
            emit(Op::TaskFuture);
            // A future that only this local held would keep its thread's failure from being reported.
            emit(Op::Null);
            emit(Op::StoreLocal, task);
        }
    }
}

void Compiler::compile_modified_call(const Basic2Expr& call, std::span<const Modifier> modifiers) {
    const Basic2Expr& called = call.operands[0];
    const Callee callee = resolve_callable(called);
    // They were read for a function that is hidden here, by a variable or a type.
    if (!callee.function) refuse("function-takes-no-modifiers", {{"function", capital_letters(dotted_name(called))}});
    compile_call({callee, std::span(call.operands).subspan(1), modifiers});
}

/// One that begins with a function's name calls that, unless a local of the name holds another function, or NULL in
/// place of one. Any other value would only be read.
void Compiler::compile_line(const Basic2Stage& stage) {
    const bool is_call = stage.kind == Basic2Stage::Kind::expression && !stage.name.empty() && stage.modifiers.empty();
    if (!is_call || !find_local(stage.arguments[0].operands[0])) return compile_stage(stage);
    const Basic2Expr& call = stage.arguments[0];
    compile_by_type(
        call.operands[0], {"FUNCTION", "NULL"}, [&] { compile_expression(call); },
        [&] {
            compile_call({{&table.functions.at(stage.name)}, std::span(call.operands).subspan(1)});
        });
}

/// For a line that means one thing if a variable holds a value of these types, and another thing if not.
void Compiler::compile_by_type(const Basic2Expr& variable, const Words& types,
                               const std::function<void()>& compile_if_so,
                               const std::function<void()>& compile_if_not) {
    Jumps is_so;
    for (const std::string& type : types) {
        compile_expression(variable);
        emit(Op::Call, number_of({&table.functions.at("typeof")}), 1);
        emit_text(type);
        emit({.op = Op::Binary, .binary = Basic2BinaryOp::Equal});
        is_so.push_back(emit(Op::JumpIfTrue));
    }
    compile_if_not();
    const std::uint32_t done = emit(Op::Jump);
    patch_jumps(is_so, here());
    compile_if_so();
    patch_jump(done);
}

/// For a keyword that can also be a shorter one with a variable. Only what that holds tells.
void Compiler::compile_by_variable(const Basic2Stage& stage) {
    const Basic2Stage& shorter = stage.for_future[0];
    const Basic2Expr& future = shorter.arguments[0];
    const bool indexed = future.kind == Kind::call;
    const Basic2Expr& variable = indexed ? future.operands[0] : future;
    if (!find_local(variable) && !global_of(variable)) return compile_keyword_call(stage);
    if (const CallSite call = keyword_call(stage); call.missing() || call.has_too_many())
        return compile_keyword_call(shorter);
    compile_by_type(
        variable, indexed ? Words{"ARRAY", "MAP"} : Words{"FUTURE"}, [&] { compile_keyword_call(shorter); },
        [&] { compile_keyword_call(stage); });
}

}  // namespace vorex::basic2
