#include "vorexcore/exec/program.h"

#include <cstdlib>

#include "vorexcore/exec/threads.h"

namespace vorex {

Program::Program() : threads(std::make_unique<ThreadTable>()), timers(std::make_unique<ThreadTable>()) {
    static const bool traced = std::getenv("VOREXCORE_TRACE") != nullptr;
    if (traced) signals = TRACED;
}

Program::~Program() {
    kill();
    threads->join_all();
    timers->join_all();
}

void Program::kill() {
    signals.fetch_or(KILLED);
    stop.stop();
}

Symbol* Program::find(std::string_view name) const {
    std::shared_lock hold(names_lock);
    const auto found = names.find(name);
    return found == names.end() ? nullptr : found->second.get();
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

void Program::remove_host_function(std::string_view name) {
    Symbol* symbol = find(name);
    std::shared_ptr<HostFunction> removed;
    std::unique_lock hold(names_lock);
    const auto found = host_functions.find(symbol);
    if (found == host_functions.end()) return;
    removed = std::move(found->second);
    host_functions.erase(found);
    symbol->hosted = false;
    hold.unlock();
}

std::shared_ptr<HostFunction> Program::host_function(const Symbol& name) const {
    if (!name.hosted) return nullptr;
    std::shared_lock hold(names_lock);
    const auto found = host_functions.find(&name);
    return found == host_functions.end() ? nullptr : found->second;
}

}  // namespace vorex
