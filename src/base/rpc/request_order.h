// RequestOrder: requests about the same take effect as they came, so what came last holds.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <set>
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

  class Turn;
  using Line = std::list<Turn*>;

  // The place of one request, from its creation until it is dropped.
  class Turn {
   public:
    // What it is about, and the files that it comes after.
    Turn(RequestOrder& order, Taking::Order kind, std::set<std::string> keys,
         const std::vector<std::string>& files);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    // Waits for those that came before. Throws Failure when the request has to be refused.
    void begin();

    // Turns are sources of the moment when they may begin.
    std::optional<std::monostate> try_take();
    Wake wake() const;

   private:
    Deadline may_begin(const std::map<std::string, Line>& lines) const;

    RequestOrder& order_;
    const Taking::Order kind_;
    const std::set<std::string> keys_;
    std::set<std::string> watched_;  // lines in which nobody waits for this turn
    Deadline began_ = kNever;        // changes under the lock of the lines
  };

  // Behind all that are there by now; null when the request needs no turn.
  std::unique_ptr<Turn> line_up(const Taking& taking, const Json& params);

 private:
  const Duration patience_;
  Guarded<std::map<std::string, Line>> lines_;  // by what the requests are about
  Signal changed_;
};

}  // namespace brask
