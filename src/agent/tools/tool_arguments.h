// What tools share in reading their arguments, which may be any JSON.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"
#include "base/json/first_member.h"
#include "base/json/record.h"
#include "base/text/fill_in.h"

namespace brask {

// Throws ToolError: the arguments are no good.
[[noreturn]] void refuse(const std::string& message);

// The arguments as a record. Throws ToolError where they are none.
template <class Record>
Record read_arguments(const Json& arguments, std::string_view tool) {
  try {
    return from_json<Record>(arguments);
  } catch (const JsonError& error) {
    refuse(fill_in("invalid {} input: {}", tool, error.what()));
  }
}

// "path", or "file_path" when there is no "path" at all. Nothing unless it is a text.
std::optional<std::string_view> path_argument(const Json& arguments);

// The same as it is meant; see meant_path(). Throws ToolError when nothing is left.
std::string required_path(const Json& arguments, std::string_view tool, const ToolCtx& context);

// A number of things to give, from 1 to `most`; `usual` unless it is a whole number from 0.
std::uint64_t count_argument(const Json& arguments, std::string_view name, std::uint64_t usual,
                             std::uint64_t most);

// What the model reads when a search in a workspace has given up.
inline constexpr std::string_view kSearchGaveUp =
    "the project has too many files: not all were looked at. Search in one `path`";

// Gives the result of `work`. What the workspace can't do is an error of the tool, which
// begins with what it was about.
auto in_workspace(const std::string& about, auto work) {
  try {
    return work();
  } catch (const WorkspaceError& error) {
    throw ToolError(ToolError::Kind::failed, about + ": " + error.what());
  }
}

}  // namespace brask
