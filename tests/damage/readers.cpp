/*
 * Lists the readers of foreign input in one table, each with good samples, the kind of damage that
 * suits them and a function that reads one input. The samples are the seeds: they get damaged and
 * handed to the function, which says true when the input was read and false when it was refused.
 * The first sample of a row has to be read as it is. The functions take their input by value, and
 * those that need files write them to the folder they are given, which is shared by all inputs of
 * a run. The HTTP rows share a server that stays up between inputs.
 */
#include "tests/damage/readers.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "tests/media/font.h"
#include "tests/media/pictures.h"
#include "tests/support/damage.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexcart/reader.h"
#include "vorexcore/debug/inputs.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/jmespath/jmespath.h"
#include "vorexcore/lua/luau/translate.h"
#include "vorexcore/media/aseprite_sheet.h"
#include "vorexcore/media/fonts.h"
#include "vorexcore/media/map_file.h"
#include "vorexcore/media/sound/lipsync.h"
#include "vorexcore/net/wire/deflate.h"
#include "vorexcore/net/wire/websocket.h"
#include "vorexcore/purchases/stripe_events.h"
#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

std::string project_file(const std::string& path) { return file_content(source_folder() + "/" + path); }

Inputs frames() {
    return {*from_hex("818512f4007b5a916c177d"                     // a text
                      "018200000000c3a9"                           // one in fragments,
                      "898100000000ff"                             // with a ping between them
                      "80810000000021"),                           //
            *from_hex("82fe007e00000000") + std::string(126, 'x')  // a long size
                + *from_hex("888400000000"
                            "03e86f6b"),               // a close with its reason
            *from_hex("c18700000000f248cdc9c90700")};  // a compressed text
}
bool read_frames(std::string input, const fs::path&) {
    // The limit of 1000 lies between the two compressed samples: the 60 lines of words unpack to
    // less than 500 bytes, the other one to 60'000.
    websocket::Reader reader(1000, true);
    bool heard = false;
    const auto receive = [&](websocket::Opcode, std::string_view) { heard = true; };
    // The span is over bytes that may be changed, which is fine as the input is a copy.
    const std::span<char> all(input);
    // Fed in two parts, so that a frame is often cut between them and the reader has to keep its
    // place. The second part follows only if the first was accepted. One message heard counts as
    // read, even if the rest is then refused.
    if (reader.feed(all.first(all.size() / 3), receive)) reader.feed(all.subspan(all.size() / 3), receive);
    return heard;
}

Inputs compressed_messages() {
    // Builds one frame of a client. The size shares its byte with the mask bit, so the payload
    // must stay below 126 bytes; larger sizes are written differently. The mask is four zeros,
    // which leaves the payload as it is.
    const auto frame = [](int first_byte, std::string_view payload) {
        return std::string{char(first_byte), char(0x80 | payload.size()), 0, 0, 0, 0}.append(payload);
    };
    std::string words, much;
    for (int i = 0; i < 60; ++i) words += "word " + std::to_string(i * i % 17) + '\n';
    websocket::deflate_into(much, std::string(60'000, 'x'), 126);  // more than the reader takes
    std::string packed;
    websocket::deflate_into(packed, words, 126);
    const std::string_view all = packed;
    // The second sample cuts the same packed bytes after the ninth and puts an empty ping between
    // the halves, so unpacking has to carry on across frames.
    return {frame(0xc1, all), frame(0x42, all.substr(0, 9)) + frame(0x89, "") + frame(0x80, all.substr(9)),
            frame(0xc2, much)};
}

/// A server that answers everybody, and what it says to a client who sends that and nothing more.
std::string said_to(std::string_view input) {
    static constexpr Route routes[] = {
        {"GET", "/", Access::none, [](auto&, auto&) { return text_response(200, "hello"); }},
        {"POST", "/", Access::none, [](auto&, auto& request) { return text_response(200, request.body); }},
    };
    // Made at the first call and kept for all later ones. Each of the three is built from the one
    // before it, and as statics they are destroyed in reverse, the listener first.
    static ServerState state;
    static const Router router(state, routes);
    // Port 0 lets the system choose a free one, which port() tells to the client below.
    static const auto listener = *Listener::open(router, "127.0.0.1:0");

    const int client = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in server{
        .sin_family = AF_INET, .sin_port = htons(listener->port()), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    std::string said;
    // Without a connection the answer stays empty, which counts as refused. MSG_NOSIGNAL keeps a
    // server that has already hung up from ending the process with a signal, and the shutdown
    // tells the server that no more will come, so it needn't wait for the rest of a cut request.
    if (!::connect(client, reinterpret_cast<const sockaddr*>(&server), sizeof server)) {
        ::send(client, input.data(), input.size(), MSG_NOSIGNAL);
        ::shutdown(client, SHUT_WR);
        char piece[4096];
        // Ends when the server closes or the connection breaks. What came until then is kept.
        for (long size; (size = ::recv(client, piece, sizeof piece, 0)) > 0;) said.append(piece, std::size_t(size));
    }
    ::close(client);
    return said;
}

// The second sample is two requests on one connection, the first with its body in chunks, so the
// server must find where that body ends to read the next.
Inputs http1_requests() {
    return {"GET /?a=%20 HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n",
            "POST / HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n"
            "GET / HTTP/1.1\r\nHost: a\r\nCookie: a=1; b=2\r\nRange: bytes=1-2\r\n\r\n"};
}
// Judges the first answer alone: a later request on the same connection may fail and the input
// still counts as read.
bool read_http1(std::string input, const fs::path&) { return said_to(input).starts_with("HTTP/1.1 200"); }

/// What follows the preface: without that it would be HTTP/1.1.
Inputs http2_requests() {
    return {
        *from_hex("000000040000000000"                      // settings
                  "00000a0105000000018286844101610f110162"  // GET /, with a host and a cookie
                  "0000080600000000000102030405060708"      // a ping
                  "000006010400000003838684410161"          // POST /,
                  "00000500010000000368656c6c6f"            // and its body
                  "00000408000000000000001000")};           // more room for answers
}
/// False when the server ended the connection or a request because of it.
bool read_http2(std::string input, const fs::path&) {
    // The preface is added after the damage was done, so it is whole every time and the server
    // does speak HTTP/2.
    const std::string said = said_to("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + input);
    constexpr std::size_t head = 9;
    constexpr char rst_stream = 3, goaway = 7;
    // Walks over the frames of the answer. Each has a head of nine bytes, with the size of its
    // payload in the first three and its type in the fourth: a size of 8 puts the next frame 17
    // bytes further on.
    for (std::size_t at = 0, size = 0; at + head <= said.size(); at += head + size) {
        if (said[at + 3] == rst_stream || said[at + 3] == goaway) return false;
        size = 0;
        // The bytes are made unsigned first, or one from 0x80 on could be extended with ones and
        // spoil the size.
        for (std::size_t i = 0; i < 3; ++i) size = size << 8 | std::uint8_t(said[at + i]);
    }
    // A server that said nothing at all has refused too.
    return !said.empty();
}

Inputs archives() { return {project_file("tests/vorexcart/sample.vorexcart")}; }
bool read_archive(std::string input, const fs::path& folder) {
    CartKeys keys;
    // The sample opens with this key, the bytes 0 to 31.
    for (int i = 0; i < 32; ++i) keys.game_secret[i] = char(i);
    put_file(folder / "archive", input);
    const auto cart = open_cart_file(folder / "archive", keys);
    // Opening isn't enough: the files are unpacked as well, so damage that shows up only there is
    // met too.
    return cart && extract_cart_files(*cart, folder / "unpacked");
}

Inputs maps() {
    // Irregular on purpose and still to be read: 3 by 2 tiles make six entries, but the metadata
    // has three and the rows of the last layer have one and four. One animation lacks its base
    // tile and has no frames.
    return {R"({"mapWidth": 3, "mapHeight": 2, "tileWidth": 16, "tileHeight": 16, "tileset": "tiles/set.png",
        "tilesetAnimations": [{"baseTile": 1, "frames": [1, 2.5, 2]}, {"frames": []}],
        "layers": [{"data": [0, 2, 0, 1, 1, 1]}, {"type": "metadata", "data": ["", "", "door"]},
                   {"tiles": [[5], [6, 7, 8, 9]]}]})"};
}
bool read_map(std::string input, const fs::path& folder) {
    put_file(folder / "map", input);
    return bool(read_map_file(*make_folder_loader(folder), "map"));
}

Inputs pictures() {
    using namespace ase;
    return {png_file(9, 5), file(2, 1,
                                 {{layer("a"), tag("walk", 0, 1), cel(0, 0, 2, zeros(8))},
                                  {cel(0, 1, 1, zeros(4)), slice("hit", {{0, 0, 0, 1, 1}})}})};
}
// What can't be decoded as an image is then tried as an Aseprite file, so a damaged picture of
// either kind may meet both readers.
bool read_picture(std::string input, const fs::path&) { return decode_image(input) || aseprite_sheet(input, {}); }

Inputs fonts() { return {small_font()}; }
bool read_letters(std::string input, const fs::path&) {
    const auto font = read_font(input);
    // Asks for the width of a letter as well, so a font that opens but has no width for it counts
    // as refused.
    return font && font->advance('0', 16) > 0;
}

/// Two channels of 16 bits. It is so short that the damage often meets its header.
Inputs recordings() {
    std::string samples;
    // The squares wrap at 256, so 16 gives 0 again. 128 bytes are 32 moments of two channels with
    // two bytes each.
    for (int i = 0; i < 128; ++i) samples += char(i * i);
    return {*from_hex("52494646a400000057415645"                          // RIFF, WAVE
                      "666d7420100000000100020044ac000010b1020004001000"  // its format
                      "6461746180000000") +                               // its data
            samples};
}
bool read_recording(std::string input, const fs::path&) { return bool(analyse_lipsync(input, 0.5)); }

Inputs queries() {
    return {"units[?hp > `1` && !dead].{n: name, at: pos[::-1]} | [0]", "sort_by(units, &hp)[*].pos[] || 'none'",
            "[length(@), max(units[].hp), join(', ', keys(units[-1]))]", "map(&to_string(@), *[0:2].\"name\")"};
}
bool read_query(std::string input, const fs::path&) {
    record::Json document;
    // The units are unlike: the first has no "dead" and the second no "pos", so queries also meet
    // names that are missing.
    read_json(R"({"units": [{"name": "a", "hp": 2, "pos": [1, 2]}, {"name": "é", "hp": 0.5, "dead": true}]})",
              document);
    const auto query = JmesPath::compile(input);
    // A query that compiles but fails on this document counts as refused.
    return query && query->search(document);
}

Inputs basic_programs() {
    Inputs all;
    // The order of the files is up to the system, so any of the examples may become the first
    // sample and each of them has to load.
    for (const auto& file : fs::recursive_directory_iterator(source_folder() + "/examples"))
        if (file.path().extension() == ".bas") all.push_back(file_content(file));
    record::Json cases;
    read_json(project_file("tests/vorexgrammar/cases.json"), cases);
    // Gives a reference into the JSON it was passed, so cases must outlive what is done with it. A
    // missing key throws.
    const auto member = [](const record::Json& of, const char* key) -> auto& {
        return of.value.get_if<std::map<std::string, record::Json>>()->at(key).value;
    };
    for (const auto& one : *member(cases, "classic").get_if<std::vector<record::Json>>())
        all.push_back(*member(one, "text").get_if<std::string>());
    return all;
}
bool read_basic(std::string input, const fs::path& folder) {
    put_file(folder / "main.bas", input);
    const auto game = load_basic(folder);
    if (!game) return false;
    // Building goes into a fresh program, so nothing is left over from the input before. The
    // program isn't run.
    Program program;
    (*game)->build(program);
    return true;
}

Inputs debugger_lines() {
    // The id in the second line is a nested value and not a plain number.
    return {
        R"({"cmd":"set_breakpoint","file":"a.bas","line":3,"condition":"n = 2","log_message":"{n}","ignore_count":1})",
        R"({"push":"x + 1","id":{"of":[7,null]}})", R"(["inspect","score"])"};
}
bool read_debugger_line(std::string input, const fs::path&) { return bool(debug::read_debug_input(input)); }

Inputs luau_files() {
    Inputs all{project_file("examples/bounce-luau/main.luau")};
    for (const char* name : {"language", "syntax"})
        all.push_back(project_file(std::string("tests/lua/judged/") + name + ".luau"));
    return all;
}
bool read_luau(std::string input, const fs::path&) {
    // A string is the translated source; the other outcome means that it was refused. The
    // translation isn't run.
    return std::holds_alternative<std::string>(lua::translate(input));
}

Inputs stripe_events() {
    // The payment intent is a whole object here and the status is null, so the reader has to cope
    // with more than plain texts.
    return {R"({"id": "evt_1", "type": "charge.refunded", "data": {"object": {"object": "charge", "id": "ch_1",
                "amount": 499, "amount_refunded": 499, "payment_intent": {"id": "pi_1"}, "status": null}}})"};
}
bool read_event(std::string input, const fs::path&) { return bool(read_stripe_event(input)); }

// What is signed is the time, a point and the body. The right v1 comes last, after another scheme,
// a wrong v1 and a space, so the reader has to go on past a signature that doesn't fit.
Inputs stripe_signatures() { return {"t=1000,v0=00,v1=ff, v1=" + to_hex(hmac_sha256("secret", "1000.body"))}; }
bool read_signature(std::string input, const fs::path&) {
    // The body, the secret and the time are those the good header was made for, so a refusal comes
    // from the damaged header alone.
    return bool(verify_stripe_signature(input, "body", "secret", 1000));
}

// The name picks a row for the fuzzer through READER. The number is that of the tries, lower where
// an input costs more: each of the HTTP rows opens a connection for every one. A new row needs
// damage that its function refuses at least once, or the test fails.
const Reader rows[] = {
    {"WebSocketFrames", frames, Damage::any_byte, read_frames, 20'000},
    {"CompressedMessages", compressed_messages, Damage::any_byte, read_frames, 20'000},
    {"Http1", http1_requests, Damage::any_byte, read_http1, 1'000},
    {"Http2", http2_requests, Damage::any_byte, read_http2, 1'000},
    {"Archives", archives, Damage::any_byte, read_archive, 1'500},
    {"Maps", maps, Damage::json, read_map, 3'000},
    {"Pictures", pictures, Damage::any_byte, read_picture, 3'000},
    {"Fonts", fonts, Damage::any_byte, read_letters, 5'000},
    {"Recordings", recordings, Damage::any_byte, read_recording, 3'000},
    {"JmesQueries", queries, Damage::source, read_query, 10'000},
    {"DebuggerLines", debugger_lines, Damage::json, read_debugger_line, 5'000},
    {"Luau", luau_files, Damage::source, read_luau, 500},
    {"StripeEvents", stripe_events, Damage::json, read_event, 3'000},
    {"StripeSignatures", stripe_signatures, Damage::any_byte, read_signature, 3'000},
    {"VorexBasic", basic_programs, Damage::source, read_basic, 3'000},
};

}  // namespace

// The rows are private to this file and seen from outside through this span. Being const, it can
// be linked to from elsewhere just because the header declares it first.
const std::span<const Reader> readers = rows;

}  // namespace vorex
