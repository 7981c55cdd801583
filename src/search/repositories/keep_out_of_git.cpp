#include "search/repositories/keep_out_of_git.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/read_file.h"
#include "base/text/trim.h"
#include "search/files/repository_paths.h"

namespace brask::search {

namespace {

// Whether git takes a line of .gitignore for the name of the folder.
bool names(std::string_view line, std::string_view folder) {
  line = trim_end(line);
  if (line.starts_with('/')) line.remove_prefix(1);
  if (line.ends_with('/')) line.remove_suffix(1);
  return line == folder;
}

}  // namespace

void keep_out_of_git(const std::filesystem::path& repo_root, const std::filesystem::path& folder) {
  const std::string root = normalize_path(repo_root);
  const std::string place = normalize_path(folder);
  const auto within = path_within(root, place);
  if (!within || within->empty()) return;

  const std::filesystem::path file = repo_root / ".gitignore";
  const std::string text = read_file(file).value_or("");
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    if (names(line, *within)) return;
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
  }
  const Descriptor out(
      ::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0666));
  if (!out) {
    throw std::system_error(errno, std::generic_category(), "Can't write " + file.string());
  }
  const bool is_open_line = !text.empty() && !text.ends_with('\n');
  write_all(out.get(), std::string(is_open_line ? "\n/" : "/").append(*within).append("/\n"));
}

}  // namespace brask::search
