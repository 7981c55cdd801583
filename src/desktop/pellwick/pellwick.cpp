#include "desktop/pellwick/pellwick.h"

#include <algorithm>
#include <system_error>

#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "desktop/pellwick/web_route.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr milliseconds kPreferencePatience = seconds(15);

std::vector<std::string_view> values_of(PellwickPreference preference) {
  if (preference == PellwickPreference::mode) return {"background", "watch", "record", "direct"};
  return {"clean", "chrome", "space"};
}

bool accepts(PellwickPreference preference, std::string_view value) {
  return std::ranges::count(values_of(preference), value) > 0;
}

// A setting of the "ai" section. An older spelling counts when the newer one isn't there.
const Json& setting(const Json& document, std::string_view name, std::string_view old_name) {
  return first_member(document["ai"], {name, old_name});
}

std::string preference_in(const Json& document, PellwickPreference preference) {
  const bool is_mode = preference == PellwickPreference::mode;
  const auto value =
      is_mode ? setting(document, "pellwick_default_mode", "pellwickDefaultMode").text()
              : setting(document, "pellwick_default_browser", "pellwickDefaultBrowser").text();
  if (value && accepts(preference, *value)) return std::string(*value);
  return std::string(values_of(preference).front());
}

// What the bundle itself has stored.
std::optional<std::string> stored_preference(const fs::path& data, PellwickPreference preference) {
  const Json stored = readable_json(data / "preferences.json");
  const auto value = stored["everywhere"][to_word(preference)].text();
  return value ? std::optional(std::string(trim(*value))) : std::nullopt;
}

enum class Step { invalid, save_failed, apply_failed };
constexpr auto words(Step) { return std::array{"invalid", "save_failed", "apply_failed"}; }

Failure preference_failure(PellwickPreference preference, const std::string& value, Step step,
                           const std::string& cause) {
  const std::string name(to_word(preference));
  const bool is_saved = step == Step::apply_failed;
  return Failure(write_json(
      {{name, value},
       {"cause", cause},
       {"code", fill_in("pellwick_{}_pref_{}", name, to_word(step))},
       {"configSaved", is_saved},
       {"message", is_saved ? "Brask configuration saved, but Pellwick could not apply the " +
                                  name + " preference"
                            : "Brask did not save the Pellwick " + name + " preference"},
       {"retryable", step != Step::invalid},
       {"runtimeApplied", false}}));
}

Failure forget_failure(const std::string& why, bool is_forgotten) {
  return Failure(write_json({{"code", "pellwick_browser_forget_failed"},
                             {"connectionReleased", false},
                             {"message", why},
                             {"retryable", true},
                             {"routeForgotten", is_forgotten}}));
}

// The status after a preference has been changed.
void tell_applied(Json& status) {
  status.set("configSaved", true);
  status.set("runtimeApplied", true);
  status.set("retryable", false);
}

}  // namespace

Pellwick::Pellwick(fs::path data, fs::path program, ConfigStore& config)
    : data_(std::move(data)), program_(std::move(program)), config_(config) {}

bool Pellwick::is_on() const {
  const auto document = config_.document();
  return setting(*document, "computer_use_enabled", "computerUseEnabled").boolean().value_or(true);
}

std::optional<fs::path> Pellwick::helper() const {
  const auto bundle = root();
  if (!bundle) return std::nullopt;
  const fs::path script = *bundle / "lib" / "gleed-client.js";
  std::error_code error;
  return fs::is_regular_file(script, error) ? std::optional(script) : std::nullopt;
}

Json Pellwick::connection_with(const Receipt* receipt) const {
  const auto route = read_pellwick_route(data_);
  Json connection = {{"status", route ? "stale" : "disconnected"},
                     {"connected", false},
                     {"routeSaved", route.has_value()},
                     {"session", nullptr},
                     {"cdpUrl", nullptr},
                     {"tabs", nullptr},
                     {"chromeInstalled", false},
                     {"chromeRunning", false},
                     {"remoteDebuggingReady", false},
                     {"error", nullptr}};
  if (!route) return connection;
  connection.set("session", route->session);
  connection.set("cdpUrl", route->cdp_url);
  if (route->bidi_url) connection.set("bidiUrl", *route->bidi_url);
  if (!receipt) {
    if (!is_safe_pellwick_session_id(route->session)) {
      connection.set("error", "Invalid Pellwick browser session identifier");
    }
    return connection;
  }
  const bool is_same =
      receipt->url == route->cdp_url || (receipt->url && receipt->url == route->bidi_url);
  if (is_same && route->session == kPellwickSession) {
    connection.set("status", "connected");
    connection.set("connected", true);
    connection.set("tabs", receipt->tabs);
  }
  return connection;
}

Json Pellwick::status_with(const Receipt* receipt) {
  const auto document = config_.document();
  const auto bundle = root();
  const auto node = node_.find();
  const auto stored = stored_preference(data_, PellwickPreference::browser);
  const bool is_known = stored && accepts(PellwickPreference::browser, *stored);
  return {{"supported", false},
          {"engine", "native"},
          {"bundled", bundle.has_value()},
          {"bundleVersion", bundle ? read_bundle_version(*bundle) : std::nullopt},
          {"nodeAvailable", node.has_value()},
          {"nodeSupported", node && node->major >= 22},
          {"nodeVersion", node ? Json(node->version) : Json()},
          // It is no server of its own here.
          {"running", false},
          {"status", "stopped"},
          {"toolCount", 0},
          {"error", nullptr},
          {"defaultMode", preference_in(*document, PellwickPreference::mode)},
          {"defaultBrowser",
           is_known ? *stored : preference_in(*document, PellwickPreference::browser)},
          {"shareWithAcp", setting(*document, "pellwick_share_with_acp", "pellwickShareWithAcp")
                               .boolean()
                               .value_or(true)},
          {"dataDir", to_utf8(data_.native())},
          {"browserConnection", connection_with(receipt)}};
}

Json Pellwick::run(const std::vector<std::string>& arguments, const std::string& label,
                   milliseconds limit) {
  const auto bundle = root();
  if (!bundle) throw Failure("Bundled Pellwick resources not found");
  const auto node = node_.find();
  if (!node) throw Failure("Node.js runtime not found");
  if (node->major < 22) throw Failure("Node.js 22+ required, found " + node->version);
  return run_pellwick(*bundle, *node, arguments, {{"AGENT_DESKTOP_HOME", data_}}, label, limit);
}

Json Pellwick::connect(const std::optional<std::string>& given, bool as_default,
                       const EventBus& events) {
  constexpr milliseconds kPatience = seconds(125);
  auto address = filled(given);
  if (address) address = validate_loopback_cdp_url(*address);
  std::vector<std::string> arguments = {"connect"};
  if (address) arguments.insert(arguments.end(), {"--cdp", *address});
  auto status = within(kPatience, [&] {
    const auto turn = browser_.lock();
    const Json receipt = run(arguments, "connect", kPatience);
    const Json& data = receipt["data"];
    if (data["connected"] != Json(true) || data["session"].text() != kPellwickSession) {
      throw Failure("Pellwick did not confirm the requested browser session");
    }
    const Json& tabs = data["tabs"];
    if (tabs.kind() != Json::Kind::natural) throw Failure("Pellwick did not return a tab count");
    const Receipt confirmed{.url = address, .tabs = *tabs.natural()};
    Json now = status_with(&confirmed);
    if (now["browserConnection"]["connected"] != Json(true)) {
      throw Failure("Pellwick did not save the requested browser route");
    }
    if (as_default) {
      save_and_apply(PellwickPreference::browser, "chrome", events);
      now.set("defaultBrowser", "chrome");
      tell_applied(now);
    }
    return now;
  });
  if (!status) {
    throw Failure(fill_in(
        "Pellwick browser connection timed out after {} ms; check the saved route before retrying",
        kPatience.count()));
  }
  return *std::move(status);
}

// Whether the bundle has let go of the browser. Throws when it doesn't even say that it tried.
bool Pellwick::release() {
  const Json receipt = run({"disconnect"}, "disconnect", kPreferencePatience);
  const Json& data = receipt["data"];
  if (data["connected"] != Json(false)) throw Failure("Pellwick did not confirm disconnect");
  bool is_told = false;
  for (const char* const name : {"connectionReleased", "released"}) {
    const Json* const released = data.find(name);
    if (released && *released != Json(true)) return false;
    is_told = is_told || released;
  }
  return is_told;
}

Json Pellwick::disconnect(const EventBus& events) {
  const auto turn = browser_.lock();
  std::optional<std::string> fault;
  bool is_released = false;
  try {
    is_released = release();
  } catch (const Failure& failure) {
    fault = failure.what();
  }
  std::error_code error;
  const fs::file_status route = fs::status(pellwick_route_file(data_), error);
  const bool is_forgotten = route.type() == fs::file_type::not_found;
  if (!is_forgotten && error) {
    throw forget_failure("Check Pellwick route: " + os_error(error), false);
  }
  if (fault) throw forget_failure(*fault, is_forgotten);
  if (!is_forgotten) {
    throw forget_failure("Pellwick disconnect left the saved route in place", false);
  }

  Json status = status_with(nullptr);
  if (status["defaultBrowser"].text() == "chrome") {
    try {
      save_and_apply(PellwickPreference::browser, "clean", events);
    } catch (const Failure& failure) {
      Json told = parse_json(failure.what());
      told.set("routeForgotten", true);
      told.set("connectionReleased", is_released);
      throw Failure(write_json(told));
    }
    status.set("defaultBrowser", "clean");
    tell_applied(status);
  }
  Json& connection = status.member("browserConnection");
  connection.set("routeForgotten", true);
  connection.set("connectionReleased", is_released);
  if (!is_released) {
    connection.set(
        "disconnectNote",
        "Saved route removed. Pellwick did not confirm release of the browser connection; Chrome "
        "was "
        "left open.");
  }
  return status;
}

Json Pellwick::set_preference(PellwickPreference preference, const std::string& value,
                              const EventBus& events) {
  save_and_apply(preference, value, events);
  Json status = status_with(nullptr);
  tell_applied(status);
  return status;
}

void Pellwick::save_and_apply(PellwickPreference preference, const std::string& value,
                              const EventBus& events) {
  const auto fail = [&](Step step, const std::string& cause) {
    return preference_failure(preference, value, step, cause);
  };
  if (!accepts(preference, value)) {
    throw fail(Step::invalid, fill_in("Unsupported Pellwick {}: {}", to_word(preference), value));
  }
  const auto turn = preferences_.lock();
  try {
    config_.set("ai.pellwick_default_" + std::string(to_word(preference)), value, events);
  } catch (const Failure& failure) {
    throw fail(Step::save_failed, failure.what());
  }
  try {
    if (!within(kPreferencePatience, [&] { apply(preference, value); })) {
      throw Failure(
          fill_in("Pellwick preference apply timed out after {} ms", kPreferencePatience.count()));
    }
  } catch (const Failure& failure) {
    throw fail(Step::apply_failed, failure.what());
  }
}

void Pellwick::apply(PellwickPreference preference, const std::string& value) {
  const std::string name(to_word(preference));
  try {
    run({"prefs", "set", name + "=" + value, "--always"}, "prefs set", kPreferencePatience);
  } catch (const PellwickCutShort& why) {
    throw Failure(std::string("Run Pellwick prefs set: ") + why.what());
  }
  if (stored_preference(data_, preference) != value) {
    throw Failure("Pellwick prefs set did not persist the requested " + name);
  }
}

std::string Pellwick::open_data_directory() const {
  or_os_error("Failed to create Pellwick data dir", [&] { fs::create_directories(data_); });
  return to_utf8(data_.native());
}

}  // namespace brask
