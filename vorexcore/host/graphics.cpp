#include "vorexcore/host/graphics.h"

namespace vorex {

bool send_graphics(Call&, GfxCommand) { return true; }

}  // namespace vorex
