#include "desktop/browsers/kernels.h"

#include <algorithm>
#include <deque>
#include <initializer_list>
#include <system_error>

#include "base/async/cancel.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"

template struct brask::RecordCode<brask::KernelManifest>;

namespace brask {

namespace {

namespace fs = std::filesystem;
using Names = std::initializer_list<std::string_view>;

bool is_file(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

bool is_one_of(std::string_view name, Names names) {
  return std::ranges::any_of(names, [&](auto each) { return equal_ignoring_case(name, each); });
}

constexpr Names kCamoufoxNames = {"camoufox", "camoucat", "firefox"};
constexpr Names kChromiumNames = {"Chromium", "Google Chrome", "chrome", "brave"};

// What a file of that name is; more names count here than when we search for one.
std::optional<BrowserEngineKind> engine_of_name(std::string_view name) {
  for (const std::string_view end : {".exe", "-stable", "-beta", "-unstable", "-dev"}) {
    if (to_lower(name).ends_with(end)) name.remove_suffix(end.size());
  }
  if (is_one_of(name, kCamoufoxNames)) return BrowserEngineKind::camoufox;
  if (is_one_of(name, kChromiumNames) ||
      is_one_of(name, {"chromium-browser", "google-chrome", "googlechrome", "brave-browser"})) {
    return BrowserEngineKind::chromium;
  }
  return std::nullopt;
}

fs::path manifest_path(const fs::path& data, BrowserEngineKind engine) {
  return kernel_root(data, engine) / "active.json";
}

fs::path older_state_path(const fs::path& data) {
  return data / "fingerprint-browser" / "state.json";
}

std::optional<BrowserKernel> installed_kernel(const fs::path& data, BrowserEngineKind engine) {
  const auto manifest = load_kernel_manifest(data, engine);
  if (!manifest) return std::nullopt;
  return BrowserKernel{manifest->executable_path, manifest->version, manifest->source, engine};
}

std::optional<BrowserKernel> bundled_chromium() {
  std::error_code error;
  const fs::path here = fs::read_symlink("/proc/self/exe", error).parent_path();
  if (error) return std::nullopt;
  for (const fs::path& above : {here.parent_path(), here}) {
    for (const char* const place : {"resources/fingerprint-chromium", "fingerprint-chromium"}) {
      const auto found = find_browser_executable(above / place, BrowserEngineKind::chromium);
      if (!found) continue;
      const auto version = filled(readable_file(above / place / "version.txt"));
      return BrowserKernel{*found, version.value_or("bundled"), KernelSource::bundled};
    }
  }
  return std::nullopt;
}

}  // namespace

fs::path kernel_root(const fs::path& data, BrowserEngineKind engine) {
  const bool is_chromium = engine == BrowserEngineKind::chromium;
  return data / "runtimes" / (is_chromium ? "fingerprint-chromium" : "camoufox");
}

std::optional<BrowserEngineKind> detect_browser_engine(const fs::path& path) {
  if (is_file(path)) {
    std::error_code error;
    const auto engine = engine_of_name(path.filename().native());
    return engine ? engine : engine_of_name(fs::canonical(path, error).filename().native());
  }
  for (const auto engine : {BrowserEngineKind::camoufox, BrowserEngineKind::chromium}) {
    if (find_browser_executable(path, engine)) return engine;
  }
  return std::nullopt;
}

std::optional<fs::path> find_browser_executable(const fs::path& path, BrowserEngineKind engine) {
  constexpr int kDeepest = 4;
  const Names names = engine == BrowserEngineKind::camoufox ? kCamoufoxNames : kChromiumNames;
  if (is_file(path)) return path;
  std::deque<std::pair<fs::path, int>> directories = {{path, 0}};
  for (; !directories.empty(); directories.pop_front()) {
    const auto [directory, depth] = directories.front();
    for (const fs::path& entry : entries_in(directory)) {
      throw_if_cancelled();  // a whole disk may lie below
      std::error_code unknown;
      if (is_file(entry)) {
        if (is_one_of(entry.filename().native(), names)) return entry;
      } else if (depth < kDeepest && fs::is_directory(entry, unknown)) {
        directories.emplace_back(entry, depth + 1);
      }
    }
  }
  return std::nullopt;
}

fs::path lasting_path(const fs::path& executable) {
  std::error_code error;
  const fs::path real = fs::canonical(executable, error);
  if (!error && real.filename() == executable.filename()) return real;
  const fs::path directory = fs::canonical(fs::absolute(executable).parent_path(), error);
  return error ? executable : directory / executable.filename();
}

std::optional<KernelManifest> load_kernel_manifest(const fs::path& data, BrowserEngineKind engine) {
  try {
    auto manifest = read_json_file<KernelManifest>(manifest_path(data, engine));
    if (!manifest) return std::nullopt;
    const fs::path directory = manifest->install_dir, program = manifest->executable_path;
    // Older versions have noted where the data directory was then.
    const fs::path moved = kernel_root(data, engine) / directory.filename();
    for (const auto& [place, file] :
         {std::pair(data / directory, data / program),
          std::pair(moved, moved / program.lexically_relative(directory))}) {
      if (!is_file(file)) continue;
      manifest->install_dir = to_utf8(place.native());
      manifest->executable_path = to_utf8(file.native());
      return manifest;
    }
  } catch (const Failure&) {
    // As if nothing were installed: whoever installs a kernel writes the file anew.
  }
  return std::nullopt;
}

void save_kernel_manifest(const fs::path& data, BrowserEngineKind engine,
                          const KernelManifest& manifest) {
  KernelManifest stored = manifest;
  for (std::string* const path : {&stored.install_dir, &stored.executable_path}) {
    *path = fs::path(*path).lexically_relative(data);
  }
  write_json_text(manifest_path(data, engine), write_record_pretty(stored));
}

std::optional<BrowserKernel> effective_kernel(const fs::path& data, BrowserEngineKind engine,
                                              const FingerprintBrowserConfig& settings) {
  if (const auto& custom = settings.custom_executable_path; custom && is_file(*custom)) {
    const BrowserEngineKind found = detect_browser_engine(*custom).value_or(settings.engine);
    if (found == engine) return BrowserKernel{*custom, "local", KernelSource::local_import, engine};
    log_warning("browsers", "Ignoring fingerprint browser custom executable '" + *custom +
                                "' detected as " + std::string(to_word(found)) + " while " +
                                std::string(to_word(engine)) + " is configured");
  }
  if (auto kernel = installed_kernel(data, engine)) return kernel;
  if (engine == BrowserEngineKind::chromium) return std::nullopt;
  if (auto kernel = installed_kernel(data, BrowserEngineKind::chromium)) return kernel;
  return fallback_chromium(data);
}

std::optional<BrowserKernel> fallback_chromium(const fs::path& data) {
  if (auto kernel = bundled_chromium()) return kernel;
  const Json state = readable_json(older_state_path(data));
  const auto path = trimmed_text(first_member(state, {"customExecutablePath", "executablePath"}));
  if (!path || !is_file(*path)) return std::nullopt;
  return BrowserKernel{*path, trimmed_text(state["kernelVersion"]).value_or("local")};
}

void remove_kernel(const fs::path& data, BrowserEngineKind engine, const fs::path& directory,
                   const FingerprintBrowserConfig& settings) {
  if (!is_removable_below(directory, kernel_root(data, engine))) return;
  std::error_code error;
  const auto& custom = settings.custom_executable_path;
  if (custom && is_within(*custom, fs::canonical(directory, error))) return;
  fs::remove_all(directory, error);
}

void uninstall_kernel(const fs::path& data, BrowserEngineKind engine,
                      const FingerprintBrowserConfig& settings, bool forget_older) {
  std::error_code error;
  for (const fs::path& directory : entries_in(kernel_root(data, engine))) {
    // Somebody may be unpacking another one right now.
    if (directory.filename().native().starts_with('.')) continue;
    remove_kernel(data, engine, directory, settings);
  }
  fs::remove(manifest_path(data, engine), error);
  if (error) throw Failure(os_error(error));
  if (forget_older) fs::remove(older_state_path(data), error);
}

bool is_removable_below(const fs::path& directory, const fs::path& root) {
  if (std::ranges::count(directory, "..") > 0) return false;
  std::error_code error;
  const fs::path real_root = fs::canonical(root, error);
  if (error || fs::is_symlink(root)) return false;
  const fs::path& base = is_within(directory, root) ? root : real_root;
  if (!is_within(directory, base)) return false;
  fs::path place = base;
  for (const fs::path& part : directory.lexically_relative(base)) {
    place /= part;
    if (!fs::is_directory(fs::symlink_status(place, error))) return false;
  }
  const fs::path real = fs::canonical(directory, error);
  return !error && real != real_root && is_within(real, real_root);
}

}  // namespace brask
