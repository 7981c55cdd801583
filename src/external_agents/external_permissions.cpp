// What the agents of the ExternalSessions may do, and what they ask the user.
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission/judge.h"
#include "agent/permission/published_secrets.h"
#include "agent/tool_effects.h"
#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/text/joined.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "changes/review/command_losses.h"
#include "chat/requests/said_of_command.h"
#include "external_agents/client/agent_question.h"
#include "external_agents/client/permission_rules.h"
#include "external_agents/external_chat.h"
#include "external_agents/external_sessions.h"
#include "external_agents/turns/tool_watches.h"
#include "external_agents/turns/turn_question.h"

namespace brask {

namespace {

template <class Intent>
std::vector<Intent> intents_in(const std::vector<AskedPart>& parts) {
  // A guess at what the agent might do is left out, so that no warning or pause rests on it. The
  // order of parts and intents is kept.
  std::vector<Intent> found;
  for (const AskedPart& part : parts) {
    if (part.is_guess) continue;
    for (const PermissionIntent& intent : part.intents) {
      if (const auto* it = intent.as<Intent>()) found.push_back(*it);
    }
  }
  return found;
}

// What the user is asked: the request's own title, or else what it's about, and what the agent has
// only told before.
std::string question_about(const acp::PermissionRequest& request,
                           const std::vector<AskedPart>& parts) {
  const std::string title = request.tool_call.title.value_or("");
  std::vector<std::string> said;
  if (!is_blank(title)) said.push_back(title);
  for (const AskedPart& part : parts) {
    // What the request itself asks for is clear once it has a title. What was told earlier needs
    // naming even then, unless it only reads.
    const bool is_clear = part.was_told ? part.tool == "Read" : !is_blank(title);
    if (is_clear || part.tool.empty()) continue;
    for (const PermissionIntent& intent : part.intents) {
      const std::string what = resource_of(intent);
      const bool is_command = intent.as<ExecShellIntent>();
      // A command has to stand in the title as a whole, a file only by its name. With the title
      // "Edit main.cpp", src/main.cpp adds nothing, but a command "make clean" told before gives
      // "Edit main.cpp; make clean".
      const std::string name = is_command ? what : std::filesystem::path(what).filename().string();
      // A path such as "src/" has no file name, and is then said in full.
      if (name.empty() || title.find(name) == title.npos) add_once(said, what);
    }
  }
  return said.empty() ? "Change a file" : joined(said, "; ");
}

}  // namespace

AcpClientPermissionMode ExternalSessions::permission_mode(const std::string& session_id,
                                                          const std::string& client_id) const {
  using Mode = AcpClientPermissionMode;
  const std::string turn = active_turn(session_id).value_or("");
  const DaemonPermissionBroker& broker = parts_.permissions;
  // A mode set for the session or the turn replaces the client's usual one. If the client is
  // usually read-only and the session was set to full access, usual becomes ask, and the switch
  // below gives allow_once.
  const bool has_said = broker.session_mode(session_id) || broker.turn_mode(session_id, turn);
  const Mode usual = has_said ? Mode::ask : parts_.usual_permission(client_id);
  // A turn that runs without the user gets leave where he would be asked, and nowhere else.
  if (usual == Mode::read_only || usual == Mode::reject_once) return usual;
  switch (broker.effective_mode(session_id, turn, BashPermissionPolicy::always_ask)) {
    case DaemonPermissionMode::ask:
      // An agent on auto is let through only while no mode was set for the session or turn. If one
      // was set, it wins.
      if (const auto chat = find(session_id); !has_said && chat && chat->agent->is_on_auto()) {
        return Mode::allow_once;
      }
      return usual;
    case DaemonPermissionMode::auto_approve:
      return Mode::ask;  // about all that does more than read: see decide()
    case DaemonPermissionMode::full_access:
      return Mode::allow_once;
    case DaemonPermissionMode::read_only:
      return Mode::read_only;
  }
  return Mode::ask;
}

bool ExternalSessions::may_only_read(const std::string& session_id) const {
  const auto chat = find(session_id);
  if (!chat) return true;  // it has been closed, and its agent is about to end
  const auto mode = permission_mode(session_id, chat->agent->client_id);
  // Rejecting counts as reading only: in neither mode does the agent get leave to change
  // something.
  return mode == AcpClientPermissionMode::read_only || mode == AcpClientPermissionMode::reject_once;
}

// Answers a request of the agent in steps: let the turn's stream catch up, answer a question that
// is no tool call, judge the tool by mode and rules, turn a yes into a question where work or
// secrets are at stake, and ask the user. The judging has to come after the catching up, because
// asked_parts() also uses what the agent told before.
acp::PermissionResponse ExternalSessions::permit(const std::string& session_id,
                                                 const std::string& client_id,
                                                 const acp::PermissionRequest& request) {
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  const AgentSession* agent = chat ? chat->agent.get() : nullptr;
  const auto asked =
      agent && agent->is_antigravity() ? AgentQuestion::in(to_json(request)) : std::nullopt;
  // It goes on with the answer. By then the review has to have seen what it did before.
  if (running && running->was_sent()) {
    // Shared with the errand, which may run after this method has stopped waiting.
    const auto has_caught_up = std::make_shared<Watched<bool>>();
    running->errands.send([=, is_tool = !asked](TurnStream& stream) {
      if (is_tool) stream.take_question(request.tool_call);
      has_caught_up->set(true);
    });
    // The errand may never run if the turn ends first. So a cancelled turn, or another one in its
    // place, ends the wait too.
    wait_any(has_caught_up->until(true), running->cancelled().until(true),
             chat->turn.until([&](const auto& now) { return now != running; }));
  }
  // Whoever has stopped the agent wants nothing more done, though it may not have heard of that.
  if (running && running->is_cancelled()) return {acp::PermissionCancelled()};
  if (asked) {
    // No answer is passed on as cancelled, not as a refusal, since the agent asked for a choice
    // and not for leave.
    const auto answers = ask(session_id, *asked);
    if (!answers) return {acp::PermissionCancelled()};
    return {acp::PermissionSelected{std::string(answers->find("selection")->text().value())}};
  }
  // Some agents never tell what has become of a tool that was refused.
  const auto told = [&](acp::PermissionResponse answer) {
    // All answers from here on go through this, those of the rules as well as those of the user.
    if (running && !allows(answer, request.options)) {
      running->errands.send(
          [call = request.tool_call.id](TurnStream& stream) { stream.refuse(call); });
    }
    return answer;
  };
  const auto parts = asked_parts(request);
  Verdict verdict = decide(session_id, client_id, parts);
  const auto watches = running ? *running->watches.lock() : nullptr;
  const auto commands = intents_in<ExecShellIntent>(parts);
  // A loss that the watches know of comes first. Only without one are the commands themselves
  // looked at.
  std::string lost = watches ? watches->lost(request.tool_call.id) : "";
  const auto root = chat ? place_of(session_id, {}).at.root.here() : std::nullopt;
  for (const ExecShellIntent& command : commands) {
    // Needed only where the verdict is to allow: otherwise the user is asked anyway or the request
    // is refused. The first loss found ends the search.
    if (!root || verdict.effect != PermissionEffect::allow || !lost.empty()) break;
    lost = surely_lost_by(command, {*root});
  }
  // A refusal stands. An allow becomes a question as soon as there is something to warn of, so
  // even full access doesn't let a command that surely loses work pass in silence.
  if (verdict.effect != PermissionEffect::deny) {
    if (lost.empty()) lost = said_of_published(session_id, commands);
    if (!lost.empty()) verdict = {.effect = PermissionEffect::ask, .danger = lost};
  }
  if (verdict.effect != PermissionEffect::ask) {
    // Until now it has done nothing.
    if (watches) watches->pause(request.tool_call.id, commands);
    return told(answer_unasked(request, verdict.effect == PermissionEffect::allow));
  }
  // Only the copy gets the new title. What is noted and judged later is the request as the agent
  // made it.
  acp::PermissionRequest question = request;
  question.tool_call.title = with_reason(verdict, question_about(request, parts));
  auto answer = ask(session_id, chat.get(), question);
  // The user may have forbidden more since the question was asked, and the agent have told more.
  if (answer.outcome.as<acp::PermissionSelected>() &&
      decide(session_id, client_id, asked_parts(request)).effect == PermissionEffect::deny) {
    return told(answer_unasked(request, false));
  }
  // Comes after the second check, so that a yes which was overruled isn't kept for may_call() to
  // find.
  if (chat) chat->allowed.note(request, answer);
  return told(answer);
}

// Brings mode and rules to one verdict for all parts. The strictest part wins: one deny refuses
// the whole request, one ask makes it a question, and it is allowed only if nothing objects.
Verdict ExternalSessions::decide(const std::string& session_id, const std::string& client_id,
                                 const std::vector<AskedPart>& parts) const {
  using enum PermissionEffect;
  using Mode = DaemonPermissionMode;
  const auto client_mode = permission_mode(session_id, client_id);
  if (client_mode == AcpClientPermissionMode::reject_once) return {deny};
  // permission_mode() gives ask both for asking about everything and for automatic approval. The
  // broker is asked again to tell the two apart.
  const bool is_smart =
      parts_.permissions.effective_mode(session_id, active_turn(session_id).value_or(""),
                                        BashPermissionPolicy::always_ask) == Mode::auto_approve;
  const Mode mode = client_mode == AcpClientPermissionMode::read_only    ? Mode::read_only
                    : client_mode == AcpClientPermissionMode::allow_once ? Mode::full_access
                    : is_smart                                           ? Mode::auto_approve
                                                                         : Mode::ask;
  const AgentRules rules = parts_.rules(session_id, place_of(session_id, {}));
  RealPaths paths(rules.workspace);
  Verdict all{allow};
  for (const AskedPart& part : parts) {
    // A guess is judged as if all were allowed, and only a deny is taken from it. Thus a rule that
    // forbids still works on what is merely supposed, but the user isn't asked about it.
    const Standing standing{.mode = part.is_guess ? Mode::full_access : mode,
                            .rules = rules.lists,
                            .is_other_program = true,
                            // Who is asked about everything wants to hear of what is harmless, too.
                            .needs_user = mode == Mode::ask,
                            .is_harmless = part.is_harmless};
    const auto verdict = judge(standing, part.tool, part.intents, {}, paths);
    if (verdict.effect == deny) return {deny};
    if (part.is_guess) continue;
    // The first that asks says why, unless only a later one is dangerous.
    const bool says_why = all.effect == allow || (all.danger.empty() && !verdict.danger.empty());
    if (verdict.effect == ask && says_why) all = verdict;
    all.unasked |= verdict.unasked;
  }
  // In read-only mode there is no question to the user, so what would need one is refused.
  if (all.effect == ask && mode == Mode::read_only) all.effect = deny;
  return all;
}

std::string ExternalSessions::said_of_published(
    const std::string& session_id, const std::vector<ExecShellIntent>& commands) const {
  std::string said;
  // Spares reading the rules when there is no command to look at.
  if (commands.empty()) return said;
  RealPaths paths(parts_.rules(session_id, place_of(session_id, {})).workspace);
  for (const ExecShellIntent& command : commands) {
    // The first warning is enough; later commands aren't looked at once there is one.
    if (said.empty()) said = said_of_published_secrets(command, paths);
  }
  return said;
}

// Puts a request to the user, with warnings on the options that allow it. permit() and may_call()
// both end here once mode and rules leave the decision open.
acp::PermissionResponse ExternalSessions::ask(const std::string& session_id, const Chat* chat,
                                              const acp::PermissionRequest& request) {
  // Stands in for the turn's own signal when no turn runs. It is never set, so it doesn't end a
  // question early.
  static const Watched<bool> kGoesOn;
  const auto running = chat ? chat->turn.get() : nullptr;
  // Nobody is there to answer, so the answer is no at once and the turn isn't held up.
  if (running && parts_.permissions.is_alone(session_id, running->id)) {
    return answer_of_user(request.options, false, std::nullopt);
  }
  const auto watches = running ? *running->watches.lock() : nullptr;
  const auto parts = asked_parts(request);
  const auto commands = intents_in<ExecShellIntent>(parts);
  // Held until this method returns, and so for the whole time that the question is open.
  const auto pause = watches ? watches->pause(request.tool_call.id, commands) : nullptr;
  auto judged = commands;
  for (const auto& it : intents_in<DeletePathIntent>(parts)) {
    // Deletions are put as commands so that one check covers both; nothing runs. A path "a b"
    // becomes one quoted word, and after "--" a path that begins with a dash isn't taken for an
    // option. The pause above gets the real commands only.
    judged.push_back({.command = "rm -rf -- " + shell_quote(it.path)});
  }
  std::vector<std::string> said;
  if (chat && !judged.empty()) {
    const AgentPlace place = place_of(session_id, {});
    // A function and not a value, so that the commit is looked into only if a command calls for
    // it.
    const auto said_of_commit = [&] { return parts_.said_of_commit(session_id, place); };
    RealPaths paths(parts_.rules(session_id, place).workspace);
    for (const ExecShellIntent& command : judged) {
      std::ranges::move(said_of_command(command, paths, said_of_commit), std::back_inserter(said));
    }
  }
  acp::PermissionRequest shown = request;
  for (acp::PermissionOption& option : shown.options) {
    const bool allows = option.kind == acp::PermissionKind::allow_once ||
                        option.kind == acp::PermissionKind::allow_always;
    // Options that refuse carry no warning. On the others it takes the place of any meta that the
    // agent has sent.
    if (allows && !said.empty()) option.meta = Json{{std::string(kWarning), joined(said, "; ")}};
  }
  // Within a turn, the turn says when questions end and how long an answer may take. Without one,
  // kPatienceOfErrands from now is the limit.
  return questions_.ask(session_id, shown, parts_.events,
                        running ? running->questions_ended() : kGoesOn,
                        running ? running->last_answer() : after(kPatienceOfErrands));
}

// Decides on a call to one of the daemon's own tools. A deny comes first, then what needs no
// question, then a yes that was given before, and at last the user. Whatever isn't clearly agreed
// to ends in the same refusal.
ApprovalDecision ExternalSessions::may_call(const std::string& session_id,
                                            const DaemonToolCall& call) {
  using enum PermissionEffect;
  const auto refusal = ApprovalDecision::deny("the user hasn't allowed it");
  const auto chat = find(session_id);
  if (!chat) return refusal;  // it has been closed, and its agent is about to end
  if (const auto running = chat->turn.get(); running && running->is_cancelled()) return refusal;
  // The agent may have asked already, as for a tool of its own.
  const auto agreed = chat->allowed.take(call.tool, call.arguments);
  // Used twice, before the question and after the answer, so that rules changed in the meantime
  // count.
  const auto judge_now = [&]() -> Verdict {
    if (!call.is_own_work) {
      return decide(session_id, chat->agent->client_id, {{call.tool, call.intents}});
    }
    // For its own work only the rule lists matter, not the session's mode. Where no rule fits, the
    // call is allowed.
    const AgentRules rules = parts_.rules(session_id, place_of(session_id, {}));
    RealPaths paths(rules.workspace);
    return {effect_of(rules.lists, call.tool, call.intents, paths).value_or(allow)};
  };
  Verdict verdict = judge_now();
  if (verdict.effect == deny) return refusal;
  // Looked for even when the verdict is to allow, as a published secret calls for a question in
  // every mode.
  const std::string published =
      said_of_published(session_id, intents_in<ExecShellIntent>({{call.tool, call.intents}}));
  if (verdict.effect == allow && published.empty()) {
    return ApprovalDecision::approve(verdict.unasked);
  }
  if (!published.empty()) verdict.danger = published;
  // What he always allows is no yes to what he has to be warned of.
  if (agreed == acp::PermissionKind::allow_once || (agreed && verdict.danger.empty())) {
    return ApprovalDecision::approve();
  }
  const bool runs = effect_of(call.tool) == ToolEffect::runs_commands;
  const acp::PermissionRequest request{
      .session_id = session_id,
      .tool_call = {.id = "brask_" + new_uuid(),
                    .title = with_reason(verdict, call.title),
                    .kind = runs ? acp::ToolKind::execute : acp::ToolKind::other,
                    .raw_input = call.arguments},
      .options = {{"allow", "Allow", acp::PermissionKind::allow_once},
                  {"always", "Always allow in this chat", acp::PermissionKind::allow_always},
                  {"reject", "Reject", acp::PermissionKind::reject_once}}};
  const auto answer = this->ask(session_id, chat.get(), request);
  const auto* chosen = answer.outcome.as<acp::PermissionSelected>();
  // This request doesn't pass through permit(), which would note the answer, so a lasting yes is
  // stored here.
  if (chosen && chosen->option_id == "always") {
    chat->allowed.allow_always(call.tool, call.arguments);
  }
  const bool agrees = chosen && (chosen->option_id == "always" || chosen->option_id == "allow");
  // A cancelled question leaves nothing chosen and is refused like a no. After a yes only a deny
  // still counts, since an ask has just been answered.
  return agrees && judge_now().effect != deny ? ApprovalDecision::approve() : refusal;
}

std::optional<JsonObject> ExternalSessions::ask(const std::string& session_id,
                                                const AgentQuestion& question) {
  // An empty turn for a chat that has been closed. It is static because ask_in_turn() is given a
  // Watched and not just its value.
  static const Watched<std::shared_ptr<RunningTurn>> kNone;
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  // Without the user there is no choice to make for him. permit() turns this into a cancelled
  // answer.
  if (running && parts_.permissions.is_alone(session_id, running->id)) return std::nullopt;
  return ask_in_turn(question, session_id, chat ? chat->turn : kNone, parts_.questions,
                     parts_.events);
}

}  // namespace brask
