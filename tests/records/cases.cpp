#include "cases.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/support/folders.h"
#include "vorexcore/records/files.h"
#include "vorexcore/records/messages.h"
#include "vorexcore/records/world.h"

namespace vorex {

using namespace record;
using Object = std::map<std::string, Json>;

template <class T>
AnyRecord any() {
    return {&type_of<T>, []() -> std::shared_ptr<void> { return std::make_shared<T>(); }};
}

/// Under the names that error texts call them.
template <class... T>
static void add(std::map<std::string, AnyRecord>& all) {
    const auto name = [](const Type& type) { return std::string(type.record ? type.record->name : type.cases->name); };
    ((all[name(type_of<T>)] = any<T>()), ...);
}

AnyRecord record_named(const std::string& name) {
    static const auto all = [] {
        using namespace saved;
        std::map<std::string, AnyRecord> all = {
            {"u8", any<std::uint8_t>()},
            {"u32", any<std::uint32_t>()},
            {"u64", any<std::uint64_t>()},
            {"i64", any<std::int64_t>()},
            {"f64", any<double>()},
            {"bool", any<bool>()},
            {"text", any<std::string>()},
            {"json", any<Json>()},
            {"list<u8>", any<std::vector<std::uint8_t>>()},
            {"list<text>", any<std::vector<std::string>>()},
            {"map<text>", any<std::map<std::string, std::string>>()},
        };
        add<GfxCommand, GfxEvent, PlayerSignalProto, AudioCommand, AudioEvent, InstrumentBankFile, InstrumentDefinition,
            InstrumentLayer, LayerSample, WavetableData, WavetableSource, SongDefinition, PatternDefinition,
            TrackDefinition, ArrangementStep, AudioClipDefinition, ClientRequest, InboundMessage, OutboundMessage,
            DebugCommand, DebugEvent, IapCommandProto, IapEventProto, BehaviorCmd, VariantValue, TextValue, CoordValue,
            ParamValue, SavedBehavior, Expr, CaseExpr, StepMode, PatternStep, IkConstraint, PinConstraint,
            LimitConstraint, RigNode, RigFile, BoundariesFile, JwtClaims, IapConfig, FileEntry, VorexCartManifest,
            MusicBankFile, ProjectSettingsFile, ProjectSettingsFile::Stream>(all);
        return all;
    }();
    const auto found = all.find(name);
    return found == all.end() ? AnyRecord{} : found->second;
}

static std::vector<std::string> texts_in(const Json& list) {
    std::vector<std::string> texts;
    for (const auto& text : *list.value.get_if<std::vector<Json>>()) texts.push_back(*text.value.get_if<std::string>());
    return texts;
}

std::vector<ReferenceCase> load_cases(const std::string& family) {
    std::ifstream file(source_folder() + "/tests/records/cases/" + family + ".json");
    std::stringstream text;
    text << file.rdbuf();
    std::vector<Object> all;
    EXPECT_EQ(read_json(text.str(), all), std::nullopt) << family;
    std::vector<ReferenceCase> cases;
    for (const auto& members : all) {
        ReferenceCase& one = cases.emplace_back();
        const std::map<std::string, std::optional<std::string>*> plain = {
            {"json", &one.json},       {"hex", &one.hex},     {"text", &one.text},
            {"payload", &one.payload}, {"error", &one.error}, {"at", &one.at}};
        for (const auto& [key, value] : members) {
            const auto* text = value.value.get_if<std::string>();
            if (const auto place = plain.find(key); place != plain.end() && text) *place->second = *text;
            if (key == "about") one.about = *text;
            if (key == "type") one.type = *text;
            if (key == "texts") one.texts = texts_in(value);
            if (key == "payloads") one.payloads = texts_in(value);
            if (key == "value") one.value = value;
            if (key == "indented") one.indented = true;
        }
    }
    return cases;
}

static Json signal_value(const SignalValueProto& signal);

struct SignalContent {
    Json operator()(const Coord2DProto& point) const { return std::vector<Json>{point.x, point.y}; }
    Json operator()(const SignalArrayProto& array) const {
        std::vector<Json> items;
        for (const auto& item : array.items) items.push_back(signal_value(item));
        return items;
    }
    Json operator()(const SignalObjectProto& object) const {
        Object members;
        for (const auto& entry : object.entries)
            if (entry.value) members[entry.key] = signal_value(*entry.value);
        return members;
    }
    Json operator()(const SignalCoordsProto& coords) const {
        std::vector<Json> points;
        for (const auto& point : coords.coords) points.push_back((*this)(point));
        return points;
    }
    Json operator()(const auto& plain) const { return plain; }
};

/// The values of signals are named for the game values that they become.
static Json signal_value(const SignalValueProto& signal) {
    constexpr const char* kinds[] = {"INTEGER", "FLOAT", "STRING", "COORDINATE", "ARRAY", "OBJECT", "MUTATION"};
    return Object{{kinds[signal.value.index()], signal.value.visit(SignalContent{})}};
}

Json members_of(const Type& type, const void* from) {
    if (&type == &type_of<SignalValueProto>) return signal_value(*static_cast<const SignalValueProto*>(from));
    if (&type == &type_of<Json>) return *static_cast<const Json*>(from);
    switch (type.kind) {
        case Kind::boolean: return *static_cast<const bool*>(from);
        case Kind::integer: return type.is_signed ? Json(load(type, from)) : Json(std::uint64_t(load(type, from)));
        case Kind::real: return load_real(type, from);
        case Kind::text: return *static_cast<const std::string*>(from);
        case Kind::choice: return std::string(type.cases->cases[load(type, from)].name);
        case Kind::optional:
        case Kind::box: {
            const auto [first, count] = type.elements(from);
            return count ? members_of(*type.element, first) : Json();
        }
        case Kind::list:
        case Kind::array: {
            const auto [first, count] = type.elements(from);
            std::vector<Json> items;
            for (std::size_t i = 0; i < count; ++i)
                items.push_back(members_of(*type.element, first + i * type.element->size));
            return items;
        }
        case Kind::map: {
            Object members;
            type.each(from, [&](const std::string& key, const void* value) {
                members[key] = members_of(*type.element, value);
            });
            return members;
        }
        case Kind::record: {
            Object members;
            for (const auto& field : type.record->fields)
                members[std::string(field.key)] = members_of(*field.type, field.in(from));
            return members;
        }
        case Kind::variant: {
            const auto [content, place] = type.elements(from);
            const auto& one = type.cases->cases[place];
            return Object{{std::string(one.name), members_of(*one.type, content)}};
        }
        default: return {};
    }
}

bool holds(const Json& found, const Json& wanted) {
    if (const auto* members = wanted.value.get_if<Object>()) {
        const auto* there = found.value.get_if<Object>();
        return there && std::all_of(members->begin(), members->end(), [&](const auto& member) {
                   const auto one = there->find(member.first);
                   return one != there->end() && holds(one->second, member.second);
               });
    }
    if (const auto* items = wanted.value.get_if<std::vector<Json>>()) {
        const auto* there = found.value.get_if<std::vector<Json>>();
        return there && std::equal(there->begin(), there->end(), items->begin(), items->end(), holds);
    }
    return to_json(found) == to_json(wanted);
}

}  // namespace vorex
