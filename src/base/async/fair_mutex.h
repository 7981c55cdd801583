// FairMutex and KeyedMutex: locks that may be held across waits.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/watched.h"

namespace brask {

// First come, first served. Waiting for it can be cancelled; nobody behind is held up
// then. Locking it twice in one task waits for ever. For data that is touched for a
// moment only, a Guarded is simpler.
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
  using Turn = Watched<bool>;  // true once it has come
  struct State {
    bool held = false;
    std::vector<Turn*> queue;  // of those who wait, on their stacks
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
   public:
    Held(KeyedMutex& mutexes, const Key& key) : use_(mutexes, key), held_(use_.mutex().lock()) {}

   private:
    Use use_;
    FairMutex::Held held_;
  };

  [[nodiscard]] Held lock(const Key& key) { return Held(*this, key); }

 private:
  Guarded<Entries> entries_;
};

}  // namespace brask
