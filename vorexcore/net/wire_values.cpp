/*
 * Converts a game value into the form that goes to clients, descending through arrays and objects.
 * One `Nesting` is handed down the whole way, so a value that holds itself ends in a failure and
 * not in endless recursion. Ranges and promises are refused wherever they stand, and one refused
 * element fails the whole value.
 */
#include "vorexcore/net/wire_values.h"

#include <fmt/format.h>

#include "vorexcore/value/array.h"
#include "vorexcore/value/nesting.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

Failure refuse(std::string_view kind, std::string_view why) {
    return {fmt::format("EVENT can't carry value of type {} across the wire ({})", kind, why)};
}

Result<WireArg> convert(const GameValue& value, Nesting& nesting) {
    constexpr std::string_view endless = "it holds itself, or nests too deeply";
    switch (value.kind()) {
        case Kind::INTEGER: return WireArg{value.as_integer()};
        case Kind::FLOAT: return WireArg{value.as_float()};
        case Kind::STRING: return WireArg{value.text()};
        case Kind::COORDINATE: {
            // Only parts 0 and 1 are sent, as a pair.
            const Components& place = value.as<Coordinate>().parts;
            return WireArg{CoordPair{place.at(0), place.at(1)}};
        }
        case Kind::MUTATION: {
            std::vector<CoordPair> points;
            for (const auto& point : value.as<Mutation>().points) points.push_back({point.x, point.y});
            return WireArg{std::move(points)};
        }
        case Kind::ARRAY: {
            const Array& array = value.as<Array>();
            // Lives until this case is left, so the array counts as entered while its elements are
            // converted.
            const Nesting::Level inside(nesting, array);
            if (!inside) return refuse("Array", endless);
            // Lists in a list have come as an array of several dimensions, and go back as they were.
            std::optional<Failure> refused;
            // The callback has to return a `WireArg` and can't fail itself, so the first failure
            // is put aside in `refused`. Later elements become empty placeholders without being
            // converted, and the rows are thrown away below.
            const auto element = [&](const GameValue& value) {
                auto converted = refused ? WireArg() : convert(value, nesting);
                if (!converted && !refused) refused = Failure{converted.error()};
                return converted ? *std::move(converted) : WireArg();
            };
            WireArg rows = to_rows<WireArg>(array, element, [](auto items) { return WireArg{std::move(items)}; });
            if (refused) return *std::move(refused);
            return rows;
        }
        case Kind::OBJECT: {
            const Object& object = value.as<Object>();
            const Nesting::Level inside(nesting, object);
            if (!inside) return refuse("Object", endless);
            std::map<std::string, WireArg> fields;
            // Ends at the first field that can't be sent, with that field's own failure.
            for (const auto& [name, field] : object.entries())
                fields.insert_or_assign(name, TRY(convert(field, nesting)));
            return WireArg{std::move(fields)};
        }
        case Kind::RANGE: return refuse("Range", "Ranges are evaluation-only and don't have a stable wire form");
        case Kind::PROMISE:
            return refuse("Promise",
                          "Promises are interpreter-local handles; RESOLVE them before sending across the wire");
        // An unset value travels as the integer 0, also inside arrays and objects, so a client
        // can't tell the two apart.
        case Kind::UNSET: break;
    }
    return WireArg{std::int64_t(0)};
}

}  // namespace

// Each call starts with a fresh `Nesting`, so nothing carries over between values.
Result<WireArg> value_to_wire(const GameValue& value) {
    Nesting nesting;
    return convert(value, nesting);
}

}  // namespace vorex
