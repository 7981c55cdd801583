#include "settings/chats_in_git.h"

#include <string_view>

#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kCheckpoints = "refs/brask/checkpoints/";
constexpr std::size_t kLargestPackedNames = 64 << 20;

}  // namespace

std::string checkpoint_names_of(const std::string& session_id) {
  return std::string(kCheckpoints) + sha256_hex(session_id, 16) + "/";
}

ChatsInGit::ChatsInGit(const fs::path& directory) {
  const auto git = git_directories(directory);
  if (!git || git->top != directory || !git->is_first()) return;
  for (const fs::path& chat : entries_in(git->shared / kCheckpoints)) {
    names_.insert(std::string(kCheckpoints) + chat.filename().string() + "/");
  }
  // Now and then git puts all names into one file.
  const std::string packed =
      readable_file(git->shared / "packed-refs", kLargestPackedNames).value_or("");
  for (std::size_t at = 0; (at = packed.find(kCheckpoints, at)) != packed.npos;) {
    const std::size_t end = packed.find('/', at + kCheckpoints.size());
    if (end == packed.npos) break;
    names_.insert(packed.substr(at, end + 1 - at));
    at = end;
  }
}

}  // namespace brask
