// One program in JavaScript, as its threads see it: the thread of its engine, and the way in.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "vorexcore/javascript/agenda.h"
#include "vorexcore/javascript/event_memory.h"
#include "vorexcore/javascript/turns.h"
#include "vorexcore/script/session.h"
#include "vorexcore/script/sources.h"

namespace vorex::javascript {

class Engine;
class JavaScriptCaller;

class Runner {
public:
    /// No engine is made yet.
    Runner(Program& program, std::shared_ptr<const script::GameCode> code, std::string main_file);
    ~Runner() { close(); }

    /// On the program's main thread: the main module, and then whatever comes due, until nothing is open any more.
    void run(ExecContext& context);
    /// Once all other threads of the program have ended.
    void close();

    /// Does the work on the engine's thread, with that context, unless that is stopped first. Code that is on that
    /// thread already keeps its turn; any other waits for one.
    void enter(ExecContext& context, const std::function<void(JavaScriptCaller&)>& work);

    bool is_engines_thread() const;

    const std::shared_ptr<const script::GameCode> code;
    const std::string main_file;
    script::Session session;
    Turns turns;
    Agenda agenda;
    EventMemory event_memory;

private:
    void live() noexcept;

    Engine* engine = nullptr;  // lies on its thread's stack; null if there was no memory for it
    std::thread thread;
};

}  // namespace vorex::javascript
