// Statements and their jumps. Each leaves the stack as it found it.
#include <ranges>
#include <utility>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"
#include "vorexbasic/read/imports.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

using Kind = Basic2Statement::Kind;

void Compiler::compile_main(const std::string& file) {
    imported_files.insert(file);
    begin_function({.file = file_index(file), .in_function = false});
    compile_block(files.at(file));
    emit_unwritten(Op::End);
    program.main_end = here();
    program.main_local_names = std::move(body.local_names);
}

void Compiler::compile_block(const Block& block) {
    for (const Basic2Statement& statement : block) compile_statement(statement);
}

void Compiler::compile_statement(const Basic2Statement& statement) {
    body.line = statement.line;
    switch (statement.kind) {
        case Kind::import: return compile_import(statement.name);
        case Kind::namespace_: {
            const std::string outer = std::exchange(body.path, qualify_name(body.path, statement.name));
            compile_block(statement.body);
            body.path = outer;
            return;
        }
        case Kind::type:
        case Kind::function: return;
        case Kind::if_: return compile_if(statement);
        case Kind::while_: return compile_while(statement);
        case Kind::do_loop: return compile_do(statement);
        case Kind::keyword: return compile_keyword_block(statement);
        case Kind::assign:
        case Kind::atomic:
        case Kind::constant:
        case Kind::enum_member: return compile_assignment_statement(statement);
        case Kind::local:
            compile_chain(statement.value);
            emit(Op::StoreLocal, local_slot(statement.name));
            return;
        case Kind::return_:
            statement.value.empty() ? void(emit(Op::Null)) : compile_chain(statement.value);
            close_scopes_inside_loop(0);
            emit(body.in_function ? Op::Return : Op::End);
            return;
        case Kind::break_:
        case Kind::continue_:
            close_scopes_inside_loop(body.loops.size());
            (statement.kind == Kind::break_ ? body.loops.back().breaks : body.loops.back().continues)
                .push_back(emit(Op::Jump));
            return;
        case Kind::chain:
            statement.value.size() == 1 ? compile_line(statement.value[0]) : compile_chain(statement.value);
            emit(Op::Pop);
            return;
    }
}

/// A file runs where it is first imported, with locals of its own.
void Compiler::compile_import(const std::string& written) {
    const auto path = join_import_path(program.file_names[body.file], written);
    if (path && imported_files.contains(*path)) return;
    if (!path || !files.contains(*path)) refuse("push-import-unknown", {{"path", written}});
    if (import_depth == deepest_nesting) refuse("nested-too-deep", {{"limit", deepest_nesting}});
    imported_files.insert(*path);

    auto locals = std::exchange(body.locals, {});
    const std::uint32_t file = std::exchange(body.file, file_index(*path));
    ++import_depth;
    compile_block(files.at(*path));
    --import_depth;
    body.file = file;
    body.locals = std::move(locals);
}

void Compiler::compile_if(const Basic2Statement& statement) {
    Jumps done;
    for (const Branch& branch : statement.branches) {
        body.line = branch.line;
        Jumps otherwise;
        compile_jump_if(false, branch.condition, otherwise);
        compile_block(branch.body);
        if (&branch != &statement.branches.back() || !statement.body.empty()) done.push_back(emit_unwritten(Op::Jump));
        patch_jumps(otherwise, here());
    }
    compile_block(statement.body);
    patch_jumps(done, here());
}

Compiler::Jumps Compiler::compile_loop_body(const Basic2Statement& statement) {
    body.loops.emplace_back();
    compile_block(statement.body);
    Loop loop = std::move(body.loops.back());
    body.loops.pop_back();
    patch_jumps(loop.continues, here());
    body.line = statement.line;
    return std::move(loop.breaks);
}

void Compiler::compile_while(const Basic2Statement& statement) {
    const std::uint32_t start = here();
    Jumps done;
    compile_jump_if(false, *statement.expression, done);
    const Jumps breaks = compile_loop_body(statement);
    emit(Op::Jump, start);
    patch_jumps(done, here());
    patch_jumps(breaks, here());
}

void Compiler::compile_do(const Basic2Statement& statement) {
    const std::uint32_t start = here();
    const Jumps breaks = compile_loop_body(statement);
    Jumps again;
    if (statement.branches.empty()) again.push_back(emit(Op::Jump));
    for (const Branch& test : statement.branches) {
        body.line = test.line;
        compile_jump_if(true, test.condition, again);
    }
    patch_jumps(again, start);
    patch_jumps(breaks, here());
}

void Compiler::compile_keyword_block(const Basic2Statement& statement) {
    const KeywordBinding& binding = table.keywords.at(statement.value[0].name);
    if (binding.form == BindForm::block) return compile_iteration(statement);
    if (binding.form == BindForm::scope) return compile_scope(statement, binding);
    compile_keyword_call(statement.value[0], [&] {
        // A name that the block's caller gives no value is NULL.
        std::vector<Parameter> parameters;
        for (const std::string& name : binding.gives) parameters.push_back({name, "", Basic2Expr()});
        compile_function_literal(capital_letters(name_after_last_dot(binding.name)), parameters, statement.body, false);
    });
    emit(Op::Pop);
}

void Compiler::compile_iteration(const Basic2Statement& statement) {
    const CallSite call = keyword_call(statement.value[0]);
    if (call.callee.function->passes_on && call.is_plain() && !call.has_list() && call.arguments.size() == 1)
        compile_expression(call.arguments[0]);
    else
        compile_keyword_call(statement.value[0]);
    const std::uint32_t state = hidden_local(" loop source");
    hidden_local(" loop position");
    hidden_local(" loop map");
    emit(Op::IterStart, state);

    const auto& names = statement.bound_names;
    const std::uint32_t next = emit({.op = Op::IterNext, .a = state, .both = names.size() == 2});
    for (const std::string& name : names | std::views::reverse) emit(Op::StoreLocal, local_slot(name));
    if (names.empty()) emit(Op::Pop);
    const Jumps breaks = compile_loop_body(statement);
    emit(Op::Jump, next);
    patch_jump(next);
    patch_jumps(breaks, here());
}

void Compiler::compile_scope(const Basic2Statement& statement, const KeywordBinding& binding) {
    compile_keyword_call(statement.value[0]);
    for (const std::string& name : statement.bound_names) {
        emit(Op::StoreLocal, local_slot(name));
        emit(Op::LoadLocal, local_slot(name));
    }
    emit(Op::ScopeOpen, member_name(name_after_last_dot(binding.name)));
    Scope scope{{}, body.loops.size()};
    if (!binding.closer.empty()) scope.closer = number_of({&table.functions.at(binding.closer)});
    body.scopes.push_back(scope);
    compile_block(statement.body);
    body.scopes.pop_back();
    body.line = statement.line;
    close_scope(scope);
}

void Compiler::close_scope(const Scope& scope) {
    emit(Op::ScopeClose);
    if (scope.closer) emit(Op::Call, *scope.closer, 1);
    emit(Op::Pop);
}

/// On the way out of a loop or a function; the blocks' own ends still close them for those who get there.
void Compiler::close_scopes_inside_loop(std::size_t loops) {
    for (const Scope& scope : body.scopes | std::views::reverse)
        if (scope.loops >= loops) close_scope(scope);
}

}  // namespace vorex::basic2
