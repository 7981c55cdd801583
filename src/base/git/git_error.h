// GitError: how working with a repository fails; and repositories that git refuses to open.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace brask {

class GitError : public Failure {
 public:
  enum Kind { repository_untrusted, command_failed };

  // The text is `about` behind a few words on the kind.
  GitError(Kind kind, const std::string& about);

  Kind kind;
  std::string about;  // what git said; for repository_untrusted the path of the repository
};

// What a failure of git in a directory means. Which repository is strange there the message doesn't
// tell: a path may have anything in it, such as the end of a line and another path.
GitError classify_command_failure(const std::string& directory, const std::string& message);

bool is_ownership_refusal(std::string_view message);
bool is_missing_repository_message(std::string_view message);

// What a user types into a shell to trust a directory. The path has to be valid UTF-8.
std::string manual_trust_command(std::string_view path);

}  // namespace brask
