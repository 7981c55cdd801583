/*
 * Repairs the environment of the process, so that later code finds a home and a place for
 * temporary files. The storage roots are worked out once without HOME and once with it, and
 * comparing the two shows whether data were left at the places for those without a home. Where the
 * user database has no usable home either, a directory of our own at such a place has to do.
 */
#include "settings/missing_home.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <optional>

#include "base/failure.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

using std::filesystem::path;

// A variable that is set but empty counts as not set.
bool is_set(const char* name) {
  const char* const value = std::getenv(name);
  return value && *value;
}

// Nobody else can have put anything there.
bool is_own_directory(const path& directory) {
  // Since lstat doesn't follow links, a link of that name is refused even when it leads to a
  // directory of ours.
  struct stat it {};
  return ::lstat(directory.c_str(), &it) == 0 && S_ISDIR(it.st_mode) && it.st_uid == ::geteuid() &&
         (it.st_mode & S_IWOTH) == 0;
}

// Nothing when there is none in which we may write.
std::optional<path> home_in_user_database() {
  // The entry lies in static memory that a later lookup may overwrite, so the path is copied out
  // of it.
  const passwd* const account = ::getpwuid(::geteuid());
  if (!account || !account->pw_dir) return std::nullopt;
  const path home = account->pw_dir;
  if (!home.is_absolute() || ::access(home.c_str(), W_OK | X_OK) != 0) return std::nullopt;
  return home;
}

}  // namespace

void forget_lost_temporary_directory() {
  for (const char* const name : {"TMPDIR", "TMP", "TEMP", "TEMPDIR"}) {
    if (is_set(name) && ::access(std::getenv(name), W_OK | X_OK) != 0) ::unsetenv(name);
  }
}

void provide_home() {
  if (is_set("HOME")) return;
  // Has to be worked out before HOME is set below, because from_env then gives the places at home.
  const StorageRoots homeless = StorageRoots::from_env();
  const bool is_chosen = is_set("BRASK_DATA_DIR") || is_set("MARIVEX_USER_ROOT");
  if (const auto home = home_in_user_database()) {
    ::setenv("HOME", home->c_str(), 1);
    // What lies in a directory of somebody else isn't taken over: HOME is set and nothing else.
    // Roots that the user has chosen himself aren't tested for their owner.
    if (!is_chosen && !is_own_directory(homeless.user_root)) return;
    const StorageRoots usual = StorageRoots::from_env();
    const auto keep = [](const char* name, const path& before, const path& now) {
      // With an error code, exists answers false where it can't look, instead of throwing.
      std::error_code unknown;
      if (std::filesystem::exists(before, unknown) && !std::filesystem::exists(now, unknown)) {
        ::setenv(name, before.c_str(), 1);
      }
    };
    keep("MARIVEX_USER_ROOT", homeless.user_root, usual.user_root);
    keep("MARIVEX_HOME", homeless.product_home_dir, usual.product_home_dir);
    return;
  }
  if (is_chosen) return;
  ::mkdir(homeless.user_root.c_str(), S_IRWXU);
  // The result of mkdir doesn't matter, as the directory may be there from an earlier run. This
  // test decides, and it comes last so that it sees whatever is there now.
  if (!is_own_directory(homeless.user_root)) {
    throw Failure("There is no home directory, and others may write to " +
                  homeless.user_root.string() + ". Set HOME");
  }
}

}  // namespace brask
