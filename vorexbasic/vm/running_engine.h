// What the threads of one running program share: its code, its globals, its heap, and the lock over all of them.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "vorexbasic/lower/routine.h"
#include "vorexbasic/value/heap.h"
#include "vorexchannel/engine_lock.h"

namespace vorex::basic2 {

class Engine;
class VmThread;

/// A debugger's way into the loop. Threads that are `plain_only` never meet it.
class StepHook {
public:
    /// Asked before each slice: is `stops_before` to be asked before each of its steps?
    virtual bool watches(VmThread& thread) = 0;
    /// The step is `thread.frame->at`. If the answer is yes, the run ends as Stopped and the next one asks again.
    virtual bool stops_before(VmThread& thread) = 0;
    /// A host function has answered an error value. If the answer is yes, the run ends as Stopped behind that call.
    virtual bool stops_after_error(VmThread& thread, const VorexError& error) = 0;

protected:
    ~StepHook() = default;
};

/// Only the holder of `lock` uses it. Its threads and all its values must be gone before it is.
class RunningEngine {
public:
    /// The Engine must outlive it.
    RunningEngine(const Engine& language, std::shared_ptr<const Executable> code);

    const Executable& code() const { return *installed.back(); }
    const Basic2Program& program() const { return *code().program; }
    /// How often code was installed.
    std::size_t version() const { return installed.size() - 1; }
    /// Takes a program that grew out of the current one; calls that have begun finish in the old code.
    /// Fails with "push-too-many-variables".
    void install(std::shared_ptr<const Basic2Program> program);

    /// By their numbers in the program. They never move.
    std::span<Value> globals() { return std::span(statics).subspan(constant_count); }
    /// The name may be in any case.
    std::optional<Value> global_value(std::string_view name);

    /// Where operands of statics count from.
    char* statics_origin() { return reinterpret_cast<char*>(statics.data() + constant_count); }
    /// The text of a member's name, if the program had that name from its start.
    const Value* member_name(std::uint32_t number) const { return number < names.size() ? names[number] : nullptr; }

    const Engine& language;
    EngineLock lock{std::chrono::milliseconds(2)};
    StepHook* hook = nullptr;
    Heap heap;

private:
    std::vector<std::shared_ptr<const Executable>> installed;
    const std::size_t constant_count;
    std::vector<Value> statics;
    std::vector<const Value*> names;
};

}  // namespace vorex::basic2
