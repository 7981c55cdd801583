// A damaged database costs what stood in it, and nothing that comes later: it is set aside, and a
// new one takes its place.
#pragma once

#include <filesystem>
#include <string>

#include "base/files/file_lock.h"
#include "base/sqlite/database.h"

namespace brask {

// Looks through the whole file if somebody has come upon damage in it, since that takes many
// seconds where there is much. Throws SqliteError when it is damaged.
void check_if_suspect(const std::filesystem::path& path);

// With the changes that wait beside it. Throws Failure.
void set_aside_database(const std::filesystem::path& path, const std::string& why);

// Lets `open` open the database at `path`, make its tables, and gives what that gives. For the
// first connection that a process has to it: those to a damaged one are of no use any more. What is
// damaged where `open` doesn't look is set aside the next time after somebody has come upon it.
template <class Open>
auto open_whole(const std::filesystem::path& path, const Open& open) {
  const auto try_to = [&] {
    check_if_suspect(path);
    return open();
  };
  try {
    return try_to();
  } catch (const SqliteError& error) {
    if (!error.damaged()) throw;
  }
  const auto alone = lock_directory(path.parent_path());
  try {
    return try_to();  // another process may have been quicker
  } catch (const SqliteError& error) {
    if (!error.damaged()) throw;
    set_aside_database(path, error.what());
  }
  return open();
}

}  // namespace brask
