#include "changes/commits/commit_commands.h"

#include "base/json/as_list.h"
#include "base/json/path_text.h"
#include "base/text/ascii.h"
#include "changes/git/git_commands.h"
#include "settings/config/global_config.h"
#include "settings/config/language.h"

namespace brask {

namespace {

// "Feat", but "CI".
std::string type_name(CommitType type) {
  if (type == CommitType::ci) return "CI";
  std::string name(to_word(type));
  name[0] = to_upper(name[0]);
  return name;
}

struct Proposals {
  const DaemonModelCatalog& models;
  const ConfigStore& settings;
  const FileRouting& routing;
  const TextsOfRepository texts;

  // In the application's language, unless the request names another.
  CommitMessage propose(const char* command, const Call& call, Json options) const {
    const std::string named = required_path(call.params(), {"repoPath", "repo_path"});
    const auto id = filled_deciding_text(call.params(), {"workspaceId", "workspace_id"});
    const std::string repository =
        git_directory(command, {{"repoPath", named}, {"workspaceId", id}}, routing);
    if (!options.object()) options = JsonObject();
    const auto language = settings.config()->chosen.language;
    const auto wanted = trimmed_text(std::as_const(options)["language"]);
    constexpr Wording kNames = {"English", "Chinese", kTraditionalChinese};
    if (language && (!wanted || equal_ignoring_case(*wanted, "Chinese"))) {
      const Language own = chosen_language(language);
      if (!wanted || own == Language::traditional_chinese) options.set("language", kNames.in(own));
    }
    return propose_commit_message(repository, options, models, texts);
  }
};

Json whole(const CommitMessage& message) {
  const CommitText& text = message.text;
  JsonArray files;
  for (const StagedChange& it : message.changes) {
    files.push_back({{"path", it.path},
                     {"changeType", to_word(it.change_type)},
                     {"additions", it.additions},
                     {"deletions", it.deletions},
                     {"fileType", it.file_type}});
  }
  JsonObject answer = {{"title", text.title},
                       {"fullMessage", text.full()},
                       {"commitType", type_name(text.type)},
                       {"confidence", text.confidence},
                       {"changesSummary",
                        {{"totalAdditions", message.additions},
                         {"totalDeletions", message.deletions},
                         {"filesChanged", message.changes.size()},
                         {"fileChanges", std::move(files)},
                         {"affectedModules", as_list(message.modules)},
                         {"changePatterns", as_list(message.patterns)}}}};
  if (text.body) answer.set("body", *text.body);
  if (text.footer) answer.set("footer", *text.footer);
  if (text.scope) answer.set("scope", *text.scope);
  return answer;
}

Json preview(const CommitMessage& message) {
  JsonObject answer = {
      {"title", message.text.title},           {"commitType", type_name(message.text.type)},
      {"confidence", message.text.confidence}, {"filesChanged", message.changes.size()},
      {"additions", message.additions},        {"deletions", message.deletions}};
  if (message.text.scope) answer.set("scope", *message.text.scope);
  return answer;
}

}  // namespace

void add_commit_commands(Router& router, const DaemonModelCatalog& models,
                         const ConfigStore& settings, const FileRouting& routing,
                         TextsOfRepository texts) {
  const Proposals all{models, settings, routing, std::move(texts)};
  const auto add = [&](const char* name, Json (*shown)(const CommitMessage&), bool has_options) {
    router.add(name, [=](Call& call) {
      return shown(all.propose(name, call, has_options ? call.params()["options"] : Json()));
    });
  };
  add("generate_commit_message", whole, true);
  add("quick_commit_message", whole, false);
  add("preview_commit_message", preview, false);
}

}  // namespace brask
