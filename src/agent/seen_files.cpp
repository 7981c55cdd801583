/*
 * Remembers for a session which contents of files it has seen, as hashes in a JSON file among the
 * session's notes. saw and changed add to the list, while knows and is_latest ask it, and all four
 * find a file by the name that key makes of its path. An entry holds several states of a file, so
 * a content can be known without being the latest. Notes are a help and no duty: failures in
 * take_note are logged and the caller goes on.
 */
#include "agent/seen_files.h"

#include <algorithm>
#include <vector>

#include "agent/engine_session.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/saved_document.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

struct SeenFile {
  std::string path;
  std::vector<std::string> digests;  // the latest are at the end, as in the next
  std::uint64_t changed_at_ms = 0;   // when it got the content of the last digest, if it's known

  bool knows(std::string_view content) const {
    return std::ranges::count(digests, sha256_hex(content)) > 0;
  }

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("digests", it.digests, required);
    f("changed_at_ms", it.changed_at_ms, omit_if(it.changed_at_ms == 0));
  }
};

struct SeenFileList {
  std::vector<SeenFile> files;

  const SeenFile* find(const std::string& path) const {
    const auto found = std::ranges::find(files, path, &SeenFile::path);
    return found == files.end() ? nullptr : &*found;
  }

  // Without a digest nobody knows what the session has seen.
  void note(const std::string& path, const std::string& digest, std::uint64_t changed_at_ms) {
    // Both lists run from oldest to latest, so what is over the limit goes from the front.
    constexpr std::size_t kMostFiles = 1000, kMostStates = 10;
    SeenFile file{.path = path};
    // The entry is taken out and put back at the end, which keeps files in use from being dropped.
    // Without a digest it isn't put back, and so the file is forgotten.
    if (const auto old = std::ranges::find(files, path, &SeenFile::path); old != files.end()) {
      file = std::move(*old);
      files.erase(old);
    }
    if (digest.empty()) return;
    // A state that comes back moves to the end instead of standing there twice: [A, B] with A
    // becomes [B, A].
    std::erase(file.digests, digest);
    file.digests.push_back(digest);
    if (file.digests.size() > kMostStates) file.digests.erase(file.digests.begin());
    // Overwritten even with 0, since an older time would belong to another content.
    file.changed_at_ms = changed_at_ms;
    files.push_back(std::move(file));
    if (files.size() > kMostFiles) files.erase(files.begin());
  }

  static void fields(auto& f, auto& it) { f("files", it.files); }
};

// An empty file still has a hash, so the empty text stands for missing content alone.
std::string digest_of(const std::optional<std::string_view>& content) {
  return content ? sha256_hex(*content) : "";
}

SavedDocument<SeenFileList> list_in(const std::filesystem::path& session) {
  return SavedDocument<SeenFileList>(EngineSession(session).notes() / "seen-files.json",
                                     {.mode = kOwnerOnly, .may_be_lost = true});
}

void take_note(const auto& work) {
  attempt("agent", "Can't note what a session has read", [&] { work(); });
}

}  // namespace

template struct RecordCode<SeenFileList>;

std::string SeenFiles::key(const std::string& path) const {
  if (path.starts_with("~/")) return to_utf8(path);
  const auto normal = [](const std::filesystem::path& it) { return it.lexically_normal(); };
  // The added "/." leaves a slash at the end after normalizing, so that parent_path gives the root
  // itself. With root /a/b, "src/../x.c" becomes "x.c", while "/etc/hosts" lies outside and stays
  // whole.
  const std::filesystem::path root = normal(root_.text + "/."), file = normal(root / path);
  // What lies in the project is the same file when the project has another name.
  return to_utf8(is_within(file, root.parent_path())
                     ? file.lexically_relative(root.parent_path()).native()
                     : file.native());
}

std::optional<bool> SeenFiles::knows(const std::string& path, std::string_view content) const {
  if (directory_.empty()) return std::nullopt;
  const auto list = list_in(directory_).get();
  const SeenFile* known = list->find(key(path));
  return known ? std::optional(known->knows(content)) : std::nullopt;
}

bool SeenFiles::is_latest(const std::string& path, std::uint64_t changed_at_ms) const {
  // Zero means that the time isn't known, and two unknown times must not count as equal.
  if (directory_.empty() || changed_at_ms == 0) return false;
  // Stays false when the list can't be read, so the caller takes the file for changed.
  bool is_latest = false;
  take_note([&] {
    const auto list = list_in(directory_).get();
    const SeenFile* known = list->find(key(path));
    is_latest = known && known->changed_at_ms == changed_at_ms;
  });
  return is_latest;
}

void SeenFiles::saw(const std::string& path, std::optional<std::string_view> content,
                    std::uint64_t changed_at_ms) {
  if (directory_.empty()) return;
  take_note([&] {
    const std::string name = key(path), digest = digest_of(content);
    auto list = list_in(directory_);
    const auto now = list.get();
    const SeenFile* known = now->find(name);
    // Saves a write when nothing would change. The latest digest must be the same, and so must the
    // time if one is given. A file that isn't listed needs no note either when there is no
    // content, as there is nothing to forget.
    const bool is_noted = known ? !known->digests.empty() && known->digests.back() == digest &&
                                      (changed_at_ms == 0 || known->changed_at_ms == changed_at_ms)
                                : !content;
    if (is_noted) return;
    list.change([&](SeenFileList& newest) { newest.note(name, digest, changed_at_ms); });
  });
}

void SeenFiles::changed(const FileMutation& mutation) {
  if (directory_.empty()) return;
  take_note([&] {
    const auto& [path, before, after] = mutation;
    list_in(directory_).change([&, name = key(path)](SeenFileList& now) {
      // Suppose the session knows A, somebody writes B, and a tool turns B into C. Noting C would
      // claim that the session has seen B's changes, so the entry stays at A. A file that isn't
      // listed, or had no content before, is noted.
      const SeenFile* known = now.find(name);
      // What others had changed before stays unknown.
      if (known && before.content && !known->knows(*before.content)) return;
      // The time of the change isn't known here, so is_latest says no until saw brings one. A file
      // that has no content afterwards loses its entry.
      now.note(name, digest_of(after.content), 0);
    });
  });
}

}  // namespace brask
