#include "relay/relay_session_files.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <system_error>

#include "base/async/task.h"
#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/mac.h"
#include "base/crypto/seal.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"
#include "relay/account_api.h"
#include "relay/device_record.h"
#include "relay/relay_url.h"

namespace brask {

template struct RecordCode<CurrentAccountSession>;
template struct RecordCode<RelaySessionFiles::Revocation>;

namespace {

using std::filesystem::path;

constexpr std::string_view kSessionLabel = "brask-relay-session|";
constexpr std::string_view kRevocationLabel = "brask-relay-revocations";
constexpr std::int64_t kTokenLife = 30 * 24 * 60 * 60;
constexpr std::size_t kMostOutbox = 2 * 1024 * 1024;
constexpr auto kDeliveryLimit = std::chrono::seconds(15);

// Copied to another machine, or read by another user, the files are worth nothing.
struct MachineBinding {
  std::string host;
  std::string user;
  std::string platform = "macos";

  static MachineBinding current() { return {.host = host_name(), .user = user_name()}; }

 private:
  static std::string user_name() {
    for (const char* name : {"USERNAME", "USER"}) {
      if (const char* value = std::getenv(name); value && is_utf8(value)) return value;
    }
    return "";
  }
};

Secret session_cipher(std::string_view key) {
  const MachineBinding machine = MachineBinding::current();
  return Secret(sha256(machine.host + "|" + machine.user + "|" + machine.platform + "|" +
                       std::string(kSessionLabel) + std::string(key)));
}

Secret revocation_cipher(std::string_view key) {
  const MachineBinding machine = MachineBinding::current();
  const Json salt = JsonArray{machine.host, machine.user, machine.platform};
  return Secret(hkdf_sha256(key, write_json(salt), kRevocationLabel));
}

// Two fields can't be mistaken for others that look the same when they stand together.
std::string with_size(std::string_view field) {
  std::string sized;
  for (std::size_t size = field.size(), byte = 0; byte < 8; ++byte, size >>= 8) {
    sized += static_cast<char>(size & 0xFF);
  }
  return sized.append(field);
}

std::optional<Secret> read_key(const path& file) {
  auto key = read_file(file);
  if (!key || key->size() != kDeviceKeySize) return std::nullopt;
  return Secret(*std::move(key));
}

// The key in that file, which is made when it's missing or damaged. Everybody gets the same.
Secret stored_key(const path& file, const std::function<Secret()>& make) {
  if (auto key = read_key(file)) return *std::move(key);
  make_private_directory(file.parent_path());
  const FileLock alone = FileLock::acquire(file.parent_path() / "keys.lock");
  if (auto key = read_key(file)) return *std::move(key);
  if (std::filesystem::exists(file)) set_aside(file, "the key has an invalid length");
  Secret made = make();
  replace_file(file, made, {.mode = kOwnerOnly});
  return made;
}

void check(const CurrentAccountSession& session) {
  if (is_blank(session.token) || is_blank(session.user_id) || is_blank(session.relay_url)) {
    throw Failure("account session is missing required identity fields");
  }
  const auto& device = session.device_id;
  if (device && (device->size() != 32 || !from_hex(*device))) {
    throw Failure("account session has an invalid device id");
  }
  session.device_secret();
}

}  // namespace

Secret CurrentAccountSession::device_secret() const {
  auto key = from_base64(master_key_b64);
  if (!key || key->size() != kDeviceKeySize) {
    throw Failure("account session master key has an invalid length");
  }
  return Secret(*std::move(key));
}

bool RelaySessionFiles::Revocation::is_for(std::string_view other_relay,
                                           std::string_view other_token) const {
  return token == other_token &&
         (relay == other_relay || same_relay_deployment(relay, other_relay));
}

FileLock RelaySessionFiles::lock() const {
  make_private_directory(directory_);
  return FileLock::acquire(directory_ / "account_session.lock");
}

Secret RelaySessionFiles::key(const char* file) const {
  return stored_key(directory_ / file, new_device_secret);
}

std::optional<CurrentAccountSession> RelaySessionFiles::read_session() const {
  const auto text = read_file(session_path());
  if (!text) return std::nullopt;
  try {
    const auto sealed = from_base64(trim(*text));
    if (!sealed) throw Failure("decode encrypted persistence file");
    const auto payload = unseal(session_cipher(key("account_session.key")), *sealed);
    if (!payload) throw Failure("current account session cannot be decrypted");
    auto session = parse_record<CurrentAccountSession>(*payload);
    check(session);
    return session;
  } catch (const Failure& failure) {
    log_warning("relay", std::string("The stored session can't be read: ") + failure.what());
    return std::nullopt;
  }
}

void RelaySessionFiles::write_session(const CurrentAccountSession& session) const {
  check(session);
  const Secret payload(write_record(session));
  replace_file(session_path(), to_base64(seal(session_cipher(key("account_session.key")), payload)),
               {.mode = kOwnerOnly});
}

void RelaySessionFiles::remove_session() const { std::filesystem::remove(session_path()); }

std::optional<std::vector<RelaySessionFiles::Revocation>> RelaySessionFiles::read_outbox() const {
  const auto sealed = read_file(directory_ / "pending_revocations.enc");
  if (!sealed) return std::vector<Revocation>();
  try {
    if (sealed->size() > kMostOutbox) throw Failure("Invalid revocation outbox size");
    const auto text = unseal(revocation_cipher(key("pending_revocations.key")), *sealed);
    if (!text) throw Failure("The revocation outbox cannot be decrypted");
    std::vector<Revocation> outbox;
    const Json stored = parse_json(*text);
    for (const Json& one : elements(stored)) outbox.push_back(from_json<Revocation>(one));
    return outbox;
  } catch (const Failure& failure) {
    log_warning("relay", std::string("What is to be revoked can't be read: ") + failure.what());
    return std::nullopt;
  }
}

void RelaySessionFiles::change_outbox(const auto& change) const {
  const path file = directory_ / "pending_revocations.enc";
  const auto stored = read_outbox();
  const std::vector<Revocation> before = stored.value_or(std::vector<Revocation>());
  std::vector<Revocation> outbox = before;
  change(outbox);
  if (outbox == before) return;
  if (!stored) set_aside(file, "What is to be revoked can't be read");
  if (outbox.empty()) {
    std::filesystem::remove(file);
    return;
  }
  const Secret text(write_json(to_json(outbox)));
  const std::string sealed = seal(revocation_cipher(key("pending_revocations.key")), text);
  if (sealed.size() >= kMostOutbox) throw Failure("Revocation outbox is full");
  replace_file(file, sealed, {.mode = kOwnerOnly});
}

namespace {

bool has_expired(const auto& revocation) { return revocation.expires_at <= unix_seconds(); }

// Each token stands there once, for as long as it may be valid.
template <class Revocation>
void add(std::vector<Revocation>& outbox, Revocation wanted) {
  if (has_expired(wanted)) return;
  const auto known = std::ranges::find_if(
      outbox, [&](const Revocation& one) { return one.is_for(wanted.relay, wanted.token); });
  if (known == outbox.end()) {
    outbox.push_back(std::move(wanted));
  } else {
    known->expires_at = std::max(known->expires_at, wanted.expires_at);
  }
}

template <class Revocation>
void add_tokens(std::vector<Revocation>& outbox, const CurrentAccountSession& session) {
  add(outbox, Revocation{session.relay_url, session.token, unix_seconds() + kTokenLife});
  for (const SupersededDeviceToken& old : session.superseded_tokens) {
    add(outbox, Revocation{session.relay_url, old.token, old.expires_at});
  }
}

}  // namespace

std::optional<CurrentAccountSession> RelaySessionFiles::load() const {
  if (!std::filesystem::exists(session_path())) return std::nullopt;
  const FileLock held = lock();
  auto session = read_session();
  if (!session) return std::nullopt;
  const auto outbox = read_outbox();
  const bool is_leaving = outbox && std::ranges::any_of(*outbox, [&](const Revocation& one) {
                            return one.is_for(session->relay_url, session->token);
                          });
  return is_leaving ? std::nullopt : std::move(session);
}

void RelaySessionFiles::replace(const CurrentAccountSession& session) const {
  const FileLock held = lock();
  if (const auto old = read_session()) {
    change_outbox([&](std::vector<Revocation>& outbox) {
      // A relay that is gone for good would keep them there for a month.
      if (!persisted_relay_requires_migration(old->relay_url)) add_tokens(outbox, *old);
      std::erase_if(outbox, [&](const Revocation& one) {
        return one.is_for(session.relay_url, session.token);
      });
    });
  } else if (std::filesystem::exists(session_path())) {
    set_aside(session_path(), "The stored session can't be read");
  }
  write_session(session);
}

Secret RelaySessionFiles::device_secret(const std::string& relay_url, const std::string& user_id,
                                        const std::string& device_id) const {
  const auto file = [&](std::string_view relay) {
    const std::string names = with_size(relay) + with_size(user_id) + with_size(device_id);
    return directory_ / "device-keys" / (to_hex(sha256(names)) + ".key");
  };
  // Another version has the relay under another address. Other devices know this one by its key
  // all the same.
  const path lasting = file(relay_deployment(relay_url));
  const Secret secret = stored_key(file(without_slashes_at_end(relay_url)), [&] {
    if (auto known = read_key(lasting)) return *std::move(known);
    const auto session = load();
    const bool has_it = session && session->user_id == user_id && session->device_id == device_id &&
                        same_relay_deployment(session->relay_url, relay_url);
    return has_it ? session->device_secret() : new_device_secret();
  });
  stored_key(lasting, [&] { return secret; });
  return secret;
}

path RelaySessionFiles::known_keys(const std::string& relay_url, const std::string& user_id) const {
  const std::string names = with_size(relay_deployment(relay_url)) + with_size(user_id);
  return directory_ / "device-keys" / (to_hex(sha256(names)) + ".known.json");
}

void RelaySessionFiles::record_authenticated_device(const std::string& token,
                                                    const std::string& device_id) const {
  std::optional<CurrentAccountSession> session;
  {
    const FileLock held = lock();
    session = read_session();
    if (!session || session->token != token || session->device_id == device_id) return;
    session->device_id = device_id;
    write_session(*session);
  }
  // Other devices know that one by this key, also after the next time that the user signs in.
  device_secret(session->relay_url, session->user_id, device_id);
}

void RelaySessionFiles::clear_rejected(const std::string& token) const {
  const FileLock held = lock();
  const auto session = read_session();
  if (session && session->token == token) remove_session();
}

void RelaySessionFiles::retire(const std::optional<Live>& live) const {
  const FileLock held = lock();
  const bool was_there = std::filesystem::exists(session_path());
  auto session = read_session();
  const bool was_unreadable = was_there && !session;
  if (session && live &&
      (session->user_id != live->user_id ||
       !same_relay_deployment(session->relay_url, live->relay_url))) {
    session.reset();
  }
  bool is_noted = true;
  try {
    change_outbox([&](std::vector<Revocation>& outbox) {
      std::erase_if(outbox, has_expired<Revocation>);
      if (session) add_tokens(outbox, *session);
      if (live) add(outbox, {live->relay_url, live->token, unix_seconds() + kTokenLife});
    });
  } catch (const std::exception& error) {
    log_warning("relay", std::string("Could not stage Relay revocation: ") + error.what());
    is_noted = false;
  }
  if (session) remove_session();
  if (was_unreadable) set_aside(session_path(), "The stored session can't be read");
  if (!is_noted || was_unreadable) throw RevocationUnconfirmed();
}

void RelaySessionFiles::acknowledge(const Revocation& done) const {
  const FileLock held = lock();
  change_outbox([&](std::vector<Revocation>& outbox) {
    std::erase_if(outbox,
                  [&](const Revocation& one) { return one.is_for(done.relay, done.token); });
  });
}

void RelaySessionFiles::deliver_revocations() const {
  if (!std::filesystem::exists(directory_ / "pending_revocations.enc")) return;
  const auto delivery = FileLock::try_acquire(directory_ / "revocation_delivery.lock");
  if (!delivery) throw RevocationUnconfirmed();
  std::map<std::string, std::vector<Revocation>> by_relay;
  {
    const FileLock held = lock();
    const auto session = read_session();
    change_outbox([&](std::vector<Revocation>& outbox) {
      const bool is_leaving = session && std::ranges::any_of(outbox, [&](const Revocation& one) {
                                return one.is_for(session->relay_url, session->token);
                              });
      if (is_leaving) remove_session();
      std::erase_if(outbox, has_expired<Revocation>);
      for (const Revocation& one : outbox) by_relay[one.relay].push_back(one);
    });
  }

  // Side by side, so that one which is gone doesn't use up the time of the others.
  std::atomic<bool> all_confirmed = true;
  const bool ended = within(kDeliveryLimit, [&] {
    TaskGroup<> relays;
    for (const auto& [relay, revocations] : by_relay) {
      if (persisted_relay_requires_migration(relay)) {
        all_confirmed = false;
        continue;
      }
      relays.spawn([&] {
        for (const Revocation& one : revocations) {
          try {
            revoke_bearer(one.relay, one.token);
            acknowledge(one);
          } catch (const std::exception& error) {
            log_warning("relay", std::string("Relay revocation not confirmed: ") + error.what());
            all_confirmed = false;
          }
        }
      });
    }
    while (!relays.empty()) wait_for(relays.next()).join();
  });
  if (!ended || !all_confirmed) throw RevocationUnconfirmed();
}

void RelaySessionFiles::save_hint(const std::string& username, const std::string& relay_url) const {
  try {
    make_private_directory(directory_);
    const Json hint = {{"relay_url", relay_url}, {"username", username}};
    replace_file(directory_ / "account_hint.json", write_json_pretty(hint), {.mode = kOwnerOnly});
  } catch (const std::exception& error) {
    log_debug("relay", [&] { return std::string("No account hint: ") + error.what(); });
  }
}

void RelaySessionFiles::clear_hint() const {
  std::error_code ignored;
  std::filesystem::remove(directory_ / "account_hint.json", ignored);
}

}  // namespace brask
