/*
 * Keeps the records of one workspace in memory in step with their JSON files. Reading compares the
 * stamp of each file with the one seen last and parses only what differs; saving notes the stamp
 * of what it has just written, so the next read doesn't parse it again. Edits that still lie
 * inside the index are carried over into a file per session by the next save.
 */
#include "changes/review/review_files.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/files/atomic_write_json.h"
#include "base/files/entries_in.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

fs::path ReviewFiles::edits_path(const fs::path& directory, const std::string& session_id) {
  return directory / "edits" / (readable_key(session_id) + ".json");
}

fs::path ReviewFiles::content_path(const fs::path& directory, const std::string& blob_id) {
  return directory / "blobs" / (blob_id + ".dat");
}

fs::path ReviewFiles::content_apart(const fs::path& directory, const std::string& blob_id) {
  return directory / "blobs/edits" / (blob_id + ".dat");
}

std::map<fs::path, std::string> ReviewFiles::read() {
  std::map<fs::path, std::string> damaged;
  // False means missing or damaged alike, and `value` is then as it was.
  const auto read_whole = [&]<class T>(const fs::path& path, T& value) {
    try {
      auto found = read_json_file<T>(path);
      if (found) value = *std::move(found);
      return found.has_value();
    } catch (const MalformedJsonFile& malformed) {
      damaged.emplace(path, malformed.what());
      return false;
    }
  };
  // Starts with all files known so far. One that is damaged skips the erase() below, so its
  // session drops out like that of a removed file.
  std::map<fs::path, Known> gone = edits_;
  for (const fs::path& it : entries_in(directory_ / "edits")) {
    const auto now = json_file_stamp(it);
    if (!now || it.extension() != ".json") continue;
    const auto known = edits_.find(it);
    if (known == edits_.end() || known->second.stamp != *now) {
      SessionEdits edits;
      if (!read_whole(it, edits)) continue;
      const std::string id = edits.session_id;
      edits_.insert_or_assign(it, Known{*now, id});
      index.sessions.insert_or_assign(id, std::move(edits));
    }
    gone.erase(it);
  }
  for (const auto& [path, known] : gone) {
    index.sessions.erase(known.session_id);
    edits_.erase(path);
  }
  const auto stamp = json_file_stamp(index_path());
  if (stamp != stamp_) {
    ReviewIndex now;
    // Without a stamp, a damaged index is written anew by the next save().
    stamp_ = read_whole(index_path(), now) ? stamp : std::nullopt;
    has_old_edits_ = !now.sessions.empty();
    for (const auto& [path, known] : edits_) {
      now.sessions.insert_or_assign(known.session_id,
                                    std::move(index.sessions.at(known.session_id)));
    }
    index = std::move(now);
  }
  return damaged;
}

void ReviewFiles::save(std::set<std::string> sessions, bool with_index) {
  // The index is written without sessions below, so each of them needs its own file first, or its
  // edits would be lost.
  if (has_old_edits_) {
    with_index = true;
    for (const auto& [id, session] : index.sessions) sessions.insert(id);
  }
  for (const std::string& id : sessions) {
    const fs::path path = edits_path(directory_, id);
    const auto session = index.sessions.find(id);
    if (session == index.sessions.end()) {
      std::error_code error;
      fs::remove(path, error);
      if (error) throw Failure("Can't remove " + path.string() + ": " + error.message());
      edits_.erase(path);
      continue;
    }
    write_json_file(path, session->second, {kOwnerOnly});
    edits_.insert_or_assign(path, Known{json_file_stamp(path).value(), id});
  }
  if (!with_index && stamp_) return;
  const ReviewIndex rest{.workspace_id = index.workspace_id,
                         .workspace_path = index.workspace_path,
                         .connection_id = index.connection_id};
  atomic_write_serialized(index_path(), write_record_pretty(rest), {kOwnerOnly});
  stamp_ = json_file_stamp(index_path());
  has_old_edits_ = false;
}

}  // namespace brask
