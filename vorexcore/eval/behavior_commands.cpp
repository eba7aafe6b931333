#include "vorexcore/eval/behavior_commands.h"

#include <algorithm>
#include <array>

#include "vorexcore/exec/reports.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/host/sprites/behavior_commands.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using N = Name;
using Piece = CommandPiece;

constexpr std::size_t most_frames = 65'536;

/// A command, and what the values are called that stand directly in it, in their order.
struct Form {
    classic::Rule rule;
    std::string_view command;
    std::array<Name, 5> values = {};
};
constexpr Form forms[] = {
    {classic::animate_cmd, "animate", {N::image}},
    {classic::bmove_cmd, "bmove", {N::x, N::y, N::z}},
    {classic::bvelocity_cmd, "bvelocity", {N::x, N::y, N::z}},
    {classic::bacceleration_cmd, "bacceleration", {N::x, N::y, N::z}},
    {classic::bimpulse_cmd, "bimpulse", {N::x, N::y, N::z}},
    {classic::bbounce_cmd, "bbounce", {N::x, N::y, N::z}},
    {classic::bfriction_cmd, "bfriction", {N::x, N::y, N::z}},
    {classic::bstop_cmd, "bstop"},
    {classic::bgravity_cmd, "bgravity", {N::strength}},
    {classic::path_cmd, "path"},
    {classic::balpha_cmd, "balpha", {N::start, N::to_, N::duration}},
    {classic::belevate_cmd, "belevate", {N::start, N::to_, N::duration}},
    {classic::bscale_cmd, "bscale", {N::start_x, N::start_y, N::to_x, N::to_y, N::duration}},
    {classic::brotate_cmd, "brotate", {N::start, N::to_, N::duration}},
    {classic::borigin_cmd, "borigin", {N::x, N::y}},
    {classic::bflipx_cmd, "bflipx"},
    {classic::bflipy_cmd, "bflipy"},
    {classic::bfollow_cmd, "bfollow", {N::target, N::distance, N::speed}},
    {classic::borbit_cmd, "borbit", {N::distance}},
    {classic::boscillate_cmd, "boscillate", {N::amp_x, N::amp_y, N::amp_z}},
    {classic::bshake_cmd, "bshake", {N::amplitude}},
    {classic::bblink_cmd, "bblink", {N::rate}},
    {classic::bimage_cmd, "bimage", {N::image, N::frame}},
    {classic::bshader_cmd, "bshader", {N::shader, N::start, N::to_, N::duration}},
};

/// A keyword, which says yes or has a number behind it.
struct Clause {
    classic::Rule rule;
    Name name;
};
constexpr Clause clauses[] = {
    {classic::absolutex_mod, N::absolute_x},
    {classic::absolutey_mod, N::absolute_y},
    {classic::absolutez_mod, N::absolute_z},
    {classic::animate_noloop, N::noloop},
    {classic::behavior_loop_mod, N::loop},
    {classic::bfollow_elevation_mod, N::elevation},
    {classic::borbit_sprite_center, N::center_sprite},
    {classic::boscillate_decay_mod, N::decay},
    {classic::boscillate_phase_mod, N::phase},
    {classic::boscillate_speed_mod, N::speed},
    {classic::orbit_decay_mod, N::decay},
    {classic::orbit_speed_mod, N::speed},
    {classic::path_absolute_mod, N::absolute},
    {classic::path_loop_mod, N::loop},
    {classic::path_pingpong_mod, N::pingpong},
    {classic::path_speed_mod, N::speed},
    {classic::persistent_mod, N::persistent},
    {classic::seekfirst_mod, N::seek_first},
    {classic::startangle_mod, N::start_angle},
};

/// The first or a later piece of a rule that stands directly inside; null if there is none.
const Piece* find(const Piece& in, classic::Rule rule, std::size_t skipped = 0) {
    for (const Piece& piece : in.pieces)
        if (piece.rule == rule && skipped-- == 0) return &piece;
    return nullptr;
}

/// With the two or three parts that a command takes. What is no coordinate is a place on the x axis.
GameValue as_point(const GameValue& value) {
    const auto* given = value.get_if<Coordinate>();
    if (!given) return coordinate(to_f64(value), 0);
    const Components& place = given->parts;
    return place.size() > 2 ? coordinate({place[0], place[1], place[2]}) : coordinate(place.at(0), place.at(1));
}

/// Evaluates a command from left to right, and makes of it the values that a script would give.
class Arguments {
public:
    Arguments(const Piece& command, const Form& form, ExecContext& c) : c(c), next(form.values.data()) {
        if (form.rule == classic::brotate_cmd && !find(command, classic::variant_expression, 2)) ++next;  // no start
        if (form.rule == classic::bflipx_cmd || form.rule == classic::bflipy_cmd)
            add(N::on, command.text.ends_with("ON"));
        for (const Piece& piece : command.pieces) read(piece);
        if (!frames.empty()) add(N::frames, make_list(std::move(frames)));
    }

    std::vector<Operand> all;

private:
    void add(Name name, GameValue value) {
        if (value.is_set()) all.push_back({.name = name, .given = std::move(value)});
    }

    void read(const Piece& piece) {
        switch (piece.rule) {
            case classic::variant_expression: return add(*next++, number(piece));
            case classic::text_arg: return add_name(*next++, piece.pieces[0]);
            case classic::ident: return add(N::param, piece.text);
            case classic::coord_arg: return add(N::center, point(&piece, "BORBIT"));
            case classic::orbit_axis_mod: return add(N::axis, point(find(piece, classic::coord_arg), "BORBIT AXIS"));
            case classic::behavior_origin_mod:
                return add(N::origin, point(find(piece, classic::coord_arg), "BROTATE ORIGIN"));
            case classic::orbit_direction_mod: return add(N::clockwise, piece.text == "CLOCKWISE");
            case classic::path_point_list: return add(N::points, written_points(piece));
            case classic::path_param_ref: return add(N::points, points_in(piece));
            case classic::animate_frame_item: return add_frames(piece.pieces[0]);
            case classic::animate_framerate:
                if (piece.pieces[0].rule == classic::ofsprite_kw) return add(N::framerate_of_sprite, true);
                return add(N::framerate, number(piece.pieces[0]));
            case classic::eventson_clause: return add(N::events_on, frame_numbers(piece));
            case classic::autobbox_mod:
                return add(N::auto_bbox, piece.pieces.empty() ? GameValue(true) : piece.pieces[0].text);
            default: break;
        }
        const Clause* clause = std::ranges::find(clauses, piece.rule, &Clause::rule);
        const Piece* behind = find(piece, classic::variant_expression);
        if (clause != std::end(clauses)) add(clause->name, behind ? number(*behind) : GameValue(true));
    }

    // ---- numbers and names ----

    GameValue number(const Piece& variant) {
        const Piece& first = variant.pieces[0];
        const double base = plain(first);
        if (first.rule == classic::param_ref) return param_marker(first.text, base);
        if (variant.pieces.size() == 1) return base;
        const Piece& spread = variant.pieces[1];
        const double low = plain(spread.pieces[0]), high = plain(spread.pieces[1]);
        if (spread.rule == classic::variance_mod) return variance_marker(base, low, high);
        return varianceint_marker(base, low, high, !spread.text.empty());
    }
    double plain(const Piece& piece) {
        const GameValue given = value(piece);
        return given.is_number() ? given.number() : 0;
    }

    void add_name(Name name, const Piece& written) {
        const std::string text = display(value(written));
        if (written.rule == classic::param_ref) return add(name, param_marker(written.text, text));
        add(name, name == N::image ? upper_case(text) : text);
    }

    GameValue frame_numbers(const Piece& clause) {
        std::vector<GameValue> numbers;
        for (const Piece& frame : clause.pieces) numbers.emplace_back(to_signed32(value(frame)));
        return make_list(std::move(numbers));
    }

    void add_frames(const Piece& item) {
        const bool is_range = item.rule == classic::animate_frame_range;
        const GameValue given = value(is_range ? item.pieces[0] : item);
        if (const auto* list = given.get_if<Array>(); list && !is_range) {
            for (const GameValue& frame : list->elements()) frames.emplace_back(to_signed32(frame));
            return;
        }
        const std::int64_t first = to_signed32(given);
        const std::int64_t last = is_range ? to_signed32(value(item.pieces[1])) : first;
        const std::int64_t count = std::abs(last - first) + 1, step = last < first ? -1 : 1;
        if (std::cmp_greater(count, most_frames - frames.size()))
            return c.report("ANIMATE", "An animation can have at most " + std::to_string(most_frames) + " frames",
                            "Check the numbers on both sides of TO.");
        for (std::int64_t i = 0; i < count; ++i) frames.emplace_back(first + i * step);
    }

    // ---- points: unset where there is none, or after a report ----

    GameValue point(const Piece* argument, std::string_view statement) {
        if (!argument) return GameValue::unset();
        const Piece& written = argument->pieces[0];
        if (written.rule == classic::variant_coordinate) {
            std::vector<GameValue> parts;
            for (const Piece& part : written.pieces) parts.push_back(number(part));
            return make_list(std::move(parts));
        }
        const GameValue given = value(written);
        if (!expect_coordinate(given, statement, c)) return GameValue::unset();
        return written.rule == classic::param_ref ? param_marker(written.text, as_point(given)) : as_point(given);
    }

    GameValue written_points(const Piece& list) {
        std::vector<GameValue> points;
        for (const Piece& written : list.pieces)
            if (const GameValue point = value(written.pieces[0]); expect_coordinate(point, "PATH", c))
                points.push_back(as_point(point));
        return make_list(std::move(points));
    }

    GameValue points_in(const Piece& variable) {
        const GameValue given = value(variable);
        if (given.get_if<Mutation>()) return given;
        const auto* array = given.get_if<Array>();
        if (!array) return c.report(Report::path_variable_kind, {variable.text}), GameValue::unset();
        std::vector<GameValue> points = array->elements();
        std::ranges::transform(points, points.begin(), as_point);
        return make_list(std::move(points));
    }

    GameValue value(const Piece& piece) { return piece.expression->eval(c); }

    ExecContext& c;
    const Name* next;
    std::vector<GameValue> frames;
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
    const Form& form = *std::ranges::find(forms, command.rule, &Form::rule);
    BehaviorParams defaults;  // a block has those of all its lines, whichever are chosen
    auto made = make_behavior_command(form.command, Arguments(command, form, context).all, defaults);
    if (made) return *std::move(made);
    if (!context.stopped()) context.report("BEHAVIOR", made.error());
    return BehaviorCmd::BStop{};
}

}  // namespace vorex
