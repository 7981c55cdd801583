#include "changes/git/in_the_way.h"

#include <filesystem>
#include <optional>

#include "base/containers/add_once.h"
#include "base/files/read_file.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/trusted.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

fs::file_type type_of(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type();
}

// As the file is in a working tree.
std::string coming_text(const std::string& top, const RawChange& file) {
  return git_bytes(
      top, {"cat-file", "--filters", "--path=" + std::string(file.path), std::string(file.id)},
      {.changes = true});  // Git LFS may have to fetch it
}

// What stands at the path, or where the link there leads; nothing when that is no file.
std::optional<std::string> text_at(const fs::path& path) {
  const auto type = type_of(path);
  if (type == fs::file_type::symlink) return fs::read_symlink(path);
  return type == fs::file_type::regular ? readable_file(path) : std::nullopt;
}

}  // namespace

std::vector<std::string> unknown_in_the_way(const std::string& top, std::string_view changes) {
  const fs::path root = top;
  const auto is_unknown = [&](const fs::path& path) {
    return !git_bytes(top, {"ls-files", "--others"}, {.paths = {path}}).empty();
  };
  std::vector<std::string> names;
  for (const RawChange& it : raw_changes(changes)) {
    const std::string path(it.path);
    if (it.mode == "160000") {
      const auto inner = named_directories(root / path);
      const bool is_there = inner && inner->top == root / path;
      if (is_there && strange_part(inner->top)) add_once(names, to_utf8(path));
      continue;
    }
    if (it.old_mode != it.kNone) continue;
    // A file may also stand where git needs a directory, and the other way round.
    for (fs::path at = path; !at.empty(); at = at.parent_path()) {
      const auto type = type_of(root / at);
      if (type == fs::file_type::not_found) continue;
      const bool is_itself = at == path;
      if (type == fs::file_type::directory && !is_itself) break;
      if (is_unknown(at) && !(is_itself && text_at(root / at) == coming_text(top, it))) {
        add_once(names, to_utf8(at.native()));
      }
      break;
    }
  }
  return names;
}

}  // namespace brask
