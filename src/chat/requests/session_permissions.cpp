#include "chat/requests/session_permissions.h"

#include <algorithm>
#include <ranges>

#include "agent/tool_effects.h"
#include "agent/workspace/command_safety.h"
#include "agent/workspace/kept_files.h"
#include "agent/workspace/written_path.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "chat/requests/permission_patterns.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using FileTest = PermissionPort::FileTest;

// Tells which files any of these keeps; empty when there is none.
FileTest any_of(std::vector<FileTest> tests) {
  if (tests.empty()) return {};
  return [tests = std::move(tests)](const std::filesystem::path& file) {
    return std::ranges::any_of(tests, [&](const FileTest& keeps) { return keeps(file); });
  };
}

// Tells which files any list of rules forbids to read, or `also_asked` allows only with a question.
FileTest kept_from_reading(const PermissionRuleLists& lists, const RealPaths& paths,
                           bool also_asked) {
  std::vector<FileTest> tests;
  for (const auto& rules : lists) {
    if (auto kept = files_kept_by(rules, "Read", paths, also_asked)) {
      tests.push_back(std::move(kept));
    }
  }
  return any_of(std::move(tests));
}

bool only_reads(const PermissionIntent& intent, WorkspacePort& workspace,
                const FileTest& kept = {}) {
  if (const auto* shell = intent.as<ExecShellIntent>()) {
    // Of another machine nobody here knows where its links lead, and what its shells do first.
    return !workspace.is_remote() &&
           classify_command_safety(shell->command, shell->powershell) == CommandSafety::read_only &&
           !workspace.may_do_more_than_read(shell->command, shell->workdir, kept);
  }
  return intent.as<ReadPathIntent>() != nullptr;
}

// Why the user should look twice, if so.
std::optional<std::string> danger_of(const std::vector<PermissionIntent>& intents) {
  for (const auto& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    if (auto reason = classify_dangerous_command(shell->command)) return std::string(*reason);
  }
  return std::nullopt;
}

// What the latest grant that is about it says; nothing when there is none.
std::optional<bool> granted(const std::vector<SessionPermissionGrant>& grants,
                            std::string_view tool, const PermissionIntent& intent,
                            RealPaths& paths) {
  for (const auto& grant : std::views::reverse(grants)) {
    if (grant.tool_name != "*" && !equal_ignoring_case(grant.tool_name, tool)) continue;
    const std::string pattern = grant.resource_pattern.value_or("");
    const bool counts = grant.exactly ? intent == *grant.exactly
                        : grant.allow ? allows(pattern, intent, paths)
                                      : concerns(pattern, intent, paths) ||
                                            resource_of(intent).find(pattern) != std::string::npos;
    if (counts) return grant.allow;
  }
  return std::nullopt;
}

// Whether a user who has allowed the one address has meant the other as well.
bool is_same_site(const PermissionIntent& allowed, const PermissionIntent& other) {
  const auto parts = [](const PermissionIntent& intent) {
    const auto* network = intent.as<NetworkIntent>();
    return network ? split_url(network->target) : std::nullopt;
  };
  const auto from = parts(allowed), to = parts(other);
  if (!from || !to || from->host != to->host) return false;
  const bool gets_encrypted =
      from->scheme == "http" && from->port == "80" && to->scheme == "https" && to->port == "443";
  return gets_encrypted || (from->scheme == to->scheme && from->port == to->port);
}

// Commands are looked at elsewhere: see may_do_more_than_read().
bool shows_users_keys(std::string_view tool, const std::vector<PermissionIntent>& intents,
                      RealPaths& paths) {
  return effect_of(tool) != ToolEffect::lists_files &&
         std::ranges::any_of(intents, [&](const PermissionIntent& intent) {
           const auto* read = intent.as<ReadPathIntent>();
           return read && holds_users_keys(read->path, paths);
         });
}

// Why commands that are allowed as such mustn't run, or have to be asked about: they would show
// files on this machine that are kept back.
struct ShownFile {
  bool is_forbidden = false;
  std::string why = {};
};
std::optional<ShownFile> shown_file(const std::vector<PermissionIntent>& intents,
                                    const PermissionRuleLists& rules, RealPaths& paths) {
  const auto root = paths.root().here();
  const auto is_command = [](const PermissionIntent& it) { return it.as<ExecShellIntent>(); };
  if (!root || std::ranges::none_of(intents, is_command)) return std::nullopt;
  const SecretPlaces secrets;
  const KeptFiles ours{
      .hold = [&](const auto& file) { return secrets.hold(file); },
      .may_lie_below = [&](const auto& place) { return secrets.lie_below(place); }};
  const FileTest is_kept = kept_from_reading(rules, paths, true);
  const FileTest is_forbidden = kept_from_reading(rules, paths, false);
  bool needs_question = false;
  const KeptFiles forbidden_by_rules{.hold = [&](const auto& file) {
    if (!is_kept(file)) return false;
    needs_question = true;
    return is_forbidden && is_forbidden(file);
  }};
  for (const PermissionIntent& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell || shell->powershell) continue;
    const std::filesystem::path directory = written_path(*root, shell->workdir);
    const auto secret = kept_file_read_by(shell->command, directory, ours);
    if (secret && !secret->empty()) {
      return ShownFile{true, "it would read " + secret->string() + ", which no agent gets to see"};
    }
    if (!is_kept) continue;
    const auto file = kept_file_read_by(shell->command, directory, forbidden_by_rules);
    if (file && !file->empty()) {
      return ShownFile{true,
                       "it would read " + file->string() + ", which a permission rule forbids"};
    }
    needs_question |= file.has_value();  // nobody can tell what it would read
  }
  return needs_question ? std::optional(ShownFile()) : std::nullopt;
}

}  // namespace

ApprovalDecision DaemonPermissionPort::authorize(const PermissionRequest& request) {
  try {
    return decide(request);
  } catch (const WorkspaceError& error) {
    return ApprovalDecision::deny("nobody can tell what the rules say of `" + request.tool_name +
                                  "`: " + error.what());
  }
}

ApprovalDecision DaemonPermissionPort::decide(const PermissionRequest& request) {
  const auto denied_by = [&](const std::string& what) {
    return ApprovalDecision::deny("denied by " + what + " for `" + request.tool_name + "`");
  };
  // What is only read needs no permission, but a rule may be about it.
  std::vector<PermissionIntent> intents = request.intents;
  for (const auto& path : request.reads) intents.push_back(ReadPathIntent{path});
  PermissionRuleLists rules;
  try {
    rules = rules_(request.agent);
    if (!request.helped_agent.empty())
      std::ranges::move(rules_(request.helped_agent), std::back_inserter(rules));
  } catch (const Failure& error) {
    return ApprovalDecision::deny(
        std::string("the permission rules in the settings can't be read: ") + error.what());
  }
  RealPaths paths(workspace_);
  auto rule = effect_of(rules.front(), request.tool_name, intents, paths);
  for (const auto& others : rules | std::views::drop(1)) {
    rule = stricter(rule, effect_of(others, request.tool_name, intents, paths));
  }
  if (rule == PermissionEffect::deny) return denied_by("permission rule");
  const Moment now = now_();
  const auto mode = broker_->effective_mode(session_id_, now.turn_id, request.policy);
  const bool asks = rule == PermissionEffect::ask || request.needs_user ||
                    (mode != DaemonPermissionMode::full_access &&
                     shows_users_keys(request.tool_name, intents, paths));
  if (request.intents.empty() && !asks) return ApprovalDecision::approve();

  // To find that out takes a while for commands, and in the other modes nobody wants to know.
  const bool harmless =
      (mode == DaemonPermissionMode::read_only || mode == DaemonPermissionMode::auto_approve) &&
      std::ranges::all_of(
          intents, [&](const PermissionIntent& intent) { return only_reads(intent, *workspace_); });
  // The end of a background job begins a turn of its own, which has only the limits of the session.
  const auto outlives_limits = [&] {
    return is_same_tool(request.tool_name, "job_start") &&
           broker_->effective_mode(session_id_, "", request.policy) !=
               DaemonPermissionMode::read_only;
  };
  if (mode == DaemonPermissionMode::read_only && (!harmless || outlives_limits())) {
    return ApprovalDecision::deny("tool `" + request.tool_name +
                                  "` blocked by read-only permission mode");
  }
  // Commands read files as well: what a rule keeps from being read is not for them, unasked.
  const auto reads_nothing_kept = [&] {
    const FileTest kept = kept_from_reading(rules, paths, true);
    return !kept || std::ranges::all_of(intents, [&](const PermissionIntent& intent) {
      return only_reads(intent, *workspace_, kept);
    });
  };
  if (!asks && harmless && reads_nothing_kept()) return ApprovalDecision::approve();
  // Whoever allows all commands still means what he says of files. What nobody can judge runs.
  const bool allows_all =
      mode == DaemonPermissionMode::full_access || rule == PermissionEffect::allow;
  const auto shown = allows_all ? shown_file(intents, rules, paths) : std::nullopt;
  if (shown && shown->is_forbidden) return ApprovalDecision::deny(shown->why);
  const bool shows_kept = shown.has_value();
  if (!asks && !shows_kept && mode == DaemonPermissionMode::full_access) {
    return ApprovalDecision::approve();
  }

  DaemonPermissionBroker::Pending question{.call_id = request.call_id,
                                           .session_id = session_id_,
                                           .round_id = now.round_id,
                                           .project_id = project_id_,
                                           .tool_name = request.tool_name,
                                           .description = request.description,
                                           .intents = intents};
  const bool is_note = effect_of(request.tool_name) == ToolEffect::notes;
  for (const auto& intent : intents) {
    question.resources.push_back(resource_of(intent));
    if (!is_note) question.patterns.push_back(pattern_for(intent, paths.root()));
    if (const auto place = place_outside(intent, paths)) {
      question.description += " (by a link to " + *place + ")";
    }
    if (const auto directory = other_directory(intent, paths.root())) {
      question.description += " (in " + *directory + ")";
    }
  }
  if (const auto danger = danger_of(intents)) {
    // No earlier answer covers this.
    question.description = "[HIGH RISK: " + *danger + "] " + question.description;
  } else {
    const auto grants = broker_->grants(session_id_);
    bool all_granted = true;
    for (const auto& intent : intents) {
      const auto answer = granted(grants, request.tool_name, intent, paths);
      if (answer == false) return denied_by("session permission rule");
      all_granted &= answer.has_value();
    }
    if (all_granted || (rule == PermissionEffect::allow && !shows_kept)) {
      return ApprovalDecision::approve();
    }
  }
  if (const auto& from = request.led_on_from) {
    // A rule that allows an address says nothing of others there, as a user does who was asked.
    const bool was_asked =
        effect_of(rules.front(), request.tool_name, {*from}, paths) != PermissionEffect::allow;
    if (!rule && was_asked && std::ranges::all_of(intents, [&](const PermissionIntent& intent) {
          return is_same_site(*from, intent);
        })) {
      return ApprovalDecision::approve();
    }
    return ApprovalDecision::deny("the user has to be asked first, by a call for just that");
  }
  if (broker_->is_alone(session_id_, now.turn_id)) {
    return ApprovalDecision::deny("`" + request.tool_name +
                                  "` needs the user's permission, and nobody is there to give it");
  }
  return broker_->ask(std::move(question), events_);
}

// Who was asked about the directory has answered for all files in it about which rules ask.
PermissionPort::FileTest DaemonPermissionPort::kept_files(std::string_view tool,
                                                          const std::string& directory,
                                                          const std::string& agent) const {
  RealPaths paths(workspace_, workspace_->is_remote() ? std::optional(directory) : std::nullopt);
  // Who searches a whole home directory doesn't mean the keys in it.
  const bool keeps_keys =
      !holds_users_keys(directory, paths) && has_users_keys_below(directory, paths);
  std::vector<FileTest> tests;
  if (keeps_keys) {
    tests.push_back([paths](const std::filesystem::path& file) mutable {
      return holds_users_keys(file, paths);
    });
  }
  for (const auto& rules : rules_(agent)) {
    const auto of_directory = effect_of(rules, tool, {ReadPathIntent{directory}}, paths);
    auto kept = files_kept_by(rules, tool, paths, of_directory != PermissionEffect::ask);
    if (kept) tests.push_back(std::move(kept));
  }
  return any_of(std::move(tests));
}

std::optional<PermissionEffect> OutsideRules::effect(std::string_view tool,
                                                     const std::vector<PermissionIntent>& intents) {
  std::optional<PermissionEffect> said;
  for (const auto& all : rules_) said = stricter(said, effect_of(all, tool, intents, paths_));
  return said;
}

std::optional<PermissionEffect> OutsideRules::effect_of_shown(
    const std::vector<PermissionIntent>& intents) {
  const auto shown = shown_file(intents, rules_, paths_);
  if (!shown) return std::nullopt;
  return shown->is_forbidden ? PermissionEffect::deny : PermissionEffect::ask;
}

bool OutsideRules::may_run(const std::string& command, const std::string& directory) {
  const ExecShellIntent intent{.command = command, .workdir = directory};
  return only_reads(intent, *workspace_, kept_from_reading(rules_, paths_, true));
}

bool OutsideRules::may_look_at(const std::string& file, bool searches) {
  const std::vector<PermissionIntent> intents = {ReadPathIntent{file}};
  if (effect("Read", intents) || shows_users_keys("Read", intents, paths_)) return false;
  if (const auto root = workspace_->root().here()) {
    const SecretPlaces secrets;
    const std::filesystem::path place = written_path(*root, file);
    if (secrets.hold(place) || (searches && secrets.lie_below(place))) return false;
  }
  // An agent of another program leaves nothing out.
  return !searches ||
         (!has_users_keys_below(file, paths_) && !kept_from_reading(rules_, paths_, true));
}

}  // namespace brask
