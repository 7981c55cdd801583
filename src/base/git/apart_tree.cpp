#include "base/git/apart_tree.h"

#include <fcntl.h>

#include <algorithm>
#include <optional>
#include <set>
#include <string_view>

#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/files_back.h"
#include "base/git/git_setting.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/git/trusted.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What git writes into "commondir" of a linked tree.
constexpr std::string_view kCommon = "../..\n";

constexpr std::size_t kLargest = 1 << 20;

// When the last entry goes from the log of a stash, git removes that stash, and the shared one with
// it if that is packed. This entry stays: it names no commit, so git neither shows nor drops it.
std::string no_entry(const std::string& commit) {
  const std::string none(commit.size(), '0');
  return none + " " + none + " nobody <nobody> 0 +0000\tNothing\n";
}

// Without a "gc" in this tree: it would take the stash of the others for garbage.
constexpr std::string_view kOwnSettings =
    "[extensions]\n\tpreciousObjects = true\n[gc]\n\tauto = 0\n\tpackRefs = false\n";

struct Places {
  fs::path own, shared;
  // Not in `own`: with its links it would contain itself, and whoever follows links, such as "zip",
  // would copy the repository without end.
  fs::path apart = shared / kApart / own.filename();
  fs::path settings = apart / "config";
  fs::path known_settings = apart / "config.shared";  // what `settings` has of the shared ones
  fs::path ignored = apart / "ignored";  // what git ignores by the user's own rules, and by ours
  fs::path stash = apart / "refs/stash";
  // For everybody else's git this is the log of a reference, so it keeps what is parked here when
  // it removes garbage, also after the tree is gone.
  fs::path logs = shared / "logs/refs" / apart.lexically_relative(shared);
  fs::path stash_log = logs / "stash";
};

// What a link leads to isn't ours. The folder of all logs may be one, and the user's.
fs::path logs_of_apart(const fs::path& shared) { return own_place(shared / "logs/refs", kApart); }

Places places_of(const GitDirectories& git) {
  Places at{fs::canonical(git.own), fs::canonical(git.shared)};
  own_place(at.shared, at.stash.parent_path().lexically_relative(at.shared));
  own_place(logs_of_apart(at.shared), at.own.filename());
  return at;
}

std::string first_line(const fs::path& file) {
  const auto text = read_file(file, kLargest);
  return text ? std::string(trim(*text)) : "";
}

void add_link(const fs::path& at, const fs::path& target) {
  if (fs::exists(fs::symlink_status(at))) return;
  fs::create_symlink(target.lexically_relative(at.parent_path()), at);
}

std::set<fs::path> folders_in(const fs::path& directory) {
  std::set<fs::path> names;
  if (!fs::exists(directory)) return names;
  for (const auto& entry : fs::directory_iterator(directory)) {
    if (entry.is_directory()) names.insert(entry.path().filename());
  }
  return names;
}

// When the branch of the first tree gets another name from here, git writes that into the HEAD of
// the first tree, but takes the link for it.
void follow_renamed_branch(const Places& at) {
  const fs::path head = at.apart / "HEAD";
  if (!fs::is_regular_file(fs::symlink_status(head))) return;
  std::string branch = first_line(head);
  const bool is_gone =
      !run_git(at.shared, {"rev-parse", "--verify", "--quiet", "HEAD"}).status.success();
  if (is_gone && branch.starts_with("ref: ")) {
    git_bytes(at.shared, {"symbolic-ref", "HEAD", branch.substr(5)}, {.changes = true});
  }
  fs::remove(head);
}

// A backup that has followed the links brings back copies of all, and what is committed there would
// be nowhere else. The files of the tree have what its branch lacks then.
void replace_copies(const Places& at) {
  const fs::path objects = at.apart / "objects";
  if (!fs::is_directory(fs::symlink_status(objects))) return;
  for (const auto& entry : fs::recursive_directory_iterator(objects)) {
    const fs::path kept =
        own_place(at.shared, "objects" / entry.path().lexically_relative(objects));
    if (entry.is_directory()) {
      fs::create_directories(kept);
    } else if (!fs::exists(kept)) {
      fs::create_hard_link(entry.path(), kept);
    }
  }
  for (const fs::path& name : folders_in(at.logs)) fs::remove_all(at.logs / name);
  // The objects go last: as long as they are there, whoever comes after a crash begins anew.
  for (const fs::path& it : entries_in(at.apart)) {
    if (it != objects) fs::remove_all(it);
  }
  fs::remove_all(at.apart);
}

// The log of the stash stood among git's files of the tree, and went with them.
void move_log(const Places& at) {
  const fs::path before = at.own / "logs/refs/worktree", link = at.apart / "logs/refs";
  if (!fs::exists(before / "stash") || fs::exists(at.stash_log)) return;
  fs::create_directories(at.logs);
  fs::rename(before / "stash", at.stash_log);
  fs::remove(link);
  fs::remove_all(before);
}

// All that git looks for there and that isn't set apart. What is made later, for instance by the
// first "git fetch", is linked when somebody looks after the tree.
void add_links(const Places& at) {
  fs::create_directories(at.apart);
  // Without its place Git LFS would keep files where they go with the tree.
  for (const char* name : {"info", "hooks", "lfs"}) fs::create_directories(at.shared / name);
  for (const char* name : {"HEAD", "packed-refs", "shallow"}) {
    add_link(at.apart / name, at.shared / name);
  }
  auto folders = folders_in(at.shared);
  for (const char* name : {"refs", "logs", kApart}) folders.erase(name);
  for (const fs::path& name : folders) add_link(at.apart / name, at.shared / name);

  fs::create_directories(at.apart / "refs");
  fs::create_directories(own_place(at.apart, "logs"));
  fs::create_directories(at.logs);
  // Git refuses to write a log that is itself a link.
  add_link(at.apart / "logs/refs", at.logs);
  for (const char* name : {"heads", "tags", "remotes", "notes"}) {
    fs::create_directories(own_place(at.shared, fs::path("refs") / name));
  }
  auto references = folders_in(at.shared / "refs");
  for (const char* name : {"bisect", "rewritten", "worktree", kApart}) references.erase(name);
  for (const fs::path& name : references) {
    fs::create_directories(own_place(at.shared, "logs/refs" / name));
    add_link(at.apart / "refs" / name, at.shared / "refs" / name);
    add_link(at.logs / name, at.shared / "logs/refs" / name);
  }
}

// The settings of the repository, with the files that they include named from elsewhere.
std::string shared_settings(const fs::path& shared) {
  const std::string text = read_file(shared / "config", kLargest).value_or("");
  std::string all;
  bool includes = false;
  for (const std::string_view it : split_lines(text)) {
    std::string line(it);
    const std::string plain = to_lower(trim(line));
    const bool is_section = plain.starts_with('[');
    if (is_section) includes = plain.starts_with("[include");
    const std::size_t value = line.find_first_not_of(" \t\"", line.find('=') + 1);
    const bool is_path = includes && !is_section && plain.starts_with("path") && value != line.npos;
    if (is_path && std::string_view("/~%").find(line[value]) == std::string_view::npos) {
      line.insert(value, shared.native() + "/");
    }
    all += line + "\n";
  }
  return all;
}

// Brings the settings of the tree up to date with the shared ones. Both may have changed since.
void follow_settings(const Places& at) {
  const std::string now = shared_settings(at.shared);
  const auto known = read_file(at.known_settings, kLargest);
  const bool has_any = known && fs::exists(at.settings);
  if (has_any && *known == now) return;
  std::string settings = std::string(kOwnSettings) + now;
  const fs::path fresh = at.apart / "config.new";
  // They may have a login in them.
  if (has_any) {
    replace_file(fresh, now, {kOwnerOnly});
    settings = git_bytes(
        at.shared, {"merge-file", "-p", "--union", "--", fresh, at.known_settings, at.settings});
    fs::remove(fresh);
  }
  replace_file(at.settings, settings, {kOwnerOnly});
  replace_file(at.known_settings, now, {kOwnerOnly});
}

// With nothing parked git still has to find a commit there, and one that nobody removes.
void keep_empty_stash(const Places& at, const fs::path& top) {
  const std::string head(trim(run_git(top, {"rev-parse", "--verify", "HEAD"}).text));
  const std::string none = lasting(no_entry(head));
  const auto log = [&] { return read_file(at.stash_log).value_or(""); };
  const auto as_it_has_to_be = [&] {
    const std::string entries = lasting(log());
    return entries.starts_with(none) ? entries : none + entries;
  };
  const auto newest = [&] {
    const Parked parked = parked_by(at.stash_log);
    return parked.empty() ? head : parked_commit(parked.back());
  };
  if (head.empty() || (log() == as_it_has_to_be() && first_line(at.stash) == newest())) return;
  write_reference(at.stash, [&] {
    replace_file(at.stash_log, as_it_has_to_be());
    return std::optional(newest());
  });
}

// Trees that somebody has linked from this one would be lost with it.
void straighten_trees(const Places& at) {
  for (const fs::path& name : folders_in(at.shared / "worktrees")) {
    const fs::path own = at.shared / "worktrees" / name, tree = first_line(own / "gitdir");
    const fs::path through = at.apart / "worktrees" / name;
    if (first_line(tree) == "gitdir: " + through.native()) {
      replace_file(tree, "gitdir: " + own.native() + "\n");
    }
  }
}

void look_after(const Places& at, const fs::path& top) {
  replace_copies(at);
  follow_renamed_branch(at);
  move_log(at);
  add_links(at);
  straighten_trees(at);
  follow_settings(at);
  keep_empty_stash(at, top);
  // No other tree gets to its log.
  find_newest_parked(at.shared);
  bring_files_back(top);
}

// These rules yield to all others, also to those that the tree itself has.
void hide_links(const Places& at) {
  const auto project = first_tree(at.shared);
  if (!project) return;
  std::string rules;
  const std::string listed = git_bytes(
      *project, {"ls-files", "--others", "--ignored", "--directory", "--exclude-standard", "-z"});
  for (std::string_view folder : split_records(listed)) {
    if (!folder.ends_with('/') || folder.find('\n') != folder.npos) continue;
    folder.remove_suffix(1);
    std::string name;
    for (const char it : folder) {
      if (std::string_view("*?[\\ ").find(it) != std::string_view::npos) name += '\\';
      name += it;
    }
    // Somebody may want to commit such a folder after all.
    rules += "/" + name + "\n!/" + name + "/\n";
  }
  const fs::path others = fs::weakly_canonical(*project / users_ignore_file(at.shared / "config"));
  // Anybody may have written that setting, and may get to see this file.
  const auto holds = [&](const fs::path& key) { return is_within(others, key); };
  if (std::ranges::none_of(keys_of_user().places(), holds)) {
    rules += readable_file(others, kLargest).value_or("");
  }
  if (read_file(at.ignored) != rules) replace_file(at.ignored, rules);
  if (git_setting(at.settings, "core.excludesfile") == at.ignored) return;
  const std::string settings = read_file(at.settings, kLargest).value_or("");
  replace_file(at.settings,
               settings + "[core]\n\texcludesFile = " + quoted_for_git(at.ignored.native()) + "\n",
               {kOwnerOnly});
}

}  // namespace

bool may_set_apart(const fs::path& shared) {
  return !is_strange({shared, shared, shared}, ItsPrograms::filters);
}

void set_apart(const fs::path& top) {
  const auto git = git_directories(top);
  if (!git || git->top != top || git->is_first()) throw Failure("No linked tree: " + top.string());
  const Places at = places_of(*git);
  const fs::path common = at.own / "commondir";
  const bool is_new = !git->is_apart();
  if (is_new && read_file(common) != kCommon)
    throw Failure("Git has linked it in another way: " + top.string());
  if (is_new) fs::remove_all(at.apart);  // what an earlier tree of that name has left
  look_after(at, top);
  if (is_new) {
    // In place, since others lock this file. Who reads only its former length gets the former path.
    // With an empty one after a power cut git would refuse the whole repository.
    const Descriptor file(::open(common.c_str(), O_WRONLY | O_CLOEXEC));
    if (!file) throw Failure("Can't write " + common.string());
    write_all(file.get(), at.apart.lexically_relative(at.own).native() + "\n");
  }
  hide_links(at);
  if (is_new) wait_for_disks({top, at.shared});  // git waits for no settings
}

void forget_apart_trees(const fs::path& inside, const std::string& unwanted) {
  attempt("git", "Working trees that are gone leave something behind", [&] {
    const auto git = git_around(inside);
    if (!git) return;
    const fs::path apart = own_place(git->shared, kApart), logs = logs_of_apart(git->shared);
    auto names = folders_in(apart);
    names.merge(folders_in(logs));
    for (const fs::path& name : names) {
      if (fs::exists(git->shared / "worktrees" / name)) continue;
      const Parked parked = name == unwanted ? Parked() : parked_by(logs / name / "stash");
      if (!parked.empty()) {
        const auto project = first_tree(git->shared);
        if (!project) continue;
        park_again(*project, parked_now(parked));
      }
      fs::remove_all(logs / name);
      fs::remove_all(apart / name);
    }
  });
}

std::size_t count_parked(const fs::path& top) {
  const auto git = git_directories(top);
  return git && git->is_apart() ? parked_in(top).size() : 0;
}

namespace {

void in_apart_tree(const fs::path& inside, const auto& act) {
  attempt("git", "Can't look after the working tree around " + inside.string(), [&] {
    const auto git = git_around(inside);
    if (git && git->is_apart() && may_set_apart(git->shared)) act(places_of(*git), git->top);
  });
}

}  // namespace

void look_after_apart_tree(const fs::path& inside) { in_apart_tree(inside, look_after); }

void hide_links_to_ignored(const fs::path& inside) {
  in_apart_tree(inside, [](const Places& at, const fs::path&) { hide_links(at); });
}

}  // namespace brask
