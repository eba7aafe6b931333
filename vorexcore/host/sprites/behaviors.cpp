#include "vorexcore/host/sprites/behaviors.h"

#include <fmt/format.h>

#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

std::optional<ParamValue> behavior_param_value(std::string_view name, const GameValue& value,
                                               std::string_view statement, ExecContext& context) {
    if (value.is_number()) return ParamValue::Number{value.number()};
    if (value.is_text()) return ParamValue::Text{std::string(value.text())};
    if (const auto* given = value.get_if<Coordinate>()) {
        const Components& place = given->parts;
        return ParamValue::Coord{place.at(0), place.at(1), place.size() > 2 ? std::optional(place[2]) : std::nullopt};
    }
    context.report(statement, Report::behavior_parameter_kind, {name, kind_name(value)});
    return {};
}

std::optional<BehaviorParams> resolve_param_overrides(Call& call, Name pairs, std::string_view statement) {
    BehaviorParams params;
    for (auto& [name, given] : call.pairs(pairs)) {
        auto value = behavior_param_value(name, given, statement, call.context);
        if (!value) return {};
        params.insert_or_assign(upper_case(name), *std::move(value));
    }
    return params;
}

void report_not_attached(std::string_view behavior, const BehaviorRefusal& refusal, SpriteId sprite,
                         std::string_view statement, ExecContext& context) {
    const SpriteWorld& world = *context.program.world;
    const auto report = [&](Report why, ReportValues values, std::size_t tip = 0) {
        context.report(statement, why, values, tip);
    };
    const std::string where =
        refusal.name.empty() ? "" : fmt::format(" (ANIMATE @{} in BEHAVIOR \"{}\")", refusal.name, behavior);
    switch (refusal.why) {
        case BehaviorRefusal::NOT_DEFINED: {
            const auto known = world.behavior_names(context.program.slot);
            return report(Report::behavior_missing, {behavior, known}, known.empty());
        }
        case BehaviorRefusal::UNKNOWN_INCLUDE:
            return report(Report::behavior_include_unknown, {behavior, refusal.name});
        case BehaviorRefusal::SEVERAL_ANIMATES:
            return report(Report::behavior_animates_twice, {behavior, refusal.count});
        case BehaviorRefusal::DECAY_WITHOUT_SPEED: return report(Report::orbit_decay_without_speed, {behavior});
        case BehaviorRefusal::NO_POSSIBLE_VALUE: return report(Report::variance_impossible, {behavior});
        case BehaviorRefusal::PARAMETER_KIND:
            return report(Report::behavior_parameter_type, {refusal.name, refusal.expected, behavior, refusal.given});
        case BehaviorRefusal::ALREADY_ANIMATED:
            return report(Report::sprite_already_animated, {sprite, refusal.name, behavior});
        case BehaviorRefusal::NO_DURATIONS: return report(Report::framerate_needs_durations, {refusal.image, where});
        case BehaviorRefusal::NO_SLICES: return report(Report::autobbox_no_boxes, {refusal.image, where});
        case BehaviorRefusal::UNKNOWN_SLICE: {
            const auto slices = world.image_slices(refusal.image);
            return report(Report::autobbox_slice_missing, {refusal.slice, refusal.image, where, slices},
                          slices.empty());
        }
        case BehaviorRefusal::NOT_YOURS:
            return report(world.is_enabled(sprite) ? Report::sprite_not_yours : Report::sprite_not_enabled, {sprite});
    }
}

static void report_not_defined(std::string_view behavior, const BehaviorRefusal& refusal, ExecContext& context) {
    switch (refusal.why) {
        case BehaviorRefusal::SEVERAL_ANIMATES:
            return context.report(Report::behavior_has_animates, {behavior, refusal.count});
        case BehaviorRefusal::DECAY_WITHOUT_SPEED: return report_not_attached(behavior, refusal, 0, "BORBIT", context);
        case BehaviorRefusal::NO_DURATIONS:
        case BehaviorRefusal::NO_SLICES:
        case BehaviorRefusal::UNKNOWN_SLICE: return report_not_attached(behavior, refusal, 0, "ANIMATE", context);
        default: return report_not_attached(behavior, refusal, 0, "BEHAVIOR", context);
    }
}

bool define_behavior(ExecContext& context, std::string_view name, std::span<const std::string> includes,
                     std::vector<BehaviorCmd> commands, BehaviorParams defaults) {
    const Program& program = context.program;
    const auto refusal =
        program.world->define_behavior(program.slot, name, includes, std::move(commands), std::move(defaults));
    if (refusal) report_not_defined(name, *refusal, context);
    return !refusal;
}

bool define_pattern(ExecContext& context, const std::string& name, std::span<const std::string> includes,
                    std::vector<PatternRunStep> steps, bool loop) {
    const Program& program = context.program;
    const auto missing = program.world->pattern_define(program.slot, name, includes, std::move(steps), loop);
    if (missing) context.report(Report::pattern_include_unknown, {name, *missing});
    return !missing;
}

void report_pattern_missing(std::string_view pattern, std::string_view statement, ExecContext& context) {
    const auto known = context.program.world->pattern_names(context.program.slot);
    context.report(statement, Report::pattern_missing, {pattern, known}, known.empty());
}

}  // namespace vorex
