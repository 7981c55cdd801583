// DeviceDeeds: what the user has set going with his other devices, for when one of them is lost.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/json/record.h"
#include "base/rpc/router.h"

namespace brask {

// For any number of tasks and daemons: whoever removes a device may have heard nothing of what it
// said before.
class DeviceDeeds {
 public:
  // The turn of a message, or a tool that may run for the rest of a session.
  struct Deed {
    std::string session;
    std::string turn = {};
    std::string allowed = {};

    static void fields(auto& f, auto& it) {
      f("session", it.session);
      f("turn", it.turn);
      f("allowed", it.allowed);
    }
  };

  explicit DeviceDeeds(const std::filesystem::path& data_dir)
      : file_(data_dir / "device_deeds.json", {.mode = kOwnerOnly}) {}

  // The latest of each device are kept.
  void note(const std::string& device, Deed deed);
  // Nobody trusts the device any more: what of that is still to come doesn't. What an agent has
  // begun goes on, and the user sees it.
  void take_back(const std::string& device, const Router& router, const EventBus& events);

 private:
  using Deeds = std::map<std::string, std::vector<Deed>>;
  SavedDocument<Deeds> file_;
  Guarded<Deeds> unsaved_;  // where the disk takes nothing
};

}  // namespace brask
