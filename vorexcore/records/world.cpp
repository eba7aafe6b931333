#include "vorexcore/records/world.h"

#include <cmath>

#include "vorexrecord/binary.h"
#include "vorexrecord/json_reader.h"

namespace vorex {

using namespace record;

/// A hook for a union that may also be given as a bare value, which `make` turns into the union.
template <class To, class Plain, auto make>
bool or_plain(JsonReader& in, void* to) {
    auto& value = *static_cast<To*>(to);
    Plain plain{};
    return in.either(
        "Either", [&] { return in.value(value); }, [&] { return in.value(plain) && (value = make(plain), true); });
}
static VariantValue fixed(double number) { return VariantValue::Fixed{number}; }
static CoordValue point(std::array<double, 2> pair) {
    return CoordValue::Components{fixed(pair[0]), fixed(pair[1]), {}};
}
static ParamValue number(double value) { return ParamValue::Number{value}; }
constexpr auto number_too = or_plain<VariantValue, double, fixed>;
constexpr auto pair_too = or_plain<CoordValue, std::array<double, 2>, point>;
constexpr auto plain_default = or_plain<ParamValue, double, number>;

/// Files of earlier versions give an orbit's centre as three numbers.
static void old_center(void* of) {
    auto& orbit = *static_cast<BehaviorCmd::BOrbit*>(of);
    if (orbit.center || !orbit.center_x || !orbit.center_y) return;
    orbit.center = point({*orbit.center_x, *orbit.center_y});
    if (orbit.center_z) (*orbit.center->value.get_if<CoordValue::Components>()).z = fixed(*orbit.center_z);
}

TABLE(VariantValue::Fixed, FIELD(value));
TABLE(VariantValue::Variance, FIELD(base), FIELD(low), FIELD(high));
TABLE(VariantValue::VarianceInt, FIELD(base), FIELD(low), FIELD(high), FIELD(nonzero));
TABLE(VariantValue::ParamRef, FIELD(name), FIELD_AS("default", default_));
CASES(VariantValue, CASE(Fixed), CASE(Variance), CASE(VarianceInt), CASE(ParamRef)).tagged("type");
TABLE(TextValue::Fixed, FIELD(value));
TABLE(TextValue::ParamRef, FIELD(name), FIELD_AS("default", default_));
CASES(TextValue, CASE(Fixed), CASE(ParamRef)).tagged("type");
TABLE(CoordValue::Components, FIELD(x), FIELD(y), FIELD(z, omit));
TABLE(CoordValue::ParamRef, FIELD(name), FIELD(default_x), FIELD(default_y), FIELD(default_z, omit));
CASES(CoordValue, CASE(Components), CASE(ParamRef)).tagged("type");
TABLE(ParamValue::Number, FIELD(value));
TABLE(ParamValue::Text, FIELD(value));
TABLE(ParamValue::Coord, FIELD(x), FIELD(y), FIELD(z, omit));
CASES(ParamValue, CASE(Number), CASE(Text), CASE(Coord)).tagged("kind");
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
namespace saved {
TABLE(Expr::Range, FIELD(start), FIELD(end));
TABLE(Expr::Coordinate, FIELD(components));
TABLE(Expr::Mutation, FIELD(points));
TABLE(Expr::FuncCall, FIELD(name), FIELD(args));
TABLE(Expr::AsyncCall, FIELD(name), FIELD(args));
TABLE(Expr::MemberAccess, FIELD(object), FIELD(member));
TABLE(Expr::Index, FIELD(object), FIELD(args));
TABLE(Expr::ObjectLiteral, FIELD(pairs));
TABLE(Expr::ArrayLiteral, FIELD(elements));
TABLE(Expr::Unary, FIELD(op), FIELD(expr));
TABLE(Expr::Binary, FIELD(op), FIELD(left), FIELD(right));
TABLE(Expr::Number, FIELD(value)).as(Form::content);
TABLE(Expr::String, FIELD(value)).as(Form::content);
TABLE(Expr::Var, FIELD(value)).as(Form::content);
TABLE(Expr::Deref, FIELD(value)).as(Form::content);
CASES(Expr, CASE(Number), CASE(String), CASE(Var), CASE(Deref), CASE(Range), CASE(Coordinate), CASE(Mutation),
      CASE(FuncCall), CASE(AsyncCall), CASE(MemberAccess), CASE(Index), CASE(ObjectLiteral), CASE(ArrayLiteral),
      CASE(Unary), CASE(Binary));
TABLE(NamedExpr, FIELD(name), FIELD(value)).as(Form::array);
TABLE(CaseExpr::Range, FIELD(start), FIELD(end));
TABLE(CaseExpr::Is, FIELD(op), FIELD(expr));
TABLE(CaseExpr::Value, FIELD(value)).as(Form::content);
CASES(CaseExpr, CASE(Value), CASE(Range), CASE(Is));
}  // namespace saved
TABLE(StepMode::DurationWhen, FIELD(duration), FIELD(condition)).as(Form::array);
TABLE(StepMode::Duration, FIELD(value)).as(Form::content);
TABLE(StepMode::When, FIELD(value)).as(Form::content);
CASES(StepMode, CASE(Duration), CASE(Completion), CASE(When), CASE(DurationWhen));
TABLE(PatternCommand::Fade, FIELD(speed));
TABLE(PatternCommand::Retag, FIELD(tag));
TABLE(PatternCommand::GotoPattern, FIELD(name));
TABLE(PatternCommand::Event, FIELD(name), FIELD(sync));
CASES(PatternCommand, CASE(Show), CASE(Hide), CASE(Disable), CASE(Solid), CASE(Ghost), CASE(Fade), CASE(Retag),
      CASE(GotoPattern), CASE(Event));
TABLE(PatternBranch, FIELD(condition), FIELD(steps)).as(Form::array);
TABLE(PatternCase, FIELD(labels), FIELD(steps)).as(Form::array);
TABLE(PatternStep::Behavior, FIELD(name), FIELD(mode));
TABLE(PatternStep::Command, FIELD(cmd), FIELD(when_condition));
TABLE(PatternStep::WaitFor, FIELD(event), FIELD(timeout_ticks));
TABLE(PatternStep::If, FIELD(branches), FIELD(else_body));
TABLE(PatternStep::Select, FIELD(selector), FIELD(cases), FIELD(else_body));
CASES(PatternStep, CASE(Behavior), CASE(Command), CASE(WaitFor), CASE(If), CASE(Select));
TABLE(SavedPattern, FIELD(steps), FIELD(is_loop, defaulted));
TABLE(IkConstraint, FIELD(length), FIELD(bend), FIELD(mix), FIELD(iterations));
TABLE(PinConstraint, FIELD(mix));
TABLE(LimitConstraint, FIELD(x_range), FIELD(y_range), FIELD(axis_lock_x));
TABLE(RigNode, FIELD(image), FIELD(offset), FIELD(rigid, omit | defaulted), FIELD(frame, omit | defaulted),
      FIELD(bbox, omit | defaulted), FIELD(scale), FIELD(flip), FIELD(visible), FIELD(solid),
      FIELD(tag, omit | defaulted), FIELD(alpha), FIELD(rotation), FIELD(origin), FIELD(rotate_origin, defaulted),
      FIELD(elevation), FIELD(layer), FIELD(ik, omit | defaulted), FIELD(pin, omit | defaulted),
      FIELD(limit, omit | defaulted), FIELD(behaviors, omit | defaulted), FIELD(pattern, omit | defaulted),
      FIELD(children, omit | defaulted));
TABLE(RigFile, FIELD(version), FIELD(behaviors, omit | defaulted), FIELD(patterns, omit | defaulted),
      FIELD(root, omit | defaulted));
TABLE(BoundaryEntry, FIELD(tag), FIELD(rect), FIELD(solid, defaulted), FIELD(enclosure, defaulted),
      FIELD(slope, defaulted), FIELD(layer, defaulted));
TABLE(BoundariesFile, FIELD(boundaries));

}  // namespace vorex
