/*
 * Answers the application's commands about the accounts that one kind of external agent works
 * with: their state, sign-in, switching, removal, API keys and usage. Each command gets its client
 * from client_here, which refuses when a remote workspace is active. Switching and setting a key
 * save first, then end idle agents that are out of date, then return a new list. Removal goes the
 * other way round, as the account's agents have to end before it goes. list_accounts puts the
 * registry, the stored credentials and the known usage together, and the status command adds paths
 * and the sign-in flow to that.
 */
#include "external_agents/account_commands.h"

#include <algorithm>
#include <cstdlib>

#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "base/time/rfc3339.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

namespace {

struct AccountRequest {
  std::string id;

  // The alias lets callers use either spelling of the field, here and in the requests below.
  static void fields(auto& f, auto& it) { f("accountId", it.id, required, alias("account_id")); }
};
struct ApiKeyRequest {
  std::string key;
  std::optional<std::string> home;

  static void fields(auto& f, auto& it) {
    f("apiKey", it.key, required, alias("api_key"));
    f("geminiDir", it.home, alias("gemini_dir"));
  }
};
struct ListRequest {
  std::optional<bool> anew;  // nobody keeps a list that could be old

  static void fields(auto& f, auto& it) { f("refresh", it.anew); }
};
struct StatusRequest {
  std::optional<bool> anew;
  std::optional<std::string> home;

  static void fields(auto& f, auto& it) {
    f("refresh", it.anew);
    f("geminiDir", it.home, alias("gemini_dir"));
  }
};
struct UsageRequest {
  bool anew = false;
  std::optional<std::string> account;

  static void fields(auto& f, auto& it) {
    f("force", it.anew);
    f("accountId", it.account, alias("account_id"));
  }
};

struct StartSignIn {
  static constexpr std::string_view tag = "start";
  std::optional<std::string> home;

  static void fields(auto& f, auto& it) { f("geminiDir", it.home, alias("gemini_dir")); }
};
struct CompleteSignIn {
  static constexpr std::string_view tag = "complete";
  std::string flow;
  std::string code;

  static void fields(auto& f, auto& it) {
    f("flowId", it.flow, required, alias("flow_id"));
    f("code", it.code, required);
  }
};
struct CancelSignIn {
  static constexpr std::string_view tag = "cancel";
  std::string flow;

  static void fields(auto& f, auto& it) { f("flowId", it.flow, required, alias("flow_id")); }
};
// "action" decides which of the three is read: "complete", for instance, needs both flowId and
// code, while "start" needs nothing more.
struct SignInRequest : Tagged<"action", StartSignIn, CompleteSignIn, CancelSignIn> {
  using Tagged::Tagged;
};

// They are about this machine, whatever the window shows.
AcpClientConfig client_here(const AgyServices& agy) {
  const auto active = agy.workspaces.get_active();
  // No active workspace counts as a local one.
  if (active && active->workspace_kind == "remote") {
    throw Failure("antigravity.desktop_only: account management requires a local workspace");
  }
  const auto client = agy.clients.find(kAgyClient);
  if (!client) throw Failure("antigravity.cli_missing");
  return *client;
}

std::optional<std::string> find_agy(const AcpClientConfig& client) {
  return find_agent_program(agent_program(client.command, {}, client.env));
}

// Null when there is no account.
Json kind_of(const SavedAccount* account) {
  return account ? Json(to_word(account->kind)) : Json();
}

// All accounts, and whether the one that an agent would work with is signed in; or, if there is a
// home, the account that lives there.
Json list_accounts(const AgyServices& agy, const AcpClientConfig& client,
                   const std::optional<std::string>& home = {}) {
  // Loaded once for the whole answer. `chosen` below points into it, so it has to live as long as
  // that is used.
  const AccountRegistry registry = agy.accounts.load();
  const auto active = agy.accounts.active(registry, client);
  const Presence machine = AgyAccounts::machine_credential(client);
  const auto usages = agy.usage.known();
  JsonArray accounts;
  for (const SavedAccount& it : registry.accounts) {
    // A copy: what is filled in from the account's directory is for this answer and isn't saved in
    // the registry.
    GoogleIdentity identity = it.identity;
    if (it.kind == AgyAuthKind::google_oauth && !identity.email) {
      const GoogleIdentity stored = AgyAccounts::stored_identity(it.gemini_dir);
      identity.email = stored.email;
      if (stored.display_name) identity.display_name = stored.display_name;
    }
    Json shown = {{"id", it.id},
                  {"email", identity.email},
                  {"displayName", identity.display_name},
                  {"authKind", to_word(it.kind)},
                  {"geminiDir", it.gemini_dir},
                  {"active", active == it.id},
                  {"lastVerifiedAt", it.last_verified_at}};
    if (const auto usage = usages.find(it.id); usage != usages.end()) {
      shown.set("usage", to_json(usage->second));
    }
    accounts.push_back(std::move(shown));
  }

  // A given home goes before the active account. If no account is registered for it, this is null
  // even when another account is active.
  const SavedAccount* chosen = home     ? registry.with_home(*home)
                               : active ? registry.find(*active)
                                        : nullptr;
  Presence presence = Presence::missing;
  Json kind = kind_of(chosen);
  // A registered account is asked for its own credential. A home without an account is still
  // looked into, as a Google sign-in. Otherwise the machine's credential counts, but only if an
  // account is active or that credential can't be read. So with no home and no active account, a
  // machine credential that is present gives "signed_out", though adcAvailable is true.
  if (chosen) {
    presence = AgyAccounts::credential(*chosen);
  } else if (home) {
    presence = AgyAccounts::credential({.gemini_dir = *home});
    kind = to_word(AgyAuthKind::google_oauth);
  } else if (active || machine == Presence::unknown) {
    presence = machine;
    if (active) kind = "vertex";
  }
  // The value of Presence is the index, so the order has to follow that type. If the program isn't
  // found, "cli_missing" takes the place of any of these.
  constexpr std::array kStatuses = {"signed_in", "signed_out", "checking"};  // by Presence
  Json list = {
      {"accounts", std::move(accounts)},
      {"activeAccountId", active},
      {"authKind", kind},
      {"adcAvailable", machine == Presence::present},
      {"cachedGoogleEmails", JsonArray()},
      {"status", find_agy(client) ? kStatuses[static_cast<std::size_t>(presence)] : "cli_missing"},
      {"backendAvailable", true},
      {"checkedAt", to_rfc3339(std::chrono::system_clock::now())}};
  if (presence == Presence::unknown) {
    list.set("error",
             "antigravity.secret_store_unavailable: credential presence could not be read without "
             "unlocking the host store");
  }
  return list;
}

Json status(const AgyServices& agy, const Call& call) {
  const AcpClientConfig client = client_here(agy);
  // The request may be left out; then the active account is described.
  const auto home = call.read_or_default<StatusRequest>().home;
  Json snapshot = list_accounts(agy, client, home);
  if (const auto path = find_agy(client)) snapshot.set("agyPath", *path);
  // The client's own setting goes before HOME. With neither, the field is left out, as agyPath is
  // when the program isn't found.
  if (client.gemini_dir) {
    snapshot.set("defaultGeminiDir", *client.gemini_dir);
  } else if (const char* user = std::getenv("HOME"); user && *user) {
    snapshot.set("defaultGeminiDir", std::string(user) + "/.gemini");
  }
  const auto flow = agy.sign_in.flow();
  snapshot.set("flow", to_json(flow));
  return snapshot;
}

// Agents that nobody speaks with begin anew with the other account. Those at work end their turn
// first.
void end_idle_agents(const AgyServices& agy) {
  for (const auto& agent : agy.sessions.agents()) {
    // Whether an agent is up to date depends on the account now in use, so callers save the change
    // before they come here.
    if (agent->client_id == kAgyClient && !agent->is_up_to_date()) {
      agent->stop_if_idle(agent->last_used());
    }
  }
}

// Ends the agents that work with the account. False when some are busy.
bool end_agents_of(const AgyServices& agy, const SavedAccount& account) {
  const auto uses = [&](const auto& agent) { return agent->account() == account.id; };
  for (const auto& agent : agy.sessions.agents()) {
    if (uses(agent)) agent->stop_if_idle(agent->last_used());
  }
  // Asks for the agents anew instead of going through the list above, so the answer covers those
  // still there after the attempt to stop them.
  return std::ranges::none_of(agy.sessions.agents(), uses);  // some may have begun meanwhile
}

Json sign_in(const AgyServices& agy, const Call& call) {
  // Read before the client is looked up, so a malformed request is reported as such even in a
  // remote workspace.
  const auto wish = call.read<SignInRequest>("Invalid sign-in request");
  const AcpClientConfig client = client_here(agy);
  if (const auto* start = wish.as<StartSignIn>()) {
    return to_json(agy.sign_in.start(client, start->home));
  }
  if (const auto* answer = wish.as<CompleteSignIn>()) {
    return to_json(agy.sign_in.complete(answer->flow, answer->code));
  }
  // The other two actions have returned by now, so this one must be the cancellation and the
  // pointer isn't null.
  return to_json(agy.sign_in.cancel(wish.as<CancelSignIn>()->flow));
}

}  // namespace

constexpr Taking kSavesAccount = saves("Antigravity account");

// [=] copies the AgyServices object into each handler, so the handlers don't refer to the caller's
// own.
void add_account_commands(Router& router, const AgyServices& agy) {
  router.add("brask_agy_auth_status", [=](Call& call) { return status(agy, call); });
  router.add("brask_agy_auth_list_accounts", [=](Call& call) {
    call.read_or_default<ListRequest>();
    return list_accounts(agy, client_here(agy));
  });
  router.add("brask_agy_auth_sign_in", [=](Call& call) { return sign_in(agy, call); });
  router.add("brask_agy_auth_switch_account", kSavesAccount, [=](Call& call) {
    const std::string id = call.read<AccountRequest>().id;
    const AcpClientConfig client = client_here(agy);
    // Has to come before end_idle_agents, which would otherwise find the agents still up to date
    // and leave them running with the former account.
    agy.accounts.switch_to(client, id);
    end_idle_agents(agy);
    return list_accounts(agy, client);
  });
  router.add("brask_agy_auth_remove_account", kSavesAccount, [=](Call& call) {
    const std::string id = call.read<AccountRequest>().id;
    const AcpClientConfig client = client_here(agy);
    // The function tells whether the account is still in use. end_agents_of returns true when no
    // agent is left, hence the negation.
    agy.accounts.remove(client, id,
                        [&](const SavedAccount& it) { return !end_agents_of(agy, it); });
    // Reached only if the removal didn't throw, so an account that stays keeps its known usage.
    agy.usage.forget(id);
    return list_accounts(agy, client);
  });
  router.add("brask_agy_auth_set_api_key", kSavesAccount, [=](Call& call) {
    const auto wish = call.read<ApiKeyRequest>();
    const AcpClientConfig client = client_here(agy);
    agy.accounts.set_api_key(client, wish.key, wish.home);
    end_idle_agents(agy);
    return list_accounts(agy, client);
  });
  router.add("brask_agy_auth_usage", [=](Call& call) {
    const auto wish = call.read_or_default<UsageRequest>();
    return to_json(agy.usage.of(client_here(agy), filled(wish.account), wish.anew));
  });
}

}  // namespace brask
