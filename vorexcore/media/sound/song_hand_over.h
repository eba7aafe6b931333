// Gives songs to the sound engine, which knows neither generators nor muted tracks: it gets the notes that sound.
#pragma once
#include <optional>
#include <string>

#include "vorexerror/result.h"

namespace vorex {

class ExecContext;
class Program;

/// Runs the song's generators on this thread and sends what came of it. Each pass of a step with a generator becomes a
/// step of its own, whose patterns are called "name#step#pass". It fails, too, if the thread is stopped meanwhile.
Result<> apply_music(ExecContext& context, const std::string& song);

/// The same, but only for a song that is in the bank and that the engine doesn't have as it is now.
Result<> hand_over_song(ExecContext& context, const std::string& song);

/// Has the engine prepare the recordings in a song, or in all.
void send_song_clips(Program& program, const std::optional<std::string>& song);

}  // namespace vorex
