#include "vorexaudio-protocol/songs.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>

#include "vorexrecord/json_reader.h"

namespace vorex {

using namespace record;

/// Editors also write 1 and 0 for yes and no.
static bool flag(JsonReader& in, void* to) {
    auto& on = *static_cast<bool*>(to);
    double number = 0;
    return in.either(
        "Flag", [&] { return in.value(on); }, [&] { return in.value(number) && (on = number != 0, true); });
}

TABLE(AudioClipDefinition, FIELD(handle), FIELD(volume, defaulted), FIELD(pan, omit | defaulted),
      FIELD(section, omit | defaulted), FIELD(repeat, omit | defaulted, flag), FIELD(offset, omit | defaulted));
TABLE(TrackDefinition, FIELD(channel), FIELD(instrument), FIELD(volume), FIELD(pan, omit | defaulted), FIELD(notes),
      FIELD(name, omit | defaulted), FIELD(repeat, omit | defaulted, flag), FIELD(generator, omit | defaulted),
      FIELD(muted, omit | defaulted, flag), FIELD(soloed, omit | defaulted, flag), FIELD(drumMode, omit | defaulted),
      FIELD(drumNote, omit | defaulted));
TABLE(PatternDefinition, FIELD(length, omit | defaulted), FIELD(tracks, defaulted), FIELD(audio, omit | defaulted));
TABLE(ArrangementStep, FIELD(pattern), FIELD(repeat, defaulted), FIELD(with, omit | defaulted));
TABLE(SongDefinition, FIELD(name), FIELD(tempo, defaulted), FIELD(loop, defaulted, flag),
      FIELD(timeSignature, defaulted), FIELD(patterns), FIELD(arrangement), FIELD(gridResolution, omit | defaulted),
      FIELD(drumResolution, omit | defaulted));
TABLE(MusicBankFile, FIELD(version, omit | defaulted), FIELD(author, omit | defaulted),
      FIELD(description, omit | defaulted), FIELD(songs))
    .named("MusicBank");

std::vector<std::string> audio_handles_of_song(const SongDefinition& song) {
    std::vector<std::string> handles;
    for (const auto& [_, pattern] : song.patterns)
        if (pattern.audio && !pattern.audio->handle.empty()) handles.push_back(pattern.audio->handle);
    std::sort(handles.begin(), handles.end());
    handles.erase(std::unique(handles.begin(), handles.end()), handles.end());
    return handles;
}

bool song_has_soloed_track(const SongDefinition& song) {
    return std::any_of(song.patterns.begin(), song.patterns.end(), [](const auto& entry) {
        const auto& tracks = entry.second.tracks;
        return std::any_of(tracks.begin(), tracks.end(), [](const auto& track) { return track.soloed; });
    });
}

void sort_ignoring_case(std::vector<std::string>& names) {
    const auto upper = [](const std::string& name) {
        std::string out;
        icu::StringByteSink sink(&out);
        UErrorCode error = U_ZERO_ERROR;
        icu::CaseMap::utf8ToUpper("", 0, name, sink, nullptr, error);
        return out;
    };
    std::vector<std::pair<std::string, std::string>> keyed;
    for (auto& name : names) keyed.emplace_back(upper(name), std::move(name));
    std::stable_sort(keyed.begin(), keyed.end(), [](auto& a, auto& b) { return a.first < b.first; });
    std::transform(keyed.begin(), keyed.end(), names.begin(), [](auto& entry) { return std::move(entry.second); });
}

}  // namespace vorex
