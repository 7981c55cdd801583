// What grants and rules say of the things that a call touches: which of them a pattern means.
//
// A path is meant by a pattern for itself or for a directory above it: "src", "src/*.h",
// "~/notes", "/etc". It is seen from the root of the workspace, and also as it is without dots
// and links, on whatever machine it lies. A command is meant by a pattern for the whole of it, in
// which "*" stands for any arguments, and an address also by its host. "*" alone means everything;
// for changes to files it means the workspace without ".git".
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission.h"
#include "agent/workspace_port.h"
#include "base/git/linked_tree.h"
#include "search/files/glob.h"
#include "settings/config/permission_config.h"

namespace brask {

// Where files of a workspace really are. Another machine has to be asked for that, so this is done
// once for each path, and for several together. Throws WorkspaceError when nobody can tell.
class RealPaths {
 public:
  // `searched` is where somebody searches who follows no links below it.
  explicit RealPaths(std::shared_ptr<WorkspacePort> workspace,
                     const std::optional<std::string>& searched = {});

  const WorkingDirectory& root() const { return root_; }
  WorkspacePort& workspace() const { return *workspace_; }

  // The user's project may have copies, in working trees that git has linked to it, and the
  // workspace may be one. Then this is how the project sees paths, and where it has what lies at
  // one of a copy.
  RealPaths* original() {
    return !original_.empty() ? original_.data() : copies_.empty() ? nullptr : this;
  }
  std::string in_original(const std::filesystem::path& file) const;

  // Paths are whole, or begin with "~".
  void look_up(const std::vector<std::string>& paths);
  // What such a search has found needs no looking up.
  void note_found(const std::string& file);
  // Where a whole path is known to lead.
  void note_real(const std::string& file, const std::string& real) {
    known_.try_emplace(file, real);
  }
  const std::filesystem::path& of(const std::string& path);
  // Where programs usually keep the keys and passwords of their user. The first call looks up the
  // path as well, the root and the home directory, since whoever asks needs them next.
  const std::vector<std::filesystem::path>& key_places(const std::string& path);

  // What patterns are compared with: a path as it's written, and as it is without links, once where
  // both are the same. Names that look alike are alike, see base/text/composed.h.
  struct Name {
    std::string whole;
    std::optional<std::string> below;  // the root; "." for the root itself
  };
  // Holds until the next call.
  const std::vector<Name>& names_of(const std::string& file);
  // A pattern for paths as it's written, or as it is for those who come by another way.
  struct Pattern {
    explicit Pattern(std::string_view text);

    bool is_whole;                     // it begins at "/"
    std::optional<search::Glob> glob;  // none when nobody can read it
  };
  const Pattern& pattern(std::string_view text, bool without_links);

 private:
  RealPaths(WorkingDirectory root, std::shared_ptr<WorkspacePort> workspace)
      : workspace_(std::move(workspace)), root_(std::move(root)) {}

  std::shared_ptr<WorkspacePort> workspace_;
  WorkingDirectory root_;
  std::vector<std::filesystem::path> copies_;  // the tops of these trees,
  std::filesystem::path main_;                 // and of the one that the project is in
  std::vector<RealPaths> original_;            // none or one
  std::optional<std::string> searched_;
  std::map<std::string, std::filesystem::path> known_;
  std::vector<std::filesystem::path> key_places_;  // none until somebody asks
  std::optional<std::string> named_;               // whose names_ are the last
  std::vector<Name> names_;
  std::map<std::string, Pattern, std::less<>> written_patterns_, real_patterns_;
};

// As users see it.
std::string resource_of(const PermissionIntent& intent);

// Where it really leads, when it's about a path in the workspace that a link takes out of it.
std::optional<std::string> place_outside(const PermissionIntent& intent, RealPaths& paths);

// Where a command runs, when that isn't the root of the workspace.
std::optional<std::string> other_directory(const PermissionIntent& intent,
                                           const WorkingDirectory& root);

// Whether it stands for everything there is.
bool means_all(std::string_view pattern);

// Whether the pattern allows all that is about to be done. Of a line with several commands
// each has to fit, but for those that others start where these are judged by themselves; and what
// belongs to git itself is allowed only by its name.
bool allows(std::string_view pattern, const PermissionIntent& intent, RealPaths& paths,
            bool also_started = true);

// Whether the pattern is about any part of it, for what forbids.
bool concerns(std::string_view pattern, const PermissionIntent& intent, RealPaths& paths);

// What "always" is to mean for somebody who was shown this, and has said it `before` to others: for
// a file any in the directory that holds them all, unless that's the whole workspace, or leaves
// out this file. Where a link leads out of the workspace, it's the one file there.
PermissionIntent meant_by_always(const PermissionIntent& intent,
                                 const std::vector<PermissionIntent>& before, RealPaths& paths);
// What a user allows who was shown this and says "always": the directory of a file in the
// workspace, the host of an address, and otherwise just that, as for a file that may hold secrets.
std::string pattern_for(const PermissionIntent& intent, const WorkingDirectory& root);
// Whether he has allowed the other one with it. In a directory that means no secrets, and at the
// top of the workspace nothing that lies deeper.
bool always_allows(const PermissionIntent& shown, const PermissionIntent& intent, RealPaths& paths);
// The same in words, where it's more than he was shown: "all edits in src". Blank otherwise.
std::string shown_by_always(const PermissionIntent& intent, const WorkingDirectory& root);

// What holds when two say something about a call. Who only allows changes nothing.
std::optional<PermissionEffect> stricter(std::optional<PermissionEffect> effect,
                                         std::optional<PermissionEffect> other);

// What the rules say of a call that does all that; nothing when they say nothing. Of several
// rules for one thing the last counts, and of several things, such as the commands of a line, the
// strictest answer. The action
// of a rule names a tool, or a kind of intent such as "write_path". From a copy of a project its
// rules hold as well, also for reading what the copy has of its files.
std::optional<PermissionEffect> effect_of(const std::vector<PermissionRule>& rules,
                                          std::string_view tool,
                                          const std::vector<PermissionIntent>& intents,
                                          RealPaths& paths);

// What binds an agent: lists of which the strictest counts, and only the first can allow anything.
using PermissionRuleLists = std::vector<std::vector<PermissionRule>>;
std::optional<PermissionEffect> effect_of(const PermissionRuleLists& lists, std::string_view tool,
                                          const std::vector<PermissionIntent>& intents,
                                          RealPaths& paths);

// Because of which of its commands the rules say that of a line, but for those that `may_look`
// anyway. Blank when it's the only one, or nobody can tell.
std::string command_with(std::optional<PermissionEffect> effect, const PermissionRuleLists& lists,
                         std::string_view tool, const PermissionIntent& line, bool may_look,
                         RealPaths& paths);

// Whether a line may run a command that a rule forbids or asks about, and only the shell knows.
bool may_be_forbidden(const std::vector<PermissionRule>& rules, std::string_view tool,
                      const ExecShellIntent& line);

// Whether any rule keeps something of that kind from the tool, or `also_asked` allows it only with
// a question.
bool has_rules_about(const std::vector<PermissionRule>& rules, std::string_view tool,
                     const PermissionIntent& kind, bool also_asked);

// Tells which files the tool may not read, or `also_asked` only with a question; empty when no
// rule says so of any file.
PermissionPort::FileTest files_kept_by(const std::vector<PermissionRule>& rules,
                                       std::string_view tool, RealPaths paths, bool also_asked);

// Whether a file or directory is where programs keep the keys and passwords of their user, and
// whether such places are somewhere below a directory.
bool holds_users_keys(const std::string& file, RealPaths& paths);
bool has_users_keys_below(const std::string& directory, RealPaths& paths);

}  // namespace brask
