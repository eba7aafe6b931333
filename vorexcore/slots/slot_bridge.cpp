#include "vorexcore/slots/slot_bridge.h"

#include <fmt/format.h>

#include "vorexcore/media/default_answers.h"
#include "vorexcore/slots/run_program.h"
#include "vorexerror/log.h"

namespace vorex {

using C = GfxCommand;

SlotBridge::SlotBridge(std::shared_ptr<NetState> net, ProgramSlot slot, std::shared_ptr<Outbox> client,
                       std::stop_token program_stop)
    : net(std::move(net)), slot(slot), client(std::move(client)), program_stop(std::move(program_stop)) {}

void SlotBridge::wait_for_client() {
    if (client) client->wait_for_room(program_stop);
}

void SlotBridge::put(const GfxCommand& command) {
    if (client) client->put_or_warn(encode_graphics_frame(command, client->next_frame_value()));
}

void SlotBridge::open_frame() {
    if (frame_waits.exchange(false)) put(C::BeginFrame{});
}

Result<> SlotBridge::send(GfxCommand command) {
    wait_for_client();
    if (command.value.get_if<C::BeginFrame>()) {
        frame_waits = true;
        return {};
    }
    if (command.value.get_if<C::EndFrame>() && frame_waits.exchange(false)) return {};
    if (const auto own = net->relay(slot, std::move(command), [this] { open_frame(); })) {
        open_frame();
        put(*own);
    }
    return {};
}

Result<GfxEvent> SlotBridge::send_blocking(GfxCommand command, const std::stop_token& stop) {
    if (client && command.value.get_if<C::StartLineInput>()) {
        wait_for_client();
        open_frame();
        const auto ask = [&](const GfxCommand& request) { put(request); };
        return screen.send_blocking(command, ask, stop).value_or(GfxEvent::LineInputCancelled{});
    }
    GfxEvent answer = default_answer(command);
    // Nobody would wait for the pixels that the client sends back.
    if (!command.value.get_if<C::ReadImageData>() && !command.value.get_if<C::ReadLayerPixels>())
        TRY(send(std::move(command)));
    return answer;
}

Result<> SlotBridge::send(AudioCommand command) {
    using A = AudioCommand;
    wait_for_client();
    if (client)
        client->put_or_warn(encode_audio_frame(command, client->next_frame_value()));
    else if (!command.value.is_any<A::LoadWav, A::LoadMp3, A::LoadAudioData>())  // each client loads its own
        net->broadcast({}, {OutboundMessage::Audio{std::move(command)}});
    return {};
}

Result<AudioEvent> SlotBridge::send_blocking(AudioCommand command, const std::stop_token& stop) {
    constexpr std::chrono::seconds patience(1);
    using A = AudioCommand;
    AudioEvent answer = default_answer(command);
    if (!client || !command.value.is_any<A::QueryMusicLength, A::QueryMusicPosition>()) {
        TRY(send(std::move(command)));
        return answer;
    }
    const auto answers_before = music_answers.load();
    if (answers_before == music_answers_before_silence) return answer;
    wait_for_client();
    const auto ask = [&](const AudioCommand& request) {
        client->put_or_warn(encode_audio_frame(request, client->next_frame_value()));
    };
    auto heard = speakers.send_blocking(command, ask, stop, patience);
    if (!heard && !stop.stop_requested()) music_answers_before_silence = answers_before;
    // An error doesn't say what it is about: it ends the wait, but not the program.
    return heard && !heard->value.get_if<AudioEvent::Error>() ? *std::move(heard) : answer;
}

void SlotBridge::heard_from_speakers(AudioEvent event) {
    if (event.value.is_any<AudioEvent::MusicLength, AudioEvent::MusicPosition>()) ++music_answers;
    speakers.send_event(std::move(event));
}

void SlotBridge::send(const ProgramError& error) {
    say("{}", client ? log_lines(error, fmt::format("Player {}", slot)) : log_lines(error));
    if (!client) return;
    client->put_or_warn(encode_outbound_message({OutboundMessage::Error{
        error.statement, error.message, error.report, error.file, error.line, error.column, error.hint}}));
}

void SlotBridge::send_end(std::uint32_t given) {
    std::lock_guard hold(lock);
    if (!code) code = given;
}

std::uint32_t SlotBridge::exit_code() const {
    std::lock_guard hold(lock);
    return code.value_or(0);
}

}  // namespace vorex
