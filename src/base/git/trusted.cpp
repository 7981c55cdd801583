#include "base/git/trusted.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <set>
#include <system_error>
#include <utility>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

KeysOfUser& known_keys() {
  static auto& keys = *new KeysOfUser;
  return keys;
}

// Whether it is on the disk with the user's data. Another one may come with all that a stranger has
// written there.
bool is_on_own_disk(const Facts& file) {
  const Facts data = look_at(notes());
  return data.stx_mode == 0 ||
         (file.stx_dev_major == data.stx_dev_major && file.stx_dev_minor == data.stx_dev_minor);
}

// Another one at the same place has another, but not one that is renamed. On a disk that doesn't
// know when it was made it has one by its place.
std::string identity_of(const fs::path& place) {
  const Facts found = look_at(place);
  const bool has_birth = (found.stx_mask & STATX_BTIME) != 0;
  return std::to_string(found.stx_ino) + ' ' + std::to_string(found.stx_btime.tv_sec) + ' ' +
         (has_birth ? std::to_string(found.stx_btime.tv_nsec) : place.native());
}

// A repository that was brought back from a backup still has its other trees.
std::string name_of(const GitDirectories& git) {
  return sha256_hex(git.is_first() ? '\n' + identity_of(fs::canonical(git.own))
                                   : identity_of(git.top));
}

// Of what is noted of a folder that was left to strangers.
std::string name_at_strangers(const fs::path& folder) {
  return sha256_hex("strangers " + identity_of(folder));
}

// Whether it was written where it lies. What was unpacked or copied has an older time than that, or
// one that is still to come.
bool is_written_here(const Facts& file) {
  return file.stx_btime.tv_sec > 0 &&
         std::ranges::is_sorted(std::array{moment_of(file.stx_btime), moment_of(file.stx_mtime),
                                           moment_of(file.stx_ctime)});
}

// Whether git has committed or checked out something there since it got to that place: a copy has
// an older note of that.
bool has_worked_in(const fs::path& repository) {
  const fs::path log = repository / "logs/HEAD";
  const Facts file = look_at(log);
  if (!is_written_here(file) || !S_ISREG(file.stx_mode) || file.stx_nlink != 1 ||
      file.stx_uid != ::geteuid() || !is_on_own_disk(file)) {
    return false;
  }
  const std::string all = readable_file(log, 64 << 20).value_or("");
  const auto lines = split_lines(all);  // "{ids} {name} <{mail}> {seconds} {zone}\t{what}"
  std::string_view last = lines.empty() ? "" : lines.back();
  last = last.substr(0, last.find('\t'));
  const auto said = std::strtoll(last.data() + last.rfind('>') + 1, nullptr, 10);
  return look_at(repository).stx_btime.tv_sec <= said && said <= file.stx_mtime.tv_sec;
}

// The hooks and settings that somebody has unpacked there, as into a repository of the user's own,
// as they are noted at his yes. They may lie among its files.
std::vector<std::string> brought_to(const GitDirectories& git) {
  const fs::path settings = settings_directory(git.own) / "config";
  const auto hooks = git_setting(settings, "core", "hookspath").value_or(git.shared / "hooks");
  std::vector<fs::path> places = entries_in(git.top / hooks);
  std::erase_if(places, [](const fs::path& it) { return it.extension() == ".sample"; });
  places.insert(places.end(), {settings, git.shared / "config", git.own / "config.worktree"});
  for (const std::string& it : git_settings(settings, "include", "path")) {
    places.push_back(settings.parent_path() / it);
  }
  // A link may be new, and lead to what was unpacked.
  for (std::size_t i = places.size(); i > 0; --i) {
    places.push_back(fs::weakly_canonical(places[i - 1]));
  }
  std::vector<std::string> brought;
  for (const fs::path& it : places) {
    const Facts file = look_at(it);
    if (file.stx_mode == 0 || is_written_here(file)) continue;
    brought.push_back(sha256_hex(identity_of(it) + ' ' + std::to_string(file.stx_mtime.tv_sec) +
                                 ' ' + std::to_string(file.stx_mtime.tv_nsec)));
  }
  return brought;
}

// What could be noted nowhere else.
auto& known = *new Guarded<std::set<std::string>>;

bool is_noted(const std::string& name) {
  return known.lock()->contains(name) || (!notes().empty() && fs::exists(notes() / name));
}

void note(const std::string& name) {
  if (is_noted(name)) return;  // a new file waits for the disk
  const bool is_written =
      !notes().empty() &&
      attempt("git", "Somebody may be asked again whether he trusts a repository",
              [&] { create_file(notes() / name, "", kOwnerOnly); });
  if (!is_written) known.lock()->insert(name);
}

void forget(const std::string& name) {
  std::error_code is_locked;
  known.lock()->erase(name);
  fs::remove(notes() / name, is_locked);
}

std::array<fs::path, 3> folders_of(const GitDirectories& git) {
  return {fs::canonical(git.own), fs::canonical(git.shared), fs::canonical(git.top)};
}

bool is_at_strangers(const fs::path& folder) { return is_noted(name_at_strangers(folder)); }

bool is_among_strangers(fs::path folder) {
  while (folder.has_relative_path() && !is_at_strangers(folder)) folder = folder.parent_path();
  return folder.has_relative_path();
}

}  // namespace

bool has_begun_work(const GitDirectories& git) {
  return !is_of_another_tree(git) && is_noted(name_of(git));
}

void begin_work(const GitDirectories& git) {
  attempt("git", "Somebody may be asked whether he trusts " + git.top.native(), [&] {
    for (const fs::path& it : folders_of(git)) forget(name_at_strangers(it));
    std::ranges::for_each(brought_to(git), note);
    note(name_of(git));
  });
}

void leave_to_strangers(const std::vector<fs::path>& places) {
  for (const fs::path& it : places) note(name_at_strangers(it));
}

bool is_strange(const GitDirectories& git) try {
  const auto folders = folders_of(git);
  if (is_of_another_tree(git) || std::ranges::any_of(folders, is_at_strangers) ||
      !std::ranges::all_of(brought_to(git), is_noted)) {
    return true;
  }
  if (is_noted(name_of(git))) return false;
  // A folder that looks like one without a working tree may have come with a clone.
  if (git.own == git.top || !has_worked_in(folders[0]) ||
      std::ranges::any_of(folders, is_among_strangers)) {
    return true;
  }
  note(name_of(git));  // git forgets in time that it has worked there
  return false;
} catch (const fs::filesystem_error&) {
  return true;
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

std::optional<fs::path> strange_part(const fs::path& directory) {
  const auto git = nearest_repository(directory);
  if (!git) return std::nullopt;
  if (is_strange(*git)) return git->top;
  const auto parts = parts_of(directory);
  const auto strange = std::ranges::find_if(parts, is_strange);
  return strange == parts.end() ? std::nullopt : std::optional(strange->top);
}

bool trust(const fs::path& directory) {
  std::optional<fs::path> part = directory;
  for (; part; part = strange_part(directory)) {
    const auto git = nearest_repository(*part);
    if (!git || is_of_another_tree(*git)) return false;
    begin_work(*git);
    // What is written from one of its trees is in all of them.
    std::vector<fs::path> trees = linked_trees(git->shared);
    if (const auto first = first_tree(git->shared)) trees.push_back(*first);
    for (const fs::path& top : trees) begin_work(*named_directories(top));
    if (is_strange(*git)) return false;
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
