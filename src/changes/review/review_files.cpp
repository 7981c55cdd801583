#include "changes/review/review_files.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/files/atomic_write_json.h"
#include "base/files/entries_in.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

void add_missing(SessionEdits& session, SessionEdits& found) {
  auto& known = session.operations;
  for (OperationRecord& it : found.operations) {
    if (std::ranges::count(known, it.operation_id, &OperationRecord::operation_id) > 0) continue;
    known.insert(std::ranges::upper_bound(known, it.time(), {}, &OperationRecord::time),
                 std::move(it));
  }
  session.updated_at_ms = std::max(session.updated_at_ms, found.updated_at_ms);
}

}  // namespace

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
  const auto stamp = json_file_stamp(index_path());
  if (stamp != stamp_) {
    // The index may not have these any more.
    for (const std::string& id : std::exchange(old_sessions_, {})) {
      index.sessions.erase(id);
      edits_.erase(edits_path(directory_, id));
    }
  }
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
  if (stamp != stamp_) {
    ReviewIndex now;
    stamp_ = read_whole(index_path(), now) ? stamp : std::nullopt;
    auto in_index = std::exchange(now.sessions, std::move(index.sessions));
    index = std::move(now);
    for (auto& [id, session] : in_index) {
      // An earlier version may have gone on with a session that has a file already.
      const auto [known, is_new] = index.sessions.try_emplace(id, std::move(session));
      if (!is_new) add_missing(known->second, session);
      old_sessions_.insert(id);
    }
  }
  return damaged;
}

void ReviewFiles::save(std::set<std::string> sessions, bool with_index) {
  with_index |= !old_sessions_.empty();
  sessions.insert(old_sessions_.begin(), old_sessions_.end());
  for (const std::string& id : old_sessions_) {
    const auto session = index.sessions.find(id);
    if (session == index.sessions.end()) continue;
    std::error_code error;  // of those that lie apart already, or are gone
    fs::create_directories(directory_ / "blobs/edits", error);
    for (const std::string& it : contents_of(session->second.operations)) {
      fs::create_hard_link(content_path(directory_, it), content_apart(directory_, it), error);
    }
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
  old_sessions_.clear();
}

}  // namespace brask
