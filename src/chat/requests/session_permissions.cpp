/*
 * Decides for one session whether a tool call may go ahead, and puts to the user what neither
 * rules nor mode settle. A request passes from authorize to decide, which weighs it with judge,
 * looks through the grants the user gave earlier in the session, and asks through the broker when
 * there is still no answer. The text of the question and what an "Always" to it would cover are
 * put together in question_about. After a yes the rules, the mode and the grants are looked at
 * once more, since they can change while the question is open. For searches, kept_files turns the
 * same rules into a test for single files.
 */
#include "chat/requests/session_permissions.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "agent/permission/published_secrets.h"
#include "agent/tool_effects.h"
#include "base/log/log.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "chat/requests/said_of_command.h"

namespace brask {

namespace {

// Of what an agent tells somebody.
constexpr std::size_t kMostTold = 300;

// Who has read "all edits in src" means whatever tool makes them.
bool is_about_tool(const SessionPermissionGrant& grant, std::string_view tool,
                   const PermissionIntent& intent) {
  // Ties a grant to the kind of change and not to the tool: one given for a Write in src also
  // serves Edit, as both edit and hold the same kind of intent. A deletion holds another kind, so
  // its index differs and the grant doesn't reach it.
  const bool is_same_change = grant.shown && grant.shown->index() == intent.index() &&
                              effect_of(grant.tool_name) == ToolEffect::edits &&
                              effect_of(tool) == ToolEffect::edits;
  return grant.tool_name == "*" || is_same_change || equal_ignoring_case(grant.tool_name, tool);
}

// What the latest grant that is about it says; nothing when there is none.
std::optional<bool> granted(const std::vector<SessionPermissionGrant>& grants,
                            std::string_view tool, const PermissionIntent& intent,
                            RealPaths& paths) {
  // Newest first, so that a later answer overrides an earlier one. With a yes for src and then a
  // no for src/b, src/b meets the no, while src/c passes over it and finds the yes.
  for (const auto& grant : std::views::reverse(grants)) {
    if (!is_about_tool(grant, tool, intent)) continue;
    const std::string pattern = grant.resource_pattern.value_or("");
    // A grant that keeps the intent the user was shown is compared with that, and others by their
    // pattern. A refusal reaches further than a permission: it also counts when its pattern is
    // just some part of the resource's text, so a no for "src/b" hits "src/bc" too.
    const bool counts = grant.shown   ? always_allows(*grant.shown, intent, paths)
                        : grant.allow ? allows(pattern, intent, paths)
                                      : concerns(pattern, intent, paths) ||
                                            resource_of(intent).find(pattern) != std::string::npos;
    if (counts) return grant.allow;
  }
  return std::nullopt;
}

// The same for all of them: no when one is, and yes only when each is granted.
std::optional<bool> granted(const std::vector<SessionPermissionGrant>& grants,
                            std::string_view tool, const std::vector<PermissionIntent>& intents,
                            RealPaths& paths) {
  bool all_granted = true;
  for (const auto& intent : intents) {
    const auto answer = granted(grants, tool, intent, paths);
    // An empty optional doesn't equal false, so this leaves early for a real no and not for an
    // intent about which no grant says anything.
    if (answer == false) return false;
    // One intent without an answer is enough to lose the yes, but the loop goes on, because a
    // later one may still be refused.
    all_granted &= answer.has_value();
  }
  return all_granted ? std::optional(true) : std::nullopt;
}

// Whether a user who has allowed the one address has meant the other as well.
bool is_same_site(const PermissionIntent& allowed, const PermissionIntent& other) {
  // Gives nothing for an intent that isn't about the network or whose address can't be split, and
  // then the two don't count as the same site.
  const auto parts = [](const PermissionIntent& intent) {
    const auto* network = intent.as<NetworkIntent>();
    return network ? split_url(network->target) : std::nullopt;
  };
  const auto from = parts(allowed), to = parts(other);
  if (!from || !to || from->host != to->host) return false;
  // The step from http on port 80 to https on port 443 is the one change of scheme that passes.
  // The way back fails, and so does https on port 444, since there both scheme and port have to be
  // equal.
  const bool gets_encrypted =
      from->scheme == "http" && from->port == "80" && to->scheme == "https" && to->port == "443";
  return gets_encrypted || (from->scheme == to->scheme && from->port == to->port);
}

}  // namespace

// Wraps decide so that errors from the rules or the workspace come back as refusals and don't
// leave through the caller.
ApprovalDecision DaemonPermissionPort::authorize(const PermissionRequest& request) {
  try {
    ApprovalDecision decision = decide(request);
    // True when the user has seen a question, when the call may only look, or when the request
    // brought a danger with it. Commands approved in other ways, by a rule, a mode or an earlier
    // grant, go to unkept_.watch.
    const bool knows = decision.told || decision.unasked || !request.danger.empty();
    for (const PermissionIntent& intent : request.intents) {
      const auto* shell = intent.as<ExecShellIntent>();
      if (!shell || knows || !decision.approved()) continue;
      decision.said_of_lost = unkept_.watch(*shell, workspace_->root(), now_().turn_id,
                                            is_same_tool(request.tool_name, "job_start"));
    }
    return decision;
  } catch (const WorkspaceError& error) {
    return ApprovalDecision::deny("nobody can tell what the rules say of `" + request.tool_name +
                                  "`: " + error.what());
  } catch (const Failure& error) {
    return ApprovalDecision::deny(
        std::string("the permission rules in the settings can't be read: ") + error.what());
  }
}

// The agent's own lists stay in front and those of the helped agent follow. decide relies on that
// order when it takes rules.front() for a redirect.
PermissionRuleLists DaemonPermissionPort::rules_for(const PermissionRequest& request) const {
  PermissionRuleLists rules = rules_(request.agent);
  if (!request.helped_agent.empty())
    std::ranges::move(rules_(request.helped_agent), std::back_inserter(rules));
  return rules;
}

// Unlike what the user says in the settings, an answer of his holds for a while.
std::string said_of_always(const std::vector<PermissionIntent>& intents,
                           const WorkingDirectory& root) {
  // A set names each meaning once: two edits in src give "all edits in src" a single time. Intents
  // for which there is nothing to name leave an empty text, which is taken out so that it doesn't
  // end up between two "and"s.
  std::set<std::string> covered;
  for (const PermissionIntent& intent : intents) covered.insert(shown_by_always(intent, root));
  covered.erase("");
  return " (\"Always\" " + (covered.empty() ? "holds" : "means " + joined(covered, " and ")) +
         " in this chat until you close the window)";
}

// With all that the user has to know before he allows it. Finding that out can take a while.
DaemonPermissionBroker::Pending DaemonPermissionPort::question_about(
    const PermissionRequest& request, const std::vector<PermissionIntent>& intents,
    const Verdict& verdict, const Moment& now, RealPaths& paths) const {
  DaemonPermissionBroker::Pending question{.call_id = request.call_id,
                                           .session_id = session_id_,
                                           .round_id = now.round_id,
                                           .project_id = project_id_,
                                           .tool_name = request.tool_name,
                                           .description = request.description,
                                           .intents = intents};
  const bool is_note = effect_of(request.tool_name) == ToolEffect::notes;
  // What earlier grants were shown with lets meant_by_always offer a wider folder: after a yes for
  // app/orders/a, a question about app/items/deep/a offers all edits in app.
  std::vector<PermissionIntent> before;
  for (const auto& grant : broker_->grants(session_id_)) {
    if (grant.shown) before.push_back(*grant.shown);
  }
  std::vector<PermissionIntent> meant;
  for (const auto& intent : intents) {
    meant.push_back(meant_by_always(intent, before, paths));
    question.resources.push_back(resource_of(intent));
    // Notes get neither patterns nor, below, a meaning. An "Always" for one of them then isn't
    // bound to its text, and the next note passes whatever it says.
    if (!is_note) question.patterns.push_back(pattern_for(meant.back(), paths.root()));
    const auto* told = intent.as<CustomIntent>();
    // A description that is just the tool's name tells the user nothing, so the text of the call
    // is added, cut to kMostTold characters.
    if (told && request.description == request.tool_name) {
      question.description += fill_in(" \"{}\"", first_characters(told->detail, kMostTold));
    }
    if (const auto place = place_outside(intent, paths)) {
      question.description += " (by a link to " + *place + ")";
    }
    if (const auto directory = other_directory(intent, paths.root())) {
      question.description += " (in " + *directory + ")";
    }
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    const bool runs_on = is_same_tool(request.tool_name, "job_start");
    for (const std::string& it : said_of_command(*shell, paths, said_of_commit_, runs_on)) {
      question.description += " (" + it + ")";
    }
  }
  question.description = with_reason(verdict, question.description);
  // With a danger there is no offer of "Always", because answered_before ignores grants then and
  // the promise wouldn't hold.
  if (verdict.danger.empty()) question.description += said_of_always(meant, paths.root());
  if (!is_note) question.meant = std::move(meant);
  return question;
}

// The order of the steps carries the rules: a refusal by judge beats all else, a danger sets
// earlier grants aside, and grants are looked at before it matters whether anybody is there to
// ask.
ApprovalDecision DaemonPermissionPort::decide(const PermissionRequest& request) {
  const PermissionRuleLists rules = rules_for(request);
  RealPaths paths(workspace_);
  // Taken once, so that the checks after the question are about the same turn as those before it.
  const Moment now = now_();
  const auto mode = broker_->effective_mode(session_id_, now.turn_id, request.policy);
  const bool is_alone = broker_->is_alone(session_id_, now.turn_id);
  // A search that found nothing counts only while there is somebody to ask.
  const Standing standing{.mode = mode,
                          .rules = rules,
                          .needs_user = request.needs_user,
                          .looked_in_vain = request.looked_in_vain && !is_alone};
  Verdict verdict = judge(standing, request.tool_name, request.intents, request.reads, paths);
  if (verdict.effect == PermissionEffect::deny) return ApprovalDecision::deny(verdict.why);
  // The end of a background job begins a turn of its own, which has only the limits of the session.
  if (mode == DaemonPermissionMode::read_only && is_same_tool(request.tool_name, "job_start") &&
      broker_->effective_mode(session_id_, "", request.policy) != DaemonPermissionMode::read_only) {
    return ApprovalDecision::deny("tool `" + request.tool_name +
                                  "` blocked by read-only permission mode");
  }
  // Paths that are read join the other intents, so a grant has to cover them as well: a yes for
  // the edit alone doesn't settle a call that also reads elsewhere.
  std::vector<PermissionIntent> intents = request.intents;
  for (const auto& path : request.reads) intents.push_back(ReadPathIntent{path});
  std::string needs_word = request.danger;  // whatever the user has allowed
  for (const PermissionIntent& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (shell && needs_word.empty()) needs_word = said_of_published_secrets(*shell, paths);
  }
  if (verdict.effect == PermissionEffect::allow && needs_word.empty()) {
    // What the user has allowed once and for all is more than looking.
    const bool may_only_look =
        verdict.unasked &&
        (mode == DaemonPermissionMode::read_only ||
         granted(broker_->grants(session_id_), request.tool_name, intents, paths) != true);
    // The flag marks an approval that rests on the call being a mere look. In read-only mode it
    // stays set whatever was granted; otherwise a grant for every intent clears it.
    return ApprovalDecision::approve(may_only_look);
  }

  // Set in both places: why goes into the log, and danger keeps answered_before from using a grant
  // and question_about from offering "Always".
  if (!needs_word.empty()) verdict.why = verdict.danger = needs_word;
  // Reads the grants anew at each call, which is why it can serve a second time after the
  // question, when there may be new ones.
  const auto answered_before = [&]() -> std::optional<ApprovalDecision> {
    if (!verdict.danger.empty()) return std::nullopt;  // no other answer covers that
    const auto answer = granted(broker_->grants(session_id_), request.tool_name, intents, paths);
    if (!answer) return std::nullopt;
    return *answer ? ApprovalDecision::approve()
                   : ApprovalDecision::deny("denied by session permission rule for `" +
                                            request.tool_name + "`");
  };
  if (const auto answer = answered_before()) return *answer;

  if (const auto& from = request.led_on_from) {
    // A rule that allows an address says nothing of others there, as a user does who was asked.
    const bool was_asked =
        effect_of(rules.front(), request.tool_name, {*from}, paths) != PermissionEffect::allow;
    if (was_asked && !effect_of(rules, request.tool_name, intents, paths) &&
        std::ranges::all_of(
            intents, [&](const PermissionIntent& intent) { return is_same_site(*from, intent); })) {
      return ApprovalDecision::approve();
    }
    // A redirect that doesn't pass is refused here and not asked about. A separate call for the
    // new address has no led_on_from and can reach the question.
    return ApprovalDecision::deny("the user has to be asked first, by a call for just that");
  }
  // Otherwise a failure would tell what is in there.
  const auto may_read_files_of = [&](const std::vector<PermissionIntent>& changes) {
    std::vector<std::string> files;
    for (const PermissionIntent& intent : changes) files.push_back(resource_of(intent));
    // Weighs the changed paths as if the Read tool wanted them. Just a plain allow will do: where
    // reading would need a question, the user is asked about the change and the failure stays
    // untold.
    return judge({.mode = mode, .rules = rules}, "Read", {}, files, paths).effect ==
           PermissionEffect::allow;
  };
  // Stands after the grants, so what the user has allowed before still works while he is away.
  if (is_alone) {
    return ApprovalDecision::deny("`" + request.tool_name +
                                  "` needs the user's permission, and nobody is there to give it");
  }
  // The test for failure runs last, once it is known that the files may be read. It is optional,
  // hence the first check.
  if (request.fails_anyway && may_read_files_of(request.intents) && request.fails_anyway()) {
    return ApprovalDecision::deny("it would fail");
  }
  log(LogLevel::info, "permissions",
      fill_in("Asks about `{}` ({}): {}", request.tool_name, request.call_id, verdict.why));
  ApprovalDecision answer =
      broker_->ask(question_about(request, intents, verdict, now, paths), events_);
  if (!answer.approved()) return answer;
  // The question may have been open for hours, and the user has forbidden more since then.
  const PermissionRuleLists rules_now = rules_for(request);
  const auto mode_now = broker_->effective_mode(session_id_, now.turn_id, request.policy);
  // Only a refusal matters this time. A verdict that asks has just had its answer.
  const Verdict last =
      judge({.mode = mode_now, .rules = rules_now, .needs_user = request.needs_user},
            request.tool_name, request.intents, request.reads, paths);
  if (last.effect == PermissionEffect::deny) return ApprovalDecision::deny(last.why);
  // A refusal granted while the question was open beats the yes. Without any grant, or with a
  // danger, the user's answer stands.
  answer = answered_before().value_or(answer);
  // Tells authorize that the user has seen the question, so it doesn't have the command watched.
  answer.told = true;
  return answer;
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
    // The test is handed out and outlives this call, so it takes its own copy of paths; a
    // reference would dangle.
    tests.push_back([paths](const std::filesystem::path& file) mutable {
      return holds_users_keys(file, paths);
    });
  }
  for (const auto& rules : rules_(agent)) {
    const auto of_directory = effect_of(rules, tool, {ReadPathIntent{directory}}, paths);
    // The last argument says whether files about which rules ask are kept too. If the rules ask
    // about the directory itself, the user has answered by the time of the search and just the
    // forbidden files remain kept; otherwise "*.pem" with ask keeps x.pem out.
    auto kept = files_kept_by(rules, tool, paths, of_directory != PermissionEffect::ask);
    if (kept) tests.push_back(std::move(kept));
  }
  // Each list of rules adds its own test, so a file kept by one list isn't set free by another.
  return kept_by_any(std::move(tests));
}

}  // namespace brask
