/*
 * Copies, moves, pastes and deletes files and directories. A file, or a directory with a new name,
 * is written under a temporary name beside its destination and renamed when it is whole. copy_path
 * merges into a directory that is there, while paste_paths looks for a free name and renames the
 * source if it can, or copies it if it can't. Before a copied source is deleted, the disks must
 * have the copy. Inner functions partly pass on error codes, because a taken name has to be told
 * apart from other errors; callers get a Failure.
 */
#include "workspaces/files/copy_tree.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <system_error>

#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/alike_name.h"
#include "base/files/copy_file.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/rename.h"
#include "base/files/unfinished_path.h"
#include "base/files/wait_for_disks.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "workspaces/files/directory_listing.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

Failure failure(const char* text, const fs::path& path, const std::error_code& error) {
  return Failure(fill_in(text, path.string(), os_error(error)));
}

fs::path canonical(const fs::path& path, const char* text) {
  return or_os_error(fill_in(text, path.string()), [&] { return fs::canonical(path); });
}

// The destination may not exist yet, so its directory is resolved and the name added. One that
// exists is resolved itself, since it may be a link back into the source. Copying /a to /a/b/c
// compares /a/b/c with /a and is refused; otherwise the copy would find its own output among what
// it has to copy.
void ensure_not_copying_into_itself(const fs::path& source, const fs::path& destination) {
  const fs::path from = canonical(source, "Failed to resolve source directory '{}'");
  fs::path to = canonical(destination.has_parent_path() ? destination.parent_path() : ".",
                          "Failed to resolve destination directory '{}'");
  if (fs::exists(destination)) {
    to = canonical(destination, "Failed to resolve destination '{}'");
  } else {
    to /= destination.filename();
  }
  if (is_within(to, from)) {
    throw Failure("Cannot copy a directory into itself");
  }
}

// The copy gets its name when it is whole, so that a full disk leaves no part of one, and costs no
// file that was there. Refuses anything but regular files, since the others may never end.
std::error_code copy_whole(const fs::path& source, const fs::path& destination, bool as_new) {
  // It lies beside the destination because a rename can't cross file systems, and the random part
  // keeps copies apart that run at the same time.
  UnfinishedPath copy(destination.parent_path() / (".brask-copy-" + new_hex_id() + ".tmp"));
  try {
    copy_file_like(source, copy.path());
    // With as_new a file that took the name in the meantime isn't replaced: the caller gets
    // file_exists and can go on to another name.
    if (as_new) {
      rename_to_new(copy.path(), destination);
    } else {
      // Whoever looks at dates has to see that the file is another one.
      fs::last_write_time(copy.path(), fs::file_time_type::clock::now());
      // The rename replaces the old file in one step, so a reader finds either the old contents or
      // the new.
      fs::rename(copy.path(), destination);
    }
    copy.finish();
    return {};
  } catch (const std::system_error& failure) {
    // fs::filesystem_error is a system_error too, so what fails in the calls above arrives here as
    // a code that callers can compare.
    return failure.code();
  }
}

// A free name gets a new file, and another regular file is replaced. What remains is refused:
// file_exists when both paths lead to the same file, also through a link, and invalid_argument
// when the destination is a directory or something else that isn't a regular file.
void copy_regular_file(const fs::path& source, const fs::path& destination) {
  throw_if_cancelled();
  std::error_code error;
  if (!fs::exists(destination, error)) {
    error = copy_whole(source, destination, true);
  } else if (fs::is_regular_file(destination, error) &&
             !fs::equivalent(source, destination, error) && !error) {
    // Replacing a file asks its directory only.
    if (::faccessat(AT_FDCWD, destination.c_str(), W_OK, AT_EACCESS) != 0) {
      error = std::error_code(errno, std::generic_category());
    }
    if (!error) error = copy_whole(source, destination, false);
  } else if (!error) {
    error = std::make_error_code(fs::is_regular_file(destination) ? std::errc::file_exists
                                                                  : std::errc::invalid_argument);
  }
  if (error) {
    throw Failure(fill_in("Failed to copy '{}' to '{}': {}", source.string(), destination.string(),
                          os_error(error)));
  }
}

void copy_link(const fs::path& source, const fs::path& destination) {
  std::error_code error;
  // Making a link never replaces what has the name, so an old link goes first. Anything else
  // stays, and the copying below fails.
  if (fs::is_symlink(fs::symlink_status(destination, error))) fs::remove(destination, error);
  or_os_error(fill_in("Failed to copy '{}' to '{}'", source.string(), destination.string()),
              [&] { fs::copy_symlink(source, destination); });
}

// A private directory has a private copy. False when there is something of that name.
bool make_directory_like(const fs::path& source, const fs::path& destination) {
  struct stat status = {};
  // The owner may do everything in the copy, whatever the source allows, since it still has to be
  // filled: 0555 becomes 0755, from which the umask takes its part.
  if (::stat(source.c_str(), &status) == 0 &&
      ::mkdir(destination.c_str(), (status.st_mode & 0777) | S_IRWXU) == 0) {
    return true;
  }
  // errno has to be read before another call can change it. A source that stat can't reach ends up
  // here as well.
  const std::error_code error(errno, std::generic_category());
  if (error == std::errc::file_exists) return false;
  throw failure("Failed to create directory '{}': {}", destination, error);
}

// Merges when the destination is there: entries that only the destination has are left alone.
void copy_directory_recursive(const fs::path& source, const fs::path& destination) {
  make_directory_like(source, destination);
  std::error_code error;
  fs::directory_iterator entry(source, error);
  for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
    const fs::path copy = destination / entry->path().filename();
    // Links have to be asked for first, because is_directory follows them. A link to a parent
    // directory would otherwise be copied as a directory, again and again.
    if (entry->is_symlink()) {
      copy_link(entry->path(), copy);
    } else if (entry->is_directory()) {
      copy_directory_recursive(entry->path(), own_place(destination, copy.filename()));
    } else {
      copy_regular_file(entry->path(), copy);
    }
  }
  // An error also ends the loop, so only this check tells it from the end of the directory.
  if (error) throw failure("Failed to read directory '{}': {}", source, error);
}

// After name_taken, paste tries the next name; after impossible, it copies to the same one.
enum class Move { done, name_taken, impossible };

// Within one file system nothing is copied.
Move move_to_new_name(const fs::path& source, const fs::path& destination) {
  try {
    rename_to_new(source, destination);
    return Move::done;
  } catch (const std::system_error& error) {
    // Whatever else fails counts as impossible, such as a destination on another file system, and
    // copying then shows whether there is a real obstacle.
    return error.code() == std::errc::file_exists ? Move::name_taken : Move::impossible;
  }
}

// The copy gets its name when all of it is there. False when somebody has taken that name.
bool copy_new_directory(const fs::path& source, const fs::path& destination) {
  const fs::path staged = destination.parent_path() / (".brask-copy-" + new_hex_id() + ".tmp");
  UnfinishedPath copy(staged);
  copy_directory_recursive(source, staged);
  try {
    rename_to_new(staged, destination);
  } catch (const std::system_error& error) {
    // Somebody was faster while the files were copied. This returns without finish(), since the
    // staged directory never got its name.
    if (error.code() == std::errc::file_exists) return false;
    throw failure("Failed to create directory '{}': {}", destination, error.code());
  }
  copy.finish();
  return true;
}

bool copy_to_new_name(const fs::path& source, const fs::path& destination, bool is_directory) {
  std::error_code error;
  // Asks about the name itself, so a link that leads nowhere counts as taken. This spares a
  // useless copy; whether the name is still free at the end is decided by the rename.
  if (fs::exists(fs::symlink_status(destination, error))) return false;
  if (is_directory) return copy_new_directory(source, destination);
  error = copy_whole(source, destination, true);
  if (error == std::errc::file_exists) return false;
  // No paths in the message, since paste_paths reports it together with the source.
  if (error) throw Failure(os_error(error));
  return true;
}

// Whether a link would lead elsewhere from another directory, or nowhere.
bool is_bound_to_its_place(const fs::path& source, const fs::path& directory) {
  std::error_code error;
  if (!fs::is_symlink(source, error)) return false;
  const fs::path target = fs::read_symlink(source, error);
  // An absolute target replaces the directory in this expression, so such a link can move freely.
  // A link /x/y/l to "../b" means /x/b, but from /z it would mean /b. If nothing is there,
  // equivalent gives false and the link counts as bound.
  return !fs::equivalent(directory / target, source, error);
}

// Gives why the source stays, if it does.
std::error_code remove_copied(const fs::path& source, const fs::path& copy) {
  // Has to come before the deletion: if it throws, the source is still there.
  save_for_good(copy.parent_path());
  std::error_code stays;
  fs::remove_all(source, stays);
  return stays;
}

// Gives the new path.
fs::path paste(const fs::path& source, const fs::path& directory, bool cut, bool is_directory) {
  std::error_code error;
  // Cutting something into the directory where it already is changes nothing, and paste_paths then
  // doesn't list it as moved.
  if (cut && fs::equivalent(source.parent_path(), directory, error)) return source;
  const fs::path wanted = named_on_disk(directory / source.filename());
  // The final name isn't known yet, and "?" stands in for it. With the source's own name, pasting
  // /x/a into /x would look like copying it into itself, though it should become "a (1)". Pasting
  // /a into /a or /a/b is still refused.
  if (is_directory) ensure_not_copying_into_itself(source, directory / "?");
  const bool moves = cut && !is_bound_to_its_place(source, directory);
  bool moved = false;
  // False must mean only that the name is taken, because it leads to the next number. Other errors
  // throw, or the search would never end.
  fs::path now = put_under_free_name(wanted, [&](const fs::path& place) {
    throw_if_cancelled();
    const Move move = moves ? move_to_new_name(source, place) : Move::impossible;
    moved = move == Move::done;
    return moved || (move == Move::impossible && copy_to_new_name(source, place, is_directory));
  });
  // A renamed source is gone already; only a copied one is left to remove.
  if (cut && !moved) remove_copied(source, now);
  return now;
}

}  // namespace

void save_for_good(const fs::path& directory) {
  or_os_error(fill_in("What was written to '{}' can't be saved for good", directory.string()),
              [&] { wait_for_disks({directory}); });
}

void copy_path(const fs::path& source, const fs::path& destination) {
  std::error_code error;
  // Follows links, so a link given as the source is copied as what it leads to, unlike the links
  // inside a directory.
  const auto status = fs::status(source, error);
  if (!fs::exists(status)) {
    if (!error) error = std::make_error_code(std::errc::no_such_file_or_directory);
    throw failure("Failed to inspect source '{}': {}", source, error);
  }
  // Has to come first: the check below resolves the parent directory and fails without one.
  ensure_parent_directory(destination);
  if (fs::is_directory(status)) {
    ensure_not_copying_into_itself(source, destination);
    const bool is_new = !fs::exists(fs::symlink_status(destination, error));
    // A new directory shows up whole. If it is there, or somebody makes it during the copying, the
    // files are merged into it one by one.
    if (!is_new || !copy_new_directory(source, destination)) {
      copy_directory_recursive(source, destination);
    }
  } else {
    copy_regular_file(source, destination);
  }
}

void move_to_other_disk(const fs::path& source, const fs::path& destination) {
  // copy_path would follow the link and copy what it names.
  if (fs::is_symlink(source)) {
    fs::copy_symlink(source, destination);
  } else {
    copy_path(source, destination);
  }
  // Reached only when the copying threw nothing. If the source can't be deleted, the copy stays as
  // well.
  if (const auto stays = remove_copied(source, destination)) {
    throw failure("Failed to delete '{}', which was copied: {}", source, stays);
  }
}

void delete_file(const fs::path& path) {
  std::error_code error;
  // Looks at the link itself, so that one leading nowhere can be deleted and one to a directory
  // isn't refused as a directory.
  const auto status = fs::symlink_status(path, error);
  if (status.type() == fs::file_type::not_found) {
    throw Failure(fill_in("File does not exist: '{}'", path.string()));
  }
  if (error) throw failure("Failed to inspect file '{}': {}", path, error);
  if (fs::is_directory(status)) {
    throw Failure(fill_in("Path is a directory; use delete_directory: '{}'", path.string()));
  }
  or_os_error(fill_in("Failed to delete file '{}'", path.string()), [&] { fs::remove(path); });
}

void delete_directory(fs::path path, bool recursive) {
  // With "/" or "/." behind it a link would stand for the directory that it names.
  path = path.lexically_normal();
  while (!path.has_filename() && path.has_relative_path()) path = path.parent_path();
  check_directory(path);
  // Without recursive, a directory that isn't empty makes this fail and stays.
  or_os_error(fill_in("Failed to delete directory '{}'", path.string()),
              [&] { recursive ? fs::remove_all(path) : fs::remove(path); });
}

PasteResult paste_paths(const std::vector<fs::path>& sources, const fs::path& directory, bool cut) {
  std::error_code ignored;
  const auto target = fs::status(directory, ignored);
  if (!fs::exists(target)) {
    throw Failure(fill_in("Target directory does not exist: '{}'", directory.string()));
  }
  if (!fs::is_directory(target)) {
    throw Failure(fill_in("Target path is not a directory: '{}'", directory.string()));
  }
  PasteResult result;
  for (const fs::path& source : sources) {
    // A Failure goes into the result with its source, and the other sources still get their turn.
    try {
      const auto status = fs::status(source, ignored);
      if (!fs::exists(status)) throw Failure("Source file does not exist");
      const fs::path name = source.filename();
      // Such a path ends without a name that the copy could take, as "folder/" or "folder/.." do.
      if (name.empty() || name == "." || name == "..") {
        throw Failure("Failed to determine file name");
      }
      const fs::path now = paste(source, directory, cut, fs::is_directory(status));
      if (cut && now != source) result.moved.emplace_back(source, now);
      ++result.success_count;
      if (fs::is_directory(status)) ++result.directory_count;
    } catch (const Failure& failure) {
      result.failed_files.push_back({to_utf8(source.native()), failure.what()});
    }
  }
  // Copies wait for the disks once, all together. For a cut source that had to be copied,
  // remove_copied has already waited.
  if (!cut && result.success_count > 0) save_for_good(directory);
  return result;
}

fs::path put_under_free_name(const fs::path& wanted,
                             const std::function<bool(const fs::path&)>& put) {
  fs::path place = wanted;
  for (int number = 1; !put(place); ++number) {
    // Built from the wanted name each time, so the numbers don't pile up as in "notes (1)
    // (2).txt". Only the last extension stays behind the number: "a.tar.gz" becomes "a.tar
    // (1).gz", and ".profile" becomes ".profile (1)".
    place.replace_filename(wanted.stem().native() + " (" + std::to_string(number) + ")" +
                           wanted.extension().native());
  }
  return place;
}

}  // namespace brask
