// What a game archive says of itself and of each file in it.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

struct FileEntry {
    RECORD(FileEntry)
    std::string virtualPath;
    uint64_t originalSize = 0, compressedSize = 0, dataOffset = 0;
    uint8_t compressionType = 0;  // 1: Zstandard
    uint64_t chunkSize = 1048576;
    uint32_t chunkCount = 0;
    std::string nonce, checksum;  // Base64 of 12 bytes, and of the SHA-256 of the file
};

struct VorexCartManifest {
    RECORD(VorexCartManifest)
    std::string gameId;
    std::vector<FileEntry> files;
    std::optional<std::string> name, author, authorEmail, authorUrl, description, version;
    std::optional<std::string> orientation, engineVersion;
    std::string created;  // UTC, as in 2026-01-31T08:05:09.007Z
    uint32_t manifestVersion = 0;
};

}  // namespace vorex
