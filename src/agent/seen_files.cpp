#include "agent/seen_files.h"

#include <algorithm>
#include <vector>

#include "base/crypto/hash.h"
#include "base/files/saved_document.h"
#include "base/json/record_code.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

struct SeenFile {
  std::string path;
  std::vector<std::string> digests;  // the latest are at the end, as in the next

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("digests", it.digests, required);
  }
};

struct SeenFileList {
  std::vector<SeenFile> files;

  static void fields(auto& f, auto& it) { f("files", it.files); }
};

SavedDocument<SeenFileList> list_in(const std::filesystem::path& session) {
  return SavedDocument<SeenFileList>(session / ".state" / "seen-files.json",
                                     {.mode = kOwnerOnly, .may_be_lost = true});
}

void take_note(const auto& work) {
  try {
    work();
  } catch (const std::exception& failure) {
    log_warning("agent", "Can't note what a session has read: " + std::string(failure.what()));
  }
}

}  // namespace

template struct RecordCode<SeenFileList>;

std::string SeenFiles::key(const std::string& path) const {
  if (path.starts_with("~/")) return to_utf8(path);
  return to_utf8((std::filesystem::path(root_.text) / path).lexically_normal().native());
}

std::optional<bool> SeenFiles::knows(const std::string& path, std::string_view content) const {
  if (directory_.empty()) return std::nullopt;
  const auto list = list_in(directory_).get();
  const auto known = std::ranges::find(list->files, key(path), &SeenFile::path);
  if (known == list->files.end()) return std::nullopt;
  return std::ranges::count(known->digests, sha256_hex(content)) > 0;
}

void SeenFiles::saw(const std::string& path, std::optional<std::string_view> content) {
  constexpr std::size_t kMostFiles = 1000, kMostStates = 10;
  if (directory_.empty()) return;
  take_note([&] {
    const std::string name = key(path), digest = content ? sha256_hex(*content) : "";
    const auto list = list_in(directory_).get();
    const auto known = std::ranges::find(list->files, name, &SeenFile::path);
    const bool is_known = known != list->files.end();
    const bool is_latest = is_known && !known->digests.empty() && known->digests.back() == digest;
    if (is_latest || (!is_known && !content)) return;
    list_in(directory_).change([&](SeenFileList& now) {
      SeenFile file{.path = name};
      const auto old = std::ranges::find(now.files, name, &SeenFile::path);
      if (old != now.files.end()) {
        file = std::move(*old);
        now.files.erase(old);
      }
      if (!content) return;
      std::erase(file.digests, digest);
      file.digests.push_back(digest);
      if (file.digests.size() > kMostStates) file.digests.erase(file.digests.begin());
      now.files.push_back(std::move(file));
      if (now.files.size() > kMostFiles) now.files.erase(now.files.begin());
    });
  });
}

void SeenFiles::changed(const FileMutation& mutation) {
  take_note([&] {
    const auto& [path, before, after] = mutation;
    if (!before.content || knows(path, *before.content).value_or(true)) saw(path, after.content);
  });
}

}  // namespace brask
