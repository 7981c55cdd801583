// GitError: how working with a repository fails; and repositories that git refuses to open
// because their directory belongs to somebody else.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace brask {

class GitError : public Failure {
 public:
  enum Kind { repository_untrusted, command_failed };

  // The text is `about` behind a few words on the kind.
  GitError(Kind kind, const std::string& about, std::string detail = "");

  Kind kind;
  std::string about;   // for repository_untrusted the path of the repository, if known
  std::string detail;  // for repository_untrusted all that git said
};

// What a failure of git in a repository means: repository_untrusted or command_failed.
GitError classify_command_failure(std::string_view repository, const std::string& message);

// What people hear of the repository around a directory if git may not open it
// (base/git/trusted.h). Else empty.
std::string why_untrusted(const std::filesystem::path& directory);

bool is_ownership_refusal(std::string_view message);
bool is_missing_repository_message(std::string_view message);

// The repository that a refusal names.
std::optional<std::string> reported_repository_path(std::string_view message);

// A path as it stands in git's list of trusted directories: without quotes around it and
// separators behind it, and with Windows' separators turned. Nothing when that leaves none.
std::optional<std::string> normalize_reported_path(std::string_view path);

// What a user types into a shell to trust a directory. The path has to be valid UTF-8.
std::string manual_trust_command(std::string_view path);

}  // namespace brask
