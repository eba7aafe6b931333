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
            const Components& place = value.as<Coordinate>().place;
            return WireArg{CoordPair{place.at(0), place.at(1)}};
        }
        case Kind::MUTATION: {
            std::vector<CoordPair> points;
            for (const auto& point : value.as<Mutation>().points) points.push_back({point.x, point.y});
            return WireArg{std::move(points)};
        }
        case Kind::ARRAY: {
            const Array& array = value.as<Array>();
            if (array.rank() > 1)
                return refuse(
                    "Array",
                    fmt::format("{}-dimensional arrays are not supported; flatten or wrap in an Object", array.rank()));
            const Nesting::Level inside(nesting, array);
            if (!inside) return refuse("Array", endless);
            std::vector<WireArg> items;
            for (const GameValue& element : array.elements()) items.push_back(TRY(convert(element, nesting)));
            return WireArg{std::move(items)};
        }
        case Kind::OBJECT: {
            const Object& object = value.as<Object>();
            const Nesting::Level inside(nesting, object);
            if (!inside) return refuse("Object", endless);
            std::map<std::string, WireArg> fields;
            for (const auto& [name, field] : object.entries())
                fields.insert_or_assign(name, TRY(convert(field, nesting)));
            return WireArg{std::move(fields)};
        }
        case Kind::RANGE: return refuse("Range", "Ranges are evaluation-only and don't have a stable wire form");
        case Kind::PROMISE:
            return refuse("Promise",
                          "Promises are interpreter-local handles; RESOLVE them before sending across the wire");
        case Kind::UNSET: break;
    }
    return WireArg{std::int64_t(0)};
}

}  // namespace

Result<WireArg> value_to_wire(const GameValue& value) {
    Nesting nesting;
    return convert(value, nesting);
}

}  // namespace vorex
