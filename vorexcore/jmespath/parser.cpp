/*
 * Turns the text of a JMESPath query into a tree of nodes, in two passes. tokens_of splits the
 * text and closes the list with an end token. Parser then reads the tokens by precedence:
 * expression takes an operand from first and lets rest wrap it for as long as the next sign binds
 * more strongly than the caller's limit. They share one position in the tokens, and a sign that
 * can't be used is given back, so that the message points at it. The first failure ends the
 * compilation.
 */
#include <algorithm>
#include <charconv>

#include "vorexcore/jmespath/node.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

using Node = JmesPath::Node;
using record::Json;

struct Token {
    enum Kind : std::uint8_t { end, sign, name, quoted_name, number, value };
    Kind kind = end;
    std::string text = {};  // of a sign or a name
    Json value_of = {};     // of a number or a literal
    std::size_t at = 0;
};

Failure fault(std::string_view what, std::size_t at) {
    return {std::string(what) + " at character " + std::to_string(at + 1)};
}

// Setting bit 32 makes ASCII capitals small, so 'A' (65) is tested as 'a' (97). Other letters
// don't count, so a name that has them must be quoted.
bool is_letter(char c) { return ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

Result<std::vector<Token>> tokens_of(std::string_view text) {
    std::vector<Token> tokens;
    std::size_t at = 0;
    const auto take_while = [&](auto belongs) {
        const std::size_t from = at;
        while (at < text.size() && belongs(text[at])) ++at;
        return text.substr(from, at - from);
    };
    while (at < text.size()) {
        const char c = text[at];
        const std::size_t from = at;
        if (c == ' ' || c == '\t' || c == '\n' || c == '\r') {
            ++at;
        } else if (is_letter(c)) {
            const auto name = take_while([](char c) { return is_letter(c) || is_digit(c); });
            tokens.push_back({Token::name, std::string(name), {}, from});
        } else if (is_digit(c) || c == '-') {
            // The first character is passed untested, since a minus may stand only there. A minus
            // without digits fails in from_chars, and so does a number too large for 64 bits.
            ++at;
            take_while(is_digit);
            std::int64_t number = 0;
            const auto [end, error] = std::from_chars(&text[from], text.data() + at, number);
            if (error != std::errc() || end != text.data() + at) return fault("a broken number stands", from);
            tokens.push_back({Token::number, {}, Json{number}, from});
        } else if (c == '"' || c == '`' || c == '\'') {
            std::string content;
            for (++at; at < text.size() && text[at] != c; ++at) {
                // A backslash takes the next character along, so an escaped closing sign doesn't
                // end the text. Within double quotes the backslash stays for read_json; in the
                // other two kinds it is dropped, but only before the closing sign.
                const bool escaped = text[at] == '\\' && at + 1 < text.size();
                // Only the closing sign is escaped here; the rest is for JSON to read.
                if (escaped && (text[at + 1] != c || c == '"')) content += text[at];
                if (escaped) ++at;
                content += text[at];
            }
            if (at++ >= text.size())
                return fault(std::string("a closing ") + c + " is missing, which was opened", from);
            // Text in single quotes stays this plain string. The other two kinds are read as JSON,
            // which replaces it.
            Token token{c == '"' ? Token::quoted_name : Token::value, {}, Json{content}, from};
            if (c == '`')
                if (const auto error = record::read_json(trim(content), token.value_of)) return fault(*error, from);
            if (c == '"') {
                if (const auto error = record::read_json('"' + content + '"', token.value_of))
                    return fault(*error, from);
                token.text = *token.value_of.value.get_if<std::string>();
            }
            tokens.push_back(std::move(token));
        } else {
            // The first match wins, so a longer sign must stand before its own beginning: with |
            // ahead of ||, a || b would be read as two pipes.
            constexpr std::string_view signs[] = {"||", "&&", "==", "!=", "<=", ">=", "[?", "[]", ".", "*", "|", "&",
                                                  "<",  ">",  "!",  "[",  "]",  "{",  "}",  "(",  ")", ",", ":", "@"};
            const auto sign =
                std::ranges::find_if(signs, [&](std::string_view sign) { return text.substr(at).starts_with(sign); });
            if (sign == std::end(signs)) return fault("an unknown character stands", from);
            at += sign->size();
            tokens.push_back({Token::sign, std::string(*sign), {}, from});
        }
    }
    // Parser looks at the next token without checking bounds, and relies on this one being last.
    tokens.push_back({Token::end, {}, {}, text.size()});
    return tokens;
}

/// How strongly a sign holds on to what stands before it.
int strength(const Token& token) {
    constexpr std::pair<std::string_view, int> strengths[] = {{"|", 1},  {"||", 2},  {"&&", 3}, {"==", 5}, {"!=", 5},
                                                              {"<", 5},  {"<=", 5},  {">", 5},  {">=", 5}, {"[]", 9},
                                                              {"*", 20}, {"[?", 21}, {".", 40}, {"[", 55}, {"(", 60}};
    // No limit is below 0, so names, commas, closing brackets and the end all stop the loop in
    // expression.
    if (token.kind != Token::sign) return 0;
    const auto* found = std::ranges::find(strengths, token.text, &std::pair<std::string_view, int>::first);
    return found == std::end(strengths) ? 0 : found->second;
}
constexpr int projection_ends = 10;  // what is weaker isn't evaluated for each element

class Parser {
public:
    explicit Parser(std::vector<Token> tokens) : tokens(std::move(tokens)) {}

    // Whatever is left after a full expression is a fault: a b fails at character 3.
    Result<Node> whole() {
        Node node = TRY(expression(0));
        if (next().kind != Token::end) return unexpected();
        return node;
    }

private:
    const Token& next() const { return tokens[at]; }
    bool is(std::string_view sign) const { return next().kind == Token::sign && next().text == sign; }
    bool take(std::string_view sign) { return is(sign) && ++at; }
    Failure unexpected() const {
        return next().kind == Token::end ? Failure{"the query ends too early"}
                                         : fault("something unexpected stands", next().at);
    }
    Result<> expect(std::string_view sign) {
        if (!take(sign)) return unexpected();
        return {};
    }

    // A sign must be stronger than binding to be taken in, so equal signs group from the left. In
    // a.b.c the right side of the first dot is read with 40 and stops at the second dot, and the
    // loop then wraps a.b as a whole.
    Result<Node> expression(int binding) {
        TRY(step());
        Node left = TRY(first());
        while (binding < strength(next())) {
            TRY(step());
            left = TRY(rest(std::move(left)));
        }
        return left;
    }

    /// Each may make the tree higher, which is walked by recursion.
    Result<> step() {
        constexpr int most_steps = 300;
        // The count covers the whole query and never goes down. a.b.c takes 5 steps: three
        // expressions and two dots.
        if (++steps > most_steps) return Failure{"the query is too long"};
        return {};
    }

    /// What can begin an expression.
    Result<Node> first() {
        const Token token = next();
        if (token.kind == Token::end) return unexpected();
        ++at;
        switch (token.kind) {
            case Token::value: return Node{.kind = Node::literal, .value = token.value_of};
            case Token::quoted_name:
                if (is("(")) return fault("a function's name can't stand in quotes", token.at);
                return Node{.kind = Node::field, .name = token.text};
            case Token::name:
                if (take("(")) return call(token.text);
                return Node{.kind = Node::field, .name = token.text};
            case Token::sign: break;
            default: --at; return unexpected();
        }
        if (token.text == "@") return Node();
        if (token.text == "*") return project(Node::object_projection, Node());
        if (token.text == "[?") return filter(Node());
        if (token.text == "[]") return flatten(Node());
        if (token.text == "{") return members();
        // 45 lies between the comparisons (5) and the bracket (55): !a[0] negates a[0], while !a
        // == b compares the negated a.
        if (token.text == "!") return Node{.kind = Node::negation, .parts = {TRY(expression(45))}};
        if (token.text == "&") return Node{.kind = Node::reference, .parts = {TRY(expression(0))}};
        if (token.text == "(") {
            Node inner = TRY(expression(0));
            TRY(expect(")"));
            return inner;
        }
        if (token.text == "[") {
            if (next().kind == Token::number || is(":")) return index(Node());
            // Two tokens are checked, because [* can also begin a list whose first element is an
            // object projection, as in [*, a].
            if (is("*") && tokens[at + 1].kind == Token::sign && tokens[at + 1].text == "]") {
                at += 2;
                return project(Node::projection, Node());
            }
            return elements();
        }
        --at;
        return unexpected();
    }

    /// What can follow an expression.
    Result<Node> rest(Node left) {
        const Token token = next();
        ++at;
        const std::string& sign = token.text;
        if (sign == ".") {
            if (take("*")) return project(Node::object_projection, std::move(left));
            return chain(std::move(left), TRY(after_dot(40)));
        }
        // The node is the same as for a dot, but a pipe is weaker than projection_ends. So a[*] |
        // [0] takes the first element of the whole result, while a[*][0] takes the first of each
        // element.
        if (sign == "|") return chain(std::move(left), TRY(expression(1)));
        if (sign == "||") return joined(Node::any, std::move(left), expression(2));
        if (sign == "&&") return joined(Node::all, std::move(left), expression(3));
        if (sign == "[?") return filter(std::move(left));
        if (sign == "[]") return flatten(std::move(left));
        // After an expression a bracket holds an index, a slice or a star. A list needs a dot
        // before it, as in a.[b, c].
        if (sign == "[") {
            if (next().kind == Token::number || is(":")) return index(std::move(left));
            TRY(expect("*"));
            TRY(expect("]"));
            return project(Node::projection, std::move(left));
        }
        // Only the six comparisons have strength 5. A star or an opening parenthesis can get here
        // too, and is refused below.
        if (strength(token) == 5) return joined(Node::comparison, std::move(left), expression(5), sign);
        --at;
        return unexpected();
    }

    // Takes the right side as a Result, so that callers can hand over a parse directly and its
    // failure comes back unchanged.
    static Result<Node> joined(Node::Kind kind, Node left, Result<Node> right, std::string name = {}) {
        if (!right) return right;
        return Node{.kind = kind, .name = std::move(name), .parts = {std::move(left), *std::move(right)}};
    }
    static Node chain(Node left, Node right) {
        return Node{.kind = Node::chain, .parts = {std::move(left), std::move(right)}};
    }

    Result<Node> after_dot(int binding) {
        if (next().kind == Token::name || next().kind == Token::quoted_name || is("*")) return expression(binding);
        if (take("[")) return elements();
        if (take("{")) return members();
        return unexpected();
    }

    Result<Node> project(Node::Kind kind, Node left, int binding = 20) {
        return joined(kind, std::move(left), for_each(binding));
    }
    // The flattened list is what the projection runs over: a[].b flattens a, then takes b of each
    // element. A second [] is too weak to join the projection, so it flattens the result of the
    // first.
    Result<Node> flatten(Node left) {
        return project(Node::projection, Node{.kind = Node::flatten, .parts = {std::move(left)}}, 9);
    }

    /// What a projection evaluates for each element.
    Result<Node> for_each(int binding) {
        // Nothing that follows belongs to the projection, so each element is its own result.
        if (strength(next()) < projection_ends) return Node();
        if (is("[") || is("[?")) return expression(binding);
        if (take(".")) return after_dot(binding);
        return unexpected();
    }

    // The condition is read before what is evaluated for each element, but is stored third. With
    // 21 as the limit, the second filter in a[?x].b[?y] isn't taken into the projection and works
    // on the result of the first.
    Result<Node> filter(Node left) {
        Node condition = TRY(expression(0));
        TRY(expect("]"));
        Node each = TRY(for_each(21));
        return Node{.kind = Node::filter, .parts = {std::move(left), std::move(each), std::move(condition)}};
    }

    /// [1] or [1:5:2], after the bracket.
    Result<Node> index(Node left) {
        // part counts the colons passed. [1:5:2] fills all three places, and [::2] leaves start
        // and stop empty. A second number in one place, as in [1 2], or a third colon is refused.
        std::optional<std::int64_t> parts[3];
        std::size_t part = 0;
        while (!take("]")) {
            if (next().kind == Token::number && !parts[part]) {
                parts[part] = *tokens[at++].value_of.value.get_if<std::int64_t>();
            } else if (part < 2 && take(":")) {
                ++part;
            } else {
                return unexpected();
            }
        }
        // Callers come here only with a number or a colon ahead, so without a colon parts[0] is
        // set.
        if (part == 0) return chain(std::move(left), Node{.kind = Node::index, .start = parts[0]});
        // A missing step is an empty optional, which doesn't equal 0, so only a written 0 fails.
        if (parts[2] == 0) return Failure{"the step of a slice can't be 0"};
        Node slice{.kind = Node::slice, .start = parts[0], .stop = parts[1], .step = parts[2]};
        return project(Node::projection, chain(std::move(left), std::move(slice)));
    }

    // The opening bracket is already taken. At least one element is needed, while call accepts
    // empty parentheses.
    Result<Node> elements() {
        Node node{.kind = Node::list};
        do node.parts.push_back(TRY(expression(0)));
        while (take(","));
        TRY(expect("]"));
        return node;
    }

    Result<Node> members() {
        Node node{.kind = Node::object};
        do {
            if (next().kind != Token::name && next().kind != Token::quoted_name) return unexpected();
            std::string name = tokens[at++].text;
            TRY(expect(":"));
            Node value = TRY(expression(0));
            node.parts.push_back({.kind = Node::field, .name = std::move(name), .parts = {std::move(value)}});
        } while (take(","));
        TRY(expect("}"));
        return node;
    }

    Result<Node> call(std::string name) {
        Node node{.kind = Node::call, .name = std::move(name)};
        if (take(")")) return node;
        do node.parts.push_back(TRY(expression(0)));
        while (take(","));
        TRY(expect(")"));
        return node;
    }

    const std::vector<Token> tokens;
    std::size_t at = 0;
    int steps = 0;
};

}  // namespace

// The tree owns its strings, so the query's text may go once this returns. Copies of the result
// share one tree, which is const.
Result<JmesPath> JmesPath::compile(std::string_view query) {
    return JmesPath(std::make_shared<const Node>(TRY(Parser(TRY(tokens_of(query))).whole())));
}

}  // namespace vorex
