// Broadcast: every receiver gets every value, and no sender ever waits.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

// A ring of the latest values. A receiver that falls further behind than the ring
// is long loses the oldest ones and is told how many. Copies are handles on the
// same ring, for any thread; once the last is gone, receivers read what is left and
// then Closed. A value is let go as soon as every receiver has taken or lost it.
template <class T>
class Broadcast {
  struct Ring;

 public:
  using Value = std::shared_ptr<const T>;
  struct Lagged {
    std::uint64_t lost;
  };
  struct Closed {};
  using Received = std::variant<Value, Lagged, Closed>;

  // Gets what is sent from its creation on. A source; used by one thread.
  class Receiver {
   public:
    Receiver(Receiver&& other) = default;
    Receiver& operator=(Receiver&&) = delete;
    ~Receiver() {
      if (!ring_) return;
      std::vector<Value> unread;  // goes when nothing is locked
      auto state = ring_->state.lock();
      --ring_->receivers;
      for (auto at = std::max(next_, state->oldest()); at < state->sent; ++at) {
        unread.push_back(state->seen(at));
      }
    }

    std::optional<Received> try_take() {
      auto state = ring_->state.lock();
      if (const auto oldest = state->oldest(); next_ < oldest) {
        return Received(Lagged{oldest - std::exchange(next_, oldest)});
      }
      if (next_ < state->sent) return Received(state->seen(next_++));
      if (state->closed) return Received(Closed());
      return std::nullopt;
    }
    Wake wake() const { return {.signal = &ring_->changed}; }

   private:
    friend class Broadcast;
    explicit Receiver(std::shared_ptr<Ring> ring) : ring_(std::move(ring)) {
      const auto state = ring_->state.lock();
      ++ring_->receivers;
      next_ = state->sent;
    }

    std::shared_ptr<Ring> ring_;
    std::uint64_t next_ = 0;
  };

  // The ring holds `capacity` values, rounded up to a power of two, and at least one.
  explicit Broadcast(std::size_t capacity) : sender_(std::make_shared<Sender>(capacity)) {}

  // Cheap to ask before a value is built that nobody would get.
  bool has_receivers() const { return sender_->ring->receivers > 0; }

  // To nobody when there is no receiver.
  void send(T value) const {
    if (!has_receivers()) return;
    Ring& ring = *sender_->ring;
    const auto shared = std::make_shared<const T>(std::move(value));
    Value replaced;  // its destructor may take long: not under the lock
    {
      auto state = ring.state.lock();
      if (ring.receivers == 0) return;
      auto& slot = state->slot(state->sent++);
      replaced = std::exchange(slot.value, shared);
      slot.unseen = ring.receivers;
    }
    ring.changed.notify();
  }

  // Whether somebody still has to take a value that `count` others came after, for senders who
  // can wait for the slow.
  bool is_behind(std::size_t count) const {
    const auto state = sender_->ring->state.lock();
    return count < state->slots.size() && count < state->sent &&
           state->slot(state->sent - 1 - count).unseen > 0;
  }

  Receiver subscribe() const { return Receiver(sender_->ring); }

 private:
  struct Slot {
    Value value;
    std::size_t unseen = 0;  // receivers that will still read it
  };

  struct State {
    std::vector<Slot> slots;
    std::uint64_t sent = 0;
    bool closed = false;

    Slot& slot(std::uint64_t at) { return slots[at & (slots.size() - 1)]; }
    std::uint64_t oldest() const { return sent > slots.size() ? sent - slots.size() : 0; }

    // A value that everybody has seen is let go, however large it was.
    Value seen(std::uint64_t at) {
      Slot& it = slot(at);
      return --it.unseen == 0 ? std::exchange(it.value, nullptr) : it.value;
    }
  };

  struct Ring {
    Guarded<State> state;
    std::atomic<std::size_t> receivers = 0;  // changes only while `state` is locked
    Signal changed;
  };

  struct Sender {
    explicit Sender(std::size_t capacity) {
      ring->state.lock()->slots.resize(std::bit_ceil(capacity));
    }
    ~Sender() {
      ring->state.lock()->closed = true;
      ring->changed.notify();
    }
    const std::shared_ptr<Ring> ring = std::make_shared<Ring>();
  };

  std::shared_ptr<Sender> sender_;
};

}  // namespace brask
