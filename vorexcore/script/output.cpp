#include "vorexcore/script/output.h"

#include <algorithm>
#include <span>
#include <vector>

#include "vorexcore/script/intake.h"
#include "vorexcore/script/session.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex::script {
namespace {

class Walk {
public:
    Walk(ValueWriter& writer, const Dialect& dialect, bool exact_keys)
        : writer(writer), dialect(dialect), exact_keys(exact_keys) {}

    bool write(const GameValue& value, std::size_t depth) {
        switch (value.kind()) {
            case Kind::INTEGER: return writer.integer(value.as_integer());
            case Kind::FLOAT: return writer.number(value.as_float());
            case Kind::STRING: return count(value.text().size() / sizeof(GameValue)) && writer.text(value.text());
            case Kind::COORDINATE:
                return count(value.as<Coordinate>().parts.size()) && writer.coordinate(value.as<Coordinate>().parts);
            case Kind::RANGE: return count(value.as<Range>().start.size()) && writer.range(value.as<Range>());
            case Kind::MUTATION: return count(value.as<Mutation>().points.size()) && writer.shape(value.as<Mutation>());
            case Kind::ARRAY: return write_array(value.as<Array>(), depth);
            case Kind::OBJECT: return write_object(value.as<Object>(), depth);
            case Kind::PROMISE: return refuse(Refusal::type, dialect.no_promise);
            case Kind::UNSET: break;
        }
        return writer.integer(0);
    }

    std::optional<Refusal> refusal;

private:
    bool refuse(Refusal::Kind kind, std::string_view text) {
        refusal = {kind, std::string(text)};
        return false;
    }

    /// The largest array may be written, with the lists that hold its rows.
    bool count(std::size_t elements) {
        counted += std::min(elements, 2 * MAX_ARRAY_ELEMENTS + 1);
        return counted <= 2 * MAX_ARRAY_ELEMENTS || refuse(Refusal::value, "a value from Vorex is too large");
    }

    bool enter(std::size_t depth, std::size_t elements) {
        constexpr std::size_t own_size = 8;
        if (depth >= deepest_value)
            return refuse(Refusal::value, "a value from Vorex is nested too deeply, or holds itself");
        return count(own_size) && count(elements);
    }

    bool write_array(const Array& array, std::size_t depth) {
        const auto shape = array.shape();
        std::size_t next = 0;
        return shape.empty() ? writer.list(0) : write_rows(shape, array, next, depth);
    }

    /// Takes one element after the other: a copy of all would need much memory at once, and the engine's lock
    /// meanwhile.
    bool write_rows(std::span<const std::size_t> shape, const Array& array, std::size_t& next, std::size_t depth) {
        if (!enter(depth, shape[0]) || !writer.list(shape[0])) return false;
        for (std::size_t place = 0; place < shape[0]; ++place) {
            const bool written = shape.size() > 1 ? write_rows(shape.subspan(1), array, next, depth + 1)
                                                  : write(array.get_at(next++), depth + 1);  // 0 if it has shrunk
            if (!written || !writer.element(place)) return false;
        }
        return true;
    }

    bool write_object(const Object& object, std::size_t depth) {
        const auto fields = object.entries();
        if (!enter(depth, fields.size()) || !writer.record()) return false;
        for (const auto& [name, value] : fields)
            if (!write(value, depth + 1) || !writer.field(exact_keys ? name : script_key(name))) return false;
        return true;
    }

    ValueWriter& writer;
    const Dialect& dialect;
    const bool exact_keys;
    std::size_t counted = 0;
};

}  // namespace

Written write_value(const GameValue& value, ValueWriter& writer, const Dialect& dialect, Gives gives) {
    Walk walk(writer, dialect, gives == Gives::rows);
    const bool done = walk.write(value, 0);
    return {done, std::move(walk.refusal)};
}

std::string script_key(std::string_view name) { return lower_case(name.substr(0, name.find_last_not_of('$') + 1)); }

}  // namespace vorex::script
