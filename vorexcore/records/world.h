// What the server sends and reads: world.
#pragma once
#include "vorexrecord/json.h"

namespace vorex {

struct PatternStep;

struct VariantValueCases {
    struct Fixed {
        RECORD(Fixed)
        double value = 0;
    };
    /// Drawn as (base + low) + r × (high - low), with r from 0 up to, not including, 1.
    struct Variance {
        RECORD(Variance)
        double base = 0, low = 0, high = 0;
    };
    /// Drawn as the base cut to a whole number (toward zero) plus a whole number from low to
    /// high, both included, and again while the sum is 0 and `nonzero` is set; a range without
    /// a possible value is refused when the behaviour is defined.
    struct VarianceInt {
        RECORD(VarianceInt)
        double base = 0;
        int64_t low = 0, high = 0;
        bool nonzero = false;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name;
        double default_ = 0;
    };
};
/// A `ParamRef` becomes `Fixed` when the behaviour is put on a sprite: the sprite's own value where
/// it is a `Number`, else the default; every number is then drawn once, when the command starts to
/// run.
struct VariantValue : VariantValueCases {
    UNION(VariantValue)
    record::OneOf<VariantValue, Fixed, Variance, VarianceInt, ParamRef> value;
};

struct TextValueCases {
    struct Fixed {
        RECORD(Fixed)
        std::string value;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name, default_;
    };
};
/// A `ParamRef` takes the sprite's own value where it is a `Text`, else the default.
struct TextValue : TextValueCases {
    UNION(TextValue)
    record::OneOf<TextValue, Fixed, ParamRef> value;
};

struct CoordValueCases {
    struct Components {
        RECORD(Components)
        VariantValue x, y;
        std::optional<VariantValue> z;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name;
        double default_x = 0, default_y = 0;
        std::optional<double> default_z;
    };
};
/// A `ParamRef` takes the sprite's own value where it is a `Coord`, else the default; a point's
/// numbers are drawn at every use, x, y, then z.
struct CoordValue : CoordValueCases {
    UNION(CoordValue)
    record::OneOf<CoordValue, Components, ParamRef> value;
};

struct ParamValueCases {
    struct Number {
        RECORD(Number)
        double value = 0;
    };
    struct Text {
        RECORD(Text)
        std::string value;
    };
    struct Coord {
        RECORD(Coord)
        double x = 0, y = 0;
        std::optional<double> z;
    };
};
/// The kind of a parameter's default is the kind that a sprite's own value must have.
struct ParamValue : ParamValueCases {
    UNION(ParamValue)
    record::OneOf<ParamValue, Number, Text, Coord> value;
};

enum class CollisionPhase : uint8_t { On, After };
NAMES(CollisionPhase, "On", "After");

struct BehaviorCmdCases {
    struct Animate {
        RECORD(Animate)
        TextValue image;
        std::vector<int32_t> frames;
        VariantValue framerate;
        std::vector<int32_t> events_on;
        bool use_sprite_framerate = false, auto_bbox = false;
        std::optional<std::string> auto_bbox_slice;
        bool noloop = false;
        std::vector<uint32_t> frame_durations_ms;
        std::vector<std::optional<std::array<double, 4>>> frame_bboxes;
    };
    struct BMove {
        RECORD(BMove)
        VariantValue x, y;
        std::optional<VariantValue> z;
        bool absolute_x = false, absolute_y = false, absolute_z = false;
    };
    struct BVelocity {
        RECORD(BVelocity)
        VariantValue vx, vy;
        std::optional<VariantValue> vz;
    };
    struct BBounce {
        RECORD(BBounce)
        VariantValue x_restitution, y_restitution;
        std::optional<VariantValue> z_restitution;
    };
    struct BFriction {
        RECORD(BFriction)
        VariantValue x_friction, y_friction;
        std::optional<VariantValue> z_friction;
    };
    struct BGravity {
        RECORD(BGravity)
        VariantValue strength;
    };
    struct BAcceleration {
        RECORD(BAcceleration)
        VariantValue dx, dy;
        std::optional<VariantValue> dz;
    };
    struct BImpulse {
        RECORD(BImpulse)
        VariantValue ix, iy;
        std::optional<VariantValue> iz;
    };
    struct BStop {};
    /// `elevations` is empty or holds one number for each point, 0 for a point without one.
    struct Path {
        RECORD(Path)
        bool absolute = false;
        std::vector<std::array<double, 2>> points;
        std::vector<double> elevations;
        std::optional<VariantValue> speed;
        bool loop = false, pingpong = false;
        std::optional<VariantValue> seek_first_speed;
    };
    struct BAlpha {
        RECORD(BAlpha)
        VariantValue from, to, duration;
        bool loop = false;
    };
    struct BElevate {
        RECORD(BElevate)
        VariantValue from, to, duration;
        bool loop = false;
    };
    struct BScale {
        RECORD(BScale)
        VariantValue from_x, from_y, to_x, to_y, duration;
        bool loop = false;
    };
    struct BRotate {
        RECORD(BRotate)
        std::optional<VariantValue> from;
        VariantValue to, duration;
        std::optional<CoordValue> origin;
        bool loop = false;
    };
    struct BFlipX {
        RECORD(BFlipX)
        bool on = false;
    };
    struct BFlipY {
        RECORD(BFlipY)
        bool on = false;
    };
    struct BFollow {
        RECORD(BFollow)
        VariantValue target, distance;
        std::optional<VariantValue> speed, elevation, seek_first_speed;
    };
    /// `center_x`, `center_y` and `center_z` stand for `center` where it is missing, and are
    /// saved as `center`.
    struct BOrbit {
        RECORD(BOrbit)
        std::optional<CoordValue> center;
        std::optional<double> center_x, center_y, center_z;
        std::optional<VariantValue> center_sprite;
        VariantValue distance;
        std::optional<VariantValue> start_angle, speed;
        bool clockwise = false;
        std::optional<VariantValue> decay;
        std::optional<CoordValue> axis;
        std::optional<VariantValue> seek_first_speed;
    };
    struct BOscillate {
        RECORD(BOscillate)
        VariantValue amp_x, amp_y;
        std::optional<VariantValue> amp_z, speed, decay, phase;
        bool persistent = false;
    };
    struct BShake {
        RECORD(BShake)
        VariantValue amplitude;
    };
    struct BBlink {
        RECORD(BBlink)
        VariantValue rate;
    };
    struct BImage {
        RECORD(BImage)
        TextValue image;
        std::optional<VariantValue> frame;
    };
    struct BOrigin {
        RECORD(BOrigin)
        VariantValue x, y;
    };
    struct BShader {
        RECORD(BShader)
        TextValue shader;
        std::optional<std::string> param;
        std::optional<VariantValue> from, to, duration;
        bool loop = false;
    };
    struct Collision {
        RECORD(Collision)
        CollisionPhase phase = {};
        std::string handler;
    };
};
struct BehaviorCmd : BehaviorCmdCases {
    UNION(BehaviorCmd)
    record::OneOf<BehaviorCmd, Animate, BMove, BVelocity, BBounce, BFriction, BGravity, BAcceleration, BImpulse, BStop,
                  Path, BAlpha, BElevate, BScale, BRotate, BFlipX, BFlipY, BFollow, BOrbit, BOscillate, BShake, BBlink,
                  BImage, BOrigin, BShader, Collision>
        value;
};

struct SavedBehavior {
    RECORD(SavedBehavior)
    std::vector<BehaviorCmd> commands;
    std::map<std::string, ParamValue> param_defaults;
};

enum class UnaryOp : uint8_t { Neg, Not };
NAMES(UnaryOp, "Neg", "Not");

enum class BinOp : uint8_t { Add, Sub, Mul, Div, IntDiv, Mod, Pow, Eq, Ne, Lt, Le, Gt, Ge, And, Or };
NAMES(BinOp, "Add", "Sub", "Mul", "Div", "IntDiv", "Mod", "Pow", "Eq", "Ne", "Lt", "Le", "Gt", "Ge", "And", "Or");

/// Expressions as files hold them; a running program has its own.
namespace saved {

struct NamedExpr;
struct Expr;

struct ExprCases {
    struct Number {
        RECORD(Number)
        double value{};
    };
    struct String {
        RECORD(String)
        std::string value;
    };
    struct Var {
        RECORD(Var)
        std::string value;
    };
    struct Deref {
        RECORD(Deref)
        record::Box<Expr> value;
    };
    struct Range {
        RECORD(Range)
        std::vector<Expr> start, end;
    };
    struct Coordinate {
        RECORD(Coordinate)
        std::vector<Expr> components;
    };
    struct Mutation {
        RECORD(Mutation)
        std::vector<Expr> points;
    };
    struct FuncCall {
        RECORD(FuncCall)
        std::string name;
        std::vector<Expr> args;
    };
    struct AsyncCall {
        RECORD(AsyncCall)
        std::string name;
        std::vector<Expr> args;
    };
    struct MemberAccess {
        RECORD(MemberAccess)
        record::Box<Expr> object;
        std::string member;
    };
    struct Index {
        RECORD(Index)
        record::Box<Expr> object;
        std::vector<Expr> args;
    };
    struct ObjectLiteral {
        RECORD(ObjectLiteral)
        std::vector<NamedExpr> pairs;
    };
    struct ArrayLiteral {
        RECORD(ArrayLiteral)
        std::vector<Expr> elements;
    };
    struct Unary {
        RECORD(Unary)
        UnaryOp op = {};
        record::Box<Expr> expr;
    };
    struct Binary {
        RECORD(Binary)
        BinOp op = {};
        record::Box<Expr> left, right;
    };
};
struct Expr : ExprCases {
    UNION(Expr)
    record::OneOf<Expr, Number, String, Var, Deref, Range, Coordinate, Mutation, FuncCall, AsyncCall, MemberAccess,
                  Index, ObjectLiteral, ArrayLiteral, Unary, Binary>
        value;
};

struct NamedExpr {
    RECORD(NamedExpr)
    std::string name;
    Expr value;
};

struct CaseExprCases {
    struct Value {
        RECORD(Value)
        Expr value;
    };
    struct Range {
        RECORD(Range)
        Expr start, end;
    };
    struct Is {
        RECORD(Is)
        BinOp op = {};
        Expr expr;
    };
};
struct CaseExpr : CaseExprCases {
    UNION(CaseExpr)
    record::OneOf<CaseExpr, Value, Range, Is> value;
};

}  // namespace saved

struct StepModeCases {
    struct Duration {
        RECORD(Duration)
        saved::Expr value;
    };
    struct Completion {};
    struct When {
        RECORD(When)
        saved::Expr value;
    };
    struct DurationWhen {
        RECORD(DurationWhen)
        saved::Expr duration, condition;
    };
};
struct StepMode : StepModeCases {
    UNION(StepMode)
    record::OneOf<StepMode, Duration, Completion, When, DurationWhen> value;
};

struct PatternCommandCases {
    struct Show {};
    struct Hide {};
    struct Disable {};
    struct Solid {};
    struct Ghost {};
    struct Fade {
        RECORD(Fade)
        std::optional<saved::Expr> speed;
    };
    struct Retag {
        RECORD(Retag)
        saved::Expr tag;
    };
    struct GotoPattern {
        RECORD(GotoPattern)
        saved::Expr name;
    };
    struct Event {
        RECORD(Event)
        saved::Expr name;
        bool sync = false;
    };
};
struct PatternCommand : PatternCommandCases {
    UNION(PatternCommand)
    record::OneOf<PatternCommand, Show, Hide, Disable, Solid, Ghost, Fade, Retag, GotoPattern, Event> value;
};

struct PatternBranch {
    RECORD(PatternBranch)
    saved::Expr condition;
    std::vector<PatternStep> steps;
};

struct PatternCase {
    RECORD(PatternCase)
    std::vector<saved::CaseExpr> labels;
    std::vector<PatternStep> steps;
};

struct PatternStepCases {
    struct Behavior {
        RECORD(Behavior)
        saved::Expr name;
        StepMode mode;
    };
    struct Command {
        RECORD(Command)
        PatternCommand cmd;
        std::optional<saved::Expr> when_condition;
    };
    struct WaitFor {
        RECORD(WaitFor)
        saved::Expr event;
        std::optional<saved::Expr> timeout_ticks;
    };
    struct If {
        RECORD(If)
        std::vector<PatternBranch> branches;
        std::optional<std::vector<PatternStep>> else_body;
    };
    struct Select {
        RECORD(Select)
        saved::Expr selector;
        std::vector<PatternCase> cases;
        std::optional<std::vector<PatternStep>> else_body;
    };
};
/// `If` and `Select` are decided when the pattern is defined or loaded; only the other three run.
struct PatternStep : PatternStepCases {
    UNION(PatternStep)
    record::OneOf<PatternStep, Behavior, Command, WaitFor, If, Select> value;
};

struct SavedPattern {
    RECORD(SavedPattern)
    std::vector<PatternStep> steps;
    bool is_loop = false;
};

enum class IkBend : uint8_t { Auto, Cw, Ccw };
NAMES(IkBend, "Auto", "Cw", "Ccw");

struct IkConstraint {
    RECORD(IkConstraint)
    uint64_t length = 0;
    IkBend bend = {};
    double mix = 0;
    uint32_t iterations = 0;
};

struct PinConstraint {
    RECORD(PinConstraint)
    double mix = 0;
};

struct LimitConstraint {
    RECORD(LimitConstraint)
    std::optional<std::array<double, 2>> x_range, y_range;
    std::optional<bool> axis_lock_x;
};

struct RigNode {
    RECORD(RigNode)
    std::string image;
    std::array<double, 2> offset;
    bool rigid = false;
    std::optional<uint32_t> frame;
    std::optional<std::array<double, 4>> bbox;
    std::array<double, 2> scale;
    std::array<bool, 2> flip;
    bool visible = false, solid = false;
    std::string tag;
    double alpha = 0, rotation = 0;
    std::array<double, 2> origin, rotate_origin;
    double elevation = 0;
    uint8_t layer = 0;
    std::optional<IkConstraint> ik;
    std::optional<PinConstraint> pin;
    std::optional<LimitConstraint> limit;
    std::vector<std::string> behaviors;
    std::optional<std::string> pattern;
    std::vector<RigNode> children;
};

/// Rig, pattern and behaviour files alike; the version written is 1, and the loader refuses a later
/// one.
struct RigFile {
    RECORD(RigFile)
    uint32_t version = 0;
    std::map<std::string, SavedBehavior> behaviors;
    std::map<std::string, SavedPattern> patterns;
    std::optional<RigNode> root;
};

enum class SlopeCorner : uint8_t { NE, NW, SE, SW };
NAMES(SlopeCorner, "NE", "NW", "SE", "SW");

/// `slope` names a `SlopeCorner` in any letter case; an empty text is none, and the loader refuses
/// any other.
struct BoundaryEntry {
    RECORD(BoundaryEntry)
    std::string tag;
    std::array<double, 4> rect;
    bool solid = false, enclosure = false;
    std::optional<std::string> slope;
    std::optional<uint32_t> layer;
};

struct BoundariesFile {
    RECORD(BoundariesFile)
    std::vector<BoundaryEntry> boundaries;
};

}  // namespace vorex
