#include "sessions/store/metadata_files.h"

#include <algorithm>
#include <system_error>

#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/log/log.h"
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

// Nothing when it has to be made anew.
std::optional<StoredSessionIndexFile> read_index(const fs::path& path) {
  try {
    auto index = read_json_file<StoredSessionIndexFile>(path);
    const bool sound = index && index->schema_version == kSessionFilesVersion &&
                       index->metadata_file_count >= index->sessions.size();
    return sound ? std::move(index) : std::nullopt;
  } catch (const Failure& failure) {
    log_warning("sessions", failure.what());
    return std::nullopt;
  }
}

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

std::vector<SessionMetadata> MetadataFiles::read_all(const fs::path& directory) const {
  std::vector<SessionMetadata> sessions;
  std::error_code error;
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code ignored;
    const std::string name = entry->path().filename();
    if (!entry->is_directory(ignored) || !is_utf8(name) || is_collab_session_id(name)) continue;
    try {
      if (auto session = read(directory, name)) sessions.push_back(*std::move(session));
    } catch (const Failure& failure) {
      log_warning("sessions", failure.what());
    }
  }
  if (error && error != std::errc::no_such_file_or_directory) {
    throw failure("read sessions directory", directory, error.message());
  }
  return sessions;
}

void MetadataFiles::write(const fs::path& directory, const SessionMetadata& session) const {
  StoredSessionMetadataFile file{.session = session};
  if (is_internal_session_id(session.session_id)) file.session.session_kind = SessionKind::subagent;
  // The file has a version of its own.
  file.session.others.erase("schema_version");
  file.session.others.erase("schemaVersion");

  const fs::path path = metadata_path(directory, session.session_id);
  const bool is_new = !json_file_stamp(path);
  atomic_write_json(path, to_json(file));
  update_index(directory, session.session_id, &session, is_new ? 1 : 0);
}

void MetadataFiles::remove(const fs::path& directory, const std::string& session_id) const {
  const bool had_file = json_file_stamp(metadata_path(directory, session_id)).has_value();
  std::error_code error;
  fs::remove_all(directory / session_id, error);
  if (error) throw failure("remove session directory", directory / session_id, error.message());
  update_index(directory, session_id, nullptr, had_file ? -1 : 0);
}

// Comes after the session itself has changed.
void MetadataFiles::update_index(const fs::path& directory, const std::string& session_id,
                                 const SessionMetadata* session, int added_files) const {
  const fs::path path = directory / "index.json";
  auto index = read_index(path);
  if (index) {
    std::erase_if(index->sessions, [&](const auto& it) { return it.session_id == session_id; });
    if (session && session->published_in_history()) index->sessions.push_back(*session);
    if (added_files > 0 || index->metadata_file_count > 0) {
      index->metadata_file_count += added_files;
    }
  }
  if (!index || index->metadata_file_count < index->sessions.size()) {
    index.emplace();
    index->sessions = read_all(directory);
    index->metadata_file_count = index->sessions.size();
    std::erase_if(index->sessions, [](const auto& it) { return !it.published_in_history(); });
  }
  std::ranges::sort(index->sessions, latest_first);
  index->updated_at = unix_milliseconds();
  atomic_write_json(path, to_json(*index));
}

}  // namespace brask
