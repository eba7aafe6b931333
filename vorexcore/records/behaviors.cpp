#include "vorexcore/records/behaviors.h"

#include <algorithm>
#include <cmath>

#include "vorexrecord/json_reader.h"

namespace vorex {

using namespace record;

namespace {

/// A hook for a union that may also be given as a bare value, which `make` turns into the union.
template <class To, class Plain, auto make>
bool or_plain(JsonReader& in, void* to) {
    auto& value = *static_cast<To*>(to);
    Plain plain{};
    return in.either(
        "Either", [&] { return in.value(value); }, [&] { return in.value(plain) && (value = make(plain), true); });
}
VariantValue fixed(double number) { return VariantValue::Fixed{number}; }
CoordValue point(std::array<double, 2> pair) { return CoordValue::Components{fixed(pair[0]), fixed(pair[1]), {}}; }
ParamValue number(double value) { return ParamValue::Number{value}; }
constexpr auto number_too = or_plain<VariantValue, double, fixed>;
constexpr auto pair_too = or_plain<CoordValue, std::array<double, 2>, point>;
constexpr auto plain_default = or_plain<ParamValue, double, number>;

/// Files of earlier versions give an orbit's centre as three numbers.
void old_center(void* of) {
    auto& orbit = *static_cast<BehaviorCmd::BOrbit*>(of);
    if (orbit.center || !orbit.center_x || !orbit.center_y) return;
    orbit.center = point({*orbit.center_x, *orbit.center_y});
    if (orbit.center_z) (*orbit.center->value.get_if<CoordValue::Components>()).z = fixed(*orbit.center_z);
}

/// Looks for such a number anywhere in a record.
bool excludes_every_value(const Type& type, const void* in) {
    if (&type == &type_of<VariantValue::VarianceInt>) {
        const auto& drawn = *static_cast<const VariantValue::VarianceInt*>(in);
        return drawn.nonzero && drawn.low == drawn.high && std::trunc(drawn.base) + double(drawn.low) == 0;
    }
    switch (type.kind) {
        case Kind::record:
            return std::any_of(type.record->fields.begin(), type.record->fields.end(),
                               [in](const Field& field) { return excludes_every_value(*field.type, field.in(in)); });
        case Kind::variant: {
            const auto [content, place] = type.elements(in);
            return excludes_every_value(*type.cases->cases[place].type, content);
        }
        case Kind::optional: {
            const auto [first, count] = type.elements(in);
            return count && excludes_every_value(*type.element, first);
        }
        default: return false;
    }
}

}  // namespace

bool excludes_every_value(const BehaviorCmd& command) { return excludes_every_value(type_of<BehaviorCmd>, &command); }

TABLE(BehaviorCmd::Animate, FIELD(image), FIELD(frames), FIELD(framerate), FIELD(events_on, defaulted),
      FIELD(use_sprite_framerate, defaulted), FIELD(auto_bbox, defaulted), FIELD(auto_bbox_slice, omit),
      FIELD(noloop, defaulted), FIELD(frame_durations_ms, defaulted), FIELD(frame_bboxes, defaulted));
TABLE(BehaviorCmd::BMove, FIELD(x), FIELD(y), FIELD(z, omit), FIELD(absolute_x), FIELD(absolute_y),
      FIELD(absolute_z, defaulted));
TABLE(BehaviorCmd::BVelocity, FIELD(vx), FIELD(vy), FIELD(vz, omit));
TABLE(BehaviorCmd::BBounce, FIELD(x_restitution), FIELD(y_restitution), FIELD(z_restitution, omit));
TABLE(BehaviorCmd::BFriction, FIELD(x_friction), FIELD(y_friction), FIELD(z_friction, omit));
TABLE(BehaviorCmd::BGravity, FIELD(strength));
TABLE(BehaviorCmd::BAcceleration, FIELD(dx), FIELD(dy), FIELD(dz, omit));
TABLE(BehaviorCmd::BImpulse, FIELD(ix), FIELD(iy), FIELD(iz, omit));
TABLE(BehaviorCmd::Path, FIELD(absolute), FIELD(points), FIELD(elevations, omit | defaulted), FIELD(speed), FIELD(loop),
      FIELD(pingpong), FIELD(seek_first_speed));
TABLE(BehaviorCmd::BAlpha, FIELD(from), FIELD(to), FIELD(duration), FIELD(loop));
TABLE(BehaviorCmd::BElevate, FIELD(from), FIELD(to), FIELD(duration), FIELD(loop));
TABLE(BehaviorCmd::BScale, FIELD(from_x), FIELD(from_y), FIELD(to_x), FIELD(to_y), FIELD(duration), FIELD(loop));
TABLE(BehaviorCmd::BRotate, FIELD(from), FIELD(to), FIELD(duration), FIELD(origin, {}, pair_too), FIELD(loop));
TABLE(BehaviorCmd::BFlipX, FIELD(on));
TABLE(BehaviorCmd::BFlipY, FIELD(on));
TABLE(BehaviorCmd::BFollow, FIELD(target, {}, number_too), FIELD(distance), FIELD(speed), FIELD(elevation, omit),
      FIELD(seek_first_speed));
TABLE(BehaviorCmd::BOrbit, FIELD(center, omit), FIELD(center_x, read_only), FIELD(center_y, read_only),
      FIELD(center_z, read_only), FIELD(center_sprite, {}, number_too), FIELD(distance), FIELD(start_angle),
      FIELD(speed), FIELD(clockwise), FIELD(decay), FIELD(axis, omit), FIELD(seek_first_speed))
    .finished_by(old_center);
TABLE(BehaviorCmd::BOscillate, FIELD(amp_x), FIELD(amp_y), FIELD(amp_z, omit), FIELD(speed), FIELD(decay), FIELD(phase),
      FIELD(persistent));
TABLE(BehaviorCmd::BShake, FIELD(amplitude));
TABLE(BehaviorCmd::BBlink, FIELD(rate));
TABLE(BehaviorCmd::BImage, FIELD(image), FIELD(frame, {}, number_too));
TABLE(BehaviorCmd::BOrigin, FIELD(x), FIELD(y));
TABLE(BehaviorCmd::BShader, FIELD(shader), FIELD(param, omit), FIELD(from, omit), FIELD(to, omit),
      FIELD(duration, omit), FIELD(loop));
TABLE(BehaviorCmd::Collision, FIELD(phase), FIELD(handler));
CASES(BehaviorCmd, CASE(Animate), CASE(BMove), CASE(BVelocity), CASE(BBounce), CASE(BFriction), CASE(BGravity),
      CASE(BAcceleration), CASE(BImpulse), CASE(BStop), CASE(Path), CASE(BAlpha), CASE(BElevate), CASE(BScale),
      CASE(BRotate), CASE(BFlipX), CASE(BFlipY), CASE(BFollow), CASE(BOrbit), CASE(BOscillate), CASE(BShake),
      CASE(BBlink), CASE(BImage), CASE(BOrigin), CASE(BShader), CASE(Collision))
    .tagged("bcmd");
TABLE(SavedBehavior, FIELD(commands), FIELD(param_defaults, omit | defaulted, plain_default));

}  // namespace vorex
