// Cancelling: a tree of tokens that every wait looks at by itself.
#pragma once

#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/async/deadline.h"

namespace brask {

struct Wake;

// Thrown by a wait whose task was cancelled, so that destructors run on the way
// out. It is no std::exception: ordinary error handling can't swallow it, and
// `catch (...)` must rethrow it. From then on every further wait throws too, so a
// destructor that has to wait does it behind a CancelShield.
struct Cancelled {};

// Whether work should stop. Copies are the same token; cancelling one also
// cancels everything below it, from whatever thread. A default token is never
// cancelled.
class CancelToken {
 public:
  CancelToken() = default;

  // A token that ends with this one, or by itself, or when `deadline` passes.
  CancelToken child(Deadline deadline = kNever) const;

  void cancel() const;
  bool cancelled() const;

  // The token of the code that runs here: a task's own, and what within() made of it.
  static const CancelToken& current();

 private:
  friend class Sleep;
  struct State;
  explicit CancelToken(std::shared_ptr<State> state) : state_(std::move(state)) {}
  Wake wake() const;

  std::shared_ptr<State> state_;
};

// For long stretches of work without a wait.
void throw_if_cancelled();

// Makes `token` the current one until the end of the block.
class UseToken {
 public:
  explicit UseToken(CancelToken token);
  ~UseToken();
  UseToken(const UseToken&) = delete;
  UseToken& operator=(const UseToken&) = delete;

 private:
  const CancelToken token_;
  const CancelToken* const before_;
};

// Waits in this block can't be cancelled, and no limit of a within() outside it
// holds. For cleaning up, for what must not stop half-way, such as a line on a
// shared output, and for starting tasks that are to outlive the current one.
class CancelShield : UseToken {
 public:
  CancelShield() : UseToken(CancelToken()) {}
};

// Runs `work` and gives its result (true, when it has none), or nothing (false)
// when `limit` ran out: the waits of `work` then threw Cancelled. Work that needs
// no wait finishes whatever the limit. Tasks that it starts have the limit too.
template <class Work>
auto within(auto limit, Work work) {
  using Result = std::invoke_result_t<Work>;
  const CancelToken outer = CancelToken::current();
  const CancelToken inner = outer.child(after(limit));
  try {
    const UseToken use(inner);
    if constexpr (std::is_void_v<Result>) {
      work();
      return true;
    } else {
      return std::optional<Result>(work());
    }
  } catch (const Cancelled&) {
    // Also thrown by what `work` had under a token of its own.
    if (outer.cancelled() || !inner.cancelled()) throw;
    if constexpr (std::is_void_v<Result>) {
      return false;
    } else {
      return std::optional<Result>();
    }
  }
}

}  // namespace brask
