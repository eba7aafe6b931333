// A script's shape. Its points are the world's, where polygons are drawn from them and behaviours move them.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "vorexcore/exec/program.h"
#include "vorexcore/script/answer.h"
#include "vorexcore/value/shapes.h"

namespace vorex::script {

using ShapePoints = std::vector<Point>;

/// From a list of points, or another shape.
Result<ShapePoints> shape_points(const GameValue& value);

/// What the language's object holds. The world forgets the shape with it, unless a polygon is still drawn from it.
class OwnShape {
public:
    OwnShape(const Program& program, const ShapePoints& points);
    OwnShape(const OwnShape&) = delete;
    ~OwnShape();

    /// Where they are now.
    ShapePoints points() const;
    /// What is passed to the engine in its place: those points, with the shape's name.
    GameValue value() const;
    /// One that is in use keeps its number of points.
    Answer assign(const ShapePoints& points);
    /// "Mutation((0, 0), (10, 5.5))"
    std::string text() const;

private:
    const std::shared_ptr<SpriteWorld> world;
    const std::uint8_t slot;
    const std::string name;
};

}  // namespace vorex::script
