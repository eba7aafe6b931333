// A program's side of a video engine.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "vorexcache/cache.h"
#include "vorexcore/media/sound/video_commands.h"

namespace vorex {

class Program;

/// Any thread may call it: one may wait for a video while another starts or stops it.
class VideoBus {
public:
    VideoBus(Program& program, std::shared_ptr<VideoBackend> backend);

    /// What the engine holds under another name isn't sent again.
    Result<> load_video(std::string name, const std::string& path, const std::stop_token& stop);
    /// For commands that get no answer.
    Result<> send(VideoCommand command);
    /// Waits until the video has finished, failed or been stopped; not at all for one that isn't playing.
    Result<> wait(const std::string& name, const std::stop_token& stop);

private:
    Result<> take_events();  // under the lock

    Program& program;
    const std::shared_ptr<VideoBackend> backend;
    AssetCache held;  // by the engine

    std::mutex lock;                                         // guards what follows
    std::map<std::string, std::optional<Result<>>> started;  // and how each has ended, until somebody asks
};

}  // namespace vorex
