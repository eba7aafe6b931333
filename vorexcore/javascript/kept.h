// What JavaScript holds of the engine and can't look into: a grid's cells, a shape, a command, a step.
#pragma once
#include <js/TypeDecls.h>

#include <cstddef>
#include <memory>

#include "vorexcore/script/shapes.h"

namespace vorex::javascript {

struct Kept {
    GameValue value;
    std::unique_ptr<script::OwnShape> shape = {};
    std::size_t bytes = sizeof(Kept);        // what it counts towards the program's memory
    std::shared_ptr<const void> share = {};  // nothing to look into, but let go with the object
};

/// A new object that owns it. Null if there is no memory.
JSObject* keep(JSContext* js, Kept kept);
/// Null for any other object.
Kept* kept_in(JSObject* object);

}  // namespace vorex::javascript
