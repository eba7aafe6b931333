// Shapes as statements meet them: a MUTATION in a variable, which the world knows by that variable's name once a
// behaviour moves it or a polygon is drawn from it.
#pragma once
#include <string>
#include <vector>

#include "vorexcore/host/statement.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

class ShapeArgument {
public:
    /// Evaluates the argument, as the shape stands now if the world drives it. It may turn out to hold no MUTATION;
    /// then only `name` and `value` may be used.
    ShapeArgument(Call& call, Name argument);
    explicit operator bool() const { return value.get_if<Mutation>(); }

    /// The world has this very shape, and not just one that the variable held before.
    bool is_in_world() const;
    /// Gives the world its points, unless it has them, and notes in the variable that the world drives it.
    void hand_over();
    /// Writes into the variable.
    void write(std::vector<Point> points, bool named, bool driven);

    std::string name;  // "SHIP", "ROCKS(3)", or the name of a script's shape
    GameValue value;

private:
    Call& call;
    const Name argument;
};

/// Its points; those of a script's shape are the world's.
std::vector<Point> points_of(const Mutation& shape, const Program& program);

}  // namespace vorex
