// Deep reviews: reviewers that wait in a queue until they may run.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "sessions/events/event_ids.h"

namespace brask {

// The words below stand in the order of these values: paused_by_user is 1 and has the second word.
// A new value has to go to the same place in both lists.
enum class DeepReviewQueueStatus { queued_for_capacity, paused_by_user, running, capacity_skipped };
// The argument has no name because only its type matters: it picks the overload.
constexpr auto words(DeepReviewQueueStatus) {
  return std::array{"queued_for_capacity", "paused_by_user", "running", "capacity_skipped"};
}

enum class DeepReviewQueueReason {
  provider_rate_limit,
  provider_concurrency_limit,
  retry_after,
  local_concurrency_cap,
  launch_batch_blocked,
  temporary_overload
};
// Bound to the enum by position alone, so retry_after, with the value 2, must stay the third word.
constexpr auto words(DeepReviewQueueReason) {
  return std::array{"provider_rate_limit",   "provider_concurrency_limit", "retry_after",
                    "local_concurrency_cap", "launch_batch_blocked",       "temporary_overload"};
}

struct DeepReviewQueueState {
  std::string tool_id;  // the call that runs the review
  std::string subagent_type;
  // The braces make it queued_for_capacity, the value 0, until it is set.
  DeepReviewQueueStatus status{};
  std::optional<DeepReviewQueueReason> reason;
  std::uint64_t queued_reviewer_count = 0;
  // Optional, like the numbers after it, so that a count of zero can be told from one that isn't
  // known.
  std::optional<std::uint64_t> active_reviewer_count;
  std::optional<std::uint64_t> effective_parallel_instances;
  std::optional<std::uint64_t> optional_reviewer_count;
  std::optional<std::uint64_t> queue_elapsed_ms;
  std::optional<std::uint64_t> run_elapsed_ms;
  std::optional<std::uint64_t> max_queue_wait_seconds;
  bool session_concurrency_high = false;

  // Both parameters are templates, so one list serves different visitors, and const objects as
  // well as mutable ones. A new member has to be added here too, or visitors won't meet it.
  static void fields(auto& f, auto& it) {
    f("tool_id", it.tool_id, required);
    f("subagent_type", it.subagent_type, required);
    f("status", it.status, required);
    f("reason", it.reason);
    f("queued_reviewer_count", it.queued_reviewer_count, required);
    f("active_reviewer_count", it.active_reviewer_count, required_in_array);
    f("effective_parallel_instances", it.effective_parallel_instances, required_in_array);
    f("optional_reviewer_count", it.optional_reviewer_count, required_in_array);
    f("queue_elapsed_ms", it.queue_elapsed_ms, required_in_array);
    f("run_elapsed_ms", it.run_elapsed_ms, required_in_array);
    f("max_queue_wait_seconds", it.max_queue_wait_seconds, required_in_array);
    f("session_concurrency_high", it.session_concurrency_high);
  }
};

namespace events {

struct DeepReviewQueueStateChanged {
  static constexpr std::string_view tag = "DeepReviewQueueStateChanged";
  std::string session_id;
  std::string turn_id;
  // Stays an object of its own under queue_state instead of being spread out beside the ids.
  DeepReviewQueueState queue_state;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("queue_state", it.queue_state, required);
  }
};

}  // namespace events
}  // namespace brask
