// FairMutex and KeyedMutex: locks that may be held across waits.
#pragma once

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

// First come, first served. Waiting for it can be cancelled; nobody behind is held up
// then. Locking it twice in one task waits for ever. For data that is touched for a
// moment only, a Guarded is simpler. Data that it protects live in a FairGuarded; by itself it
// keeps things in order that happen elsewhere, as in a file.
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

  // A place in the queue, as a source of the lock. It counts from its creation, and is given
  // up when it is dropped.
  //
  //   auto won = wait_any(FairMutex::Place(mutex), at(deadline));
  class Place {
   public:
    explicit Place(FairMutex& mutex);
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    std::optional<Held> try_take();
    Wake wake() const { return {.signal = &changed_}; }

   private:
    friend class FairMutex;
    FairMutex& mutex_;
    enum { waiting, called, taken } turn_ = waiting;  // changes under the lock of the state
    Signal changed_;
  };

  [[nodiscard]] Held lock();
  // Never waits: nothing while it is held, or others are in the queue.
  [[nodiscard]] std::optional<Held> try_lock();

 private:
  struct State {
    bool held = false;
    std::vector<Place*> queue;
  };
  void pass_on();

  Guarded<State> state_;
};

// One FairMutex for every key in use.
template <class Key>
class KeyedMutex {
  struct Entry {
    FairMutex mutex;
    int users = 0;  // who holds it or waits for it
  };
  using Entries = std::map<Key, Entry>;

  // Keeps an entry in the map.
  class Use {
   public:
    Use(KeyedMutex& mutexes, const Key& key) : mutexes_(&mutexes) {
      auto entries = mutexes.entries_.lock();
      entry_ = entries->try_emplace(key).first;
      ++entry_->second.users;
    }
    Use(const Use& other) : mutexes_(other.mutexes_), entry_(other.entry_) {
      const auto entries = mutexes_->entries_.lock();
      ++entry_->second.users;
    }
    Use(Use&& other) noexcept
        : mutexes_(std::exchange(other.mutexes_, nullptr)), entry_(other.entry_) {}
    Use& operator=(Use&&) = delete;
    ~Use() {
      if (!mutexes_) return;
      auto entries = mutexes_->entries_.lock();
      if (--entry_->second.users == 0) entries->erase(entry_);
    }
    FairMutex& mutex() const { return entry_->second.mutex; }

   private:
    KeyedMutex* mutexes_;
    typename Entries::iterator entry_;
  };

 public:
  // Unlocks when it is dropped, which has to be before the KeyedMutex goes.
  class Held {
    friend class KeyedMutex;
    Held(Use use, FairMutex::Held held) : use_(std::move(use)), held_(std::move(held)) {}
    Use use_;
    FairMutex::Held held_;
  };

  // As for a FairMutex.
  class Place {
   public:
    Place(KeyedMutex& mutexes, const Key& key) : use_(mutexes, key), place_(use_.mutex()) {}

    std::optional<Held> try_take() {
      auto held = place_.try_take();
      if (!held) return std::nullopt;
      return Held(use_, *std::move(held));
    }
    Wake wake() const { return place_.wake(); }

   private:
    Use use_;
    FairMutex::Place place_;
  };

  [[nodiscard]] Held lock(const Key& key) { return wait_for(Place(*this, key)); }
  [[nodiscard]] std::optional<Held> try_lock(const Key& key) {
    Use use(*this, key);
    auto held = use.mutex().try_lock();
    if (!held) return std::nullopt;
    return Held(std::move(use), *std::move(held));
  }

 private:
  Guarded<Entries> entries_;
};

}  // namespace brask
