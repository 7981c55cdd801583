#include "sessions/store/metadata_files.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/directory_tree.h"
#include "base/files/json_stamps.h"
#include "base/files/read_file.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

Failure failure(const std::string& what, const fs::path& path, const std::string& why) {
  return Failure("Failed to " + what + " '" + path.string() + "': " + why);
}

fs::path metadata_path(const fs::path& directory, const std::string& session_id) {
  return directory / session_id / "metadata.json";
}

std::uint64_t count_turn_files(const fs::path& turns) {
  std::uint64_t count = 0;
  std::error_code error;
  for (fs::directory_iterator entry(turns, error), end; !error && entry != end;
       entry.increment(error)) {
    if (parse_turn_file_index(entry->path())) ++count;
  }
  return count;
}

// On a line of its own, two levels down.
std::string indented(const std::string& text) {
  std::string lines = "\n    ";
  for (const char c : text) {
    lines += c;
    if (c == '\n') lines += "    ";
  }
  return lines;
}

// Directories of sessions that are being deleted. Nobody may find them any more.
constexpr std::string_view kDeleted = ".deleted-";

}  // namespace

bool latest_first(const SessionMetadata& a, const SessionMetadata& b) {
  return a.last_active_at != b.last_active_at ? a.last_active_at > b.last_active_at
                                              : a.session_id < b.session_id;
}

MetadataFiles::Lock MetadataFiles::lock(const fs::path& directory) const {
  // Other programs know the lock as ".index.lock".
  return {writing_.lock(directory), lock_json_file(directory / ".index")};
}

std::optional<SessionMetadata> MetadataFiles::read(const fs::path& directory,
                                                   const std::string& session_id) const {
  const fs::path path = metadata_path(directory, session_id);
  std::optional<std::string> text;
  try {
    text = read_file(path);
  } catch (const std::system_error& error) {
    throw failure("read session metadata", path, error.code().message());
  }
  if (!text) return std::nullopt;
  try {
    SessionMetadata session = parse_record<StoredSessionMetadataFile>(*text).session;
    validate_session_id(session.session_id);
    session.normalize();
    // Its first turn may have been written, and the daemon gone before this file followed.
    if (session.is_unpublished_draft()) {
      session.turn_count = count_turn_files(session_turns_dir(directory, session_id));
    }
    return session;
  } catch (const JsonError& error) {
    throw failure("parse session metadata", path, error.what());
  }
}

std::vector<MetadataFiles::Known> MetadataFiles::list(const fs::path& directory) const {
  constexpr std::uint64_t kMostKept = 32 * 1024;  // of a file; larger ones are read each time
  std::shared_ptr<const Listing> before;
  {
    const auto listings = listings_.lock();
    if (const auto* known = listings->find(directory)) before = *known;
  }
  auto now = std::make_shared<Listing>();
  if (before) now->reserve(before->size());
  std::vector<Known> sessions;
  const JsonStamps stamps(directory);
  const auto look_at = [&](const std::string& name) {
    const auto stamp = stamps.of(name + "/metadata.json");
    if (!stamp) return;
    Known known{*stamp, nullptr};
    if (before) {
      const auto found = before->find(name);
      if (found != before->end() && found->second.stamp == *stamp) known = found->second;
    }
    const bool has_begun = known.session && known.session->is_unpublished_draft() &&
                           count_turn_files(session_turns_dir(directory, name)) > 0;
    if (!known.session || has_begun) {
      auto stored = read(directory, name);
      if (!stored) return;
      known = {*stamp, std::make_shared<const SessionMetadata>(*std::move(stored))};
    }
    if (stamp->length <= kMostKept) now->emplace(name, known);
    sessions.push_back(std::move(known));
  };
  const bool listed = list_directory(directory, [&](std::string_view name, bool) {
    if (!is_utf8(name) || is_collab_session_id(name) || name.starts_with(kDeleted)) return;
    try {
      look_at(std::string(name));
    } catch (const Failure& failure) {
      log_warning("sessions", failure.what());
    }
  });
  if (!listed && errno != ENOENT) {
    throw failure("read sessions directory", directory, std::generic_category().message(errno));
  }
  if (!now->empty()) listings_.lock()->put(directory, std::move(now));
  return sessions;
}

std::vector<SessionRecord> MetadataFiles::read_all(const fs::path& directory) const {
  std::vector<SessionRecord> sessions;
  for (Known& known : list(directory)) sessions.push_back(std::move(known.session));
  if (!sessions.empty() && !json_file_stamp(directory / "index.json")) {
    // Somebody is writing it, or was when his process died.
    const auto free = FileLock::try_acquire(directory / ".index.lock");
    if (free && !json_file_stamp(directory / "index.json")) write_index(directory);
  }
  return sessions;
}

void MetadataFiles::write(const fs::path& directory,
                          std::span<const SessionMetadata> sessions) const {
  std::error_code ignored;
  fs::remove(directory / "index.json", ignored);
  for (const SessionMetadata& session : sessions) {
    StoredSessionMetadataFile file{.session = session};
    if (is_internal_session_id(session.session_id)) {
      file.session.session_kind = SessionKind::subagent;
    }
    // The file has a version of its own.
    file.session.others.erase("schema_version");
    file.session.others.erase("schemaVersion");
    atomic_write_json(metadata_path(directory, session.session_id), to_json(file));
  }
  write_index(directory);
}

void MetadataFiles::remove(const fs::path& directory, std::span<const std::string> ids) const {
  std::error_code error;
  fs::remove(directory / "index.json", error);
  for (const std::string& id : ids) {
    fs::rename(directory / id, directory / (std::string(kDeleted) + new_hex_id()), error);
    if (error && error != std::errc::no_such_file_or_directory) {
      throw failure("remove session directory", directory / id, error.message());
    }
  }
  write_index(directory);
}

void MetadataFiles::sweep(const fs::path& directory) const {
  const FileLock alone = FileLock::acquire(directory / ".deleting.lock");
  std::vector<fs::path> deleted;
  list_directory(directory, [&](std::string_view name, bool) {
    if (name.starts_with(kDeleted)) deleted.push_back(directory / name);
  });
  for (const fs::path& session : deleted) {
    std::error_code error;
    fs::remove_all(session, error);
    if (error) throw failure("remove session directory", session, error.message());
  }
}

// Comes after every change of a session, so it must be quick with thousands of them.
void MetadataFiles::write_index(const fs::path& directory) const {
  auto sessions = list(directory);
  const std::size_t files = sessions.size();
  std::erase_if(sessions, [](const Known& it) { return !it.session->published_in_history(); });
  std::ranges::sort(sessions, [](const Known& a, const Known& b) {
    return latest_first(*a.session, *b.session);
  });
  std::string index = fill_in(
      "{\n  \"metadata_file_count\": {},\n  \"schema_version\": {},\n"
      "  \"sessions\": [",
      files, kSessionFilesVersion);
  std::size_t size = index.size() + 100;
  for (const auto& [stamp, session, text] : sessions) {
    if (text->empty()) *text = indented(write_json_pretty(to_json(*session)));
    size += text->size() + 1;
  }
  index.reserve(size);
  const char* separator = "";
  for (const auto& [stamp, session, text] : sessions) {
    index.append(separator).append(*text);
    separator = ",";
  }
  index +=
      fill_in("{}],\n  \"updated_at\": {}\n}", sessions.empty() ? "" : "\n  ", unix_milliseconds());
  atomic_write_serialized(directory / "index.json", std::move(index), {.may_be_lost = true});
}

}  // namespace brask
