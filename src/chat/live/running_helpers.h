// RunningHelpers: the agents that work for others in the background, so that users can stop them.
#pragma once

#include <algorithm>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "base/async/cancel.h"
#include "base/async/guarded.h"

namespace brask {

struct RunningHelper {
  std::string session_id;
  std::string turn_id;
  std::string parent;  // the session that it works for
  CancelToken token;   // of its work
};

// For any thread.
class RunningHelpers {
 public:
  // The helper counts as running as long as the result exists, which must not outlive this.
  std::shared_ptr<void> add(RunningHelper helper) {
    const auto now = running_.lock();
    const auto place = now->insert(now->end(), std::move(helper));
    return {nullptr, [this, place](void*) { running_.lock()->erase(place); }};
  }

  bool has(const std::string& parent) const {
    const auto now = running_.lock();
    return std::ranges::any_of(*now, [&](const RunningHelper& it) { return it.parent == parent; });
  }

  // Stops the helper with that session, and all that work for it; or only the one whose turn is
  // named. Gives the turn of the first.
  std::optional<std::string> cancel(const std::string& session_id,
                                    const std::string& turn_id = "") {
    std::list<RunningHelper> found;
    for (const auto now = running_.lock(); const RunningHelper& it : *now) {
      const bool is_meant = turn_id.empty() ? it.session_id == session_id || it.parent == session_id
                                            : it.session_id == session_id && it.turn_id == turn_id;
      if (is_meant) found.push_back(it);
    }
    for (const RunningHelper& it : found) it.token.cancel();
    return found.empty() ? std::nullopt : std::optional(found.front().turn_id);
  }

 private:
  Guarded<std::list<RunningHelper>> running_;
};

}  // namespace brask
