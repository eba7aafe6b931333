#include "vorexcore/slots/alone.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

#include "vorexaudio-protocol/channel.h"
#include "vorexcore/debug/debugger.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/shared_data.h"
#include "vorexcore/exec/storefront.h"
#include "vorexcore/exec/thread_reserve.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/sound/video_commands.h"
#include "vorexcore/purchases/catalog_file.h"
#include "vorexcore/slots/game.h"
#include "vorexcore/slots/run_program.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/world/step_result.h"
#include "vorexcore/world/ticker.h"
#include "vorexerror/log.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = GfxCommand;

/// Nothing at the end of the input or after a stop. Takes no more than the line: PAUSE reads there, too.
std::optional<std::string> read_line(int from, const std::stop_token& stop) {
    std::string line;
    for (pollfd input{from, POLLIN, 0}; !stop.stop_requested();) {
        if (poll(&input, 1, 50) == 0) continue;
        char byte = 0;
        const bool is_end = read(from, &byte, 1) != 1;
        if (is_end && line.empty()) break;
        if (is_end || byte == '\n') return valid_utf8(line);
        if (byte != '\r') line += byte;
    }
    return {};
}

/// On a terminal a command gets one line, whatever font or image it carries, so that what the game prints can be read.
std::string cut_to_terminal(std::string line) {
    winsize size{};
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0) return line;
    const std::size_t width = size.ws_col ? size.ws_col : 80;
    if (byte_of_character(line, width) < line.size()) line.replace(byte_of_character(line, width - 1), line.npos, "…");
    return line;
}

class Terminal final : public GraphicsBackend, public AudioBackend, public SystemChannel {
public:
    Result<> send(GfxCommand command) override {
        if (const auto* print = command.value.get_if<C::Print>())
            write(print->no_newline ? print->text : print->text + '\n');
        else if (!command.value.get_if<C::EnsureGlyphs>())  // goes ahead of every PRINT
            show(command);
        return {};
    }

    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token& stop) override {
        const auto* input = command.value.get_if<C::StartLineInput>();
        if (!input) {
            GfxEvent answer = default_answer(command);
            TRY(send(std::move(command)));
            return answer;
        }
        write(input->prompt.value_or(""));
        auto line = channel_blocking([&] { return read_line(STDIN_FILENO, stop); });
        // A terminal has shown the line as it was typed.
        write(isatty(STDIN_FILENO) && line ? "" : line.value_or("") + '\n');
        note_line_end();
        return line ? GfxEvent(GfxEvent::LineInputComplete{std::move(*line)})
                    : GfxEvent(GfxEvent::LineInputCancelled{});
    }

    Result<> send(AudioCommand command) override {
        show(command);
        return {};
    }
    Result<AudioEvent> send_blocking(AudioCommand command, const std::stop_token&) override {
        show(command);
        return default_answer(command);
    }

    void show(const auto& command) { write(cut_to_terminal(record::to_json(command)) + '\n', true); }

    void send(const ProgramError& error) override { warn("{}", log_lines(error)); }
    void send_end(std::uint32_t given) override { code = given; }
    Storefront* storefront() override { return shop ? &*shop : nullptr; }

    std::atomic<std::uint32_t> code = 0;
    std::optional<Storefront> shop;

    void write(std::string_view text, bool on_own_line = false) {
        if (text.empty()) return;
        std::lock_guard hold(lock);
        fmt::print("{}{}", on_own_line && in_line ? "\n" : "", text);
        std::fflush(stdout);
        in_line = !text.ends_with('\n');
    }
    void note_line_end() {
        std::lock_guard hold(lock);
        in_line = false;
    }

private:
    std::mutex lock;
    bool in_line = false;
};

/// The debugger's share of the terminal.
class DebuggerTerminal final : public debug::DebugTerminal {
public:
    /// An editor has the input to itself: what the game reads there has ended.
    DebuggerTerminal(std::shared_ptr<Terminal> terminal, bool takes_input)
        : terminal(std::move(terminal)), input(dup(STDIN_FILENO)) {
        if (!takes_input) return;
        const int nothing = open("/dev/null", O_RDONLY);
        dup2(nothing, STDIN_FILENO);
        if (nothing != STDIN_FILENO) close(nothing);
    }
    ~DebuggerTerminal() override { close(input); }

    std::optional<std::string> read_line(const std::stop_token& stop) override {
        auto line = input < 0 ? std::nullopt : vorex::read_line(input, stop);
        if (line && isatty(input)) terminal->note_line_end();
        return line;
    }
    void write(std::string_view text) override { terminal->write(text); }
    void write_line(std::string_view text) override { terminal->write(fmt::format("{}\n", text), true); }

private:
    const std::shared_ptr<Terminal> terminal;
    const int input;
};

Result<> attach_debugger(Program& program, LanguageKind language, DebuggedBy whom, std::shared_ptr<Terminal> terminal) {
    if (whom == DebuggedBy::nobody) return {};
    const bool is_client = whom == DebuggedBy::client;
    if (!is_client && language != LanguageKind::VorexBasic)
        return Failure{fmt::format("Error: The debugger's console can't step through {}. Run it without the debugger.",
                                   display_name(language))};
    auto share = std::make_shared<DebuggerTerminal>(std::move(terminal), is_client);
    debug::ProgramDebugger::attach(program, language,
                                   is_client ? debug::make_debug_client(share) : debug::make_debug_console(share));
    return {};
}

/// Every video loads, and one that doesn't loop is over at once.
class TerminalVideo final : public VideoBackend {
public:
    explicit TerminalVideo(std::shared_ptr<Terminal> terminal) : terminal(std::move(terminal)) {}

    Result<> send(VideoCommand command) override {
        terminal->show(command);
        const auto* play = command.value.get_if<VideoCommand::Play>();
        if (play && !play->loop) events.send(VideoEvent::VideoFinished{play->name});
        return {};
    }
    Result<VideoEvent> send_blocking(VideoCommand command, const std::stop_token&) override {
        terminal->show(command);
        const auto* load = command.value.get_if<VideoCommand::LoadVideo>();
        return VideoEvent::VideoLoaded{load ? load->name : ""};
    }
    Result<std::optional<VideoEvent>> try_recv_event() override { return events.try_receive().message; }

private:
    const std::shared_ptr<Terminal> terminal;
    Queue<VideoEvent> events;
};

/// Beside the server's database. In the game's own folder they would be every new player's first state.
std::filesystem::path folder_of_saves(const std::filesystem::path& game) {
    const auto own = std::filesystem::absolute(default_db_path()).parent_path() / "saves";
    return (own / std::filesystem::canonical(game).relative_path()) += ".saves";
}

}  // namespace

Result<std::uint32_t> play_alone(const std::filesystem::path& folder, DebuggedBy debugged) {
    const MainFile main = find_main_file(folder);
    if (main.found != MainFile::one) return Failure{fmt::format("Error: {}. {}", main.message(), main.hint())};
    const Game game = TRY(load_game_program(folder, main).in("Error loading program: "));

    const auto saves = folder_of_saves(folder);
    warn("What the game saves is kept in {}", saves.string());

    const auto terminal = std::make_shared<Terminal>();
    const auto world = std::make_shared<SpriteWorld>(/*host_has_screen=*/true);
    Program program;
    TRY(attach_debugger(program, main.language, debugged, terminal));
    equip_program(program, {.world = world,
                            .screen = terminal,
                            .system = terminal,
                            .files = make_layered_loader({make_folder_loader(saves), make_folder_loader(folder)}),
                            .speakers = terminal,
                            .video = std::make_shared<TerminalVideo>(terminal)});
    if (game.settings) declare_solo_data(program, *game.settings);
    if (const auto catalog = read_catalog(folder); !catalog)
        warn("[IAP] WARNING: {}. The game runs without purchases.", catalog.error());
    else if (*catalog)
        terminal->shop.emplace(program, (*catalog)->products);

    WorldTicker ticker(*world, [&](const StepResult& step) {
        std::vector<bool> seen;
        for (const Audience& audience : step.audiences) seen.push_back(audience.reaches(program.slot, ""));
        for (GfxCommand& command : step.commands(seen)) {
            // Nothing is late here, so there is nothing to smooth over.
            if (auto* moved = command.value.get_if<C::SpriteStateUpdate>())
                for (auto& update : moved->updates) update.interpolate = false;
            program.graphics->note_shown(command);
            (void)terminal->send(std::move(command));
        }
    });
    // The process's first thread may have too small a stack.
    start_thread([&] { run_program(*game.program, program, ticker); }).join();
    return terminal->code.load();
}

}  // namespace vorex
