// Just enough of a host for the language's tests: PRINT, FOR and len, an option, a value and a settable function.
#pragma once
#include <deque>
#include <map>
#include <memory>
#include <string>

#include "vorexbasic/vm/engine.h"

namespace vorex::basic2 {

using Files = std::map<std::string, std::string>;

const Engine& small_engine();
HostFiles reader_of(const Files& files);

/// "2 end-mismatch expected=WHILE; found=IF; opened=1", with the file in front unless it is the main one.
std::string described(const VorexError& error);

/// A program with all its threads, which take turns on the caller's.
class SmallHost final : public ThreadHost {
public:
    /// Loads "main.vorex".
    explicit SmallHost(const Files& files, Folds folds = Folds::on);

    /// Until this thread has ended, failed or been stopped.
    RunOutcome run(VmThread& thread);
    RunOutcome run() { return run(*main); }

    void start(std::unique_ptr<VmThread> thread) override { started.push_back(std::move(thread)); }
    Value call_in_game(HostCall& call) override { return call.native.run(call); }

    std::string printed;
    RunningEngine engine;
    Value shelf = engine.heap.new_map();
    const std::unique_ptr<VmThread> main = new_main_thread(engine);
    std::deque<std::unique_ptr<VmThread>> started;
};

/// What comes of a program: "? " and each warning, "> " and each printed line, "! " and its error.
std::string outcome_of(const Files& files, Folds folds = Folds::on);

}  // namespace vorex::basic2
