#include "settings/earlier_layouts.h"

#include <unistd.h>

#include <algorithm>
#include <ranges>
#include <string>
#include <system_error>
#include <vector>

#include "base/crypto/hash.h"
#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/file_lock.h"
#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "settings/moved_projects.h"
#include "settings/workspace_directories.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// "/home/jo/My App" was in "home-jo-my-app", and a longer name than 120 letters ended in a part of
// its hash.
std::string build_project_runtime_slug(const std::string& root) {
  std::string slug;
  for (const char c : root) {
    const char lower = to_lower(c);
    if ((lower >= 'a' && lower <= 'z') || (lower >= '0' && lower <= '9')) {
      slug += lower;
    } else if ((c & 0xC0) != 0x80) {  // one for a character, however many bytes it has
      slug += '-';
    }
  }
  slug.erase(0, slug.find_first_not_of('-'));
  slug.erase(slug.find_last_not_of('-') + 1);
  if (slug.empty()) return "workspace";
  if (slug.size() <= 120) return slug;
  slug.resize(107);
  slug.erase(slug.find_last_not_of('-') + 1);
  return slug + '-' + sha256_hex(root, 12);
}

std::string sanitize_remote_mirror_path_component(std::string_view component) {
  std::string name(trim(component));
  if (name.empty()) return "_";
  if (name == ".") return "_dot_";
  if (name == "..") return "_dotdot_";
  std::ranges::replace_if(
      name, [](char c) { return c == '/' || c == '\0'; }, '-');
  return name;
}

// A remote workspace was in a directory named by its own path.
fs::path remote_root_to_mirror_subpath(std::string_view root) {
  fs::path subpath;
  for (const auto part : std::views::split(root, '/')) {
    const std::string_view name(part.begin(), part.end());
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      subpath = subpath.parent_path();
    } else {
      subpath /= sanitize_remote_mirror_path_component(name);
    }
  }
  return subpath.empty() ? "_root" : subpath;
}

fs::path mirrors_root(const StorageRoots& roots) { return roots.product_home_dir / "remote_ssh"; }

// The sessions of an older directory, as far as they are those of one workspace or of others. Its
// name may stand for several: "dev/api/server" and "dev/api-server" had one, and so had all names
// in one folder that have no Latin letters.
struct SharedSessions {
  std::vector<fs::path> own;
  bool has_others = false;
};

SharedSessions sessions_in(const fs::path& older, const fs::path& workspace) {
  const std::string root = canonical_workspace_root_norm(workspace);
  SharedSessions found;
  for (const fs::path& session : entries_in(older / "sessions")) {
    std::error_code ignored;
    if (!fs::is_directory(session, ignored)) continue;
    // A damaged one goes with the others.
    const Json metadata = readable_json(session / "metadata.json");
    std::string theirs = first_text(metadata, {"workspacePath", "workspace_path"}).value_or("");
    // One that works elsewhere, as in a working tree of its own, is no other workspace's.
    if (!theirs.empty()) theirs = canonical_workspace_root_norm(theirs);
    const bool is_other = !theirs.empty() && theirs != root &&
                          build_project_runtime_slug(theirs) == older.filename().native();
    if (is_other) {
      found.has_others = true;
    } else {
      found.own.push_back(session);
    }
  }
  return found;
}

// Moves what belongs to the workspace. The directory gets its name at last, so whoever is killed in
// between leaves the rest to be moved the next time.
void move_own(const fs::path& older, const fs::path& now, const fs::path& workspace) {
  const SharedSessions sessions = sessions_in(older, workspace);
  fs::path partly = now;
  partly += ".moving";
  if (!sessions.has_others && !fs::exists(partly)) return fs::rename(older, now);
  fs::create_directories(partly / "sessions");
  for (const fs::path& session : sessions.own) {
    fs::rename(session, partly / "sessions" / session.filename());
  }
  fs::remove(older / "sessions/index.json");  // which is made anew from what is there
  fs::rename(partly, now);
}

// What there is to move of a remote workspace. Its older directory also holds those of
// the workspaces below it, which stay.
std::vector<std::string> parts_in(const fs::path& directory) {
  std::vector<std::string> parts;
  for (const char* name : {"sessions", "request-traces", "snapshots", "locks", "config", "plans"}) {
    std::error_code ignored;
    if (fs::is_directory(directory / name, ignored)) parts.push_back(name);
  }
  return parts;
}

// Moves all parts, or throws and leaves them where they are.
void move_parts(const fs::path& older, const fs::path& now) {
  const auto parts = parts_in(older);
  for (const std::string& part : parts) {
    if (fs::exists(now / part)) throw Failure((now / part).string() + " is there already");
  }
  fs::create_directories(now);
  std::vector<std::string> moved;
  try {
    for (const std::string& part : parts) {
      fs::rename(older / part, now / part);
      moved.push_back(part);
    }
  } catch (const fs::filesystem_error&) {
    for (const std::string& part : moved) {
      attempt("storage", "", [&] { fs::rename(now / part, older / part); });
    }
    throw;
  }
  ::rmdir(older.c_str());  // fails, as it should, while there is more in it
}

// Says where the data are when they have moved, or couldn't.
fs::path settle(const fs::path& older, const fs::path& now, const std::function<void()>& move) {
  return attempt("storage", "Failed to move what an earlier version has left", move) ? now : older;
}

}  // namespace

fs::path older_project_data(const StorageRoots& roots, const fs::path& workspace) {
  // What follow_project() can't move.
  const fs::path before = data_named_after(roots, workspace);
  std::error_code ignored;
  if (before != project_data(roots, workspace) && fs::is_directory(before, ignored) &&
      may_have_moved(roots, workspace, workspace)) {
    return before;
  }
  return projects_root(roots) /
         build_project_runtime_slug(canonical_workspace_root_norm(workspace));
}

fs::path older_remote_data(const StorageRoots& roots, std::string_view host,
                           std::string_view workspace) {
  return mirrors_root(roots) / sanitize_remote_mirror_path_component(to_lower(host)) /
         remote_root_to_mirror_subpath(normalize_remote_workspace_path(workspace));
}

fs::path settle_project_data(const StorageRoots& roots, const fs::path& workspace) {
  follow_project(roots, workspace, workspace);
  const fs::path older = older_project_data(roots, workspace), now = project_data(roots, workspace);
  const auto is_settled = [&] {
    std::error_code ignored;
    return fs::exists(now, ignored) || !fs::is_directory(older, ignored);
  };
  if (is_settled()) return now;
  return settle(older, now, [&] {
    const auto lock = FileLock::acquire(projects_root(roots) / ".migration.lock");
    if (!is_settled()) move_own(older, now, workspace);
  });
}

fs::path settle_remote_data(const StorageRoots& roots, std::string_view host,
                            std::string_view workspace) {
  const fs::path older = older_remote_data(roots, host, workspace),
                 now = remote_project_data(roots, host, workspace);
  if (parts_in(older).empty()) return now;
  return settle(older, now, [&] {
    // Whoever looked while they move would find some of them at each place.
    const auto lock = FileLock::acquire(mirrors_root(roots) / ".migration.lock");
    move_parts(older, now);
  });
}

fs::path settle_sparks(const StorageRoots& roots) {
  const fs::path older = sparks_dir(roots), now = roots.user_data_dir / "sparks";
  if (older == now) return now;
  settle(older, now, [&] { fs::rename(older, now); });
  return sparks_dir(roots);  // another process may have been quicker
}

bool shares_legacy_sessions(const StorageRoots& roots, const fs::path& workspace) {
  return sessions_in(older_project_data(roots, workspace), workspace).has_others;
}

}  // namespace brask
