/*
 * Answers the commands about subscription accounts from a list that is put together anew for each
 * request: what the file holds, or a fixed table of services when it holds none, then the accounts
 * that were only refreshed in memory. A command that means one account finds it by provider and
 * account id. Listing and refreshing leave the file alone. Signing out and enabling go through
 * SubscriptionAccounts::change, which stores the whole list, so the table's accounts and the
 * refreshed ones reach the file with the first change.
 */
#include "models/providers/subscriptions.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<SubscriptionsFile>;
template struct RecordCode<SubscriptionAccountRecord>;
template struct RecordCode<SubscriptionAccountInstanceRecord>;

namespace {

using Instance = SubscriptionAccountInstanceRecord;
using Instances = SubscriptionAccounts::Instances;

// One row of the table below. The views don't own their text, so a row must not outlive the
// strings it was made from; usual_instance copies them.
struct Service {
  std::string_view provider;
  std::string_view label;
  std::string_view format;
  std::string_view base_url;  // empty where the service gives it when somebody signs in
  std::string_view model;
  bool several_accounts;
};

// The account id is the provider's name, and ensure counts on that when it looks up a provider's
// usual account. What isn't set here keeps its default, so the account starts out as not
// connected.
Instance usual_instance(const Service& service) {
  return {.account_id = std::string(service.provider),
          .is_default = true,
          .supports_multiple_accounts = service.several_accounts,
          .enabled = true,
          .account = {.provider = std::string(service.provider),
                      .display_label = std::string(service.label),
                      .login_methods = {"browser", "device"},
                      .suggested_format = std::string(service.format),
                      .suggested_base_url = std::string(service.base_url),
                      .suggested_model = std::string(service.model)}};
}

// Built on the first call and shared from then on, which is why it is handed out as const: callers
// copy it before they change anything.
const Instances& usual_instances() {
  static constexpr std::string_view kZen = "https://opencode.ai/zen/v1";
  static constexpr Service kServices[] = {
      {"codex", "ChatGPT / Codex", "responses", "https://chatgpt.com/backend-api/codex",
       "gpt-5-codex", true},
      {"antigravity", "Antigravity", "gemini", "https://generativelanguage.googleapis.com/v1beta",
       "gemini-2.5-pro", true},
      {"opencode", "OpenCode", "openai", kZen, "claude-sonnet-4-5", true},
      {"grok", "Grok", "openai", "https://api.x.ai/v1", "grok-4", false},
      {"hermes", "Hermes", "openai", "https://inference-api.nousresearch.com/v1",
       "hermes-3-llama-3.1-405b", false},
      {"workbuddy", "WorkBuddy", "openai", "", "workbuddy-pro", false},
      {"workbuddy_ai", "WorkBuddy AI", "openai", "", "workbuddy-ai-pro", false},
      {"zcode", "ZCode", "openai", "https://api.z.ai/api/paas/v4", "glm-4.5", false},
      {"zcode_cn", "ZCode CN", "openai", "https://open.bigmodel.cn/api/paas/v4", "glm-4.5", false}};
  static const Instances kInstances = [] {
    Instances instances;
    for (const Service& service : kServices) instances.push_back(usual_instance(service));
    // Index 2 is the opencode row, after codex at 0 and antigravity at 1. A row put in above it
    // would give these offerings to another service unless the index moves too.
    instances[2].account.api_offerings = {
        {"zen",
         "openai",
         std::string(kZen),
         "claude-sonnet-4-5",
         {{"claude-sonnet-4-5", "Claude Sonnet 4.5"}}},
        {"go", "openai", "https://opencode.ai/go/v1", "gpt-5", {{"gpt-5", "GPT-5"}}}};
    return instances;
  }();
  return kInstances;
}

// Takes the list as auto& so that a const list gives a const iterator and a changeable one an
// iterator to write through. The result is to be compared with end() of the very same list.
auto find(auto& instances, const std::string& provider, const std::string& account) {
  return std::ranges::find_if(instances, [&](const Instance& it) {
    return it.account.provider == provider && it.account_id == account;
  });
}

// The account, which is made when it isn't known yet.
Instance& ensure(Instances& instances, const std::string& provider, const std::string& account) {
  // The reference given back points into the list, so it holds only until the list grows again.
  if (const auto known = find(instances, provider, account); known != instances.end()) {
    return *known;
  }
  // The provider is passed twice because a usual account has the provider's name as its id.
  const auto usual = find(usual_instances(), provider, provider);
  // A known provider lends its row, any other gets the form of an OpenAI service under its own
  // name. So codex with account "work" becomes a copy of the codex row whose account_id is "work"
  // and whose is_default is false.
  Instance made = usual != usual_instances().end()
                      ? *usual
                      : usual_instance({provider, provider, "openai", "https://api.openai.com/v1",
                                        "gpt-5", true});
  made.account_id = account;
  made.is_default = account == provider;
  return instances.emplace_back(std::move(made));
}

// The account that a call means. The order of the fields matters: provider is initialised first,
// and id falls back to it. A call with only the provider "grok" therefore means grok's usual
// account.
struct Account {
  explicit Account(const Call& call)
      : provider(call.deciding_text("provider")),
        id(call.optional_deciding_text("accountId", "account_id").value_or(provider)) {}
  std::string provider;
  std::string id;
};

Json quota(Call& call, const SubscriptionAccounts& accounts) {
  const Account account(call);
  // Kept in a local, since list gives a new vector and the iterator below points into it.
  const Instances instances = accounts.list();
  const auto known = find(instances, account.provider, account.id);
  const bool connected = known != instances.end() && known->account.connected;
  return {{"provider", account.provider},
          {"account_id", account.id},
          {"state", "unknown"},
          {"credential_revision", 1},
          {"observed_at", unix_seconds()},
          {"valid_until", nullptr},
          {"plan", nullptr},
          {"unlimited_credits", nullptr},
          {"windows", JsonArray()},
          {"details", nullptr},
          {"display", nullptr},
          {"error", connected ? Json("Subscription quota polling is not yet implemented in "
                                     "brask-daemon.")
                              : Json()}};
}

// Changes one account, if there is such a one, and saves the list in any case.
Json sign_out(SubscriptionAccounts& accounts, auto is_meant) {
  accounts.change([&](Instances& instances) {
    const auto found = std::ranges::find_if(instances, is_meant);
    if (found == instances.end()) return;
    // The record stays in the list with its enabled flag and suggested settings; only what belongs
    // to the sign-in is cleared. Just the first account that fits is changed.
    found->account.connected = false;
    found->account.account.reset();
    found->account.expires_at.reset();
    found->account.reauthentication_required = false;
  });
  return {{"cleanup_pending", false}, {"warning", nullptr}};
}

// Makes the account when it isn't known yet, unlike sign_out, which leaves an unknown one out.
Json set_enabled(Call& call, SubscriptionAccounts& accounts) {
  const Account account(call);
  const auto enabled = call.params()["enabled"].boolean();
  // This asks whether a boolean was given, not what it says: false gets through and disables the
  // account. It throws before change is called, so a wrong request stores nothing.
  if (!enabled) throw Failure("Missing 'enabled' boolean parameter");
  return accounts.change([&](Instances& instances) {
    Instance& instance = ensure(instances, account.provider, account.id);
    instance.enabled = *enabled;
    // Converted inside the callback, while the reference into the list still holds.
    return to_json(instance);
  });
}

// Nobody can sign in yet, so no such attempt is ever found.
Json login_status(Call& call) {
  const std::string provider = call.deciding_text("provider");
  return {{"provider", provider},
          {"session_id", call.deciding_text("sessionId", "session_id")},
          {"status", "cancelled"},
          {"method", nullptr},
          {"authorization_url", nullptr},
          {"user_code", nullptr},
          {"instructions", nullptr},
          {"error", nullptr},
          {"account", nullptr}};
}

}  // namespace

// Works on a copy of the list and tells by its size whether ensure had to make the account. Only a
// new one is remembered, and an account that is already listed comes back as it stands. Two tasks
// may both add the same new account; listed then skips the second.
Instance SubscriptionAccounts::refresh(const std::string& provider, const std::string& account) {
  Instances instances = list();
  const std::size_t known = instances.size();
  Instance instance = ensure(instances, provider, account);
  if (instances.size() > known) refreshed_.lock()->push_back(instance);
  return instance;
}

// What is stored wins over what was refreshed. With an empty file and codex/"work" refreshed, the
// nine usual accounts and that one make ten. Once a change has stored all ten, the entry in
// refreshed_ stays but is skipped here, as the file has it.
Instances SubscriptionAccounts::listed(const SubscriptionsFile& stored) const {
  Instances instances = stored.instances.empty() ? usual_instances() : stored.instances;
  const auto refreshed = refreshed_.lock();
  for (const Instance& it : *refreshed) {
    if (find(instances, it.account.provider, it.account_id) == instances.end()) {
      instances.push_back(it);
    }
  }
  return instances;
}

// For the commands that write the file. The refresh commands go without it because they only add
// to memory.
constexpr Taking kSavesAccounts = saves("subscriptions");

void add_subscription_commands(Router& router, SubscriptionAccounts& accounts) {
  router.add("list_subscription_accounts", [&](Call&) {
    JsonArray usual;
    // Only usual accounts, and of each only the inner record, so account_id and enabled aren't in
    // this reply. The command below gives whole instances.
    for (const Instance& it : accounts.list()) {
      if (it.is_default) usual.push_back(to_json(it.account));
    }
    return Json(std::move(usual));
  });
  router.add("list_subscription_account_instances",
             [&](Call&) { return to_json(accounts.list()); });
  router.add("get_subscription_account_quota", [&](Call& call) { return quota(call, accounts); });
  for (const char* name : {"start_subscription_account_login", "start_subscription_login"}) {
    router.add(name, [](Call&) -> Json {
      throw Failure(
          "Subscription OAuth login is not yet implemented in brask-daemon. Please configure an "
          "API key or use External Agents (ACP).");
    });
  }
  router.add("get_subscription_login_status", login_status);
  router.add("cancel_subscription_login", urgent(), [](Call& call) {
    login_status(call);  // the same parameters have to be there
    return Json();
  });
  router.add("logout_subscription_account_instance", kSavesAccounts, [&](Call& call) {
    const Account account(call);
    return sign_out(accounts, [&](const Instance& it) {
      return it.account.provider == account.provider && it.account_id == account.id;
    });
  });
  // Goes by is_default instead of an account id, so the provider's other accounts stay signed in.
  router.add("logout_subscription_account", kSavesAccounts, [&](Call& call) {
    const std::string provider = call.deciding_text("provider");
    return sign_out(accounts, [&](const Instance& it) {
      return it.account.provider == provider && it.is_default;
    });
  });
  router.add("set_subscription_account_enabled", kSavesAccounts,
             [&](Call& call) { return set_enabled(call, accounts); });
  router.add("refresh_subscription_account_instance", [&](Call& call) {
    const Account account(call);
    return to_json(accounts.refresh(account.provider, account.id));
  });
  // The provider serves as account id too, which picks its usual account. The reply is the inner
  // record, not the instance.
  router.add("refresh_subscription_account", [&](Call& call) {
    const std::string provider = call.deciding_text("provider");
    return to_json(accounts.refresh(provider, provider).account);
  });
}

}  // namespace brask
