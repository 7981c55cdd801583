#include "desktop/pellwick/pellwick.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/file_lock.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/text/trim.h"
#include "desktop/pellwick/web_route.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Stands for Node, and so for the bundle: it does what the test writes into "do".
class PellwickTest : public testing::Test {
 protected:
  PellwickTest() {
    std::filesystem::create_directories(files_ / "bundle/bin");
    std::filesystem::create_directories(files_ / "tools");
    replace_file(files_ / "bundle/bin/workflow.js", "");
    replace_file(files_ / "bundle/bundle.json", R"({"version": " 1.2 "})");
    replace_file(files_ / "tools/node",
                 "#!/bin/sh\n"
                 "if [ \"$1\" = -v ]; then echo v22.0.0; echo >>" +
                     (files_ / "asked").string() +
                     "; exit; fi\n"
                     "shift; home=$AGENT_DESKTOP_HOME; . " +
                     (files_ / "do").string() + "\n",
                 {.mode = 0755});
    ::setenv("BRASK_PELLWICK_ROOT", (files_ / "bundle").c_str(), 1);
    ::setenv("PATH", ((files_ / "tools").string() + ":" + kPath).c_str(), 1);
    std::filesystem::create_directory(data_);
  }
  ~PellwickTest() override { ::setenv("PATH", kPath.c_str(), 1); }

  void bundle(const std::string& script) { replace_file(files_ / "do", script); }
  Json failure(const auto& action) { return parse_json(failure_of(action)); }

  inline static const std::string kPath = ::getenv("PATH");
  const TemporaryDirectory files_;
  const std::filesystem::path data_ = files_ / "pellwick";
  const EventBus events_{64};
  ConfigStore config_{files_ / "app.json"};
  Pellwick pellwick_{data_, "/nowhere/bin/daemon", config_};
};

constexpr auto kAddress = "http://127.0.0.1:9222/x";
constexpr auto kConnected =
    R"(echo '{"session": "agent-desktop-web", "flags": ["--x", 9, "--cdp", " '$3' "]}' >$home-web-route.json
echo '{"ok": true, "data": {"connected": true, "session": "agent-desktop-web", "tabs": 3}}'
)";

TEST_F(PellwickTest, ConnectsToABrowserAndLetsItGo) {
  bundle(kConnected);
  const Json connected = pellwick_.connect(kAddress, false, events_);
  EXPECT_EQ(connected["browserConnection"]["status"], Json("connected"));
  EXPECT_EQ(connected["browserConnection"]["tabs"], Json(3));
  EXPECT_EQ(connected["bundleVersion"], Json("1.2"));
  EXPECT_EQ(pellwick_.status()["browserConnection"]["status"], Json("stale"));
  EXPECT_EQ(std::filesystem::file_size(files_ / "asked"), 1u) << "Node stays the same";

  bundle(R"(echo '{"ok": true, "data": {"connected": false, "released": true}}')");
  EXPECT_EQ(failure([&] { pellwick_.disconnect(events_); })["message"],
            Json("Pellwick disconnect left the saved route in place"));
  bundle(R"(rm $home-web-route.json
            echo '{"success": true, "data": {"connected": false, "released": true}}')");
  const Json gone = pellwick_.disconnect(events_);
  EXPECT_EQ(gone["browserConnection"]["connectionReleased"], Json(true));
  EXPECT_EQ(gone["browserConnection"]["status"], Json("disconnected"));

  EXPECT_THAT(failure_of([&] { pellwick_.connect("http://10.0.0.1:1", false, events_); }),
              HasSubstr("must target a loopback host"));
  bundle("echo '{\"error\": {\"message\": \"no browser\"}}'; exit 2");
  EXPECT_EQ(failure_of([&] { pellwick_.connect({}, false, events_); }),
            "Pellwick connect failed (exit status: 2): no browser");
}

TEST_F(PellwickTest, APreferenceCountsWhenTheBundleHasIt) {
  bundle(
      "echo \"{\\\"everywhere\\\": {\\\"mode\\\": \\\"${3#mode=}\\\"}}\" >$home/preferences.json\n"
      "echo '{\"ok\": true}'");
  const Json set = pellwick_.set_preference(PellwickPreference::mode, "watch", events_);
  EXPECT_EQ(set["defaultMode"], Json("watch"));
  EXPECT_EQ(set["runtimeApplied"], Json(true));

  bundle("echo '{\"ok\": true}'");
  const Json lost =
      failure([&] { pellwick_.set_preference(PellwickPreference::mode, "record", events_); });
  EXPECT_EQ(lost["code"], Json("pellwick_mode_pref_apply_failed"));
  EXPECT_EQ(lost["configSaved"], Json(true));
  bundle("yes");
  EXPECT_EQ(failure([&] {
              pellwick_.set_preference(PellwickPreference::mode, "record", events_);
            })["cause"],
            Json("Run Pellwick prefs set: Pellwick command output limit exceeded"));
  EXPECT_EQ(failure([&] {
              pellwick_.set_preference(PellwickPreference::browser, "Chrome", events_);
            })["code"],
            Json("pellwick_browser_pref_invalid"));
}

TEST_F(PellwickTest, ABundleThatHangsEndsWithAllItStarted) {
  bundle("exec 9>$home/held; flock 9; sleep 1000 & wait");
  const NodeRuntime node{.program = files_ / "tools/node"};
  const auto run = [&](std::chrono::milliseconds limit) {
    return failure_of([&] {
      run_pellwick(files_ / "bundle", node, {}, {{"AGENT_DESKTOP_HOME", data_}}, "x", limit);
    });
  };
  EXPECT_EQ(run(std::chrono::milliseconds(300)), "Pellwick command timed out after 300 ms");
  EXPECT_TRUE(within(std::chrono::minutes(1), [&] { (void)FileLock::acquire(data_ / "held"); }));
  bundle("yes");
  EXPECT_EQ(run(std::chrono::seconds(30)), "Pellwick command output limit exceeded");
}

TEST(PellwickRoute, LeadsToThisMachineOnly) {
  for (const char* url : {"http://127.0.0.1:9222", "ws://[::1]:1/x", "http://LOCALHOST.:1",
                          "http://127.1:9222", "  https://127.9.9.9 "}) {
    EXPECT_EQ(validate_loopback_cdp_url(url), trim(url));
  }
  for (const char* url : {"", "-x", "http://127.0.0.1/a b", "http://127.0.0.1/\tx", "x",
                          "file:///x", "http://me:pw@127.0.0.1", "http://192.168.1.2",
                          "http://[::ffff:127.0.0.1]", "http://127.0.0.1.example"}) {
    EXPECT_NE(failure_of([&] { validate_loopback_cdp_url(url); }), "") << url;
  }
}

}  // namespace
}  // namespace brask
