// Several windows of one user: each has a daemon, and all work with the same data.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include "base/net/reserved_port.h"
#include "running_daemon.h"

namespace brask {
namespace {

struct WindowsTest : testing::Test {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> places{{"BRASK_DATA_DIR", files / "data"},
                                                  {"BRASK_HOME_DIR", files / "home"}};
  std::optional<RunningDaemon> first{std::in_place, places};
  RunningDaemon second{places};
};

TEST_F(WindowsTest, ShowTheSameLists) {
  const Json item = second.result("brask_item_create", {{"title", "Paint"}})["id"];
  EXPECT_TRUE(item.text());
  EXPECT_THAT(write_json(first->event("brask://item-updated")),
              testing::HasSubstr(std::string(item.text().value_or("none"))));
}

TEST_F(WindowsTest, TakeOverFromEachOther) {
  const auto listens = [](RunningDaemon& window) {
    return window.result("desktop_external_control")["listening"] == true;
  };
  const ReservedPort port;
  second.result("desktop_external_control",
                {{"operation", "setEnabled"}, {"enabled", true}, {"port", port.number()}});
  EXPECT_TRUE(listens(*first));
  EXPECT_TRUE(listens(second));
  ::kill(first->id(), SIGKILL);
  for (int tries = 0; !listens(second); ++tries) {
    ASSERT_LT(tries, 600) << "nobody listens any more";
    sleep_for(std::chrono::milliseconds(50));
  }
}

}  // namespace
}  // namespace brask
