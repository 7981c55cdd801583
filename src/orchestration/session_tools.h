// The server's tools in the sessions of our own engine, without a server between.
#pragma once

#include <functional>
#include <memory>

#include "agent/turn/kernel_extension.h"
#include "orchestration/tool_host.h"

namespace brask {

// Makes the extension that gives a session these tools. The user is asked before one changes
// anything; a mode that only reads has only those that do so as well, and a session on another
// machine has none. The host has to outlive all of them.
std::function<std::shared_ptr<KernelExtension>()> session_tools(const ToolHost& host);

}  // namespace brask
