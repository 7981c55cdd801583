// How a browser is told who it is to be. Nothing here looks at files or processes.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/process/environment.h"
#include "desktop/browsers/browser_settings.h"
#include "desktop/browsers/profiles.h"

namespace brask {

// The features whose real answers a page may get, each once and in the order given; what a browser
// doesn't know is left out.
std::vector<std::string> sanitize_disable_spoofing(const std::vector<std::string>& names);

// An address that a browser may open: http or https, as it is sent. Throws Failure.
std::string validate_browser_url(std::string_view url);

struct BrowserLaunchOptions {
  std::filesystem::path data_directory;
  std::optional<int> debugging_port;
  bool headless = false;
  std::optional<std::string> url;  // checked already
};

std::vector<std::string> chromium_arguments(const BrowserProfile& profile,
                                            const BrowserLaunchOptions& options);

struct BrowserCommandLine {
  std::vector<std::string> arguments;
  Environment environment;
};
BrowserCommandLine camoufox_command_line(const BrowserProfile& profile,
                                         const BrowserLaunchOptions& options);

// Whether a browser of that engine is told the same of both.
bool is_told_alike(BrowserEngineKind engine, const BrowserProfile& one,
                   const BrowserProfile& other);

}  // namespace brask
