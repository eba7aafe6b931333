// The program's arrays that the layers of its tile maps are bound to.
//
// A program's grid is rows of cells, `grid(y, x)`; the runtime's has the column first.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/value/heap.h"
#include "vorexcore/value/value.h"

namespace vorex::basic2 {

struct GridBinding {
    Value grid;       // an array
    GameValue cells;  // the array that the map reads
    bool into;        // the map fills the grid; else it is drawn from it
};

/// Whoever uses it holds the engine's lock.
class GridBindings {
public:
    /// In place of those that the map had. Then every grid that a map fills gets its cells.
    void bind(Heap& heap, std::string map, std::vector<GridBinding> bindings);
    /// Gives the map what its grids hold now. One that no longer fits is left out.
    void hand_over(std::string_view map) const;

private:
    std::map<std::string, std::vector<GridBinding>, std::less<>> by_map;
};

}  // namespace vorex::basic2
