// What tools share that change files.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"

namespace brask {

// The permission to write the file that a call names.
std::vector<PermissionIntent> write_intent(const Json& arguments);

// Tells whoever keeps checkpoints what a file held and what it holds now; nothing stands
// for no file. The change stands: no failure and no cancelling gets out of here.
void record_mutation(const ToolCtx& context, const std::string& path,
                     std::optional<std::string_view> before, std::optional<std::string_view> after);

// What a file holds, if it can be read.
std::optional<std::string> previous_content(const ToolCtx& context, const std::string& path);

}  // namespace brask
