#include "vorexaudio-protocol/channel.h"

namespace vorex {

bool answers(const AudioCommand& request, const AudioEvent& event) {
    using E = AudioEvent;
    if (request.value.get_if<AudioCommand::QueryMusicLength>()) return event.value.is_any<E::MusicLength, E::Error>();
    return request.value.get_if<AudioCommand::QueryMusicPosition>() && event.value.is_any<E::MusicPosition, E::Error>();
}

}  // namespace vorex
