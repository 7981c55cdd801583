#include "sessions/usage/usage_statistics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;

struct UsageStatisticsTest : testing::Test {
  const TemporaryDirectory files;
  TokenLedger ledger{StorageRoots::from_user_root(files.path())};
  ModelSummaries models = {
      {"m1", {.name = "My model", .provider = "acme", .endpoint = "http://a"}}};
  int count = 0;

  void record(const std::string& members, const std::string& time = "2025-03-01T12:00:00Z") {
    Json value = parse_json("{" + members + "}");
    value.set("timestamp", time);
    value.set("id", std::to_string(++count));
    for (const char* name : {"inputTokens", "outputTokens"}) {
      if (!value.find(name)) value.set(name, 0);
    }
    ledger.record(StoredTokenUsageRecord::parse(std::move(value)).value());
  }
  Json statistics(Json query = JsonObject()) {
    if (!query.find("timeRange")) query.set("timeRange", "all");
    return usage_statistics(*ledger.records(), query, models);
  }
  static std::vector<std::string> keys(const Json& list, const char* member = "key") {
    std::vector<std::string> all;
    for (const Json& item : *list.array()) all.emplace_back(*item[member].text());
    return all;
  }
};

TEST_F(UsageStatisticsTest, KnowThePriceOfTheModelThatWasAskedFor) {
  for (const char* model : {"claude-sonnet-4-5-20250929", "a-name-of-the-gateway"}) {
    record(R"("channelName": "Team", "effectiveModelName": "claude-sonnet-4-5",
              "inputTokens": 1000000, "responseModel": ")" +
           std::string(model) + '"');
  }
  const Json all = statistics();
  const Json& channel = all["byChannel"].array()->at(0);
  for (const Json& model : *channel["models"].array()) {
    EXPECT_EQ(model["referenceCostUsd"], Json(3.0)) << write_json(model);
  }
}

TEST_F(UsageStatisticsTest, ShowNoLoginsAndKeys) {
  models["m1"].endpoint = "https://joe:pw@configured/v1?key=secret";
  record(R"("modelConfigId": "m1")");
  record(R"("endpoint": "https://joe:pw@told:8080/v1?key=secret")");
  record(R"("endpoint": "joe:pw@[odd/v1?key=secret")");
  record(R"("endpoint": "local/v1")");
  const Json all = statistics();
  EXPECT_THAT(keys(all["byEndpoint"]),
              testing::UnorderedElementsAre("https://configured/v1", "https://told:8080/v1",
                                            "default", "local/v1"));
  const std::string text = write_json(all);
  for (const char* secret : {"joe", "pw", "secret"}) EXPECT_EQ(text.find(secret), text.npos);
}

TEST_F(UsageStatisticsTest, GroupByWhoAnsweredWhom) {
  record(R"("modelConfigId": "m1", "inputTokens": 100, "sessionId": "s1", "workspaceId": "w")");
  record(R"("modelConfigId": "m1", "responseModel": "gpt-5", "inputTokens": 1000000,
            "sessionId": "s1", "channelName": "Team", "protocol": "acp", "assistantId": "a")");
  record(R"("effectiveModelName": "gpt-5", "providerName": "p", "authentication": "subscription",
            "inputTokens": 5, "sessionId": "s2", "failed": true, "workspaceId": "w")");
  record(R"("effectiveModelName": "x", "inputTokens": 7, "isSubagent": true)");

  const Json all = statistics();
  EXPECT_EQ(all["totalRequests"], 3);
  EXPECT_EQ(all["failedRequests"], 1);
  EXPECT_EQ(all["totalSessions"], 2);
  EXPECT_THAT(keys(all["byModel"]),
              ElementsAre(R"(["m1","gpt-5","Team"])", "m1", R"(["gpt-5","gpt-5","p"])"));
  EXPECT_THAT(keys(all["byModel"], "name"), ElementsAre("gpt-5", "My model", "gpt-5"));
  EXPECT_THAT(keys(all["byGroup"]), ElementsAre("Team", "acme", "p"));
  EXPECT_THAT(keys(all["byEndpoint"]), ElementsAre("http://a", "default"));
  EXPECT_THAT(keys(all["byChannel"]),
              ElementsAre(R"(channel:["Team","Team","acp"])", "provider:p"));
  EXPECT_THAT(keys(all["byAssistant"]), ElementsAre("a", "w"));
  EXPECT_EQ((*all["byAssistant"].array())[1]["sessions"], 2);
  EXPECT_THAT(keys(all["byAssistantChannel"], "assistantKey"), ElementsAre("a", "w"));
  EXPECT_THAT(keys(all["unroutedModels"], "name"), ElementsAre("Unknown"));
  const JsonArray& channels = *all["byChannel"].array();
  EXPECT_EQ((*channels[0]["models"].array())[0]["referenceCostUsd"], 1.25);
  EXPECT_FALSE((*channels[1]["models"].array())[0].find("referenceCostUsd"));

  const struct {
    Json query;
    int requests;
  } cases[] = {{{{"includeSubagent", true}}, 4},
               {{{"sessionId", "s1"}}, 2},
               {{{"workspaceId", "w"}}, 2},
               {{{"assistantId", "w"}}, 2},
               {{{"assistantId", "b"}, {"workspaceId", "w"}}, 2},
               {{{"channelKey", "provider:p"}}, 1},
               {{{"filterQuery", "MY MODEL"}}, 1},
               {{{"filterQuery", "acme"}, {"filterKind", "model"}}, 0},
               {{{"filterQuery", "acme"}, {"filterKind", "provider"}}, 1},
               {{{"filterQuery", "http://a"}}, 2}};
  for (const auto& [query, requests] : cases) {
    EXPECT_EQ(statistics(query)["totalRequests"], requests) << write_json(query);
  }
}

TEST_F(UsageStatisticsTest, CountWhatCameFromTheCache) {
  const struct {
    const char* record;
    Json rate;
    int fresh;
  } cases[] = {
      {R"("inputTokens": 100, "cachedTokens": 25)", 0.25, 75},
      {R"("inputTokens": 75, "cachedTokens": 25, "cacheInputSemantics": "exclusive")", 0.25, 75},
      // The total gives it away.
      {R"("inputTokens": 75, "cachedTokens": 25, "outputTokens": 1, "totalTokens": 101)", 0.25, 75},
      {R"("inputTokens": 10, "cachedTokens": 25)", nullptr, 0},
      {R"("inputTokens": 100)", nullptr, 0}};
  for (const auto& it : cases) {
    record(it.record + std::string(R"(, "sessionId": ")") + std::to_string(count) + '"');
    const Json found = statistics({{"sessionId", std::to_string(count - 1)}});
    EXPECT_EQ(found["cacheHitRate"], it.rate) << it.record;
    EXPECT_EQ(found["freshInputTokens"], it.fresh) << it.record;
  }
}

TEST_F(UsageStatisticsTest, FollowTheClocksOfTheUser) {
  // In Berlin the hour from two to three is there twice on that day.
  for (const char* time : {"2025-10-26T00:30:00Z", "2025-10-26T01:30:00Z", "2025-10-26T01:59:59Z",
                           "2025-10-26T23:00:00Z"}) {
    record(R"("inputTokens": 1)", time);
  }
  const Json hours = statistics({{"timeZone", "Europe/Berlin"}});
  EXPECT_THAT(keys(hours["trend"], "bucket"),
              ElementsAre("2025-10-26T00:00:00Z", "2025-10-26T01:00:00Z", "2025-10-26T23:00:00Z"));
  EXPECT_EQ((*hours["hourOfDay"].array())[2], 3);
  EXPECT_EQ((*hours["hourOfDay"].array())[0], 1);
  const Json days = statistics({{"timeZone", "Europe/Berlin"}, {"granularity", "day"}});
  EXPECT_THAT(keys(days["trend"], "bucket"),
              ElementsAre("2025-10-25T22:00:00Z", "2025-10-26T23:00:00Z"));

  // Both ends count.
  EXPECT_EQ(statistics({{"timeRange", "custom"},
                        {"start", "2025-10-26T01:30:00Z"},
                        {"end", "2025-10-26T01:59:59Z"}})["totalRequests"],
            2);
  const struct {
    Json query;
    const char* fault;
  } wrong[] = {
      {{{"timeZone", "europe/berlin"}}, "Invalid IANA time zone: failed to parse timezone"},
      {{{"timeRange", "custom"}}, "Missing custom range start"},
      {{{"timeRange", "custom"},
        {"start", "2025-10-26T01:30:00Z"},
        {"end", "2025-10-26T01:30:00Z"}},
       "custom time range end must be after start"}};
  for (const auto& [query, fault] : wrong) {
    try {
      statistics(query);
      ADD_FAILURE() << fault;
    } catch (const Failure& failure) {
      EXPECT_STREQ(failure.what(), fault);
    }
  }
}

}  // namespace
}  // namespace brask
