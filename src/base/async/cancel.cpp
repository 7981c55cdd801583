#include "base/async/cancel.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "base/async/wait.h"

namespace brask {

namespace {

// Held for a moment whenever tokens come, go or are cancelled: one lock for the
// shape of all trees.
constinit std::mutex tree;

constinit thread_local const CancelToken* current_token = nullptr;

}  // namespace

struct CancelToken::State {
  std::atomic<bool> cancelled = false;
  const Deadline deadline;  // never later than the parent's
  const Signal signal;
  State* parent;
  std::vector<State*> children;

  State(State* parent, Deadline deadline)
      : deadline(parent ? std::min(deadline, parent->deadline) : deadline), parent(parent) {
    if (!parent) return;
    const std::lock_guard lock(tree);
    parent->children.push_back(this);
    cancelled = parent->cancelled.load();
  }

  // Leaves its children to its parent: cancelling that one still reaches them.
  ~State() {
    const std::lock_guard lock(tree);
    if (parent) std::erase(parent->children, this);
    for (State* child : children) {
      child->parent = parent;
      if (parent) parent->children.push_back(child);
    }
  }

  // With the tree locked.
  void cancel() {
    if (cancelled.exchange(true)) return;
    signal.notify();
    for (State* child : children) child->cancel();
  }
};

CancelToken CancelToken::child(Deadline deadline) const {
  return CancelToken(std::make_shared<State>(state_.get(), deadline));
}

void CancelToken::cancel() const {
  if (!state_) return;
  const std::lock_guard lock(tree);
  state_->cancel();
}

bool CancelToken::cancelled() const {
  if (!state_) return false;
  return state_->cancelled || (state_->deadline != kNever && Clock::now() >= state_->deadline);
}

Wake CancelToken::wake() const {
  if (!state_) return {};
  return {.signal = &state_->signal, .at = state_->deadline};
}

const CancelToken& CancelToken::current() {
  static const CancelToken& never = *new CancelToken;
  return current_token ? *current_token : never;
}

void throw_if_cancelled() {
  if (current_token && current_token->cancelled()) throw Cancelled();
}

UseToken::UseToken(CancelToken token)
    : token_(std::move(token)), before_(std::exchange(current_token, &token_)) {}

UseToken::~UseToken() { current_token = before_; }

}  // namespace brask
