// The commands about rooms, "collab_…", and RoomCommands: how they are added.
#pragma once

#include <string>

#include "base/rpc/router.h"
#include "rooms/collaboration.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// What a command does is `work(all, call)`, or `work(all, request)` with the record that its
// parameters are read as. With `by_owner` a call shows that the owner is there, whatever comes of
// it. A room that somebody asks about is connected from then on.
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
      const auto request = call.read<Request>("Invalid request");
      Json answer = work(all, request);
      if constexpr (requires { request.room_id; }) all.keep_connected(request.room_id);
      return answer;
    });
  }

 private:
  Router& router_;
  Collaboration* const all_;
  const std::string why_;
};

// The workspaces have to outlive the router.
void add_room_commands(const RoomCommands& commands, const WorkspaceStore& workspaces);
// Those about the cloud assistants that take part in rooms.
void add_assistant_commands(const RoomCommands& commands);

}  // namespace brask
