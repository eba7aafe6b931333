/*
 * Ties the fields of the two manifest records to their names in JSON, with options on how each is
 * read and written. Both the packing and the opening of an archive go through these tables.
 * `compression` is hooked into the table of a file's entry and takes the kind as text or as a
 * number.
 */
#include "vorexcart/manifest.h"

#include "vorexerror/ascii.h"
#include "vorexrecord/json_reader.h"

namespace vorex {

using namespace record;

/// The kind of compression is written as its number and also read by its name.
static bool compression(JsonReader& in, void* to) {
    static constexpr auto names = values("none", "zstd", "0", "1");
    JsonReader::Token found;
    std::size_t place = 0;
    if (!in.token(found)) return false;
    if (found.kind == Kind::text) {
        const std::string lower = small_letters(found.text);
        const bool known = std::any_of(names.begin(), names.end(), [&](auto& one) { return one.name == lower; });
        // A known name goes in as small letters, so `ZSTD` passes; an unknown one keeps its own
        // spelling.
        if (!in.named(known ? lower : found.text, names, place)) return false;
    } else if (found.kind == Kind::integer) {
        if (found.text != "0" && found.text != "1")
            return in.fail("invalid value: integer `" + found.text + "`, expected 0 or 1");
        place = found.text == "1";
    } else {
        return in.mismatch(found, "a string or integer representing compression type");
    }
    // The four names are two pairs in the same order, so the remainder by 2 is the kind: `zstd` at
    // place 1 and `1` at place 3 both give 1.
    return *static_cast<uint8_t*>(to) = place % 2, true;
}

TABLE(FileEntry, FIELD(virtualPath), FIELD(originalSize), FIELD(compressedSize), FIELD(dataOffset),
      FIELD(compressionType, defaulted, compression), FIELD(chunkSize, defaulted), FIELD(chunkCount), FIELD(nonce),
      FIELD(checksum))
    .as(Form::only_object);
TABLE(VorexCartManifest, FIELD(gameId), FIELD(files),  // the old spelling, under which refusals name it
      FIELD_AS("gameName", name, defaulted | read_only), FIELD(name, omit | defaulted), FIELD(author, omit | defaulted),
      FIELD(authorEmail, omit | write_only), FIELD(authorUrl, omit | write_only), FIELD(description, omit | defaulted),
      FIELD(version, omit | defaulted), FIELD(orientation, omit | defaulted), FIELD(engineVersion, omit | defaulted),
      FIELD(created, write_only), FIELD(manifestVersion, defaulted | read_only))
    .as(Form::only_object);

}  // namespace vorex
