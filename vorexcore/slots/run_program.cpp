#include "vorexcore/slots/run_program.h"

#include <fmt/format.h>

#include <exception>

#include "vorexcore/eval/load.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/host/turns.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/shader.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/slots/queue_reader.h"
#include "vorexerror/log.h"
#include "vorexerror/text_lines.h"

namespace vorex {

void equip_program(Program& program, Surroundings surroundings) {
    equip_engine(program, std::move(surroundings));
    equip_basic(program);
}

/// What every program finds at its first statement. It runs even if some of it fails.
static void open_media(Program& program) {
    if (const auto window = program.graphics->ensure_window(); !window)
        warn("[VorexCore] Warning: Failed to initialize default screen: {}", window.error());
    if (const auto made = program.graphics->create_shader(passthrough_shader()); !made)
        warn("[VorexCore] Warning: Failed to register builtin passthrough shader: {}", made.error());
    // Most programs on the server never need sound.
    if (!program.audio || program.server_side) return;
    if (const auto started = program.audio->initialise(); !started)
        warn("[VorexCore] Warning: Failed to initialize audio: {}", started.error());
}

void run_program(const LoadedProgram& loaded, Program& program, WorldTicker& ticker) {
    program.language = loaded.language();
    const auto context = ExecContext::make(program, nullptr, "main");
    {
        const ExecContext::Running running(*context);
        try {
            const LoadedProgram::Run run = loaded.build(program);
            context->open_base();
            open_media(program);
            start_turns(*context, ticker);
            if (program.net) program.threads->prepare(program), start_queue_reader(*context);
            if (!context->stopped()) run(*context);
        } catch (const std::exception& fault) { report_exception(*context, fault); }
    }
    program.end();
    if (program.audio) program.audio->stop_all();
}

static std::string place_of(const ProgramError& error) {
    if (error.line == 0) return error.file.value_or("(unknown location)");
    const std::string line =
        error.file ? fmt::format("{}:{}", *error.file, error.line) : fmt::format("line {}", error.line);
    return error.column == 0 ? line : fmt::format("{}{}{}", line, error.file ? ":" : ", col ", error.column);
}

/// Both texts may quote what a player has sent, so each of their lines stands behind the program's name.
std::string log_lines(const ProgramError& error, std::string_view whose) {
    constexpr std::size_t longest = 2000, first_lines = 10, last_lines = 30;
    std::string lines;
    const auto add = [&](std::string_view before, std::string_view text) {
        const auto parts = lines_of(text);
        lines += fmt::format("{}[{}] {}", lines.empty() ? "" : "\n", whose, before);
        for (std::size_t i = 0; i < parts.size(); ++i) {
            if (i > 0) lines += fmt::format("\n[{}]   ", whose);
            if (i == first_lines && parts.size() > first_lines + last_lines) {
                lines += "…";
                i = parts.size() - last_lines - 1;
            } else {
                lines += log_text(parts[i], longest);
            }
        }
    };
    add(fmt::format("{} error at {}: ", error.statement.value_or("runtime"), place_of(error)), error.message);
    if (error.hint) add("  hint: ", *error.hint);
    return lines;
}

}  // namespace vorex
