/*
 * Takes in usage records, stores them through the ledger and announces new ones and resets as
 * events. Records that must not hold up their sender go into a queue that one worker at a time
 * empties; `given_` and `done_` count what went in and what was dealt with. Reading and resetting
 * first settle the queue by waiting until `done_` reaches the count of that moment. Summaries for
 * lists are added up from a snapshot in one pass.
 */
#include "sessions/usage/token_usage.h"

#include "base/log/attempt.h"
#include "base/log/log.h"

namespace brask {

StoredTokenUsageRecord TokenUsage::record(StoredTokenUsageRecord record, const EventBus& events) {
  auto [stored, is_new] = ledger_.record(std::move(record));
  if (is_new) events.emit("token_usage://recorded", to_json(stored));
  return std::move(stored);
}

void TokenUsage::record_soon(StoredTokenUsageRecord record, const EventBus& events) {
  const CancelShield shield;  // the request was made, whatever becomes of the turn
  // Declared before `queue`, so that the task of the former worker is destroyed after the lock is
  // released.
  Task<> finished;
  const auto queue = queue_.lock();
  queue->waiting.push_back({std::move(record), events});
  ++given_;
  if (queue->working) return;
  try {
    finished = std::exchange(queue->worker, spawn([this] { work(); }));
    // Reached if the thread was started; otherwise the flag stays false, and the next
    // `record_soon` or `settle` sees to what waits.
    queue->working = true;
  } catch (const std::system_error& error) {  // there is no thread for it
    log_warning("sessions", std::string("Usage is recorded later: ") + error.what());
  }
}

void TokenUsage::work() {
  for (;;) {
    std::optional<Waiting> next;
    {
      const auto queue = queue_.lock();
      if (queue->waiting.empty()) {
        // Cleared under the same lock that found the queue empty, so a record added afterwards
        // sees that it needs a new worker.
        queue->working = false;
        return;
      }
      next = std::move(queue->waiting.front());
      queue->waiting.pop_front();
    }
    const std::string session = next->record.session_id;
    attempt("sessions", "Native token receipt could not be persisted for " + session, [&] {
      const CancelShield shield;
      record(std::move(next->record), next->events);
    });
    // Counts failures too, or `settle` would wait for them for ever.
    done_.update([](std::uint64_t& count) { ++count; });
  }
}

void TokenUsage::settle() {
  const bool is_left = [&] {
    const auto queue = queue_.lock();
    // The order matters: with an empty queue the flag must stay as it is, since no `work` follows
    // to clear it.
    return !queue->waiting.empty() && !std::exchange(queue->working, true);
  }();
  if (is_left) work();
  // The count is taken once: with 7 given and 5 done it waits for two more, not for an eighth that
  // arrives meanwhile.
  wait_for(done_.until([given = given_.load()](std::uint64_t done) { return done >= given; }));
}

void TokenUsage::finish() {
  const CancelShield shield;
  settle();
  // The lock ends with this statement and the task with the function, since `work` needs that lock
  // to finish.
  const Task<> joined = std::exchange(queue_.lock()->worker, {});
}

std::shared_ptr<const UsageRecords> TokenUsage::records() {
  settle();
  auto all = ledger_.records();
  was_read_.set(true);
  return all;
}

std::shared_ptr<const UsageRecords> TokenUsage::records_within(Duration limit) {
  if (!was_read_.get()) {
    const CancelShield shield;  // others will want them, too
    const auto reader = first_reader_.lock();
    if (!*reader) {
      *reader = spawn([this] {
        attempt("sessions", "", [&] { records(); });  // whoever asks again is told
        // Set after a failure as well, so that those waiting go on and meet the failure in their
        // own call of `records`.
        was_read_.set(true);
      });
    }
  }
  const bool in_time = within(limit, [&] { wait_for(was_read_.until(true)); });
  return in_time ? records() : nullptr;
}

TokenLedger::ResetCounts TokenUsage::reset(const std::optional<std::string>& session_id,
                                           const EventBus& events) {
  // Otherwise records still in the queue would be stored after the reset and missing from its
  // counts.
  settle();
  const auto counts = ledger_.reset(session_id);
  events.emit("token_usage://reset", {{"sessionId", session_id},
                                      {"removedRecords", counts.removed},
                                      {"remainingRecords", counts.remaining}});
  return counts;
}

std::map<std::string, SessionUsageSummary> session_usage_summaries(
    const UsageRecords& records, std::span<const SessionOfWorkspace> sessions) {
  struct Known {
    const std::optional<std::string>* workspace_id;
    SessionUsageSummary* summary = nullptr;
    Moment latest{};
  };
  std::unordered_map<std::string_view, Known> wanted;
  for (const auto& session : sessions) wanted[session.session_id] = {&session.workspace_id};

  std::map<std::string, SessionUsageSummary> summaries;
  for (const UsageEntry* entry : records.all()) {
    const auto found = wanted.find(entry->origin().session_id);
    if (found == wanted.end() || entry->origin().is_subagent || entry->unknown_usage) continue;
    Known& known = found->second;
    const UsageOrigin& origin = records.origin_of(*entry);
    // A record is passed over if both workspaces are known and differ; where one is missing, the
    // session id decides.
    if (*known.workspace_id && origin.workspace_id && *known.workspace_id != origin.workspace_id) {
      continue;
    }
    if (!known.summary) known.summary = &summaries[origin.session_id];
    known.summary->total_tokens = saturating_sum(known.summary->total_tokens, entry->total_tokens);
    const std::string& answered = origin.response_model.value_or("");
    const std::string& model = answered.empty() ? origin.effective_model_name : answered;
    // With answers at 10:00, 12:00 and 11:00 the model of 12:00 stays; at equal times the later
    // entry in the list wins.
    if (model.empty() || (known.summary->model && entry->timestamp < known.latest)) continue;
    known.summary->model = model;
    known.latest = entry->timestamp;
  }
  return summaries;
}

}  // namespace brask
