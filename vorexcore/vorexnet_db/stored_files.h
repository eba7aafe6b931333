// The files that a game's program sees.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "vorexcore/exec/loader.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

/// What the program's owner saved hides files of the same name in `below`, which are only read; the first of these
/// hides the next. Without an owner nothing can be saved, and the failure says why.
std::shared_ptr<FileLoader> make_stored_files(std::shared_ptr<ServerStore> store, Result<FileOwner> owner,
                                              std::optional<std::uint64_t> quota_bytes,
                                              std::vector<std::shared_ptr<FileLoader>> below);

}  // namespace vorex
