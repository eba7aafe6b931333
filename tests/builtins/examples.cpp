// Every example of examples.json: [arguments, result], and with a third entry the arguments afterwards.
//
// A number with a point is a FLOAT, any other an INTEGER. A list is an ARRAY of one dimension; objects with certain
// keys stand for the other kinds. {"reports", "hint", "gives"} is a call that reports a fault and still gives
// something.
#include <fstream>

#include "tests/exec/game.h"
#include "tests/support/folders.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/value/views.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {

namespace {

using record::Json;
using Members = std::map<std::string, Json>;

// Neither helper checks what get_if gives, so the caller has to know the kind: on any other one
// the null pointer would be dereferenced. Where the kind is open, as with an expected result, the
// test calls get_if itself and looks at the pointer.
const std::vector<Json>& list(const Json& json) { return *json.value.get_if<std::vector<Json>>(); }
const std::string& text(const Json& json) { return *json.value.get_if<std::string>(); }

// Turns a piece of JSON into the value a script would have. of() visits the JSON and lands in one
// of the operators below, which call of() or all() again for what lies inside, so nesting may go
// to any depth.
struct ToValue {
    static GameValue of(const Json& json) { return json.value.visit(ToValue()); }
    static std::vector<GameValue> all(const Json& json) {
        std::vector<GameValue> values;
        for (const Json& item : list(json)) values.push_back(of(item));
        return values;
    }

    GameValue operator()(std::monostate) const { return GameValue::unset(); }
    GameValue operator()(const std::vector<Json>& items) const { return make_list(all({items})); }
    // The map is sorted, so begin() is the alphabetically first key and that one picks the kind. A
    // form with a second key ahead of "coordinate", "points" or "object" would fall through to the
    // array at the end.
    GameValue operator()(const Members& form) const {
        const auto& [key, first] = *form.begin();
        if (key == "coordinate") {
            Components place(list(first).size());
            for (std::size_t i = 0; i < place.size(); ++i) place[i] = to_f64(of(list(first)[i]));
            return coordinate(place);
        }
        if (key == "points") {
            std::vector<Point> points;
            for (const Json& point : list(first))
                points.push_back({to_f64(of(list(point)[0])), to_f64(of(list(point)[1]))});
            return GameValue::make<Mutation>(points);
        }
        if (key == "object") {
            std::vector<Object::Field> fields;
            for (const auto& [name, field] : *first.value.get_if<Members>()) fields.emplace_back(name, of(field));
            return make_object(fields);
        }
        // What is left is an array whose dimensions are given: {"items": [1, 2, 3, 4, 5, 6],
        // "shape": [3, 2]} has 3 by 2 elements. A missing key makes at() throw, which fails the
        // test.
        Shape shape;
        for (const Json& size : list(form.at("shape"))) shape.push_back(to_i64(of(size)));
        return make_array(all(form.at("items")), shape);
    }
    // Takes numbers, texts and truth values through the constructors of GameValue. The overloads
    // above are no templates and win for lists and objects.
    template <class Plain>
    GameValue operator()(const Plain& value) const {
        return value;
    }
};

/// The same kinds all through, and the same values but for the last digits of a FLOAT.
bool alike(const GameValue& left, const GameValue& right) {
    // Compared first, so the INTEGER 2 and the FLOAT 2.0 are not alike, and as<>() below may rely
    // on both sides having one kind.
    if (left.kind() != right.kind()) return false;
    // The room is relative to the right side, which is the expected one: 100.0 may be off by
    // 1e-10, while 0.0 has to be met exactly. NaN and the infinities match nothing, not even
    // themselves, since their difference is NaN.
    if (left.is_float()) return std::abs(left.as_float() - right.as_float()) <= 1e-12 * std::abs(right.as_float());
    // Equal elements don't suffice: 2 by 3 and 3 by 2 hold the same six in another shape. Elements
    // are compared with this same function, so FLOATs within arrays get their room too.
    if (const auto* array = left.get_if<Array>())
        return array->shape() == right.as<Array>().shape() &&
               std::ranges::equal(array->elements(), right.as<Array>().elements(), alike);
    // With equal sizes it is enough to look up the fields of one side in the other, and their
    // order doesn't matter.
    if (const auto* object = left.get_if<Object>())
        return object->size() == right.as<Object>().size() &&
               std::ranges::all_of(object->entries(), [&](const auto& field) {
                   return alike(field.second, right.as<Object>().get(field.first));
               });
    // Here the room is absolute: the two places must lie less than 1e-12 apart, however far out
    // they are.
    if (const auto* place = left.get_if<Coordinate>()) {
        const Components difference = place->parts - right.as<Coordinate>().parts;
        return place->parts.size() == right.as<Coordinate>().parts.size() && length(difference) < 1e-12;
    }
    return equals(left, right);
}

// The kind stands in front because an INTEGER and a FLOAT may be displayed alike and still not be
// taken as alike.
std::string told(const GameValue& value) { return std::string(kind_name(value)) + ' ' + value_display_text(value); }

/// A fresh program for each call, since a report ends it.
struct Call : Game {
    // The call happens right here, so the world, the input and the graphics have to be in place
    // before it. By the time the constructor returns, result, arguments and errors() can be read.
    explicit Call(const Builtin& builtin, const std::vector<Json>& example) : arguments(ToValue::all(example[0])) {
        program.world = std::make_shared<SpriteWorld>();
        program.input = std::make_shared<InputState>();
        program.graphics = std::make_shared<GraphicsBus>(program, nullptr);  // functions only ask it
        result = call_builtin(builtin, arguments, context);
    }
    // GoogleTest leaves this function pure in its fixtures. Overriding it lets a test make a Call
    // as a plain local object.
    void TestBody() override {}

    // Kept after the call, since a function may change an array it was given and the third entry
    // of an example says what it should then be.
    std::vector<GameValue> arguments;
    GameValue result;
};

TEST(Builtins, DoWhatTheirExamplesSay) {
    std::ifstream file(source_folder() + "/tests/builtins/examples.json");
    std::stringstream content;
    content << file.rdbuf();
    Json functions;
    ASSERT_EQ(record::read_json(content.str(), functions), std::nullopt);
    std::size_t calls = 0;
    for (const Json& function : list(functions)) {
        const Members& row = *function.value.get_if<Members>();
        const std::string& name = text(row.at("name"));
        const Builtin* builtin = find_builtin(name);
        // A name that find_builtin doesn't know is passed over without a failure. The count at the
        // end keeps the test from succeeding when nearly all are.
        if (!builtin) continue;
        EXPECT_EQ(script_name(*builtin), text(row.at("script")));
        // Those of sound need banks and files: tests/sound/ has them.
        if (builtin->category == "Sound") continue;
        for (const Json& example : list(row.at("calls"))) {
            SCOPED_TRACE(name + record::to_json(list(example)[0]));
            const Call call(*builtin, list(example));
            // Null unless the expected result is a JSON object. A form such as {"coordinate": [1,
            // 2]} is one too, so it is the key "reports" that decides.
            const auto* expected = list(example)[1].value.get_if<Members>();
            const bool reports = expected && expected->contains("reports");
            const GameValue result = ToValue::of(reports ? expected->at("gives") : list(example)[1]);
            EXPECT_TRUE(alike(call.result, result)) << told(call.result) << " in place of " << told(result);
            if (reports) {
                // A report begins with the name of the function unless the example gives another
                // one under "as".
                const std::string as = expected->contains("as") ? text(expected->at("as")) : name;
                EXPECT_THAT(call.errors(), ElementsAre(as + ": " + text(expected->at("reports"))));
                if (expected->contains("hint")) { EXPECT_EQ(call.rig.last_error().hint, text(expected->at("hint"))); }
            } else {
                EXPECT_THAT(call.errors(), ElementsAre());
            }
            // The third entry may be shorter than the arguments, and then just the first ones are
            // compared. It must not be longer, as the index isn't checked.
            const auto after = list(example).size() > 2 ? ToValue::all(list(example)[2]) : std::vector<GameValue>();
            for (std::size_t i = 0; i < after.size(); ++i)
                EXPECT_TRUE(alike(call.arguments[i], after[i])) << told(call.arguments[i]);
            ++calls;
        }
    }
    // Guards against success with nothing tested, such as an empty list of functions.
    EXPECT_GT(calls, 100);
}

}  // namespace

}  // namespace vorex
