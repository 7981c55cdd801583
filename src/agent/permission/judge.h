// The one judge of what agents do, ours and those of other programs: may this agent do this,
// unasked?
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/permission_mode.h"
#include "agent/permission/permission_patterns.h"

namespace brask {

// The rules as they bind commands that write: who wants to be asked about all changes doesn't mean
// each build.
PermissionRuleLists about_certain_files(PermissionRuleLists lists);

PermissionPort::FileTest files_kept_by(const PermissionRuleLists& lists, std::string_view tool,
                                       const RealPaths& paths, bool also_asked);

// Tells which files any of these keeps; empty when there is none.
PermissionPort::FileTest kept_by_any(std::vector<PermissionPort::FileTest> tests);

struct Standing {
  DaemonPermissionMode mode = DaemonPermissionMode::ask;
  const PermissionRuleLists& rules;
  // Its commands run with all keys of the user, and git runs there as he has it. It tells what it
  // is about to do as it likes, so no rule allows it anything. What it fetches is free.
  bool is_other_program = false;
  bool needs_user = false;      // that everything is allowed isn't enough
  bool looked_in_vain = false;  // see PermissionRequest
  bool is_harmless = false;     // the tool itself only looks, whatever it's called
  // Files that no line shows unasked, besides those of the rules.
  PermissionPort::FileTest also_kept = {};
};

struct Verdict {
  PermissionEffect effect = PermissionEffect::ask;  // which the user may have answered before
  // For the agent when it is denied, and for the log when somebody is asked.
  std::string why = {};
  std::string danger = {};  // of which he is warned, and which no earlier answer covers
  bool is_usual = false;    // nothing but the lack of a rule is why
  bool unasked = false;     // as ApprovalDecision has it
};

// The text of a question, with what is particular about it.
std::string with_reason(const Verdict& verdict, const std::string& text);

// Of a call that does all that. What it `reads` besides needs no permission, but the rules may be
// about it. Throws WorkspaceError when nobody can tell where a path leads.
Verdict judge(const Standing& standing, std::string_view tool,
              const std::vector<PermissionIntent>& intents, const std::vector<std::string>& reads,
              RealPaths& paths);

// A file that is called like a secret, and that a command shows though nobody has named it. Empty
// where there is none.
std::string secret_shown_by(const ExecShellIntent& command, RealPaths& paths);

// Whether a line does no more than read where it runs, and shows nothing that is `kept`, no keys
// and nothing that the user has hidden: so it may run unasked, as prepare_command() has it.
bool only_looks(const ExecShellIntent& command, WorkspacePort& workspace,
                const PermissionPort::FileTest& kept = {});

}  // namespace brask
