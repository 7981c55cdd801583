// Browsers of profiles, with the system's real Chromium.
#include <gmock/gmock.h>
#include <signal.h>

#include <set>

#include "base/files/replace_file.h"
#include "base/net/test_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

// The fixture pairs a daemon, whose browser is a wrapper script around the real one, with a site
// that notes what the browser asks for. Tests act through daemon_ and learn the effect from the
// Watched members, which the site's handler sets. Members are destroyed in reverse order, so the
// daemon goes first, then the site it visits, and the files last.
class BrowsersTest : public testing::Test {
 protected:
  BrowsersTest() {
    // There may be no display, and root gets no sandbox.
    replace_file(files_ / "chromium",
                 "#!/bin/sh\n"
                 "exec chromium --no-sandbox --ozone-platform=headless --disable-gpu \"$@\"\n",
                 {.mode = 0755});
    start();
    // This happens once, so a test that calls start() again relies on what the data directory
    // keeps.
    daemon_->result("fingerprint_browser_import_local", {{"path", (files_ / "chromium").string()}});
  }
  void start() {
    // emplace destroys an earlier RunningDaemon before it makes the new one. Both use the same
    // data directory, so profiles and settings carry over.
    daemon_.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files_ / "data"}});
  }

  // A browser may take longer to start than the daemon waits, when this machine has much to do.
  Json launch(const Json& options) {
    Json browser;
    // A null result counts as a failed start and is tried again, five times at most. After that
    // the caller gets null, so tests check the pid before they rely on it.
    for (int tries = 0; browser.is_null() && tries < 5; ++tries) {
      browser = daemon_->result("fingerprint_browser_launch_profile", options);
    }
    return browser;
  }
  static bool runs(const Json& browser) {
    // Signal 0 delivers nothing and only asks whether the process exists. The pid is dereferenced
    // unchecked, so the answer must have one. A process that has ended but hasn't been reaped
    // still counts as running.
    return ::kill(static_cast<pid_t>(*browser["pid"].integer()), 0) == 0;
  }

  const TemporaryDirectory files_;
  Watched<std::string> cookies_;  // those that came with the last request for the page
  Watched<int> others_;           // requests for other pages
  Watched<bool> is_signed_in_;    // the browser has what the page has given it
  TestServer site_{[this](auto& connection) {
    // One connection may carry several requests; an empty one ends the loop.
    for (std::string request; !(request = connection.request()).empty();) {
      const auto cookie = request.find("\r\nCookie: ");
      if (request.starts_with("GET /page ")) {
        // "none" tells a request without a cookie from no request at all, which leaves the string
        // empty. The header's prefix has 10 characters: with its "\r" at 100, the value starts at
        // 110, and the search from 102 skips that first "\r" and finds the one at 119, which gives
        // the 9 characters of "login=yes".
        cookies_.set(
            cookie == request.npos
                ? "none"
                : request.substr(cookie + 10, request.find('\r', cookie + 2) - cookie - 10));
      }
      // There is no space after the path, unlike the others, so that /other-one counts too.
      if (request.starts_with("GET /other")) others_.update([](int& count) { ++count; });
      // The picture is asked for after the page has arrived, so a cookie here proves that the
      // browser has stored the one from the page.
      if (request.starts_with("GET /picture ") && cookie != request.npos) is_signed_in_.set(true);
      // The cookie has no expiry, so it is one that a browser normally forgets when its session
      // ends. The sign-in test needs it to outlast the browser.
      connection.answer("<title>Page</title><img src=/picture>", "Set-Cookie: login=yes\r\n");
    }
  }};
  std::optional<RunningDaemon> daemon_;
};

TEST_F(BrowsersTest, ASignInIsThereForTheNextBrowser) {
  const std::string page = site_.url("/page");
  const Json window = launch({{"mode", "login"}, {"url", page}});
  // A login window reports no port for remote control.
  EXPECT_EQ(window["cdpPort"], Json());
  EXPECT_EQ(wait_for(cookies_.until([](auto& it) { return !it.empty(); })), "none");
  // The next launch ends this window, so the cookie must have reached it before.
  wait_for(is_signed_in_.until(true));

  // Nothing ends the window that can't succeed, or is only to show a page.
  for (const Json& options : {Json{{"engine", "camoufox"}}, Json{{"url", "example.com"}}}) {
    EXPECT_EQ(daemon_->result("fingerprint_browser_launch_profile", options), Json());
  }
  EXPECT_EQ(daemon_->result("fingerprint_browser_open_preview_target", {{"url", page}}), Json());
  const std::string other = site_.url("/other");
  // A second login launch reuses the window: the pid stays, and the new page opens in it, which
  // the count of others shows.
  const Json same = launch({{"mode", "login"}, {"url", other}});
  EXPECT_EQ(same["pid"], window["pid"]);
  EXPECT_EQ(same["nextStep"], window["nextStep"]);
  wait_for(others_.until(1));

  // Without the login mode this is another kind of browser for the same profile, so the window has
  // to be gone by the time the answer comes.
  const Json browser = launch({{"url", page}});
  EXPECT_FALSE(runs(window)) << "two browsers would fight for the profile";
  EXPECT_THAT(*browser["nextStep"].text(), testing::HasSubstr(*browser["wsEndpoint"].text()));
  wait_for(cookies_.until("login=yes"));
  // The first comes back with the last session, without a request.
  const Json headed = launch({{"url", site_.url("/other-one")}, {"headed", true}});
  // A wish for a visible window doesn't replace a browser that runs without one; the answer says
  // so instead.
  EXPECT_EQ(headed["pid"], browser["pid"]);
  EXPECT_THAT(*headed["nextStep"].text(), testing::HasSubstr("ran already: it shows no window. "));
  // /other made the count 1 and /other-one makes it 2. More is accepted, as a page that comes back
  // may be requested again.
  wait_for(others_.until([](int count) { return count >= 2; }));

  const Json preview = daemon_->result("fingerprint_browser_open_preview_target", {{"url", page}});
  EXPECT_EQ(preview["url"].text(), page);
  EXPECT_THAT(*preview["pageWsUrl"].text(), testing::StartsWith("ws://127.0.0.1:"));
  const auto close = [&](const Json& shown) {
    const Json closed =
        daemon_->result("fingerprint_browser_close_preview_target",
                        {{"profileId", "agent-default"}, {"targetId", shown["targetId"]}});
    EXPECT_EQ(closed, Json(true));
  };
  // The agent goes on with its own page.
  close(preview);
  const Json again = daemon_->result("fingerprint_browser_open_preview_target", {{"url", page}});
  // The preview showed a page that was open already, so closing it left the page there, and the
  // same target is found again. An address that isn't open gets a target of its own.
  EXPECT_EQ(again["targetId"], preview["targetId"]);
  const Json own =
      daemon_->result("fingerprint_browser_open_preview_target", {{"url", site_.url("/picture")}});
  EXPECT_NE(own["targetId"], preview["targetId"]);
  close(own);
}

TEST_F(BrowsersTest, EachProfileHasOneBrowserWhichEndsWithTheDaemon) {
  std::set<std::string> requests, browsers;
  for (int i = 0; i < 10; ++i) {
    // All ten go out before any answer is read, so that they compete for the profile.
    requests.insert(daemon_->call("fingerprint_browser_launch_profile"));
  }
  while (!requests.empty()) {
    const Json line = daemon_->next();
    // Lines that answer none of these requests, such as events, are skipped.
    if (requests.erase(std::string(line["id"].text().value_or(""))) == 0) continue;
    // A launch may fail on a slow machine, so only successes count. The launch after the loop
    // makes sure that there is at least one pid to compare.
    if (line["result"].object()) browsers.insert(write_json(line["result"]["pid"]));
  }
  Json browser = launch({});
  browsers.insert(write_json(browser["pid"]));
  EXPECT_EQ(browsers.size(), 1u);
  ASSERT_TRUE(runs(browser));

  // The next daemon has to get the profile, however the last one went.
  ::kill(daemon_->id(), SIGKILL);
  // The killed daemon had no chance to end its browser, so the next one may find it still there.
  daemon_->wait();
  start();
  browser = launch({});
  ASSERT_TRUE(browser["pid"].integer()) << write_json(browser);
  // Closing the input is the orderly end: the daemon must exit with success, and its browser must
  // be gone by then.
  daemon_->close_input();
  EXPECT_TRUE(daemon_->wait().success());
  EXPECT_FALSE(runs(browser));
}

// Nobody's data go while a browser works with them.
TEST_F(BrowsersTest, ADeletedProfileHasNoBrowserInAnotherWindow) {
  const Json profile = daemon_->result("fingerprint_browser_upsert_profile", {{"name", "Work"}});
  const Json id{{"profileId", profile["id"]}};
  const Json browser = launch(id);
  ASSERT_TRUE(runs(browser)) << write_json(browser);
  const std::string data(*browser["userDataDir"].text());
  RunningDaemon other({{"BRASK_DATA_DIR", files_ / "data"}});
  ::kill(daemon_->id(), SIGSTOP);
  // The daemon that owns the browser is stopped and can't give it up, so the deletion must be
  // refused with the data untouched. The whole answer is read because the error matters here.
  const Json refused = other.answer(other.call("fingerprint_browser_delete_profile", id));
  EXPECT_THAT(write_json(refused["error"]), testing::HasSubstr("open in another window"));
  EXPECT_TRUE(std::filesystem::exists(data));
  ::kill(daemon_->id(), SIGCONT);
  // Now the owner runs again, and the same request ends its browser before the data go.
  other.result("fingerprint_browser_delete_profile", id);
  EXPECT_FALSE(runs(browser));
  EXPECT_FALSE(std::filesystem::exists(data));
}

TEST_F(BrowsersTest, AnotherWindowMayHaveAProfileWhoseBrowserHasEnded) {
  const Json first = launch({});
  ASSERT_TRUE(runs(first)) << write_json(first);
  ::kill(static_cast<pid_t>(*first["pid"].integer()), SIGKILL);
  RunningDaemon other({{"BRASK_DATA_DIR", files_ / "data"}});
  Json second;
  // The first window may need a moment to see that.
  for (const Deadline last = after(std::chrono::seconds(60));
       second.is_null() && Clock::now() < last; sleep_for(std::chrono::milliseconds(50))) {
    // Null means that the first daemon still holds the profile; this goes on for up to 60 seconds.
    second = other.result("fingerprint_browser_launch_profile");
  }
  ASSERT_TRUE(second["pid"].integer());

  // Pages that are opened at once don't take each other's place.
  std::set<std::string> requests, targets;
  for (const char* page : {"/page", "/other"}) {
    // Both requests are sent before an answer is read. Had one page replaced the other, the two
    // answers would name the same target and the set would have one element.
    requests.insert(
        other.call("fingerprint_browser_open_preview_target", {{"url", site_.url(page)}}));
  }
  while (!requests.empty()) {
    const Json line = other.next();
    if (requests.erase(std::string(line["id"].text().value_or(""))) == 0) continue;
    targets.insert(write_json(line["result"]["targetId"]));
  }
  EXPECT_EQ(targets.size(), 2u);
}

TEST_F(BrowsersTest, OneThatNobodyUsesEnds) {
  daemon_->result("fingerprint_browser_update_settings", {{"idleTimeoutSecs", 1}});
  const Json browser = launch({});
  ASSERT_TRUE(browser["pid"].integer()) << write_json(browser);
  const Deadline enough = after(std::chrono::seconds(60));
  while (runs(browser) && Clock::now() < enough) {
    // Asking for the status must not count as use: it happens about every 100 milliseconds, far
    // more often than the timeout of one second, and the browser has to end all the same.
    daemon_->result("fingerprint_browser_get_status");
    sleep_for(std::chrono::milliseconds(100));
  }
  EXPECT_FALSE(runs(browser));
}

}  // namespace
}  // namespace brask
