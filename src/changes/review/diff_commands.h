// Comparing texts, and changing them by what was compared.
#pragma once

#include "base/rpc/router.h"

namespace brask {

void add_diff_commands(Router& router);

}  // namespace brask
