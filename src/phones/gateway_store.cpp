/*
 * Keeps the identity, the settings and the paired phones in files under "mobile_gateway", and
 * pairing tokens in memory. Changes to phones don't go to the file at once: trust(), note_seen()
 * and revoke() leave them in unsaved_, trusted_devices() lays them over what the file holds, and
 * save_devices() merges them into the file and then forgets those it wrote. A change thus counts
 * in this process even while it can't be saved.
 */
#include "phones/gateway_store.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/filled.h"

template struct brask::RecordCode<brask::IdentityKeySeeds>;
template struct brask::RecordCode<brask::MobileGatewayConfig>;
template struct brask::RecordCode<brask::ConfigureGatewayRequest>;
template struct brask::RecordCode<std::vector<brask::TrustedDeviceRecord>>;

namespace brask {

namespace {

using std::filesystem::path;

using Identity = std::shared_ptr<const IdentityKeyPair>;

// Null means that there is no usable identity and that the caller should make one. Content that
// can't be parsed, or seeds that make no key, are set aside first; other errors pass through, so
// that a file which merely can't be read isn't replaced.
Identity read_identity(const path& file) {
  try {
    const auto seeds = read_json_file<IdentityKeySeeds>(file);
    if (!seeds) return nullptr;
    return std::make_shared<const IdentityKeyPair>(IdentityKeyPair::from_seed_hex(*seeds));
  } catch (const MalformedJsonFile& malformed) {
    set_aside(file, malformed.what());
  } catch (const ProtocolError& error) {
    set_aside(file, error.what());
  }
  return nullptr;
}

}  // namespace

MobileGatewayStore::MobileGatewayStore(const path& data_dir)
    : directory_(data_dir / "mobile_gateway"),
      config_(directory_ / "config.json", {.mode = kOwnerOnly}),
      devices_(directory_ / "trusted_devices.json", {.mode = kOwnerOnly}) {}

std::shared_ptr<const IdentityKeyPair> MobileGatewayStore::identity() const {
  if (auto known = *identity_.lock()) return known;
  const path file = directory_ / "identity.json";
  // Two daemons may start for the first time at once.
  const FileLock lock = lock_json_file(file);
  // Read under the file lock: whoever had to wait for it finds the identity that the other has
  // just written, and doesn't make a second one.
  Identity identity = read_identity(file);
  if (!identity) {
    identity = std::make_shared<const IdentityKeyPair>(IdentityKeyPair::generate());
    // Written before it is remembered. If writing throws, identity_ stays empty and no caller gets
    // an identity that would be gone after a restart.
    write_json_text(file, write_record_pretty(identity->to_serialized_seeds()) + "\n",
                    {.mode = kOwnerOnly});
  }
  *identity_.lock() = identity;
  return identity;
}

MobileGatewayConfig MobileGatewayStore::config() const {
  try {
    return *config_.get();
  } catch (const Failure& failure) {
    log_warning("phones", failure.what());
    return {};
  }
}

MobileGatewayConfig MobileGatewayStore::update_config(const ConfigureGatewayRequest& changes) {
  return config_.change([&](MobileGatewayConfig& config) {
    if (changes.enabled) config.enabled = *changes.enabled;
    if (changes.lan_port) config.lan_port = *changes.lan_port;
    if (changes.relay_url) {
      // Null has no text and so clears the URL. A number would do the same, but read_changes() in
      // gateway_commands.cpp refuses it earlier.
      const auto url = changes.relay_url->text();
      config.relay_url = url ? filled(std::string(*url)) : std::nullopt;
    }
    if (changes.host_name) config.host_name = filled(changes.host_name);
    return config;
  });
}

// Merges by client id through a map, so of two records with one id the later stays. The result is
// sorted by paired_at, latest first; the sort is stable, so phones paired in the same second stay
// in the order of their ids.
void MobileGatewayStore::apply(const Changes& changes, Devices& devices) {
  std::map<std::string, TrustedDeviceRecord> known;
  for (TrustedDeviceRecord& device : devices) {
    // Copied out first, since the record that holds the id is moved from in the same call.
    std::string id = device.client_id;
    known.insert_or_assign(std::move(id), std::move(device));
  }
  for (const auto& [id, change] : changes) {
    // An empty change removes the phone. One that isn't new applies only where the phone is still
    // listed, so that a mere note_seen() doesn't bring back a phone that another daemon has
    // revoked.
    if (!change.device) {
      known.erase(id);
    } else if (change.is_new || known.contains(id)) {
      known.insert_or_assign(id, *change.device);
    }
  }
  devices.clear();
  for (auto& [id, device] : known) devices.push_back(std::move(device));
  std::ranges::stable_sort(devices, std::greater(), &TrustedDeviceRecord::paired_at);
}

std::vector<TrustedDeviceRecord> MobileGatewayStore::trusted_devices() const {
  Devices devices;
  attempt<Failure>("phones", "", [&] { devices = *devices_.get(); });
  apply(*unsaved_.lock(), devices);
  return devices;
}

bool MobileGatewayStore::is_trusted(const std::string& client_id) const {
  const Devices devices = trusted_devices();
  return std::ranges::find(devices, client_id, &TrustedDeviceRecord::client_id) != devices.end();
}

void MobileGatewayStore::trust(const std::string& client_id, const std::string& name,
                               const std::string& x25519, std::int64_t now) {
  const Devices devices = trusted_devices();
  const auto known = std::ranges::find(devices, client_id, &TrustedDeviceRecord::client_id);
  // Pairing again keeps the first date: a phone paired at 1000 and again at 5000 has paired_at
  // 1000 and last_seen_at 5000.
  const std::int64_t paired_at = known == devices.end() ? now : known->paired_at;
  (*unsaved_.lock())[client_id] = {{{client_id, name, x25519, paired_at, now}}, true};
}

void MobileGatewayStore::note_seen(const std::string& client_id, std::int64_t now) {
  const Devices devices = trusted_devices();
  const auto known = std::ranges::find(devices, client_id, &TrustedDeviceRecord::client_id);
  if (known == devices.end()) return;
  const auto unsaved = unsaved_.lock();
  // An entry that is already waiting is kept and only gets the new time. Replacing it would lose
  // is_new of a fresh pairing, which apply() would then drop, or would undo a waiting revocation.
  const auto [change, is_first] = unsaved->try_emplace(client_id, Change{*known});
  if (change->second.device) change->second.device->last_seen_at = now;
}

// Leaves an empty change instead of erasing the entry, because the file may still list the phone
// and apply() has to remove it there.
void MobileGatewayStore::revoke(const std::string& client_id) {
  (*unsaved_.lock())[client_id] = {};
}

void MobileGatewayStore::save_devices() {
  const auto turn = saving_.lock();
  // A copy, so that unsaved_ isn't locked during the file work. If change() throws, the erasing
  // below is skipped and everything waits for the next call.
  const Changes changes = *unsaved_.lock();
  devices_.change([&](Devices& devices) { apply(changes, devices); });
  // Only what is still as it was written is dropped. If last_seen_at became 200 while 100 was
  // being saved, the entry differs and stays for the next save.
  std::erase_if(*unsaved_.lock(), [&](const auto& entry) {
    const auto saved = changes.find(entry.first);
    return saved != changes.end() && saved->second == entry.second;
  });
}

void MobileGatewayStore::register_pair_token(const std::string& token, std::int64_t expires_at,
                                             std::int64_t now) {
  const auto tokens = pair_tokens_.lock();
  // Clears out old tokens whenever one is added, so the map doesn't grow with codes nobody used.
  // Such a token is afterwards reported as not_found, no longer as expired.
  std::erase_if(*tokens, [&](const auto& entry) { return entry.second <= now; });
  tokens->emplace(token, expires_at);
}

PairTokenCheck MobileGatewayStore::consume_pair_token(const std::string& token, std::int64_t now) {
  // Taken out before its end is looked at, in one step under the lock, so of two attempts with the
  // same token one gets it and the other sees not_found.
  const auto taken = pair_tokens_.lock()->extract(token);
  if (!taken) return PairTokenCheck::not_found;
  return taken.mapped() < now ? PairTokenCheck::expired : PairTokenCheck::valid;
}

}  // namespace brask
