// Reading and writing records as JSON.
#pragma once
#include "vorexrecord/record.h"

namespace vorex::record {

/// Reads one document. On failure returns the reason with its position; `to` may then be partly filled.
std::optional<std::string> read_json(std::string_view text, const Type& type, void* to);
template <class T>
std::optional<std::string> read_json(std::string_view text, T& to) {
    return read_json(text, type_of<T>, &to);
}

enum class Layout { compact, indented };

/// Appends a value. Returns false if a number wasn't finite and became null: such a file must not be saved.
bool write_json(std::string& out, const Type& type, const void* from, Layout layout = Layout::compact);
template <class T>
std::string to_json(const T& from, Layout layout = Layout::compact) {
    std::string out;
    write_json(out, type_of<T>, &from, layout);
    return out;
}

void write_quoted(std::string& out, std::string_view text);
void write_number(std::string& out, double value, bool single);

/// Any JSON value, as it came.
struct Json {
    UNION(Json)
    OneOf<Json, std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, std::vector<Json>,
          std::map<std::string, Json>>
        value;
};

/// The reader itself, for the hooks of fields. Every function returns false once something was refused.
class JsonReader {
public:
    explicit JsonReader(std::string_view text) : text(text) {}

    bool value(const Type& type, void* to, ReadHook hook = nullptr);
    template <class T>
    bool value(T& to) {
        return value(type_of<T>, &to);
    }

    /// Takes the next value whole and tries to read it in one way, then in the other.
    bool either(std::string_view name, const std::function<bool()>& first, const std::function<bool()>& second);

    /// Refuses the document at the place reached, or at another one.
    bool fail(std::string reason) { return fail(std::move(reason), at); }
    bool fail(std::string reason, std::size_t place);
    bool finish();
    std::string error() const;

    /// The next word, number or text; of an array or object only the kind, it isn't entered.
    struct Token {
        Kind kind;
        std::string text = {};
    };
    bool token(Token& to);
    bool mismatch(const Token& found, std::string_view expected);
    bool named(std::string_view name, std::span<const Case> cases, std::size_t& place);

private:
    char peek();  // the next character that isn't white space; 0 at the end
    bool fail_next(std::string_view reason,
                   std::string_view at_end = "EOF while parsing a value");  // the next character can't stand there
    bool enter();
    bool next(char close, bool& first);  // steps to the next member or element, or past the closing bracket
    bool colon();
    bool word(std::string_view word);
    bool string(std::string& to);
    bool skip();

    bool number(const Type& type, const Token& token, void* to);
    bool record(const Record& record, void* to, std::string_view tag = {});
    bool members(const Record& record, void* to, std::string_view tag);
    template <class Read>
    bool elements(std::size_t count, std::string_view expected, Read read, std::span<const Field> fields = {},
                  bool tagged = false);
    bool tag(const Union& set, std::size_t& place);
    bool tagged(const Type& type, void* to);
    bool wrapped(const Type& type, void* to);
    bool bare(const Type& type, void* to);

    std::string_view text;
    std::size_t at = 0;
    int depth = 0;
    std::size_t whole = 0;  // the end of a value that was taken whole: what is wrong inside is reported there
    std::string reason;
    std::size_t place = 0;
};

}  // namespace vorex::record
