/*
 * Reads text files for agents under two sets of rules. A path that lies in the project as it is
 * written counts against a common limit and must not lead to what is hidden at home; any other
 * path is taken as the user's own. Both then go through the same reading, which logs why a file is
 * refused but says nothing about one that isn't there.
 */
#include "settings/project_files.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// Without `not_in` the test for secrets is left out. That test comes before the one for the
// encoding, so a file with keys never sets `is_in_other_encoding`.
std::optional<std::string> read_text(const std::filesystem::path& path, const SecretPlaces* not_in,
                                     bool* is_in_other_encoding) {
  std::string fault;
  try {
    auto text = read_file(path, ProjectFiles::kLargest);
    if (!text) return std::nullopt;
    if (not_in && not_in->hold(path)) {
      fault = "it holds keys or passwords";
    } else if (!is_utf8(*text)) {
      fault = "it is no text in UTF-8";
      if (is_in_other_encoding) *is_in_other_encoding = true;
    } else {
      return text;
    }
  } catch (const std::system_error& error) {
    // For "good/below", where "good" is a file, the system reports this error. It means the same
    // as a missing file and gives no warning.
    if (error.code() == std::errc::not_a_directory) return std::nullopt;
    fault = os_error(error.code());
  }
  log_warning("settings", fill_in("{} isn't read: {}", path.string(), fault));
  return std::nullopt;
}

}  // namespace

// Compares where the file really is with where the project shows it, and refuses only if the first
// is hidden and the second isn't. So "clone/private", a link to ~/.bash_history, is refused, while
// "clone/shared", which leads to ~/shared/rules, isn't. Needs a project, which read has made sure
// of.
bool ProjectFiles::leads_to_hidden(const std::filesystem::path& path) const {
  const char* const home_variable = std::getenv("HOME");
  if (!home_variable) return false;
  std::error_code error;
  const auto real = [&](const std::filesystem::path& it) {
    return std::filesystem::canonical(it, error).native();
  };
  const std::string home = real(home_variable), project = real(*project_), file = real(path);
  const std::filesystem::path written =
      project / path.lexically_normal().lexically_relative(project_->lexically_normal());
  return is_hidden_at_home(file, home, project) &&
         !is_hidden_at_home(written.native(), home, project);
}

std::optional<std::string> ProjectFiles::read(const std::filesystem::path& path,
                                              bool* is_in_other_encoding) const {
  // Compares the paths as written, without following links. A link in the project therefore stays
  // under the rules of the project, wherever it leads.
  const bool is_users =
      !project_ || !is_within(path.lexically_normal(), project_->lexically_normal());
  if (is_users) return read_text(path, &secrets_, is_in_other_encoding);
  if (read_ > kLargest) return std::nullopt;
  if (leads_to_hidden(path)) {
    log_warning("settings",
                fill_in("{} isn't read: it leads to what is hidden at home", path.string()));
    return std::nullopt;
  }
  auto text = read_text(path, &secrets_, is_in_other_encoding);
  // The text that goes over the limit is still returned, and only later reads get nothing. After 8
  // bytes, a file of 4194304 makes 4194312, which is too much for the next one. Links to one file
  // count each time.
  if (text && (read_ += text->size()) > kLargest) {
    log_warning("settings", "A project brings too much: nothing is read after " + path.string());
  }
  return text;
}

std::optional<std::string> ProjectFiles::read_users(const std::filesystem::path& path) {
  return read_text(path, nullptr, nullptr);
}

// Sorting before the cut makes the choice of names the same each time. The cut comes before the
// look at each file, so that no more than 1000 are looked at, and fewer may be returned even if
// more regular files exist.
std::vector<std::filesystem::path> ProjectFiles::list(const std::filesystem::path& directory) {
  constexpr std::size_t kMostNames = 1000;  // whoever packs a project may have any number of links
  std::vector<std::filesystem::path> files = entries_in(directory);
  std::ranges::sort(files);
  files.resize(std::min(files.size(), kMostNames));
  std::erase_if(files, [](const auto& file) {
    std::error_code unknown;
    return !std::filesystem::is_regular_file(file, unknown);
  });
  return files;
}

}  // namespace brask
