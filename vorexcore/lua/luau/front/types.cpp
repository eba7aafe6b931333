// Types and attributes are read for their form only. A list of types passes wherever one type may stand.
#include "vorexcore/lua/luau/front/translator.h"

namespace vorex::lua {

void Translator::skip_annotation() {
    if (skip(":")) skip_type();
}

void Translator::skip_type() {
    const Deeper deeper(*this);
    if (!skip("|") && !skip("&")) skip("...");
    do {
        skip_simple_type();
        while (skip("?")) {}
    } while (skip("|") || skip("&"));
}

void Translator::skip_simple_type() {
    if (is("{")) return skip_table_type();
    if (is("(") || is("<")) return skip_function_type();
    if (is("nil") || is("true") || is("false") || is(Token::text)) {
        next();
    } else if (is("typeof") && is("(", 1)) {
        next();
        const Token& opening = next();
        const Place begin = pieces.size();
        expression();
        drop_from(begin);
        expect(")", opening);
    } else {
        expect_name("a type");
        if (skip(".")) expect_name("a type");
        if (is("<"))
            skip_type_arguments();
        else
            skip("...");
    }
}

void Translator::skip_table_type() {
    const Token& opening = next();
    while (!is("}")) {
        if ((is("read") || is("write")) && (is(Token::name, 1) || is("[", 1))) next();
        if (const Token& bracket = peek(); skip("[")) {
            skip_type();
            expect("]", bracket);
            expect(":");
        } else if (is(Token::name) && is(":", 1)) {
            at += 2;
        }
        skip_type();
        if (!skip(",") && !skip(";")) break;
    }
    expect("}", opening);
}

/// Or types in brackets, which only the arrow tells from it.
void Translator::skip_function_type() {
    skip_generics();
    const Token& opening = expect("(");
    for (bool more = !is(")"); more; more = skip(",")) {
        if (is(Token::name) && is(":", 1)) at += 2;
        skip_type();
    }
    expect(")", opening);
    if (skip("->")) skip_type();
}

void Translator::skip_type_arguments() {
    const Token& opening = next();
    for (bool more = !is(">"); more; more = skip(",")) skip_type();
    expect(">", opening);
}

void Translator::skip_generics() {
    if (!is("<")) return;
    const Token& opening = next();
    do {
        expect_name("the name of a type");
        skip("...");
        if (skip("=")) skip_type();
    } while (skip(","));
    expect(">", opening);
}

/// `f<<number>>`
bool Translator::skip_instantiation() {
    if (!is("<") || !is("<", 1)) return false;
    const Token& opening = next();
    skip_type_arguments();
    expect(">", opening);
    return true;
}

void Translator::skip_type_statement() {
    skip("export");
    next();
    const Token& keyword = peek();
    const bool is_function = skip("function");
    expect_name("the name of a type");
    if (is_function) {
        const Place begin = pieces.size();
        function_body(keyword);
        drop_from(begin);
    } else {
        skip_generics();
        expect("=");
        skip_type();
    }
}

bool Translator::skip_attributes() {
    const std::size_t first = at;
    const Place begin = pieces.size();
    while (skip("@")) {
        const Token& opening = peek();
        const bool is_list = skip("[");
        do {
            expect_name("the name of an attribute");
            if (is_list && !is(",") && !is("]")) arguments();
        } while (is_list && skip(","));
        if (is_list) expect("]", opening);
    }
    drop_from(begin);
    return at != first;
}

}  // namespace vorex::lua
