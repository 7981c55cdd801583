#include "desktop/browsers/preview_targets.h"

#include <gtest/gtest.h>

#include "base/async/guarded.h"
#include "base/net/reserved_port.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

// Agents spare a browser then, and have to get rid of one that hangs.
TEST(PreviewTargets, AreOpenOnlyWhereTheBrowserSaysSo) {
  TestServer site([](auto& connection) {
    while (!connection.request().empty()) {
      connection.answer(R"([{"id": "1", "type": "page", "webSocketDebuggerUrl": "ws://x"}])");
    }
  });
  const ReservedPort nobody;
  RunningBrowserInstance browser{.cdp_port = nobody.number(), .cdp_url = site.url("")};
  PreviewTargets previews;
  EXPECT_FALSE(previews.has_open(browser));
  previews.open(browser, "http://example.org", std::nullopt);
  EXPECT_TRUE(previews.has_open(browser));
  browser.cdp_url.reset();
  EXPECT_FALSE(previews.has_open(browser));
}

// It was empty when the preview took it.
TEST(PreviewTargets, LeaveTheBrowserOfAnAgentAPage) {
  Guarded<std::string> asked;
  TestServer site([&](auto& connection) {
    const std::string page = R"({"id": "1", "type": "page", "webSocketDebuggerUrl": "ws://x"})";
    for (std::string request; !(request = connection.request()).empty();) {
      const std::string path = request.substr(0, request.find(" HTTP"));
      if (path.find("/json/list") == path.npos) asked.lock()->append(path + "\n");
      connection.answer(path.ends_with("/json/list") ? "[" + page + "]" : page);
    }
  });
  const RunningBrowserInstance browser{.cdp_port = 1, .cdp_url = site.url("")};
  PreviewTargets previews;
  previews.open(browser, "http://example.org", std::nullopt);
  EXPECT_TRUE(previews.close(browser, "1"));
  EXPECT_EQ(*asked.lock(), "PUT /json/new?about%3Ablank\nGET /json/close/1\n");
}

}  // namespace
}  // namespace brask
