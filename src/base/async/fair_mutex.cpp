/*
 * Hands the lock straight to the next in the queue. While anybody waits, pass_on leaves `held`
 * true, so no newcomer can slip in. try_take then turns the called place into a Held, whose end
 * calls pass_on again.
 */
#include "base/async/fair_mutex.h"

namespace brask {

FairMutex::Place::Place(FairMutex& mutex) : mutex_(mutex) {
  auto state = mutex_.state_.lock();
  if (state->held) {
    state->queue.push_back(this);
  } else {
    state->held = true;
    turn_ = called;
  }
}

FairMutex::Place::~Place() {
  {
    auto state = mutex_.state_.lock();
    // The queue holds plain pointers, so a waiting place must leave it. A called one passes the
    // lock on, after this block, since pass_on locks the state itself.
    if (turn_ == waiting) std::erase(state->queue, this);
    if (turn_ != called) return;
  }
  mutex_.pass_on();
}

std::optional<FairMutex::Held> FairMutex::Place::try_take() {
  const auto state = mutex_.state_.lock();
  if (turn_ != called) return std::nullopt;
  turn_ = taken;
  return Held(mutex_);
}

FairMutex::Held FairMutex::lock() { return wait_for(Place(*this)); }

std::optional<FairMutex::Held> FairMutex::try_lock() {
  auto state = state_.lock();
  if (state->held) return std::nullopt;
  state->held = true;
  return Held(*this);
}

void FairMutex::pass_on() {
  const Signal* changed;
  {
    auto state = state_.lock();
    if (state->queue.empty()) {
      state->held = false;
      return;
    }
    Place* const next = state->queue.front();
    state->queue.erase(state->queue.begin());
    next->turn_ = Place::called;
    changed = &next->changed_;
  }
  changed->notify();
}

}  // namespace brask
