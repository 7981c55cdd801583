// RunningBrowsers: the browsers that we have started, one for each profile.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/background_tasks.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/files/file_lock.h"
#include "base/json/record.h"
#include "base/process/child.h"
#include "desktop/browsers/browser_settings.h"
#include "desktop/browsers/profiles.h"

namespace brask {

enum class LaunchMode {
  login,  // a plain window, for somebody who signs in
  cdp,    // for programs: the browser can be debugged
};
constexpr auto words(LaunchMode) { return std::array{"login", "cdp"}; }

struct RunningBrowserInstance {
  std::string profile_id;
  std::string profile_name;
  std::uint32_t pid = 0;
  LaunchMode mode = LaunchMode::cdp;
  bool headed = false;
  std::optional<std::uint16_t> cdp_port;
  std::optional<std::string> cdp_url;
  std::optional<std::string> ws_endpoint;
  BrowserEngineKind engine = BrowserEngineKind::chromium;
  std::optional<std::string> bidi_url;
  std::optional<std::string> protocol;  // "cdp" or "bidi"
  std::string user_data_dir;
  std::string started_at;
  // Only for us: what was started, and as whom.
  std::filesystem::path program = {};
  BrowserProfile profile = {};

  static void fields(auto& f, auto& it) {
    f("profileId", it.profile_id);
    f("profileName", it.profile_name);
    f("pid", it.pid);
    f("mode", it.mode);
    f("headed", it.headed);
    f("cdpPort", it.cdp_port);
    f("cdpUrl", it.cdp_url);
    f("wsEndpoint", it.ws_endpoint);
    f("engine", it.engine);
    f("bidiUrl", it.bidi_url);
    f("protocol", it.protocol);
    f("userDataDir", it.user_data_dir);
    f("startedAt", it.started_at);
  }
};

// What a browser that is wanted has to be like.
struct BrowserWish {
  LaunchMode mode = LaunchMode::cdp;
  bool headed = false;
  std::optional<BrowserEngineKind> engine;
  bool spares_login = false;  // rather fail than end a window in which somebody signs in
};

// A browser that we have started.
struct OwnedBrowser {
  RunningBrowserInstance instance;
  Task<> profile_lock;  // keeps the browsers of other daemons away as long as it runs
  Child child;
  Task<> listener = {};  // reads what it says to people
};

// Holds the lock until that program of ours has ended, whoever has ended it.
Task<> hold_until_end(FileLock lock, const Child& program);

// For any number of tasks. Launches that ask for the same browser at once get the same one.
//
// Browsers get time to save what they know, such as cookies; those that don't end then are killed.
class RunningBrowsers {
 public:
  RunningBrowsers() = default;
  RunningBrowsers(const RunningBrowsers&) = delete;

  // Starts a browser and returns when it can be used. Ends with Cancelled when somebody stops the
  // launch.
  using Start = std::function<OwnedBrowser()>;
  // Finds out what there is to start. It throws Failure when that can't succeed, and the profile's
  // browser goes on as it is.
  using Plan = std::function<Start()>;

  struct Launched {
    RunningBrowserInstance browser;
    bool is_new = false;  // otherwise somebody else has launched it
  };
  // The profile's browser, if it is as wished, or a new one in its place, for which `plan` is
  // asked. Throws Failure, also when somebody stops the profile meanwhile. The launch is a task of
  // its own: it goes on when this is cancelled.
  Launched launch(const std::string& profile, const BrowserWish& wish, const Plan& plan);

  // What somebody does at a profile.
  struct Work;
  // Keeps a profile free of browsers as long as it lives.
  class Vacancy {
   public:
    Vacancy(Vacancy&&) = default;
    ~Vacancy();
    // Whether there was a browser, or the launch of one.
    bool was_running() const { return was_running_; }

   private:
    friend class RunningBrowsers;
    Vacancy(RunningBrowsers& browsers, std::shared_ptr<Work> work, bool was_running)
        : browsers_(browsers), work_(std::move(work)), was_running_(was_running) {}

    RunningBrowsers& browsers_;
    std::shared_ptr<Work> work_;
    bool was_running_;
  };
  // Stops the profile's browser first.
  Vacancy vacate(const std::string& profile);

  bool stop(const std::string& profile) { return vacate(profile).was_running(); }
  void stop_all();

  // Those that run, by their profiles. One that nobody has used for `idle_limit` is stopped, but
  // never one with a window, which somebody may look at, or that another program is connected to. 0
  // means no limit.
  std::vector<RunningBrowserInstance> list(std::chrono::seconds idle_limit);
  std::optional<RunningBrowserInstance> find(const std::string& profile) const;
  bool has_any() const { return !slots_.lock()->empty(); }
  // Whether the profile has a browser, also one that starts or ends.
  bool has(const std::string& profile) const;
  // Whether somebody may sign in with it.
  bool has_login(const std::string& profile) const;

 private:
  // A profile has either of these, unless it is free.
  struct Slot {
    std::shared_ptr<Work> work;  // others wait for its end
    std::unique_ptr<OwnedBrowser> browser;
    Deadline last_used = {};

    // Nothing for one that has ended.
    const RunningBrowserInstance* running() const;
    // Work gets the browser, which it is to end.
    std::shared_ptr<Work> begin(const std::string& profile, std::optional<BrowserWish> wish = {});
  };

  // Both end the browser that was there. The first does it in a task of its own, and without one
  // the profile keeps it; the second also starts another, if there is a `start`.
  void begin(const std::shared_ptr<Work>& work, Start start = {});
  void replace(Work& work, const Start& start);
  void finish(Work& work, std::unique_ptr<OwnedBrowser> browser, const std::string& fault = "");

  Guarded<std::map<std::string, Slot>> slots_;
  BackgroundTasks tasks_;
};

// A free port on this machine. Whoever asks next gets another, though nobody uses it yet. Throws
// Failure.
std::uint16_t new_browser_port();

}  // namespace brask
