#include "base/files/matching_files.h"

#include <dirent.h>
#include <glob.h>
#include <sys/stat.h>

#include "base/async/cancel.h"
#include "base/text/utf8_locale.h"

namespace brask {

namespace {

// The C library hands nothing on to those that it calls.
thread_local const std::function<bool()>* asked = nullptr;

// "*/../*/.." stands for more names than there is memory for.
constexpr std::size_t kMostFiles = 100'000;

// False when they are too many.
bool add_matching(const std::string& pattern, std::vector<std::filesystem::path>& files) {
  glob_t found = {};
  found.gl_opendir = [](const char* name) -> void* { return ::opendir(name); };
  found.gl_closedir = [](void* directory) { ::closedir(static_cast<DIR*>(directory)); };
  found.gl_readdir = [](void* directory) -> dirent* {
    const bool goes_on = !CancelToken::current().cancelled() && (*asked)();
    return goes_on ? ::readdir(static_cast<DIR*>(directory)) : nullptr;
  };
  found.gl_stat = ::stat;
  found.gl_lstat = ::lstat;
  constexpr int kFlags = GLOB_BRACE | GLOB_TILDE | GLOB_ALTDIRFUNC;
  const bool has_found = ::glob(pattern.c_str(), kFlags, nullptr, &found) == 0;
  const bool are_few = !has_found || files.size() + found.gl_pathc <= kMostFiles;
  if (has_found && are_few) {
    files.insert(files.end(), found.gl_pathv, found.gl_pathv + found.gl_pathc);
  }
  ::globfree(&found);
  throw_if_cancelled();
  return are_few;
}

}  // namespace

std::optional<std::vector<std::filesystem::path>> files_matching(
    const std::vector<std::string>& patterns, const std::function<bool()>& goes_on) {
  asked = &goes_on;
  std::vector<std::filesystem::path> files;
  for (const std::string& pattern : patterns) {
    if (!add_matching(pattern, files)) return std::nullopt;
    if (pattern.find_first_of("?[") != pattern.npos) {
      // To a shell without a language one character is one byte, to all others it may be several.
      const Utf8Locale locale;
      if (!add_matching(pattern, files)) return std::nullopt;
    }
    if (!goes_on()) return std::nullopt;
  }
  return files;
}

}  // namespace brask
