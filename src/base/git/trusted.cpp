#include "base/git/trusted.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <set>
#include <string_view>
#include <system_error>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/change_time.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// Whether the address of a remote is a server, or a place of the user's. A folder that came along
// with the repository may be one with hooks.
bool is_elsewhere(std::string url, const std::string& project) {
  const std::size_t colon = url.find_first_of(":/");
  if (url.starts_with("file://")) {
    url.erase(0, 7);
  } else if (colon != url.npos && url[colon] == ':') {
    return !url.substr(colon).starts_with("::");
  }
  return url.starts_with('/') && !url.starts_with("/proc/") &&
         !is_within(fs::path(url).lexically_normal(), project);
}

// Whether a setting in a file with that text can neither name a program nor lead elsewhere.
bool is_harmless(const std::string& name, const std::string& value, const fs::path& file,
                 const std::string& text) {
  constexpr std::string_view kAlways =
      " auto autocrlf autosetuprebase autosetupremote autostash bare braskstart default email eol "
      "fetch ff filemode gh-resolved github-pr-owner-number gpgsign ignorecase logallrefupdates "
      "merge name objectformat packrefs preciousobjects precomposeunicode prune rebase "
      "repositoryformatversion safecrlf signingkey sparse sparsecheckout sparsecheckoutcone "
      "symlinks tagopt vscode-merge-base worktreeconfig ";
  if (name == "url")
    return is_elsewhere(value, file.native().substr(0, file.native().find("/.git/")));
  // Where it has no such remote git takes the name for a folder.
  if (name == "remote" || name == "pushdefault")
    return value == "." || text.find("[remote \"" + value + "\"]\n\turl = ") != text.npos;
  // In a tree that is set apart.
  if (name == "excludesfile") return value == file.parent_path() / "ignored";
  return kAlways.find(" " + name + " ") != kAlways.npos;
}

std::vector<std::string> odd_settings(const fs::path& file) {
  const std::string text = readable_file(file, 1 << 20).value_or("");
  std::error_code error;
  if (text.empty() && fs::file_size(file, error) != 0 &&
      fs::exists(fs::symlink_status(file, error)))
    return {"Git may read it all the same"};
  std::vector<std::string> odd;
  std::string_view section;
  for (std::string_view line : split_lines(text)) {
    const std::string_view whole = line = trim(line);
    if (line.starts_with('[') && line.find(']') + 1 == line.size()) {
      section = line;
    } else if (!line.empty()) {
      const std::string name = to_lower(trim(take_until('=', line)));
      if (whole.ends_with('\\') || !is_harmless(name, without_git_quotes(line), file, text))
        odd.push_back(std::string(section).append(whole));
    }
  }
  return odd;
}

std::int64_t nanoseconds(const struct timespec& moment) {
  return moment.tv_sec * 1'000'000'000 + moment.tv_nsec;
}

// Folders of data, and what we keep there.
bool is_passed_over(const fs::path& name) { return name == "objects" || name == kApart; }

// What git obeys in a repository, as far as "git clone" never brings it from a server.
struct Obeyed {
  std::set<std::string> things;
  // When the last of them got there that wasn't written there: what was unpacked is as old as in
  // its archive. But links have no age in some.
  std::int64_t brought = 0;

  void add(const fs::path& from, std::string thing) {
    constexpr std::int64_t kMoment = 2'000'000'000;
    things.insert(std::move(thing));
    struct stat status = {};
    ::lstat(from.c_str(), &status);
    const std::int64_t changed = nanoseconds(status.st_ctim);
    if (S_ISLNK(status.st_mode) || std::abs(changed - nanoseconds(status.st_mtim)) > kMoment)
      brought = std::max(brought, changed);
  }

  void add_settings(const fs::path& file) {
    for (std::string& line : odd_settings(file)) add(file, std::move(line));
  }

  void add_text(const fs::path& file) {
    std::error_code error;
    if (file.extension() == ".sample" || !fs::is_regular_file(file, error)) return;
    const auto text = readable_file(file, 1 << 20);
    if (text != "")
      add(file, file.filename().native() + (text ? *text : std::to_string(change_time(file))));
  }

  void look_into(const fs::path& directory) {
    std::error_code error;
    if (fs::exists(directory / "objects", error)) {  // also one of a submodule
      for (const char* name : {"config", "config.worktree"}) add_settings(directory / name);
      for (const char* name : {"alternates", "http-alternates"})
        add_text(directory / "objects/info" / name);
      for (const char* name : {"hooks", "remotes", "branches"}) {
        for (const fs::path& file : entries_in(directory / name)) add_text(file);
      }
    }
    for (fs::directory_iterator at(directory, error), end; !error && at != end;
         at.increment(error)) {
      std::error_code unknown;
      if (at->is_symlink(unknown) || at->is_fifo(unknown)) {
        add(*at, "link " + fs::read_symlink(*at, unknown).native());
      } else if (at->is_directory(unknown) && !is_passed_over(at->path().filename())) {
        look_into(*at);
      }
    }
  }
};

Obeyed obeyed_in(const GitDirectories& git) {
  Obeyed all;
  all.look_into(git.shared);
  all.add_settings(git.own / "config.worktree");
  all.add_text(git.own / "MERGE_RR");  // names files that "git commit" writes
  if (git.is_apart()) all.add_settings(settings_directory(git.own) / "config");
  if (!submodules_in(git.own)) all.add(git.own / "index", "index");
  return all;
}

// Another one at the same place has another.
std::string identity(const GitDirectories& git) {
  struct statx status = {};
  ::statx(AT_FDCWD, git.own.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return (git.own == git.top / ".git" ? "" : git.top.native()) + '\n' +
         std::to_string(status.stx_ino) + ' ' + std::to_string(status.stx_btime.tv_sec);
}

// One that has come to obey more has another name.
std::string name_of(const GitDirectories& git, const Obeyed& obeyed) {
  std::string all = identity(git);
  if (git.own != git.shared) all += '\n' + git.shared.native();
  for (const std::string& thing : obeyed.things) all += '\n' + thing;
  return sha256_hex(all);
}

// Whether git has worked with the files there since the moment.
bool has_worked(const GitDirectories& git, const std::string& name, std::int64_t since) {
  static auto& known = *new ReadOnce<bool>(1000);
  const auto index = json_file_stamp(git.own / "index");
  if (!index || index->modified < since || index->modified > index->changed) return false;
  return known.get(name + git.top.native(), index, [&] {
    bool is_known = false;
    visit_index(git.own, [&](const IndexedFile& it) {
      const std::string file = git.top.native() + '/' + it.name;
      struct stat status;
      std::error_code error;
      // Whoever has got a copy of another repository here knows the moments of its files.
      is_known = it.changed.nanoseconds != 0 && ::lstat(file.c_str(), &status) == 0 &&
                 nanoseconds(status.st_ctim) ==
                     nanoseconds({it.changed.seconds, it.changed.nanoseconds}) &&
                 is_within(fs::canonical(fs::path(file).parent_path(), error), git.top) && !error;
      return !is_known;
    });
    return is_known;
  });
}

// Whether it has no other working trees, and begins nothing that somebody would go on with.
bool is_as_cloned(const GitDirectories& git) {
  std::error_code error;
  const auto has = [&](const char* name) { return fs::exists(git.own / name, error); };
  return git.own == git.shared && (git.own == git.top / ".git" || git.own == git.top) &&
         !has("worktrees") && !has("rebase-apply") && !has("rebase-merge") && !has("sequencer") &&
         fs::is_directory(git.own / "objects", error) &&
         fs::is_directory(git.own / "refs", error) &&  // or git would look for one further up
         readable_file(git.own / "HEAD", 1 << 10).value_or("").starts_with("ref: refs/");
}

bool is_named_by_the_user(const fs::path& place, std::int64_t since) {
  return std::ranges::any_of(users_git_settings(), [&](const fs::path& file) {
    const auto stamp = json_file_stamp(file);
    return stamp && stamp->changed >= since &&
           std::ranges::any_of(git_settings(file, "safe", "directory"), [&](const auto& named) {
             return named == "*" || directory_without_slashes(named) == place.native();
           });
  });
}

GitDirectories without_links(const GitDirectories& git) {
  return {fs::canonical(git.top), fs::canonical(git.own), fs::canonical(git.shared)};
}

auto& known = *new Guarded<std::set<std::string>>;

bool is_noted(const std::string& name) {
  std::error_code error;
  return known.lock()->contains(name) || (!notes().empty() && fs::exists(notes() / name, error));
}

// Whether an earlier version has noted it, which looked only at some of what git obeys.
bool was_noted(const GitDirectories& git, std::int64_t since) {
  std::string all = identity(git);
  for (const fs::path& hook : entries_in(git.shared / "hooks")) {
    if (hook.extension() == ".sample") continue;
    all += '\n' + hook.filename().native() + ' ' + std::to_string(change_time(hook));
  }
  for (const fs::path& file : {git.shared / "config", git.own / "config.worktree"}) {
    for (const std::string& line : odd_settings(file)) all += '\n' + line;
  }
  const auto stamp = json_file_stamp(notes() / sha256_hex(all + '\n'));
  return stamp && stamp->modified >= since;
}

void note(const GitDirectories& git, const Obeyed& obeyed) {
  // Git also works in the folder that all working trees share.
  const GitDirectories alone{git.shared, git.shared, git.shared};
  for (const std::string& name :
       {name_of(git, obeyed), name_of(alone, git.own == git.shared ? obeyed : obeyed_in(alone))}) {
    known.lock()->insert(name);
    if (notes().empty()) continue;
    attempt("git", "Somebody may be asked again whether he trusts " + git.top.native(),
            [&] { create_file(notes() / name, "", kOwnerOnly); });
  }
}

// Git has submodules inside of the repository around them, and links working trees to it. They are
// trusted with it as long as they obey no more.
bool is_part_of_trusted(const GitDirectories& git, const Obeyed& obeyed) {
  const std::size_t inside = git.own.native().find("/.git/");
  const fs::path whole =
      inside == std::string::npos ? git.shared : fs::path(git.own.native().substr(0, inside + 5));
  if (whole == git.own || (linked_top(git.own) != git.top && first_tree(git.own) != git.top))
    return false;
  const GitDirectories first{whole.filename() == ".git" ? whole.parent_path() : whole, whole,
                             whole};
  return is_trusted(first) && std::ranges::includes(obeyed_in(first).things, obeyed.things);
}

}  // namespace

bool is_trusted(const GitDirectories& named) try {
  const GitDirectories git = without_links(named);
  // Else it would pass for a part of another one.
  if (git.own != git.shared && git.own.parent_path() != git.shared / "worktrees") return false;
  const Obeyed obeyed = obeyed_in(git);
  const std::string name = name_of(git, obeyed);
  if (is_noted(name)) return true;
  if (!has_worked(git, name, obeyed.brought) && !(obeyed.things.empty() && is_as_cloned(git)) &&
      !is_part_of_trusted(git, obeyed) && !was_noted(git, obeyed.brought) &&
      !is_named_by_the_user(git.top, obeyed.brought)) {
    return false;
  }
  note(git, obeyed);
  return true;
} catch (const std::exception&) {
  return false;  // it can't be read, and so git can do nothing there either
}

std::optional<fs::path> strange_part(const GitDirectories& git, const fs::path& trusted) {
  std::error_code unknown;
  const fs::path own = fs::canonical(git.own, unknown);
  // What lies in a trusted one was looked at together with that.
  const bool is_inside = is_within(own, trusted / "modules") &&
                         std::ranges::none_of(own.lexically_relative(trusted), is_passed_over);
  const auto parts = submodules_in(git.own);
  if (!(is_inside && parts) && !is_trusted(git)) return git.top;
  for (const std::string& name : parts.value_or(std::vector<std::string>())) {
    std::error_code error;
    const fs::path place = git.top.native() + '/' + name;
    const bool is_real = fs::canonical(place, error) == place;  // git goes behind no link
    const auto inner = is_real ? named_directories(place) : std::nullopt;
    if (!inner || inner->top != place) continue;
    if (auto strange = strange_part(*inner, is_inside ? trusted : own)) return strange;
  }
  return std::nullopt;
}

bool keep_trust_in(const fs::path& directory, bool makes_it) {
  std::error_code error;
  const bool is_new = !fs::exists(directory, error);
  if (is_new && !makes_it) return false;
  attempt("git", "Nobody notes which repositories are trusted", [&] {
    make_private_directory(directory);
    notes() = directory;
  });
  return is_new;
}

void trust(const fs::path& directory) {
  attempt("git", "Somebody may be asked whether he trusts " + directory.native(), [&] {
    const fs::path place = fs::canonical(directory);
    const auto around = fs::exists(place / "HEAD")
                            ? std::optional(GitDirectories{place, place, place})
                            : named_directories(place);
    if (around) note(without_links(*around), obeyed_in(without_links(*around)));
  });
}

}  // namespace brask
