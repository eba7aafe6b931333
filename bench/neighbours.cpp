// How long all others wait beside a player whose program or client does something costly. Each neighbour of the table
// below gets a server of its own, with the game of bench/neighbours in each of its languages.
//
//   bench-neighbours [LANGUAGE | NEIGHBOUR]...    basic, python, javascript, luau; all of both, unless some are named
//
// It tells the host's longest round of `DELAY 16`, the longest that a quiet player has waited for an answer of the host
// or of their own program, the slowest newcomer's join, until their program has said so, and how many counts of
// `HOST.hits = HOST.hits + 1` were lost in handlers that overlap. All times are milliseconds.
#include <poll.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <random>
#include <set>

#include "bench/players.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexgfx-protocol/signals.h"
#include "vorexrecord/binary.h"

using namespace vorex;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// ---- The neighbours ----

template <class Empty>
SignalValueProto many() {
    return {SignalArrayProto{std::vector<SignalValueProto>(250'000, {Empty{}})}};
}

SignalValueProto long_text() {
    std::string text(100'000, ' ');
    for (std::minstd_rand random; char& letter : text) letter = char('a' + random() % 26);
    return {std::move(text)};
}

enum Target { own_program = 0, host_program = 1 };

struct Neighbour {
    std::string_view name;  // of the event that their client fires, and of what the game does then
    int players = 1;        // who do that
    int others = 0;         // who do nothing
    SignalValueProto (*argument)() = nullptr;
    std::chrono::milliseconds again{};  // the client fires the event so often; 0: once
    Target target = own_program;
    bool answers = false;     // with a number, when the program has done it
    std::string_view beside;  // what as many others do, whose answers are compared
    std::string_view languages = "basic python javascript";
};

const Neighbour neighbours[] = {
    {"nothing"},
    // a field of theirs holds 250,000 empty records, and then they leave
    {.name = "keep", .others = 40, .argument = many<SignalObjectProto>, .answers = true},
    {.name = "keep", .players = 5, .argument = many<SignalObjectProto>, .answers = true},
    // 2 MB a second come back to each client
    {.name = "note", .players = 10, .argument = long_text, .again = 50ms},
    // the host ends scenes, after which everybody gets a map of a million cells again
    {.name = "scene", .others = 20, .target = host_program},
    // for a second in a statement that reads a shared field, and in one that writes it, too
    {"compute"},
    {"search"},
    // `if (me.hp <= 0) me.hp = 100` in each round
    {.name = "heal", .players = 30, .answers = true, .beside = "idle"},
    // sprites with ONCOLLISION: 400 that follow one, and 1,000 on one spot
    {"hunt"},
    {"meet"},
    // FOR COLLISIONS over 5,000 sprites; 1,000 SOLID ones that are put on one spot again and again
    {"heap"},
    {"press"},
    // 5,000 sprites that hang on each other, whose first one moves
    {"hang"},
    // BOUNDARY ADD FROM LAYER of a million chequered cells
    {"trace"},
    // texts of 17 MB; a database of 300 MB, which is saved when they have left
    {"save"},
    {.name = "store", .answers = true},
    // the host's handlers wait for 100 ms with 250,000 shapes each
    {.name = "linger",
     .players = 6,
     .argument = many<SignalCoordsProto>,
     .again = 50ms,
     .target = host_program,
     .languages = "javascript luau"},
    // three workers of the host compute for 50 ms again and again, or for 300
    {.name = "think", .target = host_program, .languages = "javascript luau"},
    {.name = "ponder", .target = host_program, .languages = "javascript luau"},
};

// ---- The players ----

/// Reads all that they are sent, on a thread of its own, and leaves at its end.
class Player {
public:
    /// Returns once their program has said that it runs.
    Player(const sockaddr_in& server, const std::string& name)
        : connection(open_websocket(server, name, "Sec-WebSocket-Extensions: permessage-deflate\r\n")),
          reader([this](const std::stop_token& stop) { read(stop); }),
          own_slot(answer()) {}
    ~Player() {
        reader.request_stop();
        reader.join();
        send_frame(0x88, "");
        close(connection.socket);
    }

    void fire(Target target, std::string_view event, std::vector<SignalValueProto> arguments) {
        const PlayerSignalProto signal{std::string(event), target, std::move(arguments)};
        send_frame(0x82, encode_token_frame({.payload = record::to_binary(signal), .channel = Channel::signal}));
    }
    /// The number that comes with the next event from a program.
    std::int64_t answer() {
        std::unique_lock hold(lock);
        if (!heard.wait_for(hold, 60s, [&] { return !answers.empty(); })) _exit(1);
        const auto first = answers.front();
        answers.pop_front();
        return first;
    }
    std::int64_t ask(Target target, std::string_view event) {
        fire(target, event, {{own_slot}});
        return answer();
    }

    std::int64_t slot() const { return own_slot; }

private:
    void read(const std::stop_token& stop) {
        pollfd readable{.fd = connection.socket, .events = POLLIN};
        while (!stop.stop_requested()) {
            if (poll(&readable, 1, 10) <= 0) continue;
            const bool is_open = connection.read([&](std::uint8_t, std::string_view message) {
                constexpr std::string_view value = R"("v":)";
                if (!message.starts_with(R"({"type":"client_signal","name":"answer")")) return;
                const std::lock_guard hold(lock);
                answers.push_back(std::atoll(message.data() + message.find(value) + value.size()));
                heard.notify_one();
            });
            if (!is_open) return fmt::print(stderr, "a player was sent away\n");
        }
    }

    void send_frame(unsigned char kind, std::string_view payload) {
        const std::size_t size = payload.size();
        const int digits = size < 126 ? 0 : size < 65536 ? 2 : 8;
        std::string frame{char(kind), char(0x80 | (digits == 0 ? size : digits == 2 ? 126 : 127))};
        for (int i = digits - 1; i >= 0; --i) frame += char(size >> 8 * i);
        frame.append(4, '\0').append(payload);
        for (std::string_view rest = frame; !rest.empty();) {
            const auto sent = send(connection.socket, rest.data(), rest.size(), MSG_NOSIGNAL);
            if (sent <= 0) return;
            rest.remove_prefix(std::size_t(sent));
        }
    }

    Connection connection;
    std::mutex lock;
    std::condition_variable heard;
    std::list<std::int64_t> answers;
    std::jthread reader;
    const std::int64_t own_slot;
};

// ---- The measurement ----

constexpr std::chrono::milliseconds busy = 3s;
constexpr std::chrono::milliseconds afterwards = 1500ms;  // what neighbours leave behind may hold others up, too

double milliseconds_of(const std::function<void()>& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

struct Figures {
    double wait = 0, join = 0;
    std::atomic<std::int64_t> hits = 0;
};

/// Those whose waits are measured, until they are stopped.
std::vector<std::jthread> start_others(const sockaddr_in& server, Figures& figures) {
    std::vector<std::jthread> others;
    others.emplace_back([&](const std::stop_token& stop) {
        for (Player quiet(server, "quiet"); !stop.stop_requested(); std::this_thread::sleep_for(10ms)) {
            const double own = milliseconds_of([&] { quiet.ask(own_program, "ask"); });
            const double host = milliseconds_of([&] { quiet.ask(host_program, "ask"); });
            figures.wait = std::max({figures.wait, own, host});
        }
    });
    others.emplace_back([&](const std::stop_token& stop) {
        for (int i = 0; !stop.stop_requested(); std::this_thread::sleep_for(200ms)) {
            std::optional<Player> newcomer;
            const auto name = "newcomer" + std::to_string(++i);
            figures.join = std::max(figures.join, milliseconds_of([&] { newcomer.emplace(server, name); }));
        }
    });
    for (const std::string name : {"ann", "bob"})
        others.emplace_back([&, name](const std::stop_token& stop) {
            constexpr int at_once = 5;
            for (Player player(server, name); !stop.stop_requested(); std::this_thread::sleep_for(20ms)) {
                for (int i = 0; i < at_once; ++i) player.fire(host_program, "hit", {{player.slot()}});
                for (int i = 0; i < at_once; ++i) player.answer();
                figures.hits += at_once;
            }
        });
    return others;
}

/// They join, are busy for a while and leave. Gives the rounds that they did for each of those beside them, if any are.
std::optional<double> disturb(const sockaddr_in& server, const Neighbour& neighbour) {
    const std::string name(neighbour.name);
    std::list<Player> players, beside;
    for (int i = 1; i <= neighbour.players; ++i) {
        players.emplace_back(server, name + std::to_string(i));
        if (!neighbour.beside.empty()) beside.emplace_back(server, neighbour.beside.data() + std::to_string(i));
    }
    std::vector<SignalValueProto> arguments;
    if (neighbour.argument) arguments.push_back(neighbour.argument());
    for (Player& player : beside) player.fire(own_program, neighbour.beside, {});
    const auto end = Clock::now() + busy;
    do {
        for (Player& player : players) player.fire(neighbour.target, name, arguments);
        std::this_thread::sleep_for(neighbour.again > 0ms ? neighbour.again : busy);
    } while (Clock::now() < end);
    const auto sum_of_answers = [](std::list<Player>& all) {
        double sum = 0;
        for (Player& player : all) sum += double(player.answer());
        return sum;
    };
    const double own = neighbour.answers ? sum_of_answers(players) : 0;
    return beside.empty() ? std::nullopt : std::optional(own / sum_of_answers(beside));
}

struct Language {
    std::string name, main_file;
};

void copy_game(const Language& language, const std::filesystem::path& folder) {
    const std::filesystem::path source = source_folder();
    std::filesystem::create_directory(folder);
    copy(source / "bench/neighbours" / language.main_file, folder);
    copy(source / "bench/neighbours/vorexnet.json", folder);
    copy(source / "examples/platformer/blob.png", folder / "box.png");
}

void play(const Language& language, const Neighbour& neighbour, const std::filesystem::path& data) {
    copy_game(language, data / "game");
    const auto [address, pid] = start_server(data / "game", {"--db-path", data / "server.db"});
    const sockaddr_in server = resolve(address);
    Figures figures;
    std::int64_t round = 0, hits = 0;
    std::optional<double> share;
    {
        Player watch(server, "watch");
        std::list<Player> crowd;
        for (int i = 1; i <= neighbour.others; ++i) crowd.emplace_back(server, "other" + std::to_string(i));
        auto others = start_others(server, figures);
        std::this_thread::sleep_for(200ms);
        watch.ask(host_program, "begin");
        share = disturb(server, neighbour);
        std::this_thread::sleep_for(afterwards);
        (void)Player(server, std::string(neighbour.name) + "1");  // who is back at once waits until all has been saved
        for (auto& other : others) other.request_stop();
        others.clear();
        round = watch.ask(host_program, "longest");
        hits = watch.ask(host_program, "hits");
    }
    fmt::print("{:8}{:3} {:12}{:6}{:8.0f}{:8.0f}{:6}{}\n", neighbour.name, neighbour.players, language.name, round,
               figures.wait, figures.join, figures.hits - hits,
               share ? fmt::format("   {:.0f} % of the rounds of {}", *share * 100, neighbour.beside) : "");
    std::fflush(stdout);
    if (kill(pid, SIGTERM) == 0) waitpid(pid, nullptr, 0);
}

/// In a process of its own, which ends when somebody waits in vain.
void play_apart(const Language& language, const Neighbour& neighbour) {
    const ScratchFolder data;
    const pid_t process = fork();
    if (!process) {
        play(language, neighbour, data);
        std::exit(0);
    }
    int status = 0;
    waitpid(process, &status, 0);
    if (status) fmt::print("{:8}{:3} {:12}no answer for a minute\n", neighbour.name, neighbour.players, language.name);
    std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
    const std::set<std::string_view> wanted(arguments + 1, arguments + count);
    const Language languages[] = {
        {"basic", "main.bas"}, {"python", "main.py"}, {"javascript", "main.js"}, {"luau", "main.luau"}};
    const auto is_wanted = [&](std::string_view one, const auto& all, auto name) {
        const auto is_named = [&](const auto& other) { return wanted.contains(std::invoke(name, other)); };
        return wanted.contains(one) || std::ranges::none_of(all, is_named);
    };
    allow_many_sockets();
    fmt::print("neighbours            round    wait    join  lost\n");
    std::fflush(stdout);
    for (const Neighbour& neighbour : neighbours)
        for (const Language& language : languages)
            if (neighbour.languages.find(language.name) != std::string_view::npos &&
                is_wanted(neighbour.name, neighbours, &Neighbour::name) &&
                is_wanted(language.name, languages, &Language::name))
                play_apart(language, neighbour);
}
