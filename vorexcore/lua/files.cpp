#include "vorexcore/lua/files.h"

#include <fmt/format.h>

#include "vorexcore/lua/engine.h"

namespace vorex::lua {

std::shared_ptr<const Translations::File> Translations::of(const script::ModuleSource& source, Lines lines) {
    const std::lock_guard hold(lock);
    std::shared_ptr<const File>& known = files[source.path];
    if (!known || known->lines != lines) known = std::make_shared<File>(File{lines, translate(source.text, lines)});
    return known;
}

std::optional<Slip> Files::run(lua_State* state, const script::ModuleSource& source) {
    const auto file = translations->of(source, lines);
    if (const auto* slip = std::get_if<Slip>(&file->translated)) return *slip;
    if (auto slip = load_translated(state, '@' + source.path, std::get<std::string>(file->translated))) return slip;
    const Replaced running(modules[source.path].runs_on, std::this_thread::get_id());
    lua_call(state, 0, 1);
    return {};
}

bool Files::is_waiting_for_this_thread(const Module& module) const {
    std::thread::id thread = module.runs_on;
    for (std::size_t links = 0; thread != std::this_thread::get_id(); ++links) {
        const auto next = awaited.find(thread);
        if (next == awaited.end() || !next->second || links == awaited.size()) return false;
        thread = next->second->runs_on;
    }
    return true;
}

void Files::require(lua_State* state, LuaCaller& caller, const std::string& name) {
    const SourcePosition at = caller.locate();
    const std::pair asked(at.file ? *at.file : "", name);
    if (const auto known = met.find(asked); known != met.end())
        return lua_rawgeti(state, LUA_REGISTRYINDEX, known->second->value);

    const auto source = translations->code.find_module(name, asked.first);
    if (!source) raise(state, source.error());
    Module& module = modules[source->path];
    // Another thread may be in the middle of it.
    while (module.runs_on != std::thread::id()) {
        if (is_waiting_for_this_thread(module)) raise(state, fmt::format("module '{}' requires itself", name));
        const Replaced<const Module*> waiting(awaited[std::this_thread::get_id()], &module);
        if (!caller.context.wait(std::chrono::milliseconds(1))) raise_halt(state);
    }
    if (module.value == LUA_NOREF) {
        if (const auto slip = run(state, *source))
            raise(state, fmt::format("{}:{}: {}", source->path, slip->line, slip->message));
        if (lua_isnil(state, -1)) lua_pushboolean(state, true);
        module.value = luaL_ref(state, LUA_REGISTRYINDEX);
    }
    met.emplace(asked, &module);
    lua_rawgeti(state, LUA_REGISTRYINDEX, module.value);
}

}  // namespace vorex::lua
