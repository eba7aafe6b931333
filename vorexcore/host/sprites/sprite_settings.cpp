#include "vorexcore/host/sprites/sprite_settings.h"

#include <algorithm>

#include "vorexcore/host/pictures/shader_settings.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/told.h"

namespace vorex {
namespace {

using N = Name;
using Target = SpriteSettings::Target;

std::vector<std::string> texts(Call& call, Name name) {
    std::vector<std::string> all;
    for (const GameValue& value : call.list(name)) all.push_back(display(value));
    return all;
}

/// Each group of modifiers answers false after a report.
class Reader {
public:
    Reader(Call& call, SpriteSettings& read, std::optional<SpriteId> sprite) : call(call), read(read), sprite(sprite) {}

    bool all() {
        read.reset = call.flag(N::reset);
        sync();
        return drawing() && pose() && place() && collider() && speed() && shader() && behaviors() && pattern() &&
               parent() && all_fit;
    }

private:
    bool of_sprite() const { return read.target == Target::sprite; }
    /// Faults in a modifier are reported under the statement's name with the modifier's behind it.
    std::string under(std::string_view modifier) const {
        return std::string(of_sprite() ? "SET SPRITE" : call.statement.name) + ' ' + std::string(modifier);
    }

    /// A sprite's numbers are as exact as players get them; the others also take numbers in texts.
    double number(const GameValue& value) {
        fits({to_f64(value)});
        return of_sprite() ? to_float32(value) : to_f64(value);
    }
    bool fits(std::initializer_list<double> numbers) {
        return all_fit = all_fit && fit_floats(numbers, call.statement.name, call.context);
    }
    void number(Name name, std::optional<double>& into) {
        if (const auto value = call.value(name)) into = number(*value);
    }
    void numbers(Name name, std::optional<Point>& into) {
        if (const auto both = call.list(name); both.size() > 1) into = Point{number(both[0]), number(both[1])};
    }
    void flag(Name name, std::optional<bool>& into) {
        if (call.given(name)) into = call.flag(name);
    }
    bool point(Name name, std::string_view modifier, std::optional<Point>& into) {
        return !call.given(name) || (into = call.point(name, under(modifier)));
    }

    bool drawing() {
        if (const Name frame = call.given(N::frame) ? N::frame : N::frame_option; call.given(frame))
            read.frame = call.unsigned32(frame);
        if (call.given(N::z_order)) read.z_order = call.signed32(N::z_order);
        number(N::alpha, read.alpha);
        const auto layer = call.value(N::layer);
        if (!layer) return true;
        const GameValue given = read.target == Target::particle ? GameValue(to_i64(*layer)) : *layer;
        return bool(read.layer = expect_layer_number(given, call.statement.name, call.context));
    }

    bool pose() {
        if (call.given(N::scale)) {
            const bool placed = call.given(N::x) || call.given(N::y) || call.given(N::image);
            if (!(read.scale = call.point(N::scale, placed ? "SCALE" : under("SCALE")))) return false;
        }
        numbers(N::scale_to, read.scale_to);
        if (const auto angle = call.value(N::rotate)) {
            read.rotation = number(*angle);
            if (of_sprite() && read.rotation != 0) read.rotation = told_angle(to_f64(*angle));
        }
        numbers(N::rotate_origin, read.rotate_origin);
        flag(N::flip_x, read.flip_x);
        flag(N::flip_y, read.flip_y);
        if (!point(N::origin, "ORIGIN", read.origin)) return false;
        if (of_sprite() && !read.rotate_origin) read.rotate_origin = read.origin;
        return true;
    }

    bool place() {
        number(N::elevation, read.elevation);
        if (!point(N::location, "LOCATION", read.location)) return false;
        if (!read.location || !of_sprite()) return true;
        const GameValue location = *call.value(N::location);
        const Components& place = location.get_if<Coordinate>()->parts;
        if (place.size() > 2 && fits({place[2]})) read.elevation = float(place[2]);
        return true;
    }

    bool collider() {
        const bool solid = call.flag(N::solid);
        if (call.given(N::sprites)) read.solid_tags = texts(call, N::sprites);
        read.one_way = read_one_way(call);
        if (call.flag(N::ghost) && !solid) {
            read.solidity = Solidity::GHOST;
            read.solid_tags.emplace();
        } else if (of_sprite() && read.solid_tags ? !read.solid_tags->empty() : solid) {
            read.solidity = Solidity::SOLID;
        }
        if (!of_sprite() && read.solidity) {
            const auto shape = call.word(N::solid);
            read.collider = !solid            ? CollideShape::None
                            : shape == "box"  ? CollideShape::Box
                            : shape == "poly" ? CollideShape::Poly
                                              : CollideShape::Circle;
        }
        // A polygon's tag and box are its collider's.
        if (read.target == Target::polygon && !solid) return true;
        if (read.target != Target::particle && call.given(N::tag)) read.tag = call.text(N::tag);
        return bbox();
    }

    bool bbox() {
        if (const auto corners = call.list(N::bbox_corners); corners.size() == 4) {
            read.bbox = {number(corners[0]), number(corners[1]), number(corners[2]), number(corners[3])};
        } else if (const auto value = call.value(N::bbox)) {
            const auto* range = value->get_if<Range>();
            if (!range || range->start.size() < 2)
                return call.refuse(of_sprite() ? Report::sprite_bbox : Report::shape_bbox, {kind_name(*value)});
            read.bbox = {range->start[0], range->start[1], range->end[0], range->end[1]};
            return fits({range->start[0], range->start[1], range->end[0], range->end[1]});
        }
        return true;
    }

    bool speed() {
        const auto cap = [this](Name name, Name clear, std::string_view modifier, auto& into) {
            if (!call.given(name) && !call.flag(clear)) return true;
            return point(name, modifier, into.emplace());
        };
        return point(N::velocity, "VELOCITY", read.velocity) &&
               cap(N::max_velocity, N::clear_max_velocity, "MAXVELOCITY", read.max_velocity) &&
               cap(N::max_acceleration, N::clear_max_acceleration, "MAXACCELERATION", read.max_acceleration);
    }

    bool shader() {
        if (call.flag(N::clear_shader)) read.shader.emplace();
        if (!call.given(N::shader)) return true;
        const std::string name = call.text(N::shader);
        auto params = read_shader_params(call, name, N::shader_params, under("SHADER"));
        if (!params) return false;
        read.shader = {.shader = name, .params = std::move(params->numbers), .image_params = std::move(params->images)};
        return true;
    }

    bool behaviors() {
        auto choice = read_behavior_choice(call, "SET SPRITE BEHAVIOR");
        if (!choice) return false;
        read.behaviors = *std::move(choice);
        return true;
    }

    bool pattern() {
        constexpr std::string_view reporter = "SET SPRITE PATTERN";
        read.clear_pattern = call.flag(N::clear_pattern);
        if (!call.given(N::pattern)) return true;
        const std::string name = call.text(N::pattern);
        if (!call.program.world->pattern_lookup(call.program.slot, name)) {
            report_pattern_missing(name, reporter, call.context);
            return false;
        }
        auto params = resolve_param_overrides(call, N::pattern_params, reporter);
        if (!params) return false;
        read.pattern = {name, *std::move(params)};
        return true;
    }

    bool parent() {
        if (call.flag(N::clear_parent)) read.link = SpriteSettings::Link{};
        const bool polygon = call.given(N::parent_polygon);
        if (!polygon && !call.given(N::parent)) return true;
        const std::string_view reporter = polygon ? "SET SPRITE PARENT POLYGON" : "SET SPRITE PARENT";
        const auto parent = polygon ? read_polygon_number(call, N::parent_polygon, reporter)
                                    : expect_sprite_number(*call.value(N::parent), reporter, call.context);
        if (!parent) return false;
        if (parent == sprite) return true;  // it goes with itself as it is
        read.link = {parent, call.flag(N::rigid)};
        // As with its place: nobody can know what another program is about to remove.
        return call.program.world->outline(*parent, call.context.errand) ||
               require_sprite(*parent, reporter, call.context);
    }

    void sync() {
        if (call.given(N::sync_room))
            read.sync = {true, call.text(N::sync_room)};
        else if (call.given(N::sync))
            read.sync = {call.flag(N::sync), {}};
    }

    Call& call;
    SpriteSettings& read;
    const std::optional<SpriteId> sprite;
    bool all_fit = true;
};

}  // namespace

bool has_none_of(Call& call, std::span<const RefusedOption> options, std::string_view reporter) {
    for (const auto& [option, report, shown] : options) {
        if (!call.given(option)) continue;
        call.context.report(reporter.empty() ? call.statement.name : reporter, report, {shown});
        return false;
    }
    return true;
}

bool has_no_putimage_options(Call& call, std::string_view reporter) {
    constexpr RefusedOption options[] = {{N::region, Report::sprite_region_option},
                                         {N::map, Report::sprite_map_option}};
    return has_none_of(call, options, reporter);
}

bool has_one_scale(Call& call) {
    return !call.given(N::scale) || !call.given(N::scale_to) || call.refuse(Report::scale_and_scaleto);
}

std::optional<SpriteSettings> read_settings(Call& call, Target target, std::optional<SpriteId> sprite) {
    SpriteSettings settings{.target = target};
    if (!Reader(call, settings, sprite).all()) return {};
    return settings;
}

std::optional<BehaviorChoice> read_behavior_choice(Call& call, std::string_view reporter) {
    BehaviorChoice choice{.clear = call.flag(N::clear_behaviors), .removed = texts(call, N::remove_behavior)};
    if (!call.given(N::behavior)) return choice;
    const std::string name = call.text(N::behavior);
    auto params = resolve_param_overrides(call, N::behavior_params, reporter);
    if (!params) return {};
    if (const auto refusal = call.program.world->check_behavior(call.program.slot, {}, name, *params)) {
        report_not_attached(name, *refusal, 0, reporter, call.context);
        return {};
    }
    choice.added = {name, *std::move(params)};
    return choice;
}

std::optional<OneWayFace> read_one_way(Call& call) {
    if (!call.given(N::one_way)) return {};
    const std::string word = upper_case(call.text(N::one_way));
    for (const OneWayFace face : {OneWayFace::TOP, OneWayFace::BOTTOM, OneWayFace::LEFT, OneWayFace::RIGHT})
        if (word == face_name(face)) return face;
    return OneWayFace::NONE;
}

std::string_view face_name(OneWayFace face) { return edge_name(Edge(face)); }

std::optional<SpriteId> read_polygon_number(Call& call, Name name, std::string_view reporter) {
    const auto number = expect_number(call.value(name).value_or(0), "polygon", SpriteWorld::polygon_count - 1,
                                      reporter.empty() ? call.statement.name : reporter, call.context);
    if (!number) return {};
    const SpriteId polygon = SpriteWorld::first_polygon + *number;
    call.program.scenes->note(call.context, {Scenes::Thing::SPRITE, polygon});
    return polygon;
}

}  // namespace vorex
