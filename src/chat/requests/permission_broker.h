// DaemonPermissionBroker: who asks the user for permission, what the user has answered,
// and what may be done without asking.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "agent/permission.h"
#include "agent/permission/permission_mode.h"
#include "agent/question_names.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/json/record.h"
#include "base/rpc/event_bus.h"

namespace brask {

// Also takes what settings and other programs call them.
std::optional<DaemonPermissionMode> parse_permission_mode(std::string_view word);

// An answer that holds on for the rest of the session.
struct SessionPermissionGrant {
  std::string id;
  std::string session_id;
  std::string tool_name;                        // "*" for all
  std::optional<std::string> resource_pattern;  // see permission_patterns.h; nothing for all
  bool allow = true;
  std::uint64_t granted_at_ms = 0;
  // What the user was shown when he said "always". The pattern just tells of it.
  std::optional<PermissionIntent> shown = {};

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("sessionId", it.session_id);
    f("toolName", it.tool_name);
    f("resourcePattern", it.resource_pattern);
    f("allow", it.allow);
    f("grantedAtMs", it.granted_at_ms);
  }
};

enum class PermissionReply { once, always, reject };
constexpr auto words(PermissionReply) { return std::array{"once", "always", "reject"}; }
// "allow", "Approve", "denied", …
std::optional<PermissionReply> parse_permission_reply(std::string_view word);

// For all sessions and any thread. Nothing of it outlives the process but the names of questions.
class DaemonPermissionBroker {
 public:
  struct Pending {
    std::string request_id;    // see QuestionName
    std::string tool_call_id;  // what its session may call it
    std::string call_id;       // as the model has it
    std::string session_id;
    std::string round_id;
    std::string project_id;
    std::string tool_name;
    std::string description;
    std::vector<std::string> resources;
    std::vector<PermissionIntent> intents;
    // What "always" allows, for each of the intents, and how people read that. Without any it's all
    // that the tool does.
    std::vector<PermissionIntent> meant;
    std::vector<std::string> patterns;
    std::uint64_t order = 0;
    std::uint64_t created_at_ms = 0;

    // As the application shows it.
    Json to_flowchat_value() const;
  };

  // `names` is the file of the QuestionNames.
  explicit DaemonPermissionBroker(std::filesystem::path names = {}) : names_(std::move(names)) {}

  std::optional<DaemonPermissionMode> session_mode(const std::string& session) const;
  // Also holds for the turns that run there, whatever these were given.
  void set_session_mode(const std::string& session, std::optional<DaemonPermissionMode> mode);

  // What the user sets for one turn goes before the mode of its session, as long as that turn runs,
  // unless it was given no more than to read.
  std::optional<DaemonPermissionMode> turn_mode(const std::string& session,
                                                const std::string& turn) const;
  void set_turn_mode(const std::string& session, const std::string& turn,
                     std::optional<DaemonPermissionMode> mode);
  void clear_turn_modes(const std::string& session);
  // What a turn begins with that runs without the user: no more than to read, or what it may do
  // unless the user has chosen a mode for the session. Whoever runs a turn ends it here, with all
  // that is known of its modes.
  void give_turn_mode(const std::string& session, const std::string& turn,
                      DaemonPermissionMode mode);
  // Nobody is there to answer what that turn asks.
  void leave_alone(const std::string& session, const std::string& turn);
  bool is_alone(const std::string& session, const std::string& turn) const;
  void end_turn(const std::string& session, const std::string& turn);
  DaemonPermissionMode effective_mode(const std::string& session, const std::string& turn,
                                      BashPermissionPolicy policy) const;

  SessionPermissionGrant grant(const std::string& session, std::string_view tool,
                               std::string_view pattern = {}, bool allow = true,
                               std::optional<PermissionIntent> shown = {});
  // Takes back the grant of that id, else those for the tool and the pattern, else all. Says how
  // many there were.
  std::size_t revoke(const std::string& session, std::string_view id, std::string_view tool,
                     std::string_view pattern);
  std::vector<SessionPermissionGrant> grants(const std::string& session) const;

  // Waits for the user, and withdraws the request when the wait is cancelled. What
  // `pending` lacks of ids and times is filled in.
  ApprovalDecision ask(Pending pending, const EventBus& events);

  // False when nobody waits for it. Throws Failure when it may mean several requests.
  bool resolve(const AnsweredQuestion& request, PermissionReply reply,
               std::string_view reason = {});
  // Answers what was asked in the same round as well, and with "always" what that allows in
  // others. Gives the ids.
  std::vector<std::string> resolve_batch(const AnsweredQuestion& request, PermissionReply reply,
                                         std::string_view reason = {});
  std::size_t cancel_session(const std::string& session, const std::string& reason);
  // Whether anybody here waits for that answer, or may do so.
  bool may_be_asked(const AnsweredQuestion& request) const;

  // What waits for an answer in one session or, when that is blank, in all; in the order of asking.
  std::vector<Pending> pending(std::string_view session = {}) const;
  // Tells the application once more what waits for an answer, since it may have missed that. Says
  // how many requests there are.
  std::size_t replay(std::string_view session, const EventBus& events);

  // Changes with every request and every grant.
  const Watched<std::uint64_t>& revision() const { return revision_; }

 private:
  struct Waiter {
    Waiter(Pending request, EventBus events)
        : request(std::move(request)), events(std::move(events)) {}

    Pending request;
    const EventBus events;
    Watched<std::optional<ApprovalDecision>> decision;
  };
  using Waiters = std::map<std::string, std::shared_ptr<Waiter>>;

  using TurnKey = std::pair<std::string, std::string>;  // the session's id and the turn's
  struct State {
    Waiters waiters;  // by their ids
    std::uint64_t order = 0;
    std::map<std::string, DaemonPermissionMode> session_modes;
    std::map<TurnKey, DaemonPermissionMode> turn_modes, given_modes;
    std::set<TurnKey> alone;
    std::map<std::string, std::vector<SessionPermissionGrant>> grants;
  };

  void grant_shown(const Pending& request);
  std::optional<std::string> find(const AnsweredQuestion& answered) const;
  std::shared_ptr<Waiter> take(const std::string& request_id);
  bool settle(const std::string& request_id, PermissionReply reply, std::string_view reason);
  // Held from a change of what is pending until the application is told: a question that it hears
  // of after the answer would stay in sight.
  FairMutex::Held tell_in_order();
  void changed();

  QuestionNames names_;
  Guarded<State> state_;
  FairMutex telling_;
  Watched<std::uint64_t> revision_;
};

}  // namespace brask
