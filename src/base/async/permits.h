// Permits: a fixed number of places. Who wants one takes it at once, or waits for it.
//
//   const Permit place = wait_for(places);
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <utility>

#include "base/async/wait.h"

namespace brask {

// A place that is held until this is dropped, on whatever thread. It may outlive its
// Permits.
class Permit {
 public:
  Permit(Permit&&) = default;
  Permit& operator=(Permit&&) = delete;
  ~Permit() {
    if (!places_) return;
    ++places_->free;
    places_->changed.notify();
  }

 private:
  friend class Permits;
  struct Places {
    std::atomic<int> free;
    const Signal changed = {};
  };
  explicit Permit(std::shared_ptr<Places> places) : places_(std::move(places)) {}
  std::shared_ptr<Places> places_;
};

// A source of places, for any number of tasks.
class Permits {
 public:
  explicit Permits(int count) : places_(new Permit::Places{count}) {}

  std::optional<Permit> try_take() {
    int free = places_->free;
    while (free > 0) {
      if (places_->free.compare_exchange_weak(free, free - 1)) return Permit(places_);
    }
    return std::nullopt;
  }
  Wake wake() const { return {.signal = &places_->changed}; }

 private:
  const std::shared_ptr<Permit::Places> places_;
};

}  // namespace brask
