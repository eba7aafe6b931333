// What the world knows of images: sizes, frames, durations and slices.
#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

const std::optional<std::array<double, 4>>* box_on(const ImageInfo::Boxes& boxes, std::uint32_t frame) {
    return frame < boxes.size() && boxes[frame] ? &boxes[frame] : nullptr;
}

}  // namespace

const ImageInfo::Boxes* find_slice(const ImageInfo& image, std::string_view name) {
    for (const auto& [slice, boxes] : image.slices)
        if (same_letters(slice, name)) return &boxes;
    return nullptr;
}

const SpriteWorld::World::Image* SpriteWorld::World::find_image(std::string_view name) const {
    if (name.empty() || images.empty()) return nullptr;
    auto found = images.find(name);
    if (found == images.end())
        if (const auto alike = image_spellings.find(upper_case(name)); alike != image_spellings.end())
            found = images.find(alike->second);
    return found == images.end() ? nullptr : &found->second;
}

const std::unordered_set<SpriteId>& SpriteWorld::World::sprites_showing(std::string_view name) const {
    static const std::unordered_set<SpriteId> none;
    const auto found = showing.find(upper_case(name));
    return found == showing.end() ? none : found->second;
}

void SpriteWorld::World::note_shown(Sprite& sprite, std::string_view image) {
    if (sprite.shows == image) return;
    if (const auto before = showing.find(upper_case(sprite.shows)); before != showing.end()) {
        before->second.erase(sprite.id);
        if (before->second.empty()) showing.erase(before);
    }
    sprite.shows = image;
    if (!image.empty()) showing[upper_case(image)].insert(sprite.id);
}

const ImageInfo* SpriteWorld::World::image(std::string_view name) {
    const Image* found = find_image(name);
    if (!found) return nullptr;
    const auto shows_it = [&](SpriteId id) { return find_image(find(id)->image()) == found; };
    if (!found->freed || std::ranges::any_of(sprites_showing(name), shows_it)) return &found->info;
    std::erase_if(images, [&](auto& entry) { return &entry.second == found; });
    std::erase_if(image_spellings, [&](auto& entry) { return !images.contains(entry.second); });
    for (const auto& [other, image] : images)
        if (same_letters(other, name)) image_spellings.try_emplace(upper_case(other), other);
    return nullptr;
}

void SpriteWorld::World::know_frame_size(Sprite& sprite) {
    if (find(sprite.id) == &sprite) note_shown(sprite, sprite.image());  // and not one that moves a shape's point
    if (sprite.is_polygon) {
        const CollisionBox& extent = sprite.state.polygon->extent;
        sprite.frame_size = sprite.state.size = {extent.x2 - extent.x1, extent.y2 - extent.y1};
        return;
    }
    const Image* found = find_image(sprite.image());
    const bool known = found && found->info.width && found->info.height;
    sprite.frame_size = known ? Point{double(found->info.width), double(found->info.height)} : unknown_size;
    if (!known || !sprite.state.is_size_guessed) return;
    sprite.state.scale.x *= unknown_size.x / sprite.frame_size.x;
    sprite.state.scale.y *= unknown_size.y / sprite.frame_size.y;
    sprite.state.is_size_guessed = false;
}

SpriteWorld::World::FrameData SpriteWorld::World::frame_data(const std::string& name,
                                                             const BehaviorCmd::Animate& animate) const {
    const Image* found = find_image(name);
    const ImageInfo unknown, &info = found ? found->info : unknown;
    FrameData data;
    for (const std::int32_t frame : animate.frames) data.frames.push_back(std::max(frame, 0));
    const auto count = info.frames ? info.frames : std::uint32_t(animate.frame_durations_ms.size());
    if (data.frames.empty())
        for (std::uint32_t frame = 0; frame < std::max(count, 1u); ++frame) data.frames.push_back(frame);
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

void SpriteWorld::set_image(std::string name, ImageInfo image, ProgramSlot program) {
    const std::scoped_lock held(lock);
    const std::string shown = world->image_spellings[upper_case(name)] = name;
    World::Image& known = world->images[std::move(name)];
    known = {std::move(image), known.loaded_by.set(program)};
    std::vector<Sprite*> resized;
    for (const SpriteId id : world->sprites_showing(shown))
        if (Sprite& sprite = *world->find(id); world->find_image(sprite.image()) == &known) {
            world->know_frame_size(sprite);
            resized.push_back(&sprite);
            if (sprite.told_look.is_sized) world->tell_again(sprite), world->touch(sprite);
        }
    world->place_in_grid(resized);
}

void SpriteWorld::forget_image(std::string_view name, ProgramSlot program) {
    const std::scoped_lock held(lock);
    const World::Image* found = world->find_image(name);
    for (auto& [known, image] : world->images)
        if (&image == found) image.freed = image.loaded_by.reset(program).none();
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
