// What all threads of one program in Vorex BASIC 2 share.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>

#include "vorexbasic/vm/running_engine.h"
#include "vorexcore/basic2/collision_handlers.h"
#include "vorexcore/basic2/grids.h"
#include "vorexcore/basic2/kept_values.h"
#include "vorexcore/basic2/mutations.h"
#include "vorexcore/basic2/threads.h"
#include "vorexcore/basic2/timers.h"
#include "vorexcore/script/session.h"

namespace vorex::basic2 {

class Debugging;

/// The program holds it until it has ended. All but `program` and `session` is for the holder of `engine.lock`.
class Basic2Host : public std::enable_shared_from_this<Basic2Host> {
public:
    /// Each of the game's functions answers its `remote_event`.
    static std::shared_ptr<Basic2Host> make(Program& program, std::shared_ptr<const Executable> code,
                                            script::FindText find_text);
    Basic2Host(Program& program, std::shared_ptr<const Executable> code, script::FindText find_text);
    ~Basic2Host();

    /// What a function gets when the runtime calls it.
    enum class Called {
        with_arguments,
        for_collision,  // two sprites, their tags, the edge, and the impact as a coordinate
        as_task,        // nothing; its result fills the future of the deferred call that it is
    };
    /// The function as the runtime calls it, and kept for as long as that is.
    std::shared_ptr<HostFunction> callable(Value function, Called how = Called::with_arguments);
    /// Lets the runtime call a function, and answers by which name: the prefix and a number. The function is kept
    /// until that name is given to something else, or to nothing.
    std::string define_function(std::string_view prefix, Value function, Called how = Called::with_arguments);
    /// The same for good, and the same name for equal functions.
    const std::string& callable_name(const Value& function);

    Program& program;
    script::Session session;
    RunningEngine engine;                  // what holds values stands below it
    std::unique_ptr<Debugging> debugging;  // only with a debugger
    KeptValues kept;
    AsyncThreads threads{*this};
    Timers timers{*this};
    Mutations mutations;
    GridBindings grids;
    CollisionHandlers collision_handlers{*this};

private:
    std::map<std::tuple<Kind, std::int64_t, const Cell*>, std::string> callable_names;
};

/// Whether that is a FUNCTION that the game has declared. Each answers an event in every program.
bool answers_event(const Basic2Program& program, std::string_view function);
/// No client may fire an event whose name begins like this one's.
std::string remote_event(std::string_view function);

}  // namespace vorex::basic2
