#include "desktop/browsers/launch_arguments.h"

#include <algorithm>
#include <array>

#include "base/failure.h"
#include "base/json/json.h"
#include "base/net/web_url.h"
#include "base/text/address_logins.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// Whose pages may speak with a browser that is debugged: those of the application.
constexpr std::string_view kAllowedOrigins =
    "http://brask.localhost,https://brask.localhost,brask://localhost,"
    "http://webview.localhost,https://webview.localhost,webview://localhost,"
    "http://localhost:1422,http://127.0.0.1:1422";

// What stands in a stored profile may be older than the rules for it.
std::optional<std::string> clean(const std::optional<std::string>& text) {
  auto value = filled(text);
  if (value && has_control_character(*value)) return std::nullopt;
  return value;
}

std::uint32_t seed_of(const BrowserProfile& profile) {
  return profile.seed == 0 ? 100001 : profile.seed & 0x7fffffff;
}

std::optional<std::string> platform_of(const BrowserProfile& profile) {
  const auto platform = clean(profile.platform);
  if (!platform) return std::nullopt;
  const std::string name = to_lower(*platform);
  if (name != "windows" && name != "macos" && name != "linux") return std::nullopt;
  return name;
}

// Those who rent out proxies write "host:port:user:password", and an address copied from somewhere
// ends with a slash. No browser takes either.
std::optional<std::string> proxy_of(const BrowserProfile& profile) {
  auto proxy = clean(profile.proxy_server);
  if (!proxy) return std::nullopt;
  while (proxy->ends_with('/')) proxy->pop_back();
  std::string_view password = *proxy;
  const std::string host(take_until(':', password)), port(take_until(':', password));
  const std::string_view user = take_until(':', password);
  if (!parse_number<std::uint16_t>(port) || user.empty() || password.empty()) return proxy;
  return "http://" + percent_encoded(user) + ":" + percent_encoded(password) + "@" + host + ":" +
         port;
}

}  // namespace

std::vector<std::string> sanitize_disable_spoofing(const std::vector<std::string>& names) {
  constexpr std::array<std::string_view, 5> kKnown = {"font", "audio", "canvas", "clientrects",
                                                      "gpu"};
  std::vector<std::string> known;
  for (const std::string& each : names) {
    const std::string name = to_lower(trim(each));
    if (std::ranges::count(kKnown, name) > 0 && std::ranges::count(known, name) == 0) {
      known.push_back(name);
    }
  }
  return known;
}

std::string validate_browser_url(std::string_view text) {
  text = trim(text);
  const auto url = text.starts_with('-') ? std::nullopt : parse_web_url(text);
  if (!url) throw Failure("Invalid browser URL");
  if (url->scheme != "http" && url->scheme != "https") {
    throw Failure("Unsupported browser URL scheme '" + url->scheme +
                  "': only http(s) URLs are allowed");
  }
  return url->text();
}

std::vector<std::string> chromium_arguments(const BrowserProfile& profile,
                                            const BrowserLaunchOptions& options) {
  std::vector<std::string> arguments;
  const auto add = [&](const char* name, const std::optional<std::string>& value) {
    if (value) arguments.push_back(name + *value);
  };
  add("--fingerprint=", std::to_string(seed_of(profile)));
  add("--fingerprint-platform=", platform_of(profile));
  add("--fingerprint-platform-version=", clean(profile.platform_version));
  add("--fingerprint-brand=", clean(profile.brand).value_or("Chrome"));
  add("--fingerprint-brand-version=", clean(profile.brand_version));
  if (const auto count = profile.hardware_concurrency.value_or(0); count >= 1 && count <= 128) {
    add("--fingerprint-hardware-concurrency=", std::to_string(count));
  }
  add("--timezone=", clean(profile.timezone));
  add("--lang=", clean(profile.lang));
  add("--accept-lang=", clean(profile.accept_lang));
  std::vector<std::string> real = profile.disable_spoofing;
  if (options.headless) real.emplace_back("gpu");
  real.emplace_back("canvas");
  add("--disable-spoofing=", joined(sanitize_disable_spoofing(real), ","));

  add("--user-data-dir=", options.data_directory.string());
  // With the last session come the cookies that last as long as one: where the user has signed in
  // by hand, the agent's browser is signed in.
  arguments.insert(arguments.end(),
                   {"--no-first-run", "--no-default-browser-check", "--restore-last-session"});
  if (const auto proxy = proxy_of(profile)) {
    // It takes no login there, and asks the user instead.
    add("--proxy-server=", without_login(*proxy));
  }
  if (options.debugging_port) {
    add("--remote-debugging-port=", std::to_string(*options.debugging_port));
    add("--remote-debugging-address=", "127.0.0.1");
    add("--remote-allow-origins=", std::string(kAllowedOrigins));
  }
  if (options.headless) arguments.emplace_back("--headless=new");
  if (options.url) arguments.insert(arguments.end(), {"--", *options.url});
  return arguments;
}

BrowserCommandLine camoufox_command_line(const BrowserProfile& profile,
                                         const BrowserLaunchOptions& options) {
  JsonObject config = {{"fingerprint", JsonArray{seed_of(profile)}}};
  const auto add = [&](const char* name, const std::optional<std::string>& value) {
    if (value) config.set(name, *value);
  };
  add("locale", clean(profile.lang));
  add("os", platform_of(profile));
  add("proxy", proxy_of(profile));
  add("timezone", clean(profile.timezone));

  BrowserCommandLine line{
      .arguments = {"--profile", options.data_directory.string(), "--no-remote", "--no-first-run"}};
  if (options.debugging_port) {
    line.arguments.insert(line.arguments.end(),
                          {"--remote-debugging-port", std::to_string(*options.debugging_port)});
  }
  if (options.headless) line.arguments.emplace_back("--headless");
  if (options.url) line.arguments.push_back(*options.url);

  // The browser puts the pieces together again. None of them ends within a character.
  constexpr std::size_t kPiece = 2048;
  const std::string text = write_json(config);
  std::string_view rest = text;
  for (int number = 1; !rest.empty(); ++number) {
    std::string_view piece = rest.substr(0, kPiece);
    piece.remove_suffix(unfinished_end(piece));
    line.environment["CAMOU_CONFIG_" + std::to_string(number)] = piece;
    rest.remove_prefix(piece.size());
  }
  return line;
}

bool is_told_alike(BrowserEngineKind engine, const BrowserProfile& one,
                   const BrowserProfile& other) {
  if (engine == BrowserEngineKind::chromium) {
    return chromium_arguments(one, {}) == chromium_arguments(other, {});
  }
  return camoufox_command_line(one, {}).environment == camoufox_command_line(other, {}).environment;
}

}  // namespace brask
