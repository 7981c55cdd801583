#include "desktop/browsers/fingerprint_browsers.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/os_error.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"
#include "desktop/browsers/kernel_install.h"
#include "desktop/browsers/launch_arguments.h"
#include "desktop/browsers/launch_browser.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string name_of(BrowserEngineKind engine) { return std::string(to_word(engine)); }

}  // namespace

FingerprintBrowsers::FingerprintBrowsers(fs::path data, ConfigStore& config)
    : data_(std::move(data)), config_(config), profiles_(data_) {}

Json FingerprintBrowsers::status() {
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const auto profiles = profiles_.list();
  const auto kernel = effective_kernel(data_, settings.engine, settings);
  // A century is as good as for ever.
  constexpr std::uint64_t kLongest = 3'000'000'000;
  const std::chrono::seconds idle(std::min(settings.idle_timeout_secs, kLongest));
  const bool has_default =
      std::ranges::count(profiles, settings.default_profile_id, &BrowserProfile::id) > 0;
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
      {"defaultProfileId", has_default ? settings.default_profile_id : kDefaultBrowserProfile},
      {"pellwickInjected", kernel && settings.enabled && settings.use_with_pellwick},
      {"installing", installing_.load()},
      {"profiles", to_json(profiles)},
      {"runningInstances", to_json(running_.list(idle))},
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

RunningBrowserInstance FingerprintBrowsers::launch_plain(const BrowserLaunch& wanted) {
  const FingerprintBrowserConfig settings = load_browser_settings(config_);
  const std::string id = filled(wanted.profile_id).value_or(settings.default_profile_id);
  BrowserWish wish = wanted.wish;
  if (wish.mode == LaunchMode::login) wish.headed = true;
  return running_.launch(id, wish, [this, settings, id, wish, url = wanted.url] {
    const BrowserKernel kernel = kernel_for(wish.engine, settings);
    const auto profile = profiles_.find(id);
    if (!profile) throw Failure("Fingerprint profile not found: " + id);
    return launch_browser(profiles_, *profile, kernel, wish, url);
  });
}

Json FingerprintBrowsers::launch(const BrowserLaunch& wanted) {
  const RunningBrowserInstance browser = launch_plain(wanted);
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
  answer.set("nextStep", next_step_note(browser, connected, helper));
  return answer;
}

FileLock FingerprintBrowsers::have_alone(const std::string& profile) {
  auto alone = profiles_.try_lock(profile);
  if (!alone) {
    stop_elsewhere_(profile);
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
  if (load_browser_settings(config_).default_profile_id != id) return;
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
  const auto prefix = filled(mirror);
  std::vector<FileLock> alone;
  install_newest_kernel(
      data_, settings.engine, prefix ? prefix : settings.download_mirror_prefix, events,
      [&] { alone = end_all(); },
      [&] {
        change_settings(
            [](FingerprintBrowserConfig& now) { now.enabled = now.auto_install_on_startup = true; },
            events);
      });
}

void FingerprintBrowsers::import_kernel(const std::string& path,
                                        std::optional<BrowserEngineKind> requested,
                                        const EventBus& events) {
  const auto detected = detect_browser_engine(path);
  if (detected && requested && *detected != *requested) {
    throw Failure("Import path points to a " + name_of(*detected) +
                  " kernel but the request asked for " + name_of(*requested));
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
  std::error_code error;
  const fs::path canonical = fs::canonical(*found, error);
  const std::string executable = to_utf8((error ? *found : canonical).native());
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
  const BrowserEngineKind engine = load_browser_settings(config_).engine;
  brask::uninstall_kernel(data_, engine, with_custom_path);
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
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) throw Failure(os_error(error));
  // Not every desktop has the first.
  for (const char* const program : {"open", "xdg-open"}) {
    const auto file = find_tool(program);
    if (!file) continue;
    const Output output = run(tool(*file, {directory}), {.time = std::chrono::seconds(10),
                                                         .leave_rest_after = Duration::zero()});
    if (output.status.success()) return to_utf8(directory.native());
  }
  throw Failure(os_error(ENOENT));
}

}  // namespace brask
