/*
 * Keeps the identity record of this device and the setting that allows remote control of it. Each
 * read or change passes the stored record through as_it_is_now, which refreshes host name and
 * network address but keeps a valid id. The remote control setting isn't in the record: a marker
 * file beside it means disabled, and its absence means allowed.
 */
#include "relay/device_record.h"

#include <ifaddrs.h>
#include <netpacket/packet.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <system_error>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<DeviceIdentityRecord>;

namespace {

using std::filesystem::path;

constexpr std::size_t kIdSize = 32;

bool is_id(std::string_view text) { return text.size() == kIdSize && from_hex(text); }

path identity_path(const path& product_home) {
  // A variable that is unset, blank or no UTF-8 is passed over, and the file in product_home is
  // used.
  const char* other = std::getenv("MARIVEX_DEVICE_IDENTITY_PATH");
  if (other && is_utf8(other) && !is_blank(other)) return trim(other);
  return product_home / "device_identity.json";
}

// That of the first network card that has one.
std::string mac_address() {
  // Stays as it is when no card fits. Its 17 characters are also the room that snprintf fills
  // below, with the closing zero on the string's own terminator.
  std::string text = "00:00:00:00:00:00";
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) != 0) return text;
  const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> held(list, &::freeifaddrs);
  for (const ifaddrs* it = list; it; it = it->ifa_next) {
    // An interface may come without an address, so the null check has to be first.
    if (!it->ifa_addr || it->ifa_addr->sa_family != AF_PACKET) continue;
    const auto* link = reinterpret_cast<const sockaddr_ll*>(it->ifa_addr);
    const unsigned char* const mac = link->sll_addr;
    // The loopback device has only zeros here, which would tell no machine from another.
    if (link->sll_halen != 6 || std::all_of(mac, mac + 6, [](int byte) { return byte == 0; })) {
      continue;
    }
    std::snprintf(text.data(), text.size() + 1, "%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1],
                  mac[2], mac[3], mac[4], mac[5]);
    break;
  }
  return text;
}

// The same machine comes to the same id again, should the file get lost.
std::string new_id(const DeviceIdentityRecord& device) {
  // The first 16 bytes of the hash make the 32 hex digits that is_id asks for. Name and address
  // must be set before this, as both go into the hash.
  return to_hex(sha256(device.device_name + ":" + device.mac_address).substr(0, kIdSize / 2));
}

DeviceIdentityRecord as_it_is_now(DeviceIdentityRecord device) {
  utsname system{};
  ::uname(&system);
  const std::string name = host_name();
  device.device_name = name.empty() ? "unknown-host" : name;
  device.mac_address = mac_address();
  // What earlier versions have put before it.
  if (device.device_id.starts_with("dev-")) device.device_id.erase(0, 4);
  // A valid id stays even when the host name or network card changes. The fields below are filled
  // only together with a new id; otherwise the stored ones remain.
  if (!is_id(device.device_id)) {
    device.device_id = new_id(device);
    device.device_os = system.sysname;
    device.device_model = std::string(system.sysname) + "-" + system.machine;
    device.device_kind = "desktop";
    device.device_client_version = device.client_version = "1.2.0";
    device.device_client_protocol = device.client_protocol = 1;
    device.compatible = true;
  }
  return device;
}

}  // namespace

std::string host_name() {
  // All zeros, and gethostname gets one byte less than there is, so even a name that was cut off
  // ends with a zero.
  std::array<char, 256> name{};
  const bool known = ::gethostname(name.data(), name.size() - 1) == 0 && is_utf8(name.data());
  return known ? name.data() : "";
}

DeviceRecord::DeviceRecord(const path& product_home) : file_(identity_path(product_home)) {}

DeviceIdentityRecord DeviceRecord::get() const {
  const auto stored = file_.get();
  DeviceIdentityRecord now = as_it_is_now(*stored);
  // Without a difference nothing is written. Otherwise the change starts from the record it is
  // handed, not from the copy read above.
  if (now == *stored) return now;
  return file_.change([](DeviceIdentityRecord& device) { return device = as_it_is_now(device); });
}

DeviceIdentityRecord DeviceRecord::adopt(std::string_view account_device_id) const {
  const std::string id(trim(account_device_id));
  if (!is_id(id)) throw Failure("invalid account device_id");
  const DeviceIdentityRecord now = get();
  if (now.device_id == id) return now;
  log(LogLevel::info, "relay", "Adopting account device_id " + id + " (was " + now.device_id + ")");
  return file_.change([&](DeviceIdentityRecord& device) {
    device.device_id = id;
    // The id is valid by the check above, so as_it_is_now keeps it and refreshes only the name and
    // address.
    return device = as_it_is_now(device);
  });
}

void DeviceRecord::rename(const std::optional<std::string>& alias) const {
  file_.change([&](DeviceIdentityRecord& device) {
    device = as_it_is_now(device);
    device.device_alias = alias;
  });
}

path DeviceRecord::marker() const {
  // For device_identity.json this gives device_identity.remote-control-disabled in the same
  // directory.
  return path(file()).replace_extension("remote-control-disabled");
}

bool DeviceRecord::remote_control_allowed() const {
  std::error_code error;
  const auto status = std::filesystem::symlink_status(marker(), error);
  // Has to come before the look at `error`, which may be set for a missing file too. Whatever else
  // has that name counts as disabled, even a link to nothing, as symlink_status doesn't follow it.
  if (status.type() == std::filesystem::file_type::not_found) return true;
  if (error) throw Failure("read device remote control setting: " + error.message());
  return false;
}

void DeviceRecord::set_remote_control_allowed(bool allowed) const {
  try {
    if (allowed) {
      // Removing a marker that isn't there is no error, so allowing twice is fine.
      std::filesystem::remove(marker());
    } else {
      std::filesystem::create_directories(marker().parent_path());
      create_file(marker(), "", kOwnerOnly);
    }
  } catch (const std::system_error& error) {
    throw Failure(std::string(allowed ? "enable" : "disable") + " device remote control", error);
  }
}

void DeviceRecord::require_remote_control() const {
  // A setting that can't be read stops the caller as well, since remote_control_allowed throws
  // then.
  if (!remote_control_allowed()) throw Failure("Remote control is disabled on this device");
}

}  // namespace brask
