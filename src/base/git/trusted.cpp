#include "base/git/trusted.h"

#include <sys/stat.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/private_directory.h"
#include "base/files/replace_file.h"
#include "base/git/brought_programs.h"
#include "base/git/git_index.h"
#include "base/log/attempt.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path("/dev/null");  // nothing is there
  return directory;
}

// Another one at the same place has another, but not one that is renamed. On a disk that doesn't
// know when it was made it has one by its place.
std::string name_of(const fs::path& place) {
  const Facts found = look_at(place);
  const bool has_birth = (found.stx_mask & STATX_BTIME) != 0;
  return sha256_hex('\n' + std::to_string(found.stx_ino) + ' ' +
                    std::to_string(found.stx_btime.tv_sec) + ' ' +
                    (has_birth ? std::to_string(found.stx_btime.tv_nsec) : place.native()));
}

std::optional<fs::path> strange_one(const std::vector<GitDirectories>& parts, ItsPrograms runs) {
  std::vector<GitSetting> users;
  for (const GitDirectories& it : parts) {
    const auto has_any = [&] {
      return brings_programs(it, runs) || user_names_any(it, runs, users);
    };
    if (is_of_another_tree(it) || (!has_yes(it) && has_any())) return it.top;
  }
  return std::nullopt;
}

}  // namespace

bool has_yes(const GitDirectories& git) {
  std::error_code is_missing;
  std::string place = fs::weakly_canonical(git.shared, is_missing);
  // Submodules lie in the repository to which they belong, or with one of its linked trees.
  for (std::size_t end = place.size(); end != place.npos;
       end = std::min(place.rfind("/modules/"), place.rfind("/worktrees/"))) {
    place.resize(end);
    if (fs::exists(notes() / name_of(place), is_missing)) return true;
  }
  return false;
}

bool is_strange(const GitDirectories& git, ItsPrograms runs) {
  return strange_one({git}, runs).has_value();
}

std::vector<GitDirectories> parts_of(const fs::path& directory) {
  std::vector<GitDirectories> parts;
  if (const auto git = nearest_repository(directory)) parts.push_back(*git);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const GitDirectories git = parts[i];
    if (is_of_another_tree(git)) continue;
    for (const std::string& name : submodules_in(git.own)) {
      // Whoever has written an index can name any place, but git goes behind no link.
      const fs::path place = git.top / fs::path(name).relative_path();
      const auto part = nearest_repository(place);
      if (part && part->top == place) parts.push_back(*part);
    }
  }
  return parts;
}

std::optional<fs::path> strange_part(const fs::path& directory, ItsPrograms runs) {
  return strange_one(parts_of(directory), runs);
}

bool trust(const fs::path& directory) {
  const auto parts = parts_of(directory);
  for (const GitDirectories& git : parts) {
    if (is_of_another_tree(git)) return false;
    if (!has_yes(git)) create_file(notes() / name_of(fs::canonical(git.shared)), "", kOwnerOnly);
  }
  return !parts.empty();
}

KeysOfUser& keys_of_user() {
  static auto& keys = *new KeysOfUser;
  return keys;
}

void keep_trust_in(const fs::path& directory, KeysOfUser keys) {
  keys_of_user() = std::move(keys);
  notes() = directory;
  attempt("git", "Nobody notes which repositories are trusted",
          [&] { make_private_directory(directory); });
}

}  // namespace brask
