// What the functions around the records of files promise.
#include <gtest/gtest.h>

#include <limits>

#include "cases.h"
#include "vorexaudio-protocol/audio.h"
#include "vorexcore/records/files.h"
#include "vorexcore/records/world.h"

namespace vorex {

using namespace record;

static RigFile file_with(BehaviorCmd command) {
    RigFile file;
    file.behaviors["B"].commands.push_back(std::move(command));
    return file;
}

TEST(Saving, RefusesWhatWouldNotComeBack) {
    std::string out;
    EXPECT_EQ(
        save_json(out, file_with(BehaviorCmd::BGravity{VariantValue::Fixed{std::numeric_limits<double>::quiet_NaN()}})),
        "it holds a number that is infinite or undefined");

    const auto nested = [](int levels) {
        saved::Expr expression = saved::Expr::Number{1};
        for (int i = 0; i < levels; ++i) expression = saved::Expr::Deref{std::move(expression)};
        SavedPattern pattern;
        pattern.steps.push_back(PatternStep::WaitFor{expression, {}});
        RigFile file;
        file.patterns["P"] = pattern;
        return file;
    };
    int levels = 0;
    while (out.clear(), !save_json(out, nested(levels))) {
        RigFile read;
        ASSERT_EQ(read_json(out, read), std::nullopt) << levels;
        ++levels;
    }
    EXPECT_GT(levels, 100);
    EXPECT_EQ(save_json(out, nested(levels)), "it is nested too deeply");
    EXPECT_EQ(save_json(out, nested(1000)), "it is nested too deeply");
    EXPECT_TRUE(read_json(to_json(nested(levels)), *std::make_unique<RigFile>())) << "reading would refuse it, too";
}

TEST(Saving, KeepsAnOrbitsCentreInAnySpelling) {
    BehaviorCmd orbit;
    ASSERT_EQ(read_json(R"({"bcmd":"BOrbit","distance":{"type":"Fixed","value":5},"clockwise":true,
                            "center_x":10,"center_y":20,"center_z":3})",
                        orbit),
              std::nullopt);
    std::string out;
    ASSERT_EQ(save_json(out, file_with(orbit)), std::nullopt);
    RigFile read;
    ASSERT_EQ(read_json(out, read), std::nullopt);
    const auto& back = *read.behaviors["B"].commands[0].value.get_if<BehaviorCmd::BOrbit>();
    EXPECT_EQ(to_json(*back.center),
              R"({"type":"Components","x":{"type":"Fixed","value":10.0},"y":{"type":"Fixed","value":20.0},)"
              R"("z":{"type":"Fixed","value":3.0}})");
}

TEST(Behaviors, FindANumberThatCouldOnlyBeZero) {
    const auto drawn = [](double base, std::int64_t low, std::int64_t high, bool nonzero) {
        return excludes_every_value(BehaviorCmd::BRotate{
            .to = VariantValue::Fixed{1},
            .origin =
                CoordValue::Components{VariantValue::Fixed{0}, VariantValue::VarianceInt{base, low, high, nonzero}}});
    };
    EXPECT_TRUE(drawn(-2.5, 2, 2, true));
    EXPECT_FALSE(drawn(-2.5, 2, 2, false));
    EXPECT_FALSE(drawn(-2.5, 2, 3, true));
    EXPECT_FALSE(drawn(1, 0, 0, true));
}

TEST(Instruments, TheBuiltInBankHasAll67) {
    const auto& table = builtin_instruments();
    ASSERT_EQ(table.size(), 67u);
    EXPECT_EQ(table.at(0).name, "Basic Beep");
    EXPECT_EQ(table.at(66).name, "Gothic Staccato");
    std::size_t layers = 0, percussion = 0;
    for (const auto& [_, instrument] : table)
        layers += instrument.layers.size(), percussion += instrument.percussion.value();
    EXPECT_EQ(layers, 116u);
    EXPECT_EQ(percussion, 20u);
    EXPECT_EQ(to_json(table.at(43)),
              R"({"name":"Coin Pickup","layers":[{"wave":"square","volume":0.8,"detune":0.0,"octave":0.0,)"
              R"("dutyCycle":0.5}],"envelope":{"attack":0.001,"decay":0.15,"sustain":0.0,"release":0.05},)"
              R"("pitchEnvelope":{"start":988.0,"end":1319.0,"time":0.06,"absolute":true},"volume":1.0,"pan":0.0,)"
              R"("percussion":true,"fixedFrequency":988.0})");
}

TEST(Instruments, GoByNumbersOnly) {
    InstrumentBankFile bank;
    for (const auto* key : {"7", "+8", "-9", "10 ", "x", "", "4294967296"}) bank.instruments[key] = new_instrument();
    const auto table = instruments_by_number(bank);
    EXPECT_EQ(table.size(), 2u);
    EXPECT_TRUE(table.contains(7) && table.contains(8));
}

TEST(Songs, AreFoundInAnyLetterCase) {
    std::map<std::string, int> table = {{"Intro", 1}, {"intro", 2}, {"Élan", 3}, {"b", 4}, {"A", 5}, {"c", 6}};
    EXPECT_EQ(*get_by_name_ignore_case(table, "intro"), 2);
    EXPECT_EQ(*get_by_name_ignore_case(table, "B"), 4);
    EXPECT_EQ(*find_stored_name_ignore_case(table, "a"), "A");
    EXPECT_FALSE(get_by_name_ignore_case(table, "élan")) << "only ASCII letters are folded";
    table = {{"straße", 1}, {"STRASSB", 2}, {"b", 3}, {"A", 4}};
    EXPECT_EQ(names_sorted_ignore_case(table), (std::vector<std::string>{"A", "b", "STRASSB", "straße"}));
}

TEST(Songs, KnowTheirRecordingsAndSolos) {
    SongDefinition song;
    song.patterns["a"].audio = AudioClipDefinition{.handle = "Z"};
    song.patterns["b"].audio = AudioClipDefinition{.handle = "A"};
    song.patterns["c"].audio = AudioClipDefinition{.handle = "Z"};
    song.patterns["d"].audio = AudioClipDefinition{};
    song.patterns["d"].tracks.resize(2);
    EXPECT_EQ(audio_handles_of_song(song), (std::vector<std::string>{"A", "Z"}));
    EXPECT_FALSE(song_has_soloed_track(song));
    song.patterns["d"].tracks[1].soloed = true;
    EXPECT_TRUE(song_has_soloed_track(song));
}

TEST(ProjectSettings, AreCheckedWithTheFilesName) {
    const auto read = [](std::string_view text) { return read_project_settings("vorexnet.json", text); };
    const auto settings =
        *read(R"({"maxPlayers":255,"stream":{"mouse":true},"playerData":{"score":"Int"},"hostData":{"who":"string"}})");
    EXPECT_EQ(settings.max_players, 255);
    EXPECT_EQ(settings.tick_rate, std::nullopt);
    EXPECT_TRUE(settings.stream_mouse_position && settings.stream_mouse_buttons && !settings.stream_keyboard);
    EXPECT_EQ(settings.player_data[0].name + settings.player_data[0].type, "SCOREINT");
    EXPECT_EQ(settings.host_data[0].name, "WHO$");

    EXPECT_EQ(read(R"({"maxplayers":4})").error(),
              "vorexnet.json is not valid: unknown field `maxplayers`, expected one of `maxPlayers`, `tickRate`, "
              "`particles`, `stream`, `playerData`, `hostData` at line 1 column 13");
    EXPECT_EQ(read(R"({"maxPlayers":256})").error(), "vorexnet.json: maxPlayers is 256, and must be 1-255");
    EXPECT_EQ(read(R"({"tickRate":0})").error(), "vorexnet.json: tickRate is 0, and must be 1-60");
    EXPECT_EQ(read(R"({"playerData":{"a":1}})").error(),
              "vorexnet.json: playerData.a must name a type (INTEGER, FLOAT, STRING or BOOLEAN)");
}

// The reference cases that hold for functions rather than records.
TEST(ReferenceCases, HoldForDataFieldsAndCatalogues) {
    using Members = std::map<std::string, Json>;
    const auto list = [](const auto& all, auto members) {
        std::vector<Json> items;
        for (const auto& one : all) items.push_back(members(one));
        return Json(items);
    };
    int checked = 0;
    for (const auto& one : load_cases("files")) {
        SCOPED_TRACE(one.about);
        if (one.type == "list<DataField>") {
            Members members;
            ASSERT_EQ(read_json(one.text ? *one.text : one.texts[0], members), std::nullopt);
            const auto fields = read_data_field_declarations("vorexnet.json", "playerData", members);
            ++checked;
            if (one.error) {
                EXPECT_EQ(fields.error(), *one.error);
                continue;
            }
            EXPECT_EQ(to_json(list(*fields,
                                   [](const DataField& field) {
                                       return Members{{"name", field.name}, {"type", field.type}};
                                   })),
                      to_json(*one.value));
        } else if (one.type == "list<CatalogEntry>") {
            IapConfig catalog;
            ASSERT_EQ(read_json(one.texts[0], catalog), std::nullopt);
            const auto entries = list(catalog_entries(catalog.products, {"p1", "c", "p1"}), [](const auto& entry) {
                return Members{{"id", entry.id},
                               {"name", entry.name},
                               {"description", entry.description},
                               {"price", entry.price},
                               {"owned", entry.purchased}};
            });
            EXPECT_EQ(to_json(entries), to_json(*one.value));
            ++checked;
        }
    }
    EXPECT_EQ(checked, 7);
}

TEST(Prices, HaveTheirCurrencysForm) {
    EXPECT_EQ(format_price({199, "usd"}), "$1.99");
    EXPECT_EQ(format_price({5, "EUR"}), "€0.05");
    EXPECT_EQ(format_price({500, "JPY"}), "¥500");
    EXPECT_EQ(format_price({500, "CNY"}), "¥5.00");
    EXPECT_EQ(format_price({2500, "IDR"}), "Rp 2500");
    EXPECT_EQ(format_price({1234, "XYZ"}), "12.34");
}

}  // namespace vorex
