// Statements of video. No program on the server has an engine for them.
#include "vorexcore/host/families.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/sound/video_bus.h"

namespace vorex {
namespace {

using C = VideoCommand;

enum Tip : std::size_t { for_loading, for_playing, no_tip };

bool has_engine(Call& call, Tip tip = no_tip) {
    return call.program.video || call.refuse(Report::video_missing, {}, tip);
}

void report_failure(Call& call, Report report, const std::string& video, const Result<>& result) {
    if (!result) call.refuse(report, {video, result.error()});
}

void load_video(Call& call) {
    const std::string name = call.text(Name::name), file = call.text(Name::filename);
    if (!has_engine(call, for_loading)) return;
    report_failure(call, Report::video_load_failed, file,
                   call.program.video->load_video(name, file, call.context.stopping));
}

void play_video(Call& call) {
    const GraphicsBus& screen = *call.program.graphics;
    const C::Play command{.name = call.text(Name::name),
                          .layer = static_cast<std::uint32_t>(call.integer(Name::layer)),
                          .width = screen.width(),
                          .height = screen.height(),
                          .loop = call.flag(Name::loop),
                          .mute = call.flag(Name::mute)};
    if (has_engine(call, for_playing))
        report_failure(call, Report::video_play_failed, command.name, call.program.video->send(command));
}

template <class Command, Report failed>
void tell_video(Call& call) {
    Command command{call.text(Name::name)};
    if constexpr (std::is_same_v<Command, C::Seek>) command.seconds = call.number(Name::seconds);
    if (has_engine(call)) report_failure(call, failed, command.name, call.program.video->send(command));
}

void wait_video(Call& call) {
    const std::string name = call.text(Name::name);
    if (has_engine(call))
        report_failure(call, Report::video_wait_failed, name, call.program.video->wait(name, call.context.stopping));
}

constexpr Statement rows[] = {
    {"LOADVIDEO", "loadvideo", load_video, Role::load},
    {"PLAYVIDEO", "playvideo", play_video},
    {"PAUSEVIDEO", "pausevideo", tell_video<C::Pause, Report::video_pause_failed>},
    {"RESUMEVIDEO", "resumevideo", tell_video<C::Resume, Report::video_resume_failed>},
    {"SEEKVIDEO", "seekvideo", tell_video<C::Seek, Report::video_seek_failed>},
    {"STOPVIDEO", "stopvideo", tell_video<C::Stop, Report::video_stop_failed>},
    {"WAITVIDEO", "waitvideo", wait_video},
};

}  // namespace

const std::span<const Statement> video_statements = rows;

}  // namespace vorex
