/*
 * Starts the sound engine on first use, puts names into capitals and passes commands on, either
 * one way through send or through request, whose answer ask checks for the wanted type. Clips go a
 * longer way: their bytes become a data URL and a hash, and load first offers the hash alone if
 * the client should still hold the bytes. A handle enters the clips map after the engine has
 * confirmed it. Instruments travel as JSON, together with the sample files that they name.
 */
#include "vorexcore/media/sound/audio_bus.h"

#include <algorithm>
#include <set>
#include <vector>

#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/media_files.h"
#include "vorexcore/value/letters.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/log.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = AudioCommand;
using E = AudioEvent;

struct FileType {
    std::string_view ending, media_type;
    AudioFormat format;
};
// Searched by ending for files and by format for base64. A new AudioFormat needs a row here,
// because load_base64 uses the row it finds without checking for the end of the table.
constexpr FileType file_types[] = {{"wav", "audio/wav", AudioFormat::Wav},
                                   {"mp3", "audio/mpeg", AudioFormat::Mp3},
                                   {"ogg", "audio/ogg", AudioFormat::Ogg},
                                   {"flac", "audio/flac", AudioFormat::Flac}};

void capitalise(std::string& name) { name = upper_case(name); }
// An absent name stays absent. The overloads let one helper below treat single, optional and
// listed names alike.
void capitalise(std::optional<std::string>& name) {
    if (name) capitalise(*name);
}
void capitalise(std::vector<std::string>& names) {
    for (std::string& name : names) capitalise(name);
}

AudioCommand with_capital_names(AudioCommand command) {
    // The member pointer tells which case it belongs to, so a command of another case passes
    // through untouched. A name that isn't listed below goes out as it was written, so a new case
    // with a name needs its own entry.
    const auto in = [&]<class Case, class Member>(Member Case::*member) {
        if (auto* one = command.value.get_if<Case>()) capitalise(one->*member);
    };
    in(&C::LoadAudioData::name), in(&C::UnloadSound::name), in(&C::SetAudioParams::name);
    in(&C::PlayWav::name), in(&C::StopWav::name), in(&C::PlayMp3::name), in(&C::StopMp3::name), in(&C::FadeMp3::name);
    in(&C::UpdateMusicSong::name), in(&C::PrepareSongClips::handles), in(&C::PrerenderMusic::song_name);
    in(&C::PlayMusic::song_name), in(&C::FadeMusic::song_name), in(&C::QueryMusicLength::song_name);
    in(&C::SetInstrumentWav::wav_handle);
    return command;
}

/// Why an answer isn't the one that was wanted. The engine's own texts are passed on as they are.
Failure refusal(std::string_view request, const AudioEvent& answer) {
    if (const auto* error = answer.value.get_if<E::Error>()) return {error->message};
    if (const auto* error = answer.value.get_if<E::SoundLoadError>()) return {error->message};
    return {fmt::format("Unexpected response to {}: {}", request, record::to_json(answer))};
}

/// Gathers the files that instruments play, each once. One that can't be read is left out: the rest still sounds.
class Samples {
public:
    explicit Samples(FileLoader& loader) : loader(loader) {}

    // A layer can name both a sample and a wavetable file, and then both are taken. Wavetables
    // from other sources have no file to bundle.
    void add(const InstrumentDefinition& instrument) {
        for (const InstrumentLayer& layer : instrument.layers) {
            if (layer.sample) add(layer.sample->wavPath);
            if (!layer.wavetable) continue;
            if (const auto* file = layer.wavetable->source.value.get_if<WavetableSource::Wav>()) add(file->wavPath);
        }
    }

    std::vector<BankAsset> assets;

private:
    void add(const std::string& path) {
        // The path is noted before the file is read, so one that fails isn't tried or warned about
        // again. Paths are compared as text: two spellings of the same file are bundled twice.
        if (path.empty() || !taken.insert(path).second) return;
        const auto bytes = channel_blocking([&] { return loader.read(path); });
        if (!bytes) return warn("[AudioBus] bank asset {:?} load failed (not bundled): {}", path, bytes.error());
        assets.push_back({path, data_url("audio/wav", to_base64(*bytes)), content_hash(*bytes)});
    }

    FileLoader& loader;
    std::set<std::string> taken;
};

// The text is parsed only to find the sample files. It goes to the engine unchanged even if it
// can't be parsed here, just without samples.
C::LoadInstrumentBank bank_with_samples(std::string text, FileLoader& loader) {
    InstrumentBankFile bank;
    Samples samples(loader);
    if (const auto refused = record::read_json(text, bank))
        warn("[AudioBus] collect_bank_samples: JSON parse failed (no samples bundled): {}", *refused);
    else
        for (const auto& [number, instrument] : bank.instruments) samples.add(instrument);
    return {std::move(text), std::move(samples.assets)};
}

}  // namespace

AudioBus::AudioBus(Program& program, std::shared_ptr<AudioBackend> backend)
    : program(program), backend(std::move(backend)) {}

Result<> AudioBus::initialise() {
    // If Init fails, nothing is marked as done and the next command tries again. If only the
    // game's own instruments fail, a warning is logged and the start still counts.
    return start.ensure([&]() -> Result<> {
        // This goes straight to the backend. The send of this class would call initialise again
        // and wait for the lock that this thread holds in FirstUse.
        TRY(backend->send(C::Init{}));
        if (const auto sent = send_own_instruments(); !sent)
            warn("[AudioBus] Warning: Failed to load {}: {}", InstrumentBank::own_file, sent.error());
        return {};
    });
}

Result<> AudioBus::send_own_instruments() {
    // A game without such a file is no failure.
    if (!program.loader->exists(InstrumentBank::own_file)) return {};
    auto text = program.loader->read_text(InstrumentBank::own_file);
    if (!text) return failure(Report::bank_file_unreadable, {InstrumentBank::own_file, text.error()});
    // Runs inside initialise, so it too has to bypass the send of this class.
    return backend->send(bank_with_samples(*std::move(text), *program.loader));
}

Result<> AudioBus::send(AudioCommand command) {
    TRY(initialise());
    // Has to come before the command is moved away. The flags change even if the backend then
    // refuses the command.
    note_music(command);
    return backend->send(with_capital_names(std::move(command)));
}

// Play sets started and clears paused, Stop clears both, and Pause and Resume touch paused alone.
// So Play, Pause, Stop, Play ends as playing, with no pause left over from the first song.
void AudioBus::note_music(const AudioCommand& command) {
    const auto& value = command.value;
    if (value.is_any<C::PlayMusic, C::StopMusic>()) music_started = value.is_any<C::PlayMusic>();
    if (value.is_any<C::PlayMusic, C::StopMusic, C::PauseMusic, C::ResumeMusic>())
        music_paused = value.is_any<C::PauseMusic>();
}

void AudioBus::stop_all() {
    // Without this, send would start the engine just to silence it.
    if (!start.done()) return;
    (void)send(C::StopWav{});
    (void)send(C::StopMp3{});
    (void)send(C::StopMml{});
}

// Commands that go this way don't pass note_music, so one that starts or stops music belongs in
// send.
Result<AudioEvent> AudioBus::request(AudioCommand command, const std::stop_token& stop) {
    TRY(initialise());
    return backend->send_blocking(with_capital_names(std::move(command)), stop);
}

template <class Answer>
Result<Answer> AudioBus::ask(AudioCommand command, const std::stop_token& stop) {
    // Read first, because the next line moves the command away.
    const std::string_view name = C::cases[command.value.index()].name;
    const AudioEvent answer = TRY(request(std::move(command), stop));
    if (const auto* wanted = answer.value.get_if<Answer>()) return *wanted;
    return refusal(name, answer);
}

// ---- sounds ----

Result<> AudioBus::load_clip(std::string_view path, std::string_view handle, const std::stop_token& stop) {
    // A sound that came from base64 has no source, so a file given for its handle is loaded over
    // it.
    if (const auto source = loaded_source(handle); source && same_letters(*source, path)) return {};
    TRY(initialise());
    const auto bytes = channel_blocking([&] { return program.loader->read(path); });
    if (!bytes) return failure(Report::audio_file_unreadable, {path, bytes.error()});
    const std::string ending = file_ending(path);
    // The ending alone decides the format; the content isn't looked at.
    const auto* type = std::ranges::find(file_types, ending, &FileType::ending);
    if (type == std::end(file_types)) return failure(Report::audio_format_unsupported, {ending});
    return load({upper_case(handle), data_url(type->media_type, to_base64(*bytes)), type->format, content_hash(*bytes)},
                std::string(path), stop);
}

Result<> AudioBus::load_base64(std::string_view handle, std::string_view text, AudioFormat format,
                               const std::stop_token& stop) {
    TRY(initialise());
    text = trim(text);
    if (text.empty()) return failure(Report::base64_payload_empty);
    const std::string_view media_type = std::ranges::find(file_types, format, &FileType::format)->media_type;
    std::string url = text.starts_with("data:") ? std::string(text) : data_url(media_type, text);
    std::optional<std::string> hash;
    // The hash is of the decoded bytes, as in load_clip, so the same recording is recognised
    // whichever way it came. From "data:audio/wav;base64,AAAA" the part "AAAA" is decoded. If that
    // fails there is no hash, and load sends the text whole and doesn't remember it as held.
    if (const auto bytes = from_base64(std::string_view(url).substr(url.find(',') + 1))) hash = content_hash(*bytes);
    return load({upper_case(handle), std::move(url), format, std::move(hash)}, {}, stop);
}

// Expects the name in capitals, as both callers give it, because it is compared with the engine's
// answer and serves as the key in clips.
Result<> AudioBus::load(const C::LoadAudioData& whole, std::optional<std::string> path, const std::stop_token& stop) {
    // The short form, without data, is for a handle that is new here and bytes that the client has
    // had before. A handle that is already loaded gets the whole data.
    const bool is_held = !is_loaded(whole.name) && whole.hash && held.lookup(*whole.hash);
    AudioEvent answer =
        TRY(request(is_held ? C::LoadAudioData{whole.name, {}, whole.format, whole.hash} : whole, stop));
    // Our note of what the client holds can be out of date. On a miss the same clip is sent once
    // more, this time whole.
    const bool missed = answer.value.is_any<E::CacheMiss>();
    if (missed) answer = TRY(request(whole, stop));
    const auto* loaded = answer.value.get_if<E::SoundLoaded>();
    if (!loaded || (!missed && loaded->name != whole.name))
        return refusal(missed ? "LoadAudioData retry" : "LoadAudioData", answer);

    if (whole.hash) held.insert(*whole.hash);
    // Taken only after the waiting is over, so that a slow answer doesn't hold up is_loaded and
    // loaded_source.
    std::lock_guard hold(lock);
    clips[whole.name] = std::move(path);
    return {};
}

Result<> AudioBus::free_clip(std::string_view handle) {
    {
        // The inner block lets go of the lock before send, which may have to start the engine. The
        // hash stays in held, so loading the same bytes later can still use the short form.
        std::lock_guard hold(lock);
        clips.erase(upper_case(handle));
    }
    return send(C::UnloadSound{std::string(handle)});
}

bool AudioBus::is_loaded(std::string_view handle) const {
    std::lock_guard hold(lock);
    return clips.contains(upper_case(handle));
}

std::optional<std::string> AudioBus::loaded_source(std::string_view handle) const {
    std::lock_guard hold(lock);
    const auto found = clips.find(upper_case(handle));
    // Empty both for an unknown handle and for a sound without a file; is_loaded tells the two
    // apart.
    return found == clips.end() ? std::nullopt : found->second;
}

// ---- tunes and songs ----

Result<> AudioBus::play_mml(std::string mml, const std::stop_token& stop) {
    // Only the type of the answer matters here: anything but MmlComplete becomes a failure through
    // refusal.
    TRY(ask<E::MmlComplete>(C::PlayMml{std::move(mml)}, stop));
    return {};
}

Result<> AudioBus::prerender_music(std::string song, const std::stop_token& stop) {
    TRY(ask<E::MusicReady>(C::PrerenderMusic{std::move(song)}, stop));
    return {};
}

Result<std::uint32_t> AudioBus::music_length(std::string song, const std::stop_token& stop) {
    return TRY(ask<E::MusicLength>(C::QueryMusicLength{std::move(song)}, stop)).length_ticks;
}

Result<std::uint32_t> AudioBus::music_position(const std::stop_token& stop) {
    return TRY(ask<E::MusicPosition>(C::QueryMusicPosition{}, stop)).position_ticks;
}

// ---- instruments ----

Result<> AudioBus::load_instrument(std::uint32_t number, const InstrumentDefinition& instrument) {
    Samples samples(*program.loader);
    samples.add(instrument);
    return send(C::LoadInstrument{number, record::to_json(instrument), std::move(samples.assets)});
}

Result<> AudioBus::load_instrument_bank(std::string text) {
    return send(bank_with_samples(std::move(text), *program.loader));
}

}  // namespace vorex
