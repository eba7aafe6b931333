// How long LIPSYNC takes for a minute of speech at 44.1 kHz.
#include "vorexcore/media/sound/lipsync.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdint>
#include <string>

namespace {

/// A tone that wanders through the vowels and never pauses, so that every frame needs its spectrum.
std::string minute_of_wav(std::uint32_t channels) {
    constexpr std::uint32_t rate = 44100, moments = 60 * rate;
    // Two bytes for each sample of each channel: 2,646,000 moments make 5,292,000 bytes in mono.
    const std::uint32_t size = moments * channels * 2;
    std::string file;
    const auto add = [&](std::uint32_t number, int bytes) {
        // Lowest byte first, as WAV wants it: 44100, or AC44 in hex, is written as 44 AC 00 00
        // when it takes four bytes.
        for (int i = 0; i < bytes; ++i) file += static_cast<char>(number >> 8 * i);
    };
    // This size leaves out the eight bytes up to and including itself, so it is the other 36 of
    // the header and the samples.
    file += "RIFF", add(36 + size, 4);
    file += "WAVEfmt ", add(16, 4), add(1, 2), add(channels, 2), add(rate, 4);
    add(rate * channels * 2, 4), add(channels * 2, 2), add(16, 2);
    file += "data", add(size, 4);
    for (std::uint32_t i = 0; i < moments; ++i) {
        const auto sample = static_cast<std::int16_t>(9000 * std::sin(0.12 * i + 800 * std::sin(i * 1e-4)));
        // Every channel gets the same sample, so stereo differs from mono in its amount of data,
        // not in its sound.
        for (std::uint32_t channel = 0; channel < channels; ++channel) add(static_cast<std::uint16_t>(sample), 2);
    }
    return file;
}

void minute(benchmark::State& state) {
    const std::string file = minute_of_wav(static_cast<std::uint32_t>(state.range(0)));
    for (auto _ : state) {
        const auto cues = vorex::analyse_lipsync(file, 0.5);
        if (!cues) return state.SkipWithError(cues.error().c_str());
        state.counters["cues"] = static_cast<double>(cues->size());
    }
}
BENCHMARK(minute)->ArgName("channels")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
