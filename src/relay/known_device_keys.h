// KnownDeviceKeys: by which key each other device of an account is known here.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/files/saved_document.h"
#include "base/json/json.h"

namespace brask {

// A device has another key than the one it is known by.
class ChangedDeviceKey : public Failure {
 public:
  explicit ChangedDeviceKey(const std::string& device_id)
      : Failure("Device " + device_id +
                " has another key than before, so nothing is exchanged with it. If it was set up "
                "anew, remove it from your account and sign in there again") {}
};

// Keys come from the relay, which could name its own in their place and so read and say everything.
// So the first key that is seen of a device counts, until the user removes the device.
//
// For any number of tasks and daemons.
class KnownDeviceKeys {
 public:
  explicit KnownDeviceKeys(std::filesystem::path file) : file_(std::move(file)) {}

  // Throws ChangedDeviceKey.
  void check(const std::string& device_id, std::string_view key);
  void forget(const std::string& device_id);
  // Whether the device is known, and by another key than that.
  bool is_another(const std::string& device_id, std::string_view key) const;

 private:
  SavedDocument<JsonObject> file_;
};

}  // namespace brask
