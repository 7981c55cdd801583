#include "desktop/browsers/fingerprint_browsers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class FingerprintBrowsersTest : public testing::Test {
 protected:
  fs::path program(const fs::path& path, const std::string& script = "sleep 1000") {
    fs::create_directories((files_ / path).parent_path());
    replace_file(files_ / path, "#!/bin/sh\n" + script + "\n", {.mode = 0755});
    return files_ / path;
  }
  fs::path link(const fs::path& path, const fs::path& target) {
    fs::create_directories((files_ / path).parent_path());
    fs::create_symlink(target, files_ / path);
    return files_ / path;
  }
  std::string import(const fs::path& path, std::optional<BrowserEngineKind> engine = {}) {
    return failure_of([&] { browsers_.import_kernel(path, engine, events_); });
  }

  const TemporaryDirectory files_;
  const EventBus events_{256};
  ConfigStore config_{files_ / "app.json"};
  FingerprintBrowsers browsers_{files_ / "data", config_};
};

TEST_F(FingerprintBrowsersTest, KnowTheBrowsersThatPeopleHave) {
  const fs::path chrome = program("opt/google/chrome/google-chrome");
  const fs::path snap = program("usr/bin/snap");
  const fs::path brave = program("opt/brave/brave");
  program("lib/chrome/chrome");
  program("lib/chrome/locales/x");
  const std::tuple<fs::path, fs::path> cases[] = {
      {link("bin/google-chrome-stable", chrome), files_ / "bin/google-chrome-stable"},
      {link("snap/bin/chromium", snap), files_ / "snap/bin/chromium"},
      {link("bin/my-browser", brave), files_ / "bin/my-browser"},
      {link("bin/google-chrome", chrome), chrome},
      {files_ / "opt/brave", brave},
      {files_ / "lib/chrome", files_ / "lib/chrome/chrome"}};
  for (const auto& [path, stored] : cases) {
    EXPECT_EQ(import(path), "") << path;
    const Json status = browsers_.status();
    EXPECT_EQ(status["engine"], Json("chromium")) << path;
    EXPECT_EQ(status["executablePath"], Json(stored.string()));
  }
  const fs::path stranger = program("bin/netsurf");
  EXPECT_THAT(import(stranger), HasSubstr("Name its `engine`"));
  EXPECT_EQ(import(stranger, BrowserEngineKind::chromium), "");
  EXPECT_THAT(failure_of([&] {
                browsers_.launch_plain({.wish = {.engine = BrowserEngineKind::camoufox}});
              }),
              HasSubstr("not installed"));
}

TEST_F(FingerprintBrowsersTest, SayWhyThereIsNoWindow) {
  const auto launch = [&] {
    return failure_of([&] { browsers_.launch({.wish = {.mode = LaunchMode::login}}); });
  };
  import(program("chromium",
                 "echo '[7:8:ERROR] Missing X server' >&2; echo >&2; echo '[9:9:ERROR] broken "
                 "pipe' >&2; exit 1"));
  EXPECT_EQ(launch(),
            "Fingerprint Chromium exited during startup: exit status: 1: "
            "[7:8:ERROR] Missing X server");
  EXPECT_TRUE(browsers_.status()["runningInstances"].array()->empty());

  // One that talks a lot needs somebody who listens, as long as it runs.
  import(program("chromium", "yes >&2"));
  EXPECT_EQ(launch(), "");
  import(program("firefox", "exec sleep 1000"));
  EXPECT_EQ(browsers_.status()["runningInstances"].array()->size(), 1u);
}

TEST_F(FingerprintBrowsersTest, TellWhatABrowserThatRanAlreadyLacks) {
  import(program("camoufox", "exec sleep 1000"));
  // As settings that come from another computer.
  browsers_.change_settings([](auto& now) { now.default_profile_id = "gone"; }, events_);
  const BrowserLaunch login{.wish = {.mode = LaunchMode::login}};
  const Json first = browsers_.launch(login);
  EXPECT_EQ(first["profileId"], Json("agent-default"));
  EXPECT_EQ(browsers_.launch(login)["nextStep"], first["nextStep"]);

  browsers_.save_profile({.id = "agent-default", .name = "x", .proxy_server = "http://proxy:1"},
                         events_);
  BrowserLaunch page = login;
  page.url = "http://example.org";
  const Json again = browsers_.launch(page);
  EXPECT_EQ(again["pid"], first["pid"]);
  EXPECT_THAT(*again["nextStep"].text(),
              testing::AllOf(HasSubstr("what has changed in its profile, and the page isn't open"),
                             HasSubstr("fingerprint_browser_stop(profileId: 'agent-default')")));
  page.url = "example.com";
  page.wish = {};
  EXPECT_EQ(failure_of([&] { browsers_.launch(page); }), "Invalid browser URL");
  EXPECT_TRUE(browsers_.has_browser("agent-default"));
}

}  // namespace
}  // namespace brask
