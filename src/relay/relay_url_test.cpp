#include "relay/relay_url.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(RelayUrl, AsksForAVersion) {
  const std::pair<const char*, std::optional<std::string_view>> cases[] = {
      {"https://r?a=1&v=2#v=3", "2"},
      {"https://r?v=2 ", "2"},
      {"https://r?v=&v=3", {}},
      {"https://r#v=1", {}}};
  for (const auto& [url, version] : cases) EXPECT_EQ(relay_endpoint_version(url), version) << url;
}

TEST(RelayUrl, OneDeploymentGoesByTwoPaths) {
  const std::string_view relay = "https://R.example:8/relay";
  const std::pair<const char*, bool> cases[] = {
      {"https://r.example:8/v/1.0.2/", true}, {"https://r.example:8/relay/?x=1", true},
      {"https://r.example:8/other", false},   {"http://r.example:8/relay", false},
      {"https://u@r.example:8/relay", false}, {"HTTPS://r.example:8/relay", false},
      {" https://r.example:8/relay", false},  {"r.example:8/relay", false}};
  for (const auto& [url, same] : cases) EXPECT_EQ(same_relay_deployment(relay, url), same) << url;
}

// What becomes of an address to which a token would go.
std::string checked(std::string_view url) {
  try {
    return validate_authenticated_relay_url(url).text();
  } catch (const Failure& failure) {
    return std::string(failure.what()).substr(0, 40);
  }
}

TEST(RelayUrl, SendsTokensOnlyWhereNobodyElseReadsThem) {
  const std::string official = "https://relay.brask.invalid";
  const std::pair<std::string, std::string> cases[] = {
      {" HTTPS://R.example:443/relay?v=1.0.10 ", "https://r.example/relay"},
      {"http://127.0.0.1:8080/relay", "http://127.0.0.1:8080/relay"},
      {"http://[::1]/relay", "http://[::1]/relay"},
      {"http://192.168.1.5/relay", "Authenticated Relay requires HTTPS excep"},
      {"http://0.0.0.0/relay", "Authenticated Relay requires HTTPS excep"},
      {"http://127.0.0.1.example/", "Authenticated Relay requires HTTPS excep"},
      {"https://r.example/?v=1&x=1", "relay URL may only carry a single v=<ver"},
      {"https://r.example/?", "relay URL may only carry a single v=<ver"},
      {"https://ada@r.example/", "relay URL must be an http(s) server addr"},
      {"ftp://r.example/", "relay URL must be an http(s) server addr"},
      {"r.example", "invalid relay URL: it is no absolute URL"},
      {official + "/v/1.0.1/", "Relay endpoint retired; sign in on the c"},
      {official + "/v/1.0.2", official + "/v/1.0.2"},
      {official + "/v/a/b", official + "/v/a/b"},
      {official + ":444/v/1.0.1", official + ":444/v/1.0.1"}};
  for (const auto& [url, expected] : cases) EXPECT_EQ(checked(url), expected) << url;
  EXPECT_EQ(relay_endpoint("https://r.example/relay//?v=1", "/api/info"),
            "https://r.example/relay/api/info");
}

TEST(RelayUrl, KnowsWhichStoredOnesAreOutOfDate) {
  const std::pair<const char*, bool> cases[] = {{"http://192.168.1.5/", true},
                                                {"http://172.31.0.1", true},
                                                {"http://127.0.0.1:8080", false},
                                                {"http://192.168.1.5/relay", false},
                                                {"https://192.168.1.5/", false},
                                                {"http://8.8.8.8/", false},
                                                {"https://sync.brask.invalid/any", true},
                                                {"nothing", false}};
  for (const auto& [url, is_old] : cases) {
    EXPECT_EQ(persisted_relay_requires_migration(url), is_old) << url;
  }
}

TEST(RelayUrl, InvitesOtherDevices) {
  EXPECT_EQ(pairing_url("https://r.example/relay//?v=1.0.10", "a-B.c_1"),
            "https://r.example/relay/?v=1.0.10#/pair?did=a-B.c_1");
  EXPECT_EQ(pairing_url("https://r.example", "a"), "https://r.example/#/pair?did=a");
  for (const std::string id : {"", "a b", "a/b"}) {
    EXPECT_EQ(failure_of([&] { pairing_url("https://r.example", id); }),
              "Invalid account device id");
  }
}

}  // namespace
}  // namespace brask
