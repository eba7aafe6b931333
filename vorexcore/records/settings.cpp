#include "vorexcore/records/settings.h"

#include <fmt/format.h>

#include "vorexerror/ascii.h"

namespace vorex {

using namespace record;

TABLE(ProjectSettingsFile::Stream, FIELD(keyboard, defaulted), FIELD(mouse, defaulted), FIELD(mouseButtons, defaulted))
    .refusing_unknown()
    .named("Stream");
TABLE(ProjectSettingsFile, FIELD(maxPlayers), FIELD(tickRate), FIELD(particles, defaulted), FIELD(stream, defaulted),
      FIELD(playerData, defaulted), FIELD(hostData, defaulted))
    .refusing_unknown()
    .named("File");

namespace {

constexpr int most_players = 255, fastest_tick = 60;

bool is_field_name(std::string_view name) {
    const auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
    return !name.empty() && is_letter(name[0]) &&
           std::all_of(name.begin(), name.end(), [&](char c) { return is_letter(c) || (c >= '0' && c <= '9'); });
}

}  // namespace

std::optional<FieldType> parse_field_type(std::string_view text) {
    static const std::map<std::string, FieldType> types = {
        {"INT", FieldType::INTEGER},    {"INTEGER", FieldType::INTEGER}, {"FLOAT", FieldType::FLOAT},
        {"DOUBLE", FieldType::FLOAT},   {"STRING", FieldType::STRING},   {"BOOL", FieldType::BOOLEAN},
        {"BOOLEAN", FieldType::BOOLEAN}};
    const auto found = types.find(capital_letters(text));
    return found == types.end() ? std::nullopt : std::optional(found->second);
}

Result<std::vector<DataField>> read_data_field_declarations(std::string_view file, std::string_view section,
                                                            const std::map<std::string, Json>& members) {
    std::vector<DataField> fields;
    for (const auto& [name, value] : members) {
        const auto* text = value.value.get_if<std::string>();
        if (!text)
            return Failure{
                fmt::format("{}: {}.{} must name a type (INTEGER, FLOAT, STRING or BOOLEAN)", file, section, name)};
        if (name.find('$') != name.npos)
            return Failure{
                fmt::format("{}: {}.{} — field names are written without $; a STRING field gets it in Vorex "
                            "BASIC",
                            file, section, name)};
        if (!is_field_name(name))
            return Failure{
                fmt::format("{}: {}.\"{}\" is not a field name (letters, digits and _, not starting with a "
                            "digit)",
                            file, section, name)};
        const auto type = parse_field_type(*text);
        if (!type)
            return Failure{fmt::format("{}: {}.{} has type \"{}\"; the types are INTEGER, FLOAT, STRING and BOOLEAN",
                                       file, section, name, *text)};
        fields.push_back({capital_letters(name) + (type == FieldType::STRING ? "$" : ""), capital_letters(*text)});
    }
    return fields;
}

Result<ProjectSettings> read_project_settings(std::string_view file, std::string_view text) {
    ProjectSettingsFile found;
    if (const auto refused = read_json(text, found)) return Failure{fmt::format("{} is not valid: {}", file, *refused)};
    if (found.maxPlayers && (*found.maxPlayers < 1 || *found.maxPlayers > most_players))
        return Failure{fmt::format("{}: maxPlayers is {}, and must be 1-{}", file, *found.maxPlayers, most_players)};
    if (found.tickRate && (*found.tickRate < 1 || *found.tickRate > fastest_tick))
        return Failure{fmt::format("{}: tickRate is {}, and must be {}-{}", file, *found.tickRate, 1, fastest_tick)};
    ProjectSettings settings{.max_players = found.maxPlayers,
                             .tick_rate = found.tickRate,
                             .particles = found.particles,
                             .stream_keyboard = found.stream.keyboard,
                             .stream_mouse_position = found.stream.mouse,
                             .stream_mouse_buttons = found.stream.mouse || found.stream.mouseButtons};
    settings.player_data = TRY(read_data_field_declarations(file, "playerData", found.playerData));
    settings.host_data = TRY(read_data_field_declarations(file, "hostData", found.hostData));
    return settings;
}

}  // namespace vorex
