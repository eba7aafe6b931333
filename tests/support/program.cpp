/*
 * Gives a program under test its surroundings: a screen that keeps commands, a channel that keeps
 * errors and end codes, a loader for its own folder and, on a server, net state shared with other
 * players. Both constructors meet in `open`, which equips the program and makes its main context.
 * `run`, `ticks` and `operate` then drive it on the caller's thread. `sent` and `reported` consume
 * what they show, so the order of these calls decides what each one sees.
 */
#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <chrono>
#include <stdexcept>
#include <thread>

#include "tests/support/patience.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/host/turns.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"
#include "vorexrecord/json.h"

namespace vorex {

Result<> RecordingScreen::send(GfxCommand command) {
    std::lock_guard hold(lock);
    commands.push_back(std::move(command));
    return {};
}

Result<GfxEvent> RecordingScreen::send_blocking(GfxCommand command, const std::stop_token&) {
    std::lock_guard hold(lock);
    commands.push_back(std::move(command));
    // The command was moved into the list, so the default answer has to read it from there.
    if (answers.empty()) return default_answer(commands.back());
    GfxEvent answer = std::move(answers.front());
    answers.pop_front();
    return answer;
}

std::vector<GfxCommand> RecordingScreen::take() {
    std::lock_guard hold(lock);
    // Copying and emptying happen under one lock, so a command sent meanwhile lands in this batch
    // or the next and is never lost.
    return std::exchange(commands, {});
}

bool eventually(const std::function<bool()>& condition) {
    using namespace std::chrono;
    for (const auto give_up = steady_clock::now() + patience; steady_clock::now() < give_up;) {
        if (condition()) return true;
        std::this_thread::sleep_for(1ms);
    }
    return false;
}

// ---- making it ----

struct TestProgram::Reports : SystemChannel {
    void send(const ProgramError& error) override {
        std::lock_guard hold(lock);
        errors.push_back(error);
    }
    void send_end(std::uint32_t code) override {
        std::lock_guard hold(lock);
        ends.push_back(code);
    }

    std::mutex lock;
    std::vector<ProgramError> errors;
    std::vector<std::uint32_t> ends;
    // Index of the first error that `reported` hasn't told yet. The list itself is never
    // shortened, as `errors` answers all of it.
    std::size_t seen = 0;
};

// Alone, the program gets no net state at all. On the server it takes slot 0 and shares its world
// with the net state.
TestProgram::TestProgram(Equip equip, Side side, RoomConfig config) : equip(equip) {
    const auto world = std::make_shared<SpriteWorld>();
    open(world, side == on_server ? std::make_shared<NetState>(std::move(config), world) : nullptr, 0);
}

// The player gets the host's very world and net state, so a step made through either program moves
// both. Its slot is the one that `add_player` gives out. The host must be on the server, since one
// that is alone has no net state to join.
TestProgram::TestProgram(TestProgram& host, const std::string& player)
    : equip(host.equip), outbox(std::make_shared<Outbox>([] {})) {
    const auto& net = host.program.net;
    open(host.program.world, net, net->add_player({.sub = player, .name = player}, outbox).value());
}

void TestProgram::open(std::shared_ptr<SpriteWorld> world, std::shared_ptr<NetState> net, std::uint8_t slot) {
    std::filesystem::create_directory(folder());
    reports = std::make_shared<Reports>();
    equip(program, {std::move(world), screen, reports, make_folder_loader(folder()), std::move(net), slot});
    EXPECT_TRUE(program.graphics->ensure_window());
    // Opening the window sends commands of its own. They are dropped here so that the first `sent`
    // of a test shows just what the test caused.
    screen->take();
    context = ExecContext::make(program, nullptr, "main");
}

// The program ends before any member is destroyed, while its world, screen and reports still
// exist.
TestProgram::~TestProgram() { program.end(); }

// ---- running ----

GameValue TestProgram::operate(std::string_view operation, const Arguments& arguments) {
    const ops::StatementRows* found = ops::find_rows(operation);
    if (!found) throw std::logic_error("there is no operation " + std::string(operation));
    // Argument names are looked up like those of a script. A misspelt one throws at once, so a
    // test can't pass with an argument that was never given.
    std::vector<Operand> operands;
    for (const auto& [name, value] : arguments) {
        operands.push_back({.name = find_name(name), .given = value});
        if (operands.back().name == Name::none) throw std::logic_error("there is no argument " + std::string(name));
    }
    const ExecContext::Running running(*context);
    return found->run(operands, *context);
}

std::string TestProgram::run(const LoadedProgram& loaded) {
    // Old reports are marked as seen first, so the answer holds those of this run alone.
    reported();
    program.language = loaded.language();
    const LoadedProgram::Run main = loaded.build(program);
    // Each run starts with a fresh main context, and just the frame time is carried over from the
    // one before.
    const auto earlier = std::exchange(context, ExecContext::make(program, nullptr, "main"));
    context->frame_time_ms = earlier->frame_time_ms;
    const ExecContext::Running running(*context);
    main(*context);
    return reported();
}

std::string TestProgram::ticks(int count) {
    reported();
    // The turns are taken in a context of their own, which leaves the main thread's `context` as
    // the last run left it.
    const auto own = ExecContext::make(program, nullptr, "ticker");
    const ExecContext::Running running(*own);
    while (count-- > 0) {
        world().step();
        take_turn(*own);
    }
    return reported();
}

// Wraps the body as a host function. Without a parameter count, `arity` answers none either.
void TestProgram::define(std::string_view name, std::optional<std::size_t> parameters, Body body) {
    struct Native : HostFunction {
        Native(std::optional<std::size_t> parameters, Body body) : parameters(parameters), body(std::move(body)) {}
        std::optional<std::size_t> arity() const override { return parameters; }
        bool keeps_own_frame() const override { return false; }
        GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith&) override {
            return body(context, std::move(arguments));
        }
        const std::optional<std::size_t> parameters;
        const Body body;
    };
    program.define_host_function(name, std::make_shared<Native>(parameters, std::move(body)));
}

// ---- what came of it ----

std::string TestProgram::reported() {
    std::lock_guard hold(reports->lock);
    std::string lines;
    // An error without a statement gives a line that begins with ": ". Two errors, the second with
    // a hint, give "A: x\nB: y | z".
    while (reports->seen < reports->errors.size()) {
        const ProgramError& error = reports->errors[reports->seen++];
        lines += (lines.empty() ? "" : "\n") + error.statement.value_or("") + ": " + error.message;
        if (error.hint) lines += " | " + *error.hint;
    }
    return lines;
}

std::vector<ProgramError> TestProgram::errors() const {
    std::lock_guard hold(reports->lock);
    return reports->errors;
}

std::vector<std::uint32_t> TestProgram::ends() const {
    std::lock_guard hold(reports->lock);
    return reports->ends;
}

ProgramError TestProgram::last_error() const {
    const auto all = errors();
    return all.empty() ? ProgramError() : all.back();
}

std::string TestProgram::sent() {
    std::string lines;
    for (const GfxCommand& command : screen->take()) lines += (lines.empty() ? "" : "\n") + record::to_json(command);
    return lines;
}

std::string TestProgram::sent_briefly() {
    std::string lines = sent();
    // Cuts from the comma before a null member to the end of its null: in {"a":1,"b":null} the
    // comma is at 6 and ":null" at 10, so 9 characters go and {"a":1} stays. A null member must
    // therefore follow another one.
    for (std::size_t at; (at = lines.find(":null")) != lines.npos;) {
        const std::size_t comma = lines.rfind(',', at);
        lines.erase(comma, at + 5 - comma);
    }
    return lines;
}

std::string TestProgram::sent_kinds() {
    std::string kinds;
    // The name is found by the index of the variant's alternative, so `cases` has to list them in
    // the same order.
    for (const GfxCommand& command : screen->take())
        (kinds += kinds.empty() ? "" : " ") += GfxCommand::cases[command.value.index()].name;
    return kinds;
}

SpriteState TestProgram::sprite(SpriteId id) { return world().sprite_state(id).value(); }

// Steps one tick at a time and reads x after each, so the starting position isn't among the
// answers. A report during these ticks fails the test.
std::vector<double> TestProgram::xs(SpriteId id, int count) {
    std::vector<double> all;
    while (count-- > 0) {
        EXPECT_EQ(ticks(1), "");
        all.push_back(sprite(id).x);
    }
    return all;
}

}  // namespace vorex
