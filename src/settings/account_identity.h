// AccountIdentity: who is signed in on this machine.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/files/read_once.h"
#include "base/json/record.h"
#include "base/rpc/event_bus.h"

namespace brask {

struct MarketUserSummary {
  std::int64_t github_id = 0;
  std::optional<std::string> account_id;
  std::string login;
  std::string avatar_url;

  static void fields(auto& f, auto& it) {
    f("githubId", it.github_id, required);
    f("accountId", it.account_id);
    f("login", it.login, required);
    f("avatarUrl", it.avatar_url, required);
  }
};

// A user, as the account service describes them.
struct MarketMe {
  std::optional<std::string> email;
  MarketUserSummary user;
  bool is_admin = false;

  static void fields(auto& f, auto& it) {
    f("email", it.email);
    f("user", it.user, required);
    f("isAdmin", it.is_admin);
  }

  // The id that the rest of the system knows the user by.
  std::optional<std::string> user_id() const;
};

// The relay account that belongs to the user.
struct AccountHint {
  std::string username;
  std::string relay_url;

  static void fields(auto& f, auto& it) {
    f("username", it.username, required);
    f("relay_url", it.relay_url, required);
  }
};

struct StoredAccountIdentity {
  std::optional<MarketMe> me;  // nobody: signed out
  std::optional<AccountHint> hint;
  bool token_expired = false;

  static void fields(auto& f, auto& it) {
    f("me", it.me, null_when_absent);
    f("hint", it.hint, null_when_absent);
    f("tokenExpired", it.token_expired);
  }
};

enum class SignInStatus { pending, authorized, expired };
constexpr auto words(SignInStatus) { return std::array{"pending", "authorized", "expired"}; }

// Keeps no secrets. The file is written before anybody hears of a change.
class AccountIdentity {
 public:
  // Touches nothing yet.
  explicit AccountIdentity(std::filesystem::path path) : path_(std::move(path)) {}

  // What the file says now, which other daemons change as well. Without a good one nobody is signed
  // in.
  StoredAccountIdentity identity() const;

  // The relay between the user's devices, which has a session of its own.
  struct RelaySession {
    // Ends it. False when the relay hasn't confirmed that yet. Throws Failure, and the user stays
    // signed in.
    std::function<bool()> sign_out = [] { return true; };
    // Whether the relay has refused it.
    std::function<bool()> is_rejected = [] { return false; };
  };
  // To be given before anyone else uses this.
  void set_relay(RelaySession relay) { relay_ = std::move(relay); }
  bool token_expired() const { return relay_.is_rejected() || identity().token_expired; }

  // The user finishes it in the browser, while we are asked how it goes.
  Json start_sign_in();
  // Throws Failure for an unknown transaction.
  SignInStatus poll_sign_in(const std::string& transaction_id, const EventBus& events);
  // Throws Failure also when all is done but what the relay has to confirm.
  void sign_out(const EventBus& events);

 private:
  bool is_pending(const std::string& transaction_id);

  const std::filesystem::path path_;
  RelaySession relay_;
  FairMutex changes_;
  mutable ReadOnce<StoredAccountIdentity> known_{1};
  Guarded<std::map<std::string, std::int64_t>> pending_;  // transactions and when they expire
};

}  // namespace brask
