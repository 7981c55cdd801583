// Which release and which package of it fit this installation.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "desktop/releases/release_feed.h"
#include "settings/host_platform.h"

namespace brask {

// The release that was chosen, as the application sees it.
struct RemoteRelease {
  std::string tag;
  std::string name;
  std::string body;
  std::string page;
  std::optional<std::string> published_at;
  bool prerelease = false;
  std::string asset_name;
  std::string asset_url;
  std::uint64_t asset_size = 0;
  std::optional<std::string> checksums_url;

  static void fields(auto& f, auto& it) {
    f("tagName", it.tag, required);
    f("name", it.name, required);
    f("body", it.body, required);
    f("htmlUrl", it.page, required);
    f("publishedAt", it.published_at, null_when_absent);
    f("prerelease", it.prerelease, required);
    f("assetName", it.asset_name, required);
    f("assetUrl", it.asset_url, required);
    f("assetSize", it.asset_size, required);
    f("checksumsUrl", it.checksums_url, null_when_absent);
  }
};

// Whether a file of that name is the application for such a machine.
bool is_package_for(std::string_view name, const HostMachine& machine);
// Whether this installation takes a package of that name: one for this machine, or for the machine
// that the application believes to be on.
bool is_own_package(std::string_view name);

// The first release that has a package for us, and the one for this machine if there is one; with a
// tag only the release that is called so.
std::optional<RemoteRelease> choose_release(const std::vector<Release>& releases,
                                            std::string_view tag = "");

}  // namespace brask
