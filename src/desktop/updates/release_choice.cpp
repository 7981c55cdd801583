#include "desktop/updates/release_choice.h"

#include <algorithm>
#include <array>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "desktop/updates/release_version.h"

template struct brask::RecordCode<brask::RemoteRelease>;

namespace brask {

namespace {

// "20250131-7"
bool is_build_stamp(std::string_view text) {
  return text.size() > 9 && text[8] == '-' && std::ranges::all_of(text.substr(0, 8), is_digit) &&
         std::ranges::all_of(text.substr(9), is_digit);
}

struct PackageForm {
  std::string_view system;
  std::string_view end;
  std::string_view prefix;
};
constexpr PackageForm kForms[] = {{"macos", ".dmg", "brask-electron-mac-"},
                                  {"linux", ".appimage", "brask-electron-linux-"}};

// Whose packages are taken, the best first.
constexpr std::array kMachines = {kHostMachine, HostMachine{kPlatform, kArchitecture}};

}  // namespace

// On a Mac the application is called brask-electron-mac-ARCHITECTURE-VERSION.dmg or
// brask-VERSION-ARCHITECTURE.dmg.
bool is_package_for(std::string_view name, const HostMachine& machine) {
  constexpr std::string_view kShort = "brask-";
  const auto* const form = std::ranges::find(kForms, machine.system, &PackageForm::system);
  if (form == std::end(kForms)) return false;
  const std::string lower = to_lower(name);
  std::string_view stem = lower;
  if (!stem.ends_with(form->end)) return false;
  stem.remove_suffix(form->end.size());
  const bool is_long = stem.starts_with(form->prefix);
  if (!is_long && !stem.starts_with(kShort)) return false;
  stem.remove_prefix(is_long ? form->prefix.size() : kShort.size());
  const std::size_t dash = is_long ? stem.find('-') : stem.rfind('-');
  if (dash == stem.npos) return false;
  std::string_view architecture = stem.substr(0, dash), version = stem.substr(dash + 1);
  if (!is_long) std::swap(architecture, version);
  const std::string_view word = machine.processor == "x86_64"    ? "x64"
                                : machine.processor == "aarch64" ? "arm64"
                                                                 : "";
  return !word.empty() && architecture == word &&
         (parse_release_tag(version) || (is_long && is_build_stamp(version)));
}

bool is_own_package(std::string_view name) {
  return std::ranges::any_of(kMachines, [&](auto& it) { return is_package_for(name, it); });
}

std::optional<RemoteRelease> choose_release(const std::vector<Release>& releases,
                                            std::string_view tag) {
  tag = trim(tag);
  for (const Release& release : releases) {
    if (release.draft || (!tag.empty() && trim(release.tag) != tag)) continue;
    const auto& assets = release.assets;
    // Of several for one machine the last counts.
    auto package = assets.rend();
    for (const HostMachine& machine : kMachines) {
      if (package != assets.rend()) break;
      package = std::find_if(assets.rbegin(), assets.rend(), [&](const ReleaseAsset& asset) {
        return is_package_for(asset.name, machine);
      });
    }
    if (package == assets.rend()) continue;
    const auto checksums = std::ranges::find_if(assets, [](const ReleaseAsset& asset) {
      return equal_ignoring_case(asset.name, "SHA256SUMS.txt");
    });
    const bool is_named = release.name && !is_blank(*release.name);
    return RemoteRelease{
        .tag = release.tag,
        .name = is_named ? *release.name : release.tag,
        .body = release.body.value_or(""),
        .page = release.page,
        .published_at = release.published_at,
        .prerelease = release.prerelease,
        .asset_name = package->name,
        .asset_url = package->url,
        .asset_size = package->size,
        .checksums_url = checksums == assets.end() ? std::nullopt : std::optional(checksums->url)};
  }
  return std::nullopt;
}

}  // namespace brask
