#include "desktop/browsers/preview_targets.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace brask
