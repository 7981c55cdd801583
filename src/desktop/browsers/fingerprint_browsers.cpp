#include "desktop/browsers/fingerprint_browsers.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/async/ticker.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"
#include "desktop/browsers/kernel_install.h"
#include "desktop/browsers/launch_arguments.h"
#include "desktop/browsers/launch_browser.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr auto kTendingPause = std::chrono::seconds(10);

std::string name_of(BrowserEngineKind engine) { return std::string(to_word(engine)); }

// The one that the user has chosen may be gone, or belong to another computer.
std::string default_profile(const FingerprintBrowserConfig& settings,
                            const std::vector<BrowserProfile>& profiles) {
  const std::string& chosen = settings.default_profile_id;
  const bool is_there = std::ranges::count(profiles, chosen, &BrowserProfile::id) > 0;
  return is_there ? chosen : std::string(kDefaultBrowserProfile);
}

// The page to open, as it is sent. Throws Failure for what is none.
std::optional<std::string> page_of(const BrowserLaunch& wanted) {
  const auto url = filled(wanted.url);
  return url ? std::optional(validate_browser_url(*url)) : std::nullopt;
}

// The file manager may be what this starts, and then stays as long as its window.
constexpr auto kOpenDirectory =
    R"("$0" "$1" >/dev/null 2>&1 & sleep 1; kill -0 $! 2>/dev/null || wait $!)";

}  // namespace

FingerprintBrowsers::FingerprintBrowsers(fs::path data, ConfigStore& config)
    : data_(std::move(data)), config_(config), profiles_(data_) {}

std::vector<RunningBrowserInstance> FingerprintBrowsers::running(
    const FingerprintBrowserConfig& settings) {
  // A century is as good as for ever.
  constexpr std::uint64_t kLongest = 3'000'000'000;
  return running_.list(std::chrono::seconds(std::min(settings.idle_timeout_secs, kLongest)));
}

void FingerprintBrowsers::start() {
  tending_ = spawn([this] {
    for (Ticker ticks(kTendingPause);; wait_for(ticks)) {
      if (running_.has_any()) running(load_browser_settings(config_));
    }
  });
}

void FingerprintBrowsers::close() {
  tending_ = {};
  running_.stop_all();
}

bool FingerprintBrowsers::stop(const std::string& profile, bool spares_login) {
  if (spares_login && running_.has_login(profile)) {
    throw Failure("Somebody signs in with the browser of profile '" + profile +
                  "'; only he can close its window");
  }
  return running_.stop(profile);
}

bool FingerprintBrowsers::stop_anywhere(const std::string& profile) {
  return running_.has(profile) ? stop(profile, true) : stop_elsewhere_(profile, true);
}

Json FingerprintBrowsers::open_preview(const BrowserLaunch& wanted, const std::string& url,
                                       const std::optional<std::string>& target) {
  const auto launched = launch_plain(wanted);
  const auto previews = previews_.lock();
  return previews->open(launched.browser, url, target);
}

bool FingerprintBrowsers::close_preview(const std::string& profile, const std::string& target) {
  const auto browser = running_.find(profile);
  return browser && previews_.lock()->close(*browser, target);
}

void FingerprintBrowsers::spare_previews(const std::string& profile) {
  const auto browser = running_.find(profile);
  if (!running_.has(profile) || !browser || !previews_.lock()->has_open(*browser)) return;
  throw Failure("The user has a page of the browser of profile '" + profile +
                "' before him; it has to be closed first");
}

Json FingerprintBrowsers::save_profile(const BrowserProfileChange& change, const EventBus& events) {
  const BrowserProfile profile = profiles_.save(change);
  tell_profiles_changed(config_, events);
  Json answer = to_json(profile);
  const auto browser = running_.find(profile.id);
  if (running_.has(profile.id) && browser && !knows_profile(*browser)) {
    answer.set("notice", "The browser of this profile runs, and takes this over at its next start");
  }
  return answer;
}

Json FingerprintBrowsers::status() {
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const auto profiles = profiles_.list();
  const auto kernel = effective_kernel(data_, settings.engine, settings);
  JsonObject status = {
      {"enabled", settings.enabled},
      {"useWithPellwick", settings.use_with_pellwick},
      {"installed", kernel.has_value()},
      {"kernelSource", kernel ? Json(to_word(kernel->source)) : Json()},
      {"kernelVersion", kernel ? Json(kernel->version) : Json()},
      {"executablePath", kernel ? Json(to_utf8(kernel->executable.native())) : Json()},
      {"customExecutablePath", settings.custom_executable_path},
      {"downloadMirrorPrefix", settings.download_mirror_prefix},
      {"runtimeDir", kernel_root(data_, BrowserEngineKind::chromium).string()},
      {"profilesDir", (data_ / "fingerprint-browser").string()},
      {"defaultProfileId", default_profile(settings, profiles)},
      {"pellwickInjected", kernel && settings.enabled && settings.use_with_pellwick},
      {"installing", installing_.load()},
      {"profiles", to_json(profiles)},
      {"runningInstances", to_json(running(settings))},
      {"engine", to_word(kernel ? kernel->engine : settings.engine)},
      {"configuredEngine", to_word(settings.engine)},
      {"idleTimeoutSecs", settings.idle_timeout_secs}};
  return status;
}

BrowserKernel FingerprintBrowsers::kernel_for(std::optional<BrowserEngineKind> wanted,
                                              const FingerprintBrowserConfig& settings) {
  const BrowserEngineKind engine = wanted.value_or(settings.engine);
  auto kernel = effective_kernel(data_, engine, settings);
  if (!kernel && engine == BrowserEngineKind::chromium) kernel = fallback_chromium(data_);
  const auto not_installed = [&](const std::string& instead) {
    return Failure("Requested fingerprint browser engine '" + name_of(engine) +
                   "' is not installed (" + instead +
                   "). Omit `engine` to use the configured browser.");
  };
  if (!kernel && engine != settings.engine) {
    throw not_installed("configured engine is '" + name_of(settings.engine) + "'");
  }
  if (!kernel) {
    throw Failure(
        "Fingerprint browser kernel is not installed. Please install or import it in Settings -> "
        "Browser & Desktop Control.");
  }
  if (wanted && kernel->engine != *wanted) {
    throw not_installed("active kernel is '" + name_of(kernel->engine) + "'");
  }
  return *kernel;
}

RunningBrowsers::Launched FingerprintBrowsers::launch_plain(const BrowserLaunch& wanted) {
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const auto page = page_of(wanted);
  const auto named = filled(wanted.profile_id);
  const std::string id = named ? *named : default_profile(settings, profiles_.list());
  BrowserWish wish = wanted.wish;
  if (wish.mode == LaunchMode::login) wish.headed = true;
  return running_.launch(id, wish, [&]() -> RunningBrowsers::Start {
    if (wish.spares_login) spare_previews(id);
    const BrowserKernel kernel = kernel_for(wish.engine, settings);
    const auto profile = profiles_.find(id);
    if (!profile) throw Failure("Fingerprint profile not found: " + id);
    return [this, profile = *profile, kernel, wish, page] {
      return launch_browser(profiles_, profile, kernel, wish, page);
    };
  });
}

bool FingerprintBrowsers::knows_profile(const RunningBrowserInstance& browser) {
  const auto profile = profiles_.find(browser.profile_id);
  return !profile || is_told_alike(browser.engine, *profile, browser.profile);
}

std::string FingerprintBrowsers::shortcomings(const RunningBrowserInstance& browser,
                                              const BrowserLaunch& wanted) {
  std::vector<std::string> found;
  if (wanted.wish.headed && !browser.headed) found.emplace_back("it shows no window");
  if (!knows_profile(browser)) {
    found.emplace_back("it doesn't know what has changed in its profile");
  }
  if (const auto page = page_of(wanted)) {
    try {
      show_page(browser, *page);
    } catch (const Failure& refused) {
      found.push_back("the page isn't open (" + std::string(refused.what()) + ")");
    }
  }
  return joined(found, ", and ");
}

Json FingerprintBrowsers::launch(const BrowserLaunch& wanted) {
  const auto [browser, is_new] = launch_plain(wanted);
  const std::string lacks = is_new ? "" : shortcomings(browser, wanted);
  const bool is_camoufox = browser.engine == BrowserEngineKind::camoufox;
  const auto address = is_camoufox           ? browser.bidi_url
                       : browser.ws_endpoint ? browser.ws_endpoint
                                             : browser.cdp_url;
  const bool is_for_programs = wanted.wish.mode == LaunchMode::cdp;
  bool connected = false;
  std::optional<std::string> fault;
  if (is_for_programs && wanted.connect_automation.value_or(true) && address &&
      automation_.is_on()) {
    try {
      connected = within(std::chrono::seconds(12), [&] { automation_.connect(*address); });
      if (!connected) fault = "Pellwick auto-connect timed out after 12s";
    } catch (const Failure& refused) {
      fault = refused.what();
    }
  }
  const auto helper = is_camoufox ? automation_.helper() : std::nullopt;
  Json answer = to_json(browser);
  answer.set("pellwickConnected", connected);
  if (fault) answer.set("pellwickError", *fault);
  if (helper) answer.set("gleedHelperPath", to_utf8(helper->native()));
  if (helper) answer.set("gleedHelperUrl", file_url(*helper));
  std::string next = next_step_note(
      browser, {.has_tools = automation_.has_tools(), .connected = connected, .helper = helper});
  if (!lacks.empty()) {
    next = fill_in(
        "The browser of profile '{}' ran already: {}. To change that, stop it first with "
        "fingerprint_browser_stop(profileId: '{}'), and launch it again. {}",
        browser.profile_id, lacks, browser.profile_id, next);
  }
  answer.set("nextStep", next);
  return answer;
}

FileLock FingerprintBrowsers::have_alone(const std::string& profile) {
  auto alone = profiles_.try_lock(profile);
  if (!alone) {
    stop_elsewhere_(profile, false);
    alone = profiles_.try_lock(profile);
  }
  if (alone) return *std::move(alone);
  throw Failure("The browser of profile '" + profile +
                "' is open in another window of the application; close it first");
}

std::vector<FileLock> FingerprintBrowsers::end_all() {
  running_.stop_all();
  std::vector<FileLock> alone;
  for (const BrowserProfile& profile : profiles_.list()) alone.push_back(have_alone(profile.id));
  return alone;
}

void FingerprintBrowsers::delete_profile(const std::string& id, bool with_data,
                                         const EventBus& events) {
  // Nobody launches the browser again while its data go.
  const auto vacancy = running_.vacate(id);
  const FileLock alone = have_alone(id);
  profiles_.remove(id);
  std::error_code fault;
  if (with_data) fs::remove_all(profiles_.data_directory(id), fault);
  if (fault) {
    log_warning("browsers", fill_in("Failed to remove the data of the deleted profile '{}': {}", id,
                                    fault.message()));
  }
  if (load_browser_settings(config_).default_profile_id != id) {
    return tell_profiles_changed(config_, events);
  }
  change_settings(
      [&](FingerprintBrowserConfig& now) {
        if (now.default_profile_id == id) now.default_profile_id = kDefaultBrowserProfile;
      },
      events);
}

void FingerprintBrowsers::set_default_profile(const std::string& id, const EventBus& events) {
  if (!profiles_.find(id)) throw Failure("Fingerprint profile not found: " + id);
  change_settings([&](FingerprintBrowserConfig& now) { now.default_profile_id = id; }, events);
}

void FingerprintBrowsers::install_kernel(const std::optional<std::string>& mirror,
                                         const EventBus& events) {
  if (installing_.exchange(true)) {
    throw Failure("Fingerprint Chromium installation is already in progress");
  }
  const std::unique_ptr<std::atomic<bool>, void (*)(std::atomic<bool>*)> end(
      &installing_, [](std::atomic<bool>* installing) { *installing = false; });
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const fs::path root = kernel_root(data_, settings.engine).parent_path();
  or_os_error("", [&] { fs::create_directories(root); });
  const auto turn = FileLock::try_acquire(root / ".install.lock");
  if (!turn) {
    throw Failure("Another window of the application installs the fingerprint browser already");
  }
  const auto prefix = filled(mirror);
  const auto before = load_kernel_manifest(data_, settings.engine);
  std::vector<FileLock> alone;
  const KernelManifest installed = install_newest_kernel(
      data_, settings.engine, prefix ? prefix : settings.download_mirror_prefix, events,
      [&] { alone = end_all(); },
      [&] {
        change_settings(
            [](FingerprintBrowserConfig& now) { now.enabled = now.auto_install_on_startup = true; },
            events);
      });
  if (before && before->install_dir != installed.install_dir) {
    remove_kernel(data_, settings.engine, before->install_dir, load_browser_settings(config_));
  }
}

void FingerprintBrowsers::import_kernel(const std::string& path,
                                        std::optional<BrowserEngineKind> requested,
                                        const EventBus& events) {
  const auto detected = detect_browser_engine(path);
  if (detected && requested && *detected != *requested) {
    throw Failure("Import path points to a " + name_of(*detected) +
                  " kernel but the request asked for " + name_of(*requested));
  }
  std::error_code error;
  if (!detected && !requested && fs::is_regular_file(path, error)) {
    throw Failure("Can't tell which browser this is: " + path +
                  ". Name its `engine`: 'chromium' or 'camoufox'.");
  }
  const BrowserEngineKind engine = requested  ? *requested
                                   : detected ? *detected
                                              : load_browser_settings(config_).engine;
  const auto found = find_browser_executable(path, engine);
  if (!found) {
    throw Failure(
        (engine == BrowserEngineKind::chromium
             ? "Could not find Chromium executable (`chrome.exe` / `chrome`) at: "
             : "Could not find Camoufox executable (`camoufox.exe` / `firefox.exe`) at: ") +
        path);
  }
  if (::access(found->c_str(), X_OK) != 0) {
    throw Failure(
        fill_in("The browser can't be run: {}: {}", to_utf8(found->native()), os_error(errno)));
  }
  const std::string executable = to_utf8(lasting_path(*found).native());
  change_settings(
      [&](FingerprintBrowserConfig& now) {
        now.custom_executable_path = executable;
        now.engine = engine;
        now.enabled = true;
      },
      events);
  log(LogLevel::info, "browsers",
      fill_in("Imported local fingerprint {} executable: {}", name_of(engine), executable));
}

void FingerprintBrowsers::uninstall_kernel(bool with_custom_path, const EventBus& events) {
  const auto alone = end_all();
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const BrowserEngineKind engine = settings.engine;
  brask::uninstall_kernel(data_, engine, settings, with_custom_path);
  change_settings(
      [&](FingerprintBrowserConfig& now) {
        if (with_custom_path) now.custom_executable_path.reset();
        if (!effective_kernel(data_, now.engine, now)) {
          now.enabled = now.auto_install_on_startup = false;
        }
      },
      events);
  log(LogLevel::info, "browsers", fill_in("Uninstalled managed {} kernel", name_of(engine)));
}

std::string FingerprintBrowsers::open_runtime_directory() {
  const fs::path directory = kernel_root(data_, BrowserEngineKind::chromium);
  or_os_error("", [&] { fs::create_directories(directory); });
  // Not every desktop has the first.
  for (const char* const program : {"open", "xdg-open"}) {
    const auto file = find_tool(program);
    if (!file) continue;
    const Output output = run(tool("sh", {"-c", kOpenDirectory, *file, directory}),
                              {.leave_rest_after = Duration::zero()});
    if (output.status.success()) return to_utf8(directory.native());
  }
  throw Failure(os_error(ENOENT));
}

}  // namespace brask
