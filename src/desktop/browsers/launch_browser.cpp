#include "desktop/browsers/launch_browser.h"

#include <fcntl.h>

#include <memory>

#include "base/async/watched.h"
#include "base/json/json.h"
#include "base/net/ask_within.h"
#include "base/net/sockets/connect.h"
#include "base/rpc/line_reader.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/or_os_error.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "desktop/browsers/launch_arguments.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr auto kStartLimit = std::chrono::seconds(15);
// A browser that can't show its window ends within that time.
constexpr auto kTimeToFail = std::chrono::seconds(2);
constexpr std::size_t kLongestLine = 64 * 1024;  // a longer one isn't read
constexpr std::size_t kMostShown = 500;          // of a line

// A browser that was killed leaves its lock behind.
void remove_stale_lock(const fs::path& lock) {
  std::error_code error;
  const Deadline give_up = after(std::chrono::milliseconds(1500));
  while (!fs::remove(lock, error) && error && Clock::now() < give_up) {
    sleep_for(std::chrono::milliseconds(50));
  }
}

// Where Chromium listens for those who debug it, if it does by now.
std::optional<std::string> ask_for_endpoint(const HttpClient& client, const std::string& base) {
  try {
    const WholeReply reply =
        ask_within(std::chrono::milliseconds(800), client,
                   {.url = base + "/json/version", .headers = {{"Connection", "close"}}}, 1 << 20);
    if (reply.status != 200) return std::nullopt;
    const Json answer = parse_json(reply.text);
    const auto endpoint = answer["webSocketDebuggerUrl"].text();
    if (!endpoint || is_blank(*endpoint)) return std::nullopt;
    return std::string(*endpoint);
  } catch (const Failure&) {
    return std::nullopt;
  }
}

bool accepts_connections(int port) {
  try {
    connect_to("127.0.0.1:" + std::to_string(port));
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

// The last line that a browser has written for people. One that ends at once has said why.
struct LastLine {
  std::string text;
  bool is_final = false;
};

// The process that has written a line, where Chromium says so: "[1234:1235:…] Missing X server".
std::optional<int> writer_of(std::string_view line) {
  if (!line.starts_with('[')) return std::nullopt;
  line.remove_prefix(1);
  return parse_number<int>(line.substr(0, line.find(':')));
}

// Reads to the end: a browser that nobody listens to could stand still.
Task<> listen(Descriptor errors, std::shared_ptr<Watched<LastLine>> last) {
  const CancelShield shield;  // the launch ends before
  return spawn([errors = std::move(errors), last] {
    LineReader lines(errors.get(), kLongestLine);
    std::optional<int> browser;
    for (;;) {
      const LineReader::Line next = wait_for(lines);
      if (std::holds_alternative<LineReader::End>(next)) break;
      const auto* const line = std::get_if<std::string>(&next);
      if (!line) continue;
      // What the browser has started complains as well, once that has ended.
      const auto writer = writer_of(*line);
      if (!browser) browser = writer;
      if (is_blank(*line) || (writer && writer != browser)) continue;
      last->update([&](LastLine& now) { now.text = trim(*line).substr(0, kMostShown); });
    }
    last->update([](LastLine& now) { now.is_final = true; });
  });
}

Failure exited(OwnedBrowser& browser, const Watched<LastLine>& last) {
  const bool is_camoufox = browser.instance.engine == BrowserEngineKind::camoufox;
  const std::string text =
      fill_in("{} exited during startup: {}", is_camoufox ? "Camoufox" : "Fingerprint Chromium",
              browser.child.wait().describe());
  // What it has started may still hold its output open.
  wait_any(last.until([](const LastLine& it) { return it.is_final; }),
           at(after(std::chrono::milliseconds(300))));
  const std::string why = to_utf8(last.get().text);
  return Failure(why.empty() ? text : text + ": " + why);
}

// Waits until a browser that can be debugged answers.
void wait_until_ready(OwnedBrowser& browser, const Watched<LastLine>& last) {
  RunningBrowserInstance& it = browser.instance;
  const bool is_camoufox = it.engine == BrowserEngineKind::camoufox;
  const HttpClient client({.proxy = HttpSettings::Proxy{}});
  const auto pause = std::chrono::milliseconds(is_camoufox ? 100 : 50);
  for (const Deadline give_up = after(kStartLimit); Clock::now() < give_up;) {
    if (is_camoufox && accepts_connections(*it.cdp_port)) return;
    if (!is_camoufox) it.ws_endpoint = ask_for_endpoint(client, *it.cdp_url);
    if (it.ws_endpoint) return;
    if (wait_any(browser.child.end(), at(after(pause))).index() == 0) {
      throw exited(browser, last);
    }
  }
  const std::string port = std::to_string(*it.cdp_port);
  throw Failure(is_camoufox
                    ? "Camoufox WebDriver BiDi endpoint on port " + port +
                          " was not ready within 15s. Another Camoufox process may still hold this "
                          "profile lock; call fingerprint_browser_stop first or use another "
                          "profileId (never spawn camoucat.exe manually or hand-write BiDi "
                          "WebSocket scripts)."
                    : "Fingerprint Chromium CDP endpoint on port " + port +
                          " was not ready within 15s");
}

}  // namespace

OwnedBrowser launch_browser(const BrowserProfiles& profiles, const BrowserProfile& profile,
                            const BrowserKernel& kernel, const BrowserWish& wish,
                            const std::optional<std::string>& page) {
  const bool is_camoufox = kernel.engine == BrowserEngineKind::camoufox;
  BrowserLaunchOptions options{
      .data_directory = profiles.data_directory(profile.id), .headless = !wish.headed, .url = page};
  or_os_error("", [&] { fs::create_directories(options.data_directory); });
  auto lock = profiles.try_lock(profile.id);
  if (!lock) {
    throw Failure("The browser of profile '" + profile.id +
                  "' is already open in another window of the application");
  }
  if (is_camoufox) remove_stale_lock(options.data_directory / "parent.lock");
  if (wish.mode == LaunchMode::cdp) options.debugging_port = new_browser_port();

  const Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
  Command command{.program = kernel.executable,
                  .never_outlives_us = true,
                  .pipe_errors = true,
                  .write_to = nowhere.get()};
  if (is_camoufox) {
    BrowserCommandLine line = camoufox_command_line(profile, options);
    command.arguments = std::move(line.arguments);
    command.environment = std::move(line.environment);
  } else {
    command.arguments = chromium_arguments(profile, options);
  }
  RunningBrowserInstance instance{.profile_id = profile.id,
                                  .profile_name = profile.name,
                                  .mode = wish.mode,
                                  .headed = wish.headed,
                                  .engine = kernel.engine,
                                  .protocol = is_camoufox ? "bidi" : "cdp",
                                  .user_data_dir = to_utf8(options.data_directory.native()),
                                  .started_at = rfc3339_now(),
                                  .program = kernel.executable,
                                  .profile = profile};
  if (const auto port = options.debugging_port) {
    instance.cdp_port = static_cast<std::uint16_t>(*port);
    instance.cdp_url = "http://127.0.0.1:" + std::to_string(*port);
    if (is_camoufox) instance.bidi_url = "ws://127.0.0.1:" + std::to_string(*port) + "/session";
  }
  Child child =
      or_os_error("Failed to spawn managed fingerprint Chromium", [&] { return Child(command); });
  Task<> held = hold_until_end(*std::move(lock), child);
  OwnedBrowser browser{std::move(instance), std::move(held), std::move(child)};
  browser.instance.pid = static_cast<std::uint32_t>(browser.child.id());
  const auto last = std::make_shared<Watched<LastLine>>();
  browser.listener = listen(std::move(browser.child.errors), last);
  if (wish.mode == LaunchMode::cdp) {
    wait_until_ready(browser, *last);
  } else if (wait_any(browser.child.end(), at(after(kTimeToFail))).index() == 0) {
    throw exited(browser, *last);
  }
  return browser;
}

std::string next_step_note(const RunningBrowserInstance& browser, const AutomationState& state) {
  const bool connected = state.connected && state.has_tools;
  if (browser.mode == LaunchMode::login) {
    return fill_in(
        "Headed login window is open for profile '{}' (no debugging port). Once sign-in finishes "
        "and the window is closed, call fingerprint_browser_launch(profileId: '{}', mode: "
        "'automation') to automate it.",
        browser.profile_id, browser.profile_id);
  }
  const auto connect_call = [&](const std::string& address) {
    if (!state.has_tools) {
      return "No tools that drive browsers are offered here. A script can do it: connect it to " +
             address +
             (browser.engine == BrowserEngineKind::camoufox ? " (WebDriver BiDi)."
                                                            : " (Chrome DevTools Protocol).");
    }
    return "Call workflow_connect(cdp: \"" + address +
           "\"), then call workflow_run using web.open / web.read / web.eval / web.click.";
  };
  if (browser.engine != BrowserEngineKind::camoufox) {
    if (connected) {
      return "Pellwick is already connected to this Chromium profile. Call workflow_run directly "
             "using web.open / web.read / web.eval / web.click (no workflow_connect needed).";
    }
    return connect_call(
        browser.ws_endpoint.value_or(browser.cdp_url.value_or("http://127.0.0.1:<port>")));
  }
  const std::string first =
      connected
          ? "Pellwick is already connected to this Camoufox profile. Call workflow_run "
            "directly using web.open / web.read / web.eval / web.click / web.fetchWithCookies "
            "(no workflow_connect needed)."
          : connect_call(browser.bidi_url.value_or("ws://127.0.0.1:<port>/session"));
  std::string scripts;
  if (state.has_tools) {
    scripts = " For long batch scripts, never hand-write raw WebDriver BiDi WebSocket code.";
  }
  if (state.helper) {
    const std::string path = write_json(to_utf8(state.helper->native()));
    const std::string url = write_json(file_url(*state.helper));
    scripts = fill_in(
        " For long batch Node scripts via job_start, use the bundled Gleed helper "
        "(`withPage(...)`) "
        "instead of hand-writing WebDriver BiDi WebSocket code: in `.cjs` use `require({})`, or in "
        "ESM `.mjs` use `import { withPage } from {}` (file:// URL avoids Windows ESM scheme "
        "errors).",
        path, url);
  }
  return first + scripts + " Never spawn camoucat.exe manually.";
}

}  // namespace brask
