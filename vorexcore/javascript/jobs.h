// The promise jobs of one engine.
#pragma once
#include <js/Promise.h>
#include <js/RootingAPI.h>

#include <deque>

namespace vorex::javascript {

class Jobs final : public JS::JobQueue {
public:
    /// False if there is no memory.
    bool add(JSContext* js, JSObject* job) noexcept;
    /// Takes the oldest and runs it. False if that has failed.
    bool run_next(JSContext* js);
    bool empty() const override { return waiting.empty(); }

private:
    using Queue = std::deque<JS::PersistentRootedObject>;
    class SetAside;

    JSObject* getIncumbentGlobal(JSContext* js) override;
    bool enqueuePromiseJob(JSContext* js, JS::HandleObject, JS::HandleObject job, JS::HandleObject,
                           JS::HandleObject) override;
    // These two are for the debugger: the game's jobs wait while its code runs.
    js::UniquePtr<SavedJobQueue> saveJobQueue(JSContext* js) override;
    void runJobs(JSContext* js) override;

    Queue waiting;
};

}  // namespace vorex::javascript
