#include <charconv>
#include <cmath>

#include "vorexrecord/json.h"
#include "vorexrecord/json_text.h"

namespace vorex::record {

using Object = std::map<std::string, Json>;
CASES(Json, CASE(std::monostate), CASE(bool), CASE(std::int64_t), CASE(std::uint64_t), CASE(double), CASE(std::string),
      CASE(std::vector<Json>), CASE(Object))
    .bare();

void write_quoted(std::string& out, std::string_view text) {
    out += '"';
    for (std::size_t from = 0, at = 0;; from = ++at) {
        while (at < text.size() && static_cast<unsigned char>(text[at]) >= ' ' && text[at] != '"' && text[at] != '\\')
            ++at;
        out.append(text, from, at - from);
        if (at == text.size()) break;
        constexpr std::string_view plain = "\"\\\b\f\n\r\t", escapes = "\"\\bfnrt";
        if (const auto known = plain.find(text[at]); known != plain.npos)
            out += {'\\', escapes[known]};
        else
            out += {'\\', 'u', '0', '0', "01"[text[at] >> 4], "0123456789abcdef"[text[at] & 15]};
    }
    out += '"';
}

void write_number(std::string& out, double value, bool single) {
    char text[32];
    const auto form = std::chars_format::scientific;  // d.ddde±xx
    const auto end =
        (single ? std::to_chars(text, text + 32, float(value), form) : std::to_chars(text, text + 32, value, form)).ptr;
    const char* e = std::find(text, end, 'e');
    int exponent = 0;
    std::from_chars(e + 1 + (e[1] == '+'), end, exponent);
    std::string digits;
    for (const char* at = text; at != e; ++at)
        if (*at == '-')
            out += '-';
        else if (*at != '.')
            digits += *at;
    if (exponent < -5 || exponent > 15) {
        if (digits.size() > 1) digits.insert(1, ".");
        out += digits + 'e' + std::to_string(exponent);
        return;
    }
    if (exponent < 0) digits.insert(0, -exponent, '0'), exponent = 0;
    if (digits.size() < std::size_t(exponent) + 2) digits.resize(exponent + 2, '0');
    out += digits.insert(exponent + 1, ".");
}

namespace {

void write_base64(std::string& out, Elements bytes) {
    constexpr char letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    out.reserve(out.size() + (bytes.count + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.count; i += 3) {
        unsigned word = 0;
        for (std::size_t j = i; j < i + 3; ++j) word = word << 8 | (j < bytes.count ? unsigned(bytes.first[j]) : 0);
        for (std::size_t j = 0; j < 4; ++j) out += i + j > bytes.count ? '=' : letters[word >> (18 - 6 * j) & 63];
    }
}

class JsonWriter {
public:
    JsonWriter(std::string& out, Layout layout, bool saving)
        : out(out), indented(layout == Layout::indented), saving(saving) {}

    const char* unsavable = nullptr;  // why what was written can't be read back

    void value(const Type& type, const void* from) {
        if (unsavable && saving) return;
        switch (type.kind) {
            case Kind::null: out += "null"; break;
            case Kind::boolean: out += *static_cast<const bool*>(from) ? "true" : "false"; break;
            case Kind::integer: {
                char digits[20];
                const auto number = load(type, from);
                const auto end = type.is_signed ? std::to_chars(digits, digits + 20, number).ptr
                                                : std::to_chars(digits, digits + 20, std::uint64_t(number)).ptr;
                out.append(digits, end);
                break;
            }
            case Kind::real: number(load_real(type, from), type.size == 4); break;
            case Kind::written: out += *static_cast<const Written*>(from)->json; break;
            case Kind::text: write_quoted(out, *static_cast<const std::string*>(from)); break;
            case Kind::bytes: out += '"', write_base64(out, type.elements(from)), out += '"'; break;
            case Kind::choice: write_quoted(out, type.cases->cases[load(type, from)].name); break;
            case Kind::record: record(*type.record, from); break;
            case Kind::variant: variant(type, from); break;
            case Kind::list:
            case Kind::array: {
                const auto [first, count] = type.elements(from);
                open('[');
                for (std::size_t i = 0; i < count; ++i) next(), value(*type.element, first + i * type.element->size);
                close(']');
                break;
            }
            case Kind::optional:
            case Kind::box:
                if (const auto [first, count] = type.elements(from); count)
                    value(*type.element, first);
                else
                    out += "null";
                break;
            case Kind::map:
                open('{');
                entries(type, from);
                close('}');
        }
    }

private:
    void open(char bracket) {
        out += bracket, empty = true;
        if (++level > deepest_json) unsavable = "it is nested too deeply";
    }
    void close(char bracket) {
        --level;
        if (indented && !empty) out += '\n', out.append(2 * level, ' ');
        out += bracket, empty = false;
    }
    void next() {
        if (!empty) out += ',';
        if (indented) out += '\n', out.append(2 * level, ' ');
        empty = false;
    }
    void key(std::string_view name) { next(), write_quoted(out, name), out += indented ? ": " : ":"; }
    void entries(const Type& type, const void* from) {
        type.each(from, [&](const std::string& name, const void* entry) { key(name), value(*type.element, entry); });
    }
    void number(double given, bool single) {
        if (std::isfinite(given)) return write_number(out, given, single);
        out += "null", unsavable = "it holds a number that is infinite or undefined";
    }

    void record(const Record& record, const void* from) {
        if (record.form == Form::content) return value(*record.fields[0].type, record.fields[0].in(from));
        open(record.form == Form::array ? '[' : '{');
        fields(record, from);
        close(record.form == Form::array ? ']' : '}');
    }

    void fields(const Record& record, const void* from) {
        for (const auto& field : record.fields) {
            const void* member = field.in(from);
            if (field.rules & read_only || (field.rules & omit && is_blank(*field.type, member))) continue;
            if (field.rules & others) {
                entries(*field.type, member);
                continue;
            }
            record.form == Form::array ? next() : key(field.key);
            value(*field.type, member);
        }
    }

    void variant(const Type& type, const void* from) {
        const auto& set = *type.cases;
        const auto [content, place] = type.elements(from);
        const auto name = set.cases[place].name;
        const Type* inner = set.cases[place].type;
        if (set.form == Form::bare) return value(*inner, content);
        if (set.form == Form::wrapped && inner->record == &no_fields) return write_quoted(out, name);
        open('{');
        if (set.form == Form::tagged) {
            key(set.tag), write_quoted(out, name);
            if (set.content.empty())
                fields(*inner->record, content);
            else
                key(set.content), value(*inner, content);
        } else {
            key(name), value(*inner, content);
        }
        close('}');
    }

    std::string& out;
    const bool indented, saving;
    int level = 0;
    bool empty = true;
};

}  // namespace

void write_json(std::string& out, const Type& type, const void* from, Layout layout) {
    JsonWriter(out, layout, false).value(type, from);
}

std::optional<std::string> save_json(std::string& out, const Type& type, const void* from) {
    JsonWriter writer(out, Layout::indented, true);
    writer.value(type, from);
    if (writer.unsavable) return writer.unsavable;
    return {};
}

}  // namespace vorex::record
