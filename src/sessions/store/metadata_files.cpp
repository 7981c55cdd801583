/*
 * Keeps the metadata of each session in a file in its own directory, and beside these directories
 * an index.json that is derived from them. Writers remove the index, change the sessions and then
 * build the index anew, so a missing index shows that a change is under way or was broken off.
 * Listings are cached per directory: a seal tells whether one can be used whole, and file stamps
 * tell which of its entries can be reused when it can't. Removed sessions are only renamed at
 * first, and sweep deletes their files later.
 */
#include "sessions/store/metadata_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/directory_tree.h"
#include "base/files/entries_in.h"
#include "base/files/json_stamps.h"
#include "base/files/read_file.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/recover_metadata.h"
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
  return std::ranges::count_if(entries_in(turns), [](const fs::path& file) {
    return parse_turn_file_index(file).has_value();
  });
}

// A draft may have got its first turn from somebody who was gone before he could say so.
bool has_begun(const fs::path& directory, const std::string& name, const SessionMetadata& session) {
  // Only unpublished drafts pay for reading the turns directory; for others the first condition
  // settles it.
  return session.is_unpublished_draft() && count_turn_files(session_turns_dir(directory, name)) > 0;
}

// On a line of its own, two levels down.
std::string indented(const std::string& text) {
  // Begins with a line break, so that the text can follow "[" or "," directly: "{\n}" becomes "\n
  // {\n    }".
  std::string lines = "\n    ";
  for (const char c : text) {
    lines += c;
    if (c == '\n') lines += "    ";
  }
  return lines;
}

// Directories of sessions that are being deleted. Nobody may find them any more.
constexpr std::string_view kDeleted = ".deleted-";

constexpr std::string_view kUnfinished = ".unfinished-";
constexpr const char* kAlive = ".lock";

// An unfinished directory counts as removed once its lock can be taken, which means that its owner
// is gone. The lock is only tried here and is let go again at once.
std::vector<fs::path> directories_of_removed(const fs::path& directory) {
  std::vector<fs::path> removed;
  list_directory(directory, [&](std::string_view name, bool) {
    if (name.starts_with(kDeleted) ||
        (name.starts_with(kUnfinished) && FileLock::try_acquire(directory / name / kAlive))) {
      removed.push_back(directory / name);
    }
  });
  return removed;
}

fs::path made(const fs::path& directory) {
  fs::create_directories(directory);
  return directory;
}

}  // namespace

// Equal times are ordered by id, so that the order doesn't depend on how the sessions were listed.
bool latest_first(const SessionMetadata& a, const SessionMetadata& b) {
  return a.last_active_at != b.last_active_at ? a.last_active_at > b.last_active_at
                                              : a.session_id < b.session_id;
}

// The directory has to exist before the lock file in it can be taken. As long as alive_ holds that
// lock, directories_of_removed passes the directory over.
UnfinishedSessions::UnfinishedSessions(const fs::path& sessions)
    : directory(made(sessions / (std::string(kUnfinished) + new_hex_id()))),
      alive_(FileLock::acquire(directory / kAlive)) {}

// The body runs before alive_ is destroyed, so the lock is still held while the files go.
UnfinishedSessions::~UnfinishedSessions() {
  std::error_code ignored;
  fs::remove_all(directory, ignored);
}

// The elements in braces are evaluated from left to right: writing_ first, then the file lock.
// Whoever takes both has to keep this order, or two callers could wait for each other.
MetadataFiles::Lock MetadataFiles::lock(const fs::path& directory) const {
  // Other programs know the lock as ".index.lock".
  return {writing_.lock(directory), lock_json_file(directory / ".index")};
}

// A missing file gives nullopt and one that can't be read throws a Failure. Text that doesn't
// parse goes to recover_metadata, and what comes from there passes the same validation and
// normalizing.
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
  SessionMetadata session;
  try {
    session = parse_record<StoredSessionMetadataFile>(*text).session;
  } catch (const JsonError&) {
    session = recover_metadata(directory, session_id, *text);
  }
  validate_session_id(session.session_id);
  session.normalize();
  // Its first turn may have been written, and the daemon gone before this file followed.
  if (session.is_unpublished_draft()) {
    session.turn_count = count_turn_files(session_turns_dir(directory, session_id));
  }
  return session;
}

// The open descriptor is part of the check: while it is held, the inode of this index can't be
// given to a new file, so an equal inode number in holds() really means the same file. There is no
// seal without an index.
std::optional<MetadataFiles::Seal> MetadataFiles::Seal::of(const fs::path& directory) {
  Seal seal;
  std::error_code error;
  seal.changed_ = fs::last_write_time(directory, error);
  seal.index_ =
      Descriptor(::open((directory / "index.json").c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  return error || !seal.index_ ? std::nullopt : std::optional(std::move(seal));
}

bool MetadataFiles::Seal::holds(const fs::path& directory) const {
  struct stat then;
  struct stat now;
  std::error_code error;
  return ::fstat(index_.get(), &then) == 0 &&
         ::stat((directory / "index.json").c_str(), &now) == 0 && then.st_ino == now.st_ino &&
         then.st_dev == now.st_dev && fs::last_write_time(directory, error) == changed_;
}

// Hands out shared ownership, so a listing stays valid for its reader even when keep() replaces it
// meanwhile.
std::shared_ptr<const MetadataFiles::Listing> MetadataFiles::last(const fs::path& directory) const {
  const auto listings = listings_.lock();
  const auto* known = listings->find(directory);
  return known ? *known : nullptr;
}

// The last listing, if it still tells everything.
std::shared_ptr<const MetadataFiles::Listing> MetadataFiles::unchanged(
    const fs::path& directory) const {
  auto known = last(directory);
  if (!known || !known->seal || !known->seal->holds(directory)) return nullptr;
  // A first turn is written below the session's own directory, where the seal doesn't see it. A
  // single draft that has begun makes the whole listing stale.
  const auto begun = [&](const auto& it) {
    return has_begun(directory, it.first, *it.second.session);
  };
  return std::ranges::any_of(known->sessions, begun) ? nullptr : known;
}

void MetadataFiles::keep(const fs::path& directory, Sessions sessions,
                         std::optional<Seal> seal) const {
  constexpr std::uint64_t kMostKept = 32 * 1024;  // of a file; larger ones are read each time
  const auto is_large = [](const auto& it) { return it.second.stamp.length > kMostKept; };
  // Without its large sessions the listing is no longer complete, so it must not pass for
  // unchanged. It still serves look_at, which then reads just the ones left out.
  if (std::erase_if(sessions, is_large) > 0) seal.reset();
  if (sessions.empty()) return;
  listings_.lock()->put(directory,
                        std::make_shared<const Listing>(std::move(sessions), std::move(seal)));
}

void MetadataFiles::look_at(const fs::path& directory, const Names& names, const Sessions& before,
                            Sessions& now) const {
  const JsonStamps stamps(directory);
  for (const std::string& name : names) {
    try {
      // Erased first, so a session whose file is gone or can't be read drops out of `now` instead
      // of staying with its old data.
      now.erase(name);
      // The stamp is taken before the file is read. If the file changes in between, the new
      // content is kept under the old stamp and is read again next time; the other way round the
      // change would go unnoticed.
      const auto stamp = stamps.of(name + "/metadata.json");
      if (!stamp) continue;
      const auto known = before.find(name);
      if (known != before.end() && known->second.stamp == *stamp &&
          !has_begun(directory, name, *known->second.session)) {
        now.insert(*known);
      } else if (auto stored = read(directory, name)) {
        now.emplace(name,
                    Known{*stamp, std::make_shared<const SessionMetadata>(*std::move(stored))});
      }
    } catch (const Failure& failure) {
      // One unreadable session is logged and left out, and the others are still listed.
      log_warning("sessions", failure.what());
    }
  }
}

MetadataFiles::Sessions MetadataFiles::list(const fs::path& directory) const {
  Names names;
  const bool listed = list_directory(directory, [&](std::string_view name, bool) {
    if (!is_utf8(name) || is_collab_session_id(name) || name.starts_with(kDeleted)) return;
    names.emplace_hint(names.end(), name);
  });
  // A directory that doesn't exist counts as one without sessions.
  if (!listed && errno != ENOENT) {
    throw failure("read sessions directory", directory, std::generic_category().message(errno));
  }
  // Even a listing whose seal is broken is of use here, since look_at compares each stamp before
  // it reuses an entry.
  auto before = last(directory);
  if (!before) before = std::make_shared<const Listing>();
  Sessions sessions;
  sessions.reserve(names.size());
  look_at(directory, names, before->sessions, sessions);
  return sessions;
}

// With `before` only what has changed since is looked at.
MetadataFiles::Sessions MetadataFiles::list_changed(const fs::path& directory,
                                                    const Listing* before,
                                                    const Names& changed) const {
  if (!before) return list(directory);
  // Entries outside `changed` are taken over unseen, so `before` has to come from unchanged(), not
  // from last().
  Sessions sessions = before->sessions;
  look_at(directory, changed, before->sessions, sessions);
  return sessions;
}

std::vector<SessionRecord> MetadataFiles::read_all(const fs::path& directory) const {
  std::vector<SessionRecord> records;
  const auto take = [&](const Sessions& sessions) {
    records.reserve(sessions.size());
    for (const auto& [name, known] : sessions) records.push_back(known.session);
  };
  if (const auto known = unchanged(directory)) {
    take(known->sessions);
    return records;
  }
  // Sealed before listing and checked after it, so that a change during the listing is noticed.
  // The listing is then kept without a seal.
  auto seal = Seal::of(directory);
  Sessions sessions = list(directory);
  take(sessions);
  if (seal && !seal->holds(directory)) seal.reset();  // somebody has changed them meanwhile
  keep(directory, std::move(sessions), std::move(seal));
  if (!records.empty() && !json_file_stamp(directory / "index.json")) {
    // Somebody is writing it, or was when his process died.
    std::optional<FileLock> free;
    attempt<std::system_error>("sessions", "", [&] {
      free = FileLock::try_acquire(directory / ".index.lock");
    });  // which fails where nothing can be written
    // The index is looked for again under the lock, as a writer may have finished since the first
    // look. The sessions are listed again too, because those above were read without the lock.
    if (free && !json_file_stamp(directory / "index.json")) write_index(directory, list(directory));
  }
  return records;
}

void MetadataFiles::write(const fs::path& directory,
                          std::span<const SessionMetadata> sessions) const {
  // Has to come before the index is removed, which breaks the seal; afterwards each write would
  // have to look at all sessions. The lock has to be held throughout, since read_all takes a
  // missing index with a free lock for one left by a dead writer.
  const auto before = unchanged(directory);
  Names changed;
  std::error_code ignored;
  // If a write below throws, the index stays missing, and read_all makes a new one.
  fs::remove(directory / "index.json", ignored);
  for (const SessionMetadata& session : sessions) {
    StoredSessionMetadataFile file{.session = session};
    // Sessions with an internal id are stored as subagents, whatever kind the caller has given
    // them. Only the copy is changed.
    if (is_internal_session_id(session.session_id)) {
      file.session.session_kind = SessionKind::subagent;
    }
    // The file has a version of its own.
    file.session.others.erase("schema_version");
    file.session.others.erase("schemaVersion");
    atomic_write_json(metadata_path(directory, session.session_id), to_json(file),
                      {.mode = kOwnerOnly});
    changed.insert(session.session_id);
  }
  write_index(directory, list_changed(directory, before.get(), changed));
  // write_index logs a Failure and returns, so the revision goes up even without a new index: the
  // sessions themselves have changed.
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

void MetadataFiles::remove(const fs::path& directory, std::span<const std::string> ids) const {
  const auto before = unchanged(directory);
  std::error_code error;
  fs::remove(directory / "index.json", error);
  for (const std::string& id : ids) {
    // The rename takes the session out of the listings in one step, however many files it has. The
    // random name keeps it apart from an earlier removal of the same id that hasn't been swept
    // yet.
    fs::rename(directory / id, directory / (std::string(kDeleted) + new_hex_id()), error);
    // An id that is already gone is no error, so a removal that was broken off can be repeated.
    if (error && error != std::errc::no_such_file_or_directory) {
      throw failure("remove session directory", directory / id, error.message());
    }
  }
  write_index(directory, list_changed(directory, before.get(), Names(ids.begin(), ids.end())));
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

std::vector<std::string> MetadataFiles::removed(const fs::path& directory) const {
  std::vector<std::string> ids;
  for (const fs::path& session : directories_of_removed(directory)) {
    // The new directory name no longer tells the id, so it is taken from the metadata. Directories
    // without a readable one are left out.
    const Json metadata = read_json_file(session / "metadata.json").value_or(Json());
    if (const auto id = metadata["sessionId"].text()) ids.emplace_back(*id);
  }
  return ids;
}

void MetadataFiles::sweep(const fs::path& directory) const {
  const std::vector<fs::path> deleted = directories_of_removed(directory);
  if (deleted.empty()) return;
  // Lets one sweep run at a time. The list was made before the lock was taken, but remove_all
  // reports no error for a directory that another sweep has already deleted.
  const FileLock alone = FileLock::acquire(directory / ".deleting.lock");
  for (const fs::path& session : deleted) {
    std::error_code error;
    fs::remove_all(session, error);
    if (error) throw failure("remove session directory", session, error.message());
  }
}

// Comes after every change of a session, so it must be quick with thousands of them. The sessions
// themselves tell all that the index has: on a full disk whoever needs it makes it later.
void MetadataFiles::write_index(const fs::path& directory, Sessions all) const try {
  // Holds pointers into `all`, so `all` must stay as it is until the text is finished; it is moved
  // away only at the end.
  std::vector<const Known*> sessions;
  for (const auto& [name, known] : all) {
    // Unpublished sessions are missing from the list, yet metadata_file_count includes them: with
    // three files and one unpublished, the count is 3 and two are listed.
    if (known.session->published_in_history()) sessions.push_back(&known);
  }
  std::ranges::sort(sessions, [](const Known* a, const Known* b) {
    return latest_first(*a->session, *b->session);
  });
  std::string index = fill_in(
      "{\n  \"metadata_file_count\": {},\n  \"schema_version\": {},\n"
      "  \"sessions\": [",
      all.size(), kSessionFilesVersion);
  std::size_t size = index.size() + 100;
  for (const Known* it : sessions) {
    // The text stays with the entry and is taken over by look_at for unchanged files, so after a
    // small change only the sessions read anew are serialized.
    if (it->text->empty()) *it->text = indented(write_json_pretty(to_json(*it->session)));
    size += it->text->size() + 1;
  }
  index.reserve(size);
  const char* separator = "";
  for (const Known* it : sessions) {
    index.append(separator).append(*it->text);
    separator = ",";
  }
  // Without sessions the list closes as "[]", otherwise the bracket gets a line of its own.
  index +=
      fill_in("{}],\n  \"updated_at\": {}\n}", sessions.empty() ? "" : "\n  ", unix_milliseconds());
  atomic_write_serialized(directory / "index.json", std::move(index),
                          {.mode = kOwnerOnly, .may_be_lost = true});
  // The seal is taken after the index has been replaced, so that it fits the new file. If writing
  // fails, this isn't reached, and the older listing remains with a seal that no longer holds.
  keep(directory, std::move(all), Seal::of(directory));
} catch (const Failure& failure) {
  log_warning("sessions", failure.what());
}

}  // namespace brask
