#include "desktop/browsers/profiles.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/letters.h"
#include "base/text/or_os_error.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "desktop/browsers/launch_arguments.h"
#include "settings/config/language.h"

template struct brask::RecordCode<brask::BrowserProfile>;

namespace brask {

namespace {

constexpr std::uint32_t kMostSeed = 0x7fffffff;

std::uint32_t new_seed() {
  const std::uint32_t seed = random_value<std::uint32_t>() & kMostSeed;
  return seed == 0 ? 100001 : seed;
}

BrowserProfile default_profile() {
  constexpr Wording kName = {"Agent default", "Agent 默认环境", "Agent 預設環境"},
                    kDescription = {"The identity that Pellwick and agents use by default",
                                    "Pellwick 与智能体默认使用的独立指纹环境",
                                    "Pellwick 與智慧代理預設使用的獨立指紋環境"};
  const std::string now = rfc3339_now();
  return {.id = std::string(kDefaultBrowserProfile),
          .name = kName.in(),
          .description = kDescription.in(),
          .seed = new_seed(),
          .platform = "macos",
          .created_at = now,
          .updated_at = now};
}

bool has_default(const std::vector<BrowserProfile>& profiles) {
  return std::ranges::count(profiles, kDefaultBrowserProfile, &BrowserProfile::id) > 0;
}

// The fields of a change that end up on a command line, by their names in messages.
struct TextField {
  const char* name;
  std::optional<std::string> BrowserProfileChange::*wanted;
  std::optional<std::string> BrowserProfile::*stored;  // null for the brand, which there always is
};
constexpr TextField kTextFields[] = {
    {"platform", &BrowserProfileChange::platform, &BrowserProfile::platform},
    {"platform_version", &BrowserProfileChange::platform_version,
     &BrowserProfile::platform_version},
    {"brand", &BrowserProfileChange::brand, nullptr},
    {"brand_version", &BrowserProfileChange::brand_version, &BrowserProfile::brand_version},
    {"timezone", &BrowserProfileChange::timezone, &BrowserProfile::timezone},
    {"lang", &BrowserProfileChange::lang, &BrowserProfile::lang},
    {"accept_lang", &BrowserProfileChange::accept_lang, &BrowserProfile::accept_lang},
    {"proxy_server", &BrowserProfileChange::proxy_server, &BrowserProfile::proxy_server}};

void check_texts(const BrowserProfileChange& change) {
  for (const TextField& field : kTextFields) {
    const auto text = filled(change.*field.wanted);
    if (!text || !has_control_character(*text)) continue;
    throw Failure(std::string("Fingerprint profile field '") + field.name +
                  "' must not contain control characters or newlines");
  }
}

void apply(const BrowserProfileChange& change, BrowserProfile& profile) {
  profile.name = trim(change.name);
  if (change.description) profile.description = trim(*change.description);
  if (change.seed) profile.seed = *change.seed == 0 ? new_seed() : *change.seed & kMostSeed;
  for (const TextField& field : kTextFields) {
    const auto& wanted = change.*field.wanted;
    if (wanted && field.stored) profile.*field.stored = filled(wanted);
  }
  if (const auto brand = filled(change.brand)) profile.brand = *brand;
  if (change.hardware_concurrency) profile.hardware_concurrency = change.hardware_concurrency;
  if (change.disable_spoofing) {
    profile.disable_spoofing = sanitize_disable_spoofing(*change.disable_spoofing);
  }
  profile.updated_at = rfc3339_now();
}

}  // namespace

std::string browser_profile_id(std::string_view text) {
  const auto is_white = [](std::string_view character) { return is_blank(character); };
  std::string id;
  for (const char32_t code : characters_of(trim(text))) {
    const char c = code < 128 ? to_lower(static_cast<char>(code)) : '\0';
    std::string character;
    append_utf8(character, code);
    if (is_letter_or_digit(c) || c == '-' || c == '_') {
      id += c;
    } else if (is_white(character) && !id.empty() && !id.ends_with('-')) {
      id += '-';
    }
  }
  const std::size_t begin = id.find_first_not_of("-_");
  if (begin == id.npos) return "profile-" + new_hex_id().substr(0, 8);
  return id.substr(begin, id.find_last_not_of("-_") + 1 - begin);
}

BrowserProfiles::BrowserProfiles(const std::filesystem::path& root)
    : directory_(root / "fingerprint-browser"),
      document_(directory_ / "profiles.json", {.mode = kOwnerOnly}) {}

std::vector<BrowserProfile> BrowserProfiles::list() {
  const auto known = document_.get();
  if (has_default(known->profiles)) return known->profiles;
  return document_.change([](Document& document) {
    if (!has_default(document.profiles)) {
      document.profiles.insert(document.profiles.begin(), default_profile());
    }
    return document.profiles;
  });
}

std::optional<BrowserProfile> BrowserProfiles::find(std::string_view id) {
  const auto all = list();
  const auto found = std::ranges::find(all, id, &BrowserProfile::id);
  return found == all.end() ? std::nullopt : std::optional(*found);
}

BrowserProfile BrowserProfiles::save(const BrowserProfileChange& change) {
  if (is_blank(change.name)) throw Failure("Profile name cannot be empty");
  check_texts(change);
  const std::string id = browser_profile_id(change.id.value_or(""));
  // Files and directories are called like it.
  constexpr std::size_t kLongestId = 128;
  if (id.size() > kLongestId) {
    throw Failure(fill_in("The id of a profile has at most {} characters", kLongestId));
  }
  return document_.change([&](Document& document) {
    auto& profiles = document.profiles;
    if (!has_default(profiles)) profiles.insert(profiles.begin(), default_profile());
    auto profile = std::ranges::find(profiles, id, &BrowserProfile::id);
    if (profile == profiles.end()) {
      profile = profiles.insert(profile, BrowserProfile{.id = id, .seed = new_seed()});
    }
    apply(change, *profile);
    if (profile->created_at.empty()) {
      profile->created_at = profile->updated_at;
      if (!profile->platform) profile->platform = "macos";
    }
    return *profile;
  });
}

void BrowserProfiles::remove(std::string_view id) {
  if (id == kDefaultBrowserProfile) {
    throw Failure("Cannot delete the built-in default profile");
  }
  document_.change([&](Document& document) {
    if (std::erase_if(document.profiles, [&](const auto& it) { return it.id == id; }) == 0) {
      throw Failure("Fingerprint profile not found: " + std::string(id));
    }
  });
}

std::filesystem::path BrowserProfiles::data_directory(std::string_view id) const {
  return directory_ / "profiles" / browser_profile_id(id);
}

std::optional<FileLock> BrowserProfiles::try_lock(std::string_view id) const {
  return or_os_error("", [&] {
    const std::filesystem::path file = data_directory(id).string() + ".lock";
    std::filesystem::create_directories(file.parent_path());
    return FileLock::try_acquire(file);
  });
}

}  // namespace brask
