/*
 * Keeps device records as a JSON array in one file and answers from it, with a single record made
 * from this device when the stored value can't be used. Listing, renaming and removing all read
 * through devices_in(), so they agree on what is usable. Both edits do their work inside
 * file_.change() and put the whole array back.
 */
#include "remote/control/account_devices.h"

#include <algorithm>

namespace brask {

namespace {

bool is_device(const Json& entry) {
  return entry["device_id"].text() && entry["device_name"].text() && entry["online"].boolean();
}

bool has_id(const Json& device, const std::string& id) { return device["device_id"].text() == id; }

}  // namespace

JsonArray AccountDevices::devices_in(const Json& stored) const {
  // One malformed entry discards the whole array. An empty array passes, as all_of holds for no
  // elements, so a list stays empty once its last device is removed.
  if (stored.array() && std::ranges::all_of(*stored.array(), is_device)) return *stored.array();
  Json here = to_json(device_.get());
  here.object()->erase("mac_address");
  here.set("last_seen_at", nullptr);
  here.set("online", false);
  return {here};
}

JsonArray AccountDevices::list() const {
  const auto stored = file_.get();
  // Writes only when the stored value is null.
  JsonArray devices = stored->is_null() ? file_.change([&](Json& file) {
    JsonArray made = devices_in(file);
    file = made;
    return made;
  })
                                        : devices_in(*stored);
  for (Json& device : devices) {
    device.set("online", false);
    device.member("last_seen_at");  // is told even when it's unknown
  }
  return devices;
}

bool AccountDevices::rename(const std::string& device_id,
                            const std::optional<std::string>& alias) const {
  return file_.change([&](Json& file) {
    JsonArray devices = devices_in(file);
    const auto found =
        std::ranges::find_if(devices, [&](const Json& it) { return has_id(it, device_id); });
    if (found == devices.end()) return false;
    if (alias) {
      found->set("device_alias", *alias);
    } else {
      found->object()->erase("device_alias");
    }
    file = std::move(devices);
    return true;
  });
}

void AccountDevices::remove(const std::string& device_id) const {
  file_.change([&](Json& file) {
    JsonArray devices = devices_in(file);
    std::erase_if(devices, [&](const Json& it) { return has_id(it, device_id); });
    file = std::move(devices);
  });
}

}  // namespace brask
