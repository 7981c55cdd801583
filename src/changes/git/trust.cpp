#include "changes/git/trust.h"

#include <filesystem>

#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/trusted.h"
#include "base/log/attempt.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

bool is_pattern(const std::string& entry) {
  return entry == "*" || entry.ends_with("/*") || entry.starts_with("%(prefix)/");
}

}  // namespace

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
  // Looks work all the same, but not all that the user may ask for.
  attempt("git", "Nobody knows what " + directory + " brings along", [&] {
    refused = strange_part(directory, ItsPrograms::all, true);
    const auto git = nearest_repository(directory);
    if (!refused && git && is_partial(*git) && !has_yes(*git)) refused = git->top;
  });
  const bool is_another_users = is_ownership_refusal(detail);
  if (is_another_users) refused = classify_command_failure(directory, detail).about;
  if (refused) {
    return report("trust_required", *refused, detail.empty() ? Json() : Json(detail),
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
  JsonArray added;
  const auto outcome = [&] {
    report.set("alreadyTrusted", is_trusted);
    report.set("addedEntries", std::move(added));
    return report;
  };
  if (is_trusted) return outcome();
  if (report["state"] == "not_a_repository") {
    throw Failure(std::string(report["detail"].text().value_or("")));
  }
  const std::string path(*report["repositoryPath"].text());
  if (!trust(path)) {
    throw Failure("The \".git\" there leads to the repository of another folder: " + path);
  }
  report = trust_report(git);
  // Another one may lie in there, and is asked about by itself.
  if (report["state"] == "trusted" || report["repositoryPath"] != path) return outcome();

  // It belongs to somebody else, so git itself refuses it.
  if (is_pattern(path)) {
    // It would trust more than this repository.
    report.set("detail",
               "Git reads '" + path + "' as a safe.directory pattern, not as a literal path");
    return outcome();
  }
  std::vector<std::string> candidates = {path};
  // Some versions of git name the directory ".git", and want the one around it.
  if (path.ends_with("/.git")) candidates.push_back(path.substr(0, path.size() - 5));

  const PanelGit settings(std::filesystem::temp_directory_path());
  for (const std::string& entry : candidates) {
    if (!is_listed_as_safe(entry)) {
      settings.text("Failed to trust Git repository",
                    {"config", "--global", "--add", "safe.directory", entry}, {.changes = true});
      added.emplace_back(entry);
    }
    report = trust_report(git);
    if (report["state"] == "trusted") break;
  }
  return outcome();
}

}  // namespace brask
