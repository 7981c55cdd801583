/*
 * Tests RunningBrowsers with `sleep` processes in place of real browsers. The fixture's plan
 * counts each start, waits as long as a test asks, then starts the child and holds a file lock
 * until it ends. So a test can tell from the counter how many launches there were, and from the
 * lock when a process has gone. The tests share the profile "p" and go from reuse and replacement
 * over stopped launches and vacancies to the recycling of idle browsers.
 */
#include "desktop/browsers/running_browsers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/net/sockets/connect.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

class RunningBrowsersTest : public testing::Test {
 protected:
  // A browser that takes `wait` to start.
  RunningBrowsers::Plan plan(BrowserWish wish, Duration wait = 0s, int port = 0) {
    const RunningBrowsers::Start start = [=, this] {
      // Counted before the wait, so that a test can see a launch that is still under way.
      started_.update([](int& count) { ++count; });
      sleep_for(wait);
      RunningBrowserInstance instance{.profile_id = "p", .mode = wish.mode, .headed = wish.headed};
      if (port) instance.cdp_port = static_cast<std::uint16_t>(port);
      instance.engine = wish.engine.value_or(BrowserEngineKind::chromium);
      Child child({.program = "sleep", .arguments = {"1000"}});
      Task<> lock = hold_until_end(FileLock::acquire(files_ / "lock"), child);
      OwnedBrowser browser{std::move(instance), std::move(lock), std::move(child)};
      // The child has been moved into `browser`, so its id is asked for there.
      browser.instance.pid = static_cast<std::uint32_t>(browser.child.id());
      return browser;
    };
    return [start] { return start; };
  }
  RunningBrowserInstance launch(BrowserWish wish) {
    return browsers_.launch("p", wish, plan(wish)).browser;
  }

  // Members end in reverse order: the browsers go first, while the lock's directory and the
  // counter that their starts use still exist.
  const TemporaryDirectory files_;
  Watched<int> started_;
  RunningBrowsers browsers_;
};

TEST_F(RunningBrowsersTest, ABrowserStaysAsLongAsItFits) {
  const BrowserWish plain;
  const auto first = launch(plain);
  EXPECT_EQ(launch({.headed = true}).pid, first.pid);
  EXPECT_EQ(launch({.engine = BrowserEngineKind::chromium}).pid, first.pid);
  // Only a wish that names another engine replaces the browser; the plain wish after it takes the
  // camoufox one as it is.
  const auto other = launch({.engine = BrowserEngineKind::camoufox});
  EXPECT_NE(other.pid, first.pid);
  EXPECT_EQ(launch(plain).pid, other.pid);
  const auto window = launch({.mode = LaunchMode::login, .headed = true});
  EXPECT_NE(window.pid, other.pid);
  EXPECT_EQ(browsers_.list(0s).size(), 1u);

  // It isn't ended for one that can't be started, or that is only to show a page.
  const RunningBrowsers::Plan nothing = []() -> RunningBrowsers::Start { throw Failure("none"); };
  EXPECT_EQ(failure_of([&] { browsers_.launch("p", plain, nothing); }), "none");
  // This wish is for mode cdp, so it would have to end the login window, which `spares_login`
  // forbids.
  EXPECT_NE(failure_of([&] { launch({.spares_login = true}); }), "");
  EXPECT_EQ(browsers_.find("p")->pid, window.pid);
  // The window fits, so the plan isn't asked and can't throw.
  EXPECT_FALSE(browsers_.launch("p", {.mode = LaunchMode::login, .headed = true}, nothing).is_new);

  // One that ends by itself is forgotten, and another window may have its profile.
  EXPECT_TRUE(browsers_.has_login("p"));
  ::kill(static_cast<pid_t>(window.pid), SIGKILL);
  // kill() doesn't wait for the process to end, but the lock is held until then.
  EXPECT_TRUE(FileLock::acquire(files_ / "lock").is_at(files_ / "lock"));
  EXPECT_FALSE(browsers_.has("p"));
  while (!browsers_.list(0s).empty()) sleep_for(5ms);
  EXPECT_FALSE(browsers_.stop("p"));
}

TEST_F(RunningBrowsersTest, AStopEndsALaunchForAllWhoWait) {
  std::vector<Task<std::string>> waiting;
  for (int i = 0; i < 3; ++i) {
    waiting.push_back(
        spawn([&] { return failure_of([&] { browsers_.launch("p", {}, plan({}, 1h)); }); }));
  }
  // Without this wait the next launch could come first and find nothing that is starting.
  wait_for(started_.until(1));
  EXPECT_EQ(failure_of([&] { launch({.mode = LaunchMode::login}); }),
            "Fingerprint browser profile 'p' is starting in another mode");
  EXPECT_TRUE(browsers_.stop("p"));
  // Who came late has begun a launch of his own.
  while (!std::ranges::all_of(waiting, [](auto& task) { return task.finished(); })) {
    browsers_.stop("p");
  }
  for (auto& task : waiting) EXPECT_EQ(task.join(), "Fingerprint browser startup was stopped");
}

TEST_F(RunningBrowsersTest, NobodyLaunchesWhileAProfileIsKeptFree) {
  launch({});
  std::optional<RunningBrowsers::Vacancy> vacancy(browsers_.vacate("p"));
  EXPECT_TRUE(vacancy->was_running());
  auto later = spawn([&] { return launch({}).pid; });
  // Time enough for a launch that wrongly doesn't wait; the one start counted is that of the first
  // browser.
  sleep_for(30ms);
  EXPECT_EQ(started_.get(), 1);
  vacancy.reset();
  EXPECT_NE(later.join(), 0u);
}

TEST_F(RunningBrowsersTest, OnlyWhatNobodyUsesIsRecycled) {
  const TestServer server([](auto& connection) { connection.request(); });
  // An open connection to the port stands for a program that uses the browser. It outweighs the
  // idle time of 1.1 seconds, though the limit is one.
  std::optional<Descriptor> visitor(connect_to("127.0.0.1:" + std::to_string(server.port())));
  browsers_.launch("p", {}, plan({}, 0s, server.port()));
  sleep_for(1100ms);
  EXPECT_EQ(browsers_.list(1s).size(), 1u);
  visitor.reset();
  sleep_for(1100ms);
  EXPECT_EQ(browsers_.list(0s).size(), 1u);
  EXPECT_EQ(browsers_.list(1s).size(), 0u);

  launch({.headed = true});
  sleep_for(1100ms);
  EXPECT_EQ(browsers_.list(1s).size(), 1u) << "somebody may be typing a password";
}

}  // namespace
}  // namespace brask
