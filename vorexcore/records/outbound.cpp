#include "vorexcore/records/outbound.h"

namespace vorex {

using namespace record;

CASES(NetValue, CASE_AS("", int64_t), CASE_AS("", double), CASE_AS("", std::string), CASE_AS("", bool),
      CASE_AS("", std::vector<NetValue>),
      record::Case{"", &record::type_of<std::map<std::string, NetValue>>,
                   &record::life_of<std::map<std::string, NetValue>>},
      CASE_AS("", std::monostate), CASE_AS("", Written))
    .bare();
TABLE(CoordPair, FIELD(x), FIELD(y));
CASES(WireArg, CASE_AS("int", int64_t), CASE_AS("float", double), CASE_AS("string", std::string),
      CASE_AS("coord", CoordPair), CASE_AS("coords", std::vector<CoordPair>), CASE_AS("array", std::vector<WireArg>),
      record::Case{"object", &record::type_of<std::map<std::string, WireArg>>,
                   &record::life_of<std::map<std::string, WireArg>>})
    .tagged("t", "v");
TABLE(InputSnapshot, FIELD(keyboard), FIELD(mouse_position), FIELD(mouse_buttons));
TABLE(PlayerInfo, FIELD(slot), FIELD(name), FIELD(is_host), FIELD(connected), FIELD(sprite_start), FIELD(sprite_end),
      FIELD(room), FIELD(custom_data));
TABLE(OutboundMessage::Gfx, FIELD(cmd));
TABLE(OutboundMessage::Audio, FIELD(cmd));
TABLE(OutboundMessage::Print, FIELD(text));
TABLE(OutboundMessage::Error, FIELD(keyword, omit), FIELD(message), FIELD(friendly_message, omit), FIELD(file, omit),
      FIELD(line), FIELD(column), FIELD(hint, omit));
TABLE(OutboundMessage::RequestInput, FIELD(prompt), FIELD(cursor_char), FIELD(slot, omit));
TABLE(OutboundMessage::Exit, FIELD(code));
TABLE(OutboundMessage::ScheduleTimer, FIELD(id), FIELD(interval_ms), FIELD(is_repeating));
TABLE(OutboundMessage::ClearTimer, FIELD(id));
TABLE(OutboundMessage::Debug, FIELD(event));
TABLE(OutboundMessage::NetJoined, FIELD(slot), FIELD(room_id), FIELD(max_players), FIELD(tick_rate), FIELD(stream));
TABLE(OutboundMessage::NetPlayerJoined, FIELD(slot), FIELD(name));
TABLE(OutboundMessage::NetPlayerLeft, FIELD(slot));
TABLE(OutboundMessage::NetHostChanged, FIELD(new_host_slot));
TABLE(OutboundMessage::NetStateUpdate, FIELD(tick), FIELD(players), FIELD(host_data));
TABLE(OutboundMessage::NetHostDataUpdate, FIELD(host_data));
TABLE(OutboundMessage::NetError, FIELD(message));
TABLE(OutboundMessage::NetProgramTerminated, FIELD(reason));
TABLE(OutboundMessage::ClientSignal, FIELD(name), FIELD(args), FIELD(reply_token, omit));
TABLE(OutboundMessage::ServerBroadcast, FIELD(message), FIELD(kind));
TABLE(OutboundMessage::PurchaseNew, FIELD(product_id));
TABLE(OutboundMessage::PurchaseLogin, FIELD(token, omit));
TABLE(OutboundMessage::VfsWrite, FIELD(path), FIELD(content), FIELD(slot, omit));
TABLE(OutboundMessage::OneFile, FIELD(path), FIELD(slot, omit));
TABLE(OutboundMessage::VfsList, FIELD(path, omit), FIELD(slot, omit));
CASES(OutboundMessage, CASE_AS("gfx", Gfx), CASE_AS("audio", Audio), CASE_AS("print", Print), CASE_AS("error", Error),
      CASE_AS("request_input", RequestInput), CASE_AS("exit", Exit), CASE_AS("schedule_timer", ScheduleTimer),
      CASE_AS("clear_timer", ClearTimer), CASE_AS("debug", Debug), CASE_AS("net_joined", NetJoined),
      CASE_AS("net_player_joined", NetPlayerJoined), CASE_AS("net_player_left", NetPlayerLeft),
      CASE_AS("net_host_changed", NetHostChanged), CASE_AS("net_state_update", NetStateUpdate),
      CASE_AS("net_host_data_update", NetHostDataUpdate), CASE_AS("net_room_full", NetRoomFull),
      CASE_AS("net_error", NetError), CASE_AS("net_program_terminated", NetProgramTerminated),
      CASE_AS("client_signal", ClientSignal), CASE_AS("server_broadcast", ServerBroadcast),
      CASE_AS("purchase_new", PurchaseNew), CASE_AS("purchase_restore", PurchaseRestore),
      CASE_AS("purchase_login", PurchaseLogin), CASE_AS("purchase_logout", PurchaseLogout),
      CASE_AS("vfs_write", VfsWrite), CASE_AS("vfs_read", VfsRead), CASE_AS("vfs_read_binary", VfsReadBinary),
      CASE_AS("vfs_exists", VfsExists), CASE_AS("vfs_delete", VfsDelete), CASE_AS("vfs_list", VfsList))
    .tagged("type");

}  // namespace vorex
