// Whoever has been there for a while and whoever has just come see the same.
#include <fmt/format.h>

#include <random>
#include <thread>

#include "party.h"
#include "tests/support/program.h"
#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {
namespace {

using C = GfxCommand;

/// Shows sprites as a player's client does: whatever a message leaves out stays as it was.
class Screen {
public:
    explicit Screen(const std::shared_ptr<Outbox>& outbox) : outbox(outbox) {}

    void read() {
        for (;;) {
            const Outbox::Batch batch = outbox->take();
            if (batch.bytes().empty()) return;
            for (std::string_view bytes = batch.bytes(); !bytes.empty();)
                if (const auto message = take_message(bytes); message.graphics) show(*message.graphics);
        }
    }

    /// One line for each sprite that has an image, with places as if nothing were scrolled.
    std::string picture() const {
        std::string all;
        for (const auto& [id, s] : sprites) {
            if (s.texture.empty()) continue;
            const auto scroll = scrolls.find(s.layer);
            const auto [x, y] = scroll == scrolls.end() ? std::pair(0.f, 0.f) : scroll->second;
            all += fmt::format("{}: {} {} at ({}, {}, {}) layer {} z {} turned {} around ({}, {}) scaled ({}, {}) ", id,
                               s.texture, s.frame, s.x + x, s.y + y, s.elevation, s.layer, s.z_order, s.rotation,
                               s.rotate_origin.x, s.rotate_origin.y, s.scale.x, s.scale.y);
            all += fmt::format("anchor ({}, {}) flips {} {} alpha {} box ({}, {})-({}, {}){} {}\n", s.origin.x,
                               s.origin.y, s.flip_x, s.flip_y, s.alpha, s.bbox.x1, s.bbox.y1, s.bbox.x2, s.bbox.y2,
                               s.visible ? "" : " hidden", s.shader);
        }
        return all;
    }

private:
    struct Shown {
        std::string texture, shader;
        float x = 0, y = 0, elevation = 0, rotation = 0, alpha = 1;
        std::uint32_t frame = 0;
        std::uint8_t layer = 0;
        std::int32_t z_order = 0;
        Point2F scale{1, 1}, origin{0, 0}, rotate_origin{0, 0};
        Rect4F bbox{0, 0, 1, 1};
        bool flip_x = false, flip_y = false, visible = false;
    };
    using Scrolls = std::map<std::uint8_t, std::pair<float, float>>;

    template <class Message>
    static void take_look(Shown& sprite, const Message& from) {
        const auto take = [](auto& member, const auto& given) {
            if (given) member = *given;
        };
        sprite.x = from.x, sprite.y = from.y;
        take(sprite.frame, from.frame), take(sprite.alpha, from.alpha), take(sprite.scale, from.scale);
        take(sprite.rotate_origin, from.rotate_origin), take(sprite.layer, from.layer);
        take(sprite.elevation, from.elevation), take(sprite.origin, from.origin);
    }

    void show(const GfxCommand& command) {
        const auto& value = command.value;
        const auto known = [&](SpriteId id) {
            const auto found = sprites.find(id);
            return found == sprites.end() ? nullptr : &found->second;
        };
        if (const auto* batch = value.get_if<C::Batch>()) {
            for (const auto& inner : batch->commands) show(inner);
        } else if (const auto* enabled = value.get_if<C::EnableSprite>()) {
            sprites.try_emplace(enabled->id);
        } else if (const auto* disabled = value.get_if<C::DisableSprite>()) {
            sprites.erase(disabled->id);
        } else if (const auto* set = value.get_if<C::SetSprite>()) {
            Shown& sprite = sprites[set->id];
            take_look(sprite, *set);
            sprite.texture = set->texture;
            sprite.flip_x = set->flip_x, sprite.flip_y = set->flip_y, sprite.visible = set->visible;
            sprite.rotation = set->rotate.value_or(sprite.rotation);
            sprite.z_order = set->z_order.value_or(sprite.z_order);
            sprite.bbox = set->bbox.value_or(sprite.bbox);
        } else if (const auto* update = value.get_if<C::SpriteStateUpdate>()) {
            for (const GfxSpriteUpdate& one : update->updates)
                if (Shown* sprite = known(one.id)) {
                    take_look(*sprite, one);
                    sprite->texture = one.texture.value_or(sprite->texture);
                    sprite->rotation = one.rotation.value_or(sprite->rotation);
                    sprite->flip_x = one.flip_x.value_or(sprite->flip_x);
                    sprite->flip_y = one.flip_y.value_or(sprite->flip_y);
                    sprite->visible = one.visible.value_or(sprite->visible);
                }
        } else if (const auto* move = value.get_if<C::MoveSprite>()) {
            if (Shown* sprite = known(move->id)) sprite->x = move->x, sprite->y = move->y;
        } else if (const auto* shown = value.get_if<C::ShowSprite>()) {
            if (Shown* sprite = known(shown->id)) sprite->visible = true;
        } else if (const auto* hidden = value.get_if<C::HideSprite>()) {
            if (Shown* sprite = known(hidden->id)) sprite->visible = false;
        } else if (const auto* faded = value.get_if<C::SetSpriteAlpha>()) {
            if (Shown* sprite = known(faded->id)) sprite->alpha = faded->alpha;
        } else if (const auto* worn = value.get_if<C::SetSpriteShader>()) {
            sprites[worn->id].shader = worn->shader.value_or("");
        } else if (const auto* scroll = value.get_if<C::SetScroll>()) {
            scrolls[scroll->layer] = {scroll->x, scroll->y};
        } else if (value.is_any<C::SceneSnapshot, C::SceneSnapshotFast>()) {
            scenes.push_back(scrolls);
        } else if (value.get_if<C::SceneRestore>() && !scenes.empty()) {
            scrolls = scenes.back();
            scenes.pop_back();
        }
    }

    const std::shared_ptr<Outbox> outbox;
    std::map<SpriteId, Shown> sprites;
    Scrolls scrolls;
    std::vector<Scrolls> scenes;
};

constexpr std::string_view motions = R"(
SHADER "glow"
    WHEN DRAWING
        SET COLOR = IMAGE
    END WHEN
END SHADER
BEHAVIOR "shine"
    BSHADER "glow"
END BEHAVIOR
BEHAVIOR "swing"
    BOSCILLATE AMPLITUDE 20, 10 SPEED 7 DECAY 0.5
END BEHAVIOR
BEHAVIOR "go"
    PATH (0, 0), (8, 0), (8, 8) SPEED 4
END BEHAVIOR
BEHAVIOR "hurt"
    BIMAGE "hurt", 2
END BEHAVIOR
BEHAVIOR "turn"
    BROTATE 90 DURATION 3
END BEHAVIOR
PATTERN "die"
    "hurt" DURATION 2
    DISABLE
END PATTERN
PATTERN "glint"
    "shine" DURATION 2
    "swing" DURATION 3
END PATTERN
PATTERN "fade"
    SHOW
    FADE SPEED 0.5
END PATTERN
PATTERN "flash"
    "hurt" DURATION 2
    HIDE
    "go"
    SHOW
END PATTERN
)";

/// Makes up what programs do. Each has four sprites: behaviours move only the last two, which have SYNC.
class Chance {
public:
    explicit Chance(unsigned seed) : random(seed) {}

    std::string all_sprites(int program) {
        std::string all;
        for (int i = 0; i < 4; ++i) {
            const int id = 10 * (program + 1) + i;
            all +=
                fmt::format("SET SPRITE {0}, {1}, {1}, \"hero\"{2}\nSHOW SPRITE {0}\n", id, id, i < 2 ? "" : " SYNC");
        }
        return all;
    }
    std::string statements(int program) {
        const int first = 10 * (program + 1), id = first + below(4);
        const bool synced = id >= first + 2;
        const std::string sprite = fmt::format("SET SPRITE {}", id), sync = synced ? " " + room("SYNC") : "";
        const auto change = [&](const std::string& modifiers) {
            return fmt::format("IF SPRITEENABLED({}) THEN {} {}", id, sprite, modifiers);
        };
        switch (below(in_scene ? 11 : 14)) {
            case 0:
            case 1: {
                const std::string frame = below(2) ? fmt::format(", {}", below(4)) : "";
                return fmt::format("{}, {}, {}, \"{}\"{}{}\nSHOW SPRITE {}", sprite, below(90), below(90),
                                   any({"hero", "coin"}), frame, sync, id);
            }
            case 2: return fmt::format("MOVE SPRITE {}, ({}, {})", id, below(90), below(90));
            case 3: return fmt::format("{} SPRITE {}", any({"SHOW", "HIDE", "DISABLE"}), id);
            case 4:
            case 5:
                return change(any({"ROTATE(90)", "ROTATE(180, 0.5, 0.5)", "SCALE(2, 2)", "ALPHA(0.5)", "FLIPX ON",
                                   "LAYER 1", "ZORDER 5", "ORIGIN(0.5, 0.5)", "ELEVATION(3)", "FRAME 1", "RESET",
                                   "BBOX(0, 0, 0.5, 0.5)", "LOCATION(4, 4)", "SHADER \"glow\"", "SHADER NONE",
                                   "PIN TARGET(50, 50)", "PIN NONE", "LIMIT X 0, 20", "LIMIT NONE"}));
            case 6:
            case 7: {
                if (id == first || !below(4)) return change("PARENT NONE");
                const int parent = first + below(id - first);
                return fmt::format("IF SPRITEENABLED({}) AND SPRITEENABLED({}) THEN {} PARENT({}){}", id, parent,
                                   sprite, parent, any({"", " RIGID"}));
            }
            case 8:
                if (!synced) return change(any({"PATTERN \"fade\"", "PATTERN NONE"}));
                return change(any(
                    {"PATTERN \"die\"", "PATTERN \"fade\"", "PATTERN \"flash\"", "PATTERN \"glint\"", "PATTERN NONE"}));
            case 9:
                if (!synced) return fmt::format("ENABLE SPRITE {}", id);
                return change(any({"BEHAVIOR \"go\"", "BEHAVIOR \"hurt\"", "BEHAVIOR \"turn\"", "BEHAVIOR \"shine\"",
                                   "BEHAVIOR \"swing\"", "BEHAVIOR NONE"}));
            case 10: return synced ? change(room("SYNC")) : fmt::format("SPRITE {} RESET", id).insert(0, guard(id));
            case 11: return program ? fmt::format("SET SCROLL ({}, {})", below(50), below(50)) : "";
            case 12: return program ? fmt::format("SET ROOM \"{}\"", any({"", "red", "blue"})) : "";
            default: {
                in_scene = true;
                std::string scene = fmt::format("BEGIN SCENE {}\"s\"\n", any({"", "FAST "}));
                for (int i = below(6); i >= 0; --i) scene += statements(program) + "\n";
                in_scene = false;
                return scene + any({"", "DELAY 40\n"}) + "END SCENE";
            }
        }
    }
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(random); }

private:
    static std::string guard(int id) { return fmt::format("IF SPRITEENABLED({}) THEN ", id); }
    std::string any(const std::vector<std::string>& of) { return of[std::size_t(below(int(of.size())))]; }
    std::string room(const std::string& word) { return word + any({"", "(\"red\")", "(\"blue\")"}); }

    std::mt19937 random;
    bool in_scene = false;
};

/// Somebody joins now, and sees what this player does once all has come to rest.
void expect_newcomer_sees_the_same(Party& party, int old, Screen& screen) {
    const int slot = party.join("Cem");
    party.state().set_room(ProgramSlot(slot), party.state().player_room(ProgramSlot(old)));
    Screen cem(party.client(slot).outbox);
    eventually([&] {
        screen.read(), cem.read();
        return screen.picture() == cem.picture();
    });
    EXPECT_EQ(screen.picture(), cem.picture());
}

TEST(Screens, ofANewcomerAndOfAnOldPlayerShowTheSame) {
    for (unsigned seed = 1; seed <= 20 && !HasFailure(); ++seed) {
        Chance chance(seed);
        std::vector<int> programs;
        std::vector<std::string> steps;
        std::string told = fmt::format("seed {}\n", seed);
        for (int i = 0; i < 60; ++i) {
            programs.push_back(i % 3);
            steps.push_back(i < 3 ? chance.all_sprites(i) : chance.statements(i % 3));
            told += fmt::format("{}: {}\n", programs.back(), steps.back());
        }
        SCOPED_TRACE(told);
        Party party(std::string(motions), steps);
        party.join("Ann"), party.join("Bob");
        Screen ann(party.client(1).outbox);
        for (std::size_t i = 0; i < steps.size(); ++i) {
            party.run(programs[i], i);
            ann.read();
        }

        expect_newcomer_sees_the_same(party, 1, ann);
    }
}

/// What a step would tell, a statement before it may take for told.
TEST(Screens, showWhatSeveralStatementsOfOneTickLeave) {
    const std::string placed = R"(
SET SPRITE 1, 10, 10, "hero"
SET SPRITE 2, 40, 10, "hero" SYNC PARENT(1) RIGID BEHAVIOR "hurt"
DELAY 50
SET SPRITE 2 BEHAVIOR NONE
SET SPRITE 2 BEHAVIOR "swing"
DELAY 50
)";
    for (const std::string statements : {
             "SET SPRITE 1 ROTATE(90)\nMOVE SPRITE 2, (70, 70)",
             "SET SPRITE 1 ROTATE(90)\nSET SPRITE 2, 70, 70, \"coin\"",
             "MOVE SPRITE 1, (70, 70)\nSET SPRITE 2 BEHAVIOR NONE",
             "MOVE SPRITE 1, (70, 70)\nSET SPRITE 2 ALPHA(0.5)\nMOVE SPRITE 1, (10, 10)",
             "SET SPRITE 1 ROTATE(90)\nSET SPRITE 2 ALPHA(0.5)\nSET SPRITE 1 ROTATE(0)",
             "SET SPRITE 1 PIN TARGET(50, 50)",
             "SET SPRITE 1 LIMIT X 20, 30",
             "SET SPRITE 2 IK TARGET(10, 40)",
             "BOUNDARY ADD \"wall\", (0, 5)-(99, 99) SOLID\nSET SPRITE 1 SOLID",
         }) {
        SCOPED_TRACE(statements);
        Party party(std::string(motions), {placed, statements + "\nDELAY 50"});
        party.join("Ann");
        Screen ann(party.client(1).outbox);
        party.run(0, 0);
        party.run(0, 1);
        expect_newcomer_sees_the_same(party, 1, ann);
    }
}

TEST(Screens, keepSpritesInPlaceWhereASceneEndsWhileTheProgramScrolls) {
    Party party("", {"SET SPRITE 1, 10, 10, \"hero\"", "FOR i = 1 TO 40\nSET SCROLL (i, 0)\nNEXT",
                     "BEGIN SCENE \"s\"\nDELAY 2\nEND SCENE"});
    party.join("Ann");
    Screen ann(party.client(1).outbox);
    party.run(0, 0);
    ann.read();
    const std::string placed = ann.picture();
    for (int i = 0; i < 150; ++i) {
        const auto scene = party.begin(1, 2), scrolling = party.begin(1, 1);
        party.finish(scrolling), party.finish(scene);
        ann.read();
        ASSERT_EQ(ann.picture(), placed);
    }
}

}  // namespace
}  // namespace vorex
