// Behaviours made of commands are those of BEHAVIOR blocks.
#include <gmock/gmock.h>

#include <set>

#include "tests/ops/stage.h"

namespace vorex::ops {
namespace {

// The cases use HERO and ship, so the script and the BASIC block both have to run after these
// lines.
constexpr const char* scenery = "LOADIMG \"hero.ase\", \"HERO\" : ship = MUTATION((0, 0), (10, 5))\n";

// Defines a behavior from a script and returns the outcome of that run. The behavior is taken by
// value because its commands are filled in here. Its default name has to be the one in the BASIC
// block of the first test, as the two states are compared whole.
Outcome define(std::string_view commands, GivenBehavior behavior = {"made"}) {
    const auto script = [&](ExecContext& context) -> Result<GameValue> {
        // Read while the program runs, when the scenery has already given ship its value.
        behavior.commands = read_calls(commands, context);
        // A refused command leaves the script here, before it returns a value, and turns up as the
        // outcome's refusal.
        TRY(behavior_from_commands(context, behavior));
        return GameValue::unset();
    };
    return perform({scenery + std::string("CALL SCRIPT()"), script});
}

TEST(Behaviors, GetEveryOptionOfEveryCommand) {
    // The two notations differ in order and wording. brotate(90, 30, start=10) has the target and
    // the duration first where BASIC says 10 TO 90 DURATION 30, and clockwise=False is the word
    // COUNTERCLOCKWISE. seek_first=True is a bare SEEKFIRST, while a number such as 1.5 gives its
    // SPEED too. A param called pace or @pace ends up as @pace either way.
    const std::pair<const char*, const char*> cases[] = {
        {"bvelocity(1, 2, 3); bvelocity(y=2, x=1)", "BVELOCITY 1, 2, 3 : BVELOCITY 1, 2"},
        {"bacceleration(1, 2, 3); bimpulse(4, 5, 6)", "BACCELERATION 1, 2, 3 : BIMPULSE 4, 5, 6"},
        {"bfriction(1, 2, 3); bbounce(4, 5, 6)", "BFRICTION 1, 2, 3 : BBOUNCE 4, 5, 6"},
        {"bstop(); bgravity(2); bblink(3); bshake(4)", "BSTOP : BGRAVITY 2 : BBLINK 3 : BSHAKE AMPLITUDE 4"},
        {"brotate(90, 30, start=10, origin=(0.5, 1), loop=True)", "BROTATE 10 TO 90 DURATION 30 ORIGIN (0.5, 1) LOOP"},
        {"balpha(1, 0, 30, loop=True); belevate(2, 3, 4, loop=True)",
         "BALPHA 1 TO 0 DURATION 30 LOOP : BELEVATE 2 TO 3 DURATION 4 LOOP"},
        {"bscale(1, 2, 3, 4, 5, loop=True)", "BSCALE 1, 2 TO 3, 4 DURATION 5 LOOP"},
        {"bflipx(True); bflipy(False); borigin(0.5, 1)", "BFLIPX ON : BFLIPY OFF : BORIGIN 0.5, 1"},
        {"bmove(1, 2, 3, absolute_x=True); bmove(1, 2, 3, absolute_y=True); bmove(1, 2, 3, absolute_z=True)",
         "BMOVE ABSOLUTEX 1, 2, 3 : BMOVE 1, ABSOLUTEY 2, 3 : BMOVE 1, 2, ABSOLUTEZ 3"},
        {"path([(0, 0), [10, 0, 5]], absolute=True, speed=3, loop=True, seek_first=True)",
         "PATH ABSOLUTE (0, 0), (10, 0, 5) SPEED 3 LOOP SEEKFIRST"},
        {"path(ship, pingpong=True, seek_first=False)", "PATH @ship PINGPONG"},
        {"bfollow(1, 2, speed=3, elevation=4, seek_first=1.5)",
         "BFOLLOW 1 DISTANCE 2 SPEED 3 ELEVATION 4 SEEKFIRST SPEED 1.5"},
        {"borbit(40, center=(1, 2), start_angle=3, speed=4, clockwise=False, decay=5, axis=(0, 1, 0), seek_first=6)",
         "BORBIT (1, 2) DISTANCE 40 STARTANGLE 3 SPEED 4 COUNTERCLOCKWISE DECAY 5 AXIS (0, 1, 0) SEEKFIRST SPEED 6"},
        {"borbit(40, center_sprite=0)", "BORBIT SPRITE 0 DISTANCE 40"},
        {"borbit(40, center=(1, 2), decay=5)", "BORBIT (1, 2) DISTANCE 40 DECAY 5"},
        {"boscillate(1, 2, 3, speed=4, decay=5, phase=6, persistent=True)",
         "BOSCILLATE AMPLITUDE 1, 2, 3 SPEED 4 DECAY 5 PHASE 6 PERSISTENT"},
        {R"(bimage("HERO", 2))", R"(BIMAGE "HERO", 2)"},
        {R"(bshader("Glow", param="@amount", start=1, to=2, duration=3, loop=True))",
         R"(BSHADER "Glow" @amount = 1 TO 2 DURATION 3 LOOP)"},
        {R"(animate("HERO", [2, 1], framerate=8, events_on=[1], auto_bbox="feet", noloop=True))",
         R"(ANIMATE "HERO", 2, 1 EVENTSON(1) AUTOBBOX "feet" FRAMERATE 8 NOLOOP)"},
        {R"(animate("HERO", framerate_of_sprite=True, auto_bbox=True))",
         R"(ANIMATE "HERO" AUTOBBOX FRAMERATE OFSPRITE)"},
        {R"(bmove({@variance: 1, low: 2, high: 3}, {@varianceint: 4, low: -1, high: 1, nonzero: True}))",
         "BMOVE 1 VARIANCE(2, 3), 4 VARIANCEINT(-1, 1, NONZERO)"},
        {R"(bmove({@param: "@pace", default: 3}, {@param: "pace", default: 5}); bimage({@param: "look", default: "HERO"});
            borbit(1, center={@param: "sun", default: [1, 2]}))",
         R"(BMOVE @pace = 3, @pace = 5 : BIMAGE @look = "HERO" : BORBIT @sun = (1, 2) DISTANCE 1)"},
    };
    // Holds entries such as "bvelocity x". A command without parameters, such as bstop, adds
    // nothing, so this check doesn't ask for it.
    std::set<std::string> unseen;
    for (const BehaviorCommandSpec& command : behavior_command_table())
        for (const OpParam& parameter : command.parameters)
            unseen.insert(std::string(command.name) + ' ' + std::string(parameter.name));

    for (const auto& [commands, basic] : cases) {
        SCOPED_TRACE(commands);
        const Outcome made = define(commands);
        // Measuring against a block, not a fixed text, keeps the cases valid when the wording of
        // the state changes.
        const Outcome wanted = perform({scenery + std::string("BEHAVIOR \"made\"\n") + basic + "\nEND BEHAVIOR"});
        EXPECT_EQ(made.refusal, "");
        EXPECT_EQ(made.reports, wanted.reports);
        EXPECT_EQ(made.state, wanted.state);
    }
    // read_calls needs the context of a running program, so the parameters are struck off inside a
    // script of their own, which defines nothing.
    const auto note_given = [&](ExecContext& context) -> Result<GameValue> {
        for (const auto& one : cases)
            for (const Written& call : read_calls(one.first, context)) {
                const auto& command = *std::ranges::find(behavior_command_table(), call.name, &Signature::name);
                // Positional values fill the parameters from the front: bvelocity(1, 2, 3) has
                // three of them, so the first three parameters are struck off.
                for (const OpParam& parameter : command.parameters.first(call.positional.size()))
                    unseen.erase(call.name + ' ' + std::string(parameter.name));
                // Named values go by name whatever their order, as in bvelocity(y=2, x=1).
                for (const auto& named : call.named) unseen.erase(call.name + ' ' + named.first);
            }
        return GameValue::unset();
    };
    perform({"CALL SCRIPT()", note_given});
    // A parameter added to the command table fails here, by name, until a case gives it.
    EXPECT_THAT(unseen, testing::IsEmpty());
}

TEST(Behaviors, EndWithTheirHandlersAndBeginWithWhatTheyInclude) {
    // The pattern fixes the order in the state: the command itself, then the handler for the
    // collision, then the one for after it.
    EXPECT_THAT(define("bstop()", {.name = "made", .on_collision = "HIT", .after_collision = "BOUNCED"}).state,
                testing::ContainsRegex("BStop.*On.*HIT.*After.*BOUNCED"));
    // Nothing defines "other", so including it has to come back as a report of the program, and
    // the text shows that the include was looked at.
    EXPECT_THAT(define("bstop()", {.name = "made", .includes = {"other"}}).reports, testing::StartsWith("BEHAVIOR: "));
}

TEST(Behaviors, AreNotDefinedWhenACommandIsRefused) {
    // Upper and lower case count in command names, so BVelocity is unknown although bvelocity
    // exists. framerate_of_sprite=False is treated like no framerate at all. The shader's param,
    // start, to and duration go together, so loop alone is refused with the same words as the
    // other three without param.
    const std::pair<const char*, const char*> cases[] = {
        {"bstop(); BVelocity(1, 2)", "there is no behavior command called BVelocity"},
        {"bvelocity(1)", R"(bvelocity() is missing its "y" argument (a value))"},
        {"bstop(1)", "bstop() takes at most 0 positional arguments (1 given)"},
        {R"(balpha(1, 0, 9, loop="yes"))", "balpha(): loop must be True or False, not text"},
        {R"(bgravity("2"))", "strength is a number, vorex.param(...), vorex.variance(...) or vorex.varianceint(...)"},
        {R"(bgravity({@param: "g", default: "2"}))", "strength: a number parameter's default is a number"},
        {"borbit(1, center=(1, 2, 3, 4))", "center is (x, y), a list of numbers, or vorex.param(...)"},
        {R"(borbit(1, axis={@param: "a"}))", "axis: a point parameter's default is (x, y)"},
        {"bimage(1)", "image is text or vorex.param(...)"},
        {"path((1, 2))", "path(): points is a list of (x, y) points, or a vorex.Mutation"},
        {"path([[1, 2, 3, 4]])", "path(): each point is (x, y) or (x, y, z)"},
        {"borbit(1, center=(1, 2), center_sprite=0)",
         "borbit(): center= and center_sprite= are alternatives: give one"},
        {R"(bshader("Glow", loop=True))",
         "bshader(): animating a parameter takes param=, start=, to= and duration= together"},
        {R"(bshader("Glow", start=0, to=1, duration=2))",
         "bshader(): animating a parameter takes param=, start=, to= and duration= together"},
        {R"(animate("HERO", framerate_of_sprite=False))",
         "animate() needs framerate= (frames per second) or framerate_of_sprite=True"},
        {R"(animate("HERO", framerate=1, framerate_of_sprite=True))",
         "animate(): framerate= and framerate_of_sprite= are alternatives: give one"},
        {R"(animate("HERO", framerate=1, auto_bbox=1.5))", "animate(): auto_bbox is True or a slice's name"},
    };
    // The scenery leaves a state of its own, so a refused definition is held against this and not
    // against an empty state.
    const Outcome untouched = perform({scenery});
    for (const auto& [commands, message] : cases) {
        const Outcome outcome = define(commands);
        EXPECT_EQ(outcome.refusal, message);
        // In the first case bstop() is accepted and the second command is refused, so this also
        // shows that no half of a behavior stays behind.
        EXPECT_EQ(outcome.state, untouched.state);
    }
}

}  // namespace
}  // namespace vorex::ops
