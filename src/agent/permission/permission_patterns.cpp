#include "agent/permission/permission_patterns.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <set>
#include <span>

#include "agent/permission/command_patterns.h"
#include "agent/permission/programs.h"
#include "agent/permission/shell_line.h"
#include "agent/permission/shown_files.h"
#include "agent/tool_effects.h"
#include "agent/workspace/file_search.h"
#include "agent/workspace/written_path.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/composed.h"
#include "base/text/escaped.h"
#include "base/text/percent_decoded.h"
#include "base/text/trim.h"
#include "base/text/wildcard.h"
#include "base/text/without_slashes.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// What "*" means for changes.
constexpr std::string_view kWorkspace = ".";

struct ResourceName {
  std::string operator()(const ExecShellIntent& it) const { return it.command; }
  std::string operator()(const NetworkIntent& it) const { return it.target; }
  std::string operator()(const SubagentIntent& it) const { return "subagent:" + it.preset_id; }
  std::string operator()(const CustomIntent& it) const { return it.action + ": " + it.detail; }
  std::string operator()(const auto& of_path) const { return of_path.path; }
};

// A path as tools take it, who leave out white space, know where "~" is, and on other machines have
// "/" for "\\".
std::string as_taken(std::string file, const WorkingDirectory& root) {
  if (file.starts_with('/') && trim(file).size() == file.size() && !root.is_remote) return file;
  if (!root.is_remote) return written_path({}, meant_path(root.text, file)).native();
  std::ranges::replace(file, '\\', '/');
  return std::string(trim(file));
}

std::optional<std::string> path_of(const PermissionIntent& intent, const WorkingDirectory& root) {
  if (const auto* read = intent.as<ReadPathIntent>()) return as_taken(read->path, root);
  if (const auto* write = intent.as<WritePathIntent>()) return as_taken(write->path, root);
  if (const auto* remove = intent.as<DeletePathIntent>()) return as_taken(remove->path, root);
  return std::nullopt;
}

// A path as it is written, or as it is without links; with the root seen in the same way.
struct SeenPath {
  path root;
  path file;
};

// The path from the root of the file system; or one that begins with "~", as only the machine
// itself knows where that is.
std::string whole_path(std::string_view file, const WorkingDirectory& root) {
  return begins_at_home(file) ? path(file) : path(root.text) / file;
}

SeenPath as_written(const std::string& file, const WorkingDirectory& root) {
  return {path(root.text).lexically_normal(), path(whole_path(file, root)).lexically_normal()};
}

SeenPath without_links(const std::string& file, RealPaths& paths) {
  return {paths.of(paths.root().text), paths.of(whole_path(file, paths.root()))};
}

// A pattern that means nothing but the text.
std::string pattern_of(std::string_view text) { return escaped(text, "*?[]{}\\"); }

// How a pattern begins: with the name of a directory or file, which may be reached by links.
std::string_view named_part(std::string_view pattern) {
  const std::size_t sign = pattern.find_first_of("*?[{\\");
  if (sign != pattern.npos) pattern = pattern.substr(0, pattern.rfind('/', sign) + 1);
  return directory_without_slashes(pattern);
}

std::string whole_named_part(std::string_view pattern, const WorkingDirectory& root) {
  return whole_path(named_part(pattern), root);
}

// All that has to be known of a file, and of a pattern that may allow it. One that forbids needs
// its named part as well.
std::vector<std::string> places(const std::string& file, const WorkingDirectory& root) {
  return {"~", root.text, whole_path(file, root)};
}

// The pattern for a path, laid out as paths are.
std::string path_pattern(std::string_view pattern, RealPaths& paths) {
  std::string text(pattern);
  if (begins_at_home(text)) text.replace(0, 1, pattern_of(paths.of("~").native()));
  while (text.starts_with("./")) text.erase(0, 2);
  if (text.starts_with("..")) {
    text = (path(pattern_of(paths.root().text)) / text).lexically_normal();
  }
  return std::string(directory_without_slashes(text));
}

// The same for the place to which its named part leads by links, since others may come there by
// another way.
std::string pattern_without_links(std::string_view pattern, RealPaths& paths) {
  pattern = directory_without_slashes(pattern);
  const std::string_view name = named_part(pattern);
  if (name.empty()) return path_pattern(pattern, paths);
  return pattern_of(paths.of(whole_named_part(pattern, paths.root())).native())
      .append(pattern.substr(name.size()));
}

bool may_hold_secrets(const path& file) {
  return std::ranges::any_of(file,
                             [](const path& name) { return is_named_like_secret(name.native()); });
}

// The directory in the workspace that a user means who was shown this file. Nothing when he means
// no other file.
std::optional<std::string> directory_meant(const std::string& file, const WorkingDirectory& root) {
  if (file.starts_with("memory2:")) return std::nullopt;  // which is no file
  const auto [top, written] = as_written(file, root);
  const auto below = path_below(top, written);
  if (!below || may_hold_secrets(*below)) return std::nullopt;
  return path_below(top, written.parent_path());
}

// Whether it means the path, or a directory above it.
bool means(const search::Glob& glob, std::string_view file) {
  for (;;) {
    if (glob.matches(file)) return true;
    const std::size_t slash = file.rfind('/');
    if (slash == file.npos || file.size() == 1) return false;
    file = file.substr(0, std::max<std::size_t>(slash, 1));
  }
}

bool fits(const search::Glob& glob, const RealPaths::Name& name, bool also_outside) {
  return (name.below && (means(glob, *name.below) || glob.matches("."))) ||
         (also_outside && means(glob, name.whole));
}

// On many disks ".GIT" is the same.
bool has_git_directory(const path& file) {
  return std::ranges::any_of(
      file, [](const path& name) { return equal_ignoring_case(name.native(), ".git"); });
}

bool allows_path(std::string_view text, const std::string& file, RealPaths& paths) {
  const auto& pattern = paths.pattern(text, false);
  // "*.md" allows nothing outside of the workspace.
  return pattern.glob &&
         std::ranges::all_of(paths.names_of(file), [&](const RealPaths::Name& name) {
           return fits(*pattern.glob, name, pattern.is_whole) &&
                  (!has_git_directory(name.whole) || text.find(".git") != text.npos);
         });
}

// Whether a file may be a copy of what the pattern means in the project, by its place in another
// folder. "src/data/a" is no copy of "data/a" unless it is as large. Out there the project may have
// moved as well, and then nothing is left to compare.
bool means_in_copy(const search::Glob& glob, const RealPaths::Name& name, RealPaths& paths) {
  const path top = paths.root().text;
  const auto look_at = [&](const path& file) -> WorkspaceStat {
    try {
      return paths.workspace().stat(file);
    } catch (const WorkspaceError&) {
      return {};  // a file is where the folder would have to be
    }
  };
  for (std::size_t at = 0; (at = name.whole.find('/', at) + 1) > 0;) {
    const path place = name.whole.substr(at);
    if (place.empty() || !means(glob, place.native())) continue;
    const WorkspaceStat own = look_at(top / place);
    if (name.below
            ? own.is_file && own.size_bytes > 0 && own.size_bytes == look_at(name.whole).size_bytes
            : own.is_file || !look_at(top / *place.begin()).exists) {
      return true;
    }
  }
  return false;
}

// A pattern that can't be read means the file of that name at least.
bool concerns_path(std::string_view text, const std::string& file, bool reads, RealPaths& paths) {
  return std::ranges::any_of(std::array{false, true}, [&](bool without_links) {
    const auto& glob = paths.pattern(text, without_links).glob;
    if (!glob) return composed(file).find(composed(text)) != std::string::npos;
    return std::ranges::any_of(paths.names_of(file), [&](const auto& name) {
      return fits(*glob, name, true) || (reads && means_in_copy(*glob, name, paths));
    });
  });
}

// An address in the usual way: "https://me@SITE.example.:443/%61/.." leads to
// "https://site.example/".
std::string as_reached(const std::string& address) {
  const auto parts = split_url(address);
  if (!parts) return address;
  const bool usual_port = parts->port == (parts->scheme == "https" ? "443" : "80");
  return parts->scheme + "://" + parts->host + (usual_port ? "" : ":" + parts->port) +
         path(percent_decoded(parts->path)).lexically_normal().native() +
         (parts->query.empty() ? "" : "?" + percent_decoded(parts->query));
}

// Whether a pattern without a path means the host of an address, and so all that is there. Nothing
// for other patterns and for what is no address. Who `forbids` means each scheme, and the hosts
// below that one as well.
std::optional<bool> means_host(std::string_view pattern, const std::string& address, bool forbids) {
  const std::size_t colon = pattern.find("://");
  const std::string_view named = pattern.substr(colon == pattern.npos ? 0 : colon + 3);
  const auto parts = split_url(address);
  if (!parts || named.empty() || named.find_first_of("/?#") != named.npos) return std::nullopt;
  if (!forbids && colon != pattern.npos &&
      !matches_wildcard(pattern.substr(0, colon), parts->scheme, true)) {
    return false;
  }
  const std::size_t port = named.find(':');
  std::string host(named.substr(0, port));
  if (port != named.npos && !matches_wildcard(named.substr(port + 1), parts->port)) return false;
  const auto written = host.find('*') == host.npos ? url_host("https://" + host) : std::nullopt;
  if (written) host = *written;
  return matches_wildcard(host, parts->host, true) ||
         (forbids && matches_wildcard("*." + host, parts->host, true));
}

// What is judged by itself: a command of a line, or the whole.
struct Part {
  PermissionIntent intent;
  bool serves_others = false;  // and is covered by what allows them
  bool is_started = false;     // by the part before it that isn't
};

std::vector<Part> commands_of(const ShellLine& line, const ExecShellIntent& whole) {
  const bool has_deed = !std::ranges::all_of(line.commands, only_serves_others);
  std::vector<Part> parts;
  for (const ShellCommand& command : line.commands) {
    ExecShellIntent part{"", whole.workdir, whole.powershell};
    for (const ShellWord& word : command.words) {
      part.command += (part.command.empty() ? "" : " ") + as_word(word);
    }
    parts.push_back({std::move(part), has_deed && only_serves_others(command), command.is_started});
  }
  return parts;
}

std::vector<Part> parts_of(const PermissionIntent& intent) {
  const auto* shell = intent.as<ExecShellIntent>();
  if (!shell) return {{intent}};
  const ShellLine line = read_line(shell->command);
  if (!has_all_said(line) || (shell->powershell && !line.is_clear)) return {{intent}};
  std::vector<Part> parts = commands_of(line, *shell);
  if (!line.is_clear) parts.insert(parts.begin(), {intent, true});  // a rule may forbid it
  return parts;
}

// Whether a rule is about the whole of a line with several commands.
bool names_line(const PermissionRule& rule, const PermissionIntent& intent, RealPaths& paths) {
  const auto* shell = intent.as<ExecShellIntent>();
  const std::string_view pattern = trim(rule.resource);
  if (!shell || means_all(pattern)) return false;
  return pattern == trim(shell->command) ||
         (rule.effect != PermissionEffect::allow && read_line(pattern).commands.size() > 1 &&
          concerns(pattern, intent, paths));
}

struct KindName {
  template <class Intent>
  std::string_view operator()(const Intent&) const {
    return Intent::tag;
  }
};

// Whether the rule is about reading, with whatever tool. One for all files of read_files only keeps
// that tool away.
bool is_about_reading(const PermissionRule& rule) {
  const std::string_view action = trim(rule.action);
  return means_tool(action, "Read") ||
         (means_tool(action, "read_files") && !means_all(rule.resource));
}

// The same for changing certain files, and so for deleting them. Who only forbids to delete them
// may have them edited, and one for all files, also as "**" or ".", only keeps its tool away.
bool is_about_changing(const PermissionRule& rule) {
  const std::string_view action = trim(rule.action);
  return trim(rule.resource).find_first_not_of("*/.") != std::string_view::npos &&
         (means_tool(action, "Write") || means_tool(action, "Edit") ||
          matches_wildcard(action, WritePathIntent::tag, true));
}

// The same for sites: who forbids one means whatever fetches from there.
bool is_about_site(const PermissionRule& rule, const PermissionIntent& intent) {
  const auto* network = intent.as<NetworkIntent>();
  return network && network->target.find("://") != std::string::npos &&
         means_tool(trim(rule.action), "WebFetch") && !means_all(rule.resource);
}

bool names(const PermissionRule& rule, std::string_view tool, const PermissionIntent& intent) {
  const std::string_view action = trim(rule.action);
  const auto kind = std::visit(KindName(), static_cast<const PermissionIntent::variant&>(intent));
  return means_tool(action, tool) || matches_wildcard(action, kind, true) ||
         // Two tools for one thing.
         (intent.as<ExecShellIntent>() && means_tool(action, "ExecCommand"));
}

// What is kept from one tool is kept from all that do the like. What is allowed to one isn't to
// others, but it lifts what a denial before it has come to mean for them.
bool is_about(const PermissionRule& rule, std::string_view tool, const PermissionIntent& intent) {
  const auto* removed = intent.as<DeletePathIntent>();
  const bool changes = intent.as<WritePathIntent>() || (removed && !removed->is_unnamed);
  return names(rule, tool, intent) ||
         // Who keeps "*.md" as it is still gets plans and reports.
         (changes && is_about_changing(rule) && effect_of(tool) != ToolEffect::limited) ||
         (intent.as<ReadPathIntent>() && is_about_reading(rule) &&
          effect_of(tool) != ToolEffect::lists_files) ||
         is_about_site(rule, intent);
}

PermissionIntent with_path(const PermissionIntent& intent, std::string file) {
  if (intent.as<ReadPathIntent>()) return ReadPathIntent{std::move(file)};
  if (intent.as<WritePathIntent>()) return WritePathIntent{std::move(file)};
  return DeletePathIntent{std::move(file), intent.as<DeletePathIntent>()->is_unnamed};
}

// As effect_of(), for the workspace as it is.
std::optional<PermissionEffect> effect_here(const std::vector<PermissionRule>& rules,
                                            std::string_view tool,
                                            const std::vector<PermissionIntent>& intents,
                                            RealPaths& paths) {
  using enum PermissionEffect;
  std::vector<std::string> needed;
  for (const PermissionIntent& intent : intents) {
    const auto file = path_of(intent, paths.root());
    for (const PermissionRule& rule : rules) {
      if (!file || means_all(rule.resource) || !is_about(rule, tool, intent)) continue;
      std::ranges::move(places(*file, paths.root()), std::back_inserter(needed));
      if (rule.effect == allow) continue;
      needed.push_back(whole_named_part(trim(rule.resource), paths.root()));
    }
  }
  paths.look_up(needed);

  bool all_allowed = !intents.empty(), asks = false;
  for (const PermissionIntent& intent : intents) {
    bool is_all_meant = false;  // also what a command starts, by the rule that allows it
    for (const auto& [part, serves_others, is_started] : parts_of(intent)) {
      const bool is_covered = serves_others || (is_started && is_all_meant);
      const auto counts = [&](const PermissionRule& rule) {
        return is_about(rule, tool, intent) &&
               (names_line(rule, intent, paths) ||
                (rule.effect == allow ? allows(rule.resource, part, paths, false) ||
                                            (means_all(rule.action) && means_all(rule.resource))
                                      : concerns(rule.resource, part, paths)));
      };
      const auto is_named = [&](const PermissionRule& rule) { return names(rule, tool, intent); };
      const auto latest_first = std::views::reverse(rules);
      auto last = std::ranges::find_if(latest_first, counts);
      // An exception for another tool only lifts what isn't said of this one: see is_about().
      if (last != latest_first.end() && last->effect == allow && !is_named(*last)) {
        last = std::ranges::find_if(last, latest_first.end(), [&](const PermissionRule& rule) {
          return is_named(rule) && counts(rule);
        });
      }
      const bool is_ruled =
          last != latest_first.end() && !(is_covered && means_all(last->resource));
      if (is_ruled && last->effect == deny) return deny;
      asks |= is_ruled && last->effect == ask;
      all_allowed &= is_covered || (is_ruled && last->effect == allow);
      if (!is_started || !is_all_meant) {
        is_all_meant = is_ruled && last->effect == allow && allows(last->resource, part, paths);
      }
    }
  }
  if (asks) return ask;
  return all_allowed ? std::optional(allow) : std::nullopt;
}

}  // namespace

RealPaths::RealPaths(std::shared_ptr<WorkspacePort> workspace,
                     const std::optional<std::string>& searched)
    : workspace_(std::move(workspace)), root_(workspace_->root()) {
  if (searched) searched_ = whole_path(as_taken(*searched, root_), root_);
  const auto here = root_.here();
  // Also of another user's, which git refuses.
  const auto git = here ? named_directories(*here) : std::nullopt;
  if (!git || is_of_another_tree(*git)) return;
  copies_ = linked_trees(git->shared);
  if (!git->is_first()) copies_.push_back(git->top);
  // Beside a bare repository all trees are equal.
  main_ = first_tree(git->shared).value_or(git->top);
  std::erase(copies_, main_);
  if (git->is_first() || main_ == git->top) return;
  WorkingDirectory root = root_;
  root.text = in_original(root_.text);
  original_.push_back(RealPaths(std::move(root), workspace_));
}

std::string RealPaths::in_original(const path& file) const {
  // One tree may lie in another.
  std::optional<std::string> inmost;
  for (const path& top : copies_) {
    const auto below = path_below(top, file);
    if (below && (!inmost || below->size() < inmost->size())) inmost = below;
  }
  if (!inmost) return file;
  return std::string(directory_without_slashes((main_ / *inmost).native()));
}

void RealPaths::look_up(const std::vector<std::string>& paths) {
  std::set<std::string> unknown;
  for (const std::string& path : paths) {
    if (!known_.contains(path)) unknown.insert(path);
  }
  if (unknown.empty()) return;
  const auto real = workspace_->real_paths({unknown.begin(), unknown.end()});
  for (auto found = real.begin(); const std::string& path : unknown) known_[path] = *found++;
}

void RealPaths::note_found(const std::string& file) {
  const std::string whole = whole_path(as_taken(file, root_), root_);
  const auto below = searched_ ? path_below(*searched_, whole) : std::nullopt;
  if (below && !below->empty()) known_.try_emplace(whole, of(*searched_) / *below);
}

const path& RealPaths::of(const std::string& path) {
  const auto found = known_.find(path);
  if (found != known_.end()) return found->second;
  look_up({path});
  return known_.at(path);
}

const std::vector<RealPaths::Name>& RealPaths::names_of(const std::string& file) {
  if (named_ == file) return names_;
  look_up(places(file, root_));
  const std::string whole = whole_path(file, root_);
  const auto name = [](const SeenPath& seen) {
    auto below = path_below(seen.root, seen.file);
    if (below) below = below->empty() ? "." : shown_name(*below);
    return Name{shown_name(seen.file.native()), std::move(below)};
  };
  // By their texts: two paths are equal also where one has "//", and no pattern fits that.
  const bool is_plain = of(whole).native() == whole && of(root_.text).native() == root_.text &&
                        whole.starts_with(root_.text + "/") && !whole.ends_with('/');
  // Nearly all are, and there may be very many.
  names_ =
      is_plain
          ? std::vector<Name>{{shown_name(whole), shown_name(whole.substr(root_.text.size() + 1))}}
          : std::vector{name(as_written(file, root_)), name(without_links(file, *this))};
  named_ = file;
  return names_;
}

RealPaths::Pattern::Pattern(std::string_view text) : is_whole(text.starts_with('/')) {
  try {
    glob.emplace(composed(text), search::GlobOptions{.wildcards_match_slash = true});
  } catch (const search::BadGlob&) {
    // It stays without a glob, and whoever asks decides what that means.
  }
}

const RealPaths::Pattern& RealPaths::pattern(std::string_view text, bool without_links) {
  auto& known = without_links ? real_patterns_ : written_patterns_;
  const auto found = known.find(text);
  if (found != known.end()) return found->second;
  const Pattern read(without_links ? pattern_without_links(text, *this)
                                   : path_pattern(text, *this));
  return known.emplace(text, read).first->second;
}

const std::vector<path>& RealPaths::key_places(const std::string& path) {
  if (!key_places_.empty()) return key_places_;
  std::vector<std::string> names;
  for (const std::string_view place : usual_key_places()) {
    names.push_back((place.starts_with('/') ? "" : "~/") + std::string(place));
  }
  std::vector<std::string> needed = places(path, root_);
  needed.insert(needed.end(), names.begin(), names.end());
  look_up(needed);
  for (const std::string& name : names) key_places_.push_back(known_.at(name));
  return key_places_;
}

bool holds_users_keys(const std::string& file, RealPaths& paths) {
  const std::string taken = as_taken(file, paths.root());
  const auto& places = paths.key_places(whole_path(taken, paths.root()));
  const SeenPath real = without_links(taken, paths), written = as_written(taken, paths.root());
  const std::string home = paths.of("~");
  return (paths.root().here() && has_login_for_git(real.file.native())) ||
         std::ranges::any_of(
             places, [&](const path& place) { return path_below(place, real.file).has_value(); }) ||
         std::ranges::any_of(std::array{real, written}, [&](const SeenPath& seen) {
           return is_hidden_at_home(seen.file.native(), home, seen.root.native());
         });
}

bool has_users_keys_below(const std::string& directory, RealPaths& paths) {
  const std::string taken = as_taken(directory, paths.root());
  const auto& places = paths.key_places(whole_path(taken, paths.root()));
  const path real = without_links(taken, paths).file;
  const auto is_below = [&](const path& place) { return path_below(real, place).has_value(); };
  return is_below(paths.of("~")) || std::ranges::any_of(places, is_below) ||
         (paths.root().here() && may_have_logins_for_git(real));
}

bool means_all(std::string_view pattern) { return is_blank(pattern) || trim(pattern) == "*"; }

std::string resource_of(const PermissionIntent& intent) {
  return std::visit(ResourceName(), static_cast<const PermissionIntent::variant&>(intent));
}

std::optional<std::string> place_outside(const PermissionIntent& intent, RealPaths& paths) {
  const auto file = path_of(intent, paths.root());
  if (!file) return std::nullopt;
  const SeenPath written = as_written(*file, paths.root());
  if (!path_below(written.root, written.file)) return std::nullopt;
  paths.look_up(places(*file, paths.root()));
  const SeenPath real = without_links(*file, paths);
  return path_below(real.root, real.file) ? std::nullopt : std::optional(real.file.native());
}

std::optional<std::string> other_directory(const PermissionIntent& intent,
                                           const WorkingDirectory& root) {
  const auto* shell = intent.as<ExecShellIntent>();
  if (!shell) return std::nullopt;
  const SeenPath written = as_written(as_taken(shell->workdir, root), root);
  const auto plain = [](const path& it) { return directory_without_slashes(it.native()); };
  if (plain(written.file) == plain(written.root)) return std::nullopt;
  return std::string(plain(written.file));
}

bool allows(std::string_view pattern, const PermissionIntent& intent, RealPaths& paths,
            bool also_started) {
  const auto file = path_of(intent, paths.root());
  if (means_all(pattern) && file && !intent.as<ReadPathIntent>()) pattern = kWorkspace;
  if (means_all(pattern)) return true;
  pattern = trim(pattern);
  if (file) return allows_path(pattern, *file, paths);
  const std::string resource = resource_of(intent);
  if (intent.as<ExecShellIntent>()) return allows_command(pattern, resource, also_started);
  if (intent.as<NetworkIntent>()) {
    if (const auto said = means_host(pattern, resource, false)) return *said;
  }
  // An address may begin as the pattern does and lead elsewhere.
  const bool climbs =
      intent.as<NetworkIntent>() && percent_decoded(resource).find("/..") != std::string::npos;
  return !climbs && matches_wildcard(pattern, resource);
}

bool concerns(std::string_view pattern, const PermissionIntent& intent, RealPaths& paths) {
  if (means_all(pattern)) return true;
  pattern = trim(pattern);
  if (const auto file = path_of(intent, paths.root())) {
    return concerns_path(pattern, *file, intent.as<ReadPathIntent>() != nullptr, paths);
  }
  const std::string resource = resource_of(intent);
  if (intent.as<ExecShellIntent>()) return concerns_command(composed(pattern), composed(resource));
  if (intent.as<NetworkIntent>()) {
    if (const auto said = means_host(pattern, resource, true)) return *said;
  }
  return matches_wildcard(pattern, resource, true) ||
         (intent.as<NetworkIntent>() &&
          matches_wildcard(percent_decoded(pattern), as_reached(resource), true));
}

std::string command_with(std::optional<PermissionEffect> effect, const PermissionRuleLists& lists,
                         std::string_view tool, const PermissionIntent& line, bool may_look,
                         RealPaths& paths) {
  const auto* shell = effect ? nullptr : line.as<ExecShellIntent>();
  const ShellLine read = read_line(shell ? shell->command : "");
  const bool is_said = !shell || has_all_said(read);
  const auto parts = is_said ? parts_of(line) : commands_of(read, *shell);
  bool is_all_meant = false;  // see effect_here()
  const auto found = std::ranges::find_if(parts, [&](const Part& part) {
    if (part.serves_others || (part.is_started && is_all_meant)) return false;
    const auto said = effect_of(lists, tool, {part.intent}, paths);
    is_all_meant = said == PermissionEffect::allow;
    return said == effect && !(may_look && only_reads(resource_of(part.intent)));
  });
  if (found != parts.end()) {
    return parts.size() > 1 ? "`" + resource_of(found->intent) + "`" : "";
  }
  if (is_said) return "";
  for (const ShellCommand& command : read.commands) {
    if (!command.outputs.empty()) return "`" + as_word(command.outputs[0]) + "`, which it writes";
  }
  return "what else stands in the line";
}

PermissionIntent meant_by_always(const PermissionIntent& intent,
                                 const std::vector<PermissionIntent>& before, RealPaths& paths) {
  const WorkingDirectory& root = paths.root();
  if (const auto place = place_outside(intent, paths)) return with_path(intent, *place);
  const auto directory_of = [&](const PermissionIntent& it) -> path {
    const auto file = it.index() == intent.index() ? path_of(it, root) : std::nullopt;
    return file ? directory_meant(*file, root).value_or("") : "";
  };
  const path own = directory_of(intent);
  path whole = own;
  for (const PermissionIntent& other : before) {
    const path there = directory_of(other);
    const auto end = std::ranges::mismatch(whole, there).in1;
    path shared;
    for (auto name = whole.begin(); name != end; ++name) shared /= *name;
    if (!shared.empty()) whole = shared;
  }
  if (whole == own) return intent;
  const PermissionIntent wider = with_path(intent, whole / "*");
  return always_allows(wider, intent, paths) ? wider : intent;
}

std::string pattern_for(const PermissionIntent& intent, const WorkingDirectory& root) {
  if (const auto* network = intent.as<NetworkIntent>()) {
    const std::string& target = network->target;
    const std::size_t host = target.find("://");
    const std::size_t end = host == target.npos ? target.find(':') : target.find('/', host + 3);
    return end == target.npos ? target : target.substr(0, end + 1) + "*";
  }
  const auto file = path_of(intent, root);
  if (!file) return resource_of(intent);
  const auto directory = directory_meant(*file, root);
  if (!directory) return pattern_of(as_written(*file, root).file.native());
  return directory->empty() ? "." : pattern_of(*directory);
}

bool always_allows(const PermissionIntent& shown, const PermissionIntent& intent,
                   RealPaths& paths) {
  const auto file = path_of(intent, paths.root());
  const auto *line = intent.as<ExecShellIntent>(), *allowed = shown.as<ExecShellIntent>();
  if (line && allowed) {
    return line->workdir == allowed->workdir && line->powershell == allowed->powershell &&
           without_readers(line->command) == without_readers(allowed->command);
  }
  if (!file && !intent.as<NetworkIntent>()) return shown == intent;
  if (const auto place = place_outside(intent, paths)) return shown == with_path(intent, *place);
  const std::string pattern = pattern_for(shown, paths.root());
  if (!allows(pattern, intent, paths)) return false;
  return !file || shown == intent ||
         std::ranges::none_of(paths.names_of(*file), [&](const RealPaths::Name& name) {
           return name.below && (may_hold_secrets(*name.below) ||
                                 (pattern == "." && name.below->find('/') != std::string::npos));
         });
}

std::string shown_by_always(const PermissionIntent& intent, const WorkingDirectory& root) {
  if (intent.as<ExecShellIntent>()) return "this very line";
  const auto file = path_of(intent, root);
  if (!file) {
    const std::string pattern = intent.as<NetworkIntent>() ? pattern_for(intent, root) : "";
    return pattern.ends_with("/*") ? "all of " + pattern.substr(0, pattern.size() - 2) : "";
  }
  const auto directory = directory_meant(*file, root);
  if (!directory) return "";
  const std::string what = intent.as<ReadPathIntent>()     ? "reading all files"
                           : intent.as<DeletePathIntent>() ? "all deletions"
                                                           : "all edits";
  return what + (directory->empty() ? " beside it" : " in " + *directory);
}

std::optional<PermissionEffect> stricter(std::optional<PermissionEffect> effect,
                                         std::optional<PermissionEffect> other) {
  using enum PermissionEffect;
  for (const PermissionEffect strict : {deny, ask}) {
    if (effect == strict || other == strict) return strict;
  }
  return effect;
}

std::optional<PermissionEffect> effect_of(const std::vector<PermissionRule>& rules,
                                          std::string_view tool,
                                          const std::vector<PermissionIntent>& intents,
                                          RealPaths& paths) {
  const auto effect = effect_here(rules, tool, intents, paths);
  RealPaths* const original = rules.empty() ? nullptr : paths.original();
  if (!original) return effect;
  std::vector<PermissionIntent> there;
  for (const PermissionIntent& intent : intents) {
    const auto file = path_of(intent, paths.root());
    if (!file) continue;
    for (const path& place :
         {as_written(*file, paths.root()).file, paths.of(whole_path(*file, paths.root()))}) {
      std::string original_place = paths.in_original(place);
      const bool is_same = original_place == place.native();
      // What is changed in a copy leaves the project as it is, until the user takes it over.
      if (is_same ? original == &paths : !intent.as<ReadPathIntent>()) continue;
      there.push_back(with_path(intent, std::move(original_place)));
    }
  }
  return there.empty() ? effect : stricter(effect, effect_here(rules, tool, there, *original));
}

std::optional<PermissionEffect> effect_of(const PermissionRuleLists& lists, std::string_view tool,
                                          const std::vector<PermissionIntent>& intents,
                                          RealPaths& paths) {
  std::optional<PermissionEffect> effect;
  for (const auto& rules : lists) {
    const auto said = effect_of(rules, tool, intents, paths);
    effect = &rules == &lists.front() ? said : stricter(effect, said);
  }
  return effect;
}

bool may_be_forbidden(const std::vector<PermissionRule>& rules, std::string_view tool,
                      const ExecShellIntent& line) {
  const auto forbids = [&](const PermissionRule& rule) {
    return rule.effect != PermissionEffect::allow && !means_all(rule.resource) &&
           is_about(rule, tool, line);
  };
  if (std::ranges::none_of(rules, forbids)) return false;
  const auto commands = commands_meant_by(line.command);
  return std::ranges::any_of(rules | std::views::filter(forbids), [&](const PermissionRule& rule) {
    return std::ranges::any_of(commands, [&](const ShellCommand& command) {
      return may_be_meant(trim(rule.resource), command);
    });
  });
}

bool has_rules_about(const std::vector<PermissionRule>& rules, std::string_view tool,
                     const PermissionIntent& kind, bool also_asked) {
  return std::ranges::any_of(rules, [&](const PermissionRule& rule) {
    return (rule.effect == PermissionEffect::deny ||
            (also_asked && rule.effect == PermissionEffect::ask)) &&
           is_about(rule, tool, kind);
  });
}

PermissionPort::FileTest files_kept_by(const std::vector<PermissionRule>& rules,
                                       std::string_view tool, RealPaths paths, bool also_asked) {
  const auto keeps = [also_asked](std::optional<PermissionEffect> effect) {
    return effect == PermissionEffect::deny || (also_asked && effect == PermissionEffect::ask);
  };
  if (!has_rules_about(rules, tool, ReadPathIntent(), also_asked)) return {};
  return [=, tool = std::string(tool), paths = std::move(paths)](const path& file) mutable {
    paths.note_found(file);
    return keeps(effect_of(rules, tool, {ReadPathIntent{file}}, paths));
  };
}

}  // namespace brask
