// FingerprintBrowsers: browsers with identities of their own, for people and agents.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/async/fair_guarded.h"
#include "base/rpc/event_bus.h"
#include "desktop/browsers/kernels.h"
#include "desktop/browsers/preview_targets.h"
#include "desktop/browsers/profiles.h"
#include "desktop/browsers/running_browsers.h"

namespace brask {

// What drives a browser for agents, if there is such a thing.
struct BrowserAutomation {
  // Whether the user lets agents use it.
  std::function<bool()> is_on = [] { return false; };
  // Begins to drive the browser at that address. Throws Failure.
  std::function<void(const std::string& address)> connect;
  // Whether agents are offered its tools.
  std::function<bool()> has_tools = [] { return false; };
  // The script with which programs drive a Camoufox themselves.
  std::function<std::optional<std::filesystem::path>()> helper = [] { return std::nullopt; };
};

struct BrowserLaunch {
  std::optional<std::string> profile_id;  // otherwise the default profile
  std::optional<std::string> url;
  BrowserWish wish;
  // Whether what drives browsers for agents connects to this one, if it is for programs. It does
  // unless this says no.
  std::optional<bool> connect_automation;
};

// For any number of tasks. What fails throws Failure.
class FingerprintBrowsers {
 public:
  // `data` is the directory for data of the user.
  FingerprintBrowsers(std::filesystem::path data, ConfigStore& config);

  // Both are to be called before anybody launches a browser. `stop` ends the one that another
  // daemon has started for a profile, as stop() does, and gives whether there was one.
  void drive_with(BrowserAutomation automation) { automation_ = std::move(automation); }
  using Stop = std::function<bool(const std::string& profile, bool spares_login)>;
  void reach_others_with(Stop stop) { stop_elsewhere_ = std::move(stop); }

  // Settings, profiles, the kernel in use and the browsers that run.
  Json status();

  // The browser of the profile, new or not, with what to do next: "nextStep" tells agents.
  Json launch(const BrowserLaunch& wanted);
  RunningBrowsers::Launched launch_plain(const BrowserLaunch& wanted);
  // Whether there was one to stop. Throws for a window in which somebody signs in when that is to
  // be spared.
  bool stop(const std::string& profile, bool spares_login = false);
  // The same for agents, who spare it, in whichever window of the application it was started.
  bool stop_anywhere(const std::string& profile);
  // Whether this daemon has started or starts one.
  bool has_browser(const std::string& profile) const { return running_.has(profile); }

  // Gives the profile, with a "notice" where its browser goes on without the change.
  Json save_profile(const BrowserProfileChange& change, const EventBus& events);
  void delete_profile(const std::string& id, bool with_data, const EventBus& events);
  void set_default_profile(const std::string& id, const EventBus& events);

  void install_kernel(const std::optional<std::string>& mirror, const EventBus& events);
  // Takes a browser that the user has.
  void import_kernel(const std::string& path, std::optional<BrowserEngineKind> engine,
                     const EventBus& events);
  void uninstall_kernel(bool with_custom_path, const EventBus& events);
  void change_settings(const std::function<void(FingerprintBrowserConfig&)>& change,
                       const EventBus& events) {
    change_browser_settings(config_, events, change);
  }
  // Shows where kernels are, in the file manager. Gives that directory.
  std::string open_runtime_directory();

  // Shows a page in a tab of its own, and gives its address for programs.
  Json open_preview(const BrowserLaunch& wanted, const std::string& url,
                    const std::optional<std::string>& target);
  // Whether the browser has closed that page.
  bool close_preview(const std::string& profile, const std::string& target);

  // Ends browsers that nobody uses any more, until close().
  void start();
  // Ends all browsers.
  void close();

 private:
  // As long as the result lives no daemon has a browser for the profile. Ours has ended already.
  FileLock have_alone(const std::string& profile);
  std::vector<FileLock> end_all();
  // Stops those that nobody has used for as long as the settings say.
  std::vector<RunningBrowserInstance> running(const FingerprintBrowserConfig& settings);
  // Throws Failure when the browser of that profile shows the user a page.
  void spare_previews(const std::string& profile);
  // Whether a browser that runs has been told all that stands in its profile.
  bool knows_profile(const RunningBrowserInstance& browser);
  // What keeps a browser that ran already from being what is wanted now; empty when nothing does.
  std::string shortcomings(const RunningBrowserInstance& browser, const BrowserLaunch& wanted);
  BrowserKernel kernel_for(std::optional<BrowserEngineKind> wanted,
                           const FingerprintBrowserConfig& settings);

  const std::filesystem::path data_;
  ConfigStore& config_;
  BrowserProfiles profiles_;
  BrowserAutomation automation_;
  Stop stop_elsewhere_ = [](const std::string&, bool) { return false; };
  std::atomic<bool> installing_ = false;
  RunningBrowsers running_;
  FairGuarded<PreviewTargets> previews_;
  Task<> tending_;
};

}  // namespace brask
