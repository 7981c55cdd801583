// Pages of a browser that the application shows in its own window.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "desktop/browsers/running_browsers.h"

namespace brask {

// The address that a page is to show. Nothing, or "about:blank", is the empty page. Throws Failure.
std::string validate_preview_navigation_url(std::string_view url);

// The name of a page as a browser gives it, without the white space around it. Throws Failure for
// what can't be one.
std::string validate_cdp_target_id(std::string_view id);

// The pages that the application was given, by one caller at a time.
class PreviewTargets {
 public:
  // How to reach a page that can show the address: the page that is named, an empty one that nobody
  // was given yet, one that shows it already, or a new one. Throws Failure.
  Json open(const RunningBrowserInstance& browser, const std::string& url,
            const std::optional<std::string>& target);

  // Whether the application is rid of the page: one that an agent has opened stays in the browser.
  bool close(const RunningBrowserInstance& browser, const std::string& target);

  // Whether the browser still has a page that the application has opened.
  bool has_open(const RunningBrowserInstance& browser) const;

 private:
  std::set<std::string> given_;  // by their ids, which no browser gives twice
  std::set<std::string> own_;    // those among them that were opened for the application
};

// Opens a page in a browser that runs, also in a window in which somebody signs in. One that is
// there already comes to the front. Throws Failure, as for each Camoufox: it takes none.
void show_page(const RunningBrowserInstance& browser, const std::string& url);

}  // namespace brask
