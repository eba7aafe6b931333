#include "vorexcore/javascript/jobs.h"

#include <js/CallAndConstruct.h>
#include <js/GlobalObject.h>
#include <jsapi.h>

#include <new>

namespace vorex::javascript {

bool Jobs::add(JSContext* js, JSObject* job) noexcept {
    try {
        waiting.emplace_back(js, job);
        return true;
    } catch (const std::bad_alloc&) { return false; }
}

bool Jobs::run_next(JSContext* js) {
    const JS::RootedObject job(js, waiting.front());
    waiting.pop_front();
    const JSAutoRealm realm(js, job);
    JS::RootedValue ignored(js);
    return JS::Call(js, JS::UndefinedHandleValue, job, JS::HandleValueArray::empty(), &ignored);
}

JSObject* Jobs::getIncumbentGlobal(JSContext* js) { return JS::CurrentGlobalOrNull(js); }

bool Jobs::enqueuePromiseJob(JSContext* js, JS::HandleObject, JS::HandleObject job, JS::HandleObject,
                             JS::HandleObject) {
    if (add(js, job)) return true;
    JS_ReportOutOfMemory(js);
    return false;
}

class Jobs::SetAside final : public SavedJobQueue {
public:
    explicit SetAside(Queue& from) : from(from) { kept.swap(from); }
    ~SetAside() override { kept.swap(from); }

private:
    Queue& from;
    Queue kept;
};

js::UniquePtr<JS::JobQueue::SavedJobQueue> Jobs::saveJobQueue(JSContext*) { return js::MakeUnique<SetAside>(waiting); }

void Jobs::runJobs(JSContext* js) {
    while (!empty())
        if (!run_next(js)) JS_ClearPendingException(js);
}

}  // namespace vorex::javascript
