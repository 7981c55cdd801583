#include "relay/github_proof.h"

#include <cstdlib>
#include <filesystem>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/files/vault.h"
#include "base/json/record_code.h"
#include "base/net/http_client.h"
#include "base/net/http_status.h"
#include "base/net/web_url.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"
#include "relay/relay_http.h"

namespace brask {

namespace {

using std::filesystem::path;

constexpr const char* kEntry = "github-oauth";
constexpr std::size_t kMostBody = 1024 * 1024;
constexpr std::int64_t kLeastLife = 30;  // seconds that a token should still have
constexpr auto kLimit = std::chrono::seconds(30);

struct MarketCredentials {
  std::string access_token;
  std::int64_t access_expires_at = 0;
  std::string refresh_token;
  std::int64_t refresh_expires_at = 0;

  static void fields(auto& f, auto& it) {
    f("accessToken", it.access_token, required);
    f("accessExpiresAt", it.access_expires_at, required);
    f("refreshToken", it.refresh_token, required);
    f("refreshExpiresAt", it.refresh_expires_at, required);
  }
};

struct MarketUser {
  std::optional<std::string> account_id;
  std::int64_t github_id = 0;
  std::string login;
  std::string avatar_url;

  static void fields(auto& f, auto& it) {
    f("accountId", it.account_id);
    f("githubId", it.github_id, required);
    f("login", it.login, required);
    f("avatarUrl", it.avatar_url, required);
  }
};
struct MarketAnswer {
  MarketUser user;
  bool is_admin = false;

  static void fields(auto& f, auto& it) {
    f("user", it.user, required);
    f("isAdmin", it.is_admin, required);
  }
};

std::optional<std::string> identity_of(const MarketUser& user) {
  if (user.github_id > 0) return std::to_string(user.github_id);
  const std::string id = user.account_id.value_or("");
  const bool is_one = id.size() <= 64 && id.starts_with("email-") && is_plain_word(id, "-");
  return is_one ? std::optional(id) : std::nullopt;
}

// The address of the account service; empty when none is configured.
std::string service() {
  std::string url;
  for (const char* name :
       {"BRASK_ACCOUNT_API_URL", "MARIVEX_ACCOUNT_API_URL", "MARIVEX_MINIAPP_MARKET_API_URL"}) {
    const char* value = std::getenv(name);
    if (!value || !is_utf8(value)) continue;
    url = without_slashes_at_end(trim(value));
    break;
  }
  if (url.empty()) return url;
  const auto parts = parse_web_url(url);
  if (!parts) throw Failure("The address of the GitHub account API is no URL.");
  const bool is_here =
      parts->host == "localhost" || parts->host == "127.0.0.1" || parts->host == "[::1]";
  if (parts->scheme != "https" && !(parts->scheme == "http" && is_here)) {
    throw Failure("The GitHub account API must use HTTPS.");
  }
  return url;
}

// The application looks there too, wherever the daemon keeps its files.
Vault vault() {
  const char* home = std::getenv("HOME");
  if (!home || !*home) throw Failure("system config directory unavailable");
  const path directory = path(home) / "Library" / "Application Support" / "brask" / "data";
  return Vault(directory / ".market_credentials_vault.key",
               directory / "market_credentials_vault.json");
}

// Says in a vault's words what was done, and why that went wrong.
auto with_vault(const char* what, auto action) {
  const Vault secrets = vault();
  try {
    return action(secrets);
  } catch (const std::exception& error) {
    throw Failure(std::string(what) + " market credentials: " + Failure::chain_of(error));
  }
}

struct Answer {
  int status;
  std::string body;
};
Answer ask(const std::string& service, const char* path, HttpRequest request) {
  if (service.empty()) throw Failure("No GitHub account API is configured.");
  request.url = service + path;
  static const HttpClient client({.user_agent = "Marivex/1.2.0"});
  const HttpReply reply = client.send(std::move(request));
  const int status = wait_for(reply.head()).status;
  return {status, reply.read_all(kMostBody)};
}

template <class Record>
Record read(const Answer& answer) {
  if (answer.status / 100 == 2) return parse_record<Record>(answer.body);
  std::string message =
      "The GitHub account service returned HTTP " + status_text(answer.status) + ".";
  try {
    const Json said = parse_json(answer.body);
    if (const auto text = said["error"]["message"].text()) message = *text;
  } catch (const JsonError&) {
    // The status says enough.
  }
  throw Failure(message);
}

// The service doesn't take these any more. The application may have got others meanwhile, which
// stay.
void forget(const MarketCredentials& refused) {
  with_vault("delete", [&](const Vault& secrets) {
    const auto stored = secrets.get(kEntry);
    if (stored && parse_record<MarketCredentials>(*stored).refresh_token == refused.refresh_token) {
      secrets.remove(kEntry);
    }
  });
}

MarketCredentials valid_credentials(const std::string& url) {
  const auto stored = with_vault("read", [](const Vault& secrets) { return secrets.get(kEntry); });
  if (!stored) throw Failure("Sign in to continue");
  auto now =
      with_vault("parse", [&](const Vault&) { return parse_record<MarketCredentials>(*stored); });
  if (now.refresh_expires_at <= unix_seconds()) {
    forget(now);
    return valid_credentials(url);
  }
  if (now.access_expires_at > unix_seconds() + kLeastLife) return now;
  const Answer answer = ask(url, "/auth/refresh",
                            {.method = "POST",
                             .headers = {{"Content-Type", "application/json"}},
                             .body = write_json({{"refreshToken", now.refresh_token}})});
  if (answer.status == 401) {
    forget(now);
    return valid_credentials(url);
  }
  now = read<MarketCredentials>(answer);
  const CancelShield shield;  // the old token may not hold any more
  with_vault("write", [&](const Vault& secrets) { secrets.set(kEntry, write_record(now)); });
  return now;
}

GithubProof find_proof() {
  const std::string url = service();
  const MarketCredentials credentials = valid_credentials(url);
  const Answer answer = ask(url, "/me", {.headers = bearer(credentials.access_token)});
  if (answer.status == 401) {
    forget(credentials);
    return find_proof();
  }
  const MarketUser user = read<MarketAnswer>(answer).user;
  const auto id = identity_of(user);
  if (!id) throw Failure("Unsupported account identity");
  return {credentials.access_token, *id, user.login};
}

}  // namespace

GithubProof github_proof() {
  auto proof = within(kLimit, find_proof);
  if (!proof) throw Failure("The GitHub account service doesn't answer.");
  return *std::move(proof);
}

}  // namespace brask
