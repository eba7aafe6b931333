// Steps through JSON text; the records' reader stands on it.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexrecord/table.h"

namespace vorex::record {

/// Objects and arrays that may stand inside one another, in what is read and in what is saved.
constexpr int deepest_json = 127;

/// Keeps the first refusal with its position. Every function returns false once something was refused.
class JsonText {
public:
    explicit JsonText(std::string_view text) : text(text) {}

    /// The next word, number or text; of an array or object only the kind, it isn't entered.
    struct Token {
        Kind kind;
        std::string text = {};
    };
    bool token(Token& to);

    /// Refuses the document at the place reached, or at another one.
    bool fail(std::string why) { return fail(std::move(why), at); }
    bool fail(std::string why, std::size_t where);
    /// Only white space may follow.
    bool finish();
    std::string error() const;

protected:
    char peek();                          // the next character that isn't white space; 0 at the end
    bool fail_next(std::string_view why,  // the next character can't stand there
                   std::string_view at_end = "EOF while parsing a value");
    bool enter();                        // past the opening bracket
    bool next(char close, bool& first);  // steps to the next member or element, or past the closing bracket
    bool colon();
    bool string(std::string* to);  // without a place to put it, the text is only checked
    bool word(std::string_view word);
    bool skip();  // a whole value

    const std::string_view text;
    std::size_t at = 0;
    int depth = 0;
    std::size_t whole = 0;  // the end of a value that was taken whole: what is wrong inside is reported there
    std::string reason;
    std::size_t place = 0;

private:
    bool number(Token& to);
    bool escape(std::string* to);
    bool four_digits(unsigned& code);
};

}  // namespace vorex::record
