#include "vorexcore/javascript/kept.h"

#include <js/MemoryFunctions.h>
#include <js/Object.h>
#include <jsapi.h>

namespace vorex::javascript {
namespace {

constexpr auto use = JS::MemoryUse::Embedding1;

void let_go(JS::GCContext*, JSObject* object) {
    const std::unique_ptr<Kept> kept(JS::GetMaybePtrFromReservedSlot<Kept>(object, 0));
    if (kept) JS::RemoveAssociatedMemory(object, kept->bytes, use);
}

constexpr JSClassOps operations{.finalize = let_go};
constexpr JSClass kind{"Object", JSCLASS_HAS_RESERVED_SLOTS(1) | JSCLASS_FOREGROUND_FINALIZE, &operations};

}  // namespace

JSObject* keep(JSContext* js, Kept kept) {
    auto content = std::make_unique<Kept>(std::move(kept));
    JSObject* const object = JS_NewObject(js, &kind);
    if (!object) return nullptr;
    JS::AddAssociatedMemory(object, content->bytes, use);
    JS::SetReservedSlot(object, 0, JS::PrivateValue(content.release()));
    return object;
}

Kept* kept_in(JSObject* object) {
    return JS::GetClass(object) == &kind ? JS::GetMaybePtrFromReservedSlot<Kept>(object, 0) : nullptr;
}

}  // namespace vorex::javascript
