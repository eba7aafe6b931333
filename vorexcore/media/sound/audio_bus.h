// A program's side of the sound engine: every command goes through here on its way to the backend.
#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "vorexaudio-protocol/channel.h"
#include "vorexcache/cache.h"
#include "vorexcore/media/sound/first_use.h"

namespace vorex {

class Program;

/// The first command starts the engine: `Init` goes ahead of it, and the game's instruments if it has a file of them.
/// Names of sounds and songs may be given in any case; the engine hears them in capitals. Any thread may call it.
class AudioBus {
public:
    AudioBus(Program& program, std::shared_ptr<AudioBackend> backend);

    /// Does nothing once it has succeeded.
    Result<> initialise();
    /// For commands that get no answer.
    Result<> send(AudioCommand command);
    /// Ends all sounds and tunes, if the engine was ever started.
    void stop_all();

    // ---- sounds ----

    /// Does nothing if the handle has that file already. What the client holds under another handle isn't sent again.
    Result<> load_clip(std::string_view path, std::string_view handle, const std::stop_token& stop);
    /// From base64, or from a whole data URL.
    Result<> load_base64(std::string_view handle, std::string_view text, AudioFormat format,
                         const std::stop_token& stop);
    Result<> free_clip(std::string_view handle);
    bool is_loaded(std::string_view handle) const;
    /// The file that a sound came from, if it came from one.
    std::optional<std::string> loaded_source(std::string_view handle) const;

    // ---- tunes and songs; these wait for the engine's answer ----

    Result<> play_mml(std::string mml, const std::stop_token& stop);
    /// "": all songs.
    Result<> prerender_music(std::string song, const std::stop_token& stop);
    Result<std::uint32_t> music_length(std::string song, const std::stop_token& stop);
    Result<std::uint32_t> music_position(const std::stop_token& stop);

    /// By the commands that were sent: a song that ends by itself doesn't change it.
    bool is_music_playing() const { return music_started && !music_paused; }

    // ---- instruments; the files that they play go along ----

    Result<> load_instrument(std::uint32_t number, const InstrumentDefinition& instrument);
    Result<> load_instrument_bank(std::string text);

private:
    Result<> send_own_instruments();
    void note_music(const AudioCommand& command);
    Result<AudioEvent> request(AudioCommand command, const std::stop_token& stop);
    template <class Answer>
    Result<Answer> ask(AudioCommand command, const std::stop_token& stop);
    Result<> load(const AudioCommand::LoadAudioData& whole, std::optional<std::string> path,
                  const std::stop_token& stop);

    Program& program;
    const std::shared_ptr<AudioBackend> backend;
    FirstUse start;
    AssetCache held;  // by the client
    std::atomic<bool> music_started = false, music_paused = false;

    mutable std::mutex lock;                                  // guards what follows
    std::map<std::string, std::optional<std::string>> clips;  // their files, by handle in capitals
};

}  // namespace vorex
