#include "vorexcore/records/messages.h"

#include <cmath>

#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

TABLE(ClientRequest::Ready, FIELD(cache_manifest, omit | defaulted), FIELD(cart_game_id, omit | defaulted),
      FIELD(cart_version, omit | defaulted));
TABLE(ClientRequest::Join, FIELD(_name));
CASES(ClientRequest, CASE_AS("ready", Ready), CASE_AS("stop", Stop), CASE_AS("join", Join), CASE_AS("leave", Leave))
    .tagged("type");
TABLE(DebugCommand::SetBreakpoint, FIELD(file, omit), FIELD(line));
TABLE(DebugCommand::ClearBreakpoint, FIELD(file, omit), FIELD(line));
TABLE(DebugCommand::Inspect, FIELD(name));
TABLE(DebugCommand::Find, FIELD(name));
CASES(DebugCommand, CASE_AS("set_breakpoint", SetBreakpoint), CASE_AS("clear_breakpoint", ClearBreakpoint),
      CASE_AS("list_breakpoints", ListBreakpoints), CASE_AS("continue", Continue), CASE_AS("step_into", StepInto),
      CASE_AS("step_over", StepOver), CASE_AS("step_out", StepOut), CASE_AS("pause", Pause),
      CASE_AS("inspect", Inspect), CASE_AS("find", Find), CASE_AS("get_locals", GetLocals),
      CASE_AS("get_globals", GetGlobals), CASE_AS("get_all_variables", GetAllVariables),
      CASE_AS("get_call_stack", GetCallStack), CASE_AS("get_threads", GetThreads), CASE_AS("kill", Kill))
    .tagged("cmd")
    .or_by_place();
TABLE(PurchaseItem, FIELD(id, 1), FIELD(name, 2), FIELD(description, 3, defaulted), FIELD(price, 4),
      FIELD(purchased, 5));
TABLE(InboundMessage::Gfx, FIELD(event));
TABLE(InboundMessage::Audio, FIELD(event));
TABLE(InboundMessage::LineInput, FIELD(text), FIELD(slot, omit));
TABLE(InboundMessage::Debug, FIELD(cmd));
TABLE(InboundMessage::PreloadFile, FIELD(path), FIELD(data));
TABLE(InboundMessage::SetVfsMode, FIELD(mode));
TABLE(InboundMessage::NetJoin, FIELD(name));
TABLE(InboundMessage::NetClientSignalAck, FIELD(reply_token));
TABLE(InboundMessage::PurchaseProducts, FIELD(products));
TABLE(InboundMessage::PurchaseComplete, FIELD(product_id), FIELD(success), FIELD(error_message, omit));
TABLE(InboundMessage::PurchaseRestoreComplete, FIELD(restored_ids), FIELD(success), FIELD(error_message, omit));
TABLE(InboundMessage::PurchaseLoginRequired, FIELD(product_id));
TABLE(InboundMessage::PurchaseLoginComplete, FIELD(success), FIELD(username, omit), FIELD(error_message, omit));
TABLE(InboundMessage::PurchaseLogoutComplete, FIELD(success));
TABLE(InboundMessage::VfsWritten, FIELD(path), FIELD(success), FIELD(error, omit));
TABLE(InboundMessage::VfsData, FIELD(path), FIELD(content, omit), FIELD(error, omit));
TABLE(InboundMessage::VfsExistsResult, FIELD(path), FIELD(exists));
TABLE(InboundMessage::VfsDeleted, FIELD(path), FIELD(success), FIELD(error, omit));
TABLE(InboundMessage::VfsFileList, FIELD(path, omit), FIELD(names, omit), FIELD(error, omit));
CASES(InboundMessage, CASE_AS("gfx", Gfx), CASE_AS("audio", Audio), CASE_AS("line_input", LineInput),
      CASE_AS("debug", Debug), CASE_AS("preload_file", PreloadFile), CASE_AS("clear_vfs_cache", ClearVfsCache),
      CASE_AS("set_vfs_mode", SetVfsMode), CASE_AS("quit", Quit), CASE_AS("net_join", NetJoin),
      CASE_AS("net_leave", NetLeave), CASE_AS("net_client_signal_ack", NetClientSignalAck),
      CASE_AS("purchase_products", PurchaseProducts), CASE_AS("purchase_complete", PurchaseComplete),
      CASE_AS("purchase_restore_complete", PurchaseRestoreComplete),
      CASE_AS("purchase_login_required", PurchaseLoginRequired),
      CASE_AS("purchase_login_complete", PurchaseLoginComplete),
      CASE_AS("purchase_logout_complete", PurchaseLogoutComplete), CASE_AS("vfs_written", VfsWritten),
      CASE_AS("vfs_data", VfsData), CASE_AS("vfs_exists_result", VfsExistsResult), CASE_AS("vfs_deleted", VfsDeleted),
      CASE_AS("vfs_file_list", VfsFileList))
    .tagged("type");
TABLE(StopReason::Exception, FIELD(message));
CASES(StopReason, CASE_AS("breakpoint", Breakpoint), CASE_AS("step", Step), CASE_AS("pause", Pause),
      CASE_AS("entry", Entry), CASE_AS("exception", Exception));
TABLE(BreakpointInfo, FIELD(file), FIELD(line));
TABLE(StackFrameInfo, FIELD(name), FIELD(file), FIELD(line), FIELD(column));
TABLE(VariableInfo, FIELD(name), FIELD(value), FIELD(var_type), FIELD(scope));
TABLE(ThreadInfo, FIELD(id), FIELD(name), FIELD(depth), FIELD(variable_count));
TABLE(DebugEvent::Stopped, FIELD(reason), FIELD(file), FIELD(line), FIELD(column), FIELD(source_line));
TABLE(DebugEvent::BreakpointSet, FIELD(file), FIELD(line), FIELD(success));
TABLE(DebugEvent::BreakpointCleared, FIELD(file), FIELD(line));
TABLE(DebugEvent::Breakpoints, FIELD(breakpoints));
TABLE(DebugEvent::Variable, FIELD(name), FIELD(value), FIELD(var_type), FIELD(found));
TABLE(DebugEvent::Variables, FIELD(variables));
TABLE(DebugEvent::CallStack, FIELD(frames));
TABLE(DebugEvent::Threads, FIELD(threads));
TABLE(DebugEvent::Terminated, FIELD(reason));
TABLE(DebugEvent::Error, FIELD(message));
CASES(DebugEvent, CASE_AS("stopped", Stopped), CASE_AS("resumed", Resumed), CASE_AS("breakpoint_set", BreakpointSet),
      CASE_AS("breakpoint_cleared", BreakpointCleared), CASE_AS("breakpoints", Breakpoints),
      CASE_AS("variable", Variable), CASE_AS("variables", Variables), CASE_AS("call_stack", CallStack),
      CASE_AS("threads", Threads), CASE_AS("terminated", Terminated), CASE_AS("error", Error))
    .tagged("event");
CASES(NetValue, CASE_AS("", int64_t), CASE_AS("", double), CASE_AS("", std::string), CASE_AS("", bool),
      CASE_AS("", std::vector<NetValue>),
      record::Case{"", &record::type_of<std::map<std::string, NetValue>>,
                   &record::life_of<std::map<std::string, NetValue>>},
      CASE_AS("", std::monostate))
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
TABLE(OutboundMessage::VfsRead, FIELD(path), FIELD(slot, omit));
TABLE(OutboundMessage::VfsReadBinary, FIELD(path), FIELD(slot, omit));
TABLE(OutboundMessage::VfsExists, FIELD(path), FIELD(slot, omit));
TABLE(OutboundMessage::VfsDelete, FIELD(path), FIELD(slot, omit));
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
TABLE(PurchaseNewCmd, FIELD(product_id, 1));
TABLE(LoginCmd, FIELD(token, 1), FIELD(username, 2), FIELD(password, 3));
CASES(IapCommandProto, CASE(PurchaseNewCmd, 1), CASE(RestoreCmd, 2), CASE(LoginCmd, 3), CASE(LogoutCmd, 4));
TABLE(IapProductsEvent, FIELD(products, 1));
TABLE(IapCheckoutEvent, FIELD(product_id, 1), FIELD(checkout_url, 2));
TABLE(IapPurchaseCompleteEvent, FIELD(product_id, 1), FIELD(success, 2), FIELD(error_message, 3));
TABLE(IapRestoreCompleteEvent, FIELD(restored_ids, 1), FIELD(success, 2), FIELD(error_message, 3));
TABLE(IapErrorEvent, FIELD(code, 1), FIELD(message, 2));
TABLE(IapLoginRequiredEvent, FIELD(product_id, 1));
TABLE(IapLoginCompleteEvent, FIELD(success, 1), FIELD(username, 2), FIELD(error_message, 3));
TABLE(IapLogoutCompleteEvent, FIELD(success, 1));
CASES(IapEventProto, CASE(IapProductsEvent, 1), CASE(IapCheckoutEvent, 2), CASE(IapPurchaseCompleteEvent, 3),
      CASE(IapRestoreCompleteEvent, 4), CASE(IapErrorEvent, 5), CASE(IapLoginRequiredEvent, 6),
      CASE(IapLoginCompleteEvent, 7), CASE(IapLogoutCompleteEvent, 8));

}  // namespace vorex
