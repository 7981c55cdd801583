#include "desktop/browsers/browser_commands.h"

#include "base/json/record_code.h"
#include "base/json/text_of.h"
#include "base/text/ascii.h"
#include "desktop/browsers/preview_targets.h"

template struct brask::RecordCode<brask::BrowserProfileChange>;

namespace brask {

namespace {

constexpr MemberNames kProfileId = {"profileId", "profile_id"};

std::string profile_of(const Call& call) { return call.deciding_text("profileId", "profile_id"); }

std::optional<BrowserEngineKind> engine_of(const Json& params) {
  return browser_engine_named(params["engine"].text().value_or(""));
}
std::optional<BrowserEngineKind> engine_of(const Call& call) { return engine_of(call.params()); }

LaunchMode mode_of(const Json& params) {
  const std::string mode = to_lower(trim(params["mode"].text().value_or("")));
  if (mode.empty() || mode == "cdp" || mode == "automation") return LaunchMode::cdp;
  if (mode == "login") return LaunchMode::login;
  throw Failure("Unsupported fingerprint browser launch mode '" + mode +
                "'; expected 'cdp', 'automation', or 'login'");
}

void change_settings(Call& call, FingerprintBrowsers& browsers) {
  const Json& params = call.params();
  const auto enabled = params["enabled"].boolean();
  const auto with_pellwick =
      first_member(params, {"useWithPellwick", "use_with_pellwick"}).boolean();
  const bool has_mirror =
      params.find("downloadMirrorPrefix") || params.find("download_mirror_prefix");
  const auto mirror =
      trimmed_text(first_member(params, {"downloadMirrorPrefix", "download_mirror_prefix"}));
  const auto engine = engine_of(call);
  const Json& idle = first_member(params, {"idleTimeoutSecs", "idle_timeout_secs"});
  browsers.change_settings(
      [&](FingerprintBrowserConfig& now) {
        if (enabled) now.enabled = *enabled;
        if (with_pellwick) now.use_with_pellwick = *with_pellwick;
        if (has_mirror) now.download_mirror_prefix = mirror;
        if (engine && *engine != now.engine) {
          // A browser of the other kind would only be in the way.
          const auto& custom = now.custom_executable_path;
          if (custom && detect_browser_engine(*custom).value_or(*engine) != *engine) {
            now.custom_executable_path.reset();
          }
          now.engine = *engine;
        }
        if (idle.kind() == Json::Kind::natural) now.idle_timeout_secs = *idle.natural();
      },
      call.events());
}

Json open_preview(Call& call, FingerprintBrowsers& browsers) {
  const std::string url = validate_preview_navigation_url(call.filled_text("url"));
  auto target = text_of(call.params(), {"targetId", "target_id"});
  if (target && is_blank(*target)) target.reset();
  if (target) target = validate_cdp_target_id(*target);
  return browsers.open_preview(
      {.profile_id = text_of(call.params(), kProfileId), .wish = {.spares_login = true}}, url,
      target);
}

Json close_preview(Call& call, FingerprintBrowsers& browsers) {
  return browsers.close_preview(profile_of(call), call.deciding_text("targetId", "target_id"));
}

}  // namespace

Json launch_browser(FingerprintBrowsers& browsers, const Json& wishes, bool spares_login) {
  BrowserLaunch wanted;
  wanted.wish.mode = mode_of(wishes);
  wanted.wish.headed = wishes["headed"].boolean().value_or(false);
  wanted.wish.engine = engine_of(wishes);
  wanted.wish.spares_login = spares_login;
  wanted.connect_automation =
      first_member(wishes, {"connectPellwick", "connect_pellwick"}).boolean();
  wanted.profile_id = text_of(wishes, kProfileId);
  wanted.url = text_of(wishes, {"url"});
  return browsers.launch(wanted);
}

void add_browser_commands(Router& router, FingerprintBrowsers& browsers) {
  const auto add = [&](const char* name, Json (*run)(Call&, FingerprintBrowsers&)) {
    router.add(name, [&browsers, run](Call& call) { return run(call, browsers); });
  };
  // These commands answer with the status that their change has led to.
  using Change = void (*)(Call&, FingerprintBrowsers&);
  const auto then_status = [&](Change run) {
    return [&browsers, run](Call& call) {
      run(call, browsers);
      return browsers.status();
    };
  };
  const auto add_change = [&](const char* name, Change run) { router.add(name, then_status(run)); };
  constexpr Taking kSaves = saves("browsers");
  const auto add_save = [&](const char* name, Change run) {
    router.add(name, kSaves, then_status(run));
  };
  add_change("fingerprint_browser_get_status", [](Call&, FingerprintBrowsers&) {});
  add_change("fingerprint_browser_install", [](Call& call, FingerprintBrowsers& browsers) {
    browsers.install_kernel(text_of(call.params(), {"mirrorPrefix", "mirror_prefix"}),
                            call.events());
  });
  add_change("fingerprint_browser_import_local", [](Call& call, FingerprintBrowsers& browsers) {
    browsers.import_kernel(call.filled_text("path"), engine_of(call), call.events());
  });
  add_change("fingerprint_browser_uninstall", [](Call& call, FingerprintBrowsers& browsers) {
    const Json& clear = first_member(call.params(), {"clearCustomPath", "clear_custom_path"});
    browsers.uninstall_kernel(clear == Json(true), call.events());
  });
  add_save("fingerprint_browser_update_settings", change_settings);
  add_change("fingerprint_browser_delete_profile", [](Call& call, FingerprintBrowsers& browsers) {
    const Json& data = first_member(call.params(), {"removeDataDir", "remove_data_dir"});
    browsers.delete_profile(profile_of(call), data != Json(false), call.events());
  });
  add_save("fingerprint_browser_set_default_profile",
           [](Call& call, FingerprintBrowsers& browsers) {
             browsers.set_default_profile(profile_of(call), call.events());
           });
  router.add("fingerprint_browser_upsert_profile", kSaves, [&](Call& call) {
    return browsers.save_profile(call.read<BrowserProfileChange>(), call.events());
  });
  add("fingerprint_browser_launch_profile", [](Call& call, FingerprintBrowsers& browsers) {
    return launch_browser(browsers, call.params(), false);
  });
  add("fingerprint_browser_stop_profile", [](Call& call, FingerprintBrowsers& browsers) {
    return Json(browsers.stop(profile_of(call), call.params()["sparesLogin"] == true));
  });
  add("fingerprint_browser_open_runtime_dir",
      [](Call&, FingerprintBrowsers& browsers) { return Json(browsers.open_runtime_directory()); });
  add("fingerprint_browser_open_preview_target", open_preview);
  add("fingerprint_browser_close_preview_target", close_preview);
}

}  // namespace brask
