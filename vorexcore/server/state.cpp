#include "vorexcore/server/state.h"

#include "vorexcore/slots/net_manager.h"

namespace vorex {

std::shared_ptr<NetManager> ServerState::current_net_manager() const {
    return std::dynamic_pointer_cast<NetManager>(net_manager.get());
}

}  // namespace vorex
