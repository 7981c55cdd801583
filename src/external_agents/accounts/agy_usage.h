// AgyUsage: how much of its quotas each account of Antigravity's agent has left.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/deadline.h"
#include "base/async/fair_mutex.h"
#include "base/files/saved_document.h"
#include "external_agents/accounts/agy_accounts.h"

namespace brask {

struct AntigravityUsageSnapshot {
  std::string status;  // "ok", or why there are no quotas
  std::optional<std::string> account_id = {};
  std::optional<std::string> account_email = {};
  JsonArray groups = {};  // each with the buckets for its windows, such as "5h" and "weekly"
  std::string checked_at = {};
  bool cached = false;
  std::optional<std::string> message = {};  // for the user

  static void fields(auto& f, auto& it) {
    f("status", it.status, required);
    f("accountId", it.account_id);
    f("accountEmail", it.account_email);
    f("groups", it.groups);
    f("checkedAt", it.checked_at, required);
    f("cached", it.cached);
    f("message", it.message);
  }
};

// What the agent has printed, or why it has failed. Only the status, the groups and the message.
AntigravityUsageSnapshot read_agy_usage(std::string_view output);
AntigravityUsageSnapshot read_agy_usage_failure(std::string_view errors);

// For any thread.
class AgyUsage {
 public:
  explicit AgyUsage(const AgyAccounts& accounts)
      : accounts_(accounts), kept_(accounts.root() / "usage-cache.json", {.mode = kOwnerOnly}) {}

  // What that account has left, or the active one. Asks the agent unless that was done a moment
  // ago.
  AntigravityUsageSnapshot of(const AcpClientConfig& client, std::optional<std::string> account,
                              bool anew);
  // The last that is known of each account, by its id.
  std::map<std::string, AntigravityUsageSnapshot> known() const;
  // The account has a new login, so the next question goes to the agent.
  void expire(const std::string& account);
  // The account is gone: with it go what is known of it, and the copy of its login that the agent
  // was asked with.
  void forget(const std::string& account);

 private:
  std::optional<AntigravityUsageSnapshot> fresh(const std::string& account) const;
  AntigravityUsageSnapshot ask(const AcpClientConfig& client, const std::string& account) const;
  // Where the agent finds a copy of the account's login, and nothing else of the user's.
  std::filesystem::path own_home(const std::string& account) const {
    return accounts_.root() / "usage-homes" / account;
  }
  AntigravityUsageSnapshot run_agent(const AcpClientConfig& client, const std::string& account,
                                     const std::filesystem::path& home) const;

  const AgyAccounts& accounts_;
  FairMutex asking_;  // one question at a time: several want to know the same
  struct Answer {
    AntigravityUsageSnapshot usage;
    Deadline until;
  };
  mutable Guarded<std::map<std::string, Answer>> fresh_;  // by account
  SavedDocument<JsonObject> kept_;                        // what each account has used, by its id
};

}  // namespace brask
