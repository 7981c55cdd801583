/*
 * Replaces several files behind a journal. write() first records for each file its old content and
 * the hash of the new one, then replaces them one by one; keep() ends the change by removing that
 * journal. Until then take_back() can undo it, called by the destructor or by whoever works on the
 * scope later.
 */
#include "memory/files/joint_change.h"

#include <ranges>

#include "base/async/cancel.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "memory/files/scope_files.h"
#include "memory/records/memory_failure.h"

namespace brask {

namespace {

std::filesystem::path journal_of(const std::filesystem::path& root) {
  return root / ".index" / "unfinished-change.json";
}

void remove_file(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::remove(path, error);
  if (error) throw memory_file_failed("remove", path, error);
}

}  // namespace

JointChange::~JointChange() {
  if (steps_.empty()) return;
  const CancelShield whole;
  attempt<Failure>("memory", "The next writer takes a change back",
                   [&] { take_back(scope_, root_); });
}

void JointChange::write(const std::map<std::string, Texts>& files) {
  if (files.empty()) return;
  for (const auto& [file, texts] : files) {
    const auto& [before, after] = texts;
    steps_.push_back(
        {file, before ? std::optional(to_base64(*before)) : std::nullopt, sha256_hex(after)});
  }
  // The journal has to be on disk before the first file is replaced: a crash after that would
  // otherwise leave new content with no record of the old.
  write_json_file(journal_of(root_), Journal{steps_});
  for (const auto& [file, texts] : files) {
    if (!replace_memory_file(memory_file_place(scope_, root_, file), texts.before, texts.after)) {
      throw memory_unavailable("somebody else has changed " + file + " meanwhile; retry");
    }
  }
}

void JointChange::keep() {
  if (!steps_.empty()) remove_file(journal_of(root_));
  steps_.clear();
}

bool JointChange::unfinished(const std::filesystem::path& root) {
  std::error_code error;
  return std::filesystem::exists(journal_of(root), error);
}

void JointChange::take_back(MemoryScope scope, const std::filesystem::path& root) {
  const auto path = journal_of(root);
  std::optional<Journal> journal;
  try {
    journal = read_json_file<Journal>(path);
  } catch (const MalformedJsonFile& malformed) {
    set_aside(path, malformed.what());
  }
  if (!journal) return;
  // Backwards, since a file may occur twice: after v1 to v2 and v2 to v3, only undoing the last
  // step first makes the earlier hash match again.
  for (const Step& step : journal->steps | std::views::reverse) {
    // A project brings its memory along, and nothing in there may name other files.
    if (!is_memory_file(step.file)) continue;
    const auto place = memory_file_place(scope, root, step.file);
    const auto now = read_memory_file(place);
    // Passes over a file that was not yet replaced, was undone already or has been edited since.
    if (!now || sha256_hex(*now) != step.after) continue;
    if (!step.before) {
      remove_file(place);
    } else if (const auto before = from_base64(*step.before)) {
      replace_memory_file(place, now, *before);
    }
  }
  // Last, so that an interrupted undo can run again.
  remove_file(path);
}

}  // namespace brask
