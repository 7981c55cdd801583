// LoopbackAccess: who may call the tools over HTTP. A token says by itself on whose behalf it
// speaks, and only this process can make one.
#pragma once

#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "orchestration/server_tool.h"

namespace brask {

// For any number of tasks. Its tokens are worth nothing to the next process.
class LoopbackAccess {
 public:
  LoopbackAccess();

  // For all that works in a directory of this machine, or for one session there. Nothing when there
  // is no such directory, or the path isn't plain.
  std::optional<std::string> token(std::string_view root,
                                   const std::optional<std::string>& session = {}) const;
  // Nothing for a token that isn't ours.
  std::optional<ToolCaller> caller(std::string_view token) const;

 private:
  std::string signature(std::string_view tag, std::string_view payload) const;

  const Secret key_;
};

// The absolute path of something that exists, without links. Nothing for a path with "..", which
// may lead elsewhere than it says.
std::optional<std::filesystem::path> canonical_root(std::string_view path);

}  // namespace brask
