// What a program tells a video engine, and what that reports.
#pragma once
#include "vorexchannel/player_channel.h"
#include "vorexrecord/record.h"

namespace vorex {

struct VideoCommand {
    /// The one request. `data` is a data URL, left out when the engine holds the content of that hash.
    struct LoadVideo {
        RECORD(LoadVideo)
        std::string name;
        std::optional<std::string> data;
        std::string path, hash;
    };
    struct Play {
        RECORD(Play)
        std::string name;
        uint32_t layer = 0, width = 0, height = 0;
        bool loop = false, mute = false;
    };
    struct Pause {
        RECORD(Pause)
        std::string name;
    };
    struct Resume {
        RECORD(Resume)
        std::string name;
    };
    struct Stop {
        RECORD(Stop)
        std::string name;
    };
    struct Seek {
        RECORD(Seek)
        std::string name;
        double seconds = 0;
    };

    UNION(VideoCommand, LoadVideo, Play, Pause, Resume, Stop, Seek)
};

struct VideoEvent {
    struct Ready {};
    struct VideoLoaded {
        RECORD(VideoLoaded)
        std::string name;
        uint32_t width = 0, height = 0;
        double duration_secs = 0, framerate = 0;
        bool has_audio = false;
    };
    struct VideoLoadError {
        RECORD(VideoLoadError)
        std::string name, message;
    };
    /// Never of a video that loops.
    struct VideoFinished {
        RECORD(VideoFinished)
        std::string name;
    };
    struct VideoError {
        RECORD(VideoError)
        std::string name, message;
    };

    UNION(VideoEvent, Ready, VideoLoaded, VideoLoadError, VideoFinished, VideoError)
};

using VideoBackend = MediaBackend<VideoCommand, VideoEvent>;

}  // namespace vorex
