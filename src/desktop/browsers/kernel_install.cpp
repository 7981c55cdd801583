#include "desktop/browsers/kernel_install.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fstream>

#include "base/crypto/random.h"
#include "base/files/archives/unpack.h"
#include "base/files/unfinished_path.h"
#include "base/log/log.h"
#include "base/net/download.h"
#include "base/net/http_status.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "settings/config/language.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Whose builds are installed. No account can have the name in front: who ships the application sets
// whom it trusts.
constexpr std::string_view repository_of(BrowserEngineKind engine) {
  return engine == BrowserEngineKind::camoufox ? "brask.example/camoucat"
                                               : "brask.example/fingerprint-chromium";
}

bool is_for_processor(std::string_view name, std::string_view processor) {
  if (processor == "x86_64") return contains_any(name, {"x86_64", "x64", "amd64"});
  return processor == "aarch64" && contains_any(name, {"arm64", "aarch64"});
}

bool is_camoufox_package(std::string_view name, bool is_for_mac) {
  const bool names_mac = contains_any(name, {"mac.", "macos"});
  const bool names_linux = contains_any(name, {"lin.", "linux"});
  return names_mac == is_for_mac && names_linux != is_for_mac &&
         (name.starts_with("camoufox-") || name.starts_with("camoucat-")) &&
         name.ends_with(".zip") &&
         !contains_any(name, {"source", "sig", "sha256", "sha512", "checksum", "sums", "sbom",
                              "installer", "setup", "tar", ".json", ".txt", "dmg"}) &&
         !contains_any(name, {"android", "win"});
}

// How well a package fits the machine: 0 when it can't run there.
int fitness(std::string_view name, BrowserEngineKind engine, const HostMachine& machine) {
  const bool is_for_mac = machine.system == "macos";
  if (!is_for_mac && machine.system != "linux") return 0;
  const bool is_for_system = engine == BrowserEngineKind::camoufox
                                 ? is_camoufox_package(name, is_for_mac)
                                 : name.ends_with(is_for_mac ? "_macos.dmg" : "linux.tar.xz");
  if (!is_for_system) return 0;
  if (!is_for_mac) return is_for_processor(name, machine.processor) ? 2 : 0;
  // On a Mac one for the other processor is better than none: there may be a translator.
  const std::string_view other = machine.processor == "x86_64" ? "aarch64" : "x86_64";
  return is_for_processor(name, other) ? 1 : 2;
}

std::vector<Release> load_kernel_releases(const HttpClient& client, BrowserEngineKind engine) {
  const char* const api = std::getenv("BRASK_BROWSER_RELEASES_API");
  try {
    return load_releases(client, api && !is_blank(api) ? api : "https://api.github.com",
                         std::string(repository_of(engine)), 10);
  } catch (const ReleaseFeedError& error) {
    const std::string why = error.what();
    switch (error.kind) {
      using enum ReleaseFeedError::Kind;
      case no_reply:
        throw Failure("Failed to query GitHub Releases: " + why);
      case status:
        throw Failure("GitHub Releases API returned error: " + why);
      case unreadable:
        break;
    }
    throw Failure("Failed to parse GitHub Releases response: " + why);
  }
}

std::string text_of(const DownloadError& error) {
  const std::string why = error.what();
  switch (error.kind) {
    using enum DownloadError::Kind;
    case no_reply:
      return "Failed to download kernel archive: " + why;
    case status:
      return "Kernel download returned error: " + status_text(error.status);
    case interrupted:
      return "Download stream interrupted: " + why;
    case not_written:
      return why;
    default:
      return "The kernel archive isn't what its release says: " + why;
  }
}

// The events of one installation.
class Progress {
 public:
  Progress(const EventBus& events, std::string tag) : events_(events), tag_(std::move(tag)) {}

  void tell(std::string_view phase, const Wording& message, std::string_view about,
            std::optional<double> percent = {}) {
    tell(phase, fill_in(message.in(), about), percent);
  }
  void tell(std::string_view phase, const std::string& message,
            std::optional<double> percent = {}) {
    JsonObject event = {{"phase", phase}, {"downloadedBytes", done}, {"message", message}};
    if (!tag_.empty()) event.set("version", tag_);
    if (total.value_or(0) > 0) event.set("totalBytes", *total);
    if (percent) event.set("percent", *percent);
    events_.emit("fingerprint-browser:download-progress", std::move(event));
  }
  std::optional<double> percent() const {
    if (total.value_or(0) == 0) return std::nullopt;
    return std::min(100.0, 100.0 * static_cast<double>(done) / static_cast<double>(*total));
  }

  std::uint64_t done = 0;
  std::optional<std::uint64_t> total;

 private:
  const EventBus& events_;
  const std::string tag_;
};

Downloaded fetch(const HttpClient& client, const KernelPackage& package, const std::string& url,
                 const fs::path& file, Progress& progress) {
  constexpr Wording kDownloading = {"Downloading {}", "正在下载 {}", "正在下載 {}"};
  const ReleaseAsset& asset = package.asset;
  if (asset.size > 0) progress.total = asset.size;
  progress.tell("downloading", kDownloading, fill_in("{} ({})", asset.name, package.tag), 0);
  Download what{.url = url, .sha256 = asset.sha256()};
  // Without a digest nothing else tells a whole package from a part, or from another.
  if (!what.sha256 && asset.size > 0) what.size = asset.size;
  Deadline next = after(std::chrono::milliseconds(200));
  what.progress = [&](std::uint64_t done, std::optional<std::uint64_t> total) {
    progress.done = done;
    if (total) progress.total = total;
    if (Clock::now() < next) return;
    next = after(std::chrono::milliseconds(200));
    progress.tell("downloading", kDownloading, asset.name, progress.percent());
  };
  try {
    return download(client, what, file);
  } catch (const DownloadError& error) {
    throw Failure(text_of(error));
  }
}

void extract(const fs::path& archive, const fs::path& directory) {
  UnpackRules rules{.most_entries = 20000, .largest_file = 536870912, .largest_total = 1610612736};
  rules.permissions = [](mode_t mode) { return (mode & 0155) | 0600; };
  fs::create_directory(directory);
  unpack(archive, directory, rules);
}

// An archive that was packed on Windows doesn't tell which of its files are programs.
void allow_programs(const fs::path& directory) {
  for (const auto& entry : fs::recursive_directory_iterator(directory)) {
    if (!entry.is_regular_file() || entry.is_symlink()) continue;
    std::array<char, 4> first{};
    std::ifstream(entry.path(), std::ios::binary).read(first.data(), first.size());
    const std::string_view begin(first.data(), first.size());
    if (begin != "\177ELF" && !begin.starts_with("#!")) continue;
    fs::permissions(entry.path(), fs::perms(0111), fs::perm_options::add);
  }
}

bool may_run(const fs::path& program) { return ::access(program.c_str(), X_OK) == 0; }

}  // namespace

KernelPackage choose_kernel_package(const std::vector<Release>& releases, BrowserEngineKind engine,
                                    const HostMachine& machine) {
  for (const Release& release : releases) {
    if (release.draft) continue;
    const ReleaseAsset* found = nullptr;
    int best = 0;
    for (const ReleaseAsset& asset : release.assets) {
      const int fits = fitness(to_lower(asset.name), engine, machine);
      if (fits <= best) continue;
      found = &asset;
      best = fits;
    }
    if (found) return {release.tag, *found};
  }
  throw Failure("No matching " + std::string(repository_of(engine)) +
                " release asset found for this OS");
}

std::string apply_mirror_prefix(const std::string& given,
                                const std::optional<std::string>& mirror) {
  const auto url = encode_url(trim(given));
  if (!url) throw Failure("Invalid release asset URL: expected an https URL");
  const bool is_safe = url->starts_with("https://") || is_loopback_url(*url);
  if (!is_safe || !url_host(*url)) {
    throw Failure("Invalid release asset URL: only https URLs are allowed");
  }
  const std::string prefix(trim(mirror.value_or("")));
  if (prefix.empty()) return *url;
  const auto parts = split_url(prefix);
  if (!parts) throw Failure("Invalid downloadMirrorPrefix: expected an http(s) URL");
  if (parts->scheme != "https" && parts->scheme != "http") {
    throw Failure("Invalid downloadMirrorPrefix: only http(s) URLs are allowed");
  }
  return prefix + (prefix.ends_with('/') ? "" : "/") + *url;
}

void check_release_name(std::string_view name, const char* label) {
  const bool is_safe = !name.empty() && trim(name) == name && name.size() <= 128 &&
                       !name.starts_with('.') && !name.ends_with('.') &&
                       name.find_first_of("/\\:") == name.npos && !has_control_character(name);
  if (!is_safe) {
    throw Failure(std::string("Invalid ") + label + ": contains unsafe path characters");
  }
}

namespace {

// Without a digest only the way here tells whose program it is.
void check_package(const ReleaseAsset& asset, const std::string& url) {
  const std::string name = to_lower(asset.name);
  if (!name.ends_with(".zip") && !name.ends_with(".tar.xz")) {
    throw Failure("Unsupported archive format for automated extraction: " + asset.name +
                  ". Please extract manually and use local import.");
  }
  if (!asset.sha256() && !to_lower(url).starts_with("https://") && !is_loopback_url(url)) {
    throw Failure("The release names no digest of its package, so it isn't downloaded over http");
  }
}

// Puts a kernel in the place of another one, which goes to `replaced`.
void put_in_place(const fs::path& kernel, const fs::path& target, const fs::path& replaced) {
  const fs::file_status before = fs::symlink_status(target);
  if (fs::is_symlink(before)) {
    throw Failure("Refusing to overwrite symlink/reparse point at " + target.string());
  }
  if (fs::exists(before)) {
    if (!is_removable_below(target, target.parent_path())) {
      throw Failure("Refusing to overwrite unconfined target directory: " + target.string());
    }
    fs::rename(target, replaced);
  }
  std::error_code error;
  fs::rename(kernel, target, error);
  if (!error) return;
  if (fs::exists(before)) fs::rename(replaced, target);
  throw Failure(os_error(error));
}

}  // namespace

KernelManifest install_newest_kernel(const fs::path& data, BrowserEngineKind engine,
                                     const std::optional<std::string>& mirror,
                                     const EventBus& events,
                                     const std::function<void()>& stop_browsers,
                                     const std::function<void()>& switch_on) {
  const HttpClient client({.user_agent = "brask-desktop-fingerprint-browser/1.0",
                           .connect_timeout = std::chrono::seconds(20),
                           .read_timeout = std::chrono::seconds(60)});
  constexpr Wording kResolving = {"Looking for the newest version of {}...",
                                  "正在查询 {} 最新版本...", "正在查詢 {} 最新版本..."},
                    kExtracting = {"Downloaded; unpacking the kernel...",
                                   "下载完成，正在解压内核...", "下載完成，正在解壓縮核心..."},
                    kCompleted = {"The browser kernel {} is installed",
                                  "指纹浏览器内核 {} 安装完成", "指紋瀏覽器核心 {} 安裝完成"};
  Progress(events, "").tell("resolving", kResolving, repository_of(engine));
  const KernelPackage package = choose_kernel_package(load_kernel_releases(client, engine), engine);
  check_release_name(package.tag, "release tag");
  check_release_name(package.asset.name, "release asset name");
  const std::string url = apply_mirror_prefix(package.asset.url, mirror);
  const fs::path root = kernel_root(data, engine);
  Progress progress(events, package.tag);
  try {
    check_package(package.asset, url);
    remove_leftovers(root, ".staging-");
    const UnfinishedPath staging(root / (".staging-" + new_hex_id()));
    fs::create_directories(staging.path());
    const fs::path archive = staging.path() / package.asset.name;
    const Downloaded got = fetch(client, package, url, archive, progress);
    progress.done = got.size;
    progress.tell("extracting", kExtracting.in(), 100);
    const fs::path extracted = staging.path() / "extracted";
    extract(archive, extracted);
    const auto executable = find_browser_executable(extracted, engine);
    if (!executable) {
      throw Failure(engine == BrowserEngineKind::chromium
                        ? "Extracted archive did not contain a recognizable Chromium executable"
                        : "Extracted archive did not contain a recognizable Camoufox executable "
                          "(`camoufox.exe` / `firefox.exe`)");
    }
    if (!may_run(*executable)) allow_programs(extracted);
    if (!may_run(*executable)) {
      throw Failure("The browser in the package is no program that can run on this machine");
    }

    stop_browsers();
    const fs::path target = root / package.tag;
    put_in_place(extracted, target, staging.path() / "replaced");
    const KernelManifest manifest{
        .version = package.tag,
        .tag = package.tag,
        .executable_path = to_utf8((target / executable->lexically_relative(extracted)).native()),
        .install_dir = to_utf8(target.native()),
        .source_url = url,
        .sha256 = got.sha256,
        .installed_at = rfc3339_now()};
    save_kernel_manifest(data, engine, manifest);
    switch_on();
    progress.tell("completed", kCompleted, package.tag, 100);
    log(LogLevel::info, "browsers",
        fill_in("Installed {} {} at {}", to_word(engine), manifest.version,
                manifest.executable_path));
    return manifest;
  } catch (const std::exception& error) {
    const auto* const refused = dynamic_cast<const std::system_error*>(&error);
    const std::string why = refused ? os_error(refused->code()) : error.what();
    progress.done = 0;
    progress.total.reset();
    progress.tell("error", why);
    throw Failure(why);
  }
}

}  // namespace brask
