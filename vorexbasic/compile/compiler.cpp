// The tables that turn names into numbers, and what a name means at the place being compiled.
#include "vorexbasic/compile/compiler.h"

#include <algorithm>

#include "vorexbasic/front/names.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;

std::uint32_t number_in(std::vector<std::string>& names, ByName<std::uint32_t>& numbers, std::string_view name) {
    if (const auto known = numbers.find(name); known != numbers.end()) return known->second;
    names.emplace_back(name);
    return numbers[names.back()] = static_cast<std::uint32_t>(names.size() - 1);
}

ByName<std::uint32_t> numbers_of(const std::vector<std::string>& names) {
    ByName<std::uint32_t> numbers;
    for (std::uint32_t number = 0; number < names.size(); ++number) numbers[names[number]] = number;
    return numbers;
}

template <class Sorted>
bool holds_name_with(const Sorted& all, const std::string& prefix) {
    const auto next = all.lower_bound(prefix);
    return next != all.end() && key_of(*next).starts_with(prefix);
}

}  // namespace

Compiler::Compiler(Basic2Program& program, Symbols& symbols, const ByName<Block>& files)
    : program(program),
      symbols(symbols),
      table(symbols.declarations),
      files(files),
      function_bodies(analyse_captures(files, table, symbols.captures)),
      global_slots(numbers_of(program.global_names)),
      member_slots(numbers_of(program.member_names)),
      imported_files(program.file_names.begin(), program.file_names.end()) {}

std::uint32_t Compiler::emit(Instr instruction) {
    program.code.push_back(instruction);
    program.instruction_lines.push_back(body.line);
    program.instruction_files.push_back(body.file);
    return here() - 1;
}

std::uint32_t Compiler::emit(Op op, std::size_t a, std::size_t b) {
    return emit({op, static_cast<std::uint32_t>(a), static_cast<std::uint32_t>(b)});
}

std::uint32_t Compiler::emit_unwritten(Op op, std::size_t a, std::size_t b) {
    const std::uint32_t index = emit(op, a, b);
    program.instruction_lines[index] = 0;
    return index;
}

void Compiler::patch_jumps(const Jumps& jumps, std::uint32_t target) {
    for (const std::uint32_t jump : jumps) *program.code[jump].target() = target;
}

void Compiler::refuse(std::string_view code, ErrorValues values) const {
    throw VorexError{std::string(code), std::move(values), program.file_names[body.file], body.line};
}

const std::uint32_t* Compiler::find_local(std::string_view name) const {
    const auto found = body.locals.find(name);
    return found == body.locals.end() ? nullptr : &found->second;
}

const std::uint32_t* Compiler::find_local(const Basic2Expr& expression) const {
    return expression.kind == Kind::name ? find_local(expression.text) : nullptr;
}

std::uint32_t Compiler::local_slot(const std::string& name) { return number_in(body.local_names, body.locals, name); }
std::uint32_t Compiler::global_slot(const std::string& name) {
    return number_in(program.global_names, global_slots, name);
}
std::uint32_t Compiler::member_name(std::string_view name) {
    return number_in(program.member_names, member_slots, name);
}

std::uint32_t Compiler::hidden_local(std::string name) {
    body.local_names.push_back(std::move(name));
    return static_cast<std::uint32_t>(body.local_names.size() - 1);
}

std::uint32_t Compiler::file_index(const std::string& name) {
    auto& names = program.file_names;
    const auto index = static_cast<std::uint32_t>(std::ranges::find(names, name) - names.begin());
    if (index == names.size()) names.push_back(name);
    return index;
}

std::uint32_t Compiler::add_constant(Constant constant) {
    const auto next = static_cast<std::uint32_t>(program.constants.size());
    // Each player's program makes every text anew, so equal ones are kept once.
    if (constant.kind == Constant::Kind::text)
        if (const auto [known, is_new] = text_constants.try_emplace(constant.text, next); !is_new) return known->second;
    program.constants.push_back(std::move(constant));
    return next;
}

void Compiler::emit_text(const std::string& text) {
    emit(Op::Constant, add_constant({.kind = Constant::Kind::text, .text = text}));
}

std::string Compiler::shared_name(const Basic2Expr& expression) const {
    std::string name = dotted_name(expression);
    if (find_local(std::string_view(name).substr(0, name.find('.')))) name.clear();
    return name;
}

Callee Compiler::resolve_callable(const Basic2Expr& expression) const {
    const std::string name = shared_name(expression);
    if (name.empty()) return {};
    const Callee callee = table.find_callable(body.path, name);
    // A variable hides what the host has behind its name.
    const std::size_t dot = name.find('.');
    return callee.is_host() && dot != name.npos && lookup_global(name.substr(0, dot)) ? Callee() : callee;
}

const std::string* Compiler::lookup_global(std::string_view name) const {
    return find_in_namespaces(symbols.globals.variables, body.path, name);
}

const std::string* Compiler::global_of(const Basic2Expr& expression) const {
    const std::string name = shared_name(expression);
    if (name.empty()) return nullptr;
    // A variable hides a namespace of its name.
    const std::size_t dot = name.find('.');
    return dot != name.npos && lookup_global(name.substr(0, dot)) ? nullptr : lookup_global(name);
}

const std::string* Compiler::root_global(const Basic2Expr& expression) const {
    if (const std::string* global = global_of(expression)) return global;
    const bool is_part = expression.kind == Kind::member || expression.kind == Kind::call;
    return is_part ? root_global(expression.operands[0]) : nullptr;
}

/// A namespace exists when something is declared in it.
std::string Compiler::namespace_text(const Basic2Expr& expression) const {
    const std::string name = shared_name(expression);
    if (name.empty() || lookup_global(name.substr(0, name.find('.')))) return {};
    const bool exists = search_outwards(body.path, name + ".", [this](const std::string& prefix) {
        return holds_name_with(table.functions, prefix) || holds_name_with(table.types, prefix) ||
               holds_name_with(symbols.globals.variables, prefix);
    });
    return exists ? name : "";
}

/// For a member that is no function, type or variable of a namespace.
void Compiler::refuse_missing_member(const Basic2Expr& member) const {
    const Basic2Expr& base = member.operands[0];
    // A function's name is also the namespace of its local functions.
    if (const std::string space = namespace_text(base); !space.empty() && !resolve_callable(base))
        refuse("unknown-in-namespace", {{"name", space}, {"field", member.text}});
}

}  // namespace vorex::basic2
