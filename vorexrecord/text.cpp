#include "vorexrecord/text.h"

#include <cmath>

#include "vorexrecord/json.h"

namespace vorex::record {
namespace {

constexpr std::size_t longest_list = 16;

class TextWriter {
public:
    std::string out;

    void value(const Type& type, const void* from) {
        switch (type.kind) {
            case Kind::real: {
                const double number = load_real(type, from);
                if (std::isfinite(number))
                    write_number(out, number, type.size == 4);
                else
                    out += std::isnan(number) ? "NaN" : number > 0 ? "inf" : "-inf";
                break;
            }
            case Kind::choice: out += type.cases->cases[load(type, from)].name; break;
            case Kind::record: record(*type.record, from); break;
            case Kind::variant: {
                const auto [content, place] = type.elements(from);
                const auto& one = type.cases->cases[place];
                if (one.type->kind != Kind::record) return value(*one.type, content);
                out += one.name;
                fields(*one.type->record, content);
                break;
            }
            case Kind::optional:
                if (const auto [first, count] = type.elements(from); count)
                    out += "Some(", value(*type.element, first), out += ')';
                else
                    out += "None";
                break;
            case Kind::box: value(*type.element, type.elements(from).first); break;
            case Kind::list:
            case Kind::array: {
                const auto [first, count] = type.elements(from);
                out += '[';
                for (std::size_t i = 0; i < std::min(count, longest_list); ++i)
                    out += i ? ", " : "", value(*type.element, first + i * type.element->size);
                out += count > longest_list ? ", ...]" : "]";
                break;
            }
            case Kind::bytes: out += std::to_string(type.elements(from).count) + " bytes"; break;
            case Kind::map: {
                std::size_t place = 0;
                out += '{';
                type.each(from, [&](const std::string& key, const void* entry) {
                    if (place++ >= longest_list) return;
                    out += place > 1 ? ", " : "", write_quoted(out, key), out += ": ", value(*type.element, entry);
                });
                out += place > longest_list ? ", ...}" : "}";
                break;
            }
            default: write_json(out, type, from);
        }
    }

private:
    void record(const Record& record, const void* from) {
        if (record.form == Form::array) {
            out += '(';
            for (const auto& field : record.fields)
                out += &field != record.fields.data() ? ", " : "", value(*field.type, field.in(from));
            out += ')';
            return;
        }
        out += record.name;
        fields(record, from);
    }

    void fields(const Record& record, const void* from) {
        if (record.fields.empty()) return;
        const char* before = " { ";
        for (const auto& field : record.fields) {
            (out += std::exchange(before, ", ")) += field.key;
            out += ": ", value(*field.type, field.in(from));
        }
        out += " }";
    }
};

}  // namespace

std::string to_text(const Type& type, const void* from) {
    TextWriter writer;
    writer.value(type, from);
    return std::move(writer.out);
}

}  // namespace vorex::record
