// A full game over loopback, whose players press keys as people do and read all that they are sent: what each is sent,
// what that costs the server, how soon a key is seen by others, and whether the programs keep their pace.
//
//   bench-crowd [options]                  a platformer, in bench/crowd
//   bench-crowd --bounce 1 [options]       examples/bounce
//   bench-crowd [options] HOST:PORT [PID]  against a server that runs one of them already; PID for its costs
//
// Options: --players 254  --seconds 10  --camera 0 (1: the platformer's camera follows everybody)  --deflate 0 (1: the
// players offer compression; what is counted is what comes over the wire)  --still 0 (1: only the probes press keys).
#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <random>

#include "bench/players.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexrecord/binary.h"

using namespace vorex;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

std::map<std::string, int> options{{"--players", 254}, {"--seconds", 10}, {"--camera", 0},
                                   {"--deflate", 0},   {"--still", 0},    {"--bounce", 0}};

constexpr unsigned first_avatar = 10;  // in both games: the sprite of slot 0
constexpr int probes = 8;              // of the players, whose keys are timed

/// Where a probe has begun to run, and when it pressed the key. The last player watches all of them.
struct Run {
    std::atomic<unsigned> sprite = 0;
    std::atomic<Clock::time_point> pressed{Clock::time_point()};  // none: it has been seen, or nothing was pressed
};
std::array<Run, probes> runs;

struct Traffic {
    std::uint64_t bytes = 0, messages = 0;
    void operator+=(const Traffic& more) { bytes += more.bytes, messages += more.messages; }
};

struct Figures {
    Traffic traffic;
    std::map<std::string, Traffic> kinds;  // what the watching player is sent of each
    std::uint64_t rounds = 0;
    std::vector<double> delays;  // milliseconds from a key to another player's screen
};

std::string inflated(std::string_view payload) {
    z_stream stream{};
    inflateInit2(&stream, -15);
    const std::string whole = std::string(payload) + std::string("\0\0\xFF\xFF", 4);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(whole.data()));
    stream.avail_in = uInt(whole.size());
    std::string result;
    std::array<char, 1 << 16> part;
    do {
        stream.next_out = reinterpret_cast<Bytef*>(part.data());
        stream.avail_out = uInt(part.size());
        if (inflate(&stream, Z_SYNC_FLUSH) < 0) break;
        result.append(part.data(), part.size() - stream.avail_out);
    } while (stream.avail_out == 0);
    inflateEnd(&stream);
    return result;
}

class Player {
public:
    Player(const sockaddr_in& server, int number, bool watches)
        : connection(open_websocket(server, "player" + std::to_string(number),
                                    options["--deflate"] ? "Sec-WebSocket-Extensions: permessage-deflate\r\n" : "")),
          number(number),
          watches(watches),
          random(unsigned(number)) {
        if (options["--camera"]) press("c", true);
    }

    bool read(Figures& figures) {
        return connection.read([&](std::uint8_t kind, std::string_view payload) {
            const Traffic sent{payload.size() + (payload.size() < 126 ? 2 : payload.size() < 65536 ? 4 : 10), 1};
            figures.traffic += sent;
            // A light client decodes only what is timed. Its own slot and rounds come in small messages.
            const bool is_text = (kind & 15) == 1;
            if (!watches && !(is_text && payload.size() < 400)) return;
            std::string plain;
            if (kind & 0x40) payload = plain = inflated(payload);
            const std::string name = is_text ? hear(payload, figures) : watch(payload, figures);
            if (watches) figures.kinds[name] += sent;
        });
    }

    /// Presses a key or lets it go, and does either twice a second or so.
    void play(Clock::time_point now) {
        if (now < next) return;
        const bool is_probe = number < probes;
        next = now + std::chrono::milliseconds(is_probe ? 400 : 200 + random() % 800);
        if (!is_probe && options["--still"]) return;
        if (!held.empty()) {
            press(held, false);
            return held.clear();
        }
        constexpr std::string_view keys[] = {"ArrowRight", "ArrowLeft", " "};
        held = is_probe ? keys[++presses % 2] : keys[random() % 3];
        if (is_probe) runs[std::size_t(number)].pressed = Clock::now();
        press(held, true);
    }

    Connection connection;

private:
    void press(std::string_view key, bool down) {
        const std::string text =
            fmt::format(R"({{"type":"gfx","event":{{"event":"{}","key":"{}","scancode":0,"modifiers":0}}}})",
                        down ? "KeyDown" : "KeyUp", key);
        const std::string frame = std::string("\x81") + char(0x80 | text.size()) + std::string(4, '\0') + text;
        send(connection.socket, frame.data(), frame.size(), MSG_NOSIGNAL);
    }

    std::string hear(std::string_view text, Figures& figures) {
        const auto number_after = [&](std::string_view name) {
            const auto at = text.find(name);
            return at == text.npos ? 0u : unsigned(std::atoi(text.data() + at + name.size()));
        };
        if (text.starts_with(R"({"type":"net_joined")") && number < probes)
            runs[std::size_t(number)].sprite = first_avatar + number_after(R"("slot":)");
        if (text.find(R"("name":"Rounds")") != text.npos) figures.rounds += number_after(R"("v":)");
        constexpr std::string_view type = R"({"type":")";
        return std::string(text.substr(type.size(), text.find('"', type.size()) - type.size()));
    }

    std::string watch(std::string_view payload, Figures& figures) {
        const auto frame = decode_token_frame(payload);
        GfxCommand command;
        if (!frame || frame->channel != Channel::graphics ||
            record::read_binary(frame->payload, command) != record::Payload::good)
            return "other";
        if (const auto* update = command.value.get_if<GfxCommand::SpriteStateUpdate>())
            for (const auto& one : update->updates) note(one.id, one.x, figures);
        if (const auto* set = command.value.get_if<GfxCommand::SetSprite>()) note(set->id, set->x, figures);
        return std::string(GfxCommand::cases[command.value.index()].name);
    }
    void note(unsigned sprite, float x, Figures& figures) {
        const auto run = std::ranges::find(runs, sprite, [](const Run& one) { return one.sprite.load(); });
        if (run == runs.end()) return;
        float& last = places[std::size_t(run - runs.begin())];
        if (std::exchange(last, x) == x) return;
        const auto pressed = run->pressed.exchange({});
        if (pressed == Clock::time_point()) return;
        figures.delays.push_back(std::chrono::duration<double, std::milli>(Clock::now() - pressed).count());
    }

    const int number;
    const bool watches;
    std::minstd_rand random;
    Clock::time_point next = Clock::now() + 1s;
    std::string held;
    int presses = 0;
    std::array<float, probes> places{};
};

/// The example has room for nine.
void make_bounce(const std::filesystem::path& folder) {
    const std::filesystem::path example = source_folder() + "/examples/bounce";
    std::filesystem::copy(example, folder, std::filesystem::copy_options::recursive);
    std::string program = file_content(example / "main.bas");
    constexpr std::string_view most = "MAX PLAYERS 9";
    put_file(folder / "main.bas", program.replace(program.find(most), most.size(), "MAX PLAYERS 255"));
}

}  // namespace

int main(int count, char** arguments) {
    auto [address, pid] = server_of(read_arguments({arguments, arguments + count}, options));
    allow_many_sockets();
    const ScratchFolder bounce;
    if (options["--bounce"]) make_bounce(bounce);
    const bool is_ours = address.empty();
    if (is_ours)
        std::tie(address, pid) = start_server(options["--bounce"] ? bounce.string() : source_folder() + "/bench/crowd");
    const sockaddr_in server = resolve(address);

    std::vector<Group<Player, Figures>> groups(4);
    const int players = options["--players"], seconds = options["--seconds"];
    for (int i = 0; i < players; ++i)
        groups[std::size_t(i) % groups.size()].add(std::make_unique<Player>(server, i, i == players - 1));
    const std::jthread fingers([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            for (auto& group : groups)
                for (auto& player : group.players) player->play(Clock::now());
            std::this_thread::sleep_for(1ms);
        }
    });
    play(std::span(groups), 4s);
    for (auto& group : groups) group.figures = {};

    const Costs start = costs_of(pid);
    play(std::span(groups), std::chrono::seconds(seconds));
    const Costs end = costs_of(pid);
    Figures all;
    for (const auto& group : groups) {
        all.traffic += group.figures.traffic;
        all.kinds.insert(group.figures.kinds.begin(), group.figures.kinds.end());
        all.rounds += group.figures.rounds;
        all.delays.insert(all.delays.end(), group.figures.delays.begin(), group.figures.delays.end());
    }
    std::ranges::sort(all.delays);

    const double each = 1.0 / players / seconds;
    fmt::print("{} players, each: {:.0f} kB and {:.0f} messages a second\n", players,
               double(all.traffic.bytes) * each / 1000, double(all.traffic.messages) * each);
    for (const auto& [name, sent] : all.kinds)
        fmt::print("  {:20}{:6.1f} kB in {:.1f} messages\n", name, double(sent.bytes) / seconds / 1000,
                   double(sent.messages) / seconds);
    if (all.rounds) fmt::print("each program: {:.1f} rounds a second\n", double(all.rounds) * each);
    if (const auto seen = all.delays.size())
        fmt::print("a key is seen by another after {:.0f} ms usually, 9 in 10 within {:.0f} ms ({} keys)\n",
                   all.delays[seen / 2], all.delays[seen * 9 / 10], seen);
    if (pid) fmt::print("server: {:.0f} % of a core, {} MB\n", (end.cpu - start.cpu) / seconds * 100, end.kB / 1024);
    // Before the players go, or it would say of each that the connection broke.
    if (is_ours && kill(pid, SIGTERM) == 0) waitpid(pid, nullptr, 0);
}
