// FairGuarded: data that can only be reached by locking it, for as long as that takes.
#pragma once

#include <optional>
#include <utility>

#include "base/async/fair_mutex.h"

namespace brask {

// A Guarded that may stay locked across waits, callbacks and events:
//
//   FairGuarded<std::unique_ptr<Connection>> connection;
//   const auto mine = connection.lock();
//   if (!*mine) *mine = connect();
//
// Whoever holds it has all of it, so it goes on under the rules of a FairMutex: first come, first
// served, and locking it twice in one task waits for ever.
template <class T>
class FairGuarded {
 public:
  // Reaches the data, and keeps it locked until it is dropped, on whatever thread.
  class Held {
   public:
    T& operator*() const { return *data_; }
    T* operator->() const { return data_; }

   private:
    friend class FairGuarded;
    Held(FairMutex::Held held, T& data) : held_(std::move(held)), data_(&data) {}
    FairMutex::Held held_;
    T* data_;
  };

  // As for a FairMutex.
  class Place {
   public:
    explicit Place(FairGuarded& guarded) : guarded_(guarded), place_(guarded.mutex_) {}

    std::optional<Held> try_take() { return guarded_.held(place_.try_take()); }
    Wake wake() const { return place_.wake(); }

   private:
    FairGuarded& guarded_;
    FairMutex::Place place_;
  };

  // The parts of the data, which needn't be movable.
  template <class... Parts>
  explicit FairGuarded(Parts&&... parts) : data_(std::forward<Parts>(parts)...) {}
  FairGuarded(const FairGuarded&) = delete;
  FairGuarded& operator=(const FairGuarded&) = delete;

  [[nodiscard]] Held lock() { return wait_for(Place(*this)); }
  // Never waits: nothing while it is held, or others are in the queue.
  [[nodiscard]] std::optional<Held> try_lock() { return held(mutex_.try_lock()); }

 private:
  std::optional<Held> held(std::optional<FairMutex::Held> held) {
    if (!held) return std::nullopt;
    return Held(*std::move(held), data_);
  }

  FairMutex mutex_;
  T data_;
};

}  // namespace brask
