// RelaySessionFiles: who is signed in to a relay on this machine, over restarts; and what is still
// to be revoked of those who were.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/secret.h"
#include "base/failure.h"
#include "base/files/file_lock.h"
#include "base/json/record.h"

namespace brask {

struct SupersededDeviceToken {
  std::string token;
  std::int64_t expires_at = 0;  // in seconds since 1970

  static void fields(auto& f, auto& it) {
    f("token", it.token, required);
    f("expires_at", it.expires_at, required);
  }
};

struct CurrentAccountSession {
  std::string token;
  std::string user_id;
  std::string master_key_b64;  // the secret key of the device
  std::string relay_url;
  std::optional<std::string> device_id;
  std::optional<std::int64_t> issued_at;                 // in seconds since 1970
  std::vector<SupersededDeviceToken> superseded_tokens;  // earlier versions left some

  // Throws Failure when that is no key.
  Secret device_secret() const;

  static void fields(auto& f, auto& it) {
    f("token", it.token, required);
    f("user_id", it.user_id, required);
    f("master_key_b64", it.master_key_b64, required);
    f("relay_url", it.relay_url, required);
    f("device_id", it.device_id);
    f("issued_at", it.issued_at);
    f("superseded_tokens", it.superseded_tokens, omit_if(it.superseded_tokens.empty()));
  }
};

// The user is signed out here, but the relay hasn't said yet that it knows.
class RevocationUnconfirmed : public Failure {
 public:
  RevocationUnconfirmed()
      : Failure("Signed out locally; the Relay did not confirm remote credential revocation") {}
};

// Nothing is kept in memory, so any number of tasks and daemons may use one directory. What lies
// there can be read on this machine and by this user only. While it can't be read, since the
// machine has another name at the moment, say, nobody is signed in. It stays until something takes
// its place or the user signs out, and is set aside then.
//
// Everything throws std::exception when a file can't be read or written.
class RelaySessionFiles {
 public:
  explicit RelaySessionFiles(std::filesystem::path directory) : directory_(std::move(directory)) {}

  // Nothing when nobody is signed in, or the session is about to be revoked.
  std::optional<CurrentAccountSession> load() const;

  // In place of the one before, whose tokens are revoked with the next delivery.
  void replace(const CurrentAccountSession& session) const;

  // The secret key of this device in an account, which is made once.
  Secret device_secret(const std::string& relay_url, const std::string& user_id,
                       const std::string& device_id) const;

  // Where the keys of the account's other devices are remembered.
  std::filesystem::path known_keys(const std::string& relay_url, const std::string& user_id) const;

  // The relay has confirmed the device, or doesn't take the token any more. Neither does anything
  // when another session is stored by now.
  void record_authenticated_device(const std::string& token, const std::string& device_id) const;
  void clear_rejected(const std::string& token) const;

  // Forgets the session, and has its tokens revoked with the next delivery. `live` is the one in
  // use, with its relay; that of another account stays. Throws RevocationUnconfirmed when the
  // tokens couldn't be noted.
  struct Live {
    std::string relay_url;
    std::string user_id;
    std::string token;
  };
  void retire(const std::optional<Live>& live) const;

  // Has all relays revoke what is to be revoked, for no longer than 15 seconds. Throws
  // RevocationUnconfirmed while anything is left, which the next call tries again.
  void deliver_revocations() const;

  // For people who look into the directory.
  void save_hint(const std::string& username, const std::string& relay_url) const;
  void clear_hint() const;

 private:
  struct Revocation {
    std::string relay;
    std::string token;
    std::int64_t expires_at = 0;

    bool is_for(std::string_view other_relay, std::string_view other_token) const;
    bool operator==(const Revocation&) const = default;
    static void fields(auto& f, auto& it) {
      f("relay", it.relay, required);
      f("token", it.token, required);
      f("expires_at", it.expires_at, required);
    }
  };
  // Held from reading to writing, never while somebody is asked.
  FileLock lock() const;
  std::filesystem::path session_path() const { return directory_ / "account_session.enc"; }
  std::optional<CurrentAccountSession> read_session() const;
  void write_session(const CurrentAccountSession& session) const;
  void remove_session() const;
  // What is to be revoked; nothing when that can't be read.
  std::optional<std::vector<Revocation>> read_outbox() const;
  void change_outbox(const auto& change) const;
  void acknowledge(const Revocation& done) const;
  Secret key(const char* file) const;

  const std::filesystem::path directory_;
};

}  // namespace brask
