/*
 * Hands a user's words and stop to a running turn, from whatever thread they come. The methods
 * touch the shared state under one lock, and those that cancel a token copy it there and cancel it
 * after the lock is gone, so that whatever the cancel sets off can take the lock again.
 */
#include "agent/turn/input_queue.h"

#include <utility>

namespace brask {

std::optional<std::string> DualInputQueue::try_push_steering(std::string text,
                                                             std::vector<Json> images,
                                                             std::string id) {
  CancelToken waited;
  {
    const auto state = state_.lock();
    // What is said after a stop isn't for what was stopped.
    if (!state->open || state->token.cancelled()) return std::nullopt;
    state->steering.push_back({id, std::move(text), std::move(images)});
    waited = state->until_steering;
  }
  waited.cancel();
  return id;
}

void DualInputQueue::cancel() {
  CancelToken token;
  {
    const auto state = state_.lock();
    ++state->epoch;
    token = state->token;
  }
  token.cancel();
}

CancelToken DualInputQueue::begin_turn(std::uint64_t epoch) {
  const CancelToken token = CancelToken::current().child();
  bool is_cancelled = false;
  {
    const auto state = state_.lock();
    state->token = token;
    is_cancelled = state->epoch != epoch;
  }
  if (is_cancelled) token.cancel();
  return token;
}

DualInputQueue::Inputs DualInputQueue::drain_steering(bool may_end) {
  const auto state = state_.lock();
  // Looking and closing share one lock: a push comes either before and is drained, or after and is
  // refused, so nothing is accepted and then lost.
  if (may_end && state->steering.empty()) state->open = false;
  return std::exchange(state->steering, {});
}

CancelToken DualInputQueue::until_steering() {
  const CancelToken token = CancelToken::current().child();
  bool is_there = false;
  {
    const auto state = state_.lock();
    state->until_steering = token;
    // Input pushed before this token was stored has cancelled the older one, so it has to be
    // looked for here.
    is_there = !state->steering.empty();
  }
  if (is_there) token.cancel();
  return token;
}

DualInputQueue::Inputs DualInputQueue::close_steering() {
  const auto state = state_.lock();
  state->open = false;
  return std::exchange(state->steering, {});
}

}  // namespace brask
