// Reads recordings: WAV, MP3, Ogg Vorbis and FLAC, told apart by their content.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// Takes the next samples, from -1 to 1, with all channels mixed into one. False: it wants no more.
using SampleSink = std::function<bool(std::span<const float> samples, std::uint32_t rate)>;

/// Hands over a recording piece by piece, so that a small file can't ask for much memory. One that is cut off ends
/// where it was cut, and the damaged frames of an MP3 are left out. Fails if there is no sample at all.
Result<> decode_audio(std::string_view bytes, const SampleSink& sink);

}  // namespace vorex
