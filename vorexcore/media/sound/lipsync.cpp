/*
 * Turns recorded speech into timed mouth shapes. analyse_lipsync feeds decoded samples to a
 * Listener, which cuts them into frames, calls the quiet ones 'X' and judges the rest by their
 * Spectrum. The cues it gathers, one for each frame, then go through smooth_mouth_shapes, which
 * keeps the changes that last. The Listener carries leftover samples from one block to the next,
 * so blocks must come in order. The Spectrum holds one frame at a time: energy and peak speak of
 * the one last given to analyse.
 */
#include "vorexcore/media/sound/lipsync.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <numeric>

#include "vorexcore/media/sound/audio_decoder.h"

namespace vorex {
namespace {

// The transform joins blocks that double in length, so frame_length must be a power of two. Its
// input is real, so the upper half of the result only mirrors the lower, and bins leaves it out.
constexpr std::size_t frame_length = 1024, hop = 512, bins = frame_length / 2;
// At 48,000 samples a second, 3 hops of 512 samples are 32 ms.
constexpr std::size_t shortest_run = 3;  // frames

using Frame = std::span<const float, frame_length>;

/// How strong each frequency is in a frame, by a fast Fourier transform under a Hann window.
class Spectrum {
public:
    Spectrum() {
        for (std::size_t i = 0; i < frame_length; ++i) {
            const double angle = 2 * std::numbers::pi * static_cast<double>(i) / frame_length;
            window[i] = static_cast<float>(0.5 * (1 - std::cos(angle)));
            turns[i] = {static_cast<float>(std::cos(angle)), static_cast<float>(-std::sin(angle))};
            // Built from the entry for i / 2, which is already there: 1 gives 512, 2 gives 512 / 2
            // = 256, and 3 gives 256 + 512 = 768.
            mirrored[i] = mirrored[i / 2] / 2 + (i % 2 ? frame_length / 2 : 0);
        }
    }

    void analyse(Frame frame, std::uint32_t rate) {
        bin_width = static_cast<float>(rate) / frame_length;
        // Storing in mirrored order lets the passes below work in place.
        for (std::size_t i = 0; i < frame_length; ++i) values[mirrored[i]] = {frame[i] * window[i], 0};
        for (std::size_t half = 1; half < frame_length; half *= 2)
            for (std::size_t k = 0; k < half; ++k) {
                // Blocks of 2 * half values need only every (bins / half)-th turn: with half = 2,
                // these are turns 0 and 256.
                const Complex turn = turns[k * (bins / half)];
                for (std::size_t i = k; i < frame_length; i += 2 * half) combine(values[i], values[i + half], turn);
            }
        for (std::size_t i = 0; i < bins; ++i)
            powers[i] = values[i].real * values[i].real + values[i].imaginary * values[i].imaginary;
    }

    float energy(float from_hertz, float to_hertz) const {
        const auto part = band(from_hertz, to_hertz);
        return std::sqrt(std::accumulate(part.begin(), part.end(), 0.0f));
    }

    /// The strongest frequency; 0 if the recording has none so high.
    float peak(float from_hertz, float to_hertz) const {
        const auto part = band(from_hertz, to_hertz);
        // The bin is counted from the start of powers, not of the band. At 48,000 Hz a bin is
        // 46.875 Hz wide, so bin 14 gives 656.25.
        return part.empty() ? 0 : static_cast<float>(&*std::ranges::max_element(part) - powers.data()) * bin_width;
    }

private:
    // std::complex multiplies three times as slowly, for the sake of infinities.
    struct Complex {
        float real = 0, imaginary = 0;
    };

    static void combine(Complex& even, Complex& odd, Complex turn) {
        const Complex turned{odd.real * turn.real - odd.imaginary * turn.imaginary,
                             odd.real * turn.imaginary + odd.imaginary * turn.real};
        // odd is written first, while even still holds the old value that both need.
        odd = {even.real - turned.real, even.imaginary - turned.imaginary};
        even = {even.real + turned.real, even.imaginary + turned.imaginary};
    }

    std::span<const float> band(float from_hertz, float to_hertz) const {
        // The cap makes a band above half the sample rate empty instead of letting it run past
        // powers. At 8000 Hz a bin is 7.8125 Hz wide, so 4000 Hz is already bin 512.
        const auto bin = [](float place) { return static_cast<std::size_t>(std::min<float>(place, bins)); };
        return {powers.data() + bin(std::floor(from_hertz / bin_width)),
                powers.data() + bin(std::ceil(to_hertz / bin_width))};
    }

    std::array<float, frame_length> window;
    std::array<Complex, frame_length> turns, values;
    std::array<std::size_t, frame_length> mirrored{};  // each index with its bits in reverse order
    std::array<float, bins> powers;                    // squared magnitudes
    float bin_width = 1;
};

float loudness(Frame frame) {
    return std::sqrt(std::inner_product(frame.begin(), frame.end(), frame.begin(), 0.0f) / frame_length);
}

float zero_crossing_rate(Frame frame) {
    int crossings = 0;
    for (std::size_t i = 1; i < frame_length; ++i) crossings += (frame[i - 1] >= 0) != (frame[i] >= 0);
    return static_cast<float>(crossings) / (frame_length - 1);
}

/// Cuts a recording into frames that overlap by half, and gives each its shape.
class Listener {
public:
    // Sensitivity 0 puts the loudness gate at -10 dB, about 0.316 of full scale, and 1 puts it at
    // -60 dB, or 0.001. Meanwhile the spectral gate falls from 2 to 0.
    explicit Listener(float sensitivity)
        : loudness_gate(std::pow(10.0f, (-50 * sensitivity - 10) / 20)), spectral_gate(2 * (1 - sensitivity)) {}

    void hear(std::span<const float> samples, std::uint32_t given_rate) {
        if (rate == 0) rate = given_rate;
        waiting.insert(waiting.end(), samples.begin(), samples.end());
        std::size_t start = 0;
        // From 2500 samples come frames at 0, 512 and 1024. start ends at 1536, and the 964
        // samples from there on wait for the next call.
        for (; start + frame_length <= waiting.size(); start += hop) {
            // Counted in frames since the recording began, because start begins at 0 again in each
            // call.
            const float seconds = static_cast<float>(frames.size() * hop) / static_cast<float>(rate);
            frames.push_back({seconds, shape_of(Frame(waiting.data() + start, frame_length))});
        }
        waiting.erase(waiting.begin(), waiting.begin() + static_cast<std::ptrdiff_t>(start));
    }

    std::vector<MouthCue> frames;

private:
    char shape_of(Frame frame) {
        // Needs no transform, so silence costs little.
        if (loudness(frame) < loudness_gate) return 'X';
        spectrum.analyse(frame, rate);
        if (spectrum.energy(300, 3500) < spectral_gate) return 'X';

        const float low_energy = spectrum.energy(300, 900), mid_energy = spectrum.energy(900, 2500),
                    high_energy = spectrum.energy(4000, 10000);
        // The epsilon keeps the divisions below from being 0 / 0.
        const float total =
            low_energy + mid_energy + high_energy + spectrum.energy(80, 300) + std::numeric_limits<float>::epsilon();
        const float low = low_energy / total, mid = mid_energy / total, high = high_energy / total;
        if (high > 0.45f || (high > 0.35f && zero_crossing_rate(frame) > 0.2f)) return 'D';

        // A vowel is told by its two lowest resonances.
        const float first = spectrum.peak(300, 900), second = spectrum.peak(900, 2500);
        // The ranges overlap, so the order decides: peaks at 580 and 1100 Hz make an 'A' if low is
        // 0.3, but a 'B' if it is 0.2.
        if (first > 550 && second < 1500 && low > 0.25f) return 'A';
        if (first > 350 && first < 600 && second < 1200) return 'B';
        if (first < 400 && second < 1100 && mid < 0.3f) return 'F';
        if ((first < 500 && second > 1800) || (mid > 0.35f && second > 1500)) return 'C';
        return 'E';
    }

    const float loudness_gate, spectral_gate;
    std::uint32_t rate = 0;
    std::vector<float> waiting;  // samples from the start of the next frame on
    Spectrum spectrum;
};

}  // namespace

std::vector<MouthCue> smooth_mouth_shapes(std::span<const MouthCue> frames) {
    const auto without_blip = [&](std::size_t i) {
        // A frame unlike both neighbours takes the shape before it, so X A X reads as X X X. The
        // first and last frames stay as they are.
        const bool is_blip = i > 0 && i + 1 < frames.size() && frames[i].shape != frames[i - 1].shape &&
                             frames[i].shape != frames[i + 1].shape;
        return frames[is_blip ? i - 1 : i].shape;
    };
    std::vector<MouthCue> cues;
    for (std::size_t begin = 0, end = 0; begin < frames.size(); begin = end) {
        const char shape = without_blip(begin);
        while (end < frames.size() && without_blip(end) == shape) ++end;
        const bool lasts = end - begin >= shortest_run || end == frames.size();
        // A short run is passed over, and the shape before it may then return without a second
        // cue: AAABBAAA gives one 'A'. The first run gets its cue however short it is, and so does
        // a changed shape at the very end.
        if (cues.empty() || (lasts && shape != cues.back().shape)) cues.push_back({frames[begin].seconds, shape});
    }
    return cues;
}

Result<std::vector<MouthCue>> analyse_lipsync(std::string_view file, float sensitivity, const std::stop_token& stop) {
    Listener listener(std::clamp(sensitivity, 0.0f, 1.0f));
    TRY(decode_audio(file, [&](std::span<const float> samples, std::uint32_t rate) {
        listener.hear(samples, rate);
        return !stop.stop_requested();
    }));
    return smooth_mouth_shapes(listener.frames);
}

}  // namespace vorex
