#include "vorexaudio-protocol/channel.h"

namespace vorex {

bool answers(const AudioCommand& request, const AudioEvent& event) {
    using E = AudioEvent;
    if (const auto* song = request.value.get_if<AudioCommand::QueryMusicLength>()) {
        const auto* length = event.value.get_if<E::MusicLength>();
        return event.value.get_if<E::Error>() || (length && length->song_name == song->song_name);
    }
    return request.value.get_if<AudioCommand::QueryMusicPosition>() && event.value.is_any<E::MusicPosition, E::Error>();
}

}  // namespace vorex
