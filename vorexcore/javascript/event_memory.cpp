#include "vorexcore/javascript/event_memory.h"

#include <jsapi.h>

#include "vorexcore/script/output.h"
#include "vorexerror/log.h"

namespace vorex::javascript {
namespace {

/// Makes nothing, but counts what the values would take up, as measured.
class Scales final : public script::ValueWriter {
public:
    std::size_t bytes = 0;

    bool integer(std::int64_t) override { return true; }
    bool number(double) override { return true; }
    bool text(std::string_view value) override { return add(32 + 2 * value.size()); }
    bool coordinate(const Components&) override { return add(object); }
    bool range(const Range&) override { return add(3 * object); }
    bool shape(const Mutation& shape) override { return add(object + 72 * shape.points.size()); }
    bool list(std::size_t length) override { return add(object + 8 * length); }
    bool record() override { return add(object); }
    bool element(std::size_t) override { return true; }
    bool field(std::string_view key) override { return add(object + key.size()); }  // if no other object has its name

private:
    static constexpr std::size_t object = 100;
    bool add(std::size_t more) {
        bytes += more;
        return true;
    }
};

}  // namespace

std::size_t event_bytes(const std::vector<GameValue>& arguments, const script::Dialect& dialect) {
    constexpr std::size_t own = 1024;  // its promise, the function that is to go on, and what that waits for
    Scales scales;
    for (const GameValue& argument : arguments) script::write_value(argument, scales, dialect);
    return own + scales.bytes;
}

EventMemory::Share EventMemory::take(JSContext* js, const Sender& sender, std::size_t bytes) {
    using Clock = std::chrono::steady_clock;
    std::shared_ptr<Player>& own = players[sender.slot];
    if (!own || own->who.lock() != sender.player.lock()) own = std::make_shared<Player>(sender.player);
    const std::size_t limit = own->bytes + bytes <= first_few ? most + for_small
                              : bytes <= most_of_small        ? most
                                                              : most - for_small;
    const auto fits = [&](std::size_t into) { return own->bytes + bytes + all <= into; };
    // What has ended by now, or will never go on, has its share until it is collected. That holds up the whole program,
    // so a flood mustn't cause it again and again where it gains little.
    if (const auto start = Clock::now(); !fits(limit) && start >= next_collection) {
        JS_GC(js);
        const auto end = Clock::now();
        if (!fits(limit / 2)) next_collection = end + 20 * (end - start);
    }
    if (!fits(limit)) {
        if (own->dropped.allows())
            warn("[NetManager] Warning: too many signals from slot {} are waiting, dropping signal", sender.slot);
        return {};
    }
    own->bytes += bytes;
    all += bytes;
    return Share(this, [own, bytes](EventMemory* memory) {
        own->bytes -= bytes;
        memory->all -= bytes;
    });
}

}  // namespace vorex::javascript
