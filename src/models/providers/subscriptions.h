// SubscriptionAccounts: the subscriptions that the user may have with services whose models can
// then be used without a key. Nothing here is a secret.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/files/saved_document.h"
#include "base/rpc/router.h"

namespace brask {

struct SubscriptionOfferingModel {
  std::string id;
  std::optional<std::string> display_name;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("display_name", it.display_name);
  }
};

struct SubscriptionApiOffering {
  std::string plan;
  std::string format;
  std::string base_url;
  std::string suggested_model;
  std::vector<SubscriptionOfferingModel> models;

  static void fields(auto& f, auto& it) {
    f("plan", it.plan, required);
    f("format", it.format, required);
    f("base_url", it.base_url, required);
    f("suggested_model", it.suggested_model, required);
    f("models", it.models, required);
  }
};

struct SubscriptionAccountRecord {
  std::string provider;
  std::string display_label;
  std::optional<std::string> account;  // who is signed in
  std::optional<std::uint64_t> expires_at;
  bool connected = false;
  std::vector<std::string> login_methods;
  bool reauthentication_required = false;
  bool vault_unavailable = false;
  std::string suggested_format;
  std::string suggested_base_url;
  std::string suggested_model;
  std::vector<SubscriptionApiOffering> api_offerings;
  std::optional<std::string> management_url;

  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("display_label", it.display_label, required);
    f("account", it.account, null_when_absent);
    f("expires_at", it.expires_at, null_when_absent);
    f("connected", it.connected);
    f("login_methods", it.login_methods);
    f("reauthentication_required", it.reauthentication_required);
    f("vault_unavailable", it.vault_unavailable);
    f("suggested_format", it.suggested_format, required);
    f("suggested_base_url", it.suggested_base_url, required);
    f("suggested_model", it.suggested_model, required);
    f("api_offerings", it.api_offerings);
    f("management_url", it.management_url, null_when_absent);
  }
};

struct SubscriptionAccountInstanceRecord {
  std::string account_id;  // that of a provider's usual account is the provider's name
  bool is_default = false;
  bool supports_multiple_accounts = false;
  bool enabled = false;
  std::optional<std::string> upstream_account_id;
  SubscriptionAccountRecord account;

  static void fields(auto& f, auto& it) {
    f("account_id", it.account_id, required);
    f("is_default", it.is_default, required);
    f("supports_multiple_accounts", it.supports_multiple_accounts, required);
    f("enabled", it.enabled, required);
    f("upstream_account_id", it.upstream_account_id, null_when_absent);
    f("account", it.account, required);
  }
};

struct SubscriptionsFile {
  std::vector<SubscriptionAccountInstanceRecord> instances;

  static void fields(auto& f, auto& it) { f("instances", it.instances); }
};

// The accounts in a file. Those that were only refreshed get into it with the next change.
// For any number of tasks.
class SubscriptionAccounts {
 public:
  using Instances = std::vector<SubscriptionAccountInstanceRecord>;

  explicit SubscriptionAccounts(std::filesystem::path path) : file_(std::move(path)) {}

  // The usual account of each service when the file holds none, and what was refreshed since.
  Instances list() const { return listed(*file_.get()); }

  // The account, which is listed from now on.
  SubscriptionAccountInstanceRecord refresh(const std::string& provider,
                                            const std::string& account);

  // Saves the list as `change` leaves it, and gives what `change` gives.
  auto change(auto change) {
    return file_.change([&](SubscriptionsFile& stored) {
      stored.instances = listed(stored);
      return change(stored.instances);
    });
  }

 private:
  Instances listed(const SubscriptionsFile& stored) const;

  SavedDocument<SubscriptionsFile> file_;
  mutable Guarded<Instances> refreshed_;  // those that the file didn't have then
};

// `accounts` has to outlive the router.
void add_subscription_commands(Router& router, SubscriptionAccounts& accounts);

}  // namespace brask
