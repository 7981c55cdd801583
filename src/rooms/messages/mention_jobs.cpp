/*
 * Makes jobs in mention_jobs out of stored messages and takes them from pending through running to
 * an end. trigger_mentions adds the rows, claim_mention hands one out under a new claim with a
 * time limit, renew_lease moves that limit, and commit_mention_reply or end_lease closes the row.
 * These later steps look for the row by its claim, so a worker whose job has gone on to another
 * can't change it any more. An answer is posted in an epoch that gives neither question nor answer
 * to people who shouldn't have them.
 */
#include "rooms/messages/mention_jobs.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/sqlite/columns.h"
#include "base/time/wall_clock.h"
#include "rooms/members/room_life.h"
#include "rooms/messages/mounted_agents.h"

namespace brask {

template struct RecordCode<TriggeredMention>;

namespace {

using enum RoomError::Kind;

// In seconds, since it is added to unix_seconds(). A worker that doesn't renew within this time
// may lose its job to the next call of claim_mention.
constexpr std::int64_t kLease = 90;

// Somebody whom the room doesn't know counts as no member, so callers can pass on what
// room.member() gave without a look at it.
bool was_member(const std::optional<MemberRecord>& member, std::uint64_t epoch) {
  return member && member->belongs_since(epoch);
}

// The epoch whose key those have who could read a question and are still there, and nobody else.
// Each new key is there because somebody was removed, or came without the history.
std::optional<std::uint64_t> epoch_for_answer(RoomJournal& room, std::uint64_t asked_in,
                                              std::uint64_t current) {
  // Counts the later epochs that have a removal, each once, however many were removed in it. Asked
  // in 3, now 5, removals in 4 and 5: that gives 2, which is 5 - 3, so nobody came without the
  // history and the current key fits.
  const auto removals = room.database.number(
      "SELECT COUNT(DISTINCT epoch) FROM staff_events "
      "WHERE kind = ? AND epoch > ? AND epoch <= ? "
      "AND json_extract(decrypted_payload_json, '$.data.action') = 'removed'",
      MemberUpdatePayload::kind, asked_in, current);
  // Without any new key both sides are 0, and the question's own epoch is the current one. The
  // subtraction is unsigned and relies on current not being older than asked_in.
  if (at_least(0, removals.value_or(0)) == current - asked_in) return current;
  // The keys may come before the word that somebody had to go.
  const auto gone = room.database.number(
      "SELECT 1 FROM members WHERE active = 0 AND removed_epoch > ? LIMIT 1", asked_in);
  // Here at least one new key isn't explained by a removal. If nobody had to go, the old key still
  // fits. Asked in 1, a newcomer in 2, a removal in 3: the count is 1 and not 2, the old key is
  // with the one who left and the new one with the newcomer, so there is none to use.
  return removals.value_or(0) > 0 || gone ? std::nullopt : std::optional(asked_in);
}

// The agent's project, or nothing when the lease is worth nothing any more.
std::optional<std::string> authorized(RoomJournal& room, const MentionLease& lease) {
  // Has to run in the same change as whatever relies on its result, because the binding, the
  // members and the row may be different in the next one.
  const TriggeredMention& mention = lease.mention;
  const std::string& agent_id = mention.agent.room_agent_id;
  const AgentBinding binding = agent_binding(room, agent_id);
  const RoomMetaRecord meta = room.meta();
  const auto agent = room.local_agent(agent_id);
  // Revision 0 means that there is no binding. Any revision but the one stored with the mention
  // ends the right to answer, even if the terms are the same. The asker and this device are both
  // measured against the epoch of the question, not the current one.
  if (binding.revision == 0 || binding.revision != mention.grant_version || mention.epoch == 0 ||
      meta.status != RoomLifecycleStatus::active || meta.current_epoch < mention.epoch ||
      !was_member(room.member(mention.sender_device_id), mention.epoch) ||
      !was_member(room.member(room.device_id()), mention.epoch) || !agent ||
      tier_of(*agent, lease.owner_online) != RoomAccessTier::read_only) {
    return std::nullopt;
  }
  // A lease holds while lease_until is greater than now, and claim_mention takes rows where it is
  // less or equal, so at no second do both apply.
  if (!room.database.number("SELECT 1 FROM mention_jobs WHERE event_id = ? AND room_agent_id = ? "
                            "AND claim = ? AND status = 'running' AND lease_until > ?",
                            mention.event_id, agent_id, lease.claim, unix_seconds())) {
    return std::nullopt;
  }
  // An agent without a project gives an empty string, which still means that the lease holds.
  // Callers must test the optional and not the text.
  return binding.root.value_or("");
}

// Doesn't look at lease_until: a late worker may still close its job through end_lease as long as
// nobody has claimed it anew. A second call finds no running row and throws.
void finish(RoomJournal& room, const MentionLease& lease, std::string_view status) {
  if (room.database.run("UPDATE mention_jobs SET status = ?, completed_at = ?, lease_until = NULL "
                        "WHERE event_id = ? AND room_agent_id = ? AND claim = ? "
                        "AND status = 'running'",
                        status, unix_seconds(), lease.mention.event_id,
                        lease.mention.agent.room_agent_id, lease.claim) != 1) {
    throw RoomError(invalid_state, "expired mention lease");
  }
}

TimelineItem say_answer(RoomJournal& room, const TriggeredMention& mention, const std::string& body,
                        const std::string& display_name) {
  ChatMessagePayload answer{.thread_id = mention.thread_id,
                            .body_markdown = body,
                            .reply_to_event_id = mention.event_id,
                            .sender_role = SenderRole::agent,
                            .sender_agent_id = mention.agent.room_agent_id,
                            .sender_display_name = display_name};
  // Must come before the payload is made, since it may replace the text of the answer as well as
  // choose the epoch.
  const std::uint64_t epoch = address_answer(room, mention.epoch, answer);
  const auto payload = RoomEventPayload::of(answer);
  return TimelineItem::of(room.author(epoch, payload), payload);
}

}  // namespace

std::uint64_t address_answer(RoomJournal& room, std::uint64_t asked_in,
                             ChatMessagePayload& answer) {
  const std::uint64_t current = room.meta().current_epoch;
  if (const auto epoch = epoch_for_answer(room, asked_in, current)) return *epoch;
  // This text tells nothing of question or answer, so newcomers may read it in the current epoch.
  // The mentions go too, as they belonged to the text that is dropped.
  answer.body_markdown =
      "The members of this room have changed since I was asked. Please ask me again.";
  answer.mentions.clear();
  return current;
}

std::size_t trigger_mentions(RoomJournal& room, const SignedRoomEnvelope& envelope,
                             const ChatMessagePayload& message, bool owner_online) {
  if (message.mentions.empty() || message.sender_role == SenderRole::system) return 0;
  const auto sender = room.member(envelope.sender_device_id);
  // Membership is asked for the epoch of the message. Past this point sender has a value, on which
  // sender->display_name below relies.
  if (!was_member(sender, envelope.epoch) ||
      !was_member(room.member(room.device_id()), envelope.epoch)) {
    return 0;
  }
  std::size_t count = 0;
  for (const MountedAgentInfo& agent : room.local_agents()) {
    // A target without a principal fits by the agent's id alone; one with a principal must name
    // this device.
    const bool is_mentioned =
        agent.principal_id == room.device_id() &&
        std::ranges::any_of(message.mentions, [&](const MentionTarget& target) {
          return target.room_agent_id == agent.room_agent_id &&
                 (!target.principal_id || *target.principal_id == room.device_id());
        });
    // Agents wake only those in the cloud, which count how often, and never themselves.
    const bool may_wake =
        message.sender_role != SenderRole::agent ||
        (agent.is_tavel_webhook() && message.sender_agent_id != agent.room_agent_id);
    const AgentBinding binding = agent_binding(room, agent.room_agent_id);
    const auto may_answer = [&](bool online) {
      return tier_of(agent, online) == RoomAccessTier::read_only;
    };
    // One that answers only beside its owner does so as soon as he is there.
    if (!is_mentioned || !may_wake || binding.revision == 0 ||
        (!may_answer(true) && !may_answer(false))) {
      continue;
    }
    // Holds what is needed to answer without another look at the message. authorized() later
    // compares epoch and grant_version with the state of the room.
    const TriggeredMention mention{.room_id = envelope.room_id,
                                   .event_id = envelope.event_id,
                                   .thread_id = message.thread_id,
                                   .sender_device_id = envelope.sender_device_id,
                                   .sender_display_name = sender->display_name,
                                   .sender_role = message.sender_role,
                                   .sender_agent_id = message.sender_agent_id,
                                   .body_markdown = message.body_markdown,
                                   .agent = agent,
                                   .effective_tier = RoomAccessTier::read_only,
                                   .epoch = envelope.epoch,
                                   .grant_version = binding.revision};
    // If the table refuses the row as a duplicate, the job that is there stays as it is, and the
    // message doesn't count again.
    const bool is_new =
        room.database.run(
            "INSERT OR IGNORE INTO mention_jobs "
            "(event_id, room_agent_id, payload_json, status, created_at) VALUES (?, ?, ?, "
            "'pending', ?)",
            envelope.event_id, agent.room_agent_id, write_record(mention), unix_seconds()) > 0;
    // A job that waits for its owner is stored but not counted. With two agents mentioned, one of
    // which needs its absent owner, there are two rows and the result is 1.
    if (is_new && may_answer(owner_online)) ++count;
  }
  return count;
}

std::optional<MentionLease> claim_mention(Rooms& rooms, const std::string& room_id,
                                          bool owner_online) {
  // A running row without an end of its lease counts as ended at 0, so it can't stay stuck. Both
  // queries bind the present time to the one placeholder.
  constexpr std::string_view kOpen =
      "FROM mention_jobs WHERE status = 'pending' "
      "OR (status = 'running' AND COALESCE(lease_until, 0) <= ?) ";
  const auto has_some = [&](RoomJournal& room) {
    return room.database.number("SELECT 1 " + std::string(kOpen) + "LIMIT 1", unix_seconds());
  };
  // Lets a room without open jobs go without a change. What is seen here may be gone when the
  // change begins, so the query runs again there.
  if (!rooms.read(room_id, has_some)) return std::nullopt;
  return rooms.in(room_id, [&](RoomJournal& room) -> std::optional<MentionLease> {
    const std::int64_t now = unix_seconds();
    // Times are whole seconds, so rowid decides between jobs of the same second.
    for (Query row(
             room.database,
             "SELECT rowid, payload_json " + std::string(kOpen) + "ORDER BY created_at, rowid",
             now);
         row.next();) {
      const std::int64_t job = row.integer(0);
      const MentionLease lease{column_as<TriggeredMention>(row, 1), new_uuid(), owner_online};
      // Later steps open the room that the payload names and would look for the row in the wrong
      // place. Marked as failed, it doesn't come up again.
      if (lease.mention.room_id != room_id) {
        room.database.run(
            "UPDATE mention_jobs SET status = 'failed', completed_at = ? WHERE rowid = ?", now,
            job);
        continue;
      }
      const auto agent = room.local_agent(lease.mention.agent.room_agent_id);
      // Skips what may be answered once the owner is there. A job whose agent is gone is handed
      // out all the same, and authorized() then turns it down.
      if (agent && tier_of(*agent, owner_online) != RoomAccessTier::read_only) continue;
      // The new claim replaces that of an earlier worker. Claimed at 1000, the job is held until
      // 1090, and from that second on kOpen finds it again.
      room.database.run(
          "UPDATE mention_jobs SET claim = ?, lease_until = ?, status = 'running', "
          "completed_at = NULL WHERE rowid = ?",
          lease.claim, now + kLease, job);
      return lease;
    }
    return std::nullopt;
  });
}

std::size_t revoke_mentions(RoomJournal& room, const std::optional<std::string>& room_agent_id) {
  // Without an agent ?2 is NULL and the condition lets all agents through. RETURNING yields just
  // the rows that were ended here, so jobs closed earlier get no second notice.
  Query rows(room.database,
             "UPDATE mention_jobs SET status = 'revoked', completed_at = ?1 "
             "WHERE status IN ('pending', 'running') AND (?2 IS NULL OR room_agent_id = ?2) "
             "RETURNING payload_json",
             unix_seconds(), room_agent_id);
  // Reads the rows to the end before say_answer writes to the same database.
  const auto mentions =
      all_rows(rows, [](Query& row) { return column_as<TriggeredMention>(row, 0); });
  for (const TriggeredMention& mention : mentions) {
    // The owner's own questions, and those of people who no longer belong since they asked, end
    // without a notice but still count in the result.
    if (mention.sender_device_id != room.device_id() &&
        was_member(room.member(mention.sender_device_id), mention.epoch)) {
      say_answer(room, mention, "My owner has stopped this answer.", mention.agent.display_name);
    }
  }
  return mentions.size();
}

// A running row without an end gives 0, which is due at once, just as claim_mention treats it.
std::optional<std::int64_t> next_lease_end(RoomJournal& room) {
  return room.database.number(
      "SELECT MIN(COALESCE(lease_until, 0)) FROM mention_jobs WHERE status = 'running'");
}

std::string renew_lease(Rooms& rooms, const MentionLease& lease) {
  const std::string& room_id = lease.mention.room_id;
  // Should the agent get another project meanwhile, the lease is worth nothing any more.
  const AgentBinding binding = rooms.read(room_id, [&](RoomJournal& room) {
    return agent_binding(room, lease.mention.agent.room_agent_id);
  });
  // Needs binding.root to be set. The path must come out of the validation exactly as it was
  // stored; another result or a RoomError both mean that the project has moved.
  const auto is_there = [&] {
    try {
      return validated_project_root(rooms.root, *binding.root) == *binding.root;
    } catch (const RoomError&) {
      return false;
    }
  };
  if (binding.root && !is_there()) throw RoomError(invalid_path, "project moved");
  return rooms.in(room_id, [&](RoomJournal& room) {
    auto root = authorized(room, lease);
    if (!root) throw RoomError(denied, "stale mention");
    // Counts from now and not from the old end: two renewals in a row leave 90 seconds, not 180.
    room.database.run(
        "UPDATE mention_jobs SET lease_until = ? WHERE claim = ? AND status = 'running'",
        unix_seconds() + kLease, lease.claim);
    return *std::move(root);
  });
}

TimelineItem commit_mention_reply(Rooms& rooms, const MentionLease& lease, const std::string& body,
                                  const std::string& display_name, std::string_view status) {
  const TriggeredMention& mention = lease.mention;
  return rooms.in(mention.room_id, [&](RoomJournal& room) {
    // Unlike end_lease this also refuses a worker whose time has run out, even if nobody else has
    // taken the job.
    if (!authorized(room, lease)) {
      throw RoomError(denied, "mention authorization revoked before reply commit");
    }
    require_hearing(room, room.meta());
    // Comes before the answer, so that a claim that doesn't run any more throws with nothing
    // posted.
    finish(room, lease, status);
    return say_answer(room, mention, body, display_name);
  });
}

// Goes without authorized(), so that a worker can also give back a job whose agent may no longer
// answer.
void end_lease(Rooms& rooms, const MentionLease& lease, std::string_view status) {
  rooms.in(lease.mention.room_id, [&](RoomJournal& room) { finish(room, lease, status); });
}

std::string agent_session(Rooms& rooms, const TriggeredMention& mention) {
  return rooms.in(mention.room_id, [&](RoomJournal& room) {
    const std::string& agent_id = mention.agent.room_agent_id;
    const auto asker = room.member(mention.sender_device_id);
    std::string thread = mention.thread_key();
    // For thread "t", somebody who joined in epoch 3 gets "t#3", while those of epoch 1, and
    // askers whom the room doesn't know, share plain "t".
    if (asker && asker->joined_epoch > 1) thread += "#" + std::to_string(asker->joined_epoch);
    // The new id counts only if the thread has no session yet. Otherwise the row stays, and the
    // query below gives the older id, so there is a row to read either way.
    room.database.run(
        "INSERT OR IGNORE INTO agent_sessions "
        "(room_agent_id, thread_key, local_session_id, updated_at) VALUES (?, ?, ?, ?)",
        agent_id, thread, "collab_" + mention.room_id.substr(0, 10) + "_" + new_hex_id(),
        unix_seconds());
    Query row(room.database,
              "SELECT local_session_id FROM agent_sessions "
              "WHERE room_agent_id = ? AND thread_key = ?",
              agent_id, thread);
    row.next();
    return row.text(0);
  });
}

}  // namespace brask
