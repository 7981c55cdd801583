/*
 * Checks how relay addresses are cut into base and version, and which of them count as one
 * deployment.
 */
#include "remote/relay_endpoint.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(RelayEndpoint, HasABaseAndAVersion) {
  EXPECT_EQ(relay_endpoint_base(" https://r.example/relay//?a=1#x "), "https://r.example/relay");
  // A fragment never gives the version, and an empty "v=" is not made up for by a later one.
  const std::pair<const char*, std::optional<std::string_view>> cases[] = {
      {"https://r?a=1&v=2#v=3", "2"}, {"https://r?v=&v=3", {}}, {"https://r#v=1", {}}};
  for (const auto& [url, version] : cases) EXPECT_EQ(relay_endpoint_version(url), version) << url;
}

TEST(RelayEndpoint, OneDeploymentGoesByTwoPaths) {
  const std::string_view relay = "https://R.example:8/relay";
  // Host case, a query and a slash at the end make no difference; another scheme, another path, a
  // user name or a space in front does.
  const std::pair<const char*, bool> cases[] = {
      {"https://r.example:8/v/1.0.2/", true}, {"https://r.example:8/relay/?x=1", true},
      {"https://r.example:8/other", false},   {"http://r.example:8/relay", false},
      {"https://u@r.example:8/relay", false}, {"HTTPS://r.example:8/relay", false},
      {" https://r.example:8/relay", false},  {"r.example:8/relay", false}};
  for (const auto& [url, same] : cases) EXPECT_EQ(same_relay_deployment(relay, url), same) << url;
}

}  // namespace
}  // namespace brask
