// BrowserProfiles: the identities that browsers can take, each with cookies and sign-ins of its
// own.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_lock.h"
#include "base/files/saved_document.h"
#include "base/json/record.h"

namespace brask {

void list_what_sites_see(auto& f, auto& it) {
  f("platform", it.platform);
  f("platformVersion", it.platform_version);
  f("brand", it.brand);
  f("brandVersion", it.brand_version);
  f("hardwareConcurrency", it.hardware_concurrency);
  f("timezone", it.timezone);
  f("lang", it.lang);
  f("acceptLang", it.accept_lang);
  f("proxyServer", it.proxy_server);
  f("disableSpoofing", it.disable_spoofing);
}

struct BrowserProfile {
  std::string id;
  std::string name;
  std::string description;
  std::uint32_t seed = 0;  // of all that the browser makes up about itself
  std::optional<std::string> platform;
  std::optional<std::string> platform_version;
  std::string brand = "Chrome";
  std::optional<std::string> brand_version;
  std::optional<std::uint32_t> hardware_concurrency;
  std::optional<std::string> timezone;
  std::optional<std::string> lang;
  std::optional<std::string> accept_lang;
  std::optional<std::string> proxy_server;
  std::vector<std::string> disable_spoofing;
  std::string created_at;
  std::string updated_at;
  JsonObject others;  // of newer versions

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
    f("seed", it.seed, required);
    list_what_sites_see(f, it);
    f("createdAt", it.created_at, required);
    f("updatedAt", it.updated_at, required);
    f.others(it.others);
  }
};

// What to change of a profile, or how to make one: what is missing stays as it is.
struct BrowserProfileChange {
  std::optional<std::string> id;
  std::string name;
  std::optional<std::string> description;
  std::optional<std::uint32_t> seed;
  std::optional<std::string> platform;
  std::optional<std::string> platform_version;
  std::optional<std::string> brand;
  std::optional<std::string> brand_version;
  std::optional<std::uint32_t> hardware_concurrency;
  std::optional<std::string> timezone;
  std::optional<std::string> lang;
  std::optional<std::string> accept_lang;
  std::optional<std::string> proxy_server;
  std::optional<std::vector<std::string>> disable_spoofing;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name, required);
    f("description", it.description);
    f("seed", it.seed);
    list_what_sites_see(f, it);
  }
};

inline constexpr std::string_view kDefaultBrowserProfile = "agent-default";

// For any number of tasks and daemons. There always is the default profile.
class BrowserProfiles {
 public:
  // `root` is the directory for data of the user.
  explicit BrowserProfiles(const std::filesystem::path& root);

  // What throws here throws Failure.
  std::vector<BrowserProfile> list();
  std::optional<BrowserProfile> find(std::string_view id);
  BrowserProfile save(const BrowserProfileChange& change);
  // The default profile can't be removed.
  void remove(std::string_view id);

  // Where the browser keeps what belongs to a profile.
  std::filesystem::path data_directory(std::string_view id) const;
  // Keeps the browsers of all daemons away from there. Nothing while one runs. Throws Failure.
  std::optional<FileLock> try_lock(std::string_view id) const;

 private:
  struct Document {
    std::uint32_t version = 0;
    std::vector<BrowserProfile> profiles;

    static void fields(auto& f, auto& it) {
      f("version", it.version);
      f("profiles", it.profiles);
    }
  };

  const std::filesystem::path directory_;
  SavedDocument<Document> document_;
};

// Lower-case letters of ASCII, digits, "-" and "_". A new id when the text has none of them.
std::string browser_profile_id(std::string_view text);

}  // namespace brask
