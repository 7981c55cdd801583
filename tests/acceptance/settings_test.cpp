#include <gtest/gtest.h>
#include <signal.h>

#include <set>

#include "running_daemon.h"

namespace brask {
namespace {

TEST(Settings, EveryAcknowledgedWriteSurvivesTheDaemonsSuddenEnd) {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> environment = {{"BRASK_DATA_DIR", files.path()}};
  const std::string padding(1'000'000, 'x');
  int acknowledged = -1;
  for (int life = 0; life < 5; ++life) {
    RunningDaemon daemon(environment);
    const Json settings = daemon.result("get_all_config");
    ASSERT_NE(settings.object(), nullptr);
    EXPECT_EQ(settings.object()->empty(), life == 0);
    for (int at = 0; at <= acknowledged; ++at) {
      ASSERT_NE(settings["n"].find(std::to_string(at)), nullptr) << at << " of " << acknowledged;
    }
    // Makes every further write a long one.
    daemon.result("set_config", {{"path", "padding"}, {"value", padding}});
    const int first = acknowledged + 1;
    for (int at = first; at < first + 30; ++at) {
      daemon.call("set_config", {{"path", "n." + std::to_string(at)}, {"value", at}});
    }
    // Writes run side by side, and may be acknowledged in any order.
    std::set<int> done;
    while (done.size() < 10) {
      const Json line = daemon.next();
      if (line["params"]["event"] != "config://changed") continue;
      const auto path = line["params"]["payload"]["path"].text().value_or("");
      if (path.starts_with("n.")) done.insert(std::stoi(std::string(path.substr(2))));
    }
    ::kill(daemon.id(), SIGKILL);
    daemon.wait();
    // The next life checks those up to the first that wasn't acknowledged.
    while (done.contains(acknowledged + 1)) ++acknowledged;
  }
}

}  // namespace
}  // namespace brask
