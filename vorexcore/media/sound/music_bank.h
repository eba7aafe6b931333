// The songs of a program, and which of them the sound engine has yet to hear of.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vorexaudio-protocol/songs.h"
#include "vorexcore/media/sound/first_use.h"
#include "vorexcore/value/value.h"

namespace vorex {

class Program;

/// Songs are found by their names in any case, and keep the spelling that they first had. Any thread may call it. What
/// it is given to call runs under its lock, so that must run no game code.
class MusicBank {
public:
    static constexpr std::string_view own_file = "music.vbm";
    using Change = std::function<Result<>(SongDefinition&)>;
    using Look = std::function<Result<GameValue>(const SongDefinition&)>;

    /// The program's bank, with the game's own file in it.
    static MusicBank& of(Program& program);
    /// Why that file couldn't be used: the hint for every fault with a song.
    const std::optional<std::string>& load_error() const { return fault; }
    /// Takes in the songs of a bank file, which the engine is to get as well. False: it has taken in that text before.
    Result<bool> merge(const std::string& text);

    std::vector<std::string> song_names() const;  // sorted
    bool contains(std::string_view song) const;

    // These fail for a song that isn't there.
    Result<GameValue> read(std::string_view song, const Look& look) const;
    /// A change that fails must leave the song as it was.
    Result<> edit(std::string_view song, const Change& change);
    Result<> remove(std::string_view song);

    /// Changes a song, or a new one. If the change fails, at whatever point, the bank stays as it was.
    Result<> define(const std::string& song, const Change& change);

    // ---- keeping the engine up to date ----

    struct Copy {
        SongDefinition song;
        std::uint64_t edit = 0;  // the last one that it holds
    };
    Result<Copy> copy(std::string_view song) const;
    /// It has changed since the engine got it, or its generators make it anew each time.
    bool needs_send(std::string_view song) const;
    /// What was edited since the copy was taken still needs to be sent.
    void record_sent(std::string_view song, std::uint64_t edit);
    /// The handles of the recordings in a song, or in all: in capitals, sorted, each once.
    std::vector<std::string> clip_handles(const std::optional<std::string>& song) const;

private:
    struct Entry {
        SongDefinition song;
        std::uint64_t unsent_edit = 0;  // 0: none
    };

    void load(Program& program);
    // Under the lock.
    Result<const Entry*> find(std::string_view song) const;
    Result<Entry*> find(std::string_view song);

    FirstUse loading;
    std::optional<std::string> fault;  // never changes after loading

    mutable std::mutex lock;  // guards what follows
    std::map<std::string, Entry> songs;
    std::set<std::string> merged_texts;
    std::uint64_t edits = 0;
};

}  // namespace vorex
