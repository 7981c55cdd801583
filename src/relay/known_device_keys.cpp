#include "relay/known_device_keys.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/json/text_of.h"

namespace brask {

namespace {

// Beside the devices with their keys: the keys of those that the user has removed, with their ids.
constexpr const char* kRemoved = "removed";

}  // namespace

void KnownDeviceKeys::check(const std::string& device_id, std::string_view key) {
  if (device_id == kRemoved) {
    throw UntrustedDevice(device_id, "has a name that no device can have");
  }
  const std::string text = to_base64(key);
  const auto is_known = [&](const JsonObject& keys) {
    if (const auto id = text_of(keys[kRemoved][text])) {
      throw UntrustedDevice(*id,
                            "was removed from your account, so nothing is exchanged with it. To "
                            "let it in again, attach it on the machine where you have removed it");
    }
    const Json* const known = keys.find(device_id);
    if (known && *known != text) {
      throw UntrustedDevice(device_id,
                            "has another key than before, so nothing is exchanged with it. If it "
                            "was set up anew, remove it from your account and sign in there again");
    }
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

void KnownDeviceKeys::remove(const std::string& device_id) {
  file_.change([&](JsonObject& keys) {
    const auto key = text_of(keys[device_id]);
    if (!key) return;
    keys.erase(device_id);
    keys.member(kRemoved).set(*key, device_id);
  });
}

void KnownDeviceKeys::let_in(const std::string& device_id) {
  const Json removed_now = (*file_.get())[kRemoved];
  const auto* const ids = removed_now.object();
  if (!ids || std::ranges::find(*ids, Json(device_id), &JsonMember::value) == ids->end()) return;
  file_.change([&](JsonObject& keys) {
    JsonObject others;
    if (const auto* const removed = keys[kRemoved].object()) {
      for (const auto& [key, id] : *removed) {
        if (id != device_id) others.set(key, id);
      }
    }
    keys.set(kRemoved, std::move(others));
  });
}

}  // namespace brask
