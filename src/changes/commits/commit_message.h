// Proposes a message for the changes of a git working tree.
#pragma once

#include <array>
#include <cstdint>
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

// Gives the test for one repository. Throws Failure when nobody can tell.
using KeptInRepository = std::function<PermissionPort::FileTest(const std::string& repository)>;

// What options name as "language" for the script that "Chinese" doesn't stand for.
inline constexpr const char* kTraditionalChinese = "Traditional Chinese";

struct CommitMessage {
  CommitText text;
  std::vector<StagedChange> changes;
  std::vector<std::string> modules;   // top directories
  std::vector<std::string> patterns;  // "FeatureAddition" and the like
};

// The message follows from simple rules, unless a model of the user's writes a better one in
// time. `options` are what the user wants of it. Throws Failure when git can't tell the changes.
// `kept` tells which files the user keeps from models.
CommitMessage propose_commit_message(const std::string& repository, const Json& options,
                                     const DaemonModelCatalog& models,
                                     const KeptInRepository& kept);

// Reads what a model has answered. Nothing when that is no such message.
std::optional<CommitText> read_commit_answer(std::string_view answer, const Json& options,
                                             std::size_t changed_files);

}  // namespace brask
