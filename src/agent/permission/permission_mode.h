// What the user has said of a chat as a whole.
#pragma once

#include <array>

namespace brask {

enum class DaemonPermissionMode { ask, auto_approve, full_access, read_only };
constexpr auto words(DaemonPermissionMode) {
  return std::array{"ask", "auto_approve", "full_access", "read_only"};
}

}  // namespace brask
