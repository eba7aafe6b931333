// What players' events take up in a program's memory.
#pragma once
#include <js/TypeDecls.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "vorexcore/value/value.h"
#include "vorexerror/log_limit.h"

namespace vorex::script {
struct Dialect;
}

namespace vorex::javascript {

/// About as many bytes as a handler that waits takes up with its arguments. For any thread.
std::size_t event_bytes(const std::vector<GameValue>& arguments, const script::Dialect& dialect);

/// Any number of handlers may wait at an `await`, and each keeps its arguments. So a player's may take up as much as is
/// still free beside them: nobody can fill the memory, or leave nothing to the others. Belongs to the engine's thread.
class EventMemory {
public:
    static constexpr std::size_t most = 128 << 20;                               // half of what a program has
    static constexpr std::size_t for_small = 32 << 20, most_of_small = 4 << 10;  // who has too much still gets these in
    static constexpr std::size_t first_few = 8 << 10;  // of each player's, whatever the others have left

    /// Whoever has the slot now: nobody inherits what its last player has left waiting.
    struct Sender {
        std::uint8_t slot;
        std::weak_ptr<const void> player;
    };
    /// To be held while the handler runs or waits. None, after a warning: a client's event has to be dropped.
    using Share = std::shared_ptr<const void>;
    Share take(JSContext* js, const Sender& sender, std::size_t bytes);

private:
    struct Player {
        std::weak_ptr<const void> who;
        std::size_t bytes = 0;
        LogLimit dropped = {};
    };
    std::map<std::uint8_t, std::shared_ptr<Player>> players;  // by slot
    std::size_t all = 0;
    std::chrono::steady_clock::time_point next_collection;
};

}  // namespace vorex::javascript
