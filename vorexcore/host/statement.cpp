#include "vorexcore/host/statement.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/host/families.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/syntax/tree.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

const std::span<const Statement>* const families[] = {
    &image_statements,    &put_image_statements,      &layer_statements,       &tilemap_statements,
    &map_statements,      &layer_boundary_statements, &multiplayer_statements, &pacing_statements,
    &callback_statements, &state_statements,          &saving_statements,      &rig_file_statements,
    &text_statements,     &sprite_statements,         &boundary_statements,    &shape_statements,
    &polygon_statements,  &particle_statements,       &screen_statements,      &drawing_statements,
    &gamepad_statements,  &playing_statements,        &song_statements,        &instrument_statements,
    &video_statements,    &purchase_statements};

/// Leaves a handler whose argument failed or was cut short by a stop, so that none has to ask after each of them.
struct Abandoned {};

Report refusal(Role role) {
    switch (role) {
        case Role::any:
        case Role::screen: break;
        case Role::load: return Report::resource_load_on_server;
        case Role::audio: return Report::audio_on_server;
        case Role::polygon: return Report::bound_polygon_on_server;
        case Role::purchase: return Report::purchase_on_server;
    }
    return Report::render_on_server;
}

}  // namespace

// ---- arguments ----

const Operand* Call::find(Name name) const {
    for (const Operand& operand : operands)
        if (operand.name == name) return &operand;
    return nullptr;
}

bool Call::is_written(Name name) const {
    const Operand* operand = find(name);
    return operand && operand->expression;
}

bool Call::is_constant(Name name) const {
    return is_written(name) ? find(name)->expression->kind <= ExprKind::String : given(name);
}

GameValue Call::of(const Operand& operand) {
    if (!operand.expression) return operand.given;
    if (operand.expression->kind <= ExprKind::String) return operand.expression->literal;
    if (operand.index < evaluated.size() && evaluated[operand.index].is_set()) return evaluated[operand.index];
    GameValue value = operand.expression->eval(context);
    if (context.stopped()) throw Abandoned();
    if (operand.index >= evaluated.size())
        evaluated.resize(std::max<std::size_t>(operand.index + 1, 8), GameValue::unset());
    return evaluated[operand.index] = std::move(value);
}

void Call::evaluate_all(std::span<const Operand> some) {
    for (const Operand& operand : some) {
        if (operand.form == Operand::value) of(operand);
        evaluate_all(operand.parts);
    }
}
void Call::evaluate_all() { evaluate_all(operands); }

std::optional<GameValue> Call::value(Name name) {
    const Operand* operand = find(name);
    if (!operand) return {};
    return of(*operand);
}
std::string Call::text(Name name, std::string_view otherwise) {
    const auto given = value(name);
    return given ? display(*given) : std::string(otherwise);
}
static auto converted(const std::optional<GameValue>& given, auto convert, auto otherwise) {
    return given ? convert(*given) : otherwise;
}
double Call::number(Name name, double otherwise) { return converted(value(name), to_f64, otherwise); }
std::int64_t Call::integer(Name name, std::int64_t otherwise) { return converted(value(name), to_i64, otherwise); }
std::uint32_t Call::unsigned32(Name name, std::uint32_t otherwise) {
    return converted(value(name), to_unsigned32, otherwise);
}
std::int32_t Call::signed32(Name name, std::int32_t otherwise) {
    return converted(value(name), to_signed32, otherwise);
}
float Call::float32(Name name, float otherwise) {
    const auto given = value(name);
    if (!given) return otherwise;
    return given->is_number() && fit_floats({given->number()}, statement.name, context) ? to_float32(*given) : 0;
}
std::optional<float> Call::optional_float32(Name name) {
    return given(name) ? std::optional(float32(name)) : std::nullopt;
}

bool Call::flag(Name name, bool otherwise) {
    const auto given = value(name);
    if (!given) return otherwise;
    return !given->is_text() || is_written(name) ? truthy(*given) : !same_letters(given->text(), "off");
}

std::optional<std::string> Call::word(Name name) {
    const auto given = value(name);
    if (!given || !given->is_text()) return {};
    return lower_case(given->text());
}

std::vector<GameValue> Call::list(Name name) {
    const Operand* operand = find(name);
    if (!operand) return {};
    if (operand->form == Operand::list && operand->parts.size() == 1) operand = &operand->parts[0];
    std::vector<GameValue> all;
    if (operand->form == Operand::list) {
        for (const Operand& part : operand->parts) all.push_back(of(part));
        return all;
    }
    GameValue value = of(*operand);
    if (const auto* array = value.get_if<Array>()) return array->elements();
    if (const auto* place = value.get_if<Coordinate>()) return {place->parts.begin(), place->parts.end()};
    if (const auto* range = value.get_if<Range>()) {
        all.assign(range->start.begin(), range->start.end());
        all.insert(all.end(), range->end.begin(), range->end.end());
        return all;
    }
    all.push_back(std::move(value));
    return all;
}

std::vector<std::pair<std::string, GameValue>> Call::pairs(Name name) {
    std::vector<std::pair<std::string, GameValue>> all;
    const Operand* operand = find(name);
    if (!operand) return all;
    if (operand->form == Operand::list) {
        for (std::size_t i = 0; i + 1 < operand->parts.size(); i += 2)
            all.emplace_back(upper_case(display(operand->parts[i].given)), of(operand->parts[i + 1]));
        return all;
    }
    const GameValue value = of(*operand);
    if (const auto* object = value.get_if<Object>()) all = object->entries();
    return all;
}

Call Call::record(const Operand& record) {
    Call inner(context, statement, record.parts, evaluated);
    if (record.form == Operand::record) return inner;
    auto fields = std::make_shared<std::vector<Operand>>();
    const GameValue value = of(record);
    if (const auto* object = value.get_if<Object>())
        for (auto& [key, field] : object->entries())
            if (const Name name = find_name(lower_case(key)); name != Name::none)
                fields->push_back({.name = name, .given = std::move(field)});
    inner.operands = *fields;
    inner.fields = std::move(fields);
    return inner;
}

std::vector<Call> Call::records(Name name) {
    std::vector<Call> all;
    const Operand* operand = find(name);
    if (!operand) return all;
    if (operand->form == Operand::list) {
        for (const Operand& part : operand->parts) all.push_back(record(part));
        return all;
    }
    if (operand->form == Operand::value) {
        const GameValue value = of(*operand);
        if (const auto* array = value.get_if<Array>()) {
            for (GameValue& element : array->elements()) all.push_back(record({.given = std::move(element)}));
            return all;
        }
    }
    all.push_back(record(*operand));
    return all;
}

std::pair<std::string, GameValue> Call::variable(Name name) {
    const Operand* place = find(name);
    if (!is_written(name)) return {"", place ? place->given : 0};
    if (place->parts.empty()) return {display(place->given), of(*place)};
    const std::int64_t index = to_i64(of(place->parts[0]));
    GameValue value = of(*place);
    if (const auto* array = value.get_if<Array>()) value = array->get(index);
    return {display(place->given) + '(' + std::to_string(index) + ')', value.is_set() ? value : 0};
}

Symbol* Call::global(Name name) const {
    const Expr* variable = is_written(name) ? find(name)->expression : nullptr;
    if (!variable || variable->kind != ExprKind::Var) return nullptr;
    return variable->qualified && variable->qualified->global.is_set() ? variable->qualified : variable->symbol;
}

void Call::store(Name name, GameValue value) {
    const Operand* place = find(name);
    if (!is_written(name))
        result = std::move(value);
    else if (place->parts.empty())
        program.store_place(*place->expression, std::move(value), context);
    else if (const GameValue whole = of(*place); auto* array = whole.get_if<Array>())
        array->set(to_i64(of(place->parts[0])), std::move(value));
}

std::optional<Point> Call::point(Name name, std::string_view reporter) {
    const Operand* operand = find(name);
    if (!operand) return {};
    const std::span<const Operand> parts = operand->parts;
    if (operand->form == Operand::list && parts.size() > 1) {
        const GameValue x = of(parts[0]), y = of(parts[1]);
        const Point place{x.is_number() ? x.number() : 0, y.is_number() ? y.number() : 0};
        return fit_floats({place.x, place.y}, statement.name, context) ? std::optional(place) : std::nullopt;
    }
    return expect_coordinate(of(operand->form == Operand::list && !parts.empty() ? parts[0] : *operand),
                             reporter.empty() ? statement.name : reporter, context);
}
std::optional<Pixel> Call::pixel(Name name) {
    const auto given = value(name);
    if (!given) return {};
    if (const auto* place = given->get_if<Coordinate>())
        return Pixel{to_pixel(place->parts.at(0)), to_pixel(place->parts.at(1))};
    return refuse(Report::coordinate_expected, {kind_name(*given)}), std::nullopt;
}
std::optional<PixelRange> Call::range(Name name) {
    const auto given = value(name);
    if (!given) return {};
    const auto* range = given->get_if<Range>();
    if (!range) return refuse(Report::range_expected, {kind_name(*given)}), std::nullopt;
    const auto &start = range->start, &end = range->end;
    if (start.size() < 2 || end.size() < 2)
        return refuse(Report::range_dimensions, {start.size(), end.size()}), std::nullopt;
    return PixelRange{to_pixel(start[0]), to_pixel(start[1]), to_pixel(end[0]), to_pixel(end[1])};
}
std::optional<std::int64_t> Call::color(Name name) {
    const auto given = value(name);
    if (!given) return {};
    if (given->is_number()) return to_i64(*given);
    return refuse(Report::color_not_numeric, {kind_name(*given)}, program.graphics->palette_mode ? 0 : 1), std::nullopt;
}

std::optional<SpriteId> Call::own_sprite(Name name) {
    const auto sprite = expect_sprite_number(value(name).value_or(0), statement.name, context);
    if (!sprite) return {};
    if (program.net && !program.world->may_change(program.slot, *sprite))
        return refuse(Report::sprite_not_yours, {*sprite}), std::nullopt;
    program.scenes->note(context, {Scenes::Thing::SPRITE, *sprite});
    return sprite;
}
std::optional<SpriteId> Call::enabled_sprite(Name name) {
    const auto sprite = own_sprite(name);
    if (!sprite || !require_sprite(*sprite, statement.name, context)) return {};
    return sprite;
}
std::optional<std::string> Call::image(Name name) {
    std::string image = text(name);
    if (!require_image(image, statement.name, context)) return {};
    return image;
}

bool Call::refuse(std::string_view message, std::optional<std::string_view> hint, std::string_view name) {
    context.report(name.empty() ? statement.name : name, message, hint);
    return false;
}
bool Call::refuse(Report report, ReportValues values, std::size_t tip) {
    context.report(statement.name, report, values, tip);
    return false;
}

// ---- the table ----

GameValue run_statement(const Statement& statement, std::span<const Operand> operands, ExecContext& context) {
    if (context.stopped()) return GameValue::unset();
    if (statement.role != Role::any && refuse_on_server(context, statement.name, refusal(statement.role)))
        return GameValue::unset();
    if (statement.needs != Needs::nothing && !context.program.audio) {
        if (statement.needs == Needs::audio) context.report(statement.name, Report::audio_missing);
        return GameValue::unset();
    }
    Call::Evaluated evaluated;
    Call call(context, statement, operands, evaluated);
    try {
        if (statement.eager) call.evaluate_all();
        statement.run(call);
    } catch (const Abandoned&) { return GameValue::unset(); }
    return std::move(call.result);
}

std::vector<const Statement*> all_statements() {
    std::vector<const Statement*> all;
    for (const auto* family : families)
        for (const Statement& row : *family) all.push_back(&row);
    return all;
}

const Statement* find_statement(std::string_view operation) {
    static const auto rows = [] {
        std::unordered_map<std::string, const Statement*> by_name;
        const auto all = all_statements();
        for (const Statement* row : all) {
            std::string name = lower_case(row->name);
            std::ranges::replace(name, ' ', '_');
            by_name.emplace(std::move(name), row);
        }
        for (const Statement* row : all)
            if (row->only.empty()) by_name.emplace(row->operation, row);
        return by_name;
    }();
    const auto found = rows.find(std::string(operation));
    return found == rows.end() ? nullptr : found->second;
}

}  // namespace vorex
