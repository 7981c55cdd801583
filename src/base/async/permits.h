// Permits: a fixed number of places that are taken without waiting, or not at all.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <utility>

namespace brask {

// A place that is held until this is dropped, on whatever thread. It may outlive its
// Permits.
class Permit {
 public:
  Permit(Permit&&) = default;
  Permit& operator=(Permit&&) = delete;
  ~Permit() {
    if (free_) ++*free_;
  }

 private:
  friend class Permits;
  explicit Permit(std::shared_ptr<std::atomic<int>> free) : free_(std::move(free)) {}
  std::shared_ptr<std::atomic<int>> free_;
};

class Permits {
 public:
  explicit Permits(int count) : free_(std::make_shared<std::atomic<int>>(count)) {}

  std::optional<Permit> try_take() {
    int free = *free_;
    while (free > 0) {
      if (free_->compare_exchange_weak(free, free - 1)) return Permit(free_);
    }
    return std::nullopt;
  }

 private:
  std::shared_ptr<std::atomic<int>> free_;
};

}  // namespace brask
