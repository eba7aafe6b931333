#include "vorexaudio-protocol/events.h"

namespace vorex {

using namespace record;

TABLE(AudioEvent::SoundLoaded, FIELD(name, 1));
TABLE(AudioEvent::SoundLoadError, FIELD(name, 1), FIELD(message, 2));
TABLE(AudioEvent::CacheMiss, FIELD(hash, 1));
TABLE(AudioEvent::PlaybackComplete, FIELD(name, 1));
TABLE(AudioEvent::Error, FIELD(message, 1));
TABLE(AudioEvent::PlayingState, FIELD(name, 1), FIELD(playing, 2));
TABLE(AudioEvent::MmlPlayingState, FIELD(playing, 1));
TABLE(AudioEvent::MusicPlayingState, FIELD(playing, 1));
TABLE(AudioEvent::MusicPosition, FIELD(position_ticks, 1));
TABLE(AudioEvent::MusicReady, FIELD(song_name, 1));
TABLE(AudioEvent::MusicLength, FIELD(song_name, 1), FIELD(length_ticks, 2));
TABLE(AudioEvent::Mp3Cue, FIELD(name, 1), FIELD(timestamp, 2));
TABLE(AudioEvent::MusicComplete, FIELD(song_name, 1));
CASES(AudioEvent, CASE(Ready, 1), CASE(SoundLoaded, 2), CASE(SoundLoadError, 3), CASE(CacheMiss, 13),
      CASE(PlaybackComplete, 4), CASE(MmlComplete, 5), CASE(Error, 6), CASE(PlayingState, 7), CASE(MmlPlayingState, 8),
      CASE(MusicPlayingState, 9), CASE(MusicPosition, 10), CASE(MusicReady, 15), CASE(MusicLength, 11),
      CASE(Mp3Cue, 12), CASE(MusicComplete, 14))
    .tagged("event")
    .or_by_place();

}  // namespace vorex
