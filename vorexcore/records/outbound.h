// The messages to a player's client.
#pragma once
#include "vorexaudio-protocol/commands.h"
#include "vorexcore/records/debugging.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// What a shared data field of the multiplayer state holds.
struct NetValue {
    UNION(NetValue, int64_t, double, std::string, bool, std::vector<NetValue>, std::map<std::string, NetValue>,
          std::monostate, record::Written)
};

struct CoordPair {
    RECORD(CoordPair)
    double x = 0, y = 0;
};

/// An argument of a signal, tagged with its kind so that 5 and 5.0 stay apart.
struct WireArg {
    UNION(WireArg, int64_t, double, std::string, CoordPair, std::vector<CoordPair>, std::vector<WireArg>,
          std::map<std::string, WireArg>)
};

/// Which input a client is asked to send.
struct InputSnapshot {
    RECORD(InputSnapshot)
    bool keyboard = false, mouse_position = false, mouse_buttons = false;
};

struct PlayerInfo {
    RECORD(PlayerInfo)
    uint8_t slot = 0;
    std::string name;
    bool is_host = false, connected = false;
    uint16_t sprite_start = 0, sprite_end = 0;
    std::string room;
    std::map<std::string, NetValue> custom_data;
};

/// Graphics and audio commands usually go as binary frames, everything else as text.
struct OutboundMessage {
    struct Gfx {
        RECORD(Gfx)
        GfxCommand cmd;
    };
    struct Audio {
        RECORD(Audio)
        AudioCommand cmd;
    };
    struct Print {
        RECORD(Print)
        std::string text;
    };
    struct Error {
        RECORD(Error)
        std::optional<std::string> keyword;
        std::string message;
        std::optional<std::string> friendly_message, file;
        uint64_t line = 0, column = 0;
        std::optional<std::string> hint;
    };
    struct RequestInput {
        RECORD(RequestInput)
        std::optional<std::string> prompt, cursor_char;
        std::optional<uint8_t> slot;
    };
    struct Exit {
        RECORD(Exit)
        int32_t code = 0;
    };
    struct ScheduleTimer {
        RECORD(ScheduleTimer)
        std::string id;
        int32_t interval_ms = 0;
        bool is_repeating = false;
    };
    struct ClearTimer {
        RECORD(ClearTimer)
        std::string id;
    };
    struct Debug {
        RECORD(Debug)
        DebugEvent event;
    };
    struct NetJoined {
        RECORD(NetJoined)
        uint8_t slot = 0;
        std::string room_id;
        uint8_t max_players = 0, tick_rate = 0;
        InputSnapshot stream;
    };
    struct NetPlayerJoined {
        RECORD(NetPlayerJoined)
        uint8_t slot = 0;
        std::string name;
    };
    struct NetPlayerLeft {
        RECORD(NetPlayerLeft)
        uint8_t slot = 0;
    };
    struct NetHostChanged {
        RECORD(NetHostChanged)
        uint8_t new_host_slot = 0;
    };
    struct NetStateUpdate {
        RECORD(NetStateUpdate)
        uint64_t tick = 0;
        std::vector<PlayerInfo> players;
        std::map<std::string, NetValue> host_data;
    };
    struct NetHostDataUpdate {
        RECORD(NetHostDataUpdate)
        std::map<std::string, NetValue> host_data;
    };
    struct NetRoomFull {};
    struct NetError {
        RECORD(NetError)
        std::string message;
    };
    struct NetProgramTerminated {
        RECORD(NetProgramTerminated)
        std::string reason;
    };
    struct ClientSignal {
        RECORD(ClientSignal)
        std::string name;
        std::vector<WireArg> args;
        std::optional<uint64_t> reply_token;
    };
    struct ServerBroadcast {
        RECORD(ServerBroadcast)
        std::string message, kind;
    };
    struct PurchaseNew {
        RECORD(PurchaseNew)
        std::string product_id;
    };
    struct PurchaseRestore {};
    struct PurchaseLogin {
        RECORD(PurchaseLogin)
        std::optional<std::string> token;
    };
    struct PurchaseLogout {};
    struct VfsWrite {
        RECORD(VfsWrite)
        std::string path, content;
        std::optional<uint8_t> slot;
    };
    struct OneFile {
        RECORD(OneFile)
        std::string path;
        std::optional<uint8_t> slot;
    };
    struct VfsRead : OneFile {};
    struct VfsReadBinary : OneFile {};
    struct VfsExists : OneFile {};
    struct VfsDelete : OneFile {};
    struct VfsList {
        RECORD(VfsList)
        std::optional<std::string> path;
        std::optional<uint8_t> slot;
    };

    UNION(OutboundMessage, Gfx, Audio, Print, Error, RequestInput, Exit, ScheduleTimer, ClearTimer, Debug, NetJoined,
          NetPlayerJoined, NetPlayerLeft, NetHostChanged, NetStateUpdate, NetHostDataUpdate, NetRoomFull, NetError,
          NetProgramTerminated, ClientSignal, ServerBroadcast, PurchaseNew, PurchaseRestore, PurchaseLogin,
          PurchaseLogout, VfsWrite, VfsRead, VfsReadBinary, VfsExists, VfsDelete, VfsList)
};

}  // namespace vorex
