// is_call_in_words: models that a server doesn't understand write calls of tools into their
// answers, where nothing runs them.
#pragma once

#include <string_view>

#include "agent/turn/tool_catalog.h"

namespace brask {

// Whether the answer ends in a call of one of these tools, as JSON or between the marks that some
// models use.
bool is_call_in_words(std::string_view answer, const ToolCatalog& tools);

}  // namespace brask
