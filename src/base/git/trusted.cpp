#include "base/git/trusted.h"

#include <sys/stat.h>

#include <algorithm>
#include <set>
#include <system_error>
#include <utility>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/private_directory.h"
#include "base/files/replace_file.h"
#include "base/git/brought_programs.h"
#include "base/git/git_index.h"
#include "base/log/attempt.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// For a process without a place for notes.
auto& said_yes = *new Guarded<std::set<std::string>>;

KeysOfUser& known_keys() {
  static auto& keys = *new KeysOfUser;
  return keys;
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

std::string real_place(const GitDirectories& git) {
  std::error_code is_missing;
  return fs::weakly_canonical(git.shared, is_missing);
}

void note_yes(const GitDirectories& git) {
  if (has_yes(git)) return;
  const std::string name = name_of(real_place(git));
  if (notes().empty()) {
    said_yes.lock()->insert(name);
  } else {
    create_file(notes() / name, "", kOwnerOnly);
  }
}

}  // namespace

bool has_yes(const GitDirectories& git) {
  // Submodules lie in the repository to which they belong, or with one of its linked trees.
  std::string place = real_place(git);
  for (std::size_t end = place.size(); end != place.npos;
       end = std::min(place.rfind("/modules/"), place.rfind("/worktrees/"))) {
    place.resize(end);
    const std::string name = name_of(place);
    if (notes().empty() ? said_yes.lock()->contains(name) : fs::exists(notes() / name)) return true;
  }
  return false;
}

bool is_strange(const GitDirectories& git, ItsPrograms runs) {
  return is_of_another_tree(git) || (!has_yes(git) && brings_programs(git, runs));
}

std::vector<GitDirectories> parts_of(const fs::path& directory) {
  std::vector<GitDirectories> parts;
  std::set<fs::path> seen;  // whoever has written an index can name any place
  std::vector<fs::path> places = {directory};
  while (!places.empty()) {
    const auto git = nearest_repository(places.back());
    places.pop_back();
    if (!git || !seen.insert(git->top).second) continue;
    parts.push_back(*git);
    if (is_of_another_tree(*git)) continue;
    for (const std::string& name : submodules_in(git->own)) {
      std::error_code error;
      const fs::path place = git->top / name;
      // Git goes behind no link. One that lies elsewhere is no part.
      const bool is_there = is_within(place, git->top) && fs::canonical(place, error) == place;
      if (is_there && fs::exists(place / ".git", error)) places.push_back(place);
    }
  }
  return parts;
}

std::optional<fs::path> strange_part(const fs::path& directory, ItsPrograms runs) {
  for (const GitDirectories& part : parts_of(directory)) {
    if (is_strange(part, runs)) return part.top;
  }
  return std::nullopt;
}

bool trust(const fs::path& directory) {
  std::optional<fs::path> part = directory;
  for (; part; part = strange_part(directory)) {
    const auto git = nearest_repository(*part);
    if (!git || is_of_another_tree(*git)) return false;
    note_yes(*git);
  }
  return true;
}

void keep_trust_in(const fs::path& directory, KeysOfUser keys) {
  known_keys() = std::move(keys);
  attempt("git", "Nobody notes which repositories are trusted", [&] {
    make_private_directory(directory);
    notes() = directory;
  });
}

const KeysOfUser& keys_of_user() { return known_keys(); }

}  // namespace brask
