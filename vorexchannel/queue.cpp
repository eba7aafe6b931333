#include "vorexchannel/queue.h"

namespace vorex {

std::string_view to_text(ChannelError error) {
    switch (error) {
        case ChannelError::None: return "";
        case ChannelError::Send: return "sending on a closed channel";
        case ChannelError::Receive: return "receiving on a closed channel";
        case ChannelError::Full: return "the channel is full";
        case ChannelError::Empty: return "nothing arrived in time";
        case ChannelError::Stopped: return "the program was stopped";
    }
    return "";
}

}  // namespace vorex
