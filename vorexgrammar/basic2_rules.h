// The rules of the Vorex BASIC 2 grammar by name.
#pragma once
#include <cstdint>

namespace vorex::basic2::rule {

/// In the order of basic2.peg, so that each enumerator is its rule's number; a test compares them. `float` is a word of
/// C++, hence its underline.
enum Rule : std::int16_t {
    // clang-format off
    EOI, WHITESPACE, program, line, comment, doc_comment, doc_text, nl, statement, simple, import, namespace_open,
    type_open, end, end_word, field, function_open, function_name, params, param, variadic, type_name, type_word,
    bind, blockbind, scopebind, closer, handlerbind, gives, textbind, text_kind, allow, allow_item, if_line,
    if_open, else_if, else_open, while_open, do_open, loop_close, until, case_else, return_stmt, local, atomic,
    const_stmt, break_stmt, continue_stmt, assignment, target, command, chain, stage, expr_list, modifiers,
    modifier, short_name, path, expr, atom, dot_word, key_word, closure, closure_body, body_line, function_block,
    paren, array, map, items, item, op, word_op, constant, chain_value, ident, ident_start, ident_char, number, hex,
    binary, float_, exponent, integer, text, text_body, string, string_body, escape, reserved, kw_import,
    kw_namespace, kw_type, kw_function, kw_end, kw_return, kw_local, kw_atomic, kw_const, kw_if, kw_then, kw_else,
    kw_while, kw_do, kw_loop, kw_break, kw_continue, kw_bind, kw_async, kw_blockbind, kw_scopebind, kw_handlerbind,
    kw_textbind, kw_gives, kw_allow, kw_as, kw_self
    // clang-format on
};

}  // namespace vorex::basic2::rule
