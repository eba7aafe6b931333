#include "vorexcore/media/default_answers.h"

#include <algorithm>
#include <limits>

namespace vorex {
namespace {

constexpr std::uint32_t unknown_size = 64;

/// In characters, not bytes.
std::uint64_t length_of(std::string_view text) {
    return static_cast<std::uint64_t>(
        std::ranges::count_if(text, [](char byte) { return (static_cast<unsigned char>(byte) & 0xC0) != 0x80; }));
}

std::uint32_t as_size(std::uint64_t size) {
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(size, 1, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace

GfxEvent default_answer(const GfxCommand& request) {
    using C = GfxCommand;
    using E = GfxEvent;
    const auto& value = request.value;
    if (auto* image = value.get_if<C::LoadTexture>()) return E::ResourceLoaded{image->name, unknown_size, unknown_size};
    if (auto* sheet = value.get_if<C::LoadSpriteSheet>())
        return E::ResourceLoaded{sheet->name, unknown_size, unknown_size};
    if (auto* font = value.get_if<C::LoadFont>()) return E::ResourceLoaded{font->name, unknown_size, unknown_size};
    if (auto* drawn = value.get_if<C::RasterizeMemoryBuffer>())
        return E::ResourceLoaded{drawn->name, drawn->width, drawn->height};
    if (auto* joined = value.get_if<C::ToSpriteSheet>()) return E::ResourceLoaded{joined->output_name, {}, {}};
    if (auto* text = value.get_if<C::TextToImage>()) {
        const std::uint64_t characters = std::max<std::uint64_t>(length_of(text->text), 1);
        return E::ResourceLoaded{text->name, as_size(characters * text->font_size), as_size(text->font_size)};
    }
    if (value.get_if<C::StartLineInput>()) return E::LineInputComplete{};
    if (value.get_if<C::ReadImageData>() || value.get_if<C::ReadLayerPixels>())
        return E::Error{"this run draws nothing, so there are no pixels to read"};
    const bool settled = value.get_if<C::CreateShader>() || value.get_if<C::SetSpriteShader>() ||
                         value.get_if<C::SetLayerShader>() || value.get_if<C::UpdateSpriteShaderParams>() ||
                         value.get_if<C::UpdateLayerShaderParams>();
    return settled ? GfxEvent(E::Ack{}) : GfxEvent(E::Ready{});
}

AudioEvent default_answer(const AudioCommand& request) {
    using C = AudioCommand;
    using E = AudioEvent;
    const auto& value = request.value;
    if (auto* sound = value.get_if<C::LoadAudioData>()) return E::SoundLoaded{sound->name};
    if (auto* song = value.get_if<C::PrerenderMusic>()) return E::MusicReady{song->song_name};
    if (auto* song = value.get_if<C::QueryMusicLength>()) return E::MusicLength{song->song_name, 0};
    if (value.get_if<C::QueryMusicPosition>()) return E::MusicPosition{0};
    if (value.get_if<C::PlayMml>()) return E::MmlComplete{};
    return E::Ready{};
}

}  // namespace vorex
