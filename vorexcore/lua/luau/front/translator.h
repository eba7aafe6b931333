// Reads Luau from front to back and writes Lua as it goes. What Lua needs in front of something that was read already
// is put there afterwards, which is why the output is kept in pieces.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/lua/luau/front/tokens.h"
#include "vorexcore/lua/luau/translate.h"

namespace vorex::lua {

/// Everything throws a Slip.
class Translator {
public:
    Translator(std::string_view source, Lines lines) : tokens(read_tokens(source)), lines(lines) {}
    std::string file();

private:
    // ---- translator.cpp: tokens in ----

    const Token& peek(std::size_t ahead = 0) const;
    const Token& next();
    /// A keyword, a mark or a name.
    bool is(std::string_view word, std::size_t ahead = 0) const { return peek(ahead).written == word; }
    bool is(Token::Kind kind, std::size_t ahead = 0) const { return peek(ahead).kind == kind; }
    bool skip(std::string_view word);
    const Token& expect(std::string_view word);
    /// The same for what ends a bracket or a block.
    const Token& expect(std::string_view word, const Token& opening);
    const Token& expect_name(std::string_view what);
    [[noreturn]] void refuse(std::string message) const;
    [[noreturn]] void refuse_next(std::string_view wanted) const;

    /// Held by whatever may hold its own kind.
    class Deeper {
    public:
        explicit Deeper(Translator& translator);
        ~Deeper() { --depth; }

    private:
        std::size_t& depth;
    };

    // ---- translator.cpp: pieces out ----

    struct Piece {
        std::string text;
        std::uint32_t line = 0;  // 0: that of the piece before
        std::uint32_t wrappings = 0;
    };
    using Place = std::size_t;  // among the pieces

    Place write(std::string text, std::uint32_t line = 0);
    Place write(const Token& token);
    /// Takes the next token over, if it is that one.
    bool pass(std::string_view word);
    void put_before(Place place, std::string_view text);
    void drop_from(Place place);
    std::string joined(Place from, Place to) const;

    // ---- translator.cpp: names ----

    struct Local {
        std::string_view name;
        bool is_constant = false;
        std::uint32_t skipped_from = 0;  // while its loop's `until` is read: the line of a `continue` before it
    };
    void declare(std::string_view name, bool is_constant = false);
    /// The statement works without it, too.
    bool has_room_for_mark() const;
    const Local* find_local(std::string_view name) const;
    static std::string local_in_lua(std::string_view name);
    std::string variable_in_lua(std::string_view name) const;
    static std::string field_in_lua(std::string_view name);
    void check_assignable(const Token& variable) const;

    // ---- expressions.cpp ----

    /// A name or a bracket, with the fields, indices and calls behind it.
    struct Path {
        enum Kind : std::uint8_t { variable, field, index, call, bracket } kind;
        Place begin, last_step;
        const Token* first;
        std::string_view object_name = {};  // the last name before the last step
    };
    /// Answers whether the value can be neither false nor nil.
    bool expression(int above = 0);
    void expressions();
    bool operand();
    void concatenation(Place begin);
    /// The pieces of an `if` that gives a value.
    struct Choice {
        struct Branch {
            Place before, opening, closing;  // its `if`, `elseif` or `else`, and the brackets of its value
        };
        Place begin = 0, end = 0;
        std::vector<Branch> branches;
    };
    void choice();
    /// If all pieces from there on are one choice, makes an `if` statement of it, with `use` before each value.
    bool choice_as_statement(Place begin, const std::string& use);
    void backtick_text();
    void table();
    Path path();
    void method_call(Place object);
    void arguments();
    /// From the generics to `end`. With `writes_self` the parameter that a `:` implies is written out.
    void function_body(const Token& keyword, bool has_self = false, bool writes_self = false);

    // ---- statements.cpp ----

    struct Loop {
        std::uint32_t first_continue = 0;  // its line
    };
    struct Function {
        std::size_t first_local = 0;
        bool takes_more = true;
        Loop* loop = nullptr;  // the innermost
        std::uint32_t marked_line = 0;
    };

    void mark(std::uint32_t line);
    bool at_end_of_block() const;
    void block();
    /// Leaves the locals in scope, for an `until`.
    void loop_body();
    /// False if it must be the last of its block.
    bool statement();
    bool is_soft_keyword(std::string_view word) const;
    void if_statement();
    void for_statement();
    void do_loop_body();
    void repeat_statement();
    void function_statement();
    void local_statement();
    void jump_statement();
    void assignment_or_call();
    void compound_assignment(const Path& target);
    bool is_sum_of(std::size_t place, std::size_t sum) const;
    void mark_adding(Place begin);
    std::string unused_name(std::string_view wish, std::size_t first_token, std::string_view other) const;
    /// Names with their types, written but not yet declared.
    std::vector<std::string_view> bindings();

    // ---- types.cpp: what is read and left out ----

    void skip_annotation();
    void skip_type();
    void skip_simple_type();
    void skip_table_type();
    void skip_function_type();
    void skip_type_arguments();
    void skip_generics();
    bool skip_instantiation();
    void skip_type_statement();
    /// Answers whether there were any.
    bool skip_attributes();

    const std::vector<Token> tokens;
    const Lines lines;
    std::size_t at = 0, depth = 0;
    std::vector<Piece> pieces;
    std::vector<Local> locals;
    Function function;
    Choice last_choice;
};

}  // namespace vorex::lua
