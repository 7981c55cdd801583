// check_rule: permission rules as somebody is about to save them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// A guard that nobody obeys looks like one all the same. So a rule for a tool that nobody has
// throws a Failure that names it, and so does a pattern for files that nobody can read. Tools of
// MCP servers come and go.
void check_rule(std::string_view action, std::string_view resource);

// What check_rule() says of the rules in the settings, and what stands beside the lists of rules,
// where nobody reads it. `document` is the whole of the settings.
std::vector<std::string> faults_in_rules(const Json& document);

}  // namespace brask
