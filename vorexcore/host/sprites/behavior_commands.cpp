#include "vorexcore/host/sprites/behavior_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "vorexcore/exec/reports.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using Cmd = BehaviorCmd;
using N = Name;

constexpr double usual_seek_speed = 2;

/// Unset unless the value is an object with that field.
GameValue field(const GameValue& value, Name name) {
    const Object* object = value.get_if<Object>();
    return object ? object->get_any_case(text_of(name)) : GameValue::unset();
}

/// The 2 or 3 parts of a coordinate or a list; none for anything else.
std::vector<GameValue> parts_of(const GameValue& point) {
    std::vector<GameValue> parts;
    if (const auto* given = point.get_if<Coordinate>()) parts.assign(given->parts.begin(), given->parts.end());
    if (const auto* list = point.get_if<Array>(); list && list->size() <= 3) parts = list->elements();
    if (parts.size() != 2 && parts.size() != 3) parts.clear();
    return parts;
}

std::optional<ParamValue::Coord> plain_point(const GameValue& point) {
    const auto parts = parts_of(point);
    if (parts.empty() || !std::ranges::all_of(parts, &GameValue::is_number)) return {};
    return ParamValue::Coord{parts[0].number(), parts[1].number(),
                             parts.size() > 2 ? std::optional(parts[2].number()) : std::nullopt};
}

/// Lists of one size that stand in a list arrive as one array of two dimensions.
std::vector<GameValue> rows_of(const Array& array) {
    const Shape shape = array.shape();
    std::vector<GameValue> elements = array.elements(), rows;
    if (shape.size() != 2 || shape[1] == 0) return elements;
    for (auto row = elements.begin(); std::cmp_greater_equal(elements.end() - row, shape[1]); row += shape[1])
        rows.push_back(make_list({row, row + shape[1]}));
    return rows;
}

/// The arguments of one command. The first refusal counts; what is read after it means nothing.
class Reader {
public:
    Reader(std::string_view command, std::span<const Operand> arguments, BehaviorParams& defaults)
        : command(command), arguments(arguments), defaults(defaults) {}

    /// Unset if it isn't given.
    GameValue value(Name name) const {
        const auto found = std::ranges::find(arguments, name, &Operand::name);
        return found == arguments.end() ? GameValue::unset() : found->given;
    }
    GameValue required(Name name) {
        GameValue given = value(name);
        if (!given.is_set()) refuse(failure(Report::operation_argument_missing, {command, text_of(name)}).text);
        return given;
    }
    bool flag(Name name, bool otherwise = false) const {
        return value(name).is_set() ? truthy(value(name)) : otherwise;
    }

    VariantValue number(Name name) { return number(name, required(name)); }
    std::optional<VariantValue> maybe(Name name) {
        return value(name).is_set() ? std::optional(number(name)) : std::nullopt;
    }
    /// Yes, no, or the speed.
    std::optional<VariantValue> seek() {
        const GameValue given = value(N::seek_first);
        if (given.is_integer() && given.as_integer() == 0) return {};
        if (given.is_integer() && given.as_integer() == 1) return VariantValue::Fixed{usual_seek_speed};
        return maybe(N::seek_first);
    }

    std::optional<CoordValue> point(Name name) {
        const GameValue given = value(name);
        if (!given.is_set()) return {};
        if (const auto parts = parts_of(given); !parts.empty()) {
            CoordValue::Components made{number(name, parts[0]), number(name, parts[1]), {}};
            if (parts.size() > 2) made.z = number(name, parts[2]);
            return made;
        }
        if (!field(given, N::marker_param).is_set())
            refuse(fmt::format("{} is (x, y), a list of numbers, or vorex.param(...)", text_of(name)));
        else if (const auto usual = plain_point(field(given, N::default_)))
            return CoordValue::ParamRef{parameter(given, *usual), usual->x, usual->y, usual->z};
        else
            refuse(fmt::format("{}: a point parameter's default is (x, y)", text_of(name)));
        return {};
    }

    TextValue text(Name name) {
        const GameValue given = required(name);
        if (given.is_text()) return TextValue::Fixed{given.text()};
        if (!field(given, N::marker_param).is_set()) {
            refuse(fmt::format("{} is text or vorex.param(...)", text_of(name)));
            return {};
        }
        const GameValue usual = field(given, N::default_);
        const std::string text = usual.is_set() ? display(usual) : "";
        return TextValue::ParamRef{parameter(given, ParamValue::Text{text}), text};
    }

    std::vector<std::int32_t> frames(Name name) const {
        std::vector<std::int32_t> numbers;
        const GameValue given = value(name);
        if (const auto* list = given.get_if<Array>())
            for (const GameValue& frame : list->elements()) numbers.push_back(to_signed32(to_f64(frame)));
        return numbers;
    }

    void refuse(std::string why) {
        if (!refusal) refusal = std::move(why);
    }
    std::optional<std::string> refusal;

private:
    VariantValue number(Name name, const GameValue& given) {
        if (given.is_number()) return VariantValue::Fixed{given.number()};
        const GameValue low = field(given, N::low), high = field(given, N::high);
        const bool has_spread = low.is_set() && high.is_set();
        if (const GameValue base = field(given, N::marker_variance); base.is_set() && has_spread)
            return VariantValue::Variance{to_f64(base), to_f64(low), to_f64(high)};
        if (const GameValue base = field(given, N::marker_varianceint); base.is_set() && has_spread) {
            const GameValue nonzero = field(given, N::nonzero);
            return VariantValue::VarianceInt{to_f64(base), to_i64(low), to_i64(high),
                                             nonzero.is_set() && truthy(nonzero)};
        }
        if (!field(given, N::marker_param).is_set()) {
            refuse(fmt::format("{} is a number, vorex.param(...), vorex.variance(...) or vorex.varianceint(...)",
                               text_of(name)));
            return {};
        }
        const GameValue usual = field(given, N::default_);
        if (usual.is_set() && !usual.is_number())
            refuse(fmt::format("{}: a number parameter's default is a number", text_of(name)));
        const double number = usual.is_number() ? usual.number() : 0;
        return VariantValue::ParamRef{parameter(given, ParamValue::Number{number}), number};
    }

    /// Its name, in the capitals in which sprites give their values.
    std::string parameter(const GameValue& marker, ParamValue usual) {
        std::string name = upper_case(display(field(marker, N::marker_param)));
        name.erase(0, name.find_first_not_of('@'));
        defaults.emplace(name, std::move(usual));
        return name;
    }

    const std::string_view command;
    const std::span<const Operand> arguments;
    BehaviorParams& defaults;
};

// ---- the commands. Between braces the arguments are read in their order. ----

template <class Command>
Cmd on_three_axes(Reader& r) {
    return Command{r.number(N::x), r.number(N::y), r.maybe(N::z)};
}

template <class Command>
Cmd over_time(Reader& r) {
    return Command{r.number(N::start), r.number(N::to_), r.number(N::duration), r.flag(N::loop)};
}

template <class Command>
Cmd flip(Reader& r) {
    r.required(N::on);
    return Command{r.flag(N::on)};
}

template <class Command, Name name>
Cmd of_one_number(Reader& r) {
    return Command{r.number(name)};
}

Cmd stop(Reader&) { return Cmd::BStop{}; }
Cmd origin(Reader& r) { return Cmd::BOrigin{r.number(N::x), r.number(N::y)}; }
Cmd image(Reader& r) { return Cmd::BImage{r.text(N::image), r.maybe(N::frame)}; }

Cmd move(Reader& r) {
    return Cmd::BMove{r.number(N::x),        r.number(N::y),        r.maybe(N::z),
                      r.flag(N::absolute_x), r.flag(N::absolute_y), r.flag(N::absolute_z)};
}

Cmd rotate(Reader& r) {
    Cmd::BRotate made{.to = r.number(N::to_), .duration = r.number(N::duration), .loop = r.flag(N::loop)};
    made.from = r.maybe(N::start);
    made.origin = r.point(N::origin);
    return made;
}

Cmd scale(Reader& r) {
    return Cmd::BScale{r.number(N::start_x), r.number(N::start_y),  r.number(N::to_x),
                       r.number(N::to_y),    r.number(N::duration), r.flag(N::loop)};
}

void read_waypoints(Reader& r, Cmd::Path& path) {
    const GameValue points = r.required(N::points);
    if (const auto* shape = points.get_if<Mutation>()) {
        for (const auto& [x, y] : shape->points) path.points.push_back({x, y});
        return;
    }
    const auto* list = points.get_if<Array>();
    if (!list) return r.refuse("path(): points is a list of (x, y) points, or a vorex.Mutation");
    bool elevated = false;
    for (const GameValue& element : rows_of(*list)) {
        const auto point = plain_point(element);
        if (!point) return r.refuse("path(): each point is (x, y) or (x, y, z)");
        path.points.push_back({point->x, point->y});
        path.elevations.push_back(point->z.value_or(0));
        elevated = elevated || point->z;
    }
    if (!elevated) path.elevations.clear();
}

Cmd path(Reader& r) {
    Cmd::Path made{.absolute = r.flag(N::absolute), .loop = r.flag(N::loop), .pingpong = r.flag(N::pingpong)};
    read_waypoints(r, made);
    made.speed = r.maybe(N::speed);
    made.seek_first_speed = r.seek();
    return made;
}

Cmd follow(Reader& r) {
    return Cmd::BFollow{r.number(N::target), r.number(N::distance), r.maybe(N::speed), r.maybe(N::elevation), r.seek()};
}

Cmd orbit(Reader& r) {
    const VariantValue distance = r.number(N::distance);
    return Cmd::BOrbit{.center = r.point(N::center),
                       .center_sprite = r.maybe(N::center_sprite),
                       .distance = distance,
                       .start_angle = r.maybe(N::start_angle),
                       .speed = r.maybe(N::speed),
                       .clockwise = r.flag(N::clockwise, true),
                       .decay = r.maybe(N::decay),
                       .axis = r.point(N::axis),
                       .seek_first_speed = r.seek()};
}

Cmd oscillate(Reader& r) {
    return Cmd::BOscillate{r.number(N::amp_x), r.number(N::amp_y), r.maybe(N::amp_z),    r.maybe(N::speed),
                           r.maybe(N::decay),  r.maybe(N::phase),  r.flag(N::persistent)};
}

Cmd shader(Reader& r) {
    std::optional<std::string> param;
    if (const GameValue given = r.value(N::param); given.is_set()) {
        param = upper_case(display(given));  // as the shader's slots are called
        param->erase(0, param->find_first_not_of('@'));
    }
    return Cmd::BShader{r.text(N::shader),    param,          r.maybe(N::start), r.maybe(N::to_),
                        r.maybe(N::duration), r.flag(N::loop)};
}

Cmd animate(Reader& r) {
    Cmd::Animate made{.image = r.text(N::image), .frames = r.frames(N::frames), .events_on = r.frames(N::events_on)};
    made.use_sprite_framerate = r.flag(N::framerate_of_sprite);
    made.framerate = made.use_sprite_framerate ? VariantValue::Fixed{1} : r.number(N::framerate);
    if (const GameValue box = r.value(N::auto_bbox); box.is_text()) made.auto_bbox_slice = box.text();
    made.auto_bbox = made.auto_bbox_slice || r.flag(N::auto_bbox);
    made.noloop = r.flag(N::noloop);
    return made;
}

struct Row {
    std::string_view name;
    Cmd (*make)(Reader&);
};
constexpr Row rows[] = {
    {"bvelocity", on_three_axes<Cmd::BVelocity>},
    {"bacceleration", on_three_axes<Cmd::BAcceleration>},
    {"bimpulse", on_three_axes<Cmd::BImpulse>},
    {"bfriction", on_three_axes<Cmd::BFriction>},
    {"bbounce", on_three_axes<Cmd::BBounce>},
    {"bstop", stop},
    {"bgravity", of_one_number<Cmd::BGravity, N::strength>},
    {"brotate", rotate},
    {"balpha", over_time<Cmd::BAlpha>},
    {"bscale", scale},
    {"bblink", of_one_number<Cmd::BBlink, N::rate>},
    {"bshake", of_one_number<Cmd::BShake, N::amplitude>},
    {"bflipx", flip<Cmd::BFlipX>},
    {"bflipy", flip<Cmd::BFlipY>},
    {"bmove", move},
    {"path", path},
    {"belevate", over_time<Cmd::BElevate>},
    {"borigin", origin},
    {"bfollow", follow},
    {"borbit", orbit},
    {"boscillate", oscillate},
    {"bimage", image},
    {"bshader", shader},
    {"animate", animate},
};

Object::Field entry(Name name, GameValue value) { return {std::string(text_of(name)), std::move(value)}; }

}  // namespace

Result<BehaviorCmd> make_behavior_command(std::string_view name, std::span<const Operand> arguments,
                                          BehaviorParams& defaults) {
    const Row* row = std::ranges::find(rows, name, &Row::name);
    if (row == std::end(rows)) return Failure{fmt::format("there is no behavior command called {}", name)};
    Reader reader(name, arguments, defaults);
    BehaviorCmd made = row->make(reader);
    if (reader.refusal) return Failure{*reader.refusal};
    return made;
}

GameValue param_marker(GameValue name, GameValue default_value) {
    std::vector<Object::Field> fields{entry(N::marker_param, std::move(name))};
    if (default_value.is_set()) fields.push_back(entry(N::default_, std::move(default_value)));
    return make_object(std::move(fields));
}

GameValue variance_marker(GameValue base, GameValue low, GameValue high) {
    return make_object({entry(N::marker_variance, base), entry(N::low, low), entry(N::high, high)});
}

GameValue varianceint_marker(GameValue base, GameValue low, GameValue high, bool nonzero) {
    return make_object(
        {entry(N::marker_varianceint, base), entry(N::low, low), entry(N::high, high), entry(N::nonzero, nonzero)});
}

}  // namespace vorex
