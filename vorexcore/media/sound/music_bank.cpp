/*
 * Keeps a program's songs in one map behind one lock, for the threads that read, change and send
 * them. The first use loads the game's own file; merge, define and edit add to it or change it.
 * Each define or edit stamps its song with the next number of a counter that all songs share. A
 * sender takes a copy with that stamp, works without the lock, and then hands the stamp to
 * record_sent, which clears it only if it is still the same.
 */
#include "vorexcore/media/sound/music_bank.h"

#include <utility>

#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/song_parts.h"
#include "vorexcore/value/letters.h"
#include "vorexrecord/json.h"

namespace vorex {

// ---- files ----

MusicBank& MusicBank::of(Program& program) {
    MusicBank& bank = *program.music;
    (void)bank.loading.ensure([&] {
        // load keeps its failure in fault rather than returning it, so a bad or absent file leaves
        // a bank that still works, only without those songs.
        bank.load(program);
        return Result<>();
    });
    return bank;
}

void MusicBank::load(Program& program) {
    const auto fail = [&](const std::string& why) {
        fault = failure(Report::music_bank_not_loaded, {own_file, why}).text;
    };
    const auto text = program.loader->read_text(own_file);
    if (!text) return fail(text.error());
    MusicBankFile file;
    if (const auto refused = record::read_json(*text, file))
        return fail(failure(Report::music_bank_invalid, {own_file, *refused}).text);
    std::lock_guard hold(lock);
    for (auto& [name, song] : file.songs) songs[name] = {std::move(song)};
}

Result<bool> MusicBank::merge(const std::string& text) {
    MusicBankFile file;
    // Parsed before the text is noted down, so a text that fails does so each time instead of
    // counting as taken in.
    if (const auto refused = record::read_json(text, file)) return failure(Report::music_text_invalid, {*refused});
    std::lock_guard hold(lock);
    // The texts are compared whole. Without this, merging a file again would overwrite what the
    // program has since changed in its songs.
    if (!merged_texts.insert(text).second) return false;
    for (auto& [name, song] : file.songs) entry_ignore_case(songs, name) = {std::move(song)};
    return true;
}

// ---- songs ----

Result<const MusicBank::Entry*> MusicBank::find(std::string_view song) const {
    if (const Entry* entry = get_by_name_ignore_case(songs, song)) return entry;
    return failure(Report::song_not_in_bank, {song});
}

Result<MusicBank::Entry*> MusicBank::find(std::string_view song) {
    return const_cast<Entry*>(TRY(std::as_const(*this).find(song)));
}

std::vector<std::string> MusicBank::song_names() const {
    std::lock_guard hold(lock);
    return names_sorted_ignore_case(songs);
}

bool MusicBank::contains(std::string_view song) const {
    std::lock_guard hold(lock);
    return find_stored_name_ignore_case(songs, song) != nullptr;
}

Result<GameValue> MusicBank::read(std::string_view song, const Look& look) const {
    std::lock_guard hold(lock);
    // The lock can't be taken twice by one thread, so look must not call the bank. The same goes
    // for the changes given to edit and define.
    return look(TRY(find(song))->song);
}

Result<> MusicBank::edit(std::string_view song, const Change& change) {
    std::lock_guard hold(lock);
    Entry& entry = *TRY(find(song));
    entry.unsent_edit = ++edits;
    return change(entry.song);
}

Result<> MusicBank::remove(std::string_view song) {
    std::lock_guard hold(lock);
    const std::string* stored = find_stored_name_ignore_case(songs, song);
    if (!stored) return failure(Report::song_not_in_bank, {song});
    // Erased under the stored spelling, since the caller's may differ in case.
    songs.erase(songs.find(*stored));
    return {};
}

Result<> MusicBank::define(const std::string& song, const Change& change) {
    std::lock_guard hold(lock);
    const Entry* before = get_by_name_ignore_case(songs, song);
    // The change works on a copy, which replaces the song only once it has succeeded.
    SongDefinition made = before ? before->song : SongDefinition();
    made.name = song;
    TRY(change(made));
    entry_ignore_case(songs, song) = {std::move(made), ++edits};
    return {};
}

// ---- the engine ----

Result<MusicBank::Copy> MusicBank::copy(std::string_view song) const {
    std::lock_guard hold(lock);
    const Entry& entry = *TRY(find(song));
    return Copy{entry.song, entry.unsent_edit};
}

bool MusicBank::needs_send(std::string_view song) const {
    std::lock_guard hold(lock);
    const Entry* entry = get_by_name_ignore_case(songs, song);
    return entry && (entry->unsent_edit != 0 || has_generator(entry->song));
}

void MusicBank::record_sent(std::string_view song, std::uint64_t edit) {
    std::lock_guard hold(lock);
    // If edit 4 was copied and edit 5 came during the sending, 4 no longer matches and the song
    // stays unsent. A song removed and defined anew has a new number too, so an old sending can't
    // clear it. One that is gone is passed over.
    if (const auto entry = find(song); entry && (*entry)->unsent_edit == edit) (*entry)->unsent_edit = 0;
}

std::vector<std::string> MusicBank::clip_handles(const std::optional<std::string>& song) const {
    std::set<std::string> handles;
    const auto add = [&](const Entry& entry) {
        // Capitals make handles that differ only in case count as one.
        for (const std::string& handle : audio_handles_of_song(entry.song)) handles.insert(upper_case(handle));
    };
    std::lock_guard hold(lock);
    if (!song)
        for (const auto& [name, entry] : songs) add(entry);
    else if (const Entry* entry = get_by_name_ignore_case(songs, *song))
        add(*entry);
    return {handles.begin(), handles.end()};
}

}  // namespace vorex
