// MentionRunner: has the agents of this device answer those who mention them.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/background_tasks.h"
#include "base/async/fair_mutex.h"
#include "base/async/permits.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "rooms/messages/mention_jobs.h"
#include "rooms/store/rooms.h"

namespace brask {

// What an agent gets to answer.
struct MentionInvocation {
  const TriggeredMention& mention;
  MountedAgentInfo agent;  // with its present terms
  std::string session_id;
  std::filesystem::path memory;
  std::string project;  // may be empty
};

// For any number of tasks. Four answers are in the making at once, and one only of an agent in a
// thread. A mention job that is cut short by our end is taken up again by whoever runs next.
class MentionRunner {
 public:
  struct Host {
    Rooms& rooms;
    EventBus events;
    std::function<bool()> is_owner_online;
    std::function<void()> keep_owner_online;
    // Gives the answer, which may be empty. Throws Failure.
    std::function<std::string(const MentionInvocation&)> answer;
    std::function<void(const TimelineItem&)> posted;
  };
  explicit MentionRunner(Host host) : host_(std::move(host)) {}

  // Begins what there is to do in the room, and returns.
  void dispatch(const std::string& room_id);

  // Ends the work of an agent in the room, or of all, also what nobody has begun. Gives how much
  // that was. Those who have asked hear it when the room is told of a change.
  std::size_t cancel(const std::string& room_id,
                     const std::optional<std::string>& room_agent_id = {});
  // Ends what a member has asked for, who had to go.
  void forget(const std::string& room_id, const std::string& device_id);
  // Ends all work in the room, and waits for a moment until nobody writes there any more.
  void stop(const std::string& room_id);

  void close() { tasks_.close(); }

 private:
  struct Run {
    std::uint64_t id;
    std::string room_id;
    std::string room_agent_id;
    std::string asker;
    CancelToken token;
  };
  void start(MentionLease lease);
  void run(const MentionLease& lease);
  void answer(const MentionLease& lease);
  void fail(const MentionLease& lease, const MountedAgentInfo& agent, const std::string& why,
            const std::string& for_owner);
  void look_again_later(const std::string& room_id);
  void tell(const MentionLease& lease, std::string_view status,
            const std::optional<std::string>& error = {}) const;

  const Host host_;
  Watched<std::vector<Run>> runs_;
  Guarded<std::set<std::string>> held_back_;  // rooms with more mention jobs than we take at once
  Guarded<std::set<std::string>> waiting_;  // rooms in which somebody else's lease has to end first
  std::atomic<std::uint64_t> last_id_ = 0;
  KeyedMutex<std::string> turns_;
  Permits places_{4};      // for agents at work
  BackgroundTasks tasks_;  // ends first
};

}  // namespace brask
