#include "vorexcore/eval/behavior_commands.h"

#include <algorithm>

#include "vorexcore/host/arguments.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using Cmd = BehaviorCmd;
using Piece = CommandPiece;

constexpr double usual_seek_speed = 2;
constexpr std::size_t most_frames = 65'536;

/// The first or a later piece of a rule that stands directly inside; null if there is none.
const Piece* find(const Piece& in, classic::Rule rule, std::size_t skipped = 0) {
    for (const Piece& piece : in.pieces)
        if (piece.rule == rule && skipped-- == 0) return &piece;
    return nullptr;
}

std::optional<double> third(const GameValue& coordinate) {
    const Components& place = coordinate.as<Coordinate>().place;
    return place.size() > 2 ? std::optional(place[2]) : std::nullopt;
}

/// The values of one command. Records are filled between braces, so expressions are evaluated in the members' order.
class Values {
public:
    Values(const Piece& command, ExecContext& c) : command(command), c(c) {}

    BehaviorCmd convert() {
        using namespace classic;
        const bool loop = has(behavior_loop_mod);
        switch (command.rule) {
            case animate_cmd: return animate();
            case bmove_cmd:
                return Cmd::BMove{at(0), at(1), maybe(2), has(absolutex_mod), has(absolutey_mod), has(absolutez_mod)};
            case bvelocity_cmd: return Cmd::BVelocity{at(0), at(1), maybe(2)};
            case bacceleration_cmd: return Cmd::BAcceleration{at(0), at(1), maybe(2)};
            case bimpulse_cmd: return Cmd::BImpulse{at(0), at(1), maybe(2)};
            case bbounce_cmd: return Cmd::BBounce{at(0), at(1), maybe(2)};
            case bfriction_cmd: return Cmd::BFriction{at(0), at(1), maybe(2)};
            case bgravity_cmd: return Cmd::BGravity{at(0)};
            case path_cmd: return path();
            case balpha_cmd: return Cmd::BAlpha{at(0), at(1), at(2), loop};
            case belevate_cmd: return Cmd::BElevate{at(0), at(1), at(2), loop};
            case bscale_cmd: return Cmd::BScale{at(0), at(1), at(2), at(3), at(4), loop};
            case brotate_cmd: {
                const std::size_t to = find(command, variant_expression, 2) ? 1 : 0;
                return Cmd::BRotate{to ? maybe(0) : std::nullopt, at(to), at(to + 1),
                                    point(find(command, behavior_origin_mod), "BROTATE ORIGIN"), loop};
            }
            case borigin_cmd: return Cmd::BOrigin{at(0), at(1)};
            case bflipx_cmd: return Cmd::BFlipX{command.text.ends_with("ON")};
            case bflipy_cmd: return Cmd::BFlipY{command.text.ends_with("ON")};
            case bfollow_cmd: return Cmd::BFollow{at(0), at(1), maybe(2), clause(bfollow_elevation_mod), seek()};
            case borbit_cmd: return orbit();
            case boscillate_cmd:
                return Cmd::BOscillate{at(0),
                                       at(1),
                                       maybe(2),
                                       clause(boscillate_speed_mod),
                                       clause(boscillate_decay_mod),
                                       clause(boscillate_phase_mod),
                                       has(persistent_mod)};
            case bshake_cmd: return Cmd::BShake{at(0)};
            case bblink_cmd: return Cmd::BBlink{at(0)};
            case bimage_cmd: return Cmd::BImage{name(upper_case), maybe(0)};
            case bshader_cmd:
                return Cmd::BShader{name(as_written), text_of(command, ident), maybe(0), maybe(1), maybe(2), loop};
            default: return Cmd::BStop{};
        }
    }

private:
    // ---- commands with more than plain values ----

    Cmd::Animate animate() {
        Cmd::Animate made{.image = name(upper_case)};
        for (const Piece& item : command.pieces)
            if (item.rule == classic::animate_frame_item) add_frames(item.pieces[0], made.frames);
        const Piece& rate = find(command, classic::animate_framerate)->pieces[0];
        made.use_sprite_framerate = rate.rule == classic::ofsprite_kw;
        made.framerate = made.use_sprite_framerate ? VariantValue::Fixed{1} : number(rate);
        if (const Piece* events = find(command, classic::eventson_clause))
            for (const Piece& frame : events->pieces) made.events_on.push_back(to_signed32(value(frame)));
        if (const Piece* box = find(command, classic::autobbox_mod)) {
            made.auto_bbox = true;
            made.auto_bbox_slice = text_of(*box, classic::string);
        }
        made.noloop = has(classic::animate_noloop);
        return made;
    }

    void add_frames(const Piece& item, std::vector<std::int32_t>& frames) {
        const bool is_range = item.rule == classic::animate_frame_range;
        const std::int64_t first = to_signed32(value(is_range ? item.pieces[0] : item));
        const std::int64_t last = is_range ? to_signed32(value(item.pieces[1])) : first;
        const std::int64_t count = std::abs(last - first) + 1, step = last < first ? -1 : 1;
        if (std::cmp_greater(count, most_frames - frames.size()))
            return c.report("ANIMATE", "An animation can have at most " + std::to_string(most_frames) + " frames",
                            "Check the numbers on both sides of TO.");
        for (std::int64_t i = 0; i < count; ++i) frames.push_back(static_cast<std::int32_t>(first + i * step));
    }

    Cmd::Path path() {
        Cmd::Path made{.absolute = has(classic::path_absolute_mod)};
        bool elevated = false;
        const auto add = [&](const GameValue& point) {
            const auto* given = point.get_if<Coordinate>();
            const std::optional<double> z = given ? third(point) : std::nullopt;
            made.points.push_back({given ? given->place.at(0) : to_f64(point), given ? given->place.at(1) : 0});
            made.elevations.push_back(z.value_or(0));
            elevated = elevated || z;
        };
        if (const Piece* list = find(command, classic::path_point_list)) {
            for (const Piece& written : list->pieces)
                if (const GameValue point = value(written.pieces[0]); expect_coordinate(point, "PATH", c)) add(point);
        } else {
            const Piece& variable = *find(command, classic::path_param_ref);
            const GameValue points = value(variable);
            if (const auto* array = points.get_if<Array>())
                std::ranges::for_each(array->elements(), add);
            else if (const auto* shape = points.get_if<Mutation>())
                for (const auto& [x, y] : shape->points) made.points.push_back({x, y});
            else
                c.report(Report::path_variable_kind, {variable.text});
        }
        if (!elevated) made.elevations.clear();
        made.speed = clause(classic::path_speed_mod);
        made.loop = has(classic::path_loop_mod);
        made.pingpong = has(classic::path_pingpong_mod);
        made.seek_first_speed = seek();
        return made;
    }

    Cmd::BOrbit orbit() {
        const Piece* direction = find(command, classic::orbit_direction_mod);
        return {.center = point(&command, "BORBIT"),
                .center_sprite = clause(classic::borbit_sprite_center),
                .distance = at(0),
                .start_angle = clause(classic::startangle_mod),
                .speed = clause(classic::orbit_speed_mod),
                .clockwise = !direction || direction->text == "CLOCKWISE",
                .decay = clause(classic::orbit_decay_mod),
                .axis = point(find(command, classic::orbit_axis_mod), "BORBIT AXIS"),
                .seek_first_speed = seek()};
    }

    // ---- numbers ----

    VariantValue at(std::size_t place) { return *maybe(place); }
    std::optional<VariantValue> maybe(std::size_t place) { return number_in(&command, place); }
    std::optional<VariantValue> clause(classic::Rule rule) { return number_in(find(command, rule), 0); }
    std::optional<VariantValue> seek() {
        if (!has(classic::seekfirst_mod)) return {};
        return clause(classic::seekfirst_mod).value_or(VariantValue::Fixed{usual_seek_speed});
    }
    std::optional<VariantValue> number_in(const Piece* around, std::size_t place) {
        const Piece* written = around ? find(*around, classic::variant_expression, place) : nullptr;
        return written ? std::optional(number(*written)) : std::nullopt;
    }

    VariantValue number(const Piece& variant) {
        const Piece& first = variant.pieces[0];
        if (first.rule == classic::param_ref) return VariantValue::ParamRef{first.text, plain(first)};
        const double base = plain(first);
        if (variant.pieces.size() == 1) return VariantValue::Fixed{base};
        const Piece& spread = variant.pieces[1];
        const Piece &low = spread.pieces[0], &high = spread.pieces[1];
        if (spread.rule == classic::variance_mod) return VariantValue::Variance{base, plain(low), plain(high)};
        return VariantValue::VarianceInt{base, whole(low), whole(high), !spread.text.empty()};
    }
    double plain(const Piece& piece) {
        const GameValue given = value(piece);
        return given.is_number() ? given.number() : 0;
    }
    std::int64_t whole(const Piece& piece) {
        const GameValue given = value(piece);
        return given.is_number() ? to_i64(given) : 0;
    }

    // ---- names and points ----

    static std::string as_written(std::string_view name) { return std::string(name); }
    TextValue name(std::string (*spelled)(std::string_view)) {
        const Piece& written = find(command, classic::text_arg)->pieces[0];
        const std::string text = display(value(written));
        if (written.rule == classic::param_ref) return TextValue::ParamRef{written.text, text};
        return TextValue::Fixed{spelled(text)};
    }

    std::optional<CoordValue> point(const Piece* around, std::string_view statement) {
        const Piece* argument = around ? find(*around, classic::coord_arg) : nullptr;
        if (!argument) return {};
        const Piece& written = argument->pieces[0];
        if (written.rule == classic::variant_coordinate)
            return CoordValue::Components{number(written.pieces[0]), number(written.pieces[1]), number_in(&written, 2)};
        const GameValue given = value(written);
        const auto place = expect_coordinate(given, statement, c);
        if (!place) return {};
        const auto z = third(given);
        if (written.rule == classic::param_ref) return CoordValue::ParamRef{written.text, place->x, place->y, z};
        CoordValue::Components made{VariantValue::Fixed{place->x}, VariantValue::Fixed{place->y}, {}};
        if (z) made.z = VariantValue::Fixed{*z};
        return made;
    }

    bool has(classic::Rule rule) const { return find(command, rule); }
    static std::optional<std::string> text_of(const Piece& around, classic::Rule rule) {
        const Piece* piece = find(around, rule);
        return piece ? std::optional(piece->text) : std::nullopt;
    }
    GameValue value(const Piece& piece) { return piece.expression->eval(c); }

    const Piece& command;
    ExecContext& c;
};

}  // namespace

CommandPiece build_behavior_command(Pair pair, Builder& b, std::vector<WrittenParameter>& parameters) {
    switch (pair.rule()) {
        case classic::expression: return {.rule = pair.rule(), .expression = b.expression(pair)};
        case classic::string: return {pair.rule(), Builder::unquoted(pair)};
        case classic::path_param_ref: return {pair.rule(), Builder::name(pair.child()), b.variable(pair.child())};
        case classic::param_ref: {
            Piece made{pair.rule(), Builder::name(pair.child()), b.expression(pair.find(classic::expression))};
            if (std::ranges::count(parameters, made.text, &WrittenParameter::name) == 0)
                parameters.push_back({made.text, *made.expression, b.position(pair)});
            return made;
        }
        default: break;
    }
    Piece made{pair.rule()};
    std::uint32_t read_to = pair.begin();
    for (Pair child : pair.children()) {
        made.pieces.push_back(build_behavior_command(child, b, parameters));
        read_to = child.end();
    }
    if (made.pieces.empty()) made.text = upper_case(pair.trimmed());
    if (pair.rule() == classic::varianceint_mod && pair.text().find(',', read_to - pair.begin()) != std::string::npos)
        made.text = "NONZERO";  // the word leaves no pair
    return made;
}

BehaviorCmd convert_behavior_command(const CommandPiece& command, ExecContext& context) {
    return Values(command, context).convert();
}

}  // namespace vorex
