#include <gtest/gtest.h>

#include <thread>

#include "vorexaudio-protocol/channel.h"
#include "vorexgfx-protocol/channel.h"
#include "vorexrecord/json.h"

namespace vorex {

struct Program {
    StopSignal stop;
    std::shared_ptr<GraphicsBackend> screen;
    std::optional<GfxChannel::Peer> player;

    Program() {
        auto [program, peer] = GfxChannel::new_pair("GfxChannel");
        screen = program;
        player.emplace(std::move(peer));
    }
    /// Asks on a thread of its own and gives what came back. Returns when that thread waits for its answer.
    auto ask(GfxCommand command, Result<GfxEvent>& answer) {
        struct Hook : WaitingHook {
            explicit Hook(std::shared_ptr<std::atomic<bool>> waits) : waits(std::move(waits)) {}
            void lend() noexcept override { *waits = true; }
            void take_back() noexcept override {}
            const std::shared_ptr<std::atomic<bool>> waits;
        };
        const auto waits = std::make_shared<std::atomic<bool>>(false);
        std::jthread asking([this, command = std::move(command), &answer, waits] {
            const Hook hook(waits);
            answer = screen->send_blocking(command, stop);
        });
        while (!*waits) std::this_thread::yield();
        return asking;
    }
    /// Takes commands until so many have come.
    std::vector<GfxCommand> take(std::size_t count) {
        std::vector<GfxCommand> taken;
        while (taken.size() < count)
            for (auto& command : player->drain_commands()) taken.push_back(std::move(command));
        return taken;
    }
};

TEST(PlayerChannel, EachAnswerGoesToTheRequestThatItBelongsTo) {
    Program program;
    Result<GfxEvent> hero = Failure{}, font = Failure{}, pixels = Failure{};
    {
        auto first = program.ask(GfxCommand::LoadTexture{.name = "HERO"}, hero);
        program.take(1);
        auto second = program.ask(GfxCommand::LoadFont{.name = "FONT"}, font);
        program.take(1);
        auto third = program.ask(GfxCommand::ReadLayerPixels{}, pixels);
        program.take(1);
        program.player->send_event(GfxEvent::KeyDown{"a", 30, 0});
        program.player->send_event(GfxEvent::PixelsReady{});
        program.player->send_event(GfxEvent::ResourceLoaded{.name = "FONT"});
        program.player->send_event(GfxEvent::ResourceLoaded{.name = "OTHER"});
        program.player->send_event(GfxEvent::ResourceLoaded{.name = "HERO"});
    }
    EXPECT_EQ(hero->value.get_if<GfxEvent::ResourceLoaded>()->name, "HERO");
    EXPECT_EQ(font->value.get_if<GfxEvent::ResourceLoaded>()->name, "FONT");
    EXPECT_TRUE(pixels->value.get_if<GfxEvent::PixelsReady>());
    EXPECT_TRUE((*program.screen->try_recv_event())->value.get_if<GfxEvent::KeyDown>());
    EXPECT_EQ((*program.screen->recv_event(program.stop)).value.get_if<GfxEvent::ResourceLoaded>()->name, "OTHER");
    EXPECT_FALSE(program.screen->try_recv_event()->has_value());
}

TEST(PlayerChannel, KeepsTheOrderOfCommandsAndRequests) {
    Program program;
    EXPECT_EQ(program.screen->drain_count(), 0u);
    EXPECT_TRUE(program.screen->send(GfxCommand::BeginFrame{}));
    Result<GfxEvent> line = Failure{};
    auto asking = program.ask(GfxCommand::StartLineInput{}, line);
    EXPECT_TRUE(program.screen->send(GfxCommand::EndFrame{}));
    const auto taken = program.take(3);
    EXPECT_TRUE(taken[0].value.get_if<GfxCommand::BeginFrame>());
    EXPECT_TRUE(taken[1].value.get_if<GfxCommand::StartLineInput>());
    EXPECT_TRUE(taken[2].value.get_if<GfxCommand::EndFrame>());
    EXPECT_GT(program.screen->drain_count(), 0u);
    program.stop.stop();
    asking.join();
    EXPECT_EQ(line.error(), "GfxChannel recv response failed: the program was stopped");
}

TEST(PlayerChannel, TellsAProgramThatItsPlayerIsGone) {
    Program program;
    program.player->send_event(GfxEvent::WindowClosed{});
    Result<GfxEvent> taken = Failure{}, unread = Failure{};
    {
        auto first = program.ask(GfxCommand::ReadLayerPixels{}, taken);
        program.take(1);
        auto second = program.ask(GfxCommand::ReadLayerPixels{}, unread);
        program.player.reset();
    }
    EXPECT_EQ(taken.error(), "GfxChannel recv response failed: receiving on a closed channel");
    EXPECT_EQ(unread.error(), taken.error());
    EXPECT_EQ(program.screen->send(GfxCommand::EndFrame{}).error(),
              "GfxChannel send failed: sending on a closed channel");
    EXPECT_EQ(program.screen->send_blocking(GfxCommand::ReadLayerPixels{}, program.stop).error(),
              "GfxChannel send_blocking failed: sending on a closed channel");
    EXPECT_TRUE(program.screen->try_recv_event()->has_value()) << "what came before is still there";
    EXPECT_EQ(program.screen->try_recv_event().error(), "GfxChannel event channel disconnected");
    EXPECT_EQ(program.screen->recv_event(program.stop).error(),
              "GfxChannel recv event failed: receiving on a closed channel");
}

TEST(PlayerChannel, AnAnswerNamesWhatWasAsked) {
    const AudioCommand load = AudioCommand::LoadAudioData{.name = "BOOM", .hash = "ab"};
    EXPECT_TRUE(answers(load, AudioEvent::SoundLoaded{"BOOM"}));
    EXPECT_FALSE(answers(load, AudioEvent::SoundLoaded{"BANG"}));
    EXPECT_TRUE(answers(load, AudioEvent::CacheMiss{"ab"}));
    EXPECT_FALSE(answers(load, AudioEvent::CacheMiss{"cd"}));
    EXPECT_FALSE(answers(load, AudioEvent::MusicReady{"BOOM"}));
    EXPECT_TRUE(answers(AudioCommand::PlayMml{}, AudioEvent::MmlComplete{}));
    EXPECT_FALSE(answers(AudioCommand::PlayMmlBackground{}, AudioEvent::MmlComplete{}));

    const GfxCommand shader = GfxCommand::CreateShader{};
    EXPECT_TRUE(answers(shader, GfxEvent::Error{.message = "no"}));
    EXPECT_TRUE(answers(shader, GfxEvent::Error{.message = "no", .operation = "CreateShader"}));
    EXPECT_FALSE(answers(shader, GfxEvent::Error{.message = "no", .operation = "LoadFont"}));
}

TEST(BroadcastableCommand, KeepsWhatConcernsSpritesAndTheirPatterns) {
    using C = GfxCommand;
    const auto kept = [](const C& command) {
        const auto one = broadcastable_command(command);
        return one ? record::to_json(*one) : "nothing";
    };
    const C move = C::MoveSprite{1, 2, 3}, update = C::SpriteStateUpdate{{{.id = 1}}}, pattern = C::DefinePattern{"p"};
    const auto same = [&](const C& command) { EXPECT_EQ(kept(command), record::to_json(command)); };
    same(move), same(update), same(pattern);
    EXPECT_EQ(kept(C::BeginFrame{}), "nothing");
    EXPECT_EQ(kept(C::SpriteStateUpdate{}), "nothing");
    EXPECT_EQ(kept(C::Batch{{C::BeginFrame{}, C::Cls{}}}), "nothing");
    EXPECT_EQ(kept(C::Batch{{move, C::Cls{}}}), record::to_json(move));
    EXPECT_EQ(kept(C::Batch{{pattern, C::Cls{}, C::SetSpritePattern{1, "p"}, update}}),
              record::to_json(C(C::Batch{{pattern, C::SetSpritePattern{1, "p"}, update}})));
}

}  // namespace vorex
