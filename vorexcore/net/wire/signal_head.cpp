/*
 * Ties the head's name to field 1 and its target to 2.
 */
#include "vorexcore/net/wire/signal_head.h"
#include "vorexrecord/table.h"

namespace vorex {

using namespace record;

TABLE(SignalHead, FIELD(name, 1), FIELD(target, 2));

}  // namespace vorex
