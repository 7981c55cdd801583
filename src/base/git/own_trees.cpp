/*
 * Keeps files in one private directory, and marks in git's own directories, by which a process
 * tells working trees and settings it may believe from others. keep_own_trees() comes first: it
 * settles the key and the directory that the other functions share through notes(). A tree is
 * noted by a keyed hash, and recognised later by computing that hash again. Trees in the making
 * and distrusted places are files beside the key.
 */
#include "base/git/own_trees.h"

#include <string>
#include <system_error>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/foreign_repository.h"
#include "base/log/attempt.h"
#include "base/log/log.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kMark = "brask-tree";

struct Notes {
  fs::path directory;
  std::string key = new_hex_id();
  bool are_new = false;
};
Notes& notes() {
  static auto& notes = *new Notes;  // needed to the very end
  return notes;
}

std::string mark_of(const fs::path& own) {
  // Only the last part of the path counts: a mark copied to a tree of another name doesn't match,
  // but it still does when the repository has moved as a whole.
  return to_hex(hmac_sha256(notes().key, own.filename().native()));
}

fs::path distrust_of(const fs::path& place) {
  return notes().directory / ("distrusted-" + to_hex(sha256(place.native())));
}

// What a tree has for itself, without links. Nothing where that isn't where git puts it.
std::optional<fs::path> place_of(const GitDirectories& tree) {
  std::error_code error;
  // The second call may reset an error of the first, but then `own` is empty and hasn't the parent
  // asked for below.
  const fs::path own = fs::canonical(tree.own, error), shared = fs::canonical(tree.shared, error);
  const bool is_there = !error && !tree.is_first() && own.parent_path() == shared / "worktrees";
  return is_there && !is_foreign(tree) ? std::optional(own) : std::nullopt;
}

}  // namespace

void keep_own_trees(const fs::path& directory, bool makes_key) try {
  const fs::path key = directory / "key";
  if (makes_key) {
    make_private_directory(directory);
    notes().are_new = create_file(key, notes().key, kOwnerOnly);
  }
  // A key that was there before wins over the one made at the start, so processes that read it
  // agree.
  notes().key = read_file(key).value_or(notes().key);
  // Set last: when something above throws, it stays empty, and then nothing is recorded and no
  // settings are trusted.
  notes().directory = directory;
} catch (const std::system_error& error) {
  log_warning("git", std::string("Working trees can't be told from others: ") + error.what());
}

void note_own_tree(const GitDirectories& tree) {
  const auto own = place_of(tree);
  if (!own) throw Failure("Git has linked it in another way: " + tree.top.string());
  if (!is_own_tree(tree)) replace_file(*own / kMark, mark_of(*own));
}

bool is_own_tree(const GitDirectories& tree) {
  const auto own = place_of(tree);
  std::error_code error;
  return own && !fs::is_symlink(*own / kMark, error) &&
         readable_file(*own / kMark) == mark_of(*own);
}

void adopt_own_tree(const fs::path& top) {
  std::error_code error;
  if (!notes().are_new || !fs::exists(top / ".git", error)) return;
  attempt("git", "The working tree " + top.string() + " stays as it is", [&] {
    if (const auto tree = git_directories(fs::canonical(top))) note_own_tree(*tree);
  });
}

TreeInTheMaking::TreeInTheMaking(const fs::path& top) {
  if (notes().directory.empty()) return;
  record_ = notes().directory / new_hex_id();
  // The tree may not exist yet, which weakly_canonical() allows. record_of_unfinished() compares
  // this text byte for byte.
  replace_file(record_, fs::weakly_canonical(top).native(), {kOwnerOnly});
}

TreeInTheMaking::~TreeInTheMaking() {
  std::error_code ignored;
  if (!record_.empty()) fs::remove(record_, ignored);
}

std::optional<fs::path> record_of_unfinished(const fs::path& top) {
  if (notes().directory.empty()) return std::nullopt;
  for (const fs::path& record : entries_in(notes().directory)) {
    if (readable_file(record) == top.native()) return record;
  }
  return std::nullopt;
}

void distrust_settings(const fs::path& place) {
  if (!are_settings_trusted(place)) return;
  make_private_directory(notes().directory);
  create_file(distrust_of(place), "", kOwnerOnly);
}

bool are_settings_trusted(const fs::path& place) {
  std::error_code error;
  if (notes().directory.empty() || fs::exists(distrust_of(place), error)) return false;
  // For /a/b it asks about /a/b, /a and /, and one distrusted place among them is enough.
  return !place.has_relative_path() || are_settings_trusted(place.parent_path());
}

}  // namespace brask
