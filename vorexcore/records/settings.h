// The project settings of a multiplayer game, `vorexnet.json`.
#pragma once
#include "vorexerror/result.h"
#include "vorexrecord/json.h"

namespace vorex {

enum class FieldType : uint8_t { INTEGER, FLOAT, STRING, BOOLEAN };
NAMES(FieldType, "integer", "float", "string", "boolean");

/// In any letter case, and under the shorter names that other languages have.
std::optional<FieldType> parse_field_type(std::string_view text);

/// A field that players or the host share. The name is in capitals and ends in $ if it holds a text; the type is in
/// capitals, too, but as it was written: INT or INTEGER.
struct DataField {
    std::string name, type;
};

/// The file as it stands.
struct ProjectSettingsFile {
    struct Stream {
        RECORD(Stream)
        bool keyboard = false, mouse = false, mouseButtons = false;
    };

    RECORD(ProjectSettingsFile)
    std::optional<uint64_t> maxPlayers, tickRate;
    bool particles = false;
    Stream stream;
    std::map<std::string, record::Json> playerData, hostData;
};

/// What it says, checked.
struct ProjectSettings {
    std::optional<uint8_t> max_players, tick_rate;
    bool particles = false;
    bool stream_keyboard = false, stream_mouse_position = false, stream_mouse_buttons = false;
    std::vector<DataField> player_data, host_data;
};

/// The file's name begins every refusal.
Result<ProjectSettings> read_project_settings(std::string_view file, std::string_view text);
Result<std::vector<DataField>> read_data_field_declarations(std::string_view file, std::string_view section,
                                                            const std::map<std::string, record::Json>& members);

}  // namespace vorex
