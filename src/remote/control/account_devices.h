// AccountDevices: the user's devices as they were last known here, for when no relay can be asked.
#pragma once

#include <optional>
#include <string>

#include "base/files/saved_document.h"
#include "base/json/json.h"
#include "relay/device_record.h"
#include "settings/storage_roots.h"

namespace brask {

// For any number of tasks and daemons.
class AccountDevices {
 public:
  // Lies in "account_devices.json" below the root of the user. `device` is this one, which is
  // always known. It has to outlive this.
  AccountDevices(const StorageRoots& roots, const DeviceRecord& device)
      : file_(roots.user_root / "account_devices.json"), device_(device) {}

  // None of them is said to be online.
  JsonArray list() const;
  // False when there is no such device.
  bool rename(const std::string& device_id, const std::optional<std::string>& alias) const;
  void remove(const std::string& device_id) const;

 private:
  JsonArray devices_in(const Json& stored) const;

  mutable SavedDocument<Json> file_;
  const DeviceRecord& device_;
};

}  // namespace brask
