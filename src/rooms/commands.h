// RoomCommands: how the commands about rooms are added.
#pragma once

#include <string>

#include "base/rpc/router.h"
#include "rooms/collaboration.h"

namespace brask {

// With `by_owner` a call shows that the owner is there, whatever comes of it.
class RoomCommands {
 public:
  RoomCommands(Router& router, Collaboration& all) : router_(router), all_(all) {}

  enum Caller { anybody, by_owner };
  template <class Request>
  void add(std::string name, Caller caller, auto work) {
    add<Request>(std::move(name), caller, Taking(), work);
  }
  template <class Request>
  void add(std::string name, Caller caller, const Taking& taking, auto work) {
    router_.add(std::move(name), taking, [&all = all_, caller, work](Call& call) -> Json {
      if (caller == by_owner) all.owner_is_here();
      return work(call.read<Request>("Invalid request"));
    });
  }

 private:
  Router& router_;
  Collaboration& all_;
};

}  // namespace brask
