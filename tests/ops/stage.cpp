/*
 * Runs one performance in a fresh game and turns what it leaves behind into text that can be
 * compared. perform() fills the game with files, a shader and a recording video backend, offers
 * the script to BASIC as the function SCRIPT, runs the program and then collects the outcome. The
 * shown functions each write one part of the state. Collecting is not passive: it empties
 * mailboxes and moves the world on by four ticks, so the parts have to be gathered in a fixed
 * order, with the world after the mail.
 */
#include "tests/ops/stage.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <regex>

#include <list>
#include <map>

#include "tests/media/font.h"
#include "tests/media/pictures.h"
#include "tests/sound/sounding_game.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/video_bus.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/value/array.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex::ops {
namespace {

// Built on the first call and then shared, so the pictures and the font are not made again for
// every game.
const std::map<std::string, std::string>& files() {
    // In hero.png the left 16 columns are solid and the right half is a triangle: column 16 is
    // filled only in row 15, column 31 in every row. The sound and the video are plain words, not
    // real media. In level.map.json the lower row of the first layer is 1, 1, 1; with cells of 16
    // it covers (0, 16) to (48, 32), the rectangle that walls.json and the boundary cases use.
    static const std::map<std::string, std::string> all = {
        {"hero.png", png_file(32, 16, [](auto x, auto y) { return x < 16 || x + y >= 31; })},
        {"hero.ase", ase::file(2, 1,
                               {{ase::layer("back"), ase::layer("front"), ase::tag("run", 1, 2),
                                 ase::slice("feet", {{0, 1, 0, 1, 1}}), ase::cel(0, 0, 1, "\x10\x20\x30\xFF"),
                                 ase::cel(1, 1, 1, "\x40\x50\x60\xFF")},
                                {},
                                {}})},
        {"level.map.json", R"({"mapWidth": 3, "mapHeight": 2, "tileset": "hero.png", "layers": [
            {"data": [0, 2, 0, 1, 1, 1]}, {"type": "metadata", "data": ["", "", "door"]}, {"data": [2, 2, 2, 0, 0, 1]}]})"},
        {"shot.wav", "a sound"},
        {"film.mp4", "a video"},
        {"small.ttf", small_font()},
        {"walls.json", R"({"boundaries": [{"tag": "wall", "rect": [0, 16, 48, 32], "solid": true}]})"},
    };
    return all;
}

// Stands in for a video player and keeps a JSON line for each command, which is how a wrong or
// missing video option becomes visible.
struct Projector : VideoBackend {
    Result<> send(VideoCommand command) override {
        told += record::to_json(command) + '\n';
        return {};
    }
    // Notes the command like send(), then answers at once that a video is loaded, whatever the
    // command was, so that a caller never waits.
    Result<VideoEvent> send_blocking(VideoCommand command, const std::stop_token&) override {
        TRY(send(std::move(command)));
        return VideoEvent(VideoEvent::VideoLoaded{});
    }
    Result<std::optional<VideoEvent>> try_recv_event() override { return std::nullopt; }

    // Grows over the whole performance; perform() reads it once the program has ended.
    std::string told;
};

// ---- showing ----

std::string shown(const Point& place) { return fmt::format("({}, {})", place.x, place.y); }
// "none" keeps a missing limit apart from a limit of (0, 0).
std::string shown(const std::optional<Point>& place) { return place ? shown(*place) : "none"; }

/// What neither its commands nor a saved rig tell.
std::string shown(const SpriteState& sprite) {
    std::string text =
        fmt::format("at ({}, {}, {}) caps {} {} room {} {} solid {} {} {} [{}] tag {} parent {} {} ticks {} shown {}",
                    sprite.x, sprite.y, sprite.elevation, shown(sprite.max_velocity), shown(sprite.max_acceleration),
                    sprite.room, sprite.synced, int(sprite.solidity), int(sprite.one_way), int(sprite.collider_shape),
                    fmt::join(sprite.solid_tags, ","), sprite.tag, sprite.parent.value_or(0), sprite.rigid,
                    sprite.ticks_left.value_or(0), sprite.visible);
    text += fmt::format(" pose {} {} {} {} {} {} {} {} {} {}", sprite.scale.x, sprite.scale.y, sprite.rotation,
                        shown(sprite.rotate_origin), sprite.origin.x, sprite.origin.y, sprite.flip_x, sprite.flip_y,
                        sprite.alpha, sprite.layer);
    // These parts are written only when they are set, so their mere presence or absence already
    // makes two states differ.
    if (sprite.bbox) text += fmt::format(" box {}", fmt::join(*sprite.bbox, ","));
    if (sprite.limit) text += " limit " + record::to_json(sprite.limit->limit);
    if (sprite.pin) text += " pin " + shown(sprite.pin->target) + record::to_json(sprite.pin->settings);
    if (sprite.ik) text += " ik " + shown(sprite.ik->target) + record::to_json(sprite.ik->settings);
    if (sprite.meta && sprite.meta->value) text += " meta " + display(*sprite.meta->value);
    if (sprite.meta)
        for (const auto& [key, value] : sprite.meta->by_key) text += " meta " + key + "=" + display(*value);
    if (sprite.polygon)
        for (const Point& point : sprite.polygon->points) text += " " + shown(point);
    return text;
}

// Writes the world four times with one tick after each, so the first round shows it before any of
// these ticks. Behaviors are written with their commands, but patterns by name alone: a changed
// pattern shows only through a sprite that runs it.
std::string shown_world(TestBasic& game) {
    SpriteWorld& world = game.world();
    std::string text = fmt::format("rate {}\n", world.behavior_rate());
    for (const std::string& name : world.behavior_names(game.program.slot)) {
        const auto behavior = world.behavior_definition(game.program.slot, name);
        text += name + record::to_json(SavedBehavior{behavior->commands, behavior->defaults}) + '\n';
    }
    text += fmt::format("patterns {}\n", fmt::join(world.pattern_names(game.program.slot), ","));
    for (int tick = 0; tick < 4; ++tick) {
        for (const SpriteId id : world.sprites())
            text += fmt::format("{}: {} does {} {}\n", id, shown(game.sprite(id)),
                                fmt::join(world.sprite_behaviors(id), ","), world.sprite_pattern(id).value_or(""));
        for (const auto& hit : world.collisions(true)) text += fmt::format("{} {} {}\n", hit.a, hit.tag, hit.edge);
        text += game.ticks(1);
    }
    return text;
}

std::string shown(const ExecContext& context) {
    const TextSettings& text = context.drawing.text.of(context.drawing.current_layer);
    const auto window = text.viewport.value_or(TextSettings::Rectangle{});
    return fmt::format("layer {} yield {} text {} {} {} {} at {} {} from {} {} in {} {} {} {}\n",
                       context.drawing.current_layer, context.frame_time_ms, text.font, text.font_size, text.foreground,
                       text.background.value_or(0), text.cursor_x, text.cursor_y, text.origin_x, text.origin_y,
                       window.x1, window.y1, window.x2, window.y2);
}

std::string shown(const Callback& callback) {
    return fmt::format("{}{} once {} {}\n", callback.handler, display(make_list(callback.arguments)),
                       bool(callback.once.running), callback.once.fails);
}

/// What is registered or running under the names that the cases use.
std::string shown(const Program& program) {
    // Handlers, timers and threads are looked up under these fixed names, so a case that registers
    // one under another name would leave no trace here.
    std::string text;
    for (const std::string& event : {std::string("go"), player_handler_event("one"), host_handler_event("one")})
        if (const auto handler = program.events->handler(event)) text += event + ' ' + shown(handler->callback);
    for (const auto& render : program.render_callbacks->all()) text += render->id + ' ' + shown(render->callback);
    for (const char* name : {"ONE", "OTHER"})
        text += fmt::format("{} {}\n", program.timers->is_running(name), is_thread_running(program, name));
    return text;
}

std::string shown_banks(Program& program) {
    std::string text = record::to_json(InstrumentBank::of(program).as_file()) + '\n';
    const MusicBank& songs = MusicBank::of(program);
    for (const std::string& name : songs.song_names()) text += name + record::to_json(songs.copy(name)->song) + '\n';
    return text;
}

/// What waits for a player's client and program.
std::string shown_mail(TestBasic& player) {
    player.outbox->release();
    // The pattern below drops the tick's digits and the one or two bytes before the brace, where
    // the length stands. Those bytes are matched with [\s\S] because a dot would not match a
    // length that happens to equal a line break.
    std::string text(player.outbox->take().bytes());
    // The network's tick counts the time that the test has taken, and its digits count in the message's length.
    text = std::regex_replace(text, std::regex(R"([\s\S]?[\s\S](\{"type":"net_state_update","tick":)\d+)"), "$1");
    const auto queue = player.program.net->queue(player.program.slot);
    while (const auto event = queue->next({}, {})) text += event->name + display(make_list(event->arguments));
    return text + '\n';
}

}  // namespace

Outcome perform(const Performance& performance) {
    Outcome outcome;
    SoundingGame game(performance.on_server ? TestBasic::on_server : TestBasic::alone);
    const auto projector = std::make_shared<Projector>();
    game.program.video = std::make_shared<VideoBus>(game.program, projector);
    for (const auto& [name, content] : files()) game.add_file(name, content);
    EXPECT_TRUE(game.program.graphics->create_shader({.name = "Glow", .param_slots = {{"amount", 0}}}));
    game.sent();
    // A failed script is kept as the refusal and does not become a BASIC error. RESULT is assigned
    // only if the script gave a value; otherwise it keeps the 0 from the program's first line.
    game.define("SCRIPT", {}, [&](ExecContext& context, auto) -> GameValue {
        const Result<GameValue> result = performance.script(context);
        if (!result) outcome.refusal = result.error();
        if (result && result->is_set()) context.assign_by_name("RESULT", *result);
        return 0;
    });
    // A list never moves its elements, so a player stays at its address while others are added.
    std::list<TestBasic> players;
    if (performance.on_server) {
        for (const char* name : {"Ann", "Bob"}) players.emplace_back(game, name);
        game.program.net->set_room(1, "cave");
    }

    // Both variables are set first, so that they can be read below even if the program never
    // touches them.
    outcome.reports = game.run("result = 0 : seen$ = \"\"\n" + performance.program);
    outcome.seen = game["SEEN$"];
    outcome.state = game.sent_briefly() + "\nresult " + game["RESULT"] + '\n' + shown(*game.context);
    if (!game.program.killed()) outcome.state += shown(game.program);
    outcome.state += game.heard() + projector->told + shown_banks(game.program);
    for (TestBasic& player : players) outcome.state += shown_mail(player);
    outcome.state += shown_world(game) + game.file("saved.json");
    // BASIC's shapes bear the names of their variables.
    for (std::size_t at; (at = outcome.state.find("__SHAPE_")) != std::string::npos;) outcome.state.erase(at, 8);
    return outcome;
}

// Makes the calls in order and stops at the first that fails, returning its error. Otherwise the
// last call's value counts, and the earlier ones are dropped.
Result<GameValue> call_all(const std::vector<Written>& calls, ExecContext& context) {
    GameValue result;
    for (const Written& call : calls) result = TRY(call_written(call, context));
    return result;
}

}  // namespace vorex::ops
