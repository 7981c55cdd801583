// RunningTurn: how far a turn of an external agent is, for those who want to stop it or to say
// something to it.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/channel.h"
#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/rpc/json_rpc_peer.h"

namespace brask {

// An agent waits so long for an answer when the user may not know of the question.
inline constexpr auto kPatienceOfErrands = std::chrono::minutes(10);

class ToolWatches;
class TurnStream;

// For any thread. What the agent is asked, it is asked only while the turn can take it: nobody
// speaks to a turn that has ended meanwhile.
class RunningTurn {
 public:
  using Ask = std::function<JsonRpcPeer::Request()>;

  RunningTurn(std::string id, bool is_errand) : id(std::move(id)), is_errand(is_errand) {}

  const std::string id;
  const bool is_errand;  // nobody looks

  // For the task of the turn, which does them between two updates of the agent. Those that it
  // hasn't got to when the turn ends are never done.
  Channel<std::function<void(TurnStream&)>> errands;

  // Null until the agent may change files, and when nobody takes note of that.
  Guarded<std::shared_ptr<ToolWatches>> watches;

  // Under this token runs all that comes before the prompt.
  CancelToken begin_setup(Deadline deadline) {
    const CancelToken token = CancelToken::current().child(deadline);
    const auto now = state_.lock();
    now->setup = token;
    if (now->cancelled) token.cancel();
    return token;
  }

  // Sends the prompt, unless the turn was cancelled before.
  std::optional<JsonRpcPeer::Request> submit(const Ask& ask) {
    const auto now = state_.lock();
    if (now->cancelled) return std::nullopt;
    auto request = ask();
    now->sent = true;
    return request;
  }
  void settle() { state_.lock()->settled = true; }
  bool was_sent() const { return state_.lock()->sent; }

  // Nothing unless the agent works on the prompt.
  std::optional<JsonRpcPeer::Request> steer(const Ask& ask) {
    const auto now = state_.lock();
    if (!now->sent || now->settled || now->cancelled) return std::nullopt;
    return ask();
  }

  // `tell_agent` is called when it has to be asked to stop, and must not wait. Only then do its
  // open questions end: an agent that hears "cancelled" first takes it for an answer, and goes on.
  void cancel(const std::function<void()>& tell_agent) {
    const auto now = state_.lock();
    now->cancelled = true;
    if (now->sent) {
      tell_agent();
    } else {
      now->setup.cancel();
    }
    cancelled_.set(true);
    end_questions();
  }
  // The agent wants no answers any more.
  void end_questions() { questions_ended_.set(true); }
  const Watched<bool>& questions_ended() const { return questions_ended_; }
  // Until when the user may answer what the agent asks now. Who sits there may take his time.
  Deadline last_answer() const { return is_errand ? after(kPatienceOfErrands) : kNever; }
  // Also for what the agent asks at that very moment: by then it has been told.
  bool is_cancelled() const { return state_.lock()->cancelled; }
  const Watched<bool>& cancelled() const { return cancelled_; }

 private:
  struct State {
    CancelToken setup;
    bool sent = false;
    bool settled = false;  // the agent has answered
    bool cancelled = false;
  };
  Guarded<State> state_;
  Watched<bool> cancelled_;
  Watched<bool> questions_ended_;
};

}  // namespace brask
