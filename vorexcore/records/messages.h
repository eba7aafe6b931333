// What the server sends and reads: messages.
#pragma once
#include "vorexaudio-protocol/audio.h"
#include "vorexgfx-protocol/graphics.h"
#include "vorexrecord/json.h"

namespace vorex {

struct ClientRequestCases {
    struct Ready {
        RECORD(Ready)
        std::optional<std::map<std::string, CacheEntry>> cache_manifest;
        std::optional<std::string> cart_game_id, cart_version;
    };
    struct Stop {};
    struct Join {
        RECORD(Join)
        std::string _name;
    };
    struct Leave {};
};
/// Each text frame of a player is tried as this first.
struct ClientRequest : ClientRequestCases {
    UNION(ClientRequest)
    record::OneOf<ClientRequest, Ready, Stop, Join, Leave> value;
};

struct DebugCommandCases {
    struct SetBreakpoint {
        RECORD(SetBreakpoint)
        std::optional<std::string> file;
        record::usize line = 0;
    };
    struct ClearBreakpoint {
        RECORD(ClearBreakpoint)
        std::optional<std::string> file;
        record::usize line = 0;
    };
    struct ListBreakpoints {};
    struct Continue {};
    struct StepInto {};
    struct StepOver {};
    struct StepOut {};
    struct Pause {};
    struct Inspect {
        RECORD(Inspect)
        std::string name;
    };
    struct Find {
        RECORD(Find)
        std::string name;
    };
    struct GetLocals {};
    struct GetGlobals {};
    struct GetAllVariables {};
    struct GetCallStack {};
    struct GetThreads {};
    struct Kill {};
};
struct DebugCommand : DebugCommandCases {
    UNION(DebugCommand)
    record::OneOf<DebugCommand, SetBreakpoint, ClearBreakpoint, ListBreakpoints, Continue, StepInto, StepOver, StepOut,
                  Pause, Inspect, Find, GetLocals, GetGlobals, GetAllVariables, GetCallStack, GetThreads, Kill>
        value;
};

enum class VfsMode : uint8_t { Url, Memory, MemoryWithFallback };
NAMES(VfsMode, "url", "memory", "memory_with_fallback");

struct PurchaseItem {
    RECORD(PurchaseItem)
    std::string id, name, description, price;
    bool purchased = false;
};

struct InboundMessageCases {
    struct Gfx {
        RECORD(Gfx)
        GfxEvent event;
    };
    struct Audio {
        RECORD(Audio)
        AudioEvent event;
    };
    struct LineInput {
        RECORD(LineInput)
        std::string text;
        std::optional<uint8_t> slot;
    };
    struct Debug {
        RECORD(Debug)
        DebugCommand cmd;
    };
    struct PreloadFile {
        RECORD(PreloadFile)
        std::string path, data;
    };
    struct ClearVfsCache {};
    struct SetVfsMode {
        RECORD(SetVfsMode)
        VfsMode mode = {};
    };
    struct Quit {};
    struct NetJoin {
        RECORD(NetJoin)
        std::string name;
    };
    struct NetLeave {};
    struct NetClientSignalAck {
        RECORD(NetClientSignalAck)
        uint64_t reply_token = 0;
    };
    struct PurchaseProducts {
        RECORD(PurchaseProducts)
        std::vector<PurchaseItem> products;
    };
    struct PurchaseComplete {
        RECORD(PurchaseComplete)
        std::string product_id;
        bool success = false;
        std::optional<std::string> error_message;
    };
    struct PurchaseRestoreComplete {
        RECORD(PurchaseRestoreComplete)
        std::vector<std::string> restored_ids;
        bool success = false;
        std::optional<std::string> error_message;
    };
    struct PurchaseLoginRequired {
        RECORD(PurchaseLoginRequired)
        std::string product_id;
    };
    struct PurchaseLoginComplete {
        RECORD(PurchaseLoginComplete)
        bool success = false;
        std::optional<std::string> username, error_message;
    };
    struct PurchaseLogoutComplete {
        RECORD(PurchaseLogoutComplete)
        bool success = false;
    };
    struct VfsWritten {
        RECORD(VfsWritten)
        std::string path;
        bool success = false;
        std::optional<std::string> error;
    };
    struct VfsData {
        RECORD(VfsData)
        std::string path;
        std::optional<std::string> content, error;
    };
    struct VfsExistsResult {
        RECORD(VfsExistsResult)
        std::string path;
        bool exists = false;
    };
    struct VfsDeleted {
        RECORD(VfsDeleted)
        std::string path;
        bool success = false;
        std::optional<std::string> error;
    };
    struct VfsFileList {
        RECORD(VfsFileList)
        std::optional<std::string> path;
        std::optional<std::vector<std::string>> names;
        std::optional<std::string> error;
    };
};
/// Each text frame of a player that is no `ClientRequest`.
struct InboundMessage : InboundMessageCases {
    UNION(InboundMessage)
    record::OneOf<InboundMessage, Gfx, Audio, LineInput, Debug, PreloadFile, ClearVfsCache, SetVfsMode, Quit, NetJoin,
                  NetLeave, NetClientSignalAck, PurchaseProducts, PurchaseComplete, PurchaseRestoreComplete,
                  PurchaseLoginRequired, PurchaseLoginComplete, PurchaseLogoutComplete, VfsWritten, VfsData,
                  VfsExistsResult, VfsDeleted, VfsFileList>
        value;
};

struct StopReasonCases {
    struct Breakpoint {};
    struct Step {};
    struct Pause {};
    struct Entry {};
    struct Exception {
        RECORD(Exception)
        std::string message;
    };
};
struct StopReason : StopReasonCases {
    UNION(StopReason)
    record::OneOf<StopReason, Breakpoint, Step, Pause, Entry, Exception> value;
};

struct BreakpointInfo {
    RECORD(BreakpointInfo)
    std::optional<std::string> file;
    uint64_t line = 0;
};

struct StackFrameInfo {
    RECORD(StackFrameInfo)
    std::string name;
    std::optional<std::string> file;
    uint64_t line = 0, column = 0;
};

struct VariableInfo {
    RECORD(VariableInfo)
    std::string name, value, var_type, scope;
};

struct ThreadInfo {
    RECORD(ThreadInfo)
    std::string id, name;
    uint64_t depth = 0, variable_count = 0;
};

struct DebugEventCases {
    struct Stopped {
        RECORD(Stopped)
        StopReason reason;
        std::optional<std::string> file;
        uint64_t line = 0, column = 0;
        std::optional<std::string> source_line;
    };
    struct Resumed {};
    struct BreakpointSet {
        RECORD(BreakpointSet)
        std::optional<std::string> file;
        uint64_t line = 0;
        bool success = false;
    };
    struct BreakpointCleared {
        RECORD(BreakpointCleared)
        std::optional<std::string> file;
        uint64_t line = 0;
    };
    struct Breakpoints {
        RECORD(Breakpoints)
        std::vector<BreakpointInfo> breakpoints;
    };
    struct Variable {
        RECORD(Variable)
        std::string name, value, var_type;
        bool found = false;
    };
    struct Variables {
        RECORD(Variables)
        std::vector<VariableInfo> variables;
    };
    struct CallStack {
        RECORD(CallStack)
        std::vector<StackFrameInfo> frames;
    };
    struct Threads {
        RECORD(Threads)
        std::vector<ThreadInfo> threads;
    };
    struct Terminated {
        RECORD(Terminated)
        std::string reason;
    };
    struct Error {
        RECORD(Error)
        std::string message;
    };
};
struct DebugEvent : DebugEventCases {
    UNION(DebugEvent)
    record::OneOf<DebugEvent, Stopped, Resumed, BreakpointSet, BreakpointCleared, Breakpoints, Variable, Variables,
                  CallStack, Threads, Terminated, Error>
        value;
};

struct NetValue {
    UNION(NetValue)
    record::OneOf<NetValue, int64_t, double, std::string, bool, std::vector<NetValue>, std::map<std::string, NetValue>,
                  std::monostate>
        value;
};

struct CoordPair {
    RECORD(CoordPair)
    double x = 0, y = 0;
};

struct WireArg {
    UNION(WireArg)
    record::OneOf<WireArg, int64_t, double, std::string, CoordPair, std::vector<CoordPair>, std::vector<WireArg>,
                  std::map<std::string, WireArg>>
        value;
};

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

struct OutboundMessageCases {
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
    struct VfsRead {
        RECORD(VfsRead)
        std::string path;
        std::optional<uint8_t> slot;
    };
    struct VfsReadBinary {
        RECORD(VfsReadBinary)
        std::string path;
        std::optional<uint8_t> slot;
    };
    struct VfsExists {
        RECORD(VfsExists)
        std::string path;
        std::optional<uint8_t> slot;
    };
    struct VfsDelete {
        RECORD(VfsDelete)
        std::string path;
        std::optional<uint8_t> slot;
    };
    struct VfsList {
        RECORD(VfsList)
        std::optional<std::string> path;
        std::optional<uint8_t> slot;
    };
};
/// To a player, `gfx` and `audio` usually go as binary frames and the others as text.
struct OutboundMessage : OutboundMessageCases {
    UNION(OutboundMessage)
    record::OneOf<OutboundMessage, Gfx, Audio, Print, Error, RequestInput, Exit, ScheduleTimer, ClearTimer, Debug,
                  NetJoined, NetPlayerJoined, NetPlayerLeft, NetHostChanged, NetStateUpdate, NetHostDataUpdate,
                  NetRoomFull, NetError, NetProgramTerminated, ClientSignal, ServerBroadcast, PurchaseNew,
                  PurchaseRestore, PurchaseLogin, PurchaseLogout, VfsWrite, VfsRead, VfsReadBinary, VfsExists,
                  VfsDelete, VfsList>
        value;
};

struct PurchaseNewCmd {
    RECORD(PurchaseNewCmd)
    std::string product_id;
};

struct RestoreCmd {};

struct LoginCmd {
    RECORD(LoginCmd)
    std::optional<std::string> token, username, password;
};

struct LogoutCmd {};

struct IapCommandProto {
    UNION(IapCommandProto)
    record::OneOf<IapCommandProto, PurchaseNewCmd, RestoreCmd, LoginCmd, LogoutCmd> value;
};

struct IapProductsEvent {
    RECORD(IapProductsEvent)
    std::vector<PurchaseItem> products;
};

struct IapCheckoutEvent {
    RECORD(IapCheckoutEvent)
    std::string product_id, checkout_url;
};

struct IapPurchaseCompleteEvent {
    RECORD(IapPurchaseCompleteEvent)
    std::string product_id;
    bool success = false;
    std::optional<std::string> error_message;
};

struct IapRestoreCompleteEvent {
    RECORD(IapRestoreCompleteEvent)
    std::vector<std::string> restored_ids;
    bool success = false;
    std::optional<std::string> error_message;
};

struct IapErrorEvent {
    RECORD(IapErrorEvent)
    std::string code, message;
};

/// Never sent.
struct IapLoginRequiredEvent {
    RECORD(IapLoginRequiredEvent)
    std::string product_id;
};

struct IapLoginCompleteEvent {
    RECORD(IapLoginCompleteEvent)
    bool success = false;
    std::optional<std::string> username, error_message;
};

struct IapLogoutCompleteEvent {
    RECORD(IapLogoutCompleteEvent)
    bool success = false;
};

struct IapEventProto {
    UNION(IapEventProto)
    record::OneOf<IapEventProto, IapProductsEvent, IapCheckoutEvent, IapPurchaseCompleteEvent, IapRestoreCompleteEvent,
                  IapErrorEvent, IapLoginRequiredEvent, IapLoginCompleteEvent, IapLogoutCompleteEvent>
        value;
};

}  // namespace vorex
