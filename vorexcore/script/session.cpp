#include "vorexcore/script/session.h"

#include <fmt/format.h>

#include "vorexcore/eval/snippets.h"
#include "vorexcore/exec/events.h"
#include "vorexerror/ascii.h"

namespace vorex::script {

Session::Session(Program& program, const Dialect& dialect, FindText find_text)
    : program(program),
      dialect(dialect),
      snippets(std::make_unique<Snippets>(program)),
      find_text(std::move(find_text)) {}

Session::~Session() = default;

// ---- functions ----

const std::string* Session::name_of(Identity function) const {
    const std::lock_guard hold(lock);
    const auto found = functions.find(function);
    return found == functions.end() ? nullptr : &found->second;
}

/// Capitals, digits and `_`.
static std::string plain_word(std::string_view label) {
    std::string word = capital_letters(label);
    for (char& letter : word)
        if ((letter < 'A' || letter > 'Z') && (letter < '0' || letter > '9')) letter = '_';
    return word;
}

const std::string& Session::add_function(Identity function, std::shared_ptr<HostFunction> callable,
                                         std::string_view label) {
    const std::lock_guard hold(lock);
    const auto [entry, is_new] = functions.try_emplace(function);
    if (is_new) {
        entry->second =
            fmt::format("__{}_{}{}{}", dialect.prefix, plain_word(label), label.empty() ? "" : "_", functions.size());
        program.define_host_function(entry->second, std::move(callable));
    }
    return entry->second;
}

void Session::offer(ExecContext& context, const std::string& function, const std::string& event) {
    register_event(context, event, {function}, /*takes_arguments=*/true);
    const std::lock_guard hold(lock);
    events[function] = events[event] = event;
}

std::optional<std::string> Session::event_of(const std::string& offered) const {
    const std::lock_guard hold(lock);
    const auto found = events.find(offered);
    return found == events.end() ? std::nullopt : std::optional(found->second);
}

std::string Session::event_for_place(const SourcePosition& at) {
    const std::string place = fmt::format("{}:{}", at.file ? *at.file : "", at.line);
    const std::lock_guard hold(lock);
    return fmt::format("__{}WITH_{}#{}", dialect.prefix, place, ++offers_at[place]);
}

// ---- files ----

Session::FreeHandle::FreeHandle(Session& session) : session(session) {
    const std::lock_guard hold(session.lock);
    for (unsigned handle = 1; handle < session.chosen_handles.size() && !number; ++handle)
        if (!session.chosen_handles[handle] && what_holds(session.program, static_cast<HandleNumber>(handle)).empty())
            number = static_cast<HandleNumber>(handle);
    if (number) session.chosen_handles.set(*number);
}

Session::FreeHandle::~FreeHandle() {
    const std::lock_guard hold(session.lock);
    if (number) session.chosen_handles.reset(*number);
}

}  // namespace vorex::script
