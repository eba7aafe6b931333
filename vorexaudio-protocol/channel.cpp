#include "vorexaudio-protocol/channel.h"

namespace vorex {

bool answers(const AudioCommand& request, const AudioEvent& event) {
    using C = AudioCommand;
    using E = AudioEvent;
    // One row for each pair: the event answers the command if what they name is the same.
    const auto pair = [&]<class Command, class Event>(std::string Command::*asked, std::string Event::*answered) {
        const auto* command = request.value.get_if<Command>();
        const auto* found = event.value.get_if<Event>();
        return command && found && command->*asked == found->*answered;
    };
    const auto kinds = [&]<class Command, class Event>(std::type_identity<Command>, std::type_identity<Event>) {
        return request.value.get_if<Command>() && event.value.get_if<Event>();
    };
    const auto* load = request.value.get_if<C::LoadAudioData>();
    const auto* missing = event.value.get_if<E::CacheMiss>();
    return pair(&C::LoadAudioData::name, &E::SoundLoaded::name) ||
           pair(&C::LoadAudioData::name, &E::SoundLoadError::name) ||
           pair(&C::PrerenderMusic::song_name, &E::MusicReady::song_name) ||
           pair(&C::QueryMusicLength::song_name, &E::MusicLength::song_name) ||
           pair(&C::QueryPlaying::name, &E::PlayingState::name) ||
           kinds(std::type_identity<C::PlayMml>(), std::type_identity<E::MmlComplete>()) ||
           kinds(std::type_identity<C::QueryMmlPlaying>(), std::type_identity<E::MmlPlayingState>()) ||
           kinds(std::type_identity<C::QueryMusicPlaying>(), std::type_identity<E::MusicPlayingState>()) ||
           kinds(std::type_identity<C::QueryMusicPosition>(), std::type_identity<E::MusicPosition>()) ||
           (load && missing && load->hash == missing->hash) || event.value.get_if<E::Error>();
}

}  // namespace vorex
