#include "vorexrecord/json_reader.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "vorexrecord/json.h"
#include "vorexrecord/utf8.h"

namespace vorex::record {
namespace {

std::string counted(std::size_t count) { return std::to_string(count) + (count == 1 ? " element" : " elements"); }

/// A record as error texts say it.
std::string expected(const Record& record) {
    const bool is_case = record.name.find("::") != record.name.npos;
    if (record.form == Form::array && !is_case) return "a tuple of size " + std::to_string(record.fields.size());
    const char* kind = !is_case ? "struct " : record.form == Form::array ? "tuple variant " : "struct variant ";
    return kind + std::string(record.name);
}

/// `A` or `B`; from three on: one of `A`, `B`, `C`
template <class List, class Name>
std::string listed(const List& list, Name name) {
    std::string out = list.size() > 2 ? "one of " : "";
    for (std::size_t i = 0; i < list.size(); ++i)
        out += (i == 0 ? "`" : list.size() == 2 ? " or `" : ", `") + std::string(name(list[i])) + "`";
    return out;
}

}  // namespace

std::optional<std::string> read_json(std::string_view text, const Type& type, void* to) {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // some editors put it in front of each file
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    JsonReader reader(text);
    if (const auto good = utf8_length(text); good < text.size())
        reader.fail("invalid UTF-8", good);
    else if (reader.value(type, to) && reader.finish())
        return {};
    return reader.error();
}

bool JsonReader::mismatch(const Token& found, std::string_view expected) {
    std::string what = found.text;
    switch (found.kind) {
        case Kind::null: what = "null"; break;
        case Kind::boolean: what = "boolean `" + what + "`"; break;
        case Kind::integer: what = "integer `" + what + "`"; break;
        case Kind::real:
            what = "floating point `";
            write_number(what, std::strtod(found.text.c_str(), nullptr), false);
            what += '`';
            break;
        case Kind::text:
            what = "string ";
            write_quoted(what, found.text);
            break;
        case Kind::list: what = "sequence"; break;
        default: what = "map";
    }
    return fail("invalid type: " + what + ", expected " + std::string(expected));
}

// Values

bool JsonReader::value(const Type& type, void* to, ReadHook hook) {
    switch (type.kind) {
        case Kind::box: return value(*type.element, type.make(to, 0), hook);
        case Kind::optional: return peek() == 'n' ? word("null") : value(*type.element, type.make(to, 0), hook);
        case Kind::map:
            if (peek() == '{') return map(type, to, hook);
            break;
        default:
            if (hook) return hook(*this, to);
    }
    switch (type.kind) {
        case Kind::record: return record(*type.record, to);
        case Kind::choice: return wrapped(type, to);
        case Kind::variant:
            return type.cases->form == Form::tagged    ? tagged(type, to)
                   : type.cases->form == Form::wrapped ? wrapped(type, to)
                                                       : bare(type, to);
        case Kind::list:
            if (peek() == '[') return list(type, to);
            break;
        case Kind::array:
            if (peek() != '[') break;
            return elements(type.elements(to).count, type.name,
                            [&](std::size_t i) { return value(*type.element, type.make(to, i)); });
        default: break;
    }
    Token found;
    if (!token(found)) return false;
    if (type.kind == Kind::real && (found.kind == Kind::integer || found.kind == Kind::real))
        return number(type, found, to);
    if (type.kind != found.kind) return mismatch(found, type.name);
    switch (type.kind) {
        case Kind::integer: return number(type, found, to);
        case Kind::boolean: *static_cast<bool*>(to) = found.text == "true"; return true;
        case Kind::text: *static_cast<std::string*>(to) = std::move(found.text); return true;
        default: return true;
    }
}

bool JsonReader::number(const Type& type, const Token& found, void* to) {
    const char *begin = found.text.data(), *end = begin + found.text.size();
    if (type.kind == Kind::real) {
        double number = 0;
        if (std::from_chars(begin, end, number).ec != std::errc{})
            number = std::strtod(begin, nullptr);  // from_chars can't tell 1e-999 from 1e999
        if (std::abs(number) >
            (type.size == 4 ? std::numeric_limits<float>::max() : std::numeric_limits<double>::max()))
            return fail("number out of range");
        if (type.size == 4)
            *static_cast<float*>(to) = static_cast<float>(number);
        else
            *static_cast<double*>(to) = number;
        return true;
    }
    const bool negative = *begin == '-';
    const std::uint64_t limit = ~std::uint64_t{0} >> (64 - 8 * type.size + type.is_signed);  // the largest number
    std::uint64_t number = 0;
    const bool fits = std::from_chars(begin + negative, end, number).ec == std::errc{} &&
                      number <= (negative ? type.is_signed ? limit + 1 : 0 : limit);
    if (!fits) return fail("invalid value: integer `" + found.text + "`, expected " + std::string(type.name));
    return store(type, to, negative ? -number : number), true;
}

bool JsonReader::map(const Type& type, void* to, ReadHook hook) {
    std::string key;
    if (!enter()) return false;
    for (bool first = true; next('}', first);)
        if (!string(&key) || !colon() || !value(*type.element, type.entry(to, key), hook)) return false;
    return reason.empty();
}

bool JsonReader::list(const Type& type, void* to) {
    if (!enter()) return false;
    for (bool first = true; next(']', first);)
        if (!value(*type.element, type.make(to, 0))) return false;
    return reason.empty();
}

// Records

bool JsonReader::record(const Record& record, void* to, std::string_view tag) {
    const auto& fields = record.fields;
    const auto read = [&](std::size_t i) { return value(*fields[i].type, fields[i].in(to), fields[i].read); };
    if (record.form == Form::content) return read(0);
    if (peek() == '{' && record.form != Form::array) {
        if (!members(record, to, tag)) return false;
    } else if (peek() == '[' && record.form != Form::only_object) {
        auto name = expected(record);
        if (!name.starts_with("a tuple")) name += " with " + counted(fields.size());
        if (!elements(fields.size(), name, read, fields, !tag.empty())) return false;
    } else {
        Token found;
        return token(found) && mismatch(found, expected(record));
    }
    if (record.finish) record.finish(to);
    return true;
}

bool JsonReader::members(const Record& record, void* to, std::string_view tag) {
    const auto& fields = record.fields;
    std::uint32_t seen = 0;  // a bit for each field
    std::string key;
    if (!enter()) return false;
    for (bool first = true; next('}', first);) {
        if (!string(&key)) return false;
        std::size_t i = 0;
        while (i < fields.size() && (fields[i].key != key || fields[i].rules & write_only)) ++i;
        if (i < fields.size()) {
            while (i && fields[i - 1].offset == fields[i].offset) --i;  // another spelling of the same member
            const auto& field = fields[i];
            if (seen & 1u << i) return fail("duplicate field `" + std::string(field.key) + "`");
            seen |= 1u << i;
            if (!colon() || !value(*field.type, field.in(to), field.read)) return false;
        } else if (!fields.empty() && fields.back().rules & others) {
            const auto& rest = fields.back();
            if (!colon() || !value(*rest.type->element, rest.type->entry(rest.in(to), key))) return false;
        } else if (record.refuses_unknown && key != tag) {
            return fail("unknown field `" + key + "`, expected " +
                        listed(fields, [](auto& field) { return field.key; }));
        } else if (!colon() || !skip()) {
            return false;
        }
    }
    if (!reason.empty()) return false;
    for (std::size_t i = 0; i < fields.size(); ++i)
        if (!(seen & 1u << i) && !(fields[i].rules & (defaulted | write_only | others)) &&
            fields[i].type->kind != Kind::optional)
            return fail("missing field `" + std::string(fields[i].key) + "`");
    return true;
}

/// An array of exactly so many elements, behind its tag if there is one. Only fields with a default may be left off.
template <class Read>
bool JsonReader::elements(std::size_t count, std::string_view expected, Read read, std::span<const Field> fields,
                          bool tagged) {
    bool first = true;
    std::size_t i = 0;
    if (!enter() || (tagged && (!next(']', first) || !skip()))) return false;
    for (; i < count && next(']', first); ++i)
        if (!read(i)) return false;
    if (!reason.empty()) return false;
    if (i < count) {
        while (i < fields.size() && fields[i].rules & defaulted) ++i;
        return i == count || fail("invalid length " + std::to_string(i) + ", expected " + std::string(expected));
    }
    if (!next(']', first)) return reason.empty();
    if (!whole) return fail_next("trailing characters");
    do ++i;
    while (skip() && next(']', first));
    return fail("invalid length " + std::to_string(i) + ", expected " + counted(count) + " in sequence");
}

// Unions

bool JsonReader::named(std::string_view name, std::span<const Case> cases, std::size_t& place) {
    for (place = 0; place < cases.size(); ++place)
        if (cases[place].name == name) return true;
    return fail("unknown variant `" + std::string(name) + "`, expected " +
                listed(cases, [](auto& one) { return one.name; }));
}

bool JsonReader::tag(const Union& set, std::size_t& place) {
    Token found;
    if (!token(found)) return false;
    if (found.kind == Kind::text) return named(found.text, set.cases, place);
    if (!set.tag_by_place || found.kind != Kind::integer || found.text[0] == '-')
        return mismatch(found, "variant identifier");
    const auto [_, error] = std::from_chars(found.text.data(), found.text.data() + found.text.size(), place);
    return (error == std::errc{} && place < set.cases.size()) ||
           fail("invalid value: integer `" + found.text + "`, expected variant index 0 <= i < " +
                std::to_string(set.cases.size()));
}

/// The tag may stand anywhere, so the value is read twice: once for its tag, once for its fields.
bool JsonReader::tagged(const Type& type, void* to) {
    const auto& set = *type.cases;
    const char open = peek();
    if (open != '{' && (open != '[' || !set.content.empty())) {
        Token found;
        return token(found) && mismatch(found, "internally tagged enum " + std::string(set.name));
    }
    const std::size_t start = at, none = set.cases.size();
    std::size_t place = none;
    const char close = open == '{' ? '}' : ']';
    std::string key;
    if (!enter()) return false;
    for (bool first = true; next(close, first);) {
        const bool is_tag = open == '[' ? place == none : string(&key) && key == set.tag;
        if (is_tag && place != none) return fail("duplicate field `" + key + "`");
        if ((open == '{' && !colon()) || !(is_tag ? tag(set, place) : skip())) return false;
    }
    if (!reason.empty()) return false;
    if (place == none) return fail("missing field `" + std::string(set.tag) + "`");

    const std::size_t end = at, outer = whole;
    if (!whole) whole = end;
    at = start;
    void* made = type.make(to, place);
    const Type& content = *set.cases[place].type;
    if (!(set.content.empty() ? record(*content.record, made, set.tag) : beside(set, content, made))) return false;
    whole = outer;
    return true;
}

/// The value of a case that stands beside its tag.
bool JsonReader::beside(const Union& set, const Type& content, void* to) {
    bool found = false;
    std::string key;
    if (!enter()) return false;
    for (bool first = true; next('}', first);) {
        if (!string(&key) || !colon()) return false;
        const bool is_content = key == set.content;
        if (is_content && found) return fail("duplicate field `" + key + "`");
        if (!(is_content ? value(content, to) : skip())) return false;
        found |= is_content;
    }
    return reason.empty() && (found || fail("missing field `" + std::string(set.content) + "`"));
}

bool JsonReader::wrapped(const Type& type, void* to) {
    const char open = peek();
    if (open != '"' && open != '{') return fail_next("expected value");
    if (open == '{' && !enter()) return false;
    if (peek() != '"') return fail_next("expected value");
    std::string name;
    std::size_t place = 0;
    if (!string(&name) || !named(name, type.cases->cases, place)) return false;
    const Type* content = type.cases->cases[place].type;
    const Record* fields = content ? content->record : &no_fields;
    void* made = type.make(to, place);
    if (open == '"') {
        if (fields == &no_fields) return true;
        const auto form = !fields || fields->form == Form::content ? "newtype"
                          : fields->form == Form::array            ? "tuple"
                                                                   : "struct";
        return fail("invalid type: unit variant, expected " + std::string(form) + " variant");
    }
    if (!colon()) return false;
    if (fields != &no_fields) {
        if (!value(*content, made)) return false;
    } else {
        Token found;
        if (!token(found) || (found.kind != Kind::null && !mismatch(found, "unit"))) return false;
    }
    if (peek() != '}') return fail_next("expected value");
    return --depth, ++at, true;
}

/// The first case of the value's kind; an integer too large for one kind of number becomes the next.
bool JsonReader::bare(const Type& type, void* to) {
    Token found;
    const std::size_t start = (peek(), at);
    if (!token(found)) return false;
    for (std::size_t i = 0; i < type.cases->cases.size(); ++i) {
        const Type& content = *type.cases->cases[i].type;
        const bool is_integer = found.kind == Kind::integer;
        if (content.kind != found.kind && !(is_integer && content.kind == Kind::real)) continue;
        at = start;
        if (value(content, type.make(to, i)) || !is_integer) return reason.empty();
        reason.clear();
    }
    return mismatch(found, type.cases->name);
}

bool JsonReader::either(std::string_view name, const std::function<bool()>& first,
                        const std::function<bool()>& second) {
    const std::size_t start = at, outer = whole;
    const int level = depth;
    if (!skip()) return false;
    const std::size_t end = at;
    if (!whole) whole = end;
    at = start;
    if (!first()) {
        reason.clear(), depth = level, at = start;
        if (!second())
            return reason.clear(), fail("data did not match any variant of untagged enum " + std::string(name));
    }
    whole = outer;
    return true;
}

}  // namespace vorex::record
