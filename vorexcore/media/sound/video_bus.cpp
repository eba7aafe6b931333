#include "vorexcore/media/sound/video_bus.h"

#include <chrono>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/media_files.h"
#include "vorexcrypto/encoding.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = VideoCommand;
using E = VideoEvent;

constexpr std::chrono::milliseconds between_looks{8};

std::string_view media_type(std::string_view ending) {
    if (ending == "webm") return "video/webm";
    if (ending == "mov") return "video/quicktime";
    if (ending == "avi") return "video/x-msvideo";
    if (ending == "mkv") return "video/x-matroska";
    return "video/mp4";
}

}  // namespace

VideoBus::VideoBus(Program& program, std::shared_ptr<VideoBackend> backend)
    : program(program), backend(std::move(backend)) {}

Result<> VideoBus::load_video(std::string name, const std::string& path, const std::stop_token& stop) {
    const auto bytes = channel_blocking([&] { return program.loader->read(path); });
    if (!bytes) return failure(Report::video_file_unreadable, {path, bytes.error()});
    std::string hash = content_hash(*bytes);
    C::LoadVideo request{std::move(name), {}, path, hash};
    if (!held.lookup(hash)) request.data = data_url(media_type(file_ending(path)), to_base64(*bytes));

    const VideoEvent answer = TRY(backend->send_blocking(std::move(request), stop));
    if (const auto* error = answer.value.get_if<E::VideoLoadError>()) return Failure{error->message};
    if (const auto* error = answer.value.get_if<E::VideoError>()) return Failure{error->message};
    if (!answer.value.is_any<E::VideoLoaded>())
        return failure(Report::video_answer_unexpected, {record::to_json(answer)});
    held.insert(std::move(hash));
    return {};
}

Result<> VideoBus::send(VideoCommand command) {
    if (const auto* play = command.value.get_if<C::Play>()) {
        std::lock_guard hold(lock);
        (void)take_events();  // the end of an earlier run mustn't count for this one
        started[play->name].reset();
    } else if (const auto* stop = command.value.get_if<C::Stop>()) {
        std::lock_guard hold(lock);
        started.erase(stop->name);
    }
    return backend->send(std::move(command));
}

Result<> VideoBus::take_events() {
    const auto ended = [&](const std::string& name, Result<> how) {
        const auto video = started.find(name);
        if (video != started.end() && !video->second) video->second.emplace(std::move(how));
    };
    for (;;) {
        const auto event = TRY(backend->try_recv_event());
        if (!event) return {};
        if (const auto* finished = event->value.get_if<E::VideoFinished>()) ended(finished->name, {});
        if (const auto* error = event->value.get_if<E::VideoError>()) ended(error->name, Failure{error->message});
    }
}

Result<> VideoBus::wait(const std::string& name, const std::stop_token& stop) {
    do {
        std::lock_guard hold(lock);
        const auto video = started.find(name);
        if (video == started.end()) return {};
        const Result<> heard = take_events();
        if (video->second) return *std::move(started.extract(video).mapped());
        if (!heard) return heard;
    } while (channel_wait(between_looks, stop));
    return {};
}

}  // namespace vorex
