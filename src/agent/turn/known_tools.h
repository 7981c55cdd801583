// What a model has been told of deferred tools. Their list stands in front of the whole
// conversation, so a service would read all of that anew whenever it changed. It stays as it was
// when the conversation began, or was summed up, and later messages tell what has come and gone
// since. The history keeps both.
#pragma once

#include <string>

#include "agent/history/session_tree.h"
#include "agent/turn/tool_set.h"

namespace brask {

// Has the tools described as the conversation knows them, in this mode. Gives what the model has to
// be told with the next message, which is then noted; empty when there is nothing.
std::string tell_tools(SessionTree& history, ToolSet& tools, const std::string& mode);

// The list is made anew, since what was told of the tools has been summed up.
void list_tools_anew(SessionTree& history, ToolSet& tools, const std::string& mode);

}  // namespace brask
