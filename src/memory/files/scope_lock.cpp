#include "memory/files/scope_lock.h"

#include <chrono>
#include <system_error>

#include "base/async/cancel.h"
#include "base/files/own_place.h"
#include "memory/files/joint_change.h"
#include "memory/files/scope_bounds.h"
#include "memory/files/scope_files.h"
#include "memory/records/memory_failure.h"

namespace brask {

namespace {

void make_directory(const std::filesystem::path& directory) {
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  if (error) throw memory_file_failed("create directory", directory, error);
}

// The rule lies beside the file that it is about, and leaves out itself as well. So it holds in any
// repository that the folder is in, or will be.
void keep_to_this_machine(const std::filesystem::path& topics) {
  const auto ignored = topics / ".gitignore";
  const std::string rule = "/" + std::string(kNotShared) + ".md\n";
  std::error_code error;
  const bool is_link = std::filesystem::is_symlink(ignored, error);
  const std::string there = is_link ? "" : read_memory_file(ignored).value_or("");
  if (("\n" + there).find("\n" + rule) != there.npos) return;
  if (there.empty()) return write_memory_file(ignored, rule + "/.gitignore\n");
  write_memory_file(ignored, there + (there.ends_with('\n') ? "" : "\n") + rule);
}

// People commit the memory of a project; what is only made from it stays out. The workspace of an
// assistant holds other files besides, about which it isn't for us to say anything.
void keep_out_of_commits(MemoryScope scope, const std::filesystem::path& root) {
  keep_to_this_machine(root / "topics");
  // Two colleagues may remember something each: their lines stand below each other then.
  const auto merged = root / ".gitattributes";
  std::error_code none;
  if (scope == MemoryScope::project && !std::filesystem::exists(merged, none)) {
    write_memory_file(merged, "*.md merge=union\n");
  }
  const bool is_ours = scope != MemoryScope::assistant;
  const auto ignored = is_ours ? root / ".gitignore" : root / ".index/.gitignore";
  std::error_code error;
  if (std::filesystem::exists(ignored, error)) return;
  if (!is_ours) return write_memory_file(ignored, "*\n");
  write_memory_file(ignored,
                    "# Brask Memory 2.0 derived state\n.index/\nsessions/\nmemory-credentials.*\n"
                    "imports.json\n*.tmp\n*.sqlite3\n*.sqlite3-*\nconfig.json\n");
}

// Of a folder or file of ours in there. Only people's own memories may lie behind links.
std::filesystem::path place_of(MemoryScope scope, const std::filesystem::path& root,
                               const std::filesystem::path& name) {
  if (scope == MemoryScope::global) return root / name;
  const auto bounds = scope_bounds(scope, root);
  return own_place(bounds, (root / name).lexically_relative(bounds));
}

FileLock lock_scope(MemoryScope scope, const std::filesystem::path& root) {
  constexpr std::chrono::seconds kPatience(10);
  place_of(scope, root, "topics");
  const auto path = place_of(scope, root, ".index/markdown.lock");
  make_directory(path.parent_path());
  try {
    if (auto lock = within(kPatience, [&] { return FileLock::acquire(path); }))
      return *std::move(lock);
  } catch (const std::system_error& error) {
    throw memory_file_failed("open write lock", path, error.code());
  }
  throw memory_file_failed("acquire write lock", path,
                           "another memory writer is still active; retry the operation");
}

}  // namespace

MemoryScopeLock::MemoryScopeLock(MemoryScope scope, std::filesystem::path root)
    : scope_(scope), root_(std::move(root)), lock_(lock_scope(scope_, root_)) {
  if (scope != MemoryScope::session) keep_out_of_commits(scope, root_);
  JointChange::take_back(scope, root_);
}

std::optional<std::string> MemoryScopeLock::read(const std::string& file) const {
  const auto path = root_ / file;
  std::error_code none;
  if (scope_ != MemoryScope::global && std::filesystem::is_symlink(path, none)) {
    throw memory_file_failed("write", path, "it is a link to another file");
  }
  return read_memory_file(path);
}

bool MemoryScopeLock::edit(const std::string& file, const Edit& edit) const {
  const auto path = memory_file_place(scope_, root_, file);
  for (int tries = 50; tries > 0; --tries) {
    const auto before = read(file);
    const std::optional<std::string> after = edit(before);
    if (!after) return false;
    if (replace_memory_file(path, before, *after)) return true;
  }
  throw memory_unavailable("somebody else keeps writing " + path.string() + "; retry");
}

}  // namespace brask
