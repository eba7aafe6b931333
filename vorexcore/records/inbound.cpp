#include "vorexcore/records/inbound.h"

namespace vorex {

using namespace record;

TABLE(ClientRequest::Ready, FIELD(cache_manifest, omit | defaulted), FIELD(cart_game_id, omit | defaulted),
      FIELD(cart_version, omit | defaulted));
TABLE(ClientRequest::Join, FIELD(_name));
CASES(ClientRequest, CASE_AS("ready", Ready), CASE_AS("stop", Stop), CASE_AS("join", Join), CASE_AS("leave", Leave))
    .tagged("type");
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

}  // namespace vorex
