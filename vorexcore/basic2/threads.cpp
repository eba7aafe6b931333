#include "vorexcore/basic2/threads.h"

#include <fmt/format.h>

#include "vorexcore/basic2/runner.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexerror/log.h"

namespace vorex::basic2 {

struct AsyncThreads::Task : std::enable_shared_from_this<Task> {
    Task(Basic2Host& host, std::string name, const ExecContext& parent, std::unique_ptr<VmThread> thread)
        : name(name),
          context(ExecContext::make(host.program, &parent, "thread:" + name)),
          runner(host, *context),
          thread(std::move(thread)) {}

    const std::string name;
    const std::shared_ptr<ExecContext> context;
    Runner runner;
    const std::unique_ptr<VmThread> thread;
    bool sleeps = false;  // has no worker, and none is coming
};

AsyncThreads::AsyncThreads(Basic2Host& host) : host(host) {}
AsyncThreads::~AsyncThreads() = default;

void AsyncThreads::start(const ExecContext& parent, std::unique_ptr<VmThread> thread) {
    if (tasks.size() == most)
        refuse_call(fmt::format("ASYNC has no room for another thread: {} are running or waiting", most));
    std::shared_ptr<Task>& task = tasks[thread->future.first.cell];
    task = std::make_shared<Task>(host, fmt::format("async:{}", started++), parent, std::move(thread));
    queue(*task);
}

void AsyncThreads::queue(Task& task) {
    // The table drops a body unrun when it was stopped first, or is overfull. Somebody may wait for it all the same.
    struct Turn {
        AsyncThreads& threads;
        Task* task;  // until it has had its turn
        ~Turn() {
            if (!task) return;
            const EngineLock::Held held(threads.host.engine.lock);
            threads.end(*task);
        }
    };
    task.sleeps = false;
    const auto turn = std::make_shared<Turn>(*this, &task);
    host.program.threads->start(task.name, task.context, [this, turn](ExecContext&, const std::stop_token&) {
        const EngineLock::Held held(host.engine.lock);
        run(*turn->task);
        turn->task = nullptr;
    });
}

void AsyncThreads::run(Task& task) {
    VmThread& thread = *task.thread;
    const RunOutcome outcome = task.runner.run(thread);
    if (outcome == RunOutcome::Waiting) {
        task.sleeps = true;
        future_of(thread.awaited).waiters.push_back([this, sleeper = task.weak_from_this()] {
            if (const auto woken = sleeper.lock(); woken && woken->sleeps && !host.program.killed()) queue(*woken);
        });
        return;
    }
    if (outcome == RunOutcome::Failed) {
        const Fault fault = fault_of(thread);
        if (thread.future.first.cell->holders == 1) {
            task.runner.report_failure(thread);  // nobody can ever ask its future
        } else if (failures.allows()) {
            warn("[VorexCore] Warning: an ASYNC thread failed at {}:{}: {}", fault.file, fault.line,
                 log_text(fault.message, 2000));
        }
    }
    end(task);
}

void AsyncThreads::end(Task& task) {
    const auto ending = tasks.extract(task.thread->future.first.cell);
    vm_thread_close(*task.thread);
}

bool AsyncThreads::stop(const Value& future) {
    const auto found = future.is(Kind::future) ? tasks.find(future.first.cell) : tasks.end();
    if (found == tasks.end()) return false;
    const std::shared_ptr<Task> task = found->second;
    task->context->stop();
    if (task->sleeps) queue(*task);
    future_deliver(future, {});
    return true;
}

}  // namespace vorex::basic2
