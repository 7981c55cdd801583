// FairMutex and KeyedMutex: locks that may be held across waits.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <utility>

#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

// First come, first served. Waiting for it can be cancelled. For data that is
// touched for a moment only, a Guarded is simpler.
class FairMutex {
 public:
  // Unlocks when it is dropped, on whatever thread.
  class Held {
   public:
    Held(Held&& other) : mutex_(std::exchange(other.mutex_, nullptr)) {}
    Held& operator=(Held&&) = delete;
    ~Held() {
      if (mutex_) mutex_->pass_on();
    }

   private:
    friend class FairMutex;
    explicit Held(FairMutex& mutex) : mutex_(&mutex) {}
    FairMutex* mutex_;
  };

  [[nodiscard]] Held lock();

 private:
  struct Ticket;
  struct State {
    bool held = false;
    std::deque<std::shared_ptr<Ticket>> queue;
  };
  void pass_on();

  Guarded<State> state_;
};

// One FairMutex for every key in use.
template <class Key>
class KeyedMutex {
 public:
  struct Held {
    std::shared_ptr<FairMutex> mutex;
    FairMutex::Held held;
  };

  [[nodiscard]] Held lock(const Key& key) {
    auto mutex = of(key);
    auto held = mutex->lock();
    return {std::move(mutex), std::move(held)};
  }

 private:
  std::shared_ptr<FairMutex> of(const Key& key) {
    auto mutexes = mutexes_.lock();
    if (const auto found = mutexes->find(key); found != mutexes->end()) {
      if (auto mutex = found->second.lock()) return mutex;
    }
    std::erase_if(*mutexes, [](const auto& entry) { return entry.second.expired(); });
    auto mutex = std::make_shared<FairMutex>();
    mutexes->emplace(key, mutex);
    return mutex;
  }

  Guarded<std::map<Key, std::weak_ptr<FairMutex>>> mutexes_;
};

}  // namespace brask
