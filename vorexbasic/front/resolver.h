// The state of `resolve_statements`, shared by blocks.cpp, cases.cpp and stages.cpp.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/front/declarations.h"
#include "vorexbasic/front/expressions.h"

namespace vorex::basic2 {

class Resolver {
public:
    Resolver(const ParsedSource& source, const Basic2Declarations& table, std::string outer_path);
    Block resolve_file();

private:
    /// An open block, with the statement that it will become.
    struct Frame {
        /// `literal` is the body of a function written in place, which no line of its own closes.
        enum Kind { root, literal, namespace_, type, function, if_, while_, do_, select, enum_, keyword };

        Kind kind;
        std::string name;  // for messages, and what its END must say
        Basic2Statement statement;
        std::string path = {};                    // for the lines inside
        const KeywordBinding* binding = nullptr;  // of a keyword's block
        const AllowList* allow = nullptr;         // of that, or of a function
        bool in_else = false;                     // of an IF or a SELECT CASE
        std::string last_name = {};               // the hidden variable of a SELECT CASE; an ENUM's latest member

        bool is(BindForm form) const { return binding && binding->form == form; }
        /// Its lines run as a function of their own: no loop around it counts.
        bool runs_apart() const { return kind == function || kind == literal || is(BindForm::handler); }
        /// Where its next statement goes.
        Block& block();
    };

    /// A stage as the grammar read it.
    struct WrittenStage {
        Pair pair;
        std::vector<std::vector<Pair>> expressions;  // the atoms between its commas
        std::vector<Pair> modifiers;

        Atoms head() const { return expressions[0]; }
        bool is_one_expression() const { return expressions.size() == 1 && modifiers.empty(); }
    };
    using WrittenChain = std::vector<WrittenStage>;

    // blocks.cpp
    Block resolve_lines(Frame::Kind kind, std::span<const Pair> lines);
    Block resolve_literal(Pair body);
    void resolve_line(Pair pair);
    bool resolve_inside_special_block(Pair pair);
    void resolve_command(Pair pair);
    Basic2Statement simple_statement(Pair pair);
    Basic2Statement one_line_if(Pair pair);
    Basic2Statement statement_after_then(Pair pair);
    Basic2Expr condition(Atoms atoms);
    std::optional<Basic2Expr> loop_test(Pair pair);
    Frame& open(Frame::Kind kind, std::string name, Basic2Statement statement);
    void open_function(Pair pair);
    void open_namespace(Frame::Kind kind, std::string_view written);
    void close_block();
    void close_by_end(Pair pair);
    void close_by_loop(Pair pair);
    bool close_by_wend(Pair pair);
    bool is_closing_next(const WrittenChain& chain) const;
    void close_by_next(const WrittenStage& stage);
    /// The next one of an IF or a SELECT CASE, the first included; without a condition, the ELSE.
    void begin_branch(Frame::Kind kind, std::optional<Basic2Expr> condition);
    void refuse_keyword(const Basic2Expr& target) const;
    bool is_declared(std::string_view word) const;
    const std::string& path() const;

    // cases.cpp
    bool open_select(const WrittenChain& chain);
    bool begin_case(const WrittenChain& chain);
    Basic2Expr case_test(Atoms atoms);
    bool open_enum(const WrittenChain& chain);
    void add_members(Pair pair);
    void add_member(Pair name, Atoms value);

    // stages.cpp
    static WrittenChain split_chain(Pair chain);
    Chain resolve_value(Pair chain);
    Basic2Stage value_stage(const WrittenStage& stage);
    /// A line that begins with a block's keyword gives that block, still empty.
    Basic2Statement command_statement(WrittenChain chain);
    void add_later_stages(Chain& chain, WrittenChain& written);
    Basic2Stage resolve_stage(WrittenStage& stage, bool first, std::vector<std::string>& bound_names);
    std::optional<Basic2Stage> async_stage(const WrittenStage& stage);
    Basic2Stage keyword_stage(WrittenStage& stage, const KeywordBinding& binding,
                              std::vector<std::string>& bound_names);
    std::vector<Basic2Stage> stage_for_future(const WrittenStage& stage, const std::string& keyword);
    Basic2Stage call_stage(WrittenStage& stage, const FunctionDeclaration& function);
    Basic2Stage plain_stage(const WrittenStage& stage, bool first);
    void drop_words(WrittenStage& stage, std::size_t count, const std::string& shown) const;
    std::vector<std::string> take_bound_names(WrittenStage& stage, const std::string& shown) const;
    Arguments arguments_of(const WrittenStage& stage);
    std::vector<Modifier> function_modifiers(const WrittenStage& stage, const FunctionDeclaration& function);
    std::vector<Modifier> resolve_modifiers(const WrittenStage& stage, const AllowList& allow,
                                            const std::string& shown);
    const KeywordBinding* visible_keyword(std::string_view words) const;
    void refuse_hidden_keyword(const std::vector<std::string>& phrases) const;

    const ParsedSource& source;
    const Basic2Declarations& table;
    const std::string outer_path;
    ExpressionBuilder builder;
    std::vector<Frame> frames;  // the innermost last; never keep a reference while an expression is built
    std::uint32_t line = 0;
};

}  // namespace vorex::basic2
