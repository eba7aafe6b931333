// What a player's sound engine reports and answers.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

struct AudioEvent {
    struct Ready {};
    struct SoundLoaded {
        RECORD(SoundLoaded)
        std::string name;
    };
    struct SoundLoadError {
        RECORD(SoundLoadError)
        std::string name, message;
    };
    struct CacheMiss {
        RECORD(CacheMiss)
        std::string hash;
    };
    struct PlaybackComplete {
        RECORD(PlaybackComplete)
        std::string name;
    };
    struct MmlComplete {};
    struct Error {
        RECORD(Error)
        std::string message;
    };
    struct PlayingState {
        RECORD(PlayingState)
        std::string name;
        bool playing = false;
    };
    struct MmlPlayingState {
        RECORD(MmlPlayingState)
        bool playing = false;
    };
    struct MusicPlayingState {
        RECORD(MusicPlayingState)
        bool playing = false;
    };
    struct MusicPosition {
        RECORD(MusicPosition)
        uint32_t position_ticks = 0;
    };
    struct MusicReady {
        RECORD(MusicReady)
        std::string song_name;
    };
    struct MusicLength {
        RECORD(MusicLength)
        std::string song_name;
        uint32_t length_ticks = 0;
    };
    struct Mp3Cue {
        RECORD(Mp3Cue)
        std::string name;
        float timestamp = 0;
    };
    struct MusicComplete {
        RECORD(MusicComplete)
        std::string song_name;
    };

    UNION(AudioEvent, Ready, SoundLoaded, SoundLoadError, CacheMiss, PlaybackComplete, MmlComplete, Error, PlayingState,
          MmlPlayingState, MusicPlayingState, MusicPosition, MusicReady, MusicLength, Mp3Cue, MusicComplete)
};

}  // namespace vorex
