/*
 * Turns the Markdown files of a scope into entries, and writes such files back without losing what
 * an editor saves meanwhile. Reading has two steps: parse takes each file by itself, then
 * with_replacements settles what the files say about each other, such as one id in two places.
 * ScopeReader keeps both results for each directory, so a file with an unchanged version isn't
 * parsed again, while the second step runs over all files once one has changed. Writing compares:
 * replace_memory_file gets the text that its caller started from, and gives up when the file holds
 * another.
 */
#include "memory/files/scope_files.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>

#include <cstdio>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/async/wait.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/link_target.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "memory/files/fact_line.h"
#include "memory/files/scope_bounds.h"
#include "memory/records/memory_failure.h"

namespace brask {

namespace {

constexpr std::string_view kTopics = "topics/", kLog = "memory", kNotice = "unreadable_";

// All files of a scope together. A project may bring any along, and links to one of them.
constexpr std::uintmax_t kLargest = 16 * 1024 * 1024;

// What a file says, before entries of other files have a say in it.
struct ParsedFile {
  std::string version;
  // In the order of their lines. `replaced` points into this vector, so it mustn't grow once those
  // pointers are taken.
  std::vector<LocatedEntry> entries;
  // Older entries that are replaced, and by which.
  std::vector<std::pair<std::string, const LocatedEntry*>> replaced;
};
using ParsedFiles = std::map<std::string, std::shared_ptr<const ParsedFile>>;

// Nothing when there is no such regular file.
std::optional<std::string> version_of(const std::filesystem::path& path) {
  struct stat file {};
  if (stat(path.c_str(), &file) != 0) {
    if (errno == ENOENT || errno == ENOTDIR) return std::nullopt;
    throw memory_file_failed("stat memory file", path, {errno, std::generic_category()});
  }
  if (!S_ISREG(file.st_mode)) return std::nullopt;
  const auto nanoseconds = [](const timespec& time) {
    return std::to_string(time.tv_sec * 1'000'000'000 + time.tv_nsec);
  };
  // An editor may put another file in this place, or set the old time again with the size
  // unchanged: the inode shows the one, the ctime the other.
  return std::to_string(file.st_size) + ":" + nanoseconds(file.st_mtim) + ":" +
         std::to_string(file.st_dev) + ":" + std::to_string(file.st_ino) + ":" +
         std::to_string(file.st_ctim.tv_sec) + ":" + std::to_string(file.st_ctim.tv_nsec);
}

// Users and agents look for what is missing where they find it else.
MemoryEntry note_of_encoding(MemoryScope scope, const std::filesystem::path& root,
                             const std::string& file) {
  constexpr std::size_t kDigits = 16;
  const std::string now = rfc3339_now();
  return {.id = std::string(kNotice) + sha256_hex((root / file).native(), kDigits),
          .scope = scope,
          .title = file + " can't be read",
          .text = "The memories in " + file +
                  " are in another encoding than UTF-8. Nobody can read them, nor add to them, "
                  "until the user has saved the file as UTF-8.",
          .pinned = true,
          .created_at = now,
          .updated_at = now};
}

std::shared_ptr<const ParsedFile> parse(std::string_view text, std::string version,
                                        MemoryScope scope, const std::filesystem::path& root,
                                        const std::string& file) {
  auto parsed = std::make_shared<ParsedFile>();
  parsed->version = std::move(version);
  std::vector<std::optional<std::string>> supersedes;
  std::size_t number = 0;
  // `<=` gives an empty text one turn too; the loop ends when next_line reports an end beyond the
  // size. `number` counts lines without a fact as well, so the warning names the line's place in
  // the file.
  for (std::size_t at = 0; at <= text.size(); ++number) {
    const NextLine next = next_line(text, at);
    const std::string_view line = next.text();
    at = next.end;
    if (!has_fact_mark(line)) continue;
    if (auto fact = read_fact_line(line, scope)) {
      MemoryEntry& entry = fact->entry;
      if (entry.superseded_by == entry.id) entry.superseded_by = entry.superseded_at = std::nullopt;
      supersedes.push_back(std::move(fact->supersedes));
      parsed->entries.push_back({std::move(fact->entry), file});
    } else {
      log_warning(kLog,
                  "skipped malformed fact line " + std::to_string(number + 1) + " in " + file);
    }
  }
  // Comes after the facts, so that `supersedes` and `entries` still match by index, and before the
  // loop below, since growing the vector would leave the pointers taken there dangling.
  if (!is_utf8(text)) parsed->entries.push_back({note_of_encoding(scope, root, file), file});
  for (std::size_t at = 0; at < supersedes.size(); ++at) {
    const auto& old = supersedes[at];
    const LocatedEntry& entry = parsed->entries[at];
    if (old && !old->empty() && *old != entry.entry.id) parsed->replaced.push_back({*old, &entry});
  }
  return parsed;
}

void make_parent(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  if (error) throw memory_file_failed("create directory", path.parent_path(), error);
}

// Some editors write into the file itself, and go on doing so after it has got another name. False
// when one doesn't end.
bool wait_for_writers(const std::filesystem::path& path) {
  constexpr auto kPause = std::chrono::milliseconds(1);
  const Deadline patience = after(std::chrono::seconds(2));
  const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // Nobody can have a lease while the file is open for writing. Should somebody open it just then,
  // the signal for that must do no harm.
  fcntl(file.get(), F_SETSIG, SIGURG);
  // EAGAIN says that somebody still has the file open for writing. Any other failure, such as a
  // file system without leases, ends the waiting and counts as no writer.
  while (fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN) {
    if (Clock::now() > patience) return false;
    sleep_for(kPause);
  }
  return true;
}

// An entry may say of an older one that it replaces it: then the older one is out of date, even if
// its own line doesn't say so.
//
// `texts` has those of the entries in the files before, by their ids.
std::shared_ptr<const MemoryFile> with_replacements(
    const ParsedFile& parsed, const std::map<std::string_view, const LocatedEntry*>& replaced,
    std::map<std::string, std::string_view>& texts) {
  // The version starts as that of the file on disk and grows by a hash for each effect that other
  // entries have on it, so it changes with them even when the file itself doesn't.
  auto file = std::make_shared<MemoryFile>(parsed.version);
  for (const LocatedEntry& line : parsed.entries) {
    // The first entry with an id keeps it. Should `a1` say "x" in MEMORY.md and "y" in a topic,
    // the second becomes `a1-` and digits from its text. Another `a1` with "x" is dropped, and so
    // is another with "y", whose new id is taken by then.
    const auto [first, is_new] = texts.emplace(line.entry.id, line.entry.text);
    const bool is_copy = !is_new && first->second != line.entry.text;
    if (!is_new) file->version += sha256_hex(write_json(JsonArray{line.entry.id, is_copy}));
    if (!is_new && !is_copy) continue;
    LocatedEntry entry = line;
    if (is_copy) entry.entry.id = id_of_copy(line.entry);
    if (is_copy && !texts.emplace(entry.entry.id, line.entry.text).second) continue;
    file->entries.push_back(std::move(entry));
  }
  for (auto& [entry, path] : file->entries) {
    const auto by = replaced.find(entry.id);
    if (by == replaced.end() || entry.superseded()) continue;
    entry.superseded_by = by->second->entry.id;
    entry.superseded_at = by->second->entry.created_at;
    file->version +=
        sha256_hex(write_json(JsonArray{entry.id, *entry.superseded_by, *entry.superseded_at}));
  }
  return file;
}

}  // namespace

struct ScopeReader::Known {
  ParsedFiles parsed;
  std::shared_ptr<const ScopeFiles> files;
};

ScopeReader::ScopeReader() : known_(BoundedLruMap<Key, std::shared_ptr<FairGuarded<Known>>>(64)) {}

std::shared_ptr<const ScopeFiles> ScopeReader::read(MemoryScope scope,
                                                    const std::filesystem::path& given) {
  std::error_code missing;
  auto root = std::filesystem::canonical(given, missing);
  if (missing) root = given;
  const Key key(scope, scope_key(root));
  // The lock of the map is held just for the lookup. Files are read under the lock of their
  // directory, so a slow one holds up only its own readers, and the next of them finds the work
  // done.
  const auto directory = [&] {
    auto all = known_.lock();
    all->touch(key);
    if (const auto* found = all->find(key)) return *found;
    return all->put(key, std::make_shared<FairGuarded<Known>>());
  }();
  const auto known = directory->lock();
  // From the path as given: for /p/.brask/memory that is /p even when the last part is a link,
  // while the parents of `root` would be wherever it leads.
  const auto bounds = scope_bounds(scope, given);
  ParsedFiles parsed;
  bool changed = !known->files;
  std::vector<std::string> names = memory_files_in(root);
  std::erase_if(names, [&](const std::string& file) { return !lies_in(root / file, bounds); });
  std::uintmax_t size = 0;
  for (const std::string& file : names) {
    std::error_code none;
    const auto bytes = std::filesystem::file_size(root / file, none);
    if (!none) size += bytes;
  }
  if (size > kLargest) {
    throw memory_file_failed("read", root, std::make_error_code(std::errc::file_too_large));
  }
  for (const std::string& file : names) {
    // Somebody may write the file meanwhile: then it is read again.
    for (int tries = 5;; --tries) {
      const auto version = version_of(root / file);
      if (!version) break;
      if (const auto old = known->parsed.find(file);
          old != known->parsed.end() && old->second->version == *version) {
        parsed.insert(*old);
        break;
      }
      const auto text = read_memory_file(root / file);
      // The version from before the read must still hold after it, or the text could be half old
      // and half new under a version that looks current. There are six tries, from 5 down to 0.
      if (text && version_of(root / file) == version) {
        parsed[file] = parse(*text, *version, scope, root, file);
        changed = true;
        break;
      }
      if (tries == 0) throw memory_unavailable("memory file changed during scan; retry");
    }
  }
  // Nothing parsed anew and as many files as before means the same files, so the same object goes
  // out. With two of three left, nothing is parsed, but the result is made again.
  if (!changed && parsed.size() == known->parsed.size()) return known->files;

  std::map<std::string_view, const LocatedEntry*> replaced;
  for (const auto& [name, file] : parsed) {
    // Gathered from all files before any is finished, since an entry may replace one in a file
    // that comes earlier. Of several that replace the same one, the last in file and line order
    // counts.
    for (const auto& [old, by] : file->replaced) replaced[old] = by;
  }
  auto files = std::make_shared<ScopeFiles>(scope, key.second, root);
  std::map<std::string, std::string_view> texts;
  for (const auto& [name, file] : parsed) {
    files->files[name] = with_replacements(*file, replaced, texts);
  }
  // Kept only now, so a read that throws leaves the earlier state whole. `texts` and `replaced`
  // have views into these entries, which the move leaves in place.
  known->parsed = std::move(parsed);
  known->files = files;
  return files;
}

MemorySnapshot ScopeReader::read(const MemoryRoots& roots, const std::vector<MemoryScope>& scopes) {
  MemorySnapshot snapshot;
  for (const auto scope : scopes) {
    for (const auto& root : roots.all_of(scope)) snapshot.push_back(read(scope, root));
  }
  return snapshot;
}

std::optional<std::string> LocatedEntry::topic() const {
  if (!file.starts_with(kTopics)) return std::nullopt;
  return std::filesystem::path(file).stem().string();
}

bool LocatedEntry::is_imported() const {
  return entry.source == "AGENTS.md" || entry.source == "SOUL.md";
}

// The pointers lead into the snapshot's files and are good only as long as something holds those.
std::vector<const LocatedEntry*> entries_of(const MemorySnapshot& snapshot) {
  std::vector<const LocatedEntry*> all;
  for (const auto& scope : snapshot) {
    for (const auto& [name, file] : scope->files) {
      for (const auto& entry : file->entries) all.push_back(&entry);
    }
  }
  return all;
}

const LocatedEntry* find_entry(const MemorySnapshot& snapshot, std::string_view id) {
  for (const auto* entry : entries_of(snapshot)) {
    if (entry->entry.id == id) return entry;
  }
  return nullptr;
}

MemorySnapshot without_local(MemorySnapshot snapshot) {
  const auto is_local = [](const LocatedEntry& it) { return it.entry.stays_here; };
  for (auto& scope : snapshot) {
    // Copies just the map of pointers. The reader's own objects stay as they are, since others
    // share them; only files with a local entry are made anew.
    ScopeFiles rest = *scope;
    bool is_less = false;
    for (auto& [name, file] : rest.files) {
      if (std::ranges::none_of(file->entries, is_local)) continue;
      MemoryFile told = *file;
      std::erase_if(told.entries, is_local);
      file = std::make_shared<const MemoryFile>(std::move(told));
      is_less = true;
    }
    // Who compares snapshots takes the same one for no change.
    if (is_less) scope = std::make_shared<const ScopeFiles>(std::move(rest));
  }
  return snapshot;
}

bool is_notice(std::string_view id) { return id.starts_with(kNotice); }

std::string id_of_copy(const MemoryEntry& line) {
  constexpr std::size_t kDigits = 8;
  return line.id + "-" + sha256_hex(line.text, kDigits);
}

std::string scope_key(const std::filesystem::path& root) {
  std::error_code missing;
  auto path = std::filesystem::canonical(root, missing);
  // canonical fails for a directory that isn't there yet; the path is then tidied by its spelling
  // alone, so /p/./m and /p/m still share a key.
  if (missing) path = std::filesystem::absolute(root, missing).lexically_normal();
  return sha256_hex(to_utf8(path.string()));
}

bool is_memory_file(std::string_view name) {
  // The search for another slash begins after `topics/`: `topics/build.md` is one,
  // `topics/old/build.md` isn't.
  return name == "MEMORY.md" || (name.starts_with(kTopics) && name.ends_with(".md") &&
                                 name.find('/', kTopics.size()) == name.npos);
}

std::vector<std::string> memory_files_in(const std::filesystem::path& root) {
  std::vector<std::string> files{"MEMORY.md"};
  const auto topics = root / "topics";
  std::error_code error;
  for (std::filesystem::directory_iterator at(topics, error), end; !error && at != end;
       at.increment(error)) {
    if (at->path().extension() == ".md") {
      files.push_back(std::string(kTopics) + to_utf8(at->path().filename().string()));
    }
  }
  if (error && error != std::errc::no_such_file_or_directory) {
    throw memory_file_failed("read topic directory", topics, error);
  }
  return files;
}

std::filesystem::path memory_file_place(MemoryScope scope, const std::filesystem::path& root,
                                        const std::string& name) {
  // Writing puts another file at the path, which would replace a link itself; for the global scope
  // the file behind it is meant.
  return scope == MemoryScope::global ? link_target(root / name) : root / name;
}

std::optional<std::string> read_memory_file(const std::filesystem::path& path) {
  try {
    return read_file(path, kLargest);
  } catch (const std::system_error& error) {
    // Nothing can be read from a pipe or a device, and a file may take its place.
    if (error.code() == std::errc::invalid_argument) return "";
    throw memory_file_failed("read", path, error.code());
  }
}

void write_memory_file(const std::filesystem::path& path, std::string_view text) {
  make_parent(path);
  try {
    replace_file(path, text);
  } catch (const ReplaceError& failed) {
    throw memory_file_failed("write", path, failed.code());
  }
}

// Writes the text beside the file, lets the two change places and then looks at what came out. If
// that isn't `before`, the exchange is undone and the caller has to start from the newer text. The
// name ending in `.tmp` is the same for each call, so no two may write one file at once;
// MemoryScopeLock::edit calls this under its lock.
bool replace_memory_file(const std::filesystem::path& path,
                         const std::optional<std::string>& before, std::string_view text) {
  if (before && !is_utf8(*before)) {
    throw memory_file_failed("write", path,
                             "it is in another encoding than UTF-8; save it as UTF-8 first");
  }
  make_parent(path);
  const std::filesystem::path other = path.string() + ".tmp";
  struct stat file {};
  if (before && stat(path.c_str(), &file) != 0) return false;
  try {
    if (!before) return create_file(path, text);
    replace_file(other, text, {.mode = file.st_mode & 0777});
  } catch (const ReplaceError& failed) {
    throw memory_file_failed("write", path, failed.code());
  }
  std::error_code error;
  const auto give_up = [&] {
    std::filesystem::remove(other, error);
    return false;
  };
  // Both files change places, so whatever an editor has saved last is still there to be looked at.
  const auto exchange = [&] {
    return renameat2(AT_FDCWD, other.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0;
  };
  if (!wait_for_writers(path)) {
    give_up();
    throw memory_unavailable(path.string() +
                             " is open in another program that may write to it; close it there and "
                             "retry");
  }
  if (read_memory_file(path) != before) return give_up();
  if (!exchange()) {
    if (errno == ENOENT) return give_up();
    // Not every file system can do that.
    std::filesystem::rename(other, path, error);
    if (error) throw memory_file_failed("write", path, error);
    return true;
  }
  const CancelShield whole;  // or what an editor has saved would stay under the other name
  bool is_left_alone = true;
  // An editor that had the file open goes on writing into it under its new name, so its text is
  // final only once the writers are gone.
  const auto take_out = [&] {
    is_left_alone = wait_for_writers(other);
    return read_memory_file(other);
  };
  auto taken_out = take_out();
  const bool done = is_left_alone && taken_out == before;
  if (!done) {
    // Back again, until nothing comes out but what was put in.
    for (std::optional<std::string> put_in(text); exchange();) {
      const auto next = take_out();
      if (next == put_in) break;
      // Say somebody saved F after the exchange had brought out E. Putting E back brings out F,
      // not our text; so F goes in again, E comes out as put in, and the loop ends with F in
      // place.
      put_in = std::exchange(taken_out, next);
    }
  }
  std::filesystem::remove(other, error);
  return done;
}

}  // namespace brask
