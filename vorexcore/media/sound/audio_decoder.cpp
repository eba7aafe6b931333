/*
 * Turns a recording in memory into mono samples and hands them to a sink piece by piece.
 * decode_audio drops leading ID3 tags and looks at the first bytes: WAV, Ogg and FLAC go to
 * libsndfile, while MP3, also inside a WAV, and whatever isn't recognised go to mpg123. Both
 * libraries read through MemoryFile, and both loops feed one Mixer, which also notes whether any
 * sample came. A sink that wants no more ends the work as a success.
 */
#include "vorexcore/media/sound/audio_decoder.h"

#include <mpg123.h>
#include <sndfile.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <mutex>
#include <numeric>
#include <vector>

#include "vorexcore/exec/reports.h"

namespace vorex {
namespace {

constexpr std::size_t samples_at_once = 8192;  // of all channels together

/// The bytes as a file, for both libraries.
struct MemoryFile {
    std::string_view bytes;
    // Stays between 0 and size(): read stops at the end and seek clamps to it.
    std::int64_t at = 0;

    static MemoryFile& of(void* file) { return *static_cast<MemoryFile*>(file); }
    std::int64_t size() const { return std::ssize(bytes); }

    std::int64_t read(void* to, std::int64_t count) {
        // At the end this gives 0, which both libraries take as the end of the file.
        if (count <= 0 || at >= size()) return 0;
        count = static_cast<std::int64_t>(bytes.copy(static_cast<char*>(to), count, at));
        at += count;
        return count;
    }
    std::int64_t seek(std::int64_t offset, int whence) {
        const std::int64_t from = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? at : size();
        // A target before the start fails and leaves the position alone; one past the end becomes
        // the end. With 100 bytes and a position of 40, moving by -50 gives -1 and moving by 80
        // gives 100. Comparing with the distance left avoids a sum that could overflow.
        if (offset < -from) return -1;
        return at = from + std::min(offset, size() - from);
    }
};

/// Mixes the channels and passes the samples on.
class Mixer {
public:
    explicit Mixer(const SampleSink& sink) : sink(sink) {}

    // Expects at least one channel. Each moment becomes the mean of its channels, so the result
    // stays in range: the stereo samples 0.5, -0.1, 1.0, 0.0 become 0.2 and 0.5. The sink gets a
    // view of a buffer that the next call overwrites.
    bool add(std::span<const float> interleaved, std::size_t channels, std::uint32_t rate) {
        mixed.resize(interleaved.size() / channels);
        for (std::size_t i = 0; i < mixed.size(); ++i) {
            const auto moment = interleaved.subspan(i * channels, channels);
            mixed[i] = std::accumulate(moment.begin(), moment.end(), 0.0f) / static_cast<float>(channels);
        }
        has_samples |= !mixed.empty();
        return sink(mixed, rate);
    }

    bool has_samples = false;

private:
    const SampleSink& sink;
    std::vector<float> mixed;
};

// ---- MP3 ----

using Mp3Decoder = std::unique_ptr<mpg123_handle, decltype(&mpg123_delete)>;

// The decoder keeps a pointer to the file, so the file has to outlive it. Both callers declare the
// file first, which destroys it last.
Result<Mp3Decoder> open_mp3(MemoryFile& file) {
    int error = MPG123_OK;
    Mp3Decoder decoder(mpg123_new(nullptr, &error), mpg123_delete);
    if (!decoder) return failure(Report::lipsync_no_decoder, {mpg123_plain_strerror(error)});
    // Forced float output is what lets decode_mp3 read straight into a vector of floats.
    mpg123_param(decoder.get(), MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_SKIP_ID3V2 | MPG123_FORCE_FLOAT, 0);
    constexpr long first_frame_within = 4096;
    mpg123_param(decoder.get(), MPG123_RESYNC_LIMIT, first_frame_within, 0);
    mpg123_replace_reader_handle(
        decoder.get(),
        [](void* from, void* to, std::size_t count) -> mpg123_ssize_t { return MemoryFile::of(from).read(to, count); },
        [](void* in, off_t offset, int whence) -> off_t { return MemoryFile::of(in).seek(offset, whence); }, nullptr);
    if (mpg123_open_handle(decoder.get(), &file) != MPG123_OK)
        return failure(Report::lipsync_no_decoder, {mpg123_strerror(decoder.get())});
    return decoder;
}

/// In any file something looks like a frame, in a font even two. So one must come soon, and others right behind it.
Result<bool> begins_with_frames(std::string_view bytes) {
    constexpr int frames_in_a_row = 8;
    MemoryFile file{bytes};
    const Mp3Decoder decoder = TRY(open_mp3(file));
    int state = mpg123_framebyframe_next(decoder.get());
    // From here on no byte may be skipped between frames. The loop asks for seven more; a file
    // that ends before that still counts, through MPG123_DONE.
    mpg123_param(decoder.get(), MPG123_RESYNC_LIMIT, 0, 0);
    for (int i = 1; i < frames_in_a_row && (state == MPG123_OK || state == MPG123_NEW_FORMAT); ++i)
        state = mpg123_framebyframe_next(decoder.get());
    return state == MPG123_OK || state == MPG123_NEW_FORMAT || state == MPG123_DONE;
}

Result<> decode_mp3(std::string_view bytes, Mixer& mixer) {
    const bool is_mp3 = TRY(begins_with_frames(bytes));
    // A fresh file and decoder, because the check above has already read into its own.
    MemoryFile file{bytes};
    const Mp3Decoder decoder = TRY(open_mp3(file));
    long rate = 0;
    int channels = 0, encoding = 0;
    if (!is_mp3 || mpg123_getformat(decoder.get(), &rate, &channels, &encoding) != MPG123_OK)
        return failure(Report::lipsync_format, {"it is no WAV, MP3, Ogg Vorbis or FLAC file"});
    mpg123_param(decoder.get(), MPG123_RESYNC_LIMIT, -1, 0);  // damage is skipped, however long it is

    std::vector<float> samples(samples_at_once);
    for (;;) {
        std::size_t written = 0;
        const int state = mpg123_read(decoder.get(), samples.data(), samples.size() * sizeof(float), &written);
        // Comes before the state is looked at: samples can arrive together with the end or an
        // error, and those that come with a new format still belong to the old rate and channels.
        if (!mixer.add(std::span(samples).first(written / sizeof(float)), channels, rate)) return {};
        // The samples that follow have the new rate and channels. An error once all bytes are read
        // counts as a recording that was cut off, not as a failure.
        if (state == MPG123_NEW_FORMAT)
            mpg123_getformat(decoder.get(), &rate, &channels, &encoding);
        else if (state == MPG123_DONE || (state != MPG123_OK && file.at >= file.size()))
            return {};
        else if (state != MPG123_OK)
            return failure(Report::lipsync_decode, {mpg123_strerror(decoder.get())});
    }
}

// ---- WAV, Ogg and FLAC ----

using SoundFile = std::unique_ptr<SNDFILE, decltype(&sf_close)>;

Result<SoundFile> open_sound_file(MemoryFile& file, SF_INFO& info) {
    SF_VIRTUAL_IO access{
        .get_filelen = [](void* of) { return MemoryFile::of(of).size(); },
        .seek = [](sf_count_t offset, int whence, void* in) { return MemoryFile::of(in).seek(offset, whence); },
        .read = [](void* to, sf_count_t count, void* from) { return MemoryFile::of(from).read(to, count); },
        .tell = [](void* of) { return MemoryFile::of(of).at; }};
    static std::mutex opening;  // the library has one place for why a file didn't open
    std::lock_guard hold(opening);
    SoundFile sound(sf_open_virtual(&access, SFM_READ, &info, &file), sf_close);
    if (!sound) return failure(Report::lipsync_format, {sf_strerror(nullptr)});
    // These checks let the caller divide by the channels and pass the rate on unchecked.
    if (info.samplerate <= 0) return failure(Report::lipsync_no_rate);
    if (info.channels <= 0) return failure(Report::lipsync_no_track);
    return sound;
}

Result<> decode_sound_file(std::string_view bytes, Mixer& mixer) {
    MemoryFile file{bytes};
    SF_INFO info{};
    const SoundFile sound = TRY(open_sound_file(file, info));
    // Six channels give 8192 / 6 = 1365 moments, a buffer of 8190 floats. At least one moment is
    // kept, so that the buffer is never empty.
    const std::size_t channels = info.channels, moments = std::max<std::size_t>(samples_at_once / channels, 1);
    std::vector<float> samples(moments * channels);
    while (const sf_count_t read = std::max<sf_count_t>(sf_readf_float(sound.get(), samples.data(), moments), 0))
        if (!mixer.add(std::span(samples).first(read * channels), channels, info.samplerate)) return {};
    // An error with bytes left means damage; with none left, the file just ends early.
    if (sf_error(sound.get()) != SF_ERR_NO_ERROR && file.at < file.size())
        return failure(Report::lipsync_decode, {sf_strerror(sound.get())});
    return {};
}

// ---- which is which ----

/// Without the tags that stand in front of MP3 files, and of some others.
std::string_view without_tags(std::string_view bytes) {
    constexpr std::size_t header = 10;
    while (bytes.size() >= header && bytes.starts_with("ID3")) {
        std::size_t size = 0;
        // The size has seven bits in each byte: 0, 0, 2, 1 means 2 * 128 + 1 = 257, so 267 bytes
        // go, header included. A size that reaches past the end leaves the tag where it is.
        for (const char byte : bytes.substr(6, 4)) size = size << 7 | (byte & 0x7F);
        if (size > bytes.size() - header) break;
        bytes.remove_prefix(header + size);
    }
    return bytes;
}

/// libsndfile would take these as well, but it stops at damage without a word, and its decoder writes to the log.
bool is_mp3_in_wav(std::string_view bytes) {
    const std::size_t chunk = bytes.find("fmt ");
    // The format code follows the chunk's name and length, four bytes each. MP3 is 0x55, the
    // letter U, with its low byte first, except in RIFX, where the high byte leads. The explicit
    // length keeps the zero byte in the view.
    const std::string_view mp3 = bytes.starts_with("RIFX") ? std::string_view("\0U", 2) : std::string_view("U\0", 2);
    return chunk != bytes.npos && bytes.size() >= chunk + 10 && bytes.substr(chunk + 8, 2) == mp3;
}

bool is_for_sound_file(std::string_view bytes) {
    const std::string_view mark = bytes.substr(0, 4);
    if (mark == "RIFF" || mark == "RIFX" || mark == "RF64") return !is_mp3_in_wav(bytes);
    return mark == "OggS" || mark == "fLaC";
}

}  // namespace

Result<> decode_audio(std::string_view bytes, const SampleSink& sink) {
    bytes = without_tags(bytes);
    Mixer mixer(sink);
    TRY(is_for_sound_file(bytes) ? decode_sound_file(bytes, mixer) : decode_mp3(bytes, mixer));
    // A file can be read without an error and still hold no samples.
    if (!mixer.has_samples) return failure(Report::lipsync_empty);
    return {};
}

}  // namespace vorex
