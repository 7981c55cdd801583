#include "settings/config/account_guard.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

const Json kDocument = parse_json(R"({"ai": {"models": [
    {"id": "key", "name": "Own key", "api_key": "sk-1", "auth": {"type": "api_key"}},
    {"id": "account", "name": "Account", "api_key": "",
     "auth": {"type": "subscription", "provider": "codex", "account_id": "a1"}},
    {"id": "pool", "name": "Pool",
     "auth": {"type": "subscription_pool", "provider": "codex", "accounts": ["a1", "a2"]}},
    {"id": "route", "name": "Route", "channel_routing": {"version": 1}}]}})");

Json& model(Json& document, std::size_t at) { return (*document.member("ai").array("models"))[at]; }

TEST(AccountGuard, PlaceholdersGiveTheModelsBack) {
  Json stored = kDocument;
  protect_account_models(stored, {});
  EXPECT_EQ(model(stored, 0), (*kDocument["ai"]["models"].array())[0]);
  for (const std::size_t at : {1, 2, 3}) {
    EXPECT_EQ(model(stored, at)["auth"], (Json{{"type", "api_key"}}));
    EXPECT_EQ(model(stored, at)["api_key"].text(), "requires-subscription-accounts-v1");
  }
  EXPECT_EQ(model(stored, 1)["name"].text(), "Account [requires account-capable Marivex]");
  EXPECT_EQ(model(stored, 3)["name"].text(), "Route [requires channel-capable Marivex]");

  Json again = stored;
  protect_account_models(again, {});
  EXPECT_EQ(again, stored) << "protecting twice changes nothing";

  EXPECT_TRUE(restore_account_models(stored).empty());
  EXPECT_EQ(stored, kDocument);
}

TEST(AccountGuard, KeepsWhatNewerVersionsAddedToAnAccount) {
  Json stored = kDocument;
  protect_account_models(stored, {});
  model(stored, 1)
      .member("metadata")
      .member("marivex_subscription_account_binding")
      .member("model")
      .set("tier", "gold");
  const GuardSources sources = account_guard_sources(stored);

  Json same = kDocument;
  protect_account_models(same, sources);
  EXPECT_EQ(same, stored);

  Json other = kDocument;
  model(other, 1).member("auth").set("account_id", "a2");
  protect_account_models(other, sources);
  restore_account_models(other);
  EXPECT_EQ(model(other, 1).find("tier"), nullptr) << "it belonged to the other account";
}

TEST(AccountGuard, LeavesWhatItCantReadBlocked) {
  Json stored = kDocument;
  protect_account_models(stored, {});
  model(stored, 1)
      .member("metadata")
      .member("marivex_subscription_account_binding")
      .set("version", 9);
  model(stored, 3).set("id", "pool");  // now two share an id
  const auto diagnostics = restore_account_models(stored);
  ASSERT_EQ(diagnostics.size(), 3u);
  EXPECT_EQ(diagnostics[0].path, "ai.models[1]");
  EXPECT_EQ(diagnostics[0].code, "SUBSCRIPTION_ACCOUNT_BINDING_UNSUPPORTED");
  for (const std::size_t at : {1, 2, 3}) {
    EXPECT_EQ(model(stored, at)["base_url"].text(), "https://requires-newer-marivex.invalid");
  }
}

}  // namespace
}  // namespace brask
