#include "desktop/browsers/preview_targets.h"

#include <algorithm>
#include <vector>

#include "base/json/record_code.h"
#include "base/net/ask_within.h"
#include "base/net/http_status.h"
#include "base/or_say.h"
#include "base/process/run.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/or_os_error.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"
#include "desktop/browsers/launch_arguments.h"

namespace brask {

namespace {

struct CdpTarget {
  std::string id;
  std::string type;
  std::string title;
  std::string url;
  std::optional<std::string> web_socket;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("type", it.type, required);
    f("title", it.title);
    f("url", it.url);
    f("webSocketDebuggerUrl", it.web_socket);
  }
};

// No connection is kept: those to a browser tell who uses it. Throws HttpError.
WholeReply ask(const std::string& url, Duration limit, const std::string& method = "GET") {
  return ask_within(limit, HttpClient({.proxy = HttpSettings::Proxy{}}),
                    {.url = url, .method = method, .headers = {{"Connection", "close"}}});
}

constexpr auto kPatience = std::chrono::seconds(6);

std::vector<CdpTarget> list_targets(const std::string& base) {
  const WholeReply reply =
      or_say("Failed to query CDP targets", [&] { return ask(base + "/json/list", kPatience); });
  if (reply.status >= 400) {
    throw Failure("CDP /json/list returned error: " + status_text(reply.status));
  }
  return or_say("Failed to parse CDP /json/list", [&] {
    std::vector<CdpTarget> targets;
    const Json list = parse_json(reply.text);
    if (!list.array()) throw JsonError("expected a list");
    for (const Json& each : *list.array()) targets.push_back(from_json<CdpTarget>(each));
    return targets;
  });
}

CdpTarget open_target(const std::string& base, const std::string& url) {
  const std::string address = base + "/json/new?" + percent_encoded(url);
  WholeReply reply;
  try {
    reply = ask(address, kPatience, "PUT");
  } catch (const HttpError&) {
    // Older ones want a GET.
  }
  if (!reply.is_good()) {
    reply = or_say("Failed to open new CDP tab", [&] { return ask(address, kPatience); });
    if (reply.status >= 400) {
      throw Failure("CDP /json/new returned error: " + status_text(reply.status));
    }
  }
  CdpTarget target = or_say("Failed to parse CDP /json/new response",
                            [&] { return parse_record<CdpTarget>(reply.text); });
  if (!target.web_socket) throw Failure("CDP target missing webSocketDebuggerUrl");
  return target;
}

bool is_empty(const CdpTarget& target) {
  return target.url.empty() || target.url == "about:blank" ||
         target.url.starts_with("chrome://newtab");
}

std::vector<CdpTarget> list_pages(const std::string& base) {
  auto targets = list_targets(base);
  std::erase_if(targets, [](const CdpTarget& it) { return it.type != "page" || !it.web_socket; });
  return targets;
}

std::string address_of(const RunningBrowserInstance& browser) {
  return browser.cdp_url.value_or("http://127.0.0.1:" + std::to_string(browser.cdp_port.value()));
}

// `given` has the pages that others have got, and are about to fill.
CdpTarget choose_target(const std::vector<CdpTarget>& targets, const std::string& base,
                        const std::string& url, const std::optional<std::string>& wanted,
                        const std::set<std::string>& given) {
  if (wanted) {
    const auto named = std::ranges::find(targets, *wanted, &CdpTarget::id);
    if (named != targets.end()) return *named;
  }
  const auto fits = std::ranges::find_if(targets, [&](const CdpTarget& it) {
    return is_empty(it) ? !given.contains(it.id) : it.url == url;
  });
  return fits == targets.end() ? open_target(base, url) : *fits;
}

// A Chromium that is started for a profile that has one hands its page over to that, and ends.
void hand_over(const RunningBrowserInstance& browser, const std::string& url) {
  const Command command{.program = browser.program,
                        .arguments = chromium_arguments(
                            browser.profile, {.data_directory = browser.user_data_dir, .url = url}),
                        .never_outlives_us = true};
  const Output output = or_os_error("The browser can't be asked for the page", [&] {
    return run(command, {.time = std::chrono::seconds(10)});
  });
  if (output.status.success()) return;
  throw Failure("The browser didn't take the page: " + output.status.describe());
}

}  // namespace

std::string validate_preview_navigation_url(std::string_view url) {
  url = trim(url);
  if (url.empty() || equal_ignoring_case(url, "about:blank")) return "about:blank";
  return validate_browser_url(url);
}

std::string validate_cdp_target_id(std::string_view id) {
  id = trim(id);
  if (id.empty() || id.size() > 128 || !is_plain_word(id, "-_")) {
    throw Failure("Invalid CDP targetId");
  }
  return std::string(id);
}

Json PreviewTargets::open(const RunningBrowserInstance& browser, const std::string& url,
                          const std::optional<std::string>& target) {
  if (!browser.cdp_port) throw Failure("Fingerprint browser CDP port unavailable");
  const std::string base = address_of(browser);
  const auto before = list_pages(base);
  const CdpTarget page = choose_target(before, base, url, target, given_);
  const auto known = std::ranges::find(before, page.id, &CdpTarget::id);
  if (known == before.end() || is_empty(*known)) own_.insert(page.id);
  given_.insert(page.id);
  return {{"profileId", browser.profile_id},
          {"cdpPort", *browser.cdp_port},
          {"cdpUrl", base},
          {"targetId", page.id},
          {"pageWsUrl", *page.web_socket},
          {"url", page.url},
          {"title", page.title}};
}

void show_page(const RunningBrowserInstance& browser, const std::string& url) {
  if (browser.engine == BrowserEngineKind::camoufox) {
    throw Failure("A Camoufox that runs takes no page");
  }
  if (!browser.cdp_url) return hand_over(browser, url);
  const auto pages = list_pages(*browser.cdp_url);
  const auto shown = std::ranges::find(pages, url, &CdpTarget::url);
  if (shown == pages.end()) {
    open_target(*browser.cdp_url, url);
    return;
  }
  or_say("Failed to show the page",
         [&] { ask(*browser.cdp_url + "/json/activate/" + shown->id, kPatience); });
}

bool PreviewTargets::close(const RunningBrowserInstance& browser, const std::string& target) {
  const std::string id = validate_cdp_target_id(target);
  if (!browser.cdp_port) return false;
  if (given_.contains(id) && !own_.contains(id)) return true;
  try {
    // A browser ends with its last page, and an agent may be about to use it.
    const auto pages = list_pages(address_of(browser));
    const auto is_other = [&](const CdpTarget& it) { return it.id != id; };
    if (std::ranges::none_of(pages, is_other)) open_target(address_of(browser), "about:blank");
    return ask(address_of(browser) + "/json/close/" + id, std::chrono::seconds(3)).is_good();
  } catch (const Failure&) {
    return false;
  }
}

bool PreviewTargets::has_open(const RunningBrowserInstance& browser) const {
  if (own_.empty() || !browser.cdp_port) return false;
  try {
    return std::ranges::any_of(list_pages(address_of(browser)),
                               [&](const CdpTarget& it) { return own_.contains(it.id); });
  } catch (const Failure&) {
    return false;  // one that hangs shows the user nothing, and can only be replaced
  }
}

}  // namespace brask
