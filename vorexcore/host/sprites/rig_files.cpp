// SAVE and LOAD of behaviours, patterns and rigs. All three are files of one form.
#include <utility>

#include "vorexcore/exec/files.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

// ---- saving ----

void write_rig_file(Call& call, const RigFile& file, std::string_view what) {
    const std::string path = call.text(Name::filename);
    if (call.context.stopped()) return;
    std::string text;
    if (const auto why = record::save_json(text, file))
        return void(call.refuse(Report::rig_not_serialized, {what, *why}));
    if (const auto saved = write_file(call.program, path, text); !saved)
        call.refuse(Report::rig_file_unwritable, {saved.error()});
}

void save_behavior(Call& call) {
    const std::string name = call.text(Name::name);
    const BehaviorPointer behavior = call.program.world->behavior_definition(call.program.slot, name);
    if (!behavior) return void(call.refuse(Report::saved_behavior_missing, {name}));
    write_rig_file(call, {.behaviors = {{behavior->name, {behavior->commands, behavior->defaults}}}}, "behavior");
}

void save_pattern(Call& call) {
    const std::string name = call.text(Name::name);
    const PatternPointer pattern = call.program.world->pattern_lookup(call.program.slot, name);
    if (!pattern) return void(call.refuse(Report::saved_pattern_missing, {name}));
    auto saved = saved_pattern(*pattern);
    if (!saved) return void(call.refuse(Report::saved_pattern_foreign, {name}));
    write_rig_file(call, {.patterns = {{pattern->name, *std::move(saved)}}}, "pattern");
}

void save_rig(Call& call) {
    const SpriteWorld& world = *call.program.world;
    const std::int64_t sprite = call.integer(Name::sprite);
    if (!std::in_range<SpriteId>(sprite) || !world.is_enabled(static_cast<SpriteId>(sprite)))
        return void(call.refuse(Report::saved_sprite_missing, {sprite}));
    const auto rig = world.save_rig(static_cast<SpriteId>(sprite));
    if (const auto* why = std::get_if<std::string>(&rig))
        return void(call.refuse(Report::rig_not_serialized, {"rig", *why}));
    write_rig_file(call, std::get<RigFile>(rig), "rig");
}

// ---- loading ----

std::optional<RigFile> read_rig_file(Call& call) {
    const std::string path = call.text(Name::filename);
    const auto text = channel_blocking([&] { return call.program.loader->read_text(path); });
    RigFile file;
    if (!text)
        call.refuse(Report::rig_file_unreadable, {text.error()});
    else if (const auto why = record::read_json(*text, file))
        call.refuse(Report::rig_file_invalid, {path, *why});
    else if (file.version > RigFile::newest)
        call.refuse(Report::rig_file_newer, {path, file.version, RigFile::newest});
    else
        return file;
    return {};
}

void report_refusal(Call& call, const RigRefusal& refusal, SpriteId onto) {
    const std::string_view statement = call.statement.name;
    switch (refusal.why) {
        case RigRefusal::NOT_YOURS: return void(call.refuse(Report::sprite_not_yours, {onto}));
        case RigRefusal::NO_NUMBERS: return void(call.refuse(Report::rig_too_few_sprites, {call.text(Name::filename)}));
        case RigRefusal::BEHAVIOR:
            return report_not_attached(refusal.name, *refusal.behavior, onto, statement, call.context);
        case RigRefusal::UNKNOWN_PATTERN: return report_pattern_missing(refusal.name, statement, call.context);
    }
}

/// A program that has nothing of classic BASIC can still run steps whose values are constants.
std::vector<PatternRunStep> steps_of(Call& call, const SavedPattern& pattern) {
    if (call.program.load_steps) {
        const std::string path = call.text(Name::filename);
        const bool is_save = channel_blocking([&] { return call.program.loader->is_save(path); });
        return call.program.load_steps(pattern, is_save, call.context);
    }
    struct ConstantsOnly : PatternReader {
        explicit ConstantsOnly(Call& call) : call(call) {}
        DeferredPointer defer(const saved::Expr&) override { return refuse(); }
        const std::vector<PatternStep>* branch(const PatternStep&) override { return refuse(); }
        std::nullptr_t refuse() { return call.refuse(Report::pattern_needs_basic), nullptr; }
        Call& call;
    } reader(call);
    return run_steps(pattern.steps, reader);
}

/// All of the file or nothing.
void load(Call& call, RigFile file, std::optional<SpriteId> onto = {}) {
    Program& program = call.program;
    Rig rig{.behaviors = std::move(file.behaviors)};
    for (const auto& [name, pattern] : file.patterns)
        rig.patterns.push_back({name, steps_of(call, pattern), pattern.is_loop});
    if (onto) rig.tree = {*onto, *std::move(file.root)};
    if (call.context.stopped()) return;

    const auto loaded = program.world->load_rig(program.slot, std::move(rig));
    if (const auto* refusal = std::get_if<RigRefusal>(&loaded)) return report_refusal(call, *refusal, onto.value_or(0));
    for (const SpriteId sprite : std::get<std::vector<SpriteId>>(loaded)) {
        program.scenes->note(call.context, {Scenes::Thing::SPRITE, sprite});
        if (auto whole = program.world->set_sprite_record(sprite))
            if (!send_graphics(call, GfxCommand::EnableSprite{sprite}) || !send_graphics(call, *std::move(whole)))
                return;
    }
}

template <auto RigFile::*definitions, Report none>
void load_definitions(Call& call) {
    auto file = read_rig_file(call);
    if (!file) return;
    if (((*file).*definitions).empty()) return void(call.refuse(none, {call.text(Name::filename)}));
    RigFile loaded;
    loaded.*definitions = std::move((*file).*definitions);
    load(call, std::move(loaded));
}

void load_rig(Call& call) {
    auto file = read_rig_file(call);
    if (!file) return;
    if (!call.given(Name::onto)) return load(call, *std::move(file));
    if (!file->root) return void(call.refuse(Report::rig_file_without_tree, {call.text(Name::filename)}));
    if (const auto onto = call.own_sprite(Name::onto)) load(call, *std::move(file), onto);
}

constexpr Statement rows[] = {
    {"SAVE BEHAVIOR", "save_behavior", save_behavior},
    {"SAVE PATTERN", "save_pattern", save_pattern},
    {"SAVE RIG", "save_rig", save_rig},
    {"LOAD BEHAVIOR", "load_behavior", load_definitions<&RigFile::behaviors, Report::rig_file_without_behaviors>},
    {"LOAD PATTERN", "load_pattern", load_definitions<&RigFile::patterns, Report::rig_file_without_patterns>},
    {"LOAD RIG", "load_rig", load_rig},
};

}  // namespace

const std::span<const Statement> rig_file_statements = rows;

}  // namespace vorex
