#include "base/files/made_again.h"

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>
#include <system_error>

namespace brask {

namespace fs = std::filesystem;

namespace {

bool has_file(const fs::path& folder, const char* name) {
  std::error_code error;
  return fs::is_regular_file(folder / name, error);
}

// By their first bytes: those of programs, libraries and objects, of archives of these, of classes
// for Java, and of what "gcov" reads. What an object depends on stands in a file of its own.
bool is_compiled(const fs::path& file) {
  constexpr std::string_view kBeginnings[] = {
      "\x7f"
      "ELF",
      "!<arch>\n", "\xca\xfe\xba\xbe", "oncg", "adcg"};
  std::error_code error;
  if (fs::symlink_status(file, error).type() != fs::file_type::regular) return false;
  if (file.extension() == ".d") return true;
  std::string begin(8, '\0');
  std::ifstream(file, std::ios::binary).read(begin.data(), 8);
  return std::ranges::any_of(kBeginnings, [&](auto it) { return begin.starts_with(it); });
}

}  // namespace

bool is_cache(const fs::path& folder) {
  const fs::path name = folder.filename();
  return name == "node_modules" || name == "__pycache__" || has_file(folder, "CACHEDIR.TAG");
}

bool is_marked_by_builds(const fs::path& folder) {
  return has_file(folder, "pyvenv.cfg") || has_file(folder, "CMakeCache.txt");
}

bool is_made_again(const fs::path& place) {
  constexpr std::string_view kOfBuilds[] = {
      "build",      "dist",     "target",     "obj",           "coverage",
      "vendor",     "Pods",     ".gradle",    ".next",         ".nuxt",
      ".turbo",     ".angular", ".dart_tool", ".parcel-cache", ".svelte-kit",
      ".vite",      "cache",    ".cache",     "tmp",           "bower_components",
      ".terraform", ".expo",    ".tox",       "DerivedData"};
  std::error_code error;
  if (!fs::is_directory(fs::symlink_status(place, error))) return is_compiled(place);
  if (fs::exists(place / ".git", error)) return false;  // such as a submodule
  return is_cache(place) || is_marked_by_builds(place) ||
         std::ranges::find(kOfBuilds, place.filename().native()) != std::end(kOfBuilds);
}

}  // namespace brask
