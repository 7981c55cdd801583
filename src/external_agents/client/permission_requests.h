// PermissionRequests: what agents of other programs have asked the user.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "external_agents/client/permission_rules.h"

namespace brask {

// For any thread.
class PermissionRequests {
 public:
  // Waits for the user, until `last` at the most; "cancelled" when he says nothing, or the turn has
  // `ended`. The application hears of the question and, however it ends, of its end.
  acp::PermissionResponse ask(const std::string& session_id, const acp::PermissionRequest& request,
                              const EventBus& events, const Watched<bool>& ended, Deadline last);

  // Throws AgentFailure when nobody waits for that answer.
  void answer(const std::string& permission_id, bool approve,
              const std::optional<std::string>& option_id);

  // Whether somebody here waits for that answer.
  bool is_open(const std::string& permission_id) const {
    return open_.lock()->contains(permission_id);
  }

  // What the application was told of the open questions of a session or, when it is blank, of all;
  // the first one first.
  std::vector<HostEvent> told(const std::string& session_id = "") const;

  // Changes with what told() gives.
  std::uint64_t revision() const { return revision_; }

  // Answers "cancelled" to all that was asked in a session.
  void cancel_session(const std::string& session_id);

 private:
  struct Question {
    std::string session_id;
    std::vector<acp::PermissionOption> options;
    HostEvent told;
    Clock::time_point asked_at = Clock::now();
    Watched<std::optional<acp::PermissionResponse>> answer;
  };
  std::vector<std::shared_ptr<Question>> questions(const std::string& session_id) const;
  Guarded<std::map<std::string, std::shared_ptr<Question>>> open_;
  std::atomic<std::uint64_t> revision_ = 0;
};

}  // namespace brask
