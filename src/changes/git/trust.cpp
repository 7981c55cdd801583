/*
 * Finds out whether the user still has to allow work in a repository, and records it when he does.
 * Two things can stand in the way: git refuses the owner, or the user hasn't said yes to programs
 * that the repository would start. question_about() keeps the reason for the second in a map that
 * the whole process shares, and trust_report() reads it there. trust_repository() notes the yes
 * first, then adds entries to the user's git settings for as long as a new report still names a
 * command.
 */
#include "changes/git/trust.h"

#include <map>

#include "base/async/guarded.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/trusted.h"
#include "base/process/cage.h"
#include "base/text/fill_in.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

// Only the path may follow this, since question_in_words() takes everything after it for the path.
constexpr std::string_view kUntrusted = "git_repository_untrusted: ";

// Each with the reason.
auto& asked_about = *new Guarded<std::map<std::filesystem::path, std::string>>;

}  // namespace

std::string question_about(const std::filesystem::path& repository, const std::string& reason) {
  // A later question about the same repository replaces the earlier reason.
  asked_about.lock()->insert_or_assign(repository, reason);
  return std::string(kUntrusted) + repository.native();
}

bool is_question(std::string_view text) { return text.starts_with(kUntrusted); }

std::string question_in_words(const std::string& text) {
  if (!is_question(text)) return text;
  return fill_in(
      "The project {} has hooks or settings of its own that may start programs. Say in the "
      "application's Git panel whether you trust it, and approve again",
      text.substr(kUntrusted.size()));
}

bool is_repository(const PanelGit& git) {
  const auto found = nearest_repository(git.directory());
  return found && found->top.filename() != ".git";
}

// Git's own refusal is looked at before the user's yes, and is the only answer with a command. By
// that command trust_repository() sees that the settings need an entry.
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
  if (is_ownership_refusal(detail)) {
    const std::string refused = classify_command_failure(directory, detail).about;
    return report("trust_required", refused, detail, manual_trust_command(refused));
  }
  const auto tree = nearest_repository(directory);
  if (tree && !has_yes(*tree)) {
    // Nobody has asked him when chats keep nothing there for going back.
    if (!Cage::exists() && is_strange(*tree, ItsPrograms::all_but_hooks)) question_about(tree->top);
    // An empty reason means that nothing has raised the question so far, and the report goes on as
    // if there were a yes.
    const std::string reason = (*asked_about.lock())[tree->top];
    if (!reason.empty()) return report("trust_required", tree->top, reason);
  }
  // Git ends the path with a newline. Only that one character goes, so a path that ends in a space
  // stays right.
  if (top.status.success()) return report("trusted", top.text.substr(0, top.text.size() - 1));
  if (is_missing_repository_message(detail)) return report("not_a_repository", directory, detail);
  // One without a working tree has no top.
  if (is_repository(git)) return report("trusted", directory);
  throw Failure("Failed to inspect Git repository trust: " + detail);
}

Json trust_repository(const PanelGit& git) {
  Json report = trust_report(git);
  if (report["state"] == "not_a_repository") {
    throw Failure(std::string(report["detail"].text().value_or("")));
  }
  // Taken before anything changes, because the reports below already reflect the new yes.
  const bool is_trusted = report["state"] == "trusted";
  const std::string path(*report["repositoryPath"].text());
  if (!trust(path)) {
    throw Failure("The \".git\" there leads to the repository of another folder: " + path);
  }
  report = trust_report(git);
  // Some versions of git name the directory ".git", and want the one around it.
  std::vector<std::string> entries = {path};
  JsonArray added;
  // The five characters are "/.git", so "/srv/app/.git" also gives "/srv/app".
  if (path.ends_with("/.git")) entries.push_back(path.substr(0, path.size() - 5));
  for (const std::string& entry : entries) {
    if (!report["manualCommand"].text()) break;  // git itself has nothing against it
    if (entry.ends_with("/*")) {                 // that would trust more than this repository
      report.set("detail",
                 "Git reads '" + path + "' as a safe.directory pattern, not as a literal path");
      break;
    }
    if (!is_listed_as_safe(entry)) {
      // The entry goes into the user's settings, so git needn't run in the repository that it
      // refuses.
      PanelGit(std::filesystem::temp_directory_path())
          .text("Failed to trust Git repository",
                {"config", "--global", "--add", "safe.directory", entry}, {.changes = true});
      added.emplace_back(entry);
    }
    // Asked anew after each entry, so the second is added only if the first wasn't enough.
    report = trust_report(git);
  }
  // These come last because each new report replaces the whole object.
  report.set("alreadyTrusted", is_trusted);
  report.set("addedEntries", std::move(added));
  return report;
}

}  // namespace brask
