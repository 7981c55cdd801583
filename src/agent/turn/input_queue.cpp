#include "agent/turn/input_queue.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace brask {

namespace {

DualInputQueue::Inputs all_of(std::deque<QueuedInput>& inputs) {
  return {std::make_move_iterator(inputs.begin()), std::make_move_iterator(inputs.end())};
}

}  // namespace

std::optional<std::string> DualInputQueue::try_push_steering(std::string text,
                                                             std::vector<Json> images,
                                                             std::string id) {
  CancelToken waited;
  {
    const auto state = state_.lock();
    if (!state->open) return std::nullopt;
    state->steering.push_back({id, std::move(text), std::move(images)});
    waited = state->until_steering;
  }
  waited.cancel();
  return id;
}

std::optional<std::string> DualInputQueue::try_push_follow_up(std::string text,
                                                              std::vector<Json> images,
                                                              std::string id) {
  const auto state = state_.lock();
  if (!state->open) return std::nullopt;
  state->follow_ups.push_back({id, std::move(text), std::move(images)});
  return id;
}

DualInputQueue::Inputs DualInputQueue::cancel() {
  std::deque<QueuedInput> dropped, also_dropped;
  CancelToken token;
  {
    const auto state = state_.lock();
    ++state->epoch;
    state->open = false;
    dropped.swap(state->steering);
    also_dropped.swap(state->follow_ups);
    token = state->token;
  }
  token.cancel();
  std::ranges::move(also_dropped, std::back_inserter(dropped));
  return all_of(dropped);
}

CancelToken DualInputQueue::begin_turn(std::uint64_t epoch) {
  const CancelToken token = CancelToken::current().child();
  {
    const auto state = state_.lock();
    if (state->epoch == epoch) {
      state->token = token;
      return token;
    }
  }
  token.cancel();
  return token;
}

DualInputQueue::Inputs DualInputQueue::drain_steering() {
  std::deque<QueuedInput> taken;
  state_.lock()->steering.swap(taken);
  return all_of(taken);
}

CancelToken DualInputQueue::until_steering() {
  const CancelToken token = CancelToken::current().child();
  bool is_there = false;
  {
    const auto state = state_.lock();
    state->until_steering = token;
    is_there = !state->steering.empty();
  }
  if (is_there) token.cancel();
  return token;
}

DualInputQueue::Inputs DualInputQueue::close_steering(bool keep) {
  std::deque<QueuedInput> left;
  const auto state = state_.lock();
  state->open = false;
  left.swap(state->steering);
  if (!keep) return all_of(left);
  state->follow_ups.insert(state->follow_ups.begin(), std::make_move_iterator(left.begin()),
                           std::make_move_iterator(left.end()));
  return {};
}

std::optional<QueuedInput> DualInputQueue::pop_follow_up(std::uint64_t epoch) {
  const auto state = state_.lock();
  if (state->epoch != epoch || state->follow_ups.empty()) return std::nullopt;
  QueuedInput next = std::move(state->follow_ups.front());
  state->follow_ups.pop_front();
  return next;
}

bool DualInputQueue::has_input() const {
  const auto state = state_.lock();
  return !state->steering.empty() || !state->follow_ups.empty();
}

}  // namespace brask
