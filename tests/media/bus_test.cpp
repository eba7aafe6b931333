#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = GfxCommand;
using E = GfxEvent;
using testing::ElementsAre;

/// Notes what the program sends and answers as told, else as if there were no screen.
class Screen : public GraphicsBackend {
public:
    Result<> send(GfxCommand command) override {
        sent.push_back(tag(command));
        return {};
    }
    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token&) override {
        sent.push_back(tag(command));
        requests.push_back(command);
        if (answers.empty()) return default_answer(command);
        auto answer = answers.front();
        answers.erase(answers.begin());
        return answer;
    }

    static std::string tag(const GfxCommand& command) { return std::string(C::cases[command.value.index()].name); }

    std::vector<std::string> sent;
    std::vector<GfxCommand> requests;
    std::vector<GfxEvent> answers;
};

class Bus : public testing::Test {
protected:
    Program program;
    std::shared_ptr<Screen> screen = std::make_shared<Screen>();
    GraphicsBus bus{program, screen};

    std::size_t count(std::vector<GfxCommand> commands) {
        const auto before = screen->sent.size();
        for (auto& command : commands) EXPECT_TRUE(bus.send(command));
        return screen->sent.size() - before;
    }
};

TEST_F(Bus, RepeatsNothingThatTheScreenShows) {
    const C::SetSprite sprite{.id = 5};
    EXPECT_EQ(count({C::MoveSprite{5, 1, 2}, C::MoveSprite{5, 1, 2}}), 1u);
    EXPECT_EQ(count({C::MoveSprite{5, 3, 2}, C::MoveSprite{5, 1, 2}}), 2u);
    EXPECT_EQ(count({sprite, C::MoveSprite{5, 1, 2}}), 2u) << "a sprite that was set anew must be moved again";
    EXPECT_EQ(count({C::SetPalette{3, 1, 1, 1, 1}, C::SetPalette{3, 1, 1, 1, 1}}), 1u);
    EXPECT_EQ(count({C::HideSprite{5}, C::ShowSprite{5}, C::HideSprite{5}}), 3u);
    EXPECT_EQ(count({C::DisableSprite{5}, C::DisableSprite{5}}), 2u);

    program.has_slot = true;
    EXPECT_EQ(count({C::MoveSprite{5, 1, 2}, C::MoveSprite{5, 1, 2}}), 2u) << "others draw in a player's room, too";
}

TEST_F(Bus, FramesNestAndAnEmptyTurnLeavesNoTrace) {
    EXPECT_EQ(bus.begin_frame().error(), "Screen not initialized");
    ASSERT_TRUE(bus.ensure_window());
    EXPECT_EQ(bus.end_frame().error(), "Not in a frame");
    screen->sent.clear();

    ASSERT_TRUE(bus.begin_frame_deferred());
    ASSERT_TRUE(bus.end_frame_deferred());
    EXPECT_THAT(screen->sent, ElementsAre());

    ASSERT_TRUE(bus.begin_frame_deferred());
    EXPECT_FALSE(program.frame_open);
    ASSERT_TRUE(bus.begin_frame());
    EXPECT_TRUE(program.frame_open);
    ASSERT_TRUE(bus.send(C::HideSprite{1}));
    ASSERT_TRUE(bus.end_frame());
    ASSERT_TRUE(bus.end_frame());
    EXPECT_FALSE(program.frame_open);
    EXPECT_THAT(screen->sent, ElementsAre("BeginFrame", "HideSprite", "EndFrame"));
}

TEST_F(Bus, LoadsWhatTheClientHoldsWithoutItsBytes) {
    const std::string picture = "picture";
    ASSERT_TRUE(bus.load_texture("A", picture));
    const auto first = *screen->requests.back().value.get_if<C::LoadTexture>();
    EXPECT_EQ(first.data, "cGljdHVyZQ==");

    E::Ready ready;
    ready.cache_manifest.emplace()[*first.hash] = {};
    screen->answers = {ready};
    ASSERT_TRUE(bus.create_window({320, 200}));
    ASSERT_TRUE(bus.load_texture("A", picture));
    EXPECT_FALSE(screen->requests.back().value.get_if<C::LoadTexture>()->data);

    screen->answers = {E::CacheMiss{*first.hash}, E::ResourceLoaded{"A", {}, {}}};
    ASSERT_TRUE(bus.load_texture("A", picture));
    EXPECT_TRUE(screen->requests.back().value.get_if<C::LoadTexture>()->data);

    screen->answers = {E::ResourceLoaded{"B", {}, {}}};
    EXPECT_THAT(bus.load_texture("A", picture).error(), testing::StartsWith("Unexpected response to LoadTexture: "));
    screen->answers = {E::Error{"out of memory", {}, {}, {}}};
    EXPECT_EQ(bus.load_texture("A", picture).error(), "out of memory");
}

TEST_F(Bus, RemembersLayersAndShaders) {
    ASSERT_TRUE(bus.send(C::SetLayer{.id = 2, .alpha = 0.5f, .clip_x1 = 1, .clip_y1 = 2, .clip_x2 = 3, .clip_y2 = 4}));
    ASSERT_TRUE(bus.send(C::SceneSnapshot{}));
    ASSERT_TRUE(bus.send(C::CreateLayer{2, 10, 10}));
    EXPECT_FALSE(bus.layer_state(2).alpha);
    EXPECT_TRUE(bus.layer_state(2).clip);
    ASSERT_TRUE(bus.send(C::SceneRestore{}));
    EXPECT_EQ(bus.layer_state(2).alpha, 0.5f);

    C::CreateShader shader{.name = "GLOW", .param_slots = {{"size", 0}, {"tint.r", 1}, {"tint.g", 2}}};
    ASSERT_TRUE(bus.create_shader(shader));
    EXPECT_THAT(bus.shader("GLOW")->parameters, ElementsAre("size"));
    EXPECT_THAT(bus.shader("GLOW")->groups, ElementsAre("tint"));
    screen->answers = {E::Ready{}};
    EXPECT_FALSE(bus.create_shader({.name = "OTHER"}));
    EXPECT_FALSE(bus.shader("OTHER"));
}

TEST(Colors, AreReadInEveryForm) {
    const std::pair<const char*, Color> cases[] = {
        {"#F0A", 0xFFFF00AA},
        {"#11223344", 0x44112233},
        {"#GG0000", 0xFF000000},
        {"#1234", opaque_black},
        {"rgb(255, 128, 0)", 0xFFFF8000},
        {"rgb(1, 2)", opaque_black},
        {"rgba(10, 20, 30, 0.5)", 0x800A141E},
        {"rgba(10, 20, 30, x)", 0xFF0A141E},
        {"rgba(300, 20, 30, 40)", 0x2800141E},
        {"red", opaque_black},
    };
    for (const auto& [text, color] : cases) EXPECT_EQ(parse_color(text), color) << text;
}

TEST(Colors, StartWithTheClassicOnes) {
    Palette palette;
    const auto colors = palette.snapshot();
    ASSERT_EQ(colors.size(), 256u);
    EXPECT_EQ(colors[17], 0xFF00005Fu);
    EXPECT_EQ(colors[231], 0xFFFFFFFFu);
    EXPECT_EQ(colors[232], 0xFF080808u);
    EXPECT_EQ(palette.nearest_index(0xFF0000AB), 1u);
}

TEST(Input, TellsWhatThePlayerDoes) {
    InputState input;
    input.apply(E::KeyDown{"a", 0, 0});
    input.apply(E::KeyDown{"Left", 0, 0});
    EXPECT_TRUE(input.key_down("A"));
    input.apply(E::KeyUp{"LEFT", 0, 0});
    EXPECT_EQ(input.last_key().text, "Left");

    input.apply(E::MouseDown{9, 10, 20});
    input.apply(E::MouseMove{13, 24});
    EXPECT_EQ(input.pointer().buttons, 2);
    EXPECT_EQ(input.pointer().press_x, 10);
    EXPECT_EQ(input.pointer().x, 13);
    input.apply(E::MouseDown{0, 13, 24});
    EXPECT_EQ(input.pointer().press_x, 10) << "another button or finger doesn't begin the drag anew";

    input.apply(E::MouseWheel{0, 250});
    EXPECT_EQ(input.take_wheel(InputState::Wheel::vertical), 2);
    EXPECT_EQ(input.take_wheel(InputState::Wheel::vertical), 0);

    input.apply(E::GamepadButton{200, 3, true});
    input.apply(E::GamepadConnected{0});
    input.apply(E::GamepadButton{0, 3, true});
    EXPECT_TRUE(input.gamepad(0).holds(3));
    input.apply(E::GamepadDisconnected{0});
    EXPECT_FALSE(input.gamepad(0).holds(3)) << "nobody can let go of an unplugged gamepad's buttons";
    for (int i = 0; i < 1000; ++i) input.apply(E::KeyDown{"key" + std::to_string(i), 0, 0});
    EXPECT_FALSE(input.key_down("KEY999")) << "a client can't make the server keep any number of keys";
}

TEST(Input, AKeyEndsThePauseAndSoDoesAStop) {
    InputState input;
    std::stop_source stop;
    /// Its keys come just as the thread begins to wait.
    struct Player : WaitingHook {
        void lend() noexcept override {
            for (const GfxEvent& event : std::exchange(events, {})) input->apply(event);
        }
        void take_back() noexcept override {}
        InputState* input = nullptr;
        std::vector<GfxEvent> events;
    } player;
    player.input = &input;

    player.events = {E::KeyDown{"x", 0, 0}, E::KeyUp{"x", 0, 0}};
    EXPECT_TRUE(input.wait_for_key(stop.get_token())) << "a tap that is over at once";
    player.events = {E::KeyDown{"x", 0, 0}};
    EXPECT_TRUE(input.wait_for_key(stop.get_token()));
    EXPECT_EQ(input.last_key().text, "");

    std::jthread server([&] { stop.request_stop(); });
    EXPECT_FALSE(input.wait_for_key(stop.get_token())) << "the key is still held: nothing but the stop ends this";
}

}  // namespace
}  // namespace vorex
