/*
 * Turns game values into JSON text, JSON documents and network data, and builds game values from
 * JSON documents and signal arguments. On the way out, Serializer appends to one string, while
 * TreeMaker builds a tree whose node type is its template parameter. Both keep a Nesting of the
 * containers they are inside of, so a value that holds itself becomes null where it is met again.
 * On the way in, the visitors FromJson and FromSignal recurse through from_json() and
 * from_signal(), and Rows decides whether nested JSON lists form one array. Serializer reports no
 * failure itself: serialize() checks the length and depth afterwards.
 */
#include "vorexcore/value/convert.h"

#include "vorexcore/records/messages.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/nesting.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexgfx-protocol/graphics.h"
#include "vorexrecord/json.h"
#include "vorexrecord/json_text.h"

namespace vorex {

namespace {

using record::Json;

// Use one for a single walk. `out` and `deepest` are results to be read together, since a walk
// that passes the length limit ends quietly with a text that is cut short.
class Serializer {
public:
    void value(const GameValue& value) {
        // Lists that share lists can unfold into far more text than they take in memory, so the
        // walk adds no more values past the limit. What is left out doesn't matter, because
        // serialize() refuses a text of that length.
        if (out.size() > MAX_TEXT_BYTES) return;
        switch (value.kind()) {
            case Kind::STRING: record::write_quoted(out, value.text()); break;
            case Kind::INTEGER: display(out, value); break;
            case Kind::FLOAT: number(value.as_float()); break;
            case Kind::COORDINATE:
                open('[');
                for (const double part : value.as<Coordinate>().parts) number(part), out += ',';
                close(']');
                break;
            case Kind::ARRAY: array(value.as<Array>()); break;
            case Kind::OBJECT: object(value.as<Object>()); break;
            // Ranges, mutations, promises and unset values end up here.
            default: out += "null";
        }
    }

    std::string out;
    int deepest = 0;

private:
    void open(char bracket) {
        out += bracket;
        // `depth` falls again at the closing bracket, `deepest` keeps the highest level reached:
        // [[1],[2]] leaves them at 0 and 2.
        deepest = std::max(deepest, ++depth);
    }
    /// A list's or object's last comma makes way for the bracket.
    void close(char bracket) {
        --depth;
        // Items are written with a comma after them, so the last one is taken back here. An empty
        // container has its opening bracket in this place and loses nothing.
        if (out.back() == ',') out.pop_back();
        out += bracket;
    }

    void number(double value) {
        if (std::isfinite(value))
            out += value == 0 && std::signbit(value) ? "-0" : display(value);
        else
            out += std::isnan(value) ? "null" : value > 0 ? "1e308" : "-1e308";  // JSON has no infinity
    }

    void array(const Array& array) {
        const Nesting::Level inside(nesting, array);
        if (!inside) {
            out += "null";
            return;
        }
        const Shape shape = array.shape();
        if (shape.empty()) {
            out += "[]";
            return;
        }
        const auto elements = array.elements();
        level(shape, elements, 0);
    }

    /// The outermost list runs over the first index, as from_json() reads it. `before` counts the lists of this level.
    void level(std::span<const std::size_t> shape, const std::vector<GameValue>& elements, std::size_t before) {
        open('[');
        for (std::size_t i = 0; i < shape[0] && out.size() <= MAX_TEXT_BYTES; ++i) {
            // The position grows level by level. In an array of 2 by 3, the outer list at i = 1
            // passes 1 down as `before`, and i = 2 in the inner list gives 1 * 3 + 2 = 5, the last
            // of six elements.
            const std::size_t at = before * shape[0] + i;
            // The shape can promise more elements than there are, as for a view whose parent has
            // shrunk. The places without an element are written as null, so the lists keep their
            // lengths.
            if (shape.size() > 1)
                level(shape.subspan(1), elements, at);
            else
                value(at < elements.size() ? elements[at] : GameValue::unset());
            out += ',';
        }
        close(']');
    }

    void object(const Object& object) {
        const Nesting::Level inside(nesting, object);
        if (!inside) {
            out += "null";
            return;
        }
        open('{');
        for (const auto& [name, field] : object.entries()) {
            record::write_quoted(out, lower_case(name));
            out += ':';
            value(field);
            out += ',';
        }
        close('}');
    }

    Nesting nesting;
    int depth = 0;
};

/// The same walk for documents and for the network state; they differ in their types and in the class of an object.
template <class Tree>
class TreeMaker {
public:
    explicit TreeMaker(bool small_names = false) : small_names(small_names) {}

    Tree tree(const GameValue& value) {
        // Each call takes one from the budget, for containers and plain values alike. Once it is
        // used up, the rest of the tree is filled with null instead of the conversion failing.
        if (--budget < 0) return null();
        switch (value.kind()) {
            case Kind::STRING: return {value.text()};
            case Kind::INTEGER: return {value.as_integer()};
            case Kind::FLOAT: return number(value.as_float());
            case Kind::COORDINATE: {
                std::vector<Tree> parts;
                for (const double part : value.as<Coordinate>().parts) parts.push_back(number(part));
                return {std::move(parts)};
            }
            case Kind::ARRAY: {
                const Nesting::Level inside(nesting, value.as<Array>());
                if (!inside) return null();
                // `inside` must live until to_rows() has returned: the elements are converted in
                // its callback, and one that leads back to this array has to find it still open.
                return to_rows<Tree>(
                    value.as<Array>(), [this](const GameValue& element) { return tree(element); },
                    [](std::vector<Tree> list) -> Tree { return {std::move(list)}; });
            }
            case Kind::OBJECT: {
                const Object& object = value.as<Object>();
                const Nesting::Level inside(nesting, object);
                if (!inside) return null();
                std::map<std::string, Tree> members;
                // The class name goes in before the fields, which are stored with
                // insert_or_assign(), so a field that is itself called $type replaces it.
                if (std::is_same_v<Tree, NetValue> && !object.class_name.empty())
                    members.emplace("$type", Tree{object.class_name});
                std::size_t place = 0;
                for (const auto& [name, field] : object.entries()) {
                    // The first `named_by_json` fields keep their names, later ones are made small
                    // if they are all capitals. With a count of 1 and the fields ID, SCORE and
                    // Level, the result has ID, score and Level. If two names become the same, the
                    // later field wins.
                    const bool any_case = small_names && place++ >= object.named_by_json && upper_case(name) == name;
                    members.insert_or_assign(any_case ? lower_case(name) : name, tree(field));
                }
                return {std::move(members)};
            }
            default: return null();
        }
    }

private:
    static Tree null() { return {std::monostate()}; }
    static Tree number(double value) {
        // Up to this size a double holds whole numbers exactly, so a document gets 3.0 as the
        // integer 3, while 2.5 stays a float. Network data keeps floats as they are. Infinity
        // becomes null here, unlike in Serializer.
        constexpr double exact = 1LL << 53;
        if (!std::isfinite(value)) return null();
        if (std::is_same_v<Tree, Json> && std::trunc(value) == value && std::abs(value) <= exact)
            return {static_cast<std::int64_t>(value)};
        return {value};
    }

    const bool small_names;
    Nesting nesting;
    std::int64_t budget = MAX_ARRAY_ELEMENTS;  // lists that share lists can have far more branches than memory holds
};

/// A list on its way to a value. Lists inside it become one array of several dimensions if all at one depth are alike,
/// which only the list around them can tell: so each list is looked at once, whatever the nesting.
struct Rows {
    std::vector<GameValue> values;
    Shape sizes;  // from the innermost lists to this one; none if those inside aren't alike

    static Rows of(const std::vector<Json>& list) {
        const auto is_list = [](const Json& item) { return item.value.get_if<std::vector<Json>>() != nullptr; };
        const auto lists = std::ranges::count_if(list, is_list);
        Rows rows;
        // Plain items, or a mixture of items and lists, can't add a dimension. Only a list without
        // lists gets a size; a mixed one leaves `sizes` empty, which tells the list around it not
        // to merge. An empty list counts as regular, with size 0.
        if (lists == 0 || lists < std::ssize(list)) {
            for (const Json& item : list) rows.values.push_back(from_json(item));
            if (lists == 0) rows.sizes = {list.size()};
            return rows;
        }
        std::vector<Rows> inner;
        for (const Json& item : list) inner.push_back(of(*item.value.get_if<std::vector<Json>>()));
        const Shape sizes = inner[0].sizes;
        // With [[1,2],[3]] the inner sizes are {2} and {1}, so both become lists of their own and
        // `sizes` stays empty. That carries outwards: no list around this one can be merged
        // either.
        if (sizes.empty() || std::ranges::any_of(inner, [&](const Rows& each) { return each.sizes != sizes; })) {
            for (Rows& each : inner) rows.values.push_back(std::move(each).value());
            return rows;
        }
        // The first inner list gives its values and sizes, the others append their values in
        // order. [[1,2,3],[4,5,6]] ends with the values 1 to 6 and the sizes {3, 2}.
        rows = std::move(inner[0]);
        for (Rows& each : std::span(inner).subspan(1)) std::ranges::move(each.values, std::back_inserter(rows.values));
        rows.sizes.push_back(list.size());
        return rows;
    }

    GameValue value() && {
        if (sizes.size() < 2) return make_list(std::move(values));
        // Sizes were collected from the inside out, but the outermost list is the first index, so
        // {3, 2} becomes the shape {2, 3}.
        return make_array(std::move(values), Shape(sizes.rbegin(), sizes.rend()));
    }
};

struct FromJson {
    // A null doesn't survive a round trip: an unset value is written as null and comes back as 0.
    GameValue operator()(std::monostate) const { return 0; }
    GameValue operator()(bool value) const { return value; }
    GameValue operator()(std::int64_t value) const { return value; }
    GameValue operator()(std::uint64_t value) const {
        // Above the largest signed integer the number becomes a float, which keeps its size but
        // not all of its digits.
        return value <= std::uint64_t(std::numeric_limits<std::int64_t>::max()) ? GameValue(value) : double(value);
    }
    GameValue operator()(double value) const { return value; }
    GameValue operator()(const std::string& value) const { return value; }
    GameValue operator()(const std::vector<Json>& list) const { return Rows::of(list).value(); }
    GameValue operator()(const std::map<std::string, Json>& members) const {
        std::vector<Object::Field> fields;
        for (const auto& [name, member] : members) fields.emplace_back(name, from_json(member));
        // The last argument marks all these fields as named by JSON, so that to_json() leaves
        // their names alone even with `small_names`. Fields come in the order of the map, sorted
        // by name.
        return GameValue::make<Object>(std::move(fields), std::string(), members.size());
    }
};

struct FromSignal {
    GameValue operator()(std::int64_t value) const { return value; }
    GameValue operator()(double value) const { return value; }
    GameValue operator()(const std::string& value) const { return value; }
    GameValue operator()(const Coord2DProto& place) const { return coordinate(place.x, place.y); }
    GameValue operator()(const SignalArrayProto& list) const {
        std::vector<GameValue> items;
        for (const SignalValueProto& item : list.items) items.push_back(from_signal(item));
        return make_list(std::move(items));
    }
    GameValue operator()(const SignalObjectProto& object) const {
        std::vector<Object::Field> fields;
        // An entry without a value is dropped, so the object has no such field at all.
        for (const SignalObjectEntry& entry : object.entries)
            if (entry.value) fields.emplace_back(entry.key, from_signal(*entry.value));
        return make_object(std::move(fields));
    }
    GameValue operator()(const SignalCoordsProto& list) const {
        std::vector<Point> points;
        for (const Coord2DProto& point : list.coords) points.push_back({point.x, point.y});
        return GameValue::make<Mutation>(std::move(points));
    }
};

}  // namespace

Result<std::string> serialize(const GameValue& value) {
    Serializer serializer;
    serializer.value(value);
    // The length comes first because a walk that was cut short may not have reached its deepest
    // level.
    if (serializer.out.size() > MAX_TEXT_BYTES) return Failure{"The value is too large for JSON"};
    if (serializer.deepest > record::deepest_json) return Failure{"The value is nested too deeply for JSON"};
    return std::move(serializer.out);
}

Json to_json(const GameValue& value, bool small_names) { return TreeMaker<Json>(small_names).tree(value); }
NetValue to_net_value(const GameValue& value) { return TreeMaker<NetValue>().tree(value); }

GameValue from_json(const Json& document) { return document.value.visit(FromJson()); }
GameValue from_signal(const SignalValueProto& argument) { return argument.value.visit(FromSignal()); }

std::optional<std::string> parse_json(std::string_view text, GameValue& to) {
    Json document;
    // On failure `to` keeps its old value, since it is assigned after the whole text has been
    // read.
    if (auto error = record::read_json(text, document)) return error;
    to = from_json(document);
    return {};
}

}  // namespace vorex
