/*
 * Tells clients where a server is, by a small JSON file that the server writes at its start and
 * removes at its end. OwnStateFile keeps the exact text it wrote, and takes the file for its own
 * as long as the content is the same.
 */
#include "search/server/state_file.h"

#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/time/wall_clock.h"

namespace brask {
template struct RecordCode<search::DaemonStateFile>;
}  // namespace brask

namespace brask::search {

namespace fs = std::filesystem;

DaemonStateFile read_state_file(const fs::path& path) {
  const auto text = read_file(path);
  if (!text) throw std::system_error(ENOENT, std::generic_category(), path);
  return or_say("protocol error: invalid daemon state file",
                [&] { return parse_record<DaemonStateFile>(*text); });
}

// The path is made absolute, so a later change of the working directory doesn't matter.
OwnStateFile::OwnStateFile(fs::path path, const std::string& address)
    : path_(fs::absolute(path)),
      text_(write_record_pretty(
          DaemonStateFile{.addr = address,
                          .pid = static_cast<std::uint32_t>(::getpid()),
                          .updated_unix_secs = static_cast<std::uint64_t>(unix_seconds())})) {
  fs::create_directories(path_.parent_path());
  replace_file(path_, text_);
}

OwnStateFile::~OwnStateFile() {
  std::error_code ignored;  // then it names a process that is gone, which clients can tell
  if (is_there()) fs::remove(path_, ignored);
}

bool OwnStateFile::is_there() const try {
  // A missing file has no text and so compares unequal.
  return read_file(path_) == text_;
} catch (const std::system_error&) {
  // Otherwise a passing failure to read would end the server.
  return true;  // as far as anybody can tell, for now
}

}  // namespace brask::search
