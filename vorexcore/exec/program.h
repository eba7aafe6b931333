// A running program: what all its threads share.
#pragma once
#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <vector>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/language.h"
#include "vorexcore/syntax/symbol.h"

namespace vorex {

class AudioBus;
class DatabaseHandles;
class Debugger;
class EventTable;
class FileHandles;
class FileLoader;
class GraphicsBus;
class InputState;
class InstrumentBank;
class MusicBank;
class NetState;
class RandomGenerator;
class RenderCallbacks;
class Scenes;
class SpriteWorld;
class SystemChannel;
class ThreadTable;
class TypeTable;
class VideoBus;
struct CallWith;
struct EventCall;
struct Expr;
struct PatternRunStep;
struct PurchaseItem;
struct SavedPattern;

/// How many arguments a call may have.
struct ArgumentCounts {
    std::size_t least = 0, most = std::numeric_limits<std::size_t>::max();
    std::size_t nearest(std::size_t count) const { return std::clamp(count, least, most); }
    bool hold(std::size_t count) const { return count == nearest(count); }
};

/// A function that a script language has registered, so that handlers and timers find it by name.
class HostFunction {
public:
    virtual ~HostFunction() = default;
    /// The count that callers are held to. None: the function is called, and its language says what is wrong.
    virtual std::optional<std::size_t> arity() const = 0;
    /// Those that its language takes.
    virtual ArgumentCounts counts() const {
        const auto only = arity();
        return only ? ArgumentCounts{*only, *only} : ArgumentCounts();
    }
    virtual bool keeps_own_frame() const = 0;  // its engine records the call itself
    virtual GameValue call(ExecContext&, std::vector<GameValue> arguments, const CallWith& with) = 0;
};

/// One program in one slot. Its services are made before its first thread starts and live until the last has ended.
class Program {
public:
    enum Signal : std::uint32_t { KILLED = 1, PAUSED = 2, DEBUGGED = 4, TRACED = 8 };

    Program();
    ~Program();
    Program(const Program&) = delete;

    /// The symbol of a name, made when the name is new. Names are compared byte for byte.
    Symbol* intern(std::string_view name);
    /// The symbol of a name, or null when nothing has mentioned it yet.
    Symbol* find(std::string_view name) const;
    /// All so far, in no order.
    std::vector<const Symbol*> symbols() const;

    /// For a SourcePosition: the name, kept as long as the program lives.
    const std::string* file_name(std::string_view name) { return &intern(name)->name; }

    /// Registers a script's function under a name, in place of an earlier one.
    void define_host_function(std::string_view name, std::shared_ptr<HostFunction> function);
    /// Null when no script has registered one.
    std::shared_ptr<HostFunction> host_function(const Symbol& name) const;

    /// Runs a SUB or FUNCTION of the classic language; see Callable. This and the next two are set by `equip_basic`,
    /// for a program of any language: saved patterns hold expressions of the classic one.
    GameValue (*call_function)(ExecContext&, const Function&, std::vector<GameValue> arguments,
                               const CallWith&) = nullptr;

    /// Stores into a variable of the classic language, or into an element of one.
    void (*store_place)(const Expr& place, GameValue value, ExecContext&) = nullptr;

    /// The steps of a pattern from a file, with their expressions ready to be worked out. One from a save calls nothing
    /// that the game's own patterns don't call.
    std::vector<PatternRunStep> (*load_steps)(const SavedPattern&, bool is_save, ExecContext&) = nullptr;

    /// Takes an EVENT for others of a multiplayer game; set by its network state.
    std::function<void(ExecContext&, EventCall)> route_event;

    /// GUARD(ONCE) on a plain CALL: one lock for each name.
    std::shared_ptr<std::atomic<bool>> once_lock(std::string_view name);

    /// The products that the program knows of, for every thread of it.
    std::vector<PurchaseItem> purchases() const;
    void set_purchases(std::vector<PurchaseItem> items);

    /// Something to do once the program has ended and all its threads are joined.
    void at_end(std::function<void()> action);
    /// Stops and joins all threads, saves open files and does what at_end() was given. A second call does nothing new.
    void end();
    /// Closes all files and databases. A file that a stop has cut short replaces no other.
    void save_open_files(bool cut_short);

    bool killed() const { return signals.load(std::memory_order_relaxed) & KILLED; }
    /// Ends every thread of the program and every wait that one of them is in, as soon as nobody puts that off.
    void kill();
    /// For what must not be cut short: while somebody holds it the program goes on, for a few seconds at most. Null
    /// when it was asked to end already.
    std::shared_ptr<void> put_off_end();
    /// It was asked to end.
    bool is_ending() const;

    // What stands at the top of every statement's test, together in one word.
    std::atomic<std::uint32_t> signals{0};
    std::atomic<std::uint64_t> commands_posted{0};  // graphics commands sent so far
    std::atomic<bool> frame_open{false};            // BEGIN FRAME: the program ends its frames itself
    StopSignal stop;                                // given by kill()

    /// What a trace shows behind a statement's place, if it is traced; set by the evaluator.
    std::function<std::string(const SourcePosition&)> describe;

    Names main_names;  // of the main program's frame; complete before it runs
    LanguageKind language = LanguageKind::VorexBasic;
    std::uint8_t slot = 0;
    bool has_slot = false;     // it belongs to a player slot of a multiplayer game
    bool server_side = false;  // it is the authoritative side of one

    std::shared_ptr<NetState> net;                 // none outside a multiplayer game
    const GameValue host_data, my_data, net_data;  // there, what it reads as HOST, ME and VOREXNET: objects
    std::shared_ptr<SpriteWorld> world;
    std::shared_ptr<GraphicsBus> graphics;
    std::shared_ptr<AudioBus> audio;  // none without sound
    std::shared_ptr<VideoBus> video;
    std::shared_ptr<SystemChannel> system;  // error reports and requests to the server go here
    std::shared_ptr<FileLoader> loader;
    std::shared_ptr<InputState> input;
    std::shared_ptr<Debugger> debugger;
    std::shared_ptr<MusicBank> music;
    std::shared_ptr<InstrumentBank> instruments;
    std::shared_ptr<TypeTable> types;  // of a classic program

    // Always there.
    const std::unique_ptr<ThreadTable> threads, timers;
    const std::unique_ptr<ThreadTable>
        services;  // the engine's own threads that run the game's code: no STOP ends them
    const std::unique_ptr<EventTable> events;
    const std::unique_ptr<RenderCallbacks> render_callbacks;
    const std::unique_ptr<Scenes> scenes;
    const std::unique_ptr<FileHandles> files;
    const std::unique_ptr<DatabaseHandles> databases;
    const std::unique_ptr<RandomGenerator> random;

    /// A moment for each place in the source where a thread paces itself, see ExecContext::pace_due.
    struct Pacing {
        std::mutex lock;
        std::unordered_map<std::string, std::chrono::steady_clock::time_point> last;
    } pacing;

private:
    struct Hash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    mutable std::shared_mutex names_lock;
    std::unordered_map<std::string, std::unique_ptr<Symbol>, Hash, std::equal_to<>> names;
    std::unordered_map<const Symbol*, std::shared_ptr<HostFunction>> host_functions;

    mutable std::mutex lock;  // guards what follows
    std::unordered_map<std::string, std::shared_ptr<std::atomic<bool>>> once_locks;
    std::vector<PurchaseItem> purchase_items;
    std::vector<std::function<void()>> end_actions;
    bool asked_to_end = false;
    int unfinished = 0;  // how many put the end off

    void stop_now();
    std::jthread patience;  // runs while the end is put off
};

}  // namespace vorex
