// Installing the newest kernel of an engine from where its makers publish it.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "desktop/browsers/kernels.h"
#include "desktop/releases/release_feed.h"
#include "settings/host_platform.h"

namespace brask {

struct KernelPackage {
  std::string tag;
  ReleaseAsset asset;
};

// The package for this machine in the newest release that has one. Throws Failure.
KernelPackage choose_kernel_package(const std::vector<Release>& releases, BrowserEngineKind engine,
                                    const HostMachine& machine = kHostMachine);

// Where to get a package, when the user has a mirror: a server that takes whole URLs behind its
// own. Throws Failure.
std::string apply_mirror_prefix(const std::string& url, const std::optional<std::string>& prefix);

// A tag or a name from outside that is to become the name of a file. Throws Failure.
void check_release_name(std::string_view name, const char* label);

// Downloads the newest kernel and puts it in place. "fingerprint-browser:download-progress" tells
// how it goes. `stop_browsers` is called before an older one is replaced, `switch_on` once the new
// one is there; all is done when that has returned. Throws Failure.
//
// BRASK_BROWSER_RELEASES_API is the service that lists the releases.
KernelManifest install_newest_kernel(const std::filesystem::path& data, BrowserEngineKind engine,
                                     const std::optional<std::string>& mirror,
                                     const EventBus& events,
                                     const std::function<void()>& stop_browsers,
                                     const std::function<void()>& switch_on);

}  // namespace brask
