#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "vorexaudio-protocol/channel.h"
#include "vorexgfx-protocol/channel.h"
#include "vorexrecord/json.h"

namespace vorex {

/// Asks on a thread of its own. Returns when the request has been sent.
template <class Channel, class Command, class Event>
std::jthread ask(Channel& channel, Command command, const StopSignal& stop, std::optional<Event>& answer) {
    const auto sent = std::make_shared<std::promise<void>>();
    std::jthread asking([&channel, command = std::move(command), &stop, &answer, sent] {
        answer = channel.send_blocking(
            command, [&](const Command&) { sent->set_value(); }, stop);
    });
    sent->get_future().wait();
    return asking;
}

TEST(PlayerChannel, EachAnswerGoesToTheOldestRequestThatItBelongsTo) {
    using C = AudioCommand;
    using E = AudioEvent;
    const StopSignal stop;
    AudioChannel speakers;
    std::optional<E> first, position, second;
    {
        const auto a = ask(speakers, C(C::QueryMusicLength{"A"}), stop, first);
        const auto b = ask(speakers, C(C::QueryMusicPosition{}), stop, position);
        const auto c = ask(speakers, C(C::QueryMusicLength{"A"}), stop, second);
        for (const E& event : std::initializer_list<E>{E::MusicReady{"A"}, E::MusicLength{"a", 2}, E::MusicPosition{3},
                                                       E::MusicPosition{4}, E::Error{"no"}})
            speakers.send_event(event);
    }
    EXPECT_EQ(first->value.get_if<E::MusicLength>()->length_ticks, 2u);
    EXPECT_EQ(position->value.get_if<E::MusicPosition>()->position_ticks, 3u);
    EXPECT_TRUE(second->value.get_if<E::Error>());
}

TEST(PlayerChannel, ForgetsARequestThatNobodyWaitsForAnyMore) {
    using E = GfxEvent;
    GfxChannel screen;
    const GfxCommand input = GfxCommand::StartLineInput{};
    std::optional<E> stopped, line;
    StopSignal stop;
    const StopSignal stays;
    auto asking = ask(screen, input, stop, stopped);
    stop.stop();
    asking.join();
    EXPECT_FALSE(stopped);
    EXPECT_FALSE(screen.send_blocking(
        input, [](const GfxCommand&) {}, stays, std::chrono::milliseconds(1)));
    asking = ask(screen, input, stays, line);
    screen.send_event(E::KeyDown{"a", 30, 0});
    screen.send_event(E::LineInputComplete{"typed"});
    asking.join();
    EXPECT_EQ(line->value.get_if<E::LineInputComplete>()->text, "typed");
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
