// Making the output of a tool fit into a conversation.
#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>

#include "agent/tool.h"

namespace brask {

struct CutOutput {
  std::size_t original_characters;
  std::size_t kept_characters;
};

// Cuts the output to so many characters, if it is longer. With a session's directory the
// whole text is kept there first, so that the model can look it up.
std::optional<CutOutput> bound_tool_output(ToolOutput& output, std::size_t limit,
                                           const std::optional<std::filesystem::path>& session);

// Whether the call failed, also where the tool says so only in its text.
bool is_failure(const ToolOutput& output);

}  // namespace brask
