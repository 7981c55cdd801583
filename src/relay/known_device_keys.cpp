#include "relay/known_device_keys.h"

#include "base/crypto/encoding.h"

namespace brask {

void KnownDeviceKeys::check(const std::string& device_id, std::string_view key) {
  const std::string text = to_base64(key);
  const auto is_known = [&](const JsonObject& keys) {
    const Json* const known = keys.find(device_id);
    if (known && *known != text) throw ChangedDeviceKey(device_id);
    return known != nullptr;
  };
  if (is_known(*file_.get())) return;
  file_.change([&](JsonObject& keys) {
    if (!is_known(keys)) keys.set(device_id, text);
  });
}

bool KnownDeviceKeys::is_another(const std::string& device_id, std::string_view key) const {
  const auto keys = file_.get();
  const Json* const known = keys->find(device_id);
  return known && *known != to_base64(key);
}

void KnownDeviceKeys::forget(const std::string& device_id) {
  if (!file_.get()->find(device_id)) return;
  file_.change([&](JsonObject& keys) { keys.erase(device_id); });
}

}  // namespace brask
