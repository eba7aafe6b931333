/*
 * Renders songs into plain notes and sends them to the sound engine. apply_music copies a song out
 * of the bank, lets a Rendering run its generators and drop its silent tracks, sends the result as
 * JSON, and only then reports the copy's edit number back. Generators are the program's own
 * functions, so they run while the bank's lock is free. hand_over_song does all this only when the
 * bank says that it is needed, and send_song_clips deals with the recordings alone.
 */
#include "vorexcore/media/sound/song_hand_over.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/song_parts.h"
#include "vorexcore/syntax/tree.h"
#include "vorexcore/value/letters.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

constexpr std::uint64_t most_generated_steps = 65'536;

/// "GEO." while a SUB of the NAMESPACE GEO runs.
std::string running_namespace(const ExecContext& context) {
    const Function* function = context.control.frame->function;
    if (!function) return "";
    const std::string& name = function->name->name;
    // "GEO.BEAT" gives "GEO.". A name without a dot gives "", as npos + 1 wraps to 0.
    return name.substr(0, name.rfind('.') + 1);
}

Result<Callable> find_generator(const ExecContext& context, const std::string& written) {
    const std::string space = running_namespace(context), name = upper_case(written);
    // A script's function keeps the spelling under which it was registered.
    for (const std::string& each : {space + name, name, space + name + '$', name + '$', written})
        if (Callable found = find_callable(context.program, each)) return found;
    return failure(Report::generator_missing, {written});
}

Result<std::string> generate(ExecContext& context, const std::string& generator, std::vector<GameValue> arguments) {
    const Callable function = TRY(find_generator(context, generator));
    const ArgumentCounts wanted = function.counts();
    if (wanted.least > arguments.size()) return failure(Report::generator_parameters, {generator, wanted.least});
    // resize cuts from the end, so the order of the arguments matters: the pass is the first to
    // go, then the track's index.
    arguments.resize(wanted.nearest(arguments.size()));
    const GameValue notes = function(context, std::move(arguments));
    // Asked before the result is judged, so that a stopped run isn't reported as a generator with
    // a wrong result.
    if (context.stopped()) return Failure{"the program was stopped"};
    if (!notes.is_text()) return failure(Report::generator_result_kind, {generator, kind_name(notes)});
    if (trim(notes.text()).empty()) return failure(Report::generator_result_empty, {generator});
    return notes.text();
}

/// Makes the song that the engine gets from the one that the program wrote.
class Rendering {
public:
    Rendering(ExecContext& context, const SongDefinition& source)
        : context(context), source(source), has_solo(song_has_soloed_track(source)), made(source) {}

    // Moves made out, so a Rendering can be used only once.
    Result<SongDefinition> render(std::string_view name) {
        if (!has_generator(source)) {
            for (auto& [key, pattern] : made.patterns) drop_silent_tracks(pattern);
            return std::move(made);
        }
        std::uint64_t generated = 0;
        // Added up before any generator runs, so a song that is too long fails at once. A step
        // with a generator that repeats 4 times counts as 4, one without as 0.
        for (const ArrangementStep& step : source.arrangement) generated += generated_passes(step);
        if (generated > most_generated_steps)
            return failure(Report::generator_steps, {name, generated, most_generated_steps});

        // Built anew from the arrangement, so a pattern that no step names is left out.
        made.patterns.clear();
        made.arrangement.clear();
        for (std::size_t index = 0; index < source.arrangement.size(); ++index) {
            const std::uint32_t passes = generated_passes(source.arrangement[index]);
            if (passes == 0) copy_step(source.arrangement[index]);
            for (std::uint32_t pass = 0; pass < passes; ++pass) TRY(generate_pass(index, pass));
        }
        return std::move(made);
    }

private:
    // One solo anywhere in the song decides for all its patterns. The muted flag then no longer
    // counts.
    bool sounds(const TrackDefinition& track) const { return has_solo ? track.soloed : !track.muted; }

    void drop_silent_tracks(PatternDefinition& pattern) const {
        std::erase_if(pattern.tracks, [&](const TrackDefinition& track) { return !sounds(track); });
    }

    /// 0 for a step without generators.
    std::uint32_t generated_passes(const ArrangementStep& step) const {
        for (const std::string& name : patterns_of(step)) {
            const PatternDefinition* pattern = get_by_name_ignore_case(source.patterns, name);
            // A repeat of 0 still makes one pass, because 0 is the answer for a step that is
            // copied as it stands.
            if (pattern && has_generator(*pattern)) return std::max<std::uint32_t>(step.repeat, 1);
        }
        return 0;
    }

    void copy_step(const ArrangementStep& step) {
        for (const std::string& name : patterns_of(step)) {
            const std::string* key = find_stored_name_ignore_case(source.patterns, name);
            if (!key) continue;
            // Several steps may share a pattern. It is copied and thinned out only the first time,
            // under its stored spelling.
            const auto [copy, is_new] = made.patterns.try_emplace(*key, source.patterns.at(*key));
            if (is_new) drop_silent_tracks(copy->second);
        }
        made.arrangement.push_back(step);
    }

    Result<> generate_pass(std::size_t step, std::uint32_t pass) {
        std::vector<std::string> names;
        for (const std::string& name : patterns_of(source.arrangement[step])) {
            const PatternDefinition* written = get_by_name_ignore_case(source.patterns, name);
            if (!written) continue;
            PatternDefinition pattern = *written;
            for (std::size_t index = 0; index < pattern.tracks.size(); ++index) {
                TrackDefinition& track = pattern.tracks[index];
                if (!track.generator || !sounds(track)) continue;
                // The index is the track's place in the pattern as written. That is why silent
                // tracks are dropped only after this loop: behind a muted track 0, the next
                // generator still gets 1.
                std::vector<GameValue> arguments{name, static_cast<double>(index), static_cast<double>(pass)};
                track.notes = TRY(generate(context, *track.generator, std::move(arguments)));
                track.generator.reset();
            }
            drop_silent_tracks(pattern);
            // Pass 0 of step 2 turns "verse" into "verse#2#0", so the notes of one pass never
            // replace those of another.
            names.push_back(fmt::format("{}#{}#{}", name, step, pass));
            made.patterns[names.back()] = std::move(pattern);
        }
        // front() is there because generate_pass runs only for steps in which generated_passes
        // found a pattern. The other names play along with it.
        made.arrangement.push_back({.pattern = names.front(), .with = {names.begin() + 1, names.end()}});
        return {};
    }

    ExecContext& context;
    const SongDefinition& source;
    const bool has_solo;
    SongDefinition made;
};

}  // namespace

Result<> apply_music(ExecContext& context, const std::string& song) {
    Program& program = context.program;
    MusicBank& bank = MusicBank::of(program);
    // The bank's lock is free again after this, so a generator may use the bank itself. If it
    // edits this very song, the edit number moves on and the song stays unsent.
    const MusicBank::Copy written = TRY(bank.copy(song));
    const SongDefinition rendered = TRY(Rendering(context, written.song).render(song));
    if (program.audio) TRY(program.audio->send(AudioCommand::UpdateMusicSong{song, record::to_json(rendered)}));
    bank.record_sent(song, written.edit);
    return {};
}

Result<> hand_over_song(ExecContext& context, const std::string& song) {
    // For a song that isn't in the bank needs_send is false, so this succeeds and sends nothing.
    // If the song is removed between the two calls, apply_music fails.
    return MusicBank::of(context.program).needs_send(song) ? apply_music(context, song) : Result<>();
}

void send_song_clips(Program& program, const std::optional<std::string>& song) {
    if (!program.audio) return;
    std::vector<std::string> handles = MusicBank::of(program).clip_handles(song);
    // A failure to send is dropped, as the caller gets no answer from here.
    if (!handles.empty()) (void)program.audio->send(AudioCommand::PrepareSongClips{std::move(handles)});
}

}  // namespace vorex
