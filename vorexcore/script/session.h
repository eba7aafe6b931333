// What all threads of a program in a script language share, whatever the language.
#pragma once
#include <bitset>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "vorexcore/exec/files.h"
#include "vorexcore/exec/program.h"

namespace vorex {
class Snippets;
}

namespace vorex::script {

/// How a language differs in what is shared.
struct Dialect {
    std::string_view name;      // "Lua", in the middle of a sentence
    std::string_view reporter;  // "LUA": its own errors are reported under this
    std::string_view prefix;    // "LUA": its functions are known as __LUA_7
    /// It has no tuples, so a plain list serves where a coordinate, a vector or points are expected.
    bool lists_for_points = false;
    bool texts_are_bytes = false;  // any, not only UTF-8
    std::string_view no_promise;   // the refusal of a promise of Vorex BASIC
};

/// The text of a file of the game's code, by the name that positions have; null if there is none.
using FindText = std::function<const std::string*(const std::string& file)>;

/// Made before the program has a second thread, and kept until it has ended. Any thread may use it.
class Session {
public:
    Session(Program& program, const Dialect& dialect, FindText find_text);
    ~Session();

    // ---- functions ----

    /// Tells a function from all others for as long as the language keeps it alive: its address or number and, of a
    /// bound method, that of its object.
    using Identity = std::pair<std::uintptr_t, std::uintptr_t>;
    /// The name under which a function is registered; null if it isn't yet.
    const std::string* name_of(Identity function) const;
    /// Registers it for good, as "__LUA_7" or, with a label, as "__PY_ON_HIT_7". The engine may let go of `callable`
    /// on any thread, and after the program has ended.
    const std::string& add_function(Identity function, std::shared_ptr<HostFunction> callable,
                                    std::string_view label = {});

    /// Other programs may call that function from now on, by firing that event.
    void offer(ExecContext& context, const std::string& function, const std::string& event);
    /// The event for a function that is offered, or for that event's own name.
    std::optional<std::string> event_of(const std::string& offered) const;
    /// A name for what is offered at that place, the same in every program that runs the same code.
    std::string event_for_place(const SourcePosition& at);

    // ---- files ----

    /// The lowest free handle. No other thread gets it while this lives, so choosing and opening are one step.
    class FreeHandle {
    public:
        explicit FreeHandle(Session& session);
        FreeHandle(const FreeHandle&) = delete;
        ~FreeHandle();
        std::optional<HandleNumber> number;  // none: all are in use

    private:
        Session& session;
    };

    Program& program;
    const Dialect& dialect;
    const std::unique_ptr<Snippets> snippets;  // of Vorex BASIC
    const FindText find_text;

private:
    mutable std::mutex lock;
    std::map<Identity, std::string> functions;
    std::map<std::string, std::string> events;
    std::map<std::string, unsigned> offers_at;
    std::bitset<256> chosen_handles;
};

}  // namespace vorex::script
