// Who sees which sprite and which layer, and where.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <regex>
#include <set>

#include "party.h"
#include "vorexcore/world/basics.h"
#include "vorexcore/world/sprite.h"
#include "vorexcore/world/step_result.h"

namespace vorex {
namespace {

using C = GfxCommand;

TEST(Rooms, showTheirSpritesToThoseInThem) {
    // Each row names the program, its statement, and all that Ann and then Bob hear of it. A row
    // without the last two, such as entering "red" a second time, must leave both in silence. Room
    // names differ by case: in "Red" Bob gets no hero, in "red" he gets it at (30, 40), where the
    // move left it, not at (10, 20), where it was set.
    play({
        {1, R"(SET ROOM "red")", "players 1:red:0 2::0", "players 1:red:0 2::0"},
        {1, R"(SET ROOM "red")"},
        {0, R"(SET SPRITE 8, 1, 2, "tree")", "SetSprite 8 (1, 2)", "SetSprite 8 (1, 2)"},
        {0, R"(SET SPRITE 7, 10, 20, "hero" SYNC("red"))", "SetSprite 7 (10, 20)", ""},
        {0, "MOVE SPRITE 7, (30, 40)", "MoveSprite 7 (30, 40)", ""},
        {2, R"(SET ROOM "Red")", "players 1:red:0 2:Red:0", "players 1:red:0 2:Red:0"},
        {2, R"(SET ROOM "red")", "players 1:red:0 2:red:0", "SetSprite 7 (30, 40); players 1:red:0 2:red:0"},
        {1, R"(SET ROOM "_global")", "DisableSprite 7; players 1:_global:0 2:red:0", "players 1:_global:0 2:red:0"},
        {0, "MOVE SPRITE 8, (3, 4)", "MoveSprite 8 (3, 4)", "MoveSprite 8 (3, 4)"},
    });
}

TEST(Rooms, letAPlayerTakeTheirSpritesAlong) {
    // The sprite follows Ann although its SYNC named "red". She hears it disabled and set anew at
    // each change of room, while Bob, who stays in "blue", hears it come and later go. The last
    // row sets it at (7, 8), so a move made in one room holds in the next.
    play({
        {1, R"(SET ROOM "red")", "players 1:red:0 2::0", "players 1:red:0 2::0"},
        {2, R"(SET ROOM "blue")", "players 1:red:0 2:blue:0", "players 1:red:0 2:blue:0"},
        {1, R"(SET SPRITE 1, 5, 6, "ann" SYNC("red"))", "SetSprite 1 (5, 6)", ""},
        {1, R"(SET ROOM "blue")", "DisableSprite 1; SetSprite 1 (5, 6); players 1:blue:0 2:blue:0",
         "SetSprite 1 (5, 6); players 1:blue:0 2:blue:0"},
        {1, "MOVE SPRITE 1, (7, 8)", "MoveSprite 1 (7, 8)", "MoveSprite 1 (7, 8)"},
        {1, R"(SET ROOM "red")", "DisableSprite 1; SetSprite 1 (7, 8); players 1:red:0 2:blue:0",
         "DisableSprite 1; players 1:red:0 2:blue:0"},
    });
}

/// The state alone, with Ann in the room "red" and Bob in "blue". Its world moves only when a test says so.
class Seeing : public testing::Test {
protected:
    // Ann gets slot 1 and Bob slot 2, and the tests write these as plain numbers. What joining has
    // sent is thrown away at the end, so that a test hears just what it causes itself.
    Seeing() {
        join(ann, "red"), join(bob, "blue");
        heard(ann), heard(bob);
    }
    void join(Listening& client, const std::string& room) {
        const ProgramSlot slot = state.add_player({}, client.outbox).value();
        state.send_join_messages(slot);
        state.set_room(slot, room);
    }
    /// Of graphics only.
    std::string heard(Listening& client) {
        // The marker goes in behind all that the outbox already holds, which gives `until` an end
        // to find even if nothing else was sent.
        client.outbox->put(websocket::make_message(websocket::Opcode::text, "so far"));
        // Graphics begin with a capital, other messages and the marker with a small letter. The ";
        // " put in front gives the first message a separator like the rest: "; players 1:red:0;
        // SetSprite 1 (5, 6); so far" becomes "; SetSprite 1 (5, 6)".
        static const std::regex others(R"((^|; )[a-z][^;]*)");
        const std::string all = std::regex_replace("; " + client.until("so far"), others, "");
        // Cuts the leading separator. Without `min`, an empty text would make `substr` throw.
        return all.substr(std::min<std::size_t>(2, all.size()));
    }
    void place(ProgramSlot owner, SpriteId sprite, std::optional<std::string> synced_in, std::uint8_t layer = 0) {
        world.enable_sprite(owner, sprite, {.x = 50, .y = 50, .layer = layer});
        if (synced_in) world.set_room(owner, sprite, true, synced_in);
        // The result is dropped, so that the placing itself does not turn up in a step that a test
        // sends later.
        world.step();
    }

    NetState state{{.max_players = 8}, std::make_shared<SpriteWorld>()};
    // Refers into `state` and therefore has to be declared after it.
    SpriteWorld& world = *state.world;
    Listening ann, bob, cem;
};

TEST_F(Seeing, aStepShowsSpritesToTheirOwnersAndWhereTheyAreSynced) {
    place(0, 1, "red"), place(0, 2, "_global"), place(0, 3, {}), place(2, 4, {}), place(2, 5, "red");
    // Velocities are set in the owner's name: slot 0 has sprites 1 to 3, Bob has 4 and 5. One step
    // at 2 takes each from 50 to 52.
    for (SpriteId sprite = 1; sprite <= 5; ++sprite) world.set_velocity(sprite < 4 ? 0 : 2, sprite, 2, 0);
    state.send_step(world.step());
    // Sprites 1 and 5 are in Ann's room and 2 is for all. Sprite 3 is synced nowhere and belongs
    // to neither player, so no one hears of it.
    EXPECT_EQ(heard(ann), "SpriteStateUpdate 1 (52, 50) 2 (52, 50) 5 (52, 50)");
    EXPECT_EQ(heard(bob), "SpriteStateUpdate 2 (52, 50) 4 (52, 50)") << "his own, but for the one in Ann's room";
}

TEST_F(Seeing, aPlayerWhoScrollsIsToldPlacesOnTheirScreen) {
    place(0, 7, "blue"), place(0, 8, ""), place(0, 9, "", 1);
    // The second, equal scroll sends nothing. Of the places only that of 8 is told, as 50 - 10 =
    // 40: sprite 7 is in a room that Ann is not in, and 9 is on layer 1, which has not scrolled.
    for (int times = 0; times < 2; ++times) state.relay(1, {C::SetScroll{10, 0, 0}});
    EXPECT_EQ(heard(ann), "SetScroll; Batch [MoveSprite 8 (40, 50)]");

    // Relaying tells of a move but does not make it in the world. So the step afterwards starts
    // from 50, not 60, and tells 52 to Bob and 52 - 10 = 42 to Ann.
    state.relay(0, {C::Batch{{{C::MoveSprite{8, 60, 50}}, {C::MoveSprite{9, 60, 50}}}}});
    world.set_velocity(0, 8, 2, 0);
    state.send_step(world.step());
    EXPECT_EQ(heard(ann), "Batch [MoveSprite 8 (50, 50)] [MoveSprite 9 (60, 50)]; SpriteStateUpdate 8 (42, 50)");
    EXPECT_EQ(heard(bob), "Batch [MoveSprite 8 (60, 50)] [MoveSprite 9 (60, 50)]; SpriteStateUpdate 8 (52, 50)");

    // The layer has to come from the world here: 8 is still told less the scroll of layer 0, and 9
    // without any.
    for (const SpriteId sprite : {8, 9}) state.relay(0, {C::SetSprite{sprite}});  // which says no layer
    EXPECT_EQ(heard(ann), "SetSprite 8 (42, 50); SetSprite 9 (50, 50)");

    state.set_room(1, "blue");
    EXPECT_EQ(heard(ann), "SetSprite 7 (40, 50)");
    state.relay(1, {C::SetScroll{0, 0, 0}});
    EXPECT_EQ(heard(ann), "SetScroll; Batch [MoveSprite 7 (50, 50)] [MoveSprite 8 (52, 50)]");
}

TEST_F(Seeing, whateverCommandPlacesASpriteIsToldAsAPlayerHasScrolled) {
    C command;
    for (std::size_t kind = 0; kind < C::table.cases.size(); ++kind) {
        command.value.emplace(kind);
        std::set<std::string_view> members;
        for (const record::Field& field : C::table.cases[kind].type->record->fields) members.insert(field.key);
        const bool places = members.contains("id") && members.contains("x") && members.contains("y");
        PlacedCommand placed(command, &world);
        // Seen from a scroll of (5, 5), the bytes may differ from the plain ones only if the
        // command has an id, an x and a y. As the fields are read from the table, a new kind of
        // command is checked without a change here.
        EXPECT_EQ(placed.seen_from({{0, {5, 5}}})->bytes() != placed.plain()->bytes(), places)
            << C::table.cases[kind].name;
    }
}

TEST_F(Seeing, ofTwoThreadsWhoeverTellsLastTellsHowTheSpriteIs) {
    place(0, 1, "");
    world.move_sprite(0, 1, 60, 50);
    // Stands for a thread that comes late with an older place: the world already has 60, and that
    // is what Ann must hear.
    state.relay(0, {C::MoveSprite{1, 55, 50}});
    // The world still has the sprite, so it is set again right after it was disabled. Once the
    // world has lost it, the late SetSprite below is not told at all.
    state.relay(0, {C::DisableSprite{1}});
    EXPECT_EQ(heard(ann), "MoveSprite 1 (60, 50); DisableSprite 1; SetSprite 1 (60, 50)");
    world.disable_sprite(0, 1);
    state.relay(0, {C::SetSprite{1}});
    EXPECT_EQ(heard(ann), "");
}

TEST_F(Seeing, aBatchIsCutByRoomAndItsRestLeftToTheProgramsOwnPlayer) {
    place(1, 1, "red"), place(1, 2, "blue");
    const SpriteId spark = world.spawn_particle(1, {.ticks_to_live = 9}).value();
    // Ann hears of the spark where the world has it, at (0, 0), and not at (3, 3). A share of one
    // command arrives without a batch around it. Only Cls, which is about no sprite, comes back
    // for the caller.
    const auto rest = state.relay(
        1, {C::Batch{{{C::MoveSprite{1, 1, 1}}, {C::MoveSprite{2, 2, 2}}, {C::MoveSprite{spark, 3, 3}}, {C::Cls{}}}}});
    EXPECT_EQ(heard(ann), fmt::format("MoveSprite {} (0, 0); MoveSprite 1 (1, 1)", spark)) << "where they are";
    EXPECT_EQ(heard(bob), "MoveSprite 2 (2, 2)");
    EXPECT_EQ(rest.value().value.get_if<C::Batch>()->commands.size(), 1u);
}

TEST_F(Seeing, aPatternsDefinitionComesBeforeTheCommandThatNamesIt) {
    place(1, 1, "red");
    state.relay(1, {C::Batch{{{C::DefinePattern{"p"}}, {C::SetSpritePattern{1, "p"}}}}});
    EXPECT_EQ(heard(ann), "DefinePattern; SetSpritePattern");
}

TEST_F(Seeing, aNewcomerGetsWhatAllSeeAndThenWhatTheirRoomHas) {
    place(0, 1, ""), place(0, 2, "red"), place(0, 3, "blue");
    world.spawn_particle(1, {.ticks_to_live = 9, .room = "red"});
    for (const SpriteId sprite : {1, 2})
        world.change_sprite(0, sprite, [](SpriteState& state) {
            // Changes the world without a message, so Bob hears only of the shader's creation
            // below.
            state.shader = std::make_shared<C::SetSpriteShader>(C::SetSpriteShader{.shader = "glow"});
        });
    // Two programs create a shader of the same name, yet Bob hears of it once.
    for (const ProgramSlot program : {0, 1}) state.relay(program, {C::CreateShader{.name = "glow"}});
    EXPECT_EQ(heard(bob), "CreateShader");
    state.send_layer_command("_global", {C::CreateLayer{1}});

    const ProgramSlot slot = state.add_player({}, cem.outbox).value();
    // Falls between adding the player and sending the join messages. The sprite is then told at
    // its new place already, and the move itself is held back until after them. The shader comes
    // before the sprite that wears it.
    world.move_sprite(0, 1, 60, 60), state.relay(0, {C::MoveSprite{1, 60, 60}});  // while the player joins
    state.send_join_messages(slot);
    EXPECT_EQ(heard(cem), "SetSprite 1 (60, 60); CreateShader; CreateLayer 1; SetSpriteShader; MoveSprite 1 (60, 60)");
    // Brings sprite 2 with its shader in one batch, but neither the one in "blue" nor a word of
    // the particle in "red".
    state.set_room(slot, "red");
    EXPECT_EQ(heard(cem), "Batch [SetSprite 2 (50, 50)] [SetSpriteShader]");
}

TEST_F(Seeing, whoLeavesTakesTheirSpritesAway) {
    place(1, 1, "red"), place(1, 2, {});
    state.remove_player(1);
    EXPECT_EQ(heard(bob), "DisableSprite 2");
    EXPECT_EQ(world.sprite_count(), 0u);
}

TEST_F(Seeing, noStepBringsBackASpriteThatIsGone) {
    place(1, 1, "");
    world.set_velocity(1, 1, 2, 0);
    std::jthread leaving;
    world.step([&](const StepResult& step) {
        // Assigned to a variable outside the callback, since a jthread local to it would be joined
        // before the step could end.
        leaving = std::jthread([&] { state.remove_player(1); });
        std::jthread([&] {  // the thread that sends a step may not take the world's lock
            while (world.is_enabled(1)) std::this_thread::yield();
        })
            .join();
        // By now the world has lost the sprite, but the step still lists it. Bob must hear the
        // step first and the DisableSprite last.
        state.send_step(step);
    });
    leaving.join();
    EXPECT_EQ(heard(bob), "SpriteStateUpdate 1 (52, 50); DisableSprite 1");
}

TEST_F(Seeing, noParticleStaysWhichAStepTakesAwayWhileAStatementTellsOfIt) {
    const SpriteId spark = world.spawn_particle(1, {.ticks_to_live = 1, .synced = true}).value();
    // The callback steps the world during the relay until the spark's single tick is over. The
    // SetSprite must not reach Bob after that, or the particle would stay on his screen for good.
    state.relay(1, {C::SetSprite{spark}}, [&] {
        while (world.is_enabled(spark)) state.send_step(world.step());
    });
    EXPECT_EQ(heard(bob), fmt::format("DisableSprite {}", spark));
}

TEST_F(Seeing, aRoomHasItsOwnLayersAndElseThoseOfAll) {
    const auto map = [](std::uint8_t layer, const char* tileset) {
        return GfxCommand{C::CreateTilemap{.layer_id = layer, .tileset = tileset}};
    };
    for (const std::uint8_t layer : {1, 2, 3}) state.send_layer_command("_global", map(layer, "grass"));
    heard(ann), heard(bob);
    state.send_layer_command("red", map(1, "lava"));
    state.send_layer_command("red", {C::SetLayer{.id = 2, .alpha = 0.5f}});
    state.send_layer_command("red", map(4, "smoke"));
    const std::string red = "CreateTilemap 1 lava; SetLayer 2; CreateTilemap 4 smoke";
    EXPECT_EQ(heard(ann), red);
    EXPECT_EQ(heard(bob), "");

    // Bob is told only where "red" differs from what he has; the grass on layer 3 goes
    // unmentioned.
    state.set_room(2, "red");
    EXPECT_EQ(heard(bob), red);
    // Layer 4 exists in "red" alone and is destroyed, while 1 and 2 get back what all have.
    state.set_room(2, "");
    EXPECT_EQ(heard(bob), "DestroyTilemap 4; CreateTilemap 1 grass; SetLayer 2");
    // Bob is not in "blue" yet, so he hears of this only on entering, as the loss of layer 1.
    state.send_layer_command("blue", {C::FreeLayer{1}});
    state.set_room(2, "blue");
    EXPECT_EQ(heard(bob), "DestroyTilemap 1");
    state.set_room(2, "");
    EXPECT_EQ(heard(bob), "CreateTilemap 1 grass");

    // The two pushes nest. After the first pop the maps are still gone, so entering "red" brings
    // none; the second pop brings back those of all and those of "red".
    state.push_room_tilemaps(false);
    state.push_room_tilemaps(true);
    state.clear_tilemap_records();
    state.pop_room_tilemaps();
    state.set_room(2, "red");
    EXPECT_EQ(heard(bob), "ResetLayers");
    state.set_room(2, "");
    state.pop_room_tilemaps();
    EXPECT_EQ(heard(bob), "CreateTilemap 1 grass; CreateTilemap 2 grass; CreateTilemap 3 grass");
    state.set_room(2, "red");
    EXPECT_EQ(heard(bob), red);
}

}  // namespace
}  // namespace vorex
