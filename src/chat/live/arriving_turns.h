// ArrivingTurns: the turns on their way to a session, which may have to be opened first. No session
// knows them yet, but they can be cancelled.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "base/async/guarded.h"

namespace brask {

class ArrivingTurns {
  struct Arrival {
    std::string session_id;
    std::string turn_id;
    bool is_cancelled = false;
  };
  using Arrivals = std::list<Arrival>;

 public:
  // A turn is on its way as long as this exists.
  class Turn {
   public:
    Turn(ArrivingTurns& all, const std::string& session_id, const std::string& turn_id)
        : all_(all.arrivals_) {
      const auto now = all_.lock();
      place_ = now->insert(now->end(), {session_id, turn_id});
    }
    ~Turn() { all_.lock()->erase(place_); }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool is_cancelled() const {
      const auto all = all_.lock();
      return place_->is_cancelled;
    }

   private:
    Guarded<Arrivals>& all_;
    Arrivals::iterator place_;
  };

  // Cancels that turn of a session or, without one, all. Gives the first of them.
  std::optional<std::string> cancel(const std::string& session_id,
                                    const std::string& turn_id = "") {
    std::optional<std::string> first;
    for (const auto all = arrivals_.lock(); Arrival & it : *all) {
      if (it.session_id != session_id || (!turn_id.empty() && it.turn_id != turn_id)) continue;
      it.is_cancelled = true;
      if (!first) first = it.turn_id;
    }
    return first;
  }

 private:
  Guarded<Arrivals> arrivals_;
};

}  // namespace brask
