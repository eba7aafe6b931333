#include "vorexcore/media/sound/video_commands.h"

namespace vorex {

using namespace record;

TABLE(VideoCommand::LoadVideo, FIELD(name), FIELD(data, omit), FIELD(path), FIELD(hash));
TABLE(VideoCommand::Play, FIELD(name), FIELD(layer), FIELD(width), FIELD(height), FIELD(loop), FIELD(mute));
TABLE(VideoCommand::Pause, FIELD(name));
TABLE(VideoCommand::Resume, FIELD(name));
TABLE(VideoCommand::Stop, FIELD(name));
TABLE(VideoCommand::Seek, FIELD(name), FIELD(seconds));
CASES(VideoCommand, CASE(LoadVideo), CASE(Play), CASE(Pause), CASE(Resume), CASE(Stop), CASE(Seek)).tagged("cmd");

TABLE(VideoEvent::VideoLoaded, FIELD(name), FIELD(width), FIELD(height), FIELD(duration_secs), FIELD(framerate),
      FIELD(has_audio));
TABLE(VideoEvent::VideoLoadError, FIELD(name), FIELD(message));
TABLE(VideoEvent::VideoFinished, FIELD(name));
TABLE(VideoEvent::VideoError, FIELD(name), FIELD(message));
CASES(VideoEvent, CASE(Ready), CASE(VideoLoaded), CASE(VideoLoadError), CASE(VideoFinished), CASE(VideoError))
    .tagged("event");

}  // namespace vorex
