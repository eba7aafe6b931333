// What a language that only has values can make the engine do.
#include <gmock/gmock.h>

#include <atomic>

#include "tests/support/program.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/host/blocks.h"
#include "vorexcore/host/sprites/behavior_commands.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

Result<BehaviorCmd> command(std::string_view name, const TestProgram::Arguments& arguments, BehaviorParams& defaults) {
    std::vector<Operand> operands;
    for (const auto& [key, value] : arguments) operands.push_back({.name = find_name(key), .given = value});
    return make_behavior_command(name, operands, defaults);
}

TEST(ValuesAlone, RunSpritesASavedPatternABehaviorAndATimer) {
    TestProgram saving, game;
    ASSERT_TRUE(define_pattern(*saving.context, "route", {},
                               {{PatternRunStep::Behavior{.name = "walk", .duration = 2.0}},
                                {PatternRunStep::Command{PatternRunStep::Command::RETAG, "arrived"}}},
                               false));
    saving.operate("save_pattern", {{"name", "route"}, {"filename", "route.json"}});
    game.add_file("route.json", saving.file("route.json"));

    BehaviorParams defaults;
    const auto walk = command("bmove", {{"x", param_marker("@step", 1)}, {"y", 0}}, defaults);
    ASSERT_TRUE(define_behavior(*game.context, "walk", {}, {*walk}, defaults));
    game.operate("load_pattern", {{"filename", "route.json"}});
    game.operate("newimage", {{"width", 8}, {"height", 8}, {"color", 1}, {"name", "hero"}});
    const GameValue id = game.operate("reserve_sprite");
    game.operate("set_sprite", {{"id", id}, {"x", 10}, {"y", 20}, {"image", "hero"}});
    game.operate("set_sprite", {{"id", id}, {"pattern", "route"}, {"pattern_params", make_object({{"STEP", 5}})}});
    ASSERT_EQ(game.reported(), "");
    EXPECT_EQ(game.ticks(6), "");
    EXPECT_EQ(game.sprite(to_i64(id)).x, 20);
    EXPECT_EQ(game.sprite(to_i64(id)).tag, "arrived");

    const auto sum = std::make_shared<std::atomic<std::int64_t>>();
    game.define("TICK", 1, [sum](ExecContext&, std::vector<GameValue> given) { return *sum += to_i64(given[0]); });
    game.operate("call_timer",
                 {{"callback", "tick"}, {"interval", 1}, {"unit", "Milliseconds"}, {"args", make_list({7})}});
    EXPECT_TRUE(eventually([&] { return *sum >= 21; }));
    game.operate("stop_timer");
    EXPECT_EQ(game.reported(), "");
}

TEST(ValuesAlone, CannotWorkOutTheExpressionsOfAPattern) {
    struct Variable : Deferred {
        GameValue value(ExecContext&, SpriteId) const override { return 0; }
        std::optional<saved::Expr> saved() const override { return saved::Expr::Var{"N"}; }
    };
    TestProgram game;
    define_pattern(*game.context, "p", {}, {{PatternRunStep::WaitFor{std::make_shared<Variable>(), {}}}}, false);
    game.operate("save_pattern", {{"name", "p"}, {"filename", "p.json"}});
    game.operate("load_pattern", {{"filename", "p.json"}});
    EXPECT_THAT(game.reported(), StartsWith("LOAD PATTERN: The pattern holds expressions"));
}

TEST(ValuesAlone, RegisterCallbacksUnderTheChecksOfBasic) {
    const auto guard = [](const char* word) {
        return std::pair<std::string_view, GameValue>("guard", make_list({word}));
    };
    const struct {
        const char* operation;
        TestProgram::Arguments arguments;
        const char* report;
    } cases[] = {
        {"call_timer", {{"callback", "F"}, {"interval", 1}, guard("once")}, "CALL TIMER: GUARD(ONCE) has no meaning"},
        {"call_timer", {{"callback", "F"}, {"interval", -1}}, "CALL TIMER: The interval must be"},
        {"call_render", {{"callback", "nobody"}}, "CALL: Undefined SUB for CALL RENDER: NOBODY"},
        {"call_thread", {{"callback", "abs"}}, "CALL: CALL THREAD requires a BASIC SUB, not native function: ABS"},
        {"call_event", {{"callback", "F"}, {"event", "e"}, guard("later")}, "CALL EVENT: Unknown GUARD flag: LATER"},
        {"call_render", {{"callback", "F"}, guard("host"), {"guard_fails", true}}, "CALL RENDER: GUARD(HOST)"},
        {"call_host", {{"callback", "F"}, {"id", "h"}}, "CALL HOST: CALL HOST requires multiplayer mode"},
        {"set_state", {{"name", "nowhere"}}, "SET STATE: "},
        {"savetext", {{"filename", "../out"}, {"text", "x"}}, "SAVETEXT: "},
    };
    for (const auto& [operation, arguments, report] : cases) {
        TestProgram game;
        game.define("F", 0, [](ExecContext&, std::vector<GameValue>) { return 0; });
        game.operate(operation, arguments);
        EXPECT_THAT(game.reported(), StartsWith(report));
        EXPECT_TRUE(game.program.render_callbacks->all().empty());
    }
}

TEST(ValuesAlone, FireEventsWithTheirArguments) {
    TestProgram host(TestProgram::on_server);
    host.define("KEEP", 2, [](ExecContext& context, std::vector<GameValue> given) {
        context.assign_by_name("KEPT", display(given[0]) + display(given[1]));
        return 0;
    });
    host.context->assign_by_name("KEPT", "");
    host.operate("call_event", {{"callback", "KEEP"}, {"event", "mine"}, {"local", true}});
    host.operate("call_event", {{"callback", "KEEP"}, {"event", "hit"}});
    EXPECT_FALSE(host.program.events->has("mine"));
    host.operate("event", {{"name", "HIT"}, {"args", make_list({"a", 2})}});
    EXPECT_TRUE(eventually([&] { return host["KEPT"] == "a2"; }));
    host.operate("event", {{"name", "hit"}, {"target", "Client"}, {"slot", 999}});
    EXPECT_THAT(host.reported(), StartsWith("EVENT CLIENT n: "));
}

TEST(ValuesAlone, DrawInsideWithBlocks) {
    TestProgram game;
    {
        const WithLayer layer(*game.context, 3);
        const WithRoom room(*game.context, "cave");
        game.operate("pset", {{"at", coordinate(1, 2)}});
        EXPECT_THAT(game.sent(), HasSubstr("\"layer\":3"));
        EXPECT_EQ(game.context->with_room(), "cave");
    }
    EXPECT_EQ(game.context->drawing.current_layer, 0);
    EXPECT_FALSE(game.context->with_room());
}

TEST(ValuesAlone, AskAScriptWhereItIsOnlyForAReport) {
    TestProgram game;
    struct Script final : Locator {
        SourcePosition position() const override { return ++asked, at; }
        SourcePosition at;
        mutable int asked = 0;
    } script;
    script.at = {game.program.file_name("main.lua"), 12};
    game.context->locator = &script;
    game.operate("enable_sprite", {{"id", 1}});
    EXPECT_EQ(script.asked, 0);
    game.operate("sprite_reset", {{"id", 2}});
    EXPECT_EQ(game.last_error().file, "main.lua");
    EXPECT_EQ(game.last_error().line, 12u);
}

TEST(BehaviorCommands, AreMadeOfValuesOrRefused) {
    const GameValue square = make_array({0, 0, 4, 5}, {2, 2});
    const struct {
        const char* name;
        TestProgram::Arguments arguments;
        const char* outcome;
    } cases[] = {
        {"bshake", {{"amplitude", varianceint_marker(1, -2.7, 2, true)}}, R"("low":-2,"high":2,"nonzero":true)"},
        {"path", {{"points", square}}, R"("points":[[0.0,0.0],[4.0,5.0]],"speed")"},
        {"path", {{"points", make_list({coordinate(0, 0), make_list({1, 2, 3})})}}, R"("elevations":[0.0,3.0])"},
        {"borbit", {{"distance", 4}}, R"("clockwise":true)"},
        {"animate", {{"image", "a"}, {"framerate", 8}, {"auto_bbox", "feet"}}, R"("auto_bbox":true)"},
        {"bshader", {{"shader", "s"}, {"param", "@amount"}}, R"("param":"AMOUNT")"},
        {"BVelocity", {}, "there is no behavior command called BVelocity"},
        {"bvelocity", {{"x", 1}}, "bvelocity() is missing its \"y\" argument"},
        {"bblink", {{"rate", "4"}}, "rate is a number, vorex.param(...), vorex.variance(...) or"},
        {"bblink", {{"rate", param_marker("r", "4")}}, "rate: a number parameter's default is a number"},
        {"borbit", {{"distance", 4}, {"center", coordinate({1, 2, 3, 4})}}, "center is (x, y), a list of numbers"},
        {"borbit", {{"distance", 4}, {"axis", param_marker("a", 0)}}, "axis: a point parameter's default is (x, y)"},
        {"bimage", {{"image", 4}}, "image is text or vorex.param(...)"},
        {"path", {{"points", make_list({1, 2})}}, "path(): each point is (x, y) or (x, y, z)"},
    };
    for (const auto& [name, arguments, outcome] : cases) {
        BehaviorParams defaults;
        const auto made = command(name, arguments, defaults);
        EXPECT_THAT(made ? record::to_json(*made) : made.error(), HasSubstr(outcome));
    }
}

TEST(BehaviorCommands, KeepTheFirstDefaultOfAParameter) {
    BehaviorParams defaults;
    ASSERT_TRUE(command("borigin", {{"x", param_marker("@speed", 3)}, {"y", param_marker("Speed", 5)}}, defaults));
    ASSERT_THAT(defaults, ElementsAre(testing::Key("SPEED")));
    EXPECT_EQ(defaults["SPEED"].value.get_if<ParamValue::Number>()->value, 3);
}

}  // namespace
}  // namespace vorex
