/*
 * Claims the mention jobs of a room as leases and works on each in a task of its own. dispatch
 * claims and start lists the run; its task then goes through run, which keeps the lease and waits
 * for its turn, to answer, which posts a reply or ends the lease. runs_ ties this together:
 * dispatch counts it, cancel and forget reach the tokens through it, and stop waits until the room
 * is gone from it. held_back_ and waiting_ hold the rooms for which dispatch has to be called
 * again.
 */
#include "rooms/mentions/mention_runner.h"

#include <algorithm>

#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/mentions/mention_prompt.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kLog = "brask_collab_room::runtime";

// The job may be somebody else's by now: then it is his to end.
void end(Rooms& rooms, const MentionLease& lease, std::string_view status) {
  try {
    end_lease(rooms, lease, status);
  } catch (const RoomError&) {
  }
}

}  // namespace

void MentionRunner::dispatch(const std::string& room_id) {
  // Each takes a thread or two, and anybody in the room can make thousands of them.
  constexpr std::ptrdiff_t kMost = 16;
  const auto is_full = [&] {
    return std::ranges::count(runs_.get(), room_id, &Run::room_id) >= kMost;
  };
  attempt<RoomError>(kLog, "collab_runtime: mentions in " + room_id + " have to wait", [&] {
    for (;;) {
      // The room is noted first and then counted again. If the last run ended between the first
      // count and the note, nobody would come back for the room. If there is a place after all,
      // the loop goes on, and the note costs no more than a needless dispatch.
      if (is_full()) {
        held_back_.lock()->insert(room_id);
        if (is_full()) return;  // otherwise the last one may have ended without seeing that
      }
      auto lease = claim_mention(host_.rooms, room_id, host_.is_owner_online());
      if (!lease) break;
      start(*std::move(lease));
    }
    // Reached only when there is nothing left to claim. A full room needs no timer, as the end of
    // a run dispatches it again.
    look_again_later(room_id);
  });
}

// Who has died keeps his lease until it ends.
void MentionRunner::look_again_later(const std::string& room_id) {
  const auto lease_end = host_.rooms.read(room_id, next_lease_end);
  // The insertion fails when a task waits for this room already, so there is one timer for a room
  // at a time.
  if (!lease_end || !waiting_.lock()->insert(room_id).second) return;
  // One second more than the rest of the lease, and at least one: a lease until 100 gives 31 at
  // 70, and 1 at 105.
  tasks_.start([this, room_id, wait = std::max<std::int64_t>(*lease_end - unix_seconds(), 0) + 1] {
    sleep_for(std::chrono::seconds(wait));
    // The note has to go before dispatch, which may come back to look_again_later and would start
    // no new timer while the room is still noted.
    waiting_.lock()->erase(room_id);
    dispatch(room_id);
  });
}

std::size_t MentionRunner::cancel(const std::string& room_id,
                                  const std::optional<std::string>& room_agent_id) {
  std::size_t owed = 0;
  // The journal comes before the tokens: a run that ends may dispatch its room again, and should
  // find no job there that is about to be revoked.
  attempt<RoomError>(kLog, "collab_runtime: nobody in " + room_id + " hears of the end", [&] {
    owed = host_.rooms.in(room_id,
                          [&](RoomJournal& room) { return revoke_mentions(room, room_agent_id); });
  });
  for (const Run& run : runs_.get()) {
    if (run.room_id == room_id && (!room_agent_id || run.room_agent_id == *room_agent_id)) {
      run.token.cancel();
    }
  }
  return owed;
}

void MentionRunner::forget(const std::string& room_id, const std::string& device_id) {
  for (const Run& run : runs_.get()) {
    if (run.room_id == room_id && run.asker == device_id) run.token.cancel();
  }
}

void MentionRunner::stop(const std::string& room_id) {
  cancel(room_id);
  const auto none = [&](const std::vector<Run>& runs) {
    return std::ranges::find(runs, room_id, &Run::room_id) == runs.end();
  };
  // Ends with whichever comes first, the last run of the room or five seconds, so a run that hangs
  // can't hold up the caller for good.
  wait_any(runs_.until(none), at(after(5s)));
}

void MentionRunner::start(MentionLease lease) {
  const Run run{++last_id_, lease.mention.room_id, lease.mention.agent.room_agent_id,
                lease.mention.sender_device_id, CancelToken().child()};
  // Listed before its task starts, so that the next count in dispatch includes it and the task
  // finds its entry to remove when it ends.
  runs_.update([&](auto& runs) { runs.push_back(run); });
  tasks_.start(run.token, [this, run, lease = std::move(lease)] {
    {
      // Takes the run off the list however this block is left, also by an exception. The block
      // ends before the rooms held back are dispatched, so that they find the place free.
      const struct Entry {
        Watched<std::vector<Run>>& runs;
        std::uint64_t id;
        ~Entry() {
          runs.update(
              [&](auto& all) { std::erase_if(all, [&](const Run& it) { return it.id == id; }); });
        }
      } entry{runs_, run.id};
      try {
        this->run(lease);
      } catch (const Cancelled&) {
        // At our own end the lease runs out, and the job goes on elsewhere.
        if (!run.token.cancelled()) throw;
        // The token is cancelled already. Without the shield the same cancellation could cut off
        // the notes about it.
        const CancelShield shield;
        end(host_.rooms, lease, "revoked");
        tell(lease, "cancelled");
      }
    }
    const CancelShield shield;
    // The set is exchanged for an empty one and its lock is released with this statement, because
    // dispatch takes that lock itself and may note the same rooms again.
    const auto rooms = std::exchange(*held_back_.lock(), {});
    for (const std::string& room_id : rooms) dispatch(room_id);
  });
}

void MentionRunner::run(const MentionLease& lease) {
  // The job is ours from the beginning, however long it has to wait.
  const Task<> keeper = spawn([&] {
    for (;;) {
      sleep_for(30s);
      if (host_.is_owner_online()) host_.keep_owner_online();
      try {
        renew_lease(host_.rooms, lease);
      } catch (const RoomError&) {
        return;  // which shows when there is an answer
      }
    }
  });
  const TriggeredMention& mention = lease.mention;
  // The turn comes before the place: a job that waits for an earlier one of the same agent and
  // thread takes none of the four places meanwhile. The same agent can answer in two threads at
  // once.
  const auto turn =
      turns_.lock(mention.room_id + ":" + mention.agent.room_agent_id + ":" + mention.thread_key());
  const Permit place = wait_for(places_);
  answer(lease);
}

void MentionRunner::answer(const MentionLease& lease) {
  Rooms& rooms = host_.rooms;
  const TriggeredMention& mention = lease.mention;
  const std::string& agent_id = mention.agent.room_agent_id;
  std::optional<MountedAgentInfo> agent;
  try {
    // Read again after the wait, since the agent may have changed or gone since the job was
    // claimed. If it's gone, the job is revoked without a word in the room.
    agent =
        rooms.read(mention.room_id, [&](RoomJournal& room) { return room.local_agent(agent_id); });
  } catch (const RoomError&) {
    // Somebody has deleted the room.
  }
  if (!agent) return end(rooms, lease, "revoked");
  MentionInvocation invocation{mention, *agent, "", {}, ""};
  // Holds `invocation` by reference and so uses what is filled in by the time of the call. Before
  // that, the empty id and paths replace nothing.
  const auto scrubbed = [&](std::string text) {
    return scrub_agent_reply(std::move(text), invocation.session_id,
                             {invocation.memory, invocation.project, rooms.root});
  };
  try {
    // Shows once more that the lease is still ours before the agent starts, and gives the project.
    // A denial ends the job quietly; any other error goes through fail.
    invocation.project = renew_lease(rooms, lease);
  } catch (const RoomError& error) {
    if (error.kind == RoomError::Kind::denied) return end(rooms, lease, "revoked");
    return fail(lease, *agent, error.what(), scrubbed(error.what()));
  }
  std::string reply;
  try {
    invocation.memory = rooms.memory_directory(mention.room_id);
    invocation.session_id = agent_session(rooms, mention);
    std::filesystem::create_directories(invocation.memory);
    tell(lease, "thinking");
    reply = host_.answer(invocation);
  } catch (const std::exception& error) {
    return fail(lease, *agent, error.what(), scrubbed(error.what()));
  }
  // A blank answer counts as done: nothing is posted, and the job isn't tried again as a failure.
  if (is_blank(reply)) {
    end(rooms, lease, "completed");
    return tell(lease, "idle");
  }
  try {
    host_.posted(commit_mention_reply(rooms, lease, scrubbed(reply), agent->display_name));
    tell(lease, "idle");
  } catch (const RoomError& error) {
    // After a denial nothing more is posted to the room. Other errors go to fail, which still
    // tries to send the asker a short message.
    if (error.kind != RoomError::Kind::denied) {
      const std::string why = "Failed to commit reply: " + std::string(error.what());
      return fail(lease, *agent, why, why);
    }
    end(rooms, lease, "revoked");
    tell(lease, "error", error.detail);
  }
}

// Who has asked hears that he waits for nothing, and not why: that may name paths and accounts.
void MentionRunner::fail(const MentionLease& lease, const MountedAgentInfo& agent,
                         const std::string& why, const std::string& for_owner) {
  log_warning(kLog, "collab_runtime: mounted agent '" + agent.room_agent_id +
                        "' invocation failed: " + why);
  // An asker on this device gets no message in the room, because the event below brings the
  // reason. For others the message is committed under the lease, and so before the lease is ended.
  if (lease.mention.sender_device_id != host_.rooms.identity.device_id()) {
    attempt<RoomError>(kLog, "collab_runtime: nobody hears of that", [&] {
      host_.posted(commit_mention_reply(host_.rooms, lease, "I can't answer right now.",
                                        agent.display_name, "failed"));
    });
  }
  end(host_.rooms, lease, "failed");
  tell(lease, "error", for_owner);
}

void MentionRunner::tell(const MentionLease& lease, std::string_view status,
                         const std::optional<std::string>& error) const {
  const TriggeredMention& mention = lease.mention;
  JsonObject news{{"roomId", mention.room_id},
                  {"roomAgentId", mention.agent.room_agent_id},
                  {"displayName", mention.agent.display_name},
                  {"threadKey", mention.thread_key()},
                  {"eventId", mention.event_id},
                  {"status", status}};
  // The field is there only when a reason was given, so "thinking" and "idle" come without it.
  if (error) news.set("error", *error);
  host_.events.emit("collab://agent-status", std::move(news));
}

}  // namespace brask
