// check_written_rules: permission rules as somebody is about to save them.
#pragma once

#include <string_view>

#include "base/json/json.h"

namespace brask {

// A guard that nobody obeys looks like one all the same. So a rule for a tool that nobody has
// throws a Failure that names it, and so does a pattern for files that nobody can read. Tools of
// MCP servers come and go.
void check_rule(std::string_view action, std::string_view resource);

// The same for all rules in the settings, and for those beside the lists in which rules stand.
// `document` is the whole of the settings.
void check_written_rules(const Json& document);

}  // namespace brask
