// RoomCommands: how the commands about rooms are added.
#pragma once

#include <string>

#include "base/rpc/router.h"
#include "rooms/collaboration.h"

namespace brask {

// What a command does is `work(all, call)`, or `work(all, request)` with the record that its
// parameters are read as. With `by_owner` a call shows that the owner is there, whatever comes of
// it.
class RoomCommands {
 public:
  // The collaboration has to outlive the router. Without one every command fails, and says why.
  RoomCommands(Router& router, Collaboration* all, std::string why_there_is_none = {})
      : router_(router), all_(all), why_(std::move(why_there_is_none)) {}

  enum Caller { anybody, by_owner };
  void add(std::string name, Caller caller, const Taking& taking, auto work) const {
    router_.add(std::move(name), taking,
                [all = all_, why = why_, caller, work](Call& call) -> Json {
                  if (!all) throw Failure("Collab Room unavailable: " + why);
                  if (caller == by_owner) all->owner_is_here();
                  return work(*all, call);
                });
  }
  template <class Request>
  void add(std::string name, Caller caller, const Taking& taking, auto work) const {
    add(std::move(name), caller, taking, [work](Collaboration& all, Call& call) -> Json {
      return work(all, call.read<Request>("Invalid request"));
    });
  }

 private:
  Router& router_;
  Collaboration* const all_;
  const std::string why_;
};

}  // namespace brask
