// KnownDeviceKeys: by which key each other device of an account is known here.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <utility>

#include "base/failure.h"
#include "base/files/saved_document.h"
#include "base/json/json.h"

namespace brask {

// Nothing is exchanged with a device before the user says that it's his. The text tells him how.
class UntrustedDevice : public Failure {
 public:
  UntrustedDevice(std::string device_id, const std::string& why)
      : Failure("Device " + device_id + " " + why), device_id(std::move(device_id)) {}

  const std::string device_id;
};

// Keys come from the relay, which could name its own in their place and so read and say everything.
// So the first key that is seen of a device counts, until the user removes the device. The key of a
// removed one never counts again, under whatever id it comes, unless he lets that device in here:
// whoever has the device can sign in there.
//
// For any number of tasks and daemons.
class KnownDeviceKeys {
 public:
  explicit KnownDeviceKeys(std::filesystem::path file) : file_(std::move(file)) {}

  // Throws UntrustedDevice.
  void check(const std::string& device_id, std::string_view key);
  void remove(const std::string& device_id);
  // A device that was removed under that id.
  void let_in(const std::string& device_id);
  // Whether the device is known, and by another key than that.
  bool is_another(const std::string& device_id, std::string_view key) const;

 private:
  SavedDocument<JsonObject> file_;
};

}  // namespace brask
