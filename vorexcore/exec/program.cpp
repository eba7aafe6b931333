#include "vorexcore/exec/program.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/exec/shared_data.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/records/purchases.h"
#include "vorexcore/value/object.h"
#include "vorexerror/log.h"

namespace vorex {

Program::Program()
    : host_data(solo_host()),
      my_data(solo_player()),
      net_data(solo_status()),
      threads(std::make_unique<ThreadTable>()),
      timers(std::make_unique<ThreadTable>(ThreadTable::most_on_their_own)),
      services(std::make_unique<ThreadTable>()),
      events(std::make_unique<EventTable>()),
      render_callbacks(std::make_unique<RenderCallbacks>()),
      scenes(std::make_unique<Scenes>()),
      files(std::make_unique<FileHandles>()),
      databases(std::make_unique<DatabaseHandles>()),
      random(std::make_unique<RandomGenerator>()) {
    static const bool traced = std::getenv("VOREXCORE_TRACE") != nullptr;
    if (traced) signals = TRACED;
}

Program::~Program() {
    try {
        end();
    } catch (const std::exception&) {}  // without memory for a warning; the threads are joined
}

void Program::stop_now() {
    signals.fetch_or(KILLED);
    stop.stop();
}

void Program::kill() {
    static constexpr std::chrono::seconds longest(5);
    {
        std::lock_guard hold(lock);
        if (!std::exchange(asked_to_end, true) && unfinished > 0) {
            try {
                patience = std::jthread([this] {
                    channel_wait(longest, stop);
                    stop_now();
                });
            } catch (const std::system_error&) { unfinished = 0; }  // then nobody can wait
        }
        if (unfinished > 0) return;
    }
    stop_now();
}

std::shared_ptr<void> Program::put_off_end() {
    std::lock_guard hold(lock);
    if (asked_to_end) return {};
    const auto let_go = [this](void*) {
        {
            std::lock_guard again(lock);
            if (--unfinished != 0 || !asked_to_end) return;
        }
        stop_now();
    };
    ++unfinished;
    return {this, let_go};
}

bool Program::is_ending() const {
    std::lock_guard hold(lock);
    return asked_to_end;
}

void Program::at_end(std::function<void()> action) {
    std::lock_guard hold(lock);
    end_actions.push_back(std::move(action));
}

void Program::save_open_files(bool cut_short) {
    if (!loader) return;
    for (const auto& failure : files->close_all(*loader, cut_short)) warn("[VorexCore] Warning: {}", failure);
    for (const auto& failure : databases->close_all(*loader, stop.token())) warn("[VorexCore] Warning: {}", failure);
}

void Program::end() {
    const bool cut_short = is_ending();
    kill();
    channel_wait(std::chrono::nanoseconds::max(), stop);
    patience = {};
    services->join_all();
    threads->join_all();
    timers->join_all();
    threads->join_all();  // a last tick may have fired an event
    save_open_files(cut_short);
    std::vector<std::function<void()>> actions;
    {
        std::lock_guard hold(lock);
        actions.swap(end_actions);
    }
    for (const auto& action : actions) action();
}

std::shared_ptr<std::atomic<bool>> Program::once_lock(std::string_view name) {
    std::lock_guard hold(lock);
    auto& once = once_locks[std::string(name)];
    if (!once) once = std::make_shared<std::atomic<bool>>(false);
    return once;
}

std::vector<PurchaseItem> Program::purchases() const {
    std::lock_guard hold(lock);
    return purchase_items;
}

void Program::set_purchases(std::vector<PurchaseItem> items) {
    std::lock_guard hold(lock);
    purchase_items.swap(items);
}

Symbol* Program::find(std::string_view name) const {
    std::shared_lock hold(names_lock);
    const auto found = names.find(name);
    return found == names.end() ? nullptr : found->second.get();
}

std::vector<const Symbol*> Program::symbols() const {
    std::shared_lock hold(names_lock);
    std::vector<const Symbol*> all;
    for (const auto& [name, symbol] : names) all.push_back(symbol.get());
    return all;
}

Symbol* Program::intern(std::string_view name) {
    if (Symbol* known = find(name)) return known;
    std::unique_lock hold(names_lock);
    auto& symbol = names[std::string(name)];
    if (!symbol) symbol = std::make_unique<Symbol>(std::string(name));
    return symbol.get();
}

void Program::define_host_function(std::string_view name, std::shared_ptr<HostFunction> function) {
    Symbol* symbol = intern(name);
    std::unique_lock hold(names_lock);
    host_functions[symbol].swap(function);  // the earlier one dies after the lock is let go
    symbol->hosted = true;
}

std::shared_ptr<HostFunction> Program::host_function(const Symbol& name) const {
    if (!name.hosted) return nullptr;
    std::shared_lock hold(names_lock);
    const auto found = host_functions.find(&name);
    return found == host_functions.end() ? nullptr : found->second;
}

}  // namespace vorex
