// Shapes that a program and the world share. The program has an array of the points, and neither side knows of the
// other: the two are compared around each call that touches the game, and once a tick beside that.
#pragma once
#include <list>

#include "vorexbasic/value/heap.h"
#include "vorexcore/script/shapes.h"

namespace vorex::basic2 {

/// Whoever uses it holds the engine's lock.
class Mutations {
public:
    /// A new shape in the world, for as long as the program holds the array that it gets for it.
    Value make(Heap& heap, const Program& program, script::ShapePoints points);
    /// What the runtime is given in place of that value; unset if it is no shape's array.
    GameValue for_array(const Value& array);
    /// The world's shapes may change before its next step. Those of a call's arguments are known to.
    void expect_change() { may_have_changed = true; }

    bool any() const { return !live.empty(); }
    /// Gives each side what the other has changed; where both have, the program wins. Reports what the world refuses.
    void sync(ExecContext& context);
    /// For code that only computes.
    void sync_once_a_tick(ExecContext& context);

private:
    struct Live {
        Live(const Program& program, script::ShapePoints points, Value array)
            : shape(program, points), agreed(std::move(points)), array(std::move(array)) {}
        script::OwnShape shape;
        script::ShapePoints agreed;
        Value array;
    };
    std::list<Live> live;
    std::uint64_t synced_at = 0;  // a tick
    bool may_have_changed = false;
};

}  // namespace vorex::basic2
