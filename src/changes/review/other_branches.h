// OtherBranches: where edits are that the branch which is checked out doesn't have.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <span>
#include <string>

#include "agent/tool.h"

namespace brask {

class OtherBranches {
 public:
  // Those that the working tree has been on since that time.
  OtherBranches(std::filesystem::path top, std::uint64_t since_ms);

  // The one that has got any of these edits of a file. Empty when none has, or git can't tell.
  std::string with(const std::string& path, std::span<const FileMutation> edits) const;

 private:
  const std::filesystem::path top_;
  std::map<std::string, std::string> forks_;  // by names: where each has left the current branch
};

}  // namespace brask
