// Proposes a message for the changes of a git working tree.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "changes/commits/commit_changes.h"
#include "models/catalog/model_catalog.h"

namespace brask {

enum class CommitType { feat, fix, docs, style, refactor, perf, test, chore, revert, ci };
constexpr auto words(CommitType) {
  return std::array{"feat", "fix",  "docs",  "style",  "refactor",
                    "perf", "test", "chore", "revert", "ci"};
}

struct CommitText {
  CommitType type = CommitType::chore;
  std::optional<std::string> scope;
  std::string title;  // with the type before it, unless the user wants a simple one
  std::optional<std::string> body;
  std::optional<std::string> footer;
  double confidence = 0;

  std::string full() const;
};

// What models may read of a repository. Both throw Failure when nobody can tell.
struct TextsOfRepository {
  std::function<PermissionPort::FileTest(const std::string& repository)> kept;  // from all models
  // The model of the latest chat there, which may hear the rest.
  std::function<std::optional<std::string>(const std::string& repository)> chat_model;
};

// What options name as "language" for the script that "Chinese" doesn't stand for.
inline constexpr const char* kTraditionalChinese = "Traditional Chinese";

struct CommitMessage {
  CommitText text;
  std::vector<StagedChange> changes;
  std::uint64_t additions = 0;  // lines, in all of these
  std::uint64_t deletions = 0;
  std::vector<std::string> modules;   // top directories
  std::vector<std::string> patterns;  // "FeatureAddition" and the like
};

// The message follows from simple rules, unless a model of the user's writes a better one in
// time. `options` are what the user wants of it. Throws Failure when git can't tell the changes.
CommitMessage propose_commit_message(const std::string& repository, const Json& options,
                                     const DaemonModelCatalog& models,
                                     const TextsOfRepository& texts);

// Reads what a model has answered. Nothing when that is no such message.
std::optional<CommitText> read_commit_answer(std::string_view answer, const Json& options,
                                             std::size_t changed_files);

}  // namespace brask
