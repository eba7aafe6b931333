// Calls. Arguments take one of three roads: plain ones lie on the stack; with modifiers they go into places reserved
// for the parameters, where those are known; everything else is gathered in a frame and bound when the call runs.
#include <algorithm>
#include <utility>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

using Kind = Basic2Expr::Kind;

bool Compiler::spreads(ArgumentList arguments) { return std::ranges::any_of(arguments, &Basic2Expr::spread); }

bool Compiler::CallSite::is_plain() const { return modifiers.empty() && !last_argument && !spreads(arguments); }

std::size_t Compiler::CallSite::open_places() const {
    return std::ranges::count_if(*keyword->list, [](const auto& fixed) { return !fixed; });
}

std::vector<const Basic2Expr*> Compiler::CallSite::by_position() const {
    std::vector<const Basic2Expr*> places;
    auto next = arguments.begin();
    if (has_list())
        for (const auto& fixed : *keyword->list)
            places.push_back(fixed ? &*fixed : next != arguments.end() ? &*next++ : nullptr);
    for (; next != arguments.end(); ++next) places.push_back(&*next);
    while (!places.empty() && !places.back()) places.pop_back();
    return places;
}

const Parameter* Compiler::CallSite::missing() const {
    const auto& parameters = callee.function->parameters;
    const auto places = by_position();
    for (std::size_t at = 0; at < parameters.size(); ++at)
        if (parameters[at].required() && (at >= places.size() || !places[at])) return &parameters[at];
    return nullptr;
}

void Compiler::compile_call_expression(const Basic2Expr& call) {
    const Basic2Expr& called = call.operands[0];
    const ArgumentList arguments = std::span(call.operands).subspan(1);
    if (const Callee callee = resolve_callable(called)) return compile_call({callee, arguments});
    if (called.kind == Kind::member && !global_of(called)) {
        refuse_missing_member(called);
        return compile_method_call(called, arguments);
    }
    const FunctionDeclaration* const record = record_of(call);
    const bool keeps_name = record && pinned.try_emplace(&arguments[0]).second;
    record ? compile_part_access(*record, call, Access::part) : compile_expression(called);
    compile_arguments_for({Op::CallValue}, &Instr::a, {Op::CallValueWith}, arguments);
    if (keeps_name) pinned.erase(&arguments[0]);
}

void Compiler::compile_started_call(const Basic2Expr& call, Op mark) {
    const Callee callee = resolve_callable(call.operands[0]);
    if (callee && array_to_write_back({callee, std::span(call.operands).subspan(1)})) {
        compile_started_change(call);
        emit(mark);
        emit(Op::CallValue, call.operands.size() - 2);
        return;
    }
    compile_call_expression(call);
    emit(program.code.back());
    program.code[here() - 2] = {mark};
}

/// The thread writes the changed array back, so it runs a function that holds the whole call. Pushes that function and
/// all arguments but the array.
void Compiler::compile_started_change(const Basic2Expr& call) {
    Basic2Expr inside = call;
    std::vector<Parameter> parameters;
    for (Basic2Expr& item : std::span(inside.operands).subspan(2)) {
        parameters.push_back({" item " + std::to_string(parameters.size())});
        const bool spread = item.spread;
        item = make_name(parameters.back().name);
        item.spread = spread;
    }
    Block& lines = made_up.emplace_back();
    lines.push_back({.kind = Basic2Statement::Kind::return_, .line = body.line, .value = chain_of(std::move(inside))});
    compile_function_literal(capital_letters(dotted_name(call.operands[0])), std::move(parameters), lines, true);
    compile_all(std::span(call.operands).subspan(2));
}

void Compiler::compile_method_call(const Basic2Expr& member, ArgumentList arguments) {
    const Basic2Expr& receiver = member.operands[0];
    const FunctionDeclaration* method = receiver.kind == Kind::self ? own_method(member.text) : nullptr;
    if ((receiver.kind == Kind::self && !method) || record_of(member)) {
        compile_expression(member);
        return compile_arguments_for({Op::CallValue}, &Instr::a, {Op::CallValueWith}, arguments);
    }
    compile_expression(receiver);
    if (method && !spreads(arguments)) {
        compile_all(arguments);
        emit(Op::Call, number_of({method}), arguments.size() + 1);
    } else {
        const std::uint32_t name = member_name(member.text);
        compile_arguments_for({Op::CallMember, name}, &Instr::b, {Op::CallMemberWith, name}, arguments);
    }
}

void Compiler::compile_arguments_for(Instr counted, std::uint32_t Instr::*count, Instr framed, ArgumentList arguments) {
    if (spreads(arguments)) {
        emit(Op::ArgsStart);
        compile_argument_frame({{}, arguments});
        emit(framed);
    } else {
        compile_all(arguments);
        counted.*count = static_cast<std::uint32_t>(arguments.size());
        emit(counted);
    }
}

Compiler::CallSite Compiler::keyword_call(const Basic2Stage& stage) const {
    const KeywordBinding& keyword = table.keywords.at(stage.name);
    const ArgumentList arguments = keyword.form == BindForm::async ? ArgumentList() : stage.arguments;
    return {{&table.functions.at(keyword.function)}, arguments, stage.modifiers, &keyword};
}

void Compiler::compile_keyword_call(const Basic2Stage& stage, std::function<void()> last_argument) {
    CallSite call = keyword_call(stage);
    call.last_argument = std::move(last_argument);
    if (call.is_plain()) {
        const std::string shown = capital_letters(name_after_last_dot(call.keyword->name));
        if (const Parameter* missing = call.missing()) {
            const bool in_brackets = call.arguments.size() == 1 && call.arguments[0].kind == Kind::coordinate;
            refuse(in_brackets ? "missing-beside-coordinate" : "missing-argument",
                   {{"name", shown}, {"param", missing->name}});
        }
        if (call.has_too_many())
            refuse("too-many-arguments",
                   {{"name", shown}, {"count", call.open_places()}, {"given", call.arguments.size()}});
    }
    compile_call(call);
}

/// PUSH, POP and their kin change the array that they are given. One that was read as a copy, such as that of
/// `host.loot`, has to be written back.
const Basic2Expr* Compiler::array_to_write_back(const CallSite& call) const {
    constexpr std::string_view changing[] = {"push", "queue", "pop", "dequeue"};
    const FunctionDeclaration* function = call.callee.function;
    if (!function || !function->host || std::ranges::find(changing, function->name) == std::end(changing)) return {};
    if (call.arguments.empty() || call.arguments[0].spread) return {};
    const Basic2Expr& array = call.arguments[0];
    return lies_behind_setter(array) ? &array : nullptr;
}

void Compiler::compile_call(const CallSite& call) {
    const Basic2Expr* changed = array_to_write_back(call);
    if (!changed) return emit_call(call);
    auto outer = std::exchange(pinned, {{changed, {}}});
    pin_repeated_parts(*changed);
    for (const Basic2Expr& item : call.arguments.subspan(1)) {  // first, since it may change the same array
        pinned[&item];
        compile_expression(item);
        emit(Op::Pop);
    }
    emit_call(call);
    compile_expression(*changed);
    const std::string& name = call.callee.function->name;
    growing = {changed, name == "push" || name == "queue"};
    compile_store(*changed, false);
    growing = {};
    pinned = std::move(outer);
}

void Compiler::emit_call(const CallSite& call) {
    const FunctionDeclaration* function = call.callee.function;
    if (function && function->name == "error" && !find_local(function->name) && !call.arguments.empty()) {
        const Basic2Expr& code = call.arguments[0];
        if (code.kind == Kind::text && !code.spread && !program.messages->find(code.text))
            refuse("error-code-unknown", {{"code", code.text}});
    }
    note_deprecated(function);
    const std::uint32_t number = number_of(call.callee);
    const bool closure = emit_closure_if_capturing(call.callee);

    if (call.is_plain()) {
        const auto places = call.by_position();
        for (const Basic2Expr* argument : places) argument ? compile_expression(*argument) : void(emit(Op::Absent));
        closure ? emit(Op::CallValue, places.size()) : emit(Op::Call, number, places.size());
    } else if (!closure && can_bind_statically(call)) {
        compile_reserved_call(call, number);
    } else if (!call.has_list()) {
        emit(Op::ArgsStart);
        compile_argument_frame(call);
        closure ? emit(Op::CallValueWith) : emit(Op::CallWith, number, no_remap);
    } else {
        if (closure) emit(Op::Pop);  // a remap calls by number
        std::vector<bool> remap;
        for (const auto& fixed : *call.keyword->list) {
            if (fixed) compile_expression(*fixed);
            remap.push_back(fixed.has_value());
        }
        emit(Op::ArgsStart);
        compile_argument_frame(call);
        program.remap_table.push_back(std::move(remap));
        emit(Op::CallWith, number, program.remap_table.size() - 1);
    }
}

bool Compiler::can_bind_statically(const CallSite& call) {
    const FunctionDeclaration* function = call.callee.function;
    if (!function || is_method_name(function->name) || spreads(call.arguments)) return false;
    if (call.arguments.size() > (call.has_list() ? call.open_places() : function->parameters.size())) return false;
    return std::ranges::none_of(function->parameters, &Parameter::rest) &&
           std::ranges::all_of(call.modifiers, [](const Modifier& modifier) { return modifier.rest_target.empty(); });
}

void Compiler::compile_reserved_call(const CallSite& call, std::uint32_t function) {
    const FunctionDeclaration& callee = *call.callee.function;
    std::vector<bool> fixed(callee.parameters.size());
    emit(Op::Reserve, fixed.size());
    const auto places = call.by_position();
    for (std::size_t at = 0; at < places.size(); ++at) {
        if (!places[at]) continue;
        compile_expression(*places[at]);
        emit(Op::ArgTo, at);
        fixed[at] = true;
    }

    const auto merge = [&] {
        program.fixed_flags_table.push_back(fixed);
        emit(Op::MergeTo, function, program.fixed_flags_table.size() - 1);
    };
    for (const Modifier& modifier : call.modifiers) {
        if (compile_option(modifier, callee, fixed)) continue;
        compile_modifier(modifier);
        merge();
    }
    if (call.last_argument) {
        compile_last_argument(call);
        merge();
    }
    emit(Op::CallReserved, function);
}

/// Puts the value of one of the host's options straight into its parameter, with no call and no map. Answers false
/// for other modifiers, and wherever something is wrong: the long road has the errors.
bool Compiler::compile_option(const Modifier& modifier, const FunctionDeclaration& callee,
                              const std::vector<bool>& fixed) {
    const FunctionDeclaration& option = table.functions.at(modifier.name);
    if (option.option.empty() || option.parameters.size() != 1 || option.parameters[0].rest) return false;
    const std::size_t position =
        std::ranges::find(callee.parameters, option.option, &Parameter::name) - callee.parameters.begin();
    if (position == fixed.size() || fixed[position] || modifier.arguments.size() > 1 || spreads(modifier.arguments))
        return false;
    const auto& fallback = option.parameters[0].default_value;
    if (modifier.arguments.empty() && !(fallback && literal_constant(*fallback))) return false;

    note_deprecated(&option);
    compile_expression(modifier.arguments.empty() ? *fallback : modifier.arguments[0]);
    emit(Op::ArgTo, position, true);
    return true;
}

void Compiler::compile_argument_frame(const CallSite& call) {
    for (const Basic2Expr& argument : call.arguments) {
        compile_expression(argument);
        emit(argument.spread ? Op::ArgsSpread : Op::ArgsPush);
    }
    std::vector<const Modifier*> rest;
    for (const Modifier& modifier : call.modifiers) {
        if (!modifier.rest_target.empty()) {
            rest.push_back(&modifier);
            continue;
        }
        compile_modifier(modifier);
        emit(Op::ArgsMerge);
    }
    if (!rest.empty()) {
        emit_text(rest[0]->rest_target);
        for (const Modifier* modifier : rest) {
            emit_text(modifier->name);
            modifier->arguments.empty() ? compile_node(make_integer(1)) : compile_expression(modifier->arguments[0]);
        }
        emit(Op::MakeMap, rest.size());
        emit(Op::MakeMap, 1);
        emit(Op::ArgsMerge);
    }
    if (call.last_argument) {
        compile_last_argument(call);
        emit(Op::ArgsMerge);
    }
}

void Compiler::compile_modifier(const Modifier& modifier) {
    compile_call({{&table.functions.at(modifier.name)}, modifier.arguments});
}

/// As a map with one entry, like the answer of a modifier.
void Compiler::compile_last_argument(const CallSite& call) {
    const auto& parameters = call.callee.function->parameters;
    // Pushed code may have replaced the function since its keyword was bound.
    if (parameters.empty())
        refuse("handler-needs-parameter", {{"bind", call.keyword->spelled}, {"name", call.keyword->function}});
    emit_text(parameters.back().name);
    call.last_argument();
    emit(Op::MakeMap, 1);
}

void Compiler::compile_function_value(Callee callee) {
    if (callee.function && callee.function->value) return compile_call({callee, {}});
    note_deprecated(callee.function);
    if (!emit_closure_if_capturing(callee)) emit(Op::Function, number_of(callee));
}

bool Compiler::emit_closure_if_capturing(Callee callee) {
    const auto captured = callee.function ? symbols.captures.find(callee.function->name) : symbols.captures.end();
    if (captured == symbols.captures.end()) return false;
    for (const std::string& name : captured->second) {
        const auto* slot = find_local(name);
        slot ? emit(Op::LoadLocal, *slot) : emit(Op::Null);
    }
    emit(Op::Closure, number_of(callee), captured->second.size());
    return true;
}

void Compiler::note_deprecated(const FunctionDeclaration* function) {
    if (!function || !function->deprecation) return;
    const VorexError warning{"deprecated-function",
                             {{"name", function->spelled}, {"note", *function->deprecation}},
                             program.file_names[body.file],
                             body.line};
    const auto same = [&](const VorexError& earlier) { return earlier.line == warning.line && earlier == warning; };
    if (std::ranges::none_of(program.warnings, same)) program.warnings.push_back(warning);
}

}  // namespace vorex::basic2
