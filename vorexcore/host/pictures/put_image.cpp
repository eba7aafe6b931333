// PUTIMAGE: an image, a part of it or a grid of its frames, drawn once.
#include <cmath>

#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/pictures/images.h"
#include "vorexcore/value/array.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using N = Name;
using PutImage = GfxCommand::PutImage;

std::optional<Point2F> pair_of(Call& call, Name name) {
    const auto parts = call.list(name);
    if (parts.size() < 2 || !fit_floats({to_f64(parts[0]), to_f64(parts[1])}, call.statement.name, call.context))
        return {};
    return Point2F{to_float32(parts[0]), to_float32(parts[1])};
}

std::optional<Rect4I> corners_of(Call& call, Name name) {
    const auto parts = call.list(name);
    if (parts.size() < 4) return {};
    return Rect4I{to_signed32(parts[0]), to_signed32(parts[1]), to_signed32(parts[2]), to_signed32(parts[3])};
}

/// The command knows no origin, so the place is moved by that share of the size that is drawn.
void place_by_origin(PutImage& put, Point origin, const SpriteWorld& world) {
    Point size;
    if (put.scale_to)
        size = {put.scale_to->x, put.scale_to->y};
    else if (const auto& part = put.region)
        size = {double(pixels_between(part->x1, part->x2)), double(pixels_between(part->y1, part->y2))};
    else if (const auto known = world.image_size(put.texture))
        size = {double(known->first), double(known->second)};
    if (put.scale) size = {size.x * put.scale->x, size.y * put.scale->y};
    put.x = to_pixel(double(put.x) - to_pixel(std::round(origin.x * size.x)));
    put.y = to_pixel(double(put.y) - to_pixel(std::round(origin.y * size.y)));
}

/// The indices from `from` to `to` that a dimension has, as the first and one past the last. An index below 0 counts
/// as one beyond the end.
std::pair<std::int64_t, std::int64_t> indices_within(std::int32_t from, std::int32_t to, std::size_t size) {
    const std::int64_t last = size ? size - 1 : 0;
    const auto cut = [&](std::int64_t index) { return index < 0 ? last : std::min(index, last); };
    return {cut(from), std::max(cut(from), cut(to) + 1)};
}

/// The program counts frames from 1 and leaves a cell out with 0; the screen counts from 0.
bool read_frames(Call& call, PutImage& put) {
    const GameValue value = *call.value(N::map);
    const Rect4I area = corners_of(call, N::map_area).value_or(Rect4I{});
    const Array* grid = value.get_if<Array>();
    if (!grid) return call.refuse(Report::putimage_map_kind, {kind_name(value)});
    const Shape shape = grid->shape();
    if (shape.size() < 2) return call.refuse(Report::putimage_map_dimensions, {shape.size()});
    const auto [top, bottom] = indices_within(area.y1, area.y2, shape[0]);
    const auto [left, right] = indices_within(area.x1, area.x2, shape[1]);
    put.map.emplace();
    for (std::int64_t row = top; row < bottom; ++row) {
        auto& frames = put.map->emplace_back();
        for (std::int64_t column = left; column < right; ++column) {
            const GameValue cell = grid->get(std::array{row, column});
            frames.push_back(cell.is_set() ? std::max(static_cast<std::int32_t>(to_i64(cell)), 0) - 1 : -1);
        }
    }
    return true;
}

void put_image(Call& call) {
    if (call.given(N::scale) && call.given(N::scale_to)) {
        call.refuse(Report::scale_and_scaleto);
        return;
    }
    const auto at = call.pixel(N::at);
    if (!at) return;
    PutImage put{.x = at->x, .y = at->y, .texture = call.text(N::name)};
    if (call.given(N::frame)) put.frame = call.unsigned32(N::frame);
    if (!require_image(put.texture, call.statement.name, call.context)) return;
    put.alpha = call.optional_float32(N::alpha);
    if (call.given(N::scale)) {
        const auto scale = call.point(N::scale, "SCALE");
        if (!scale) return;
        put.scale = {static_cast<float>(scale->x), static_cast<float>(scale->y)};
    }
    put.scale_to = pair_of(call, N::scale_to);
    put.rotate = call.optional_float32(N::rotate);
    put.rotate_origin = pair_of(call, N::rotate_origin);
    put.region = corners_of(call, N::region);
    put.flip_x = call.flag(N::flip_x);
    put.flip_y = call.flag(N::flip_y);
    put.layer = call.context.drawing.current_layer;
    if (call.given(N::origin)) {
        const auto origin = call.point(N::origin, "PUTIMAGE ORIGIN");
        if (!origin) return;
        place_by_origin(put, *origin, *call.program.world);
    }
    if (!call.given(N::map) || read_frames(call, put)) draw(call, std::move(put));
}

constexpr Statement rows[] = {
    {.name = "PUTIMAGE", .operation = "putimage", .run = put_image, .unbuffered = "PUTIMAGE"},
};

}  // namespace

const std::span<const Statement> put_image_statements = rows;

}  // namespace vorex
