// RequestOrder: requests about the same take effect as they came, so what came last holds.
#pragma once

#include <filesystem>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/wait.h"
#include "base/json/json.h"
#include "base/rpc/taking.h"

namespace brask {

class RequestOrder {
 public:
  // How long a save waits behind others.
  explicit RequestOrder(Duration patience) : patience_(patience) {}

  // The place of one request, from its creation until it is dropped.
  class Turn {
   public:
    Turn(RequestOrder& order, const Taking& taking, const Json& params);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    // Waits for those that came before. Throws Failure when the request has to be refused. Looks
    // where its paths lead, for which a disk may take long; creating a turn never does.
    void begin();

    // Turns are sources of the moment when they may begin.
    std::optional<std::monostate> try_take();
    Wake wake() const;

   private:
    using Paths = std::vector<std::filesystem::path>;

    Deadline may_begin(const std::list<Turn*>& turns) const;
    bool has_to_follow(const Turn& earlier) const;
    bool may_have_to_follow(const Turn& earlier) const;

    RequestOrder& order_;
    const Taking::Order kind_;
    const std::string key_;  // the same for requests about the same; empty without a subject
    const std::string_view follows_;
    const bool changes_files_;
    const Taking::Whole whole_;
    const Deadline came_ = Clock::now();
    // These change under the lock of the turns.
    Paths paths_;  // as they are written, until it is known where they lead
    bool knows_places_;
    Deadline began_ = kNever;
  };

  // Behind all that are there by now; null when the request needs no turn.
  std::unique_ptr<Turn> line_up(const Taking& taking, const Json& params);

 private:
  const Duration patience_;
  Guarded<std::list<Turn*>> turns_;  // as they came
  Signal changed_;
};

}  // namespace brask
