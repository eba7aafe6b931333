// What natives for files and for databases share.
#pragma once
#include <string_view>

#include "vorexbasic/vm/host_call.h"
#include "vorexcore/exec/files.h"

namespace vorex::basic2 {

/// The first argument as the number of a file or a database; refuses the call for anything else.
HandleNumber basic2_file_handle_arg(const HostCall& call, std::string_view statement);

}  // namespace vorex::basic2
