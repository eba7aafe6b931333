// Players over loopback: how soon and how completely they hear of 100 sprites that move 30 times a second, and what
// that costs the server.
//
//   bench-load [options]                  starts the vorexnet-server beside it, with the game in bench/load
//   bench-load [options] HOST:PORT [PID]  against one that runs that game already; PID for its costs
//   bench-load [options] stand-in         the network alone, with a stand-in for the game
//
// Options: --players 200  --seconds 10  --stalled 0 (players who never read)  --idle 0 (silent connections besides:
// they have asked for a page and may stay half a minute; for the stand-in, which has no limit of slots, they are
// WebSockets)  --sign-ins 0 (so many always wait for their hash, and newcomers join meanwhile; not for the stand-in).
#include <algorithm>
#include <map>

#include "bench/players.h"
#include "tests/support/folders.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"
#include "vorexrecord/binary.h"

using namespace vorex;
using namespace std::chrono_literals;

namespace {

constexpr double minute = 60'000;  // milliseconds, which a float holds to a 256th

constexpr int sprites = 100, rate = 30;  // as in the game

std::map<std::string, int> options{
    {"--players", 200}, {"--seconds", 10}, {"--stalled", 0}, {"--idle", 0}, {"--sign-ins", 0}};

/// Milliseconds of the current minute: those since midnight, modulo a minute, wherever on earth.
double clock_of_minute() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return double(now.tv_sec % 60) * 1e3 + double(now.tv_nsec) / 1e6;
}

// The stand-in game

struct StandIn : PlayerGate {
    struct Player : JoinedPlayer {
        std::uint8_t slot() const override { return 0; }
        void received(InboundMessage) override {}
        void received(SignalHead, std::string_view) override {}
        void left() override {}
    };

    std::shared_ptr<JoinedPlayer> admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) override {
        outbox->release();
        std::lock_guard lock(mutex);
        if (player.name != "idle") players.push_back(std::move(outbox));
        return std::make_shared<Player>();
    }

    void move_sprites() {
        auto next = std::chrono::steady_clock::now();
        for (int step = 1;; ++step) {
            for (int i = 0; i < sprites; ++i) {
                const auto now = float(clock_of_minute());
                const GfxCommand command{GfxCommand::MoveSprite{std::uint32_t(i), float(step), now}};
                const auto move = encode_graphics_frame(command);
                std::lock_guard lock(mutex);
                for (const auto& player : players) player->put_or_warn(move);
            }
            next += std::chrono::microseconds(1'000'000 / rate);
            std::this_thread::sleep_until(next);
        }
    }

    std::mutex mutex;
    std::vector<std::shared_ptr<Outbox>> players;
};

/// Serves in a process of its own, so that its costs can be told apart.
std::pair<std::string, pid_t> start_stand_in() {
    int ends[2];
    if (pipe(ends)) std::exit(1);
    const pid_t pid = fork();
    std::uint16_t port = 0;
    if (pid) {
        if (read(ends[0], &port, sizeof port) != sizeof port) std::exit(1);
        return {"127.0.0.1:" + std::to_string(port), pid};
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (!freopen("/dev/null", "w", stdout)) std::exit(1);
    ServerState state;
    const auto gate = std::make_shared<StandIn>();
    state.jwt.set(std::make_shared<JwtSettings>("", "", "", true));
    state.net_manager.set(gate);
    const Router router(state, server_routes());
    const auto listener = Listener::open(router, "127.0.0.1:0");
    if (!listener) std::exit(1);
    port = (*listener)->port();
    if (write(ends[1], &port, sizeof port) != sizeof port) std::exit(1);
    gate->move_sprites();
    std::exit(0);
}

// The players

struct Figures {
    std::uint64_t updates = 0, disorder = 0, lost = 0;
    std::array<std::uint64_t, 100'000> delays{};  // by hundredths of a millisecond

    void add(const Figures& other) {
        updates += other.updates;
        disorder += other.disorder;
        lost += other.lost;
        for (std::size_t i = 0; i < delays.size(); ++i) delays[i] += other.delays[i];
    }

    double delay_at(double share) const {
        auto left = std::min(std::uint64_t(double(updates) * share), updates - 1);
        std::size_t i = 0;
        while (i + 1 < delays.size() && delays[i] <= left) left -= delays[i++];
        return double(i) / 100;
    }
};

/// Strangers who guess passwords as fast as they are answered, for as long as the threads are kept.
std::vector<std::jthread> start_sign_ins(const sockaddr_in& server, int count) {
    constexpr std::string_view json = "Content-Type: application/json\r\n";
    if (count > 0) close(ask(server, "/api/settings/local-auth", json, "200", R"({"enabled":true})"));
    std::vector<std::jthread> strangers;
    for (int i = 0; i < count; ++i)
        strangers.emplace_back([&server, json](const std::stop_token& stop) {
            while (!stop.stop_requested()) close(ask(server, "/api/user-login", json, "401", R"({"username":"ann"})"));
        });
    return strangers;
}

/// A newcomer every 200 ms; tells how long they waited for their first message.
void time_joins(const std::stop_token& stop, const sockaddr_in& server) {
    std::vector<double> times;
    do {
        const auto start = std::chrono::steady_clock::now();
        const int socket = open_websocket(server, "newcomer" + std::to_string(times.size()));
        char first;
        recv(socket, &first, 1, 0);
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        const std::string_view good_bye("\x88\x80mask");
        send(socket, good_bye.data(), good_bye.size(), MSG_NOSIGNAL);
        std::this_thread::sleep_for(200ms);
        close(socket);
    } while (!stop.stop_requested());
    std::ranges::sort(times);
    fmt::print("{} joins: {:.1f} ms usually, at most {:.1f} ms\n", times.size(), times[times.size() / 2], times.back());
}

class Player {
public:
    Player(const sockaddr_in& server, const std::string& name) : connection(open_websocket(server, name)) {}

    /// Takes in what has come. False once the server has closed.
    bool read(Figures& figures) {
        return connection.read([&, now = clock_of_minute()](std::uint8_t kind, std::string_view payload) {
            // Only moves are of interest, and decoding every command would take longer than sending it.
            constexpr std::string_view move_sprite = "\xEA\x01";
            const auto frame = kind == 0x82 ? decode_token_frame(payload) : std::nullopt;
            GfxCommand::MoveSprite move;
            if (frame && frame->channel == Channel::graphics && frame->payload.starts_with(move_sprite) &&
                record::read_binary(frame->payload.substr(3), move) == record::Payload::good)
                note(move, now, figures);
        });
    }

    Connection connection;

private:
    void note(const GfxCommand::MoveSprite& move, double now, Figures& figures) {
        const int step = int(move.x);
        if (steps.size() <= move.id) steps.resize(move.id + 1);
        int& last = steps[move.id];
        if (last && step <= last) ++figures.disorder;
        if (last && step > last + 1) figures.lost += std::uint64_t(step - last - 1);
        last = step;
        const double delay = now - double(move.y);
        ++figures.updates;
        ++figures.delays[std::min(std::size_t(std::max(delay < -minute / 2 ? delay + minute : delay, 0.0) * 100),
                                  figures.delays.size() - 1)];
    }

    std::vector<int> steps;  // by sprite
};

}  // namespace

int main(int count, char** arguments) {
    auto [address, pid] = server_of(read_arguments({arguments, arguments + count}, options));
    allow_many_sockets();
    const bool stand_in = address == "stand-in";
    const bool is_ours = stand_in || address.empty();
    if (is_ours) std::tie(address, pid) = stand_in ? start_stand_in() : start_server(source_folder() + "/bench/load");
    const sockaddr_in server = resolve(address);

    // Silent connections stay open until this program ends.
    if (const int idle = options["--idle"]) {
        const Costs before = costs_of(pid);
        for (int i = 0; i < idle; ++i) stand_in ? open_websocket(server, "idle") : ask(server, "/health", "", "200");
        const Costs connected = costs_of(pid);
        std::this_thread::sleep_for(3s);
        const Costs later = costs_of(pid);
        fmt::print("{} idle connections: {:.1f} kB each; with them the server takes {:.1f} % of a core\n", idle,
                   double(later.kB - before.kB) / idle, (later.cpu - connected.cpu) / 3 * 100);
    }
    for (int i = 0; i < options["--stalled"]; ++i) open_websocket(server, "stalled" + std::to_string(i));

    std::vector<Group<Player, Figures>> groups(4);
    const int players = options["--players"], seconds = options["--seconds"];
    for (int i = 0; i < players; ++i)
        groups[std::size_t(i) % groups.size()].add(std::make_unique<Player>(server, "player" + std::to_string(i)));
    auto strangers = start_sign_ins(server, options["--sign-ins"]);
    play(std::span(groups), 2s);
    for (auto& group : groups) group.figures = {};

    const Costs start = costs_of(pid);
    if (!strangers.empty()) strangers.emplace_back(time_joins, server);
    play(std::span(groups), std::chrono::seconds(seconds));
    const Costs end = costs_of(pid);
    for (auto& stranger : strangers) stranger.request_stop();
    strangers.clear();
    const auto figures = std::make_unique<Figures>();
    for (const auto& group : groups) figures->add(group.figures);

    fmt::print("{} players: {} updates a second each, {} out of order, {} lost\n", players,
               figures->updates / std::uint64_t(players * seconds), figures->disorder, figures->lost);
    fmt::print("delay: {:.2f} ms usually, 99 % below {:.2f} ms, 99.9 % below {:.2f} ms, at most {:.2f} ms\n",
               figures->delay_at(0.5), figures->delay_at(0.99), figures->delay_at(0.999), figures->delay_at(1));
    if (pid) fmt::print("server: {:.1f} % of a core, {} MB\n", (end.cpu - start.cpu) / seconds * 100, end.kB / 1024);
    // Before the players go, or it would say of each that the connection broke.
    if (is_ours && kill(pid, SIGTERM) == 0) waitpid(pid, nullptr, 0);
}
