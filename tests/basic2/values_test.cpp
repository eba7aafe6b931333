// Between the language's values and the runtime's.
#include "vorexcore/basic2/values.h"

#include <gmock/gmock.h>

#include <cmath>

#include "vorexbasic/value/cells.h"
#include "vorexcore/basic2/kept_values.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::basic2 {
namespace {

using namespace testing;

struct Conversions : Test {
    Value list(std::vector<Value> items) { return heap.new_array(items); }
    static Value range(std::int64_t from, std::int64_t to) { return {Kind::range, {from}, {to}}; }
    static Value pair(std::int64_t x, std::int64_t y) { return {Kind::pair, {x}, {y}}; }

    /// The runtime's kind and what comes back, or the reason.
    std::string there_and_back(const Value& value, Wanted wanted) {
        const auto converted = basic2_to_game_value(value, wanted);
        if (!converted) return converted.error();
        return std::string(kind_name(*converted)) + " " + value_to_text(game_value_to_basic2(heap, *converted));
    }
    Shape shape_of(const Value& value, Wanted wanted) {
        return basic2_to_game_value(value, wanted)->as<Array>().shape();
    }

    Heap heap;
};

TEST_F(Conversions, EveryKindThereAndBack) {
    using enum Wanted;
    const Value circle = heap.new_map();
    map_of(circle).set("self", circle);
    const struct {
        Value value;
        Wanted wanted;
        std::string_view outcome;
    } cases[] = {
        {2.0, anything, "FLOAT 2.0"},
        {INFINITY, anything, "a number that is not endless"},
        {new_text(""), yes_no, "INTEGER 1"},
        {Value(), anything, "something the engine can take, not NULL"},
        {range(1, 3), anything, "RANGE 1 ... 3"},
        {{Kind::real_range, {.real = 1.5}, {.real = 3}}, Wanted::list, "RANGE 1.5 ... 3.0"},
        {range(5, 1), Wanted::list, "ARRAY [5, 4, 3, 2, 1]"},
        {range(INT64_MIN, INT64_MAX), Wanted::list, "a value of at most 16777216 parts"},
        {new_vector(pair(1, 2), pair(3, 4)), anything, "RANGE (1, 2) -> (3, 4)"},
        {new_vector(pair(1, 2), new_coordinate(std::vector<Value>{1, 2, 3})), anything,
         "a vector between two coordinates of the same size"},
        {new_coordinate(std::vector<Value>{1, 2, 3.5}), anything, "COORDINATE (1.0, 2.0, 3.5)"},
        {this->list({pair(1, 2)}), shape, "MUTATION [(1, 2)]"},
        {this->list({1}), shape, "a list of (x, y) points"},
        {this->list({this->list({1, 2}), this->list({3, 4})}), anything, "ARRAY [[1, 2], [3, 4]]"},
        {heap.new_map({{"Name$", 1}, {"gone", Value()}}), anything, "OBJECT {name: 1}"},
        {circle, anything, "a value that does not hold itself"},
    };
    for (const auto& [value, wanted, outcome] : cases) EXPECT_EQ(there_and_back(value, wanted), outcome);
}

TEST_F(Conversions, OnlyRowsThatAreAlikeMakeDimensions) {
    const Value row = list({1, 2}), grid = list({row, row, row});
    EXPECT_THAT(shape_of(grid, Wanted::anything), ElementsAre(3, 2));
    EXPECT_THAT(shape_of(grid, Wanted::list), ElementsAre(3));
    EXPECT_THAT(shape_of(list({row, list({1})}), Wanted::anything), ElementsAre(2));
    EXPECT_THAT(shape_of(list({row, list({1, row})}), Wanted::anything), ElementsAre(2));
}

TEST_F(Conversions, ASmallValueThatStandsForAHugeOneIsRefused) {
    Value doubled = list({1});
    for (int times = 0; times < 60; ++times) doubled = list({doubled, doubled});
    EXPECT_EQ(there_and_back(doubled, Wanted::anything), "a value of at most 16777216 parts");
}

TEST_F(Conversions, AKeptValueGoesAfterItsTicket) {
    KeptValues kept;
    const Value value = list({});
    const std::size_t number = kept.keep(value).number;
    EXPECT_EQ(kept.keep(1).number, number);
    EXPECT_EQ(value.first.cell->holders, 1u);
}

}  // namespace
}  // namespace vorex::basic2
