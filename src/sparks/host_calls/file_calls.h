// "fs.readFile" and its like.
#pragma once

#include "sparks/host_calls/host_call.h"

namespace brask {

Json call_files(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params);

}  // namespace brask
