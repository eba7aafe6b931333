#include <algorithm>
#include <set>

#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/same.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/value/value.h"

namespace vorex {

namespace {

/// Compares containers one after the other, not from within each other: nesting may be deeper than the stack. A pair
/// that was met before needs no second look; if it differs, its first look finds that out. So values that hold
/// themselves come to an end, too.
class Equality {
public:
    explicit Equality(bool by_kind = false) : by_kind(by_kind) {}

    bool same(const GameValue& left, const GameValue& right) {
        if (!plainly_same(left, right)) return false;
        while (!waiting.empty()) {
            const auto [one, other] = std::move(waiting.back());
            waiting.pop_back();
            if (!(one.kind() == Kind::ARRAY ? same_arrays(one.as<Array>(), other.as<Array>())
                                            : same_objects(one.as<Object>(), other.as<Object>())))
                return false;
        }
        return true;
    }

private:
    /// Of two containers only the kind; they are looked at later.
    bool plainly_same(const GameValue& left, const GameValue& right) {
        if (by_kind && left.kind() != right.kind()) return false;
        if (left.is_text() && right.is_text()) return left.text() == right.text();
        if (left.is_text() || right.is_text()) {
            const auto said = parse_float(left.is_text() ? left.text() : right.text());
            return said && *said == to_f64(left.is_text() ? right : left);
        }
        if (left.is_integer() && right.is_integer()) return left.as_integer() == right.as_integer();
        if (left.is_number() && right.is_number()) return left.number() == right.number();
        if (left.kind() != right.kind()) return false;
        switch (left.kind()) {
            case Kind::RANGE:
                return left.as<Range>().start == right.as<Range>().start &&
                       left.as<Range>().end == right.as<Range>().end;
            case Kind::COORDINATE: return left.as<Coordinate>().parts == right.as<Coordinate>().parts;
            case Kind::MUTATION: {
                const auto &one = left.as<Mutation>(), &other = right.as<Mutation>();
                return one.flag == other.flag && one.points == other.points && one.name == other.name;
            }
            case Kind::PROMISE: return &left.as<Counted>() == &right.as<Counted>();
            case Kind::ARRAY:
            case Kind::OBJECT:
                if (met.emplace(&left.as<Counted>(), &right.as<Counted>()).second) waiting.emplace_back(left, right);
                return true;
            default: return true;
        }
    }

    bool same_arrays(const Array& left, const Array& right) {
        if (left.shape() != right.shape()) return false;
        return std::ranges::equal(left.elements(), right.elements(),
                                  [this](const auto& one, const auto& other) { return plainly_same(one, other); });
    }

    bool same_objects(const Object& left, const Object& right) {
        const auto fields = left.entries();
        return fields.size() == right.size() && std::ranges::all_of(fields, [&](const Object::Field& field) {
                   const GameValue other = right.get(field.first);
                   return other.is_set() && plainly_same(field.second, other);
               });
    }

    const bool by_kind;
    std::set<std::pair<const Counted*, const Counted*>> met;
    std::vector<std::pair<GameValue, GameValue>> waiting;
};

}  // namespace

bool equals_slowly(const GameValue& left, const GameValue& right) { return Equality().same(left, right); }
bool is_same_value(const GameValue& one, const GameValue& other) { return Equality(/*by_kind=*/true).same(one, other); }

std::partial_ordering compare_slowly(const GameValue& left, const GameValue& right) {
    if (left.is_text() && right.is_text()) return left.text() <=> right.text();
    if (left.is_integer() && right.is_integer()) return left.as_integer() <=> right.as_integer();
    return to_f64(left) <=> to_f64(right);
}

}  // namespace vorex
