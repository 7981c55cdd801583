// Kernels: the browser programs that there are for profiles, and which of them is in use.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/json/record.h"
#include "desktop/browsers/browser_settings.h"

namespace brask {

enum class KernelSource { bundled, managed_release, local_import };
constexpr auto words(KernelSource) {
  return std::array{"bundled", "managedRelease", "localImport"};
}

// The kernel of an engine that we have installed, as "active.json" tells. There its paths begin at
// the directory for data of the user, so that they hold when that has moved.
struct KernelManifest {
  std::string version;
  std::string tag;
  std::string executable_path;
  std::string install_dir;
  KernelSource source = KernelSource::managed_release;
  std::optional<std::string> source_url;
  std::optional<std::string> sha256;
  std::string installed_at;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("tag", it.tag, required);
    f("executablePath", it.executable_path, required);
    f("installDir", it.install_dir, required);
    f("source", it.source, required);
    f("sourceUrl", it.source_url);
    f("sha256", it.sha256);
    f("installedAt", it.installed_at, required);
  }
};

struct BrowserKernel {
  std::filesystem::path executable;
  std::string version;
  KernelSource source = KernelSource::local_import;
  BrowserEngineKind engine = BrowserEngineKind::chromium;
};

// The directory below the user's data in which we install kernels of an engine.
std::filesystem::path kernel_root(const std::filesystem::path& data, BrowserEngineKind engine);

// The engine of a browser that the user has, told by the names of files: of the path itself, of
// what it leads to, or somewhere in that directory.
std::optional<BrowserEngineKind> detect_browser_engine(const std::filesystem::path& path);
// The program of a browser that lies in a directory; the path itself if it is a file, whatever its
// name.
std::optional<std::filesystem::path> find_browser_executable(const std::filesystem::path& path,
                                                             BrowserEngineKind engine);
// Where the browser is, without links. But some programs, such as `snap`, go by the name that
// starts them: a link whose file has another name stays.
std::filesystem::path lasting_path(const std::filesystem::path& executable);

// Nothing when the program isn't there any more.
std::optional<KernelManifest> load_kernel_manifest(const std::filesystem::path& data,
                                                   BrowserEngineKind engine);
void save_kernel_manifest(const std::filesystem::path& data, BrowserEngineKind engine,
                          const KernelManifest& manifest);

// The kernel that `engine` stands for with these settings. Who has asked for Camoufox but has
// none gets a Chromium, if there is one.
std::optional<BrowserKernel> effective_kernel(const std::filesystem::path& data,
                                              BrowserEngineKind engine,
                                              const FingerprintBrowserConfig& settings);
// The Chromium that came with the application, or that an older version of it knew.
std::optional<BrowserKernel> fallback_chromium(const std::filesystem::path& data);

// Removes a directory in which we have installed a kernel, unless the user has chosen a browser
// that lies in there.
void remove_kernel(const std::filesystem::path& data, BrowserEngineKind engine,
                   const std::filesystem::path& directory,
                   const FingerprintBrowserConfig& settings);
// Removes all that we have installed for an engine; with `forget_older` also what an older version
// knew. Throws Failure.
void uninstall_kernel(const std::filesystem::path& data, BrowserEngineKind engine,
                      const FingerprintBrowserConfig& settings, bool forget_older);

// Whether removing the directory removes nothing but what lies below the root: no link leads there.
bool is_removable_below(const std::filesystem::path& directory, const std::filesystem::path& root);

}  // namespace brask
