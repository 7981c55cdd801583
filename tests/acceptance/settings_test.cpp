/*
 * Changes settings through a running daemon and checks which changes last, which are refused and
 * how the daemon reports its own state. The first test kills five daemons in turn on one directory
 * and carries over how many writes are known to be acknowledged. The others have one daemon each,
 * with a directory of its own.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <set>

#include "base/files/json_file.h"
#include "running_daemon.h"

namespace brask {
namespace {

TEST(Settings, EveryAcknowledgedWriteSurvivesTheDaemonsSuddenEnd) {
  const TemporaryDirectory files;
  const std::map<std::string, std::string> environment = {{"BRASK_DATA_DIR", files.path()}};
  const std::string padding(1'000'000, 'x');
  // All of n.0 up to this number have been acknowledged; -1 stands for none. It outlives the
  // daemons, since each life checks what the earlier ones wrote.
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
    // Ten of the 30 are enough, so that others can still be under way at the kill. If 0 to 8 and
    // 11 come first, `acknowledged` becomes 8: the next life checks 0 to 8 and starts writing at
    // 9.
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

// No chat would start with them.
TEST(Settings, HooksThatCantBeReadAreRefused) {
  RunningDaemon daemon;
  const auto set = [&](const Json& hooks) {
    return write_json(daemon.answer(
        daemon.call("set_config", {{"path", "ai.shell_hooks"}, {"value", hooks}}))["error"]);
  };
  EXPECT_THAT(set({{"pre_bash", "make lint"}}), testing::HasSubstr("can't be read"));
  EXPECT_THAT(set({{"preBash", JsonArray{"make lint"}}}), testing::HasSubstr("can't be read"));
  EXPECT_EQ(set({{"pre_bash", JsonArray{"make lint"}}}), "null");
}

TEST(Settings, BrokenOnesAreToldAsPoorHealth) {
  RunningDaemon daemon;
  EXPECT_EQ(daemon.result("get_health_status")["services"]["ai_client"], Json(false));
  daemon.result("set_config",
                {{"path", "ai.models"},
                 {"value", JsonArray{{{"id", "a"}}, {{"id", "b"}, {"enabled", false}}}}});
  daemon.result("create_session", {{"sessionName", "Chat"}});
  daemon.result("refresh_model_client");
  const Json statistics = daemon.result("get_statistics");
  EXPECT_EQ(statistics["configured_models"], 2);
  EXPECT_EQ(statistics["enabled_models"], 1);
  EXPECT_EQ(statistics["sessions_created"], 1);
  EXPECT_EQ(statistics["client_refresh_epoch"], 1);
  EXPECT_EQ(daemon.result("get_health_status")["message"], "All services are running normally");

  // Spoils the file while the daemon runs. The next health request has to notice, so it can't rely
  // on settings read before.
  write_json_text(daemon.files() / "data/config/app.json", "{");
  EXPECT_EQ(daemon.result("get_health_status")["message"],
            "Degraded services: config_service, daemon_rpc");
}

}  // namespace
}  // namespace brask
