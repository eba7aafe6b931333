/*
 * Checks arrays and objects as scripts meet them: values that are handles, so that a plain copy
 * shares its elements while `copy_value` and `deep_copy` part them to different depths. The array
 * tests go from indexing and views to resizing and limits, the object tests cover lookup by exact
 * name, by any case and by habit. The last groups take values that hold themselves, nest very
 * deeply or share branches, and finally change containers from three threads at once. Failures are
 * told by unset values, false or an error text rather than exceptions.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "vorexcore/records/messages.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/value/views.h"

namespace vorex {

namespace {

using Index = std::vector<std::int64_t>;
using testing::ElementsAre;

// Counts up from 1 with the last index running fastest: 12 elements in shape {3, 4} are the rows 1
// to 4, 5 to 8 and 9 to 12.
GameValue numbers(std::size_t count, Shape shape) {
    std::vector<GameValue> elements;
    while (elements.size() < count) elements.emplace_back(elements.size() + 1);
    return make_array(std::move(elements), std::move(shape));
}

TEST(Array, FindsElementsByIndex) {
    const GameValue value = numbers(12, {3, 4});
    auto& array = value.as<Array>();
    // Row 1 and column 2 lie at 1 * 4 + 2 = 6, the seventh element.
    EXPECT_EQ(to_i64(array.get(Index{1, 2})), 7);
    // Too large in either dimension, too few indices, too many, a negative one and none at all:
    // reading gives an unset value and writing is refused.
    for (const Index& wrong : {Index{3, 0}, Index{0, 4}, Index{1}, Index{1, 2, 0}, Index{-1, 0}, Index{}}) {
        EXPECT_FALSE(array.get(wrong).is_set());
        EXPECT_FALSE(array.set(wrong, 0));
    }
    EXPECT_FALSE(make_list({1, 2}).as<Array>().get(-1).is_set());
}

TEST(Array, HasViewsThatShareItsElements) {
    GameValue value = numbers(12, {3, 4});
    auto& array = value.as<Array>();
    // The view covers the elements 8 to 11 of the grid, which hold 9 to 12. A write through it
    // shows in the grid.
    const GameValue row = array.slice(Index{2});
    EXPECT_THAT(row.as<Array>().shape(), ElementsAre(4));
    EXPECT_TRUE(row.as<Array>().set(1, "changed"));
    EXPECT_EQ(display(array.get(Index{2, 1})), "changed");
    EXPECT_EQ(display(row), "[9, changed, 11, 12]");
    // An empty index gives a view of the whole, which can be sliced again. A full index leaves no
    // dimension over and gives nothing.
    EXPECT_EQ(display(array.slice({}).as<Array>().slice(Index{1})), "[5, 6, 7, 8]");
    EXPECT_FALSE(array.slice(Index{3}).is_set());
    EXPECT_FALSE(array.slice(Index{0, 0}).is_set());

    // A view can't change its length, so neither push, pop nor REDIM works on it.
    row.as<Array>().push(0);
    EXPECT_FALSE(row.as<Array>().pop().is_set());
    EXPECT_THAT(*row.as<Array>().redim({5}, 0), testing::HasSubstr("cannot REDIM a sliced array view"));

    array.redim({2, 4}, 0);  // shrinks below the view, which lives on
    EXPECT_FALSE(row.as<Array>().get(0).is_set());
    EXPECT_FALSE(row.as<Array>().set(0, 1));
    EXPECT_TRUE(row.as<Array>().elements().empty());
    // This drops the test's own handle, after which `array` may dangle. The view still tells its
    // length from its shape, although its elements are gone.
    value = 0;
    EXPECT_EQ(row.as<Array>().size(), 4);
}

TEST(Array, IsResizedInPlace) {
    const GameValue grid = numbers(6, {2, 3});
    EXPECT_EQ(
        grid.as<Array>().redim({3}, 0),
        "REDIM PRESERVE cannot change the number of dimensions (2 → 1); only the size of each dimension may change");
    // `redim` answers an error text or nothing. Elements keep their indices and not their order in
    // memory: 3 and 6 fall out with the third column, and the new row is filled with 0.
    EXPECT_FALSE(grid.as<Array>().redim({3, 2}, 0));
    EXPECT_EQ(display(grid), "[[1, 2], [4, 5], [0, 0]]");

    const GameValue list = make_list({"a", "b", "c"});
    // Each new element gets its own copy of the filling, so the write to element 3 leaves element
    // 4 at [0].
    EXPECT_FALSE(list.as<Array>().redim({5}, make_list({0})));
    list.as<Array>().get(3).as<Array>().set(0, "own");
    EXPECT_EQ(display(list), "[a, b, c, [own], [0]]");
    EXPECT_FALSE(list.as<Array>().redim({1}, 0));
    EXPECT_EQ(display(list), "[a]");
    EXPECT_TRUE(list.as<Array>().redim({std::size_t(1) << 60}, 0));
}

TEST(Array, IsAListToPushAndPop) {
    const GameValue value = make_list({1, 2});
    auto& list = value.as<Array>();
    EXPECT_TRUE(list.push(3));
    EXPECT_THAT(list.shape(), ElementsAre(3));
    // `shift` takes from the front and `pop` from the back: [1, 2, 3] gives 1, then 3, then 2, and
    // then both give unset values.
    EXPECT_EQ(to_i64(list.shift()), 1);
    EXPECT_EQ(to_i64(list.pop()), 3);
    EXPECT_EQ(to_i64(list.pop()), 2);
    EXPECT_FALSE(list.pop().is_set());
    EXPECT_FALSE(list.shift().is_set());
}

TEST(Array, RefusesSizesBeforeItTakesMemory) {
    EXPECT_FALSE(make_filled_array({std::size_t(1) << 40}, 0).is_set());
    // The product is 2^64, which wraps to 0 in 64 bits, so a check of the product alone would let
    // it pass.
    EXPECT_FALSE(make_filled_array({std::size_t(1) << 32, std::size_t(1) << 32}, 0).is_set());
    EXPECT_FALSE(make_filled_array({0, std::size_t(1) << 40}, 0).is_set());  // its text would still be endless
    EXPECT_EQ(make_filled_array({3, 0}, 0).as<Array>().size(), 0);
    // The shape asks for 4 elements and there are 3.
    EXPECT_FALSE(make_array({1, 2, 3}, {2, 2}).is_set());
}

TEST(Array, FillsElementsThatShareNothing) {
    const GameValue nested = make_object({{"place", make_object({{"x", 1}})}});
    const GameValue array = make_filled_array({2}, nested);
    // The change is made two levels down, so it would show in both elements if the filling were
    // copied less than deeply.
    array.as<Array>().get(0).as<Object>().get("place").as<Object>().set("x", 2);
    EXPECT_EQ(display(array), "[{place: {x: 2}}, {place: {x: 1}}]");
}

TEST(Object, KeepsItsFields) {
    const GameValue value = make_object({}, "Point");
    auto& object = value.as<Object>();
    object.set("x", 1);
    object.set("x", 2);
    EXPECT_EQ(object.size(), 1);
    EXPECT_FALSE(object.get("X").is_set());
    // In any case "X" finds x as long as there is no exact match. Once X is a field of its own, it
    // wins over x.
    EXPECT_EQ(to_i64(object.get_any_case("X")), 2);
    object.set("X", 3);
    EXPECT_EQ(to_i64(object.get_any_case("X")), 3);

    for (int i = 0; i < 100; ++i) object.set("field" + std::to_string(i), i);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(to_i64(object.get("field" + std::to_string(i))), i);
    // The hundred new fields and both x and X.
    EXPECT_EQ(object.size(), 102);
    EXPECT_FALSE(object.get("field100").is_set());
    EXPECT_EQ(copy_value(value).as<Object>().class_name, "Point");
}

TEST(Object, FindsNamesOfAllScriptsInAnyCase) {
    for (const int others : {0, 20}) {  // many names are looked up otherwise
        const GameValue value = make_object({{"Höhe", 1}, {"émile", 2}, {"имя", 3}, {"STRASSE", 4}, {"ab", 5}});
        auto& object = value.as<Object>();
        for (int i = 0; i < others; ++i) object.set("field" + std::to_string(i), 0);
        for (const auto& [name, wanted] : std::initializer_list<std::pair<const char*, int>>{
                 {"HÖHE", 1}, {"Émile", 2}, {"ИМЯ", 3}, {"Straße", 4}, {"AB", 5}, {"hohe", 0}, {"ä", 0}})
            EXPECT_EQ(to_i64(object.get_any_case(name)), wanted) << name;
        // This writes to the field that is there under another case, whereas `set` with a new
        // spelling adds a field.
        object.set_any_case("ИМЯ", 6);
        EXPECT_EQ(to_i64(object.get("имя")), 6);
        object.set("ÜBER", 7);
        EXPECT_EQ(to_i64(object.get_any_case("über")), 7);
    }
}

TEST(Object, FindsFieldsByHabit) {
    const GameValue point = make_object({{"X", 1}, {"Y", 2}}), other = make_object({{"y", 3}, {"X", 4}, {"Z", 5}}),
                    empty = make_object();
    // The habits start at 7, beyond the fields of every object here, and at 0, where neither
    // object has its Y. A habit may speed up a lookup but must not change what it finds.
    Object::Habit x{7}, y{0};
    const auto read = [](const GameValue& object, std::string_view name, Object::Habit& habit) {
        const Object::InPlace fields(object.as<Object>());
        const GameValue* field = fields.find(name, habit);
        return field ? to_i64(*field) : -1;
    };
    // The second round begins with the habits that the last lookups of the first have left, taken
    // from objects with another layout.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(read(point, "X", x), 1);
        EXPECT_EQ(read(other, "X", x), 4);
        EXPECT_EQ(read(point, "Y", y), 2);
        EXPECT_EQ(read(other, "Y", y), 3);
        EXPECT_EQ(read(empty, "Y", y), -1);
    }
}

TEST(Copies, ShareOnlyWhatTheyShould) {
    const GameValue inner = make_list({1}), outer = make_list({inner, 2});
    // `same` is the same list and sees both changes. `one_level` has its own outer list but shares
    // the inner one, so it sees the 9 and not the 3. `deep` sees neither.
    const GameValue same = outer, one_level = copy_value(outer), deep = deep_copy(outer);
    outer.as<Array>().set(1, 3);
    inner.as<Array>().set(0, 9);
    EXPECT_EQ(display(same), "[[9], 3]");
    EXPECT_EQ(display(one_level), "[[9], 2]");
    EXPECT_EQ(display(deep), "[[1], 2]");

    // The copy of a view owns its elements and is an array like others.
    const GameValue part = copy_value(numbers(6, {2, 3}).as<Array>().slice(Index{1}));
    EXPECT_FALSE(part.as<Array>().is_view());
    EXPECT_EQ(display(part), "[4, 5, 6]");
}

/// An array and an object that hold each other.
GameValue ring() {
    // The list needs a slot for the object before there is an object, so a 0 stands there until
    // the next line closes the ring.
    const GameValue array = make_list({1, 0}), object = make_object({{"list", array}});
    array.as<Array>().set(1, object);
    return array;
}
void open(const GameValue& ring) { ring.as<Array>().set(1, 0); }  // else nothing ever frees it

TEST(SelfHoldingValues, EndInEveryWalk) {
    const GameValue one = ring(), other = ring();
    // Each walk has its own mark for a container that it is already inside of: `display` and the
    // debugger's text write dots, JSON gets null. The call of `to_net_value` just has to return.
    EXPECT_EQ(display(one), "[1, {list: [...]}]");
    EXPECT_EQ(value_display_text(one), "[1, {list: [1, {...}]}]");
    EXPECT_EQ(*serialize(one), R"([1,{"list":null}])");
    to_net_value(one);
    EXPECT_TRUE(equals(one, other));
    const GameValue copy = deep_copy(one);
    copy.as<Array>().set(0, 2);
    EXPECT_EQ(display(copy), "[2, {list: [...]}]");
    EXPECT_EQ(display(one), "[1, {list: [...]}]");
    EXPECT_FALSE(equals(one, copy));
    // The deep copy is a ring of its own, so it must be opened as well.
    for (const GameValue& value : {one, other, copy}) open(value);
}

TEST(SelfHoldingValues, MayBeDeeperThanTheStack) {
    const auto chain = [] {
        // With 200,000 levels, a walk or a destructor that calls itself for each level could use
        // up the stack.
        GameValue last = make_list({});
        for (int i = 0; i < 200'000; ++i) last = make_list({std::move(last)});
        return last;
    };
    const GameValue one = chain(), other = deep_copy(one);
    EXPECT_TRUE(equals(one, other));
    // After 1000 opening brackets `display` stops going deeper. JSON can't be cut like that and is
    // refused.
    EXPECT_EQ(display(one).substr(1000, 5), "[...]");
    EXPECT_FALSE(serialize(one));
}

TEST(SelfHoldingValues, NeverShowMoreThanFits) {
    GameValue tree = std::string(1'000'000, 'x');
    for (int i = 0; i < 60; ++i) tree = make_list({tree, tree});  // 2^60 leaves in 60 lists
    EXPECT_FALSE(serialize(tree));
    EXPECT_FALSE(add("", tree).is_set());
    // Copying and comparing can finish only if they handle a shared list once instead of once for
    // each way to it.
    EXPECT_TRUE(equals(tree, deep_copy(tree)));
}

TEST(Containers, AreSafeBetweenThreads) {
    const GameValue list = make_list({}), object = make_object();
    // The lambda captures handles, so all three threads work on the same list and object.
    const auto work = [list, object](int thread) {
        for (int i = 0; i < 2000; ++i) {
            list.as<Array>().push(make_list({i}));
            list.as<Array>().get(i / 2);
            object.as<Object>().set("field" + std::to_string(thread * 7 + i % 20), list.as<Array>().get(0));
            object.as<Object>().get("field3");
        }
    };
    { std::jthread one(work, 1), two(work, 2), three(work, 3); }
    // The threads were joined at the end of their block. Each pushed 2000 lists, and their names
    // run from field7 to field26, field14 to field33 and field21 to field40, together 34 different
    // ones.
    EXPECT_EQ(list.as<Array>().size(), 6000);
    EXPECT_EQ(object.as<Object>().size(), 34);
}

}  // namespace

}  // namespace vorex
