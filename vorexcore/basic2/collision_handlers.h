// The functions of ONCOLLISION and AFTERCOLLISION blocks, which the world knows only by their names.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/value/value.h"

namespace vorex {
struct BehaviorDefinition;
}

namespace vorex::basic2 {

class Basic2Host;

/// A handler stays while a behaviour names it: one that is defined, or an earlier one that a sprite still runs.
/// Whoever uses it holds the engine's lock.
class CollisionHandlers {
public:
    explicit CollisionHandlers(Basic2Host& host) : host(host) {}

    /// Its name, for the behaviour that is about to be defined.
    std::string add(Value handler);
    /// That behaviour is defined now, with what was added for it.
    void note_defined(std::string_view behavior);
    /// It was refused, and what was added for it goes.
    void note_refused();

private:
    void drop_unused();

    Basic2Host& host;
    std::vector<std::string> names, coming;
    std::vector<std::weak_ptr<const BehaviorDefinition>> definitions;
    std::size_t next_look = 0;  // at so many definitions
};

}  // namespace vorex::basic2
