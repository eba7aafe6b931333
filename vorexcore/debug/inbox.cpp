/*
 * Moves an editor's lines from the terminal into a queue on a reader thread, parsed as they
 * arrive, and hands them out in order. `read` fills the queue under the lock and wakes whoever
 * waits in `next`; `unread` mirrors its state so that `has_any` needs no lock.
 */
#include "vorexcore/debug/inbox.h"

#include <algorithm>
#include <utility>

namespace vorex::debug {
namespace {

template <class Command>
bool is(const Result<DebugInput>& line) {
    const auto* const command = line ? std::get_if<DebugCommand>(&line->request) : nullptr;
    return command && command->value.get_if<Command>();
}

}  // namespace

Inbox::Inbox(std::shared_ptr<DebugTerminal> terminal)
    : terminal(std::move(terminal)), reader([this](const std::stop_token& stop) { read(stop); }) {}

void Inbox::read(const std::stop_token& stop) {
    for (bool goes_on = true; goes_on;) {
        const auto line = terminal->read_line(stop);
        goes_on = line.has_value();
        const std::lock_guard hold(lock);
        if (line)
            lines.push_back(read_debug_input(*line));
        else
            has_ended = true;
        unread = true;
        arrived.notify_all();
    }
}

std::optional<Result<DebugInput>> Inbox::next(const std::stop_token& stop) {
    std::unique_lock hold(lock);
    arrived.wait(hold, stop, [this] { return has_ended || !lines.empty(); });
    if (lines.empty()) return {};
    Result<DebugInput> line = std::move(lines.front());
    lines.pop_front();
    // Stays true once the input has ended, so a poll still notices the end after the last line is
    // taken.
    unread = has_ended || !lines.empty();
    return line;
}

Order Inbox::interruption() const {
    const std::lock_guard hold(lock);
    // A kill outranks a pause queued before it. Nothing is removed here, so `next` still delivers
    // both.
    if (std::ranges::any_of(lines, is<DebugCommand::Kill>)) return Order::kill;
    if (std::ranges::any_of(lines, is<DebugCommand::Pause>)) return Order::pause;
    return has_ended ? Order::detach : Order::none;
}

}  // namespace vorex::debug
