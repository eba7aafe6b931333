#include "made_up_games.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>
#include <set>

#include "tests/support/program.h"

namespace vorex {

const std::string_view motions = R"(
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
BEHAVIOR "grow"
    BSCALE 1, 1 TO 2, 2 DURATION 2
END BEHAVIOR
BEHAVIOR "hop"
    ANIMATE "coin", 1 TO 3 FRAMERATE 60 NOLOOP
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

namespace {

/// Every player draws on two layers of their own. The host has nobody to draw for.
constexpr std::string_view layers = R"(
NEWIMAGE 16, 16, 1, "hero"
NEWIMAGE 8, 8, 1, "coin"
NEWIMAGE 4, 8, 1, "hurt"
DIM tiles(3, 3) AS INTEGER
leaving = 0
IF drawing AND NOT ME.ISHOST THEN
    LINE (0, 0)-(9, 9), 3
    CREATE LAYER 5, 50, 50
    WITH LAYER 5
        LINE (0, 9)-(9, 0), 4
    END WITH
END IF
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
        if (!below(9))
            return fmt::format("EMITPARTICLE ({}, {}), \"coin\", \"\", \"{}\", {}", below(90), below(90),
                               any({"", "swing"}), any({"1", "2", "3", "100000"}));
        if (below(3)) return about_sprites(program);
        return program ? of_player(program) : of_host();
    }
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(random); }

private:
    std::string about_sprites(int program) {
        const int first = 10 * (program + 1), id = first + below(4);
        const bool synced = id >= first + 2;
        const std::string sprite = fmt::format("SET SPRITE {}", id), sync = synced ? " " + room("SYNC") : "";
        const auto change = [&](const std::string& modifiers) {
            return fmt::format("IF SPRITEENABLED({}) THEN {} {}", id, sprite, modifiers);
        };
        switch (below(11)) {
            case 0:
            case 1: {
                const std::string frame = below(2) ? fmt::format(", {}", below(4)) : "";
                return fmt::format("{}, {}, {}, \"{}\"{}{}\nSHOW SPRITE {}", sprite, below(90), below(90),
                                   any({"hero", "coin", "only clients have it"}), frame, sync, id);
            }
            case 2: return fmt::format("MOVE SPRITE {}, ({}, {})", id, below(90), below(90));
            case 3: return fmt::format("{} SPRITE {}", any({"SHOW", "HIDE", "DISABLE"}), id);
            case 4:
            case 5:
                if (!below(6)) return change("SCALETO(32, 32)");
                return change(any({"ROTATE(90)",
                                   "ROTATE(180, 0.5, 0.5)",
                                   "SCALE(2, 2)",
                                   "ALPHA(0.5)",
                                   "FLIPX ON",
                                   "LAYER 1",
                                   "LAYER 4",
                                   "ZORDER 5",
                                   "ORIGIN(0.5, 0.5)",
                                   "ELEVATION(3)",
                                   "FRAME 1",
                                   "RESET",
                                   "BBOX(0, 0, 0.5, 0.5)",
                                   "LOCATION(4, 4)",
                                   "SHADER \"glow\"",
                                   "SHADER NONE",
                                   "PIN TARGET(50, 50)",
                                   "PIN NONE",
                                   "LIMIT X 0, 20",
                                   "LIMIT NONE"}));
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
                if (!synced) return fmt::format("WITH LAYER {}\nENABLE SPRITE {}\nEND WITH", below(3), id);
                return change(any({"BEHAVIOR \"go\"", "BEHAVIOR \"hurt\"", "BEHAVIOR \"turn\"", "BEHAVIOR \"shine\"",
                                   "BEHAVIOR \"grow\"", "BEHAVIOR \"hop\"", "BEHAVIOR \"swing\"", "BEHAVIOR NONE"}));
            default:
                return synced ? change(room("SYNC")) : fmt::format("IF SPRITEENABLED({0}) THEN SPRITE {0} RESET", id);
        }
    }

    /// What the host does to the layers 1 to 3, of one room or of all.
    std::string of_host() {
        const int layer = 1 + below(3);
        std::string text;
        switch (below(6)) {
            case 0: text = fmt::format("CREATE LAYER {}, {}, 50", layer, 50 + below(9)); break;
            case 1:
                text = fmt::format("tiles(0, 0) = {}\nCREATE MAP FROM tiles TILESET \"{}\" TILESIZE 4 AS LAYER {}",
                                   below(9), any({"hero", "coin"}), layer);
                break;
            case 2: text = fmt::format("FREE LAYER {}", layer); break;
            case 3: return below(3) ? scene(0) : "RESET LAYERS";
            default:
                text = fmt::format("SET LAYER {} {}", layer,
                                   any({"ON", "OFF", "ALPHA(0.5)", "ALPHA(1)", "WRAPX ON", "CLIP (1, 1)-(9, 9)",
                                        "CLIP NONE", "AFFINE ZOOM(2)", "FLAT", "SHADER \"glow\"", "SHADER NONE"}));
        }
        return below(2) ? text : fmt::format("WITH ROOM \"{}\"\n{}\nEND WITH", any({"red", "blue"}), text);
    }

    /// Outside a scene nothing that others don't see, since a newcomer's program hasn't done it.
    std::string of_player(int program) {
        const int layer = below(6);
        if (in_scene && below(2)) {
            const int remade = in_fast_scene ? 4 : layer;  // what is drawn in a fast one stays
            switch (below(4)) {
                case 0: return fmt::format("CREATE LAYER {}, 99, 99", remade);
                case 1: return fmt::format("CREATE MAP FROM tiles TILESET \"hero\" TILESIZE 2 AS LAYER {}", remade);
                case 2: return in_fast_scene ? "" : "LINE (0, 0)-(50, 50), 5";
                default: return fmt::format("SET LAYER {} OFF", layer);
            }
        }
        switch (below(6)) {
            case 0: return fmt::format("SET SCROLL ({}, {})", below(50), below(50));
            case 1: return fmt::format("WITH LAYER 1\nSET SCROLL ({}, {})\nEND WITH", below(50), below(50));
            case 2: return fmt::format("SET ROOM \"{}\"", any({"", "red", "blue"}));
            case 3: return "CREATE LAYER 4, 9, 9\nFREE LAYER 4";
            case 4: return fmt::format("SET LAYER {} SHADER {}", 1 + below(3), any({"\"glow\"", "NONE"}));
            default: return scene(program);
        }
    }

    std::string scene(int program) {
        if (in_scene) return "";
        in_scene = true;
        in_fast_scene = below(2);
        std::string scene = fmt::format("BEGIN SCENE {}\"s\"\n", in_fast_scene ? "FAST " : "");
        for (int i = below(6); i >= 0; --i) scene += statements(program) + "\n";
        in_scene = false;
        return scene + any({"", "DELAY 40\n"}) + "END SCENE";
    }

    std::string any(const std::vector<std::string>& of) { return of[std::size_t(below(int(of.size())))]; }
    std::string room(const std::string& word) { return word + any({"", "(\"red\")", "(\"blue\")"}); }

    std::mt19937 random;
    bool in_scene = false, in_fast_scene = false;
};

}  // namespace

std::vector<Deed> make_up_game(unsigned seed) {
    Chance chance(seed);
    std::vector<Deed> deeds;
    std::set<int> staying;
    for (int i = 0; i < 60; ++i) {
        Deed deed{i % 3, i < 3 ? chance.all_sprites(i) : chance.statements(i % 3)};
        if (deed.program && i > 3 && !chance.below(5))
            deed.stay = staying.insert(deed.program).second ? Deed::begins : Deed::ends;
        if (deed.stay == Deed::ends) staying.erase(deed.program);
        deeds.push_back(std::move(deed));
    }
    return deeds;
}

// ---- playing ----

static std::vector<std::string> steps_of(const std::vector<Deed>& deeds) {
    std::vector<std::string> steps;
    for (const Deed& deed : deeds)
        steps.push_back(deed.stay == Deed::begins
                            ? fmt::format("leaving = 0\nBEGIN SCENE \"stay\"\n{}\nDO WHILE NOT leaving\nDELAY 1\nLOOP\n"
                                          "END SCENE",
                                          deed.text)
                            : deed.text);
    steps.emplace_back("leaving = 1");
    return steps;
}

/// RESET LAYERS takes away what players have drawn, which newcomers still see.
static std::string beginning_of(const std::vector<Deed>& deeds) {
    const bool draws = std::ranges::none_of(
        deeds, [](const Deed& deed) { return deed.text.find("RESET LAYERS") != std::string::npos; });
    return fmt::format("{}drawing = {}\n{}", motions, draws, layers);
}

PlayedGame::PlayedGame(const std::vector<Deed>& deeds)
    : party(beginning_of(deeds), steps_of(deeds), "PARTICLES"), leaving(deeds.size()) {
    enter(1), enter(2);
    for (std::size_t i = 0; i < deeds.size(); ++i) {
        const auto& [program, text, stay] = deeds[i];
        if (i == 2 * deeds.size() / 3) party.leave(2), stays.erase(2), enter(2);
        if (stay == Deed::begins) {
            stays[program] = party.begin(program, i);
            eventually([&, of = program] { return read(), screens.at(of).in_scene(); });
        } else if (stay == Deed::ends) {
            end_stay(program);
        } else {
            party.run(program, i);
        }
        read();
    }
}

void PlayedGame::end_stay(int program) {
    const auto stay = stays.extract(program);
    if (stay.empty()) return;
    party.run(program, leaving);
    party.finish(stay.mapped());
}

void PlayedGame::enter(int slot) {
    EXPECT_EQ(party.join(fmt::format("player {}", ++players)), slot);
    screens.erase(slot);
    screens.emplace(slot, party.client(slot).outbox);
}

void PlayedGame::read() {
    for (auto& [slot, screen] : screens) screen.read();
}

std::pair<std::string, std::string> PlayedGame::pictures(int old) {
    constexpr int newcomer = 3;
    enter(newcomer);
    party.state().set_room(newcomer, party.state().player_room(ProgramSlot(old)));
    const Screen &seen = screens.at(old), &fresh = screens.at(newcomer);
    const auto picture = [&](const Screen& screen) {
        return stays.contains(old) ? screen.sprites() : screen.picture();
    };
    eventually([&] { return read(), picture(seen) == picture(fresh); });
    std::pair both(picture(seen), picture(fresh));
    party.leave(newcomer);
    return both;
}

}  // namespace vorex
