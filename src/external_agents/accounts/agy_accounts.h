// AgyAccounts: the accounts that Antigravity's agent can work with. Each has a home of its own,
// apart from what the user does with that agent himself.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_lock.h"
#include "base/files/vault.h"
#include "base/json/record.h"
#include "base/process/command.h"
#include "external_agents/accounts/google_identity.h"
#include "external_agents/agents/client_configs.h"

namespace brask {

// All that these accounts can't do is said by a code, with words behind it for some: what the
// application makes of it depends on the code.
struct AgyFailure : Failure {
  using Failure::Failure;
};

enum class AgyAuthKind { google_oauth, api_key };
constexpr auto words(AgyAuthKind) { return std::array{"google_oauth", "api_key"}; }

struct SavedAccount {
  std::string id;
  std::string gemini_dir;  // its home
  AgyAuthKind kind{};
  std::optional<std::string> api_key = {};
  GoogleIdentity identity = {};
  std::optional<std::string> last_verified_at = {};

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("gemini_dir", it.gemini_dir, required);
    f("auth_kind", it.kind, required);
    f("api_key", it.api_key);
    f("email", it.identity.email);
    f("display_name", it.identity.display_name);
    f("last_verified_at", it.last_verified_at, null_when_absent);
  }
};

// The client whose agents have these accounts.
inline constexpr const char* kAgyClient = "antigravity";

// The account that the machine itself has for Google's cloud.
inline constexpr const char* kMachineAccount = "adc";

struct AccountRegistry {
  std::vector<SavedAccount> accounts;
  std::optional<std::string> active;  // an id, or kMachineAccount

  static void fields(auto& f, auto& it) {
    f("accounts", it.accounts, required);
    f("active_account_id", it.active, null_when_absent);
  }

  // People may write ids in capitals, or without hyphens.
  const SavedAccount* find(const std::string& id) const;
  const SavedAccount* with_home(const std::filesystem::path& home) const;
};

// Keeps all that an agent stores in that home, and other logins out.
void use_isolated_home(Command& command, const std::filesystem::path& home);

enum class Presence { present, missing, unknown };

// For any thread, and several daemons. What they throw is an AgyFailure.
class AgyAccounts {
 public:
  // The directory needn't exist.
  explicit AgyAccounts(std::filesystem::path root);

  AccountRegistry load() const;
  void change(const std::function<void(AccountRegistry&)>& change) const;
  // For a new login: files that nobody can read are set aside, and the accounts begin anew.
  void begin_anew_if_unreadable() const;

  // Removes the homes of ours that no account has: a process has died between a login and its
  // saving. Does nothing while somebody signs in, or when nobody knows all accounts.
  void remove_unfinished() const;

  // Whoever changes the accounts, or signs in, is alone with them.
  FileLock lease() const;

  // The account that an agent works with when nobody says another; nothing when there is none.
  std::optional<std::string> active(const AccountRegistry& registry,
                                    const AcpClientConfig& client) const;
  // Has an agent that is about to start work with the active account, and gives its id.
  std::string use(const AcpClientConfig& client, Command& command) const;
  // Whether a conversation of the agent lies with another account than that one.
  bool is_elsewhere(const AcpClientConfig& client, const std::string& conversation,
                    const std::string& id) const;

  // The home of a new account: that directory or, without one, a new one of ours. It's there then.
  std::filesystem::path prepare_home(const AcpClientConfig& client,
                                     const std::optional<std::string>& wish,
                                     const std::string& id) const;
  // The directory without links. Throws when it has to do with one in which the user himself works
  // with the agent.
  std::filesystem::path isolated(const AcpClientConfig& client,
                                 const std::filesystem::path& home) const;
  // A new account can't move in where anything is, or with another one.
  static void require_free(const AccountRegistry& registry, const std::filesystem::path& home);

  void switch_to(const AcpClientConfig& client, const std::string& id) const;
  // `is_used` tells whether an agent works with that account just now.
  void remove(const AcpClientConfig& client, const std::string& id,
              const std::function<bool(const SavedAccount&)>& is_used) const;
  // Makes the account active as well.
  void set_api_key(const AcpClientConfig& client, const std::string& key,
                   const std::optional<std::string>& home) const;

  static Presence credential(const SavedAccount& account);
  static Presence machine_credential(const AcpClientConfig& client);
  static std::filesystem::path token_file(const std::filesystem::path& home);
  // Whose login it is, as far as the agent has written that down.
  static GoogleIdentity stored_identity(const std::filesystem::path& home);

  const std::filesystem::path& root() const { return root_; }

 private:
  FileLock lock() const;

  const std::filesystem::path root_;
  const Vault vault_;
};

}  // namespace brask
