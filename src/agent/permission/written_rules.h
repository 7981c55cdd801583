// check_written_rules: permission rules as somebody is about to save them.
#pragma once

#include "base/json/json.h"

namespace brask {

// A guard that nobody obeys looks like one all the same. So a rule for a tool that nobody has, or
// one beside the list in which rules stand, throws a Failure that names it. Tools of MCP servers
// come and go. `document` is the whole of the settings.
void check_written_rules(const Json& document);

}  // namespace brask
