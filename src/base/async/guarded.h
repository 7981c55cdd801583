// Data that can only be reached by locking it.
#pragma once

#include <mutex>
#include <utility>

namespace brask {

// How many pieces of data this thread has locked. A wait checks that it is none.
inline thread_local int guards_held = 0;

// Shared state lives in one of these:
//
//   Guarded<std::map<std::string, Job>> jobs;
//   jobs.lock()->erase(id);
//
// Hold the lock for a few steps only: never across a wait, a callback or an
// event. What must stay locked across waits lives in a FairGuarded.
//
// A loop needs a name for the lock, or it runs without:
//
//   for (const auto now = jobs.lock(); const auto& [id, job] : *now) ...
template <class T>
class Guarded {
 public:
  // Reaches the data, and keeps it locked as long as it lives.
  template <class Data>
  class Locked {
   public:
    Locked(std::mutex& mutex, Data& data) : lock_(mutex), data_(data) { ++guards_held; }
    ~Locked() { --guards_held; }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

    Data& operator*() const { return data_; }
    Data* operator->() const { return &data_; }

   private:
    const std::lock_guard<std::mutex> lock_;
    Data& data_;
  };

  Guarded() = default;
  explicit Guarded(T data) : data_(std::move(data)) {}

  [[nodiscard]] Locked<T> lock() { return {mutex_, data_}; }
  [[nodiscard]] Locked<const T> lock() const { return {mutex_, data_}; }

 private:
  mutable std::mutex mutex_;
  T data_{};
};

}  // namespace brask
