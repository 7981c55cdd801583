// What the user has set for browsers with identities of their own: "ai.fingerprint_browser".
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/json/record.h"
#include "settings/config/config_store.h"

namespace brask {

// Whose browser it is: a kind of Firefox, or of Chromium.
enum class BrowserEngine { camoufox, chromium };
constexpr auto words(BrowserEngine) { return std::array{"camoufox", "chromium"}; }

// Nothing when the text is blank. Throws Failure for any other name.
std::optional<BrowserEngine> browser_engine_named(std::string_view name);

struct BrowserSettings {
  BrowserEngine engine = BrowserEngine::camoufox;
  std::uint64_t idle_timeout_seconds = 300;
  bool enabled = true;
  bool auto_install_on_startup = true;
  bool use_with_pellwick = true;
  std::string default_profile_id = "agent-default";
  std::optional<std::string> custom_executable_path;
  std::optional<std::string> download_mirror_prefix;

  static void fields(auto& f, auto& it) {
    f("engine", it.engine);
    f("idleTimeoutSecs", it.idle_timeout_seconds);
    f("enabled", it.enabled);
    f("autoInstallOnStartup", it.auto_install_on_startup);
    f("useWithPellwick", it.use_with_pellwick);
    f("defaultProfileId", it.default_profile_id);
    f("customExecutablePath", it.custom_executable_path);
    f("downloadMirrorPrefix", it.download_mirror_prefix);
  }
};

// What can't be used takes its default.
BrowserSettings parse_browser_settings(const Json& section);
BrowserSettings load_browser_settings(const ConfigStore& config);

// Nobody else changes the settings between the look at them and the change.
void change_browser_settings(ConfigStore& config, const EventBus& events,
                             const std::function<void(BrowserSettings& now)>& change);

}  // namespace brask
