/*
 * Takes states of files, compares them, and takes recorded edits back out of one. A state has the
 * content itself, the target of a link, or just the place where the bytes are stored; for the
 * last, the file is read only when a digest is needed, so the answer is about what stands there at
 * that moment. `without` walks the edits from the newest to the oldest, settles each by comparing
 * contents, and merges lines only where neither side of the edit matches. Digests of large files
 * are kept in one cache for the whole process.
 */
#include "changes/undo/file_state.h"

#include <sys/stat.h>

#include <utility>

#include "base/crypto/hash.h"
#include "base/files/alike_name.h"
#include "base/files/change_time.h"
#include "base/files/file_digest.h"
#include "base/files/is_within.h"
#include "base/files/read_once.h"
#include "base/text/line_ends.h"
#include "base/text/merge_lines.h"
#include "changes/checkpoints/on_disk.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// No real digest equals this: a hash is hex digits, a link begins with "-> ", and a missing file
// gives an empty text.
constexpr const char* kUnknown = "?";

// The same edit of a file whose lines end in another way by now, as by the editor of its user.
// Nothing where they don't: few do, and texts may be long.
std::optional<FileMutation> with_line_ends_of(const FileState& present, const FileMutation& edit) {
  if (!present.content || !edit.after.content) return std::nullopt;
  const std::string &now = *present.content, &left = *edit.after.content;
  const auto has_returns = [](const std::string& text) { return text.find('\r') != text.npos; };
  const bool is_plain = !has_returns(now);
  // With carriage returns in the present text, it counts only if all its lines end so; a mixed one
  // is left alone.
  const bool is_other =
      has_returns(left) == is_plain && (is_plain || with_carriage_returns(now) == now);
  const bool is_ended = now.ends_with('\n') && !left.ends_with('\n');
  if (!is_other && !is_ended) return std::nullopt;
  FileMutation same = edit;
  for (auto* const text : {&same.before.content, &same.after.content}) {
    if (!*text || (*text)->empty()) continue;
    // This comes before the conversion, so that the added end is converted too: "a" becomes "a\n",
    // then "a\r\n".
    if (is_ended && !(*text)->ends_with('\n')) **text += '\n';
    if (is_other) *text = is_plain ? with_line_feeds(**text) : with_carriage_returns(**text);
  }
  return same;
}

}  // namespace

FileState glance(const fs::path& place) {
  struct stat status;
  if (::lstat(place.c_str(), &status) != 0 || S_ISDIR(status.st_mode)) return {};
  FileState state{.exists = true, .changed_at_ms = change_time(status)};
  if (S_ISLNK(status.st_mode)) {
    std::error_code error;
    state.link = fs::read_symlink(place, error).native();
    return state;
  }
  state.mode = status.st_mode & 07777;
  // Only a regular file gets a place to read from. A pipe or device exists with a mode, but its
  // digest stays unknown.
  if (S_ISREG(status.st_mode)) state.stored_at = place;
  return state;
}

FileState look(const fs::path& place) {
  FileState state = glance(place);
  if (!state.exists || state.link) return state;
  try {
    state.content = read_regular_file(place);
    // Cleared only after the read has worked: if that throws, the place remains and a digest can
    // still be tried from it.
    state.stored_at.clear();
  } catch (const Failure&) {
    // It's there, and that is recorded.
  }
  return state;
}

FileState look_in_place(const fs::path& place) {
  constexpr std::uintmax_t kLarge = 32 << 20;
  std::error_code error;
  FileState state = glance(place);
  // On failure `file_size` returns the largest number there is, so the error has to be checked
  // after the comparison.
  const bool is_large = !state.stored_at.empty() && fs::file_size(place, error) > kLarge && !error;
  return is_large ? state : look(place);
}

FileState look(const RemoteHost* machine, const fs::path& place) {
  if (!machine) return look_in_place(place);
  const auto entry = machine->look_at(place);
  if (!entry || entry->is_dir) return {};
  FileState state{.exists = true, .mode = entry->mode};
  if (entry->is_file) state.content = machine->read(place);
  return state;
}

fs::path resolved_path(const fs::path& root, const fs::path& told) {
  const fs::path path = spelled_on_disk(root, named_on_disk((root / told).lexically_normal()));
  std::error_code error;
  const fs::path real = fs::weakly_canonical(path, error);
  if (error || real == path) return path;
  const fs::path top = fs::canonical(root, error);
  return error ? real : seen_from(root, real, top);
}

bool is_itself(const fs::path& root, const fs::path& path) {
  std::error_code error;
  // Only the folder is resolved, not the last name, so a link at the path itself makes no
  // difference here.
  const fs::path folder = fs::weakly_canonical(path.parent_path(), error);
  if (error) return false;
  if (folder == path.parent_path()) return true;
  const fs::path top = fs::canonical(root, error);
  if (error) return false;
  // The root may have more than one name, such as where "/home" is a link.
  fs::path named;
  for (const fs::path& it : path.parent_path()) {
    named /= it;
    const bool is_top = fs::canonical(named, error) == top && !error;
    // Say the root is "/home/u", "/home" leads to "/data/home", and the path is "/home/u/a/f". The
    // walk stops at "/home/u", and the folder must be "/data/home/u/a". If "a" were a link to "b",
    // it would be "/data/home/u/b", and the answer false.
    if (is_top) return folder / path.filename() == seen_from(top, path, named);
  }
  return false;
}

bool has_same_content(const FileState& a, const FileState& b) {
  if (!a.exists || !b.exists) return a.exists == b.exists;
  if (a.link || b.link) return a.link == b.link;
  if (a.content && b.content) return a.content == b.content;
  if (!a.content && !b.content && !a.stored_at.empty() && a.stored_at == b.stored_at) {
    return a.changed_at_ms == b.changed_at_ms;
  }
  const std::string digest = digest_of(a);
  // Two unknown digests don't count as equal, so files that nobody can read are taken to differ.
  return digest != kUnknown && digest == digest_of(b);
}

bool is_same(const FileState& a, const FileState& b) {
  return has_same_content(a, b) && (!a.mode || !b.mode || a.mode == b.mode);
}

std::string digest_of(const FileState& state) {
  constexpr std::uint64_t kLarge = 1 << 20;
  // Never destroyed, so it can still be used while the program exits.
  static auto& digests = *new ReadOnce<std::string>(1000);
  if (!state.exists) return "";
  if (state.content) return sha256_hex(*state.content);
  if (state.link) return "-> " + *state.link;
  const fs::path& place = state.stored_at;
  const auto read = [&] { return file_digest(place); };
  try {
    if (place.empty()) return kUnknown;
    const auto stamp = json_file_stamp(place);
    // Files may have the same time for so long. Some disks know only every other second.
    const std::uint64_t changed = change_time(place), soon = changed % 1000 == 0 ? 2000 : 20;
    const bool is_known = stamp && stamp->length >= kLarge;
    return is_known && changed + soon <= change_time_from_now() ? digests.get(place, stamp, read)
                                                                : read();
  } catch (const std::system_error&) {
    return kUnknown;  // nobody may read it
  }
}

bool put(const RemoteHost& machine, const fs::path& place, const FileState& wanted,
         const FileState& expected) {
  if (!wanted.exists) {
    if (!is_same(look(&machine, place), expected)) return false;
    machine.remove_file(place);
    return true;
  }
  try {
    // The wanted state must hold its content, as `value()` throws without it. The digest tells the
    // machine what to expect there, and is empty where no file is expected.
    machine.write(place, wanted.content.value(),
                  expected.exists ? sha256_hex(expected.content.value_or("")) : "");
  } catch (const FileConflict&) {
    return false;
  }
  if (wanted.mode && wanted.mode != expected.mode) machine.set_mode(place, *wanted.mode);
  return true;
}

bool has_marks(std::string_view text) {
  const std::size_t begin = text.starts_with("<<<<<<< ") ? 0 : text.find("\n<<<<<<< ");
  return begin != text.npos && text.find("\n>>>>>>> ", begin) != text.npos;
}

std::optional<FileState> without(FileState now, std::span<const FileMutation> edits,
                                 bool* has_collisions) {
  for (std::size_t at = edits.size(); at-- > 0;) {
    const auto& [path, before, after] = edits[at];
    // Modes are taken back apart from contents. With edits from 644 to 755 and from 755 to 600, a
    // file at 600 goes to 755, then 644; a mode that others have set matches no edit and stays.
    if (before.mode && now.mode == after.mode) now.mode = before.mode;
  }
  // It may be back already. But an edit that has left just that may have removed what others had
  // written between the edits.
  const auto are_apart = [](const FileMutation& it, const FileMutation& next) {
    return !has_same_content(it.after, next.before);
  };
  // Say one edit made B of A, others then wrote C, and a second edit made A of C. A file with A
  // isn't done: the loop below goes back to C, then takes the first edit out of that.
  if (!edits.empty() && has_same_content(now, edits.front().before) &&
      (!has_same_content(now, edits.back().after) ||
       std::ranges::adjacent_find(edits, are_apart) == edits.end())) {
    return now;
  }
  for (std::size_t at = edits.size(); at-- > 0;) {
    const auto adapted = with_line_ends_of(now, edits[at]);
    const auto& [path, before, after] = adapted ? *adapted : edits[at];
    if (has_same_content(now, before) || has_same_content(before, after)) continue;
    if (has_same_content(now, after)) {
      // The mode was settled by the first loop, so it has to outlive the assignment of the whole
      // earlier state.
      const auto mode = now.exists && !now.link ? now.mode : before.mode;
      now = before;
      now.mode = mode;
      continue;
    }
    const bool is_text = now.content && before.content;
    // Somebody has brought back what was removed, and gone on.
    if (!after.exists && is_text && now.content->find(*before.content) != std::string::npos) {
      continue;
    }
    if (!now.content || !after.content || (before.exists && !before.content)) return std::nullopt;
    // What a line says in git's own files depends on the heading above it.
    if (("/" + path).find("/.git/") != std::string::npos) return std::nullopt;
    // Of a new file there is left what others have written there.
    auto merged = merge_lines(*now.content, *after.content, before.content.value_or(""));
    if (!merged || (merged->has_collisions && !has_collisions)) return std::nullopt;
    // It is only ever set to true, so the caller has to start with false.
    if (merged->has_collisions) *has_collisions = true;
    now.content = std::move(merged->text);
    if (!before.exists && now.content->empty()) now = before;
  }
  return now;
}

std::optional<bool> has_any(const FileState& state, std::span<const FileMutation> edits) {
  // Without a flag for collisions, these give nothing here. Only contents are compared, so an edit
  // of the mode alone counts as false.
  const auto rest = without(state, edits);
  return rest ? std::optional(!has_same_content(*rest, state)) : std::nullopt;
}

}  // namespace brask
