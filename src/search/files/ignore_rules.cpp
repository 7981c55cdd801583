#include "search/files/ignore_rules.h"

#include <system_error>
#include <utility>

#include "base/files/read_file.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/text/byte_order_mark.h"
#include "base/text/lines.h"
#include "search/files/ignore_list.h"

namespace brask::search {

struct IgnoreFile {
  IgnoreList rules;
  std::size_t start;  // of the part of a path that the rules are about
  std::shared_ptr<const IgnoreFile> next;
};

namespace {

using std::filesystem::path;

// In bytes, also with all that braces stand for. Nobody writes that many rules, and each takes
// memory, and time for every file.
constexpr std::size_t kLargestFile = 1024 * 1024;

}  // namespace

IgnoreRules IgnoreRules::around(const std::string& directory) {
  IgnoreRules rules;
  for (std::size_t end = 0; end < directory.size();
       end = std::min(directory.find('/', end + 1), directory.size())) {
    rules = rules.enter(directory.substr(0, end), {true, true, true});
  }
  return rules;
}

IgnoreRules IgnoreRules::enter(const std::string& directory, Present present) const {
  IgnoreRules rules = *this;
  const auto add = [&](const path& file, Files& before) {
    const auto text = readable_file(file, kLargestFile);
    if (!text) return;
    IgnoreList list;
    std::size_t size = 0;
    for (const std::string_view line : split_lines(without_byte_order_mark(*text))) {
      try {
        if ((size += list.add(line)) > kLargestFile) return;
      } catch (const BadGlob&) {  // git passes over broken rules as well
      }
    }
    if (list.size() == 0) return;
    before = std::make_shared<const IgnoreFile>(
        IgnoreFile{std::move(list), directory.size() + 1, std::move(before)});
  };
  const std::string here = directory + "/";
  std::error_code error;
  if (present.git && std::filesystem::exists(here + ".git", error)) {
    // What holds in a repository around this one says nothing about its files.
    rules.in_repository_ = true;
    rules.git_ = nullptr;
    add(users_ignore_file(), rules.git_);
    if (const auto git = named_directories(here)) add(git->shared / "info/exclude", rules.git_);
  }
  if (present.gitignore && rules.in_repository_) add(here + ".gitignore", rules.git_);
  if (present.ignore) add(here + ".ignore", rules.everywhere_);
  return rules;
}

std::optional<bool> IgnoreRules::ask(const Files& files, std::string_view path, bool is_directory) {
  for (const IgnoreFile* file = files.get(); file; file = file->next.get()) {
    const auto ignored = file->rules.ignores(path.substr(file->start), is_directory);
    if (ignored) return ignored;
  }
  return std::nullopt;
}

std::optional<bool> IgnoreRules::ignores(std::string_view path, bool is_directory) const {
  for (const Files* nearest : {&everywhere_, &git_}) {
    if (const auto ignored = ask(*nearest, path, is_directory)) return ignored;
  }
  return std::nullopt;
}

std::optional<bool> IgnoreRules::git_ignores(std::string_view path, bool is_directory) const {
  return ask(git_, path, is_directory);
}

}  // namespace brask::search
