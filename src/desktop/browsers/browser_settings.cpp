#include "desktop/browsers/browser_settings.h"

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "settings/config/key_path.h"
#include "settings/config/redaction.h"

template struct brask::RecordCode<brask::FingerprintBrowserConfig>;

namespace brask {

namespace {

constexpr std::string_view kPath = "ai.fingerprint_browser";

// As people write it in the file.
std::optional<BrowserEngineKind> lenient_engine(const Json& value) {
  const std::string name = to_lower(trimmed_text(value).value_or(""));
  if (name == "chrome" || name == "fingerprint-chromium") return BrowserEngineKind::chromium;
  return from_word<BrowserEngineKind>(name);
}

}  // namespace

std::optional<BrowserEngineKind> browser_engine_named(std::string_view text) {
  const std::string name = to_lower(trim(text));
  if (name.empty()) return std::nullopt;
  const auto engine = from_word<BrowserEngineKind>(name);
  if (!engine) {
    throw Failure("Unsupported fingerprint browser engine '" + name +
                  "'; expected 'camoufox' or 'chromium'");
  }
  return engine;
}

FingerprintBrowserConfig parse_browser_settings(const Json& section) {
  FingerprintBrowserConfig settings;
  const auto take = [](auto& setting, const auto& value) {
    if (value) setting = *value;
  };
  const auto member = [&](std::string_view name, std::string_view old_name) -> const Json& {
    return first_member(section, {name, old_name});
  };
  take(settings.enabled, section["enabled"].boolean());
  take(settings.auto_install_on_startup,
       member("autoInstallOnStartup", "auto_install_on_startup").boolean());
  take(settings.use_with_pellwick, member("useWithPellwick", "use_with_pellwick").boolean());
  take(settings.default_profile_id, trimmed_text(member("defaultProfileId", "default_profile_id")));
  settings.custom_executable_path =
      trimmed_text(member("customExecutablePath", "custom_executable_path"));
  settings.download_mirror_prefix =
      trimmed_text(member("downloadMirrorPrefix", "download_mirror_prefix"));
  take(settings.engine, lenient_engine(member("engine", "browser_engine")));
  const Json& idle = member("idleTimeoutSecs", "idle_timeout_secs");
  if (idle.kind() == Json::Kind::natural) settings.idle_timeout_secs = *idle.natural();
  return settings;
}

FingerprintBrowserConfig load_browser_settings(const ConfigStore& config) {
  const auto document = config.document();
  const Json* const section = find_at_path(*document, kPath);
  return section ? parse_browser_settings(*section) : FingerprintBrowserConfig();
}

void change_browser_settings(ConfigStore& config, const EventBus& events,
                             const std::function<void(FingerprintBrowserConfig& now)>& change) {
  config.update(
      kPath,
      [&](const Json* now) {
        FingerprintBrowserConfig settings =
            now ? parse_browser_settings(*now) : FingerprintBrowserConfig();
        change(settings);
        return to_json(settings);
      },
      events);
}

void tell_profiles_changed(const ConfigStore& config, const EventBus& events) {
  const Json settings = to_json(load_browser_settings(config));
  events.emit("config://changed",
              {{"path", kPath}, {"value", redact_config_value(kPath, settings)}});
}

}  // namespace brask
