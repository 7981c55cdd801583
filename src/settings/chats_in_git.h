// ChatsInGit: which chats have worked in a repository. Git keeps their checkpoints by names that
// are made of the chats' ids, and earlier versions put them into the project itself. They stay
// there when somebody renames or copies its folder, and a clone has none.
#pragma once

#include <filesystem>
#include <set>
#include <string>

namespace brask {

// What the names of a chat's checkpoints begin with, with a slash behind it.
std::string checkpoint_names_of(const std::string& session_id);

class ChatsInGit {
 public:
  // Of the repository whose first working tree the directory is; none in any other.
  explicit ChatsInGit(const std::filesystem::path& directory);

  bool empty() const { return names_.empty(); }
  bool contains(const std::string& session_id) const {
    return names_.contains(checkpoint_names_of(session_id));
  }

 private:
  std::set<std::string> names_;
};

}  // namespace brask
