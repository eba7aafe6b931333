// What the world knows of images: sizes, frames, durations and slices.
#include <algorithm>

#include "vorexcore/world/world.h"

namespace vorex {
namespace {

bool same_letters(std::string_view a, std::string_view b) {
    const auto small = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    return std::ranges::equal(a, b, {}, small, small);
}

const std::optional<std::array<double, 4>>* box_on(const ImageInfo::Boxes& boxes, std::uint32_t frame) {
    return frame < boxes.size() && boxes[frame] ? &boxes[frame] : nullptr;
}

}  // namespace

const ImageInfo::Boxes* find_slice(const ImageInfo& image, std::string_view name) {
    for (const auto& [slice, boxes] : image.slices)
        if (same_letters(slice, name)) return &boxes;
    return nullptr;
}

const ImageInfo* SpriteWorld::World::image(std::string_view name) {
    const auto found = images.find(name);
    if (found == images.end()) return nullptr;
    if (found->second.freed &&
        std::ranges::none_of(sprites, [&](auto& entry) { return entry.second.image() == name; })) {
        images.erase(found);
        return nullptr;
    }
    return &found->second.info;
}

void SpriteWorld::World::know_frame_size(Sprite& sprite) {
    const auto found = images.find(sprite.image());
    const bool known = found != images.end() && found->second.info.width && found->second.info.height;
    sprite.frame_size =
        known ? Place{double(found->second.info.width), double(found->second.info.height)} : Place{32, 32};
}

SpriteWorld::World::FrameData SpriteWorld::World::frame_data(const std::string& name,
                                                             const BehaviorCmd::Animate& animate) const {
    const auto found = images.find(name);
    const ImageInfo unknown, &info = found == images.end() ? unknown : found->second.info;
    FrameData data;
    for (const std::int32_t frame : animate.frames) data.frames.push_back(std::max(frame, 0));
    if (data.frames.empty())
        for (std::uint32_t frame = 0; frame < std::max(info.frames, 1u); ++frame) data.frames.push_back(frame);
    for (std::size_t i = 0; i < data.frames.size(); ++i) {
        const std::uint32_t frame = data.frames[i];
        if (animate.use_sprite_framerate) {
            const bool given = i < animate.frame_durations_ms.size(), known = frame < info.durations_ms.size();
            data.durations_ms.push_back(given ? animate.frame_durations_ms[i] : known ? info.durations_ms[frame] : 100);
        }
        if (!animate.auto_bbox) continue;
        auto& box = data.boxes.emplace_back();
        if (i < animate.frame_bboxes.size()) {
            box = animate.frame_bboxes[i];
            continue;
        }
        for (const auto& [slice, boxes] : info.slices)
            if (!animate.auto_bbox_slice || same_letters(slice, *animate.auto_bbox_slice))
                if (auto* on = box_on(boxes, frame)) {
                    box = *on;
                    break;
                }
    }
    return data;
}

void SpriteWorld::set_image(std::string name, ImageInfo image) {
    const std::scoped_lock held(lock);
    const auto entry = world->images.insert_or_assign(std::move(name), World::Image{std::move(image)}).first;
    for (auto& [id, sprite] : world->sprites)
        if (sprite.image() == entry->first) {
            world->know_frame_size(sprite);
            world->place_in_grid(sprite);
        }
}

void SpriteWorld::forget_image(std::string_view name) {
    const std::scoped_lock held(lock);
    const auto found = world->images.find(name);
    if (found == world->images.end()) return;
    found->second.freed = true;
    world->image(name);
}

std::optional<ImageInfo> SpriteWorld::image(std::string_view name) const {
    const std::scoped_lock held(lock);
    const ImageInfo* image = world->image(name);
    return image ? std::optional(*image) : std::nullopt;
}

std::optional<std::pair<std::uint32_t, std::uint32_t>> SpriteWorld::image_size(std::string_view name) const {
    const std::scoped_lock held(lock);
    const ImageInfo* image = world->image(name);
    return image ? std::optional(std::pair(image->width, image->height)) : std::nullopt;
}

std::optional<std::array<double, 4>> SpriteWorld::image_bbox(std::string_view name, std::string_view slice,
                                                             std::uint32_t frame) const {
    const std::scoped_lock held(lock);
    const ImageInfo* image = world->image(name);
    const ImageInfo::Boxes* boxes = image ? find_slice(*image, slice) : nullptr;
    const auto* box = boxes ? box_on(*boxes, frame) : nullptr;
    return box ? *box : std::nullopt;
}

std::vector<std::string> SpriteWorld::image_slices(std::string_view name) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    if (const ImageInfo* image = world->image(name))
        for (const auto& [slice, boxes] : image->slices) names.push_back(slice);
    return names;
}

}  // namespace vorex
