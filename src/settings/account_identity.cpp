#include "settings/account_identity.h"

#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <system_error>

#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/net/http_client.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<StoredAccountIdentity>;
template struct RecordCode<MarketMe>;
template struct RecordCode<AccountHint>;

namespace {

constexpr std::int64_t kSignInSeconds = 300;
constexpr auto kServiceLimit = std::chrono::seconds(5);

// The address of the account service; empty when there is none.
std::string service_url() {
  for (const char* name : {"BRASK_ACCOUNT_API_URL", "MARIVEX_ACCOUNT_API_URL"}) {
    const char* value = std::getenv(name);
    if (!value || !is_utf8(value)) continue;
    return std::string(without_slashes_at_end(trim(value)));
  }
  return "";
}

std::string authorization_url(const std::string& transaction_id) {
  const std::string service = service_url();
  return service.empty() ? "https://github.com/login/oauth/authorize?state=" + transaction_id
                         : service + "/auth/desktop/authorize?transactionId=" + transaction_id;
}

// Nobody can guess it: whoever knows it may finish the sign-in.
std::string new_transaction_id() {
  static std::atomic<std::uint64_t> count = 0;
  const auto now =
      std::chrono::system_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
  std::array<char, 17> time;
  std::snprintf(time.data(), time.size(), "%llx", static_cast<unsigned long long>(now));
  return std::string("auth-") + time.data() + "-" + std::to_string(::getpid()) + "-" +
         std::to_string(count++) + "-" + new_hex_id();
}

// Whom a transaction has signed in, as far as the account service knows: it answers
// with the user once they have finished in the browser, and with 404 before.
std::optional<MarketMe> signed_in_user(const std::string& transaction_id) {
  const std::string service = service_url();
  if (service.empty()) return std::nullopt;
  std::optional<MarketMe> user;
  attempt<Failure>("account", "The account service can't be asked", [&] {
    within(kServiceLimit, [&] {
      HttpReply reply = HttpClient().send(
          {.url = service + "/auth/desktop/transaction?transactionId=" + transaction_id});
      if (wait_for(reply.head()).status == 200) {
        user = parse_record<MarketMe>(reply.read_all(64 * 1024));
      }
    });
  });
  return user;
}

StoredAccountIdentity read_identity(const std::filesystem::path& path) {
  const auto start_signed_out = [&](const char* what, const std::string& why) {
    log_line(std::string("failed to ") + what + " account identity '" + path.string() +
             "': " + why + "; starting signed-out");
    return StoredAccountIdentity();
  };
  try {
    const auto text = read_file(path);
    return text ? parse_record<StoredAccountIdentity>(*text) : StoredAccountIdentity();
  } catch (const std::system_error& error) {
    return start_signed_out("read", error.code().message());
  } catch (const JsonError& error) {
    return start_signed_out("parse", error.what());
  }
}

}  // namespace

std::optional<std::string> MarketMe::user_id() const {
  if (auto id = filled(user.account_id)) return id;
  if (user.github_id > 0) return std::to_string(user.github_id);
  if (const auto login = trim(user.login); !login.empty()) return std::string(login);
  return std::nullopt;
}

StoredAccountIdentity AccountIdentity::identity() const {
  return known_.get(path_, json_file_stamp(path_), [&] { return read_identity(path_); });
}

Json AccountIdentity::start_sign_in() {
  const std::string id = new_transaction_id();
  const std::int64_t now = unix_seconds(), end = now + kSignInSeconds;
  const auto pending = pending_.lock();
  std::erase_if(*pending, [&](const auto& transaction) { return transaction.second <= now; });
  pending->emplace(id, end);
  return {{"transactionId", id},
          {"authorizationUrl", authorization_url(id)},
          {"expiresAt", end},
          {"pollIntervalSeconds", 3}};
}

SignInStatus AccountIdentity::poll_sign_in(const std::string& transaction_id,
                                           const EventBus& events) {
  if (!is_pending(transaction_id)) return SignInStatus::expired;
  auto user = signed_in_user(transaction_id);
  if (!user) return SignInStatus::pending;
  const auto turn = changes_.lock();
  if (!is_pending(transaction_id)) return SignInStatus::expired;
  atomic_write_json(path_,
                    to_json(StoredAccountIdentity{.me = std::move(user), .hint = identity().hint}));
  pending_.lock()->erase(transaction_id);
  events.emit("account-identity-changed", {{"status", "signed-in"}});
  events.emit("account://login-state", {{"logged_in", true}});
  return SignInStatus::authorized;
}

// False once, when the time of a transaction is over; after that it is unknown.
bool AccountIdentity::is_pending(const std::string& transaction_id) {
  const auto pending = pending_.lock();
  const auto transaction = pending->find(transaction_id);
  if (transaction == pending->end()) {
    throw Failure("GitHub authorization transaction was not found.");
  }
  if (transaction->second > unix_seconds()) return true;
  pending->erase(transaction);
  return false;
}

void AccountIdentity::sign_out(const EventBus& events) {
  const auto turn = changes_.lock();
  const bool is_confirmed = relay_.sign_out();
  atomic_write_json(path_, to_json(StoredAccountIdentity()));
  pending_.lock()->clear();
  events.emit("account-identity-changed", {{"status", "signed-out"}});
  events.emit("account://login-state",
              {{"logged_in", false}, {"revocation_pending", !is_confirmed}});
  if (!is_confirmed) {
    throw Failure("Signed out locally; the Relay did not confirm remote credential revocation");
  }
}

}  // namespace brask
