// One compilation. Its work is spread over the files of this folder; load.h is the way in.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/compile/captures.h"
#include "vorexbasic/compile/globals.h"
#include "vorexbasic/front/declarations.h"

namespace vorex::basic2 {

/// The ways to use a function of the host's: `me`, `me = value`, `me.score` and `me.score = value`.
enum class Access : std::uint8_t { call, set, part, set_part };

/// What a program keeps of its compilation, so that code can be added to it.
struct Symbols {
    Basic2Declarations declarations;
    Globals globals;
    Captures captures;
    ByName<std::uint32_t> constructor_numbers, type_numbers;
    std::map<std::pair<std::string, Access>, std::uint32_t> accessor_numbers;
};

class Compiler {
public:
    /// Adds to a program and its symbols, which are empty or a copy of those that run.
    Compiler(Basic2Program& program, Symbols& symbols, const ByName<Block>& files);

    void compile_main(const std::string& file);
    /// Makes a function of a file's statements, with these parameters, and answers its number.
    std::uint32_t compile_snippet(const std::string& file, const std::vector<std::string>& locals,
                                  const std::string& path);
    /// After one of those: the files' functions and types, and all that was put off.
    void compile_declared();

private:
    using Jumps = std::vector<std::uint32_t>;
    using ArgumentList = std::span<const Basic2Expr>;
    using Words = std::vector<std::string>;

    struct Loop {
        Jumps breaks, continues;
    };
    /// An open SCOPEBIND block.
    struct Scope {
        std::optional<std::uint32_t> closer;
        std::size_t loops;  // that were open around it
    };
    /// The function, or the main program, whose code is being written.
    struct Body {
        std::string path;
        std::uint32_t file = 0, line = 0;
        const TypeDeclaration* method_type = nullptr;
        bool in_function = true;
        std::uint32_t entry = 0;
        ByName<std::uint32_t> locals = {};
        std::vector<std::string> local_names = {};
        std::vector<Loop> loops = {};
        std::vector<Scope> scopes = {};
    };
    struct CallSite {
        Callee callee;
        ArgumentList arguments;
        std::span<const Modifier> modifiers = {};
        const KeywordBinding* keyword = nullptr;
        std::function<void()> last_argument = {};  // pushes the block, text or task for the last parameter

        bool is_plain() const;
        bool has_list() const { return keyword && keyword->list; }
        std::size_t open_places() const;
        /// The expression for each of the first parameters; null for an open place that got none.
        std::vector<const Basic2Expr*> by_position() const;
        /// The first parameter that has to be given and isn't, or null.
        const Parameter* missing() const;
        bool has_too_many() const { return has_list() && arguments.size() > open_places(); }
    };

    // compiler.cpp: tables and names
    std::uint32_t emit(Instr instruction);
    std::uint32_t emit(Op op, std::size_t a = 0, std::size_t b = 0);
    /// For what no line wrote: a debugger doesn't stop there.
    std::uint32_t emit_unwritten(Op op, std::size_t a = 0, std::size_t b = 0);
    std::uint32_t here() const { return static_cast<std::uint32_t>(program.code.size()); }
    void patch_jump(std::uint32_t jump) { *program.code[jump].target() = here(); }
    void patch_jumps(const Jumps& jumps, std::uint32_t target);
    [[noreturn]] void refuse(std::string_view code, ErrorValues values = {}) const;

    const std::uint32_t* find_local(std::string_view name) const;
    const std::uint32_t* find_local(const Basic2Expr& expression) const;
    std::uint32_t local_slot(const std::string& name);
    std::uint32_t hidden_local(std::string name);
    std::uint32_t global_slot(const std::string& name);
    std::uint32_t member_name(std::string_view name);
    std::uint32_t file_index(const std::string& name);
    std::uint32_t add_constant(Constant constant);
    void emit_text(const std::string& text);

    /// The dotted name that an expression is, unless it begins with a local.
    std::string shared_name(const Basic2Expr& expression) const;
    Callee resolve_callable(const Basic2Expr& expression) const;
    const std::string* lookup_global(std::string_view name) const;
    /// The variable that a name or a namespace's member is.
    const std::string* global_of(const Basic2Expr& expression) const;
    /// The variable that an expression is, or is a part of.
    const std::string* root_global(const Basic2Expr& expression) const;
    std::string namespace_text(const Basic2Expr& expression) const;
    void refuse_missing_member(const Basic2Expr& member) const;

    // expressions.cpp
    void compile_expression(const Basic2Expr& expression);
    void compile_node(const Basic2Expr& expression);
    void compile_all(ArgumentList expressions);
    bool compile_shared(const Basic2Expr& expression);
    void compile_member(const Basic2Expr& member);
    void compile_binary(const Basic2Expr& operation);
    void compile_sized(const Basic2Expr& sized);
    /// Jumps if a condition comes out as `wanted`, and adds those jumps to a list.
    void compile_jump_if(bool wanted, const Basic2Expr& condition, Jumps& jumps);
    void compile_chain(const Chain& chain);
    void compile_stage(const Basic2Stage& stage);
    void compile_modified_call(const Basic2Expr& call, std::span<const Modifier> modifiers);
    void compile_line(const Basic2Stage& stage);
    void compile_by_type(const Basic2Expr& variable, const Words& types, const std::function<void()>& compile_if_so,
                         const std::function<void()>& compile_if_not);
    void compile_by_variable(const Basic2Stage& stage);
    static std::optional<Constant> literal_constant(const Basic2Expr& expression);
    /// What a field or an item of a built-in type starts as.
    static std::optional<Constant> prototype_of(std::string_view type);

    // calls.cpp
    void compile_call_expression(const Basic2Expr& call);
    void compile_started_call(const Basic2Expr& call, Op mark);
    void compile_started_change(const Basic2Expr& call);
    void compile_method_call(const Basic2Expr& member, ArgumentList arguments);
    /// Ends with the first instruction, which takes the count last, or with the second if anything is spread.
    void compile_arguments_for(Instr counted, std::uint32_t Instr::*count, Instr framed, ArgumentList arguments);
    CallSite keyword_call(const Basic2Stage& stage) const;
    void compile_keyword_call(const Basic2Stage& stage, std::function<void()> last_argument = {});
    void compile_call(const CallSite& call);
    const Basic2Expr* array_to_write_back(const CallSite& call) const;
    void emit_call(const CallSite& call);
    static bool can_bind_statically(const CallSite& call);
    void compile_reserved_call(const CallSite& call, std::uint32_t function);
    bool compile_option(const Modifier& modifier, const FunctionDeclaration& callee, const std::vector<bool>& fixed);
    void compile_argument_frame(const CallSite& call);
    void compile_modifier(const Modifier& modifier);
    void compile_last_argument(const CallSite& call);
    void compile_function_value(Callee callee);
    bool emit_closure_if_capturing(Callee callee);
    void note_deprecated(const FunctionDeclaration* function);
    static bool spreads(ArgumentList arguments);

    // places.cpp
    void compile_assignment_statement(const Basic2Statement& statement);
    bool is_atomic_update(const Basic2Expr& target, const Chain& value, const std::string& global) const;
    bool compile_compound_update(const Basic2Expr& target, const Chain& value);
    void pin_repeated_parts(const Basic2Expr& target);
    /// Pops a value into a place. A changed copy that can't be written back fails only when that happens.
    void compile_store(const Basic2Expr& target, bool written_back);
    void compile_store_through(const Basic2Expr& target, Callee callee, bool written_back);
    void compile_store_into_part(const Basic2Expr& target);
    bool lies_behind_setter(const Basic2Expr& container) const;
    /// The function that `record(...).part` or `record(...)("part")` names, if its parts are read and written one by
    /// one; or null.
    const FunctionDeclaration* record_of(const Basic2Expr& part) const;
    /// The arguments of its call. A value lies beneath them where there is one to set.
    void compile_part_access(const FunctionDeclaration& record, const Basic2Expr& part, Access access);

    // statements.cpp
    void compile_block(const Block& block);
    void compile_statement(const Basic2Statement& statement);
    void compile_import(const std::string& written);
    void compile_if(const Basic2Statement& statement);
    void compile_while(const Basic2Statement& statement);
    void compile_do(const Basic2Statement& statement);
    void compile_keyword_block(const Basic2Statement& statement);
    void compile_iteration(const Basic2Statement& statement);
    void compile_scope(const Basic2Statement& statement, const KeywordBinding& binding);
    /// Leaves the place where CONTINUE goes, and answers the jumps of BREAK.
    Jumps compile_loop_body(const Basic2Statement& statement);
    void close_scope(const Scope& scope);
    void close_scopes_inside_loop(std::size_t loops);

    // functions.cpp
    std::uint32_t new_function();
    std::uint32_t number_of(Callee callee);
    std::uint32_t accessor_of(const FunctionDeclaration& function, Access access);
    void begin_function(Body fresh);
    void finish_function(std::uint32_t number, Basic2Function record);
    void compile_function(const FunctionDeclaration& function, std::uint32_t number, Access access = Access::call);
    void compile_entry(std::span<const Parameter> parameters, std::span<const std::string> captured,
                       Basic2Function& record);
    /// Pushes a function written in place, or the block of a keyword. Its code is written later.
    void compile_function_literal(std::string name, std::vector<Parameter> parameters, const Block& lines,
                                  bool sees_self);
    const TypeDeclaration* type_of_method(std::string_view function) const;

    // types.cpp
    void compile_type(const TypeDeclaration& type);
    void compile_field_value(const TypeDeclaration& type, const TypeDeclaration::Field& field);
    const TypeDeclaration* type_of_field(const TypeDeclaration& type, const TypeDeclaration::Field& field) const;
    bool leads_to(const TypeDeclaration& from, const TypeDeclaration& goal) const;
    void build_type(const TypeDeclaration& type);
    const FunctionDeclaration* own_method(const std::string& name) const;
    std::uint32_t field_index(const std::string& name) const;
    std::uint32_t self_slot() const;

    Basic2Program& program;
    Symbols& symbols;
    const Basic2Declarations& table;
    const ByName<Block>& files;
    const ByName<const Block*> function_bodies;

    Body body;
    std::deque<std::function<void()>> put_off;  // functions whose code is still to be written
    std::deque<Block> made_up;                  // lines of such functions that nobody wrote
    ByName<std::uint32_t> global_slots, member_slots, text_constants;
    NameSet imported_files, initialised_constants;
    std::size_t import_depth = 0;
    /// Parts of an assignment's target that are needed twice but worked out once, with the locals that keep them.
    std::map<const Basic2Expr*, std::optional<std::uint32_t>> pinned;
    struct {
        const Basic2Expr* place = nullptr;
        std::int64_t growth = 0;  // see Engine::attach
    } growing;                    // by the statement that is being compiled
};

}  // namespace vorex::basic2
