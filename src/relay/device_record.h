// DeviceRecord: what this machine tells the user's other devices of itself, and whether they may
// control it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/files/saved_document.h"
#include "base/json/record.h"

namespace brask {

// "device_identity.json".
struct DeviceIdentityRecord {
  std::string device_id;  // 32 hexadecimal digits
  std::string device_name;
  std::string mac_address;
  std::optional<std::string> device_alias;
  std::optional<std::string> device_model;
  std::optional<std::string> device_os;
  std::optional<std::string> device_os_version;
  std::optional<std::string> device_kind;
  std::optional<std::string> device_client_version;
  std::optional<std::string> client_version;
  std::optional<std::uint32_t> device_client_protocol;
  std::optional<std::uint32_t> client_protocol;
  std::optional<bool> compatible;
  JsonObject others;

  bool operator==(const DeviceIdentityRecord&) const = default;

  static void fields(auto& f, auto& it) {
    f("device_id", it.device_id);
    f("device_name", it.device_name);
    f("mac_address", it.mac_address);
    f("device_alias", it.device_alias);
    f("device_model", it.device_model);
    f("device_os", it.device_os);
    f("device_os_version", it.device_os_version);
    f("device_kind", it.device_kind);
    f("device_client_version", it.device_client_version);
    f("client_version", it.client_version);
    f("device_client_protocol", it.device_client_protocol);
    f("client_protocol", it.client_protocol);
    f("compatible", it.compatible);
    f.others(it.others);
  }
};

// The operating system's name of this machine; empty when it has none.
std::string host_name();

// For any number of tasks and daemons.
class DeviceRecord {
 public:
  // MARIVEX_DEVICE_IDENTITY_PATH goes before the file in that directory.
  explicit DeviceRecord(const std::filesystem::path& product_home);

  const std::filesystem::path& file() const { return file_.path(); }

  // With the name that the machine has now. It gets an id when it's first asked for one.
  DeviceIdentityRecord get() const;
  // The account knows this machine under another id. Throws Failure for what is none.
  DeviceIdentityRecord adopt(std::string_view account_device_id) const;
  void rename(const std::optional<std::string>& alias) const;

  // The user's other devices may control this one, unless he says otherwise. Both throw Failure.
  bool remote_control_allowed() const;
  void set_remote_control_allowed(bool allowed) const;
  // Throws Failure while it isn't allowed.
  void require_remote_control() const;

 private:
  std::filesystem::path marker() const;

  mutable SavedDocument<DeviceIdentityRecord> file_;
};

}  // namespace brask
