// A small game to test the world with: sprites of 32 × 32 pixels at (0, 0), owned by the host's program.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "vorexcore/world/boundaries.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"
#include "vorexcore/world/turn.h"

namespace vorex {

using Cmd = BehaviorCmd;
using Places = std::vector<std::pair<double, double>>;

inline VariantValue n(double value) { return VariantValue::Fixed{value}; }
inline VariantValue parameter(const char* name, double otherwise) { return VariantValue::ParamRef{name, otherwise}; }
inline TextValue text(const char* value) { return TextValue::Fixed{value}; }

inline BehaviorCmd velocity(double x, double y) { return Cmd::BVelocity{n(x), n(y), {}}; }
inline BehaviorCmd acceleration(double x, double y) { return Cmd::BAcceleration{n(x), n(y), {}}; }
inline BehaviorCmd impulse(double x, double y) { return Cmd::BImpulse{n(x), n(y), {}}; }
inline BehaviorCmd bounce(double x, double y) { return Cmd::BBounce{n(x), n(y), {}}; }
inline BehaviorCmd on_collision(const char* handler = "HIT") { return Cmd::Collision{CollisionPhase::On, handler}; }

inline Boundary wall(const char* tag, double x1, double y1, double x2, double y2) {
    return {.tag = tag, .x1 = x1, .y1 = y1, .x2 = x2, .y2 = y2, .solid = true};
}

/// Reads constants, and whatever `defer` makes of the rest.
struct Reader : PatternReader {
    // Without a function of the test's own, whatever isn't constant becomes a null pointer.
    std::function<DeferredPointer(const saved::Expr&)> make = [](auto&) { return nullptr; };
    DeferredPointer defer(const saved::Expr& value) override { return make(value); }
    const std::vector<PatternStep>* branch(const PatternStep& step) override {
        // Takes the first branch without looking at its condition. The step must hold an If,
        // because the pointer from get_if isn't checked, and an If without branches makes at()
        // throw.
        return &step.value.get_if<PatternStep::If>()->branches.at(0).steps;
    }
};

/// What a handler gets, written like a game's author would see it.
inline std::string described(const CollisionRecord& record) {
    // Rounds to a whole number, halves away from zero, so 2.5 reads "3" and -0.4 reads "0" without
    // a sign.
    const auto whole = [](double number) { return std::to_string(std::lround(number)); };
    return std::to_string(record.index_a) + "," + std::to_string(record.index_b) + "," + record.tag_a + "," +
           record.tag_b + "," + std::string(edge_name(record.edge)) + "," + whole(record.impact_vx) + "," +
           whole(record.impact_vy);
}

/// Stands in for a program: notes what it is told and answers with fixed values.
struct Listener : ProgramTurn {
    // One log for events, collisions, rendering and refusals, so a test can check the order
    // between them too.
    std::vector<std::string> heard;
    std::vector<GfxCommand> sent;
    std::map<std::string, std::uint64_t> fired;
    // Every deferred value is 1 until a test puts its own function here; the deferred expression
    // itself is ignored.
    std::function<GameValue(SpriteId)> answer = [](SpriteId) { return 1; };
    bool ended = false;

    bool stopped() const override { return ended; }
    void fire_event(const std::string& name, SpriteId sprite, std::optional<std::uint32_t> frame, bool sync) override {
        // Sprite 1 at frame 4 reads "run(1,4)", without a frame "run(1)", and a synchronous event
        // ends in "!".
        heard.push_back(name + "(" + std::to_string(sprite) + (frame ? "," + std::to_string(*frame) : "") + ")" +
                        (sync ? "!" : ""));
        ++fired[name];
    }
    std::uint64_t times_fired(const std::string& event) const override {
        const auto found = fired.find(event);
        return found == fired.end() ? 0 : found->second;
    }
    void run_collision_handlers(const CollisionRecord& record) override {
        // Writes one entry per handler, so a record that names no handler leaves no trace in the
        // log.
        for (const auto& handler : record.handlers) heard.push_back(handler + ":" + described(record));
    }
    void run_render_callbacks() override { heard.push_back("render"); }
    GameValue value(const Deferred&, SpriteId sprite) override { return answer(sprite); }
    void send(GfxCommand command) override { sent.push_back(std::move(command)); }
    void now_at(const SourcePosition*) override {}
    void report_behavior(const std::string& name, const BehaviorRefusal&, SpriteId) override {
        heard.push_back("refused " + name);
    }
    void report_unknown_pattern(const std::string& name) override { heard.push_back("unknown " + name); }
};

// Fixture whose helpers act for program 0 unless given another slot; pin, reach and boundary have
// no such choice. An ASSERT inside a helper ends that helper and not the test, so the test's later
// lines still run after a failed setup.
class Game : public testing::Test {
protected:
    // Runs after each test body, even one that an ASSERT has cut short, and so checks changes that
    // no step followed.
    void TearDown() override { world.verify(); }
    void sprite(SpriteId id, double x = 0, double y = 0, const char* tag = "", ProgramSlot program = 0) {
        // The id must be new to the world: enabling a sprite that is already there doesn't count
        // as CREATED and fails here. A test that reuses an id has to remove the old sprite first.
        ASSERT_EQ(world.enable_sprite(program, id, {.x = x, .y = y}), SpriteWorld::Enabled::CREATED);
        set(
            id, [&](SpriteState& state) { state.tag = tag; }, program);
    }
    template <class Edit>
    void set(SpriteId id, Edit edit, ProgramSlot program = 0) {
        ASSERT_TRUE(world.change_sprite(program, id, edit));
    }
    void solid(SpriteId id, std::vector<std::string> tags = {}) {
        set(id, [&](SpriteState& state) {
            state.solidity = Solidity::SOLID;
            state.solid_tags = std::move(tags);
        });
    }
    // Defines the behavior and then gives it to the sprite; both calls return something empty on
    // success and the refusal otherwise. Calling this again with the same name replaces the
    // earlier definition.
    void behave(SpriteId id, std::vector<BehaviorCmd> commands, const char* name = "moves", ProgramSlot program = 0) {
        ASSERT_FALSE(world.define_behavior(program, name, {}, std::move(commands), {}));
        ASSERT_FALSE(world.add_behavior(program, id, name, {}));
    }
    // Ignores whether the sprite exists, unlike set(), because the random chain test also pins
    // sprites that aren't enabled. The same goes for reach().
    void pin(SpriteId id, Point target, double mix) {
        world.change_sprite(0, id, [&](SpriteState& state) { state.pin = {target, {mix}}; });
    }
    void reach(SpriteId id, Point target, const IkConstraint& how = SpriteIk{}.settings) {
        world.change_sprite(0, id, [&](SpriteState& state) { state.ik = {target, how}; });
    }
    void boundary(Boundary boundary) { world.add_boundaries(0, {std::move(boundary)}); }

    std::pair<double, double> place(SpriteId id) const {
        // A missing sprite stands at NaN, which equals nothing, so a comparison with an expected
        // place fails instead of passing by chance. Rounding to six decimals lets results such as
        // 5.4 be compared exactly.
        const auto at = world.world_transform(id).value_or(SpriteWorld::Transform{NAN, NAN, 0});
        return {std::round(at.x * 1e6) / 1e6, std::round(at.y * 1e6) / 1e6};
    }
    // A missing sprite reads as a default SpriteState here, so use place() where it matters that
    // the sprite is there.
    SpriteState state(SpriteId id) const { return world.sprite_state(id).value_or(SpriteState{}); }
    /// Where a sprite stands after each of the next steps.
    Places places(SpriteId id, int steps) {
        Places all;
        for (int i = 0; i < steps; ++i) {
            // The parameter hides the method of the same name, hence this->. Stepping comes before
            // reading, so the first entry is the place after one step and not the starting place.
            this->steps(1);
            all.push_back(place(id));
        }
        return all;
    }
    // Moves the world on, as ys() and places() do: calling xs() and then ys() reads two successive
    // stretches of time, not the same one twice.
    std::vector<double> xs(SpriteId id, int steps) {
        std::vector<double> all;
        for (const auto& [x, y] : places(id, steps)) all.push_back(x);
        return all;
    }
    std::vector<double> ys(SpriteId id, int steps) {
        std::vector<double> all;
        for (const auto& [x, y] : places(id, steps)) all.push_back(y);
        return all;
    }
    // Verifies after every step, so a broken state shows at the step that caused it rather than at
    // the end of the test.
    void steps(int count) {
        while (count-- > 0) {
            world.step();
            world.verify();
        }
    }
    std::vector<std::string> records(ProgramSlot program = 0) {
        std::vector<std::string> all;
        for (const auto& record : world.take_records(program).collisions) all.push_back(described(record));
        return all;
    }

    /// "a b" for sprites, "a tag edge" for a boundary.
    std::vector<std::string> collisions(bool with_boundaries = true) const {
        std::vector<std::string> all;
        // A negative b means that the other side is a boundary, which is known by its tag and edge
        // instead of a sprite id.
        for (const auto& one : world.collisions(with_boundaries))
            all.push_back(std::to_string(one.a) + " " + (one.b < 0 ? one.tag + " " + one.edge : std::to_string(one.b)));
        return all;
    }

    SpriteWorld world;
};

using testing::ElementsAre;
using testing::IsEmpty;

}  // namespace vorex
