// The agents that take part in a code review, as the application presents them.
#pragma once

#include "base/rpc/router.h"

namespace brask {

void add_review_team_commands(Router& router);

}  // namespace brask
