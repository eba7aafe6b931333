// The nine functions that the language has with any host.
#pragma once

namespace vorex::basic2 {

class Engine;
void attach_built_in_functions(Engine& engine);

}  // namespace vorex::basic2
