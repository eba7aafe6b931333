// The text messages of a player's client.
#pragma once
#include "vorexaudio-protocol/events.h"
#include "vorexcore/records/debugging.h"
#include "vorexcore/records/purchases.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {

/// About the connection.
struct ClientRequest {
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

    UNION(ClientRequest, Ready, Stop, Join, Leave)
};

enum class VfsMode : uint8_t { Url, Memory, MemoryWithFallback };
NAMES(VfsMode, "url", "memory", "memory_with_fallback");

/// For the program in the player's slot. What a client says of purchases grants nothing: only the store's records do.
struct InboundMessage {
    struct Gfx {
        RECORD(Gfx)
        GfxEvent event;
    };
    struct Audio {
        RECORD(Audio)
        AudioEvent event;
    };
    /// What the player typed for an INPUT.
    struct LineInput {
        RECORD(LineInput)
        std::string text;
        std::optional<uint8_t> slot;
    };
    struct Debug {
        RECORD(Debug)
        DebugCommand cmd;
    };

    // Files that the client keeps, and what it answers when it is asked for them.

    struct PreloadFile {
        RECORD(PreloadFile)
        std::string path, data;
    };
    struct ClearVfsCache {};
    struct SetVfsMode {
        RECORD(SetVfsMode)
        VfsMode mode = {};
    };

    /// The player closed the game.
    struct Quit {};
    struct NetJoin {
        RECORD(NetJoin)
        std::string name;
    };
    struct NetLeave {};
    /// The client has handled the signal that carried this token.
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

    UNION(InboundMessage, Gfx, Audio, LineInput, Debug, PreloadFile, ClearVfsCache, SetVfsMode, Quit, NetJoin, NetLeave,
          NetClientSignalAck, PurchaseProducts, PurchaseComplete, PurchaseRestoreComplete, PurchaseLoginRequired,
          PurchaseLoginComplete, PurchaseLogoutComplete, VfsWritten, VfsData, VfsExistsResult, VfsDeleted, VfsFileList)
};

}  // namespace vorex
