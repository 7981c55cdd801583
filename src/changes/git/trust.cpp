#include "changes/git/trust.h"

#include <set>

#include "base/async/guarded.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/trusted.h"
#include "base/log/attempt.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

auto& asked_about = *new Guarded<std::set<std::filesystem::path>>;

}  // namespace

std::string question_about(const std::filesystem::path& repository) {
  asked_about.lock()->insert(repository);
  return "git_repository_untrusted: " + repository.native();
}

bool is_repository(const PanelGit& git) {
  const auto found = nearest_repository(git.directory());
  return found && found->top.filename() != ".git";
}

Json trust_report(const PanelGit& git) {
  const auto report = [](const char* state, const std::string& path, const Json& detail = {},
                         const Json& command = {}) -> Json {
    return {
        {"state", state}, {"repositoryPath", path}, {"detail", detail}, {"manualCommand", command}};
  };
  const std::string directory(directory_without_slashes(git.directory()));
  if (is_missing(directory)) return report("not_a_repository", directory, "Path does not exist");
  const Output top = git.run({"rev-parse", "--show-toplevel"});
  const std::string detail = top.status.success() ? "" : git_complaint(top);
  std::optional<std::string> refused;
  const char* reason = "It has hooks or settings of its own that may start programs";
  // Looks work all the same, but not all that the user may ask for.
  attempt("git", "Nobody knows what " + directory + " brings along", [&] {
    refused = strange_part(directory);
    const auto tree = nearest_repository(directory);
    const bool is_open = tree && !has_yes(*tree) && asked_about.lock()->contains(tree->top);
    if (!refused && is_open) {
      refused = tree->top;
      reason = "Git is to fetch missing files or to push to a folder. Both may start programs";
    }
  });
  const bool is_another_users = is_ownership_refusal(detail);
  if (is_another_users) refused = classify_command_failure(directory, detail).about;
  if (refused) {
    return report("trust_required", *refused, detail.empty() ? reason : detail,
                  is_another_users ? Json(manual_trust_command(*refused)) : Json());
  }
  if (top.status.success()) return report("trusted", top.text.substr(0, top.text.size() - 1));
  if (is_missing_repository_message(detail)) return report("not_a_repository", directory, detail);
  // One without a working tree has no top.
  if (is_repository(git)) return report("trusted", directory);
  throw Failure("Failed to inspect Git repository trust: " + detail);
}

Json trust_repository(const PanelGit& git) {
  Json report = trust_report(git);
  const bool is_trusted = report["state"] == "trusted";
  if (report["state"] == "not_a_repository") {
    throw Failure(std::string(report["detail"].text().value_or("")));
  }
  JsonArray added;
  const std::string path(*report["repositoryPath"].text());
  const auto is_refused = [&] {
    report = trust_report(git);
    // Another one may lie in there, and is asked about by itself.
    return report["state"] != "trusted" && report["repositoryPath"] == path;
  };
  if (!is_trusted && !trust(path)) {
    throw Failure("The \".git\" there leads to the repository of another folder: " + path);
  }
  if (!is_trusted && is_refused()) {
    // It belongs to somebody else, so git itself refuses it.
    std::vector<std::string> entries = {path};
    // Some versions of git name the directory ".git", and want the one around it.
    if (path.ends_with("/.git")) entries.push_back(path.substr(0, path.size() - 5));
    for (const std::string& entry : entries) {
      if (entry.ends_with("/*")) {  // that would trust more than this repository
        report.set("detail",
                   "Git reads '" + path + "' as a safe.directory pattern, not as a literal path");
        break;
      }
      if (!is_listed_as_safe(entry)) {
        PanelGit(std::filesystem::temp_directory_path())
            .text("Failed to trust Git repository",
                  {"config", "--global", "--add", "safe.directory", entry}, {.changes = true});
        added.emplace_back(entry);
      }
      if (!is_refused()) break;
    }
  }
  report.set("alreadyTrusted", is_trusted);
  report.set("addedEntries", std::move(added));
  return report;
}

}  // namespace brask
