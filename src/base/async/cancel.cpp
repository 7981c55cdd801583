#include "base/async/cancel.h"

#include <algorithm>

#include "base/async/cancel_state.h"

namespace brask {

namespace {
thread_local CancelToken current_token;
}

CancelToken CancelToken::child(Deadline deadline) const {
  if (state_) deadline = std::min(deadline, state_->deadline);
  CancelToken child(std::make_shared<State>(deadline));
  if (state_) {
    {
      auto children = state_->children.lock();
      std::erase_if(*children, [](const auto& other) { return other.expired(); });
      children->push_back(child.state_);
    }
    // A cancel that came before the child was listed passed it by.
    if (state_->cancelled) child.cancel();
  }
  return child;
}

void CancelToken::cancel() const {
  if (!state_ || state_->cancelled.exchange(true)) return;
  state_->signal.notify();
  const auto children = *state_->children.lock();
  for (const auto& child : children) CancelToken(child.lock()).cancel();
}

bool CancelToken::cancelled() const {
  if (!state_) return false;
  return state_->cancelled || (state_->deadline != kNever && Clock::now() >= state_->deadline);
}

const CancelToken& CancelToken::current() { return current_token; }

void throw_if_cancelled() {
  if (current_token.cancelled()) throw Cancelled();
}

UseToken::UseToken(CancelToken token) : before_(std::exchange(current_token, std::move(token))) {}

UseToken::~UseToken() { current_token = std::move(before_); }

}  // namespace brask
