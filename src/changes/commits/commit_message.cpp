#include "changes/commits/commit_message.h"

#include <algorithm>
#include <filesystem>
#include <ranges>
#include <set>

#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/providers/ask_model.h"
#include "settings/config/language.h"

namespace brask {

namespace {

// What the user wants. A model is asked for Chinese and a body when nobody says otherwise; our
// rules write English without one, and know the options by their exact words only.
struct Wishes {
  enum Writer { rules, model };
  Wishes(const Json& options, Writer writer)
      : format(trimmed_text(options["format"]).value_or("Conventional")),
        body(first_boolean(options, {"includeBody", "include_body"}).value_or(writer == model)),
        longest_title(std::clamp<std::uint64_t>(
            first_natural(options, {"maxTitleLength", "max_title_length"}).value_or(72), 24, 120)) {
    language = trimmed_text(options["language"]).value_or(writer == model ? "Chinese" : "English");
    const auto is = [&](const std::string& text, std::string_view word) {
      return writer == model ? equal_ignoring_case(text, word) : text == word;
    };
    simple = is(format, "Simple");
    if (is(language, "Chinese")) words = Language::simplified_chinese;
    if (is(language, kTraditionalChinese)) words = Language::traditional_chinese;
  }

  std::string language_for_model() const {
    constexpr std::size_t kLongest = 40;
    const std::string named(first_characters(one_line(language), kLongest));
    return Wording{named.c_str(), "Chinese (简体中文)", "Chinese (繁體中文)"}.in(words);
  }

  std::string format;
  bool body;
  std::uint64_t longest_title;
  bool simple = false;
  std::string language;
  Language words = Language::english;  // of our own texts
};

std::string title_of(const CommitText& text, std::string_view summary, const Wishes& wishes) {
  const std::string type(to_word(text.type));
  std::string title(summary);
  if (!wishes.simple && !summary.starts_with(type + ":") && !summary.starts_with(type + "(")) {
    title = type + (text.scope ? "(" + *text.scope + ")" : "") + ": " + title;
  }
  return std::string(first_characters(title, wishes.longest_title));
}

// --- By rules

enum class FileKind { documentation, test, configuration, code };

FileKind kind_of(const StagedChange& change) {
  const std::string path = to_lower(change.path);
  const auto is = [&](std::initializer_list<std::string_view> types) {
    return std::ranges::find(types, change.file_type) != types.end();
  };
  if (is({"md", "mdx", "txt", "rst"}) || contains_any(path, {"docs/"})) {
    return FileKind::documentation;
  }
  if (contains_any(path, {"test", "spec"})) return FileKind::test;
  if (is({"yml", "ini", "json", "toml", "yaml"})) return FileKind::configuration;
  return FileKind::code;
}

constexpr Wording kSeveral = {"update {} files", "更新 {} 个文件", "更新 {} 個檔案"};

std::string summary_of(const std::vector<StagedChange>& changes, Language language) {
  constexpr Wording kNothing = {"update workspace changes", "更新工作区变更", "更新工作區變更"},
                    kOne = {"update {}", "更新 {}", "更新 {}"};
  if (changes.empty()) return kNothing.in(language);
  if (changes.size() > 1) return fill_in(kSeveral.in(language), changes.size());
  const std::string name = std::filesystem::path(changes[0].path).filename().string();
  return fill_in(kOne.in(language), name.empty() ? changes[0].path : name);
}

CommitMessage message_by_rules(std::vector<StagedChange> changes, const Json& options) {
  const Wishes wishes(options, Wishes::rules);
  std::set<FileKind> kinds;
  std::set<std::string> modules;
  bool added = false;
  CommitMessage message;
  for (const StagedChange& change : changes) {
    message.additions += change.additions;
    message.deletions += change.deletions;
    kinds.insert(kind_of(change));
    added |= change.change_type == FileChangeType::added;
    const std::size_t slash = change.path.find('/');
    if (slash != 0 && slash != std::string::npos) modules.insert(change.path.substr(0, slash));
  }
  using enum FileKind;
  const auto has = [&](FileKind kind) { return kinds.contains(kind); };

  const auto add_pattern = [&](bool there, const char* name) {
    if (there) message.patterns.emplace_back(name);
  };
  add_pattern(added && has(code), "FeatureAddition");
  add_pattern(has(documentation), "DocumentationUpdate");
  add_pattern(has(test), "TestUpdate");
  add_pattern(has(configuration), "ConfigChange");
  add_pattern(message.patterns.empty() && !changes.empty(), "Refactoring");

  CommitText& text = message.text;
  if (has(documentation) && !has(code) && !has(test)) {
    text.type = CommitType::docs;
  } else if (has(test) && !has(code)) {
    text.type = CommitType::test;
  } else if (changes.empty() || (has(configuration) && !has(code))) {
    text.type = CommitType::chore;
  } else {
    text.type = added ? CommitType::feat : CommitType::refactor;
  }
  if (modules.size() == 1) text.scope = *modules.begin();
  text.title = title_of(text, summary_of(changes, wishes.words), wishes);
  if (wishes.body && !changes.empty()) {
    constexpr std::size_t kMostListed = 20;
    std::string body;
    for (const StagedChange& change : changes | std::views::take(kMostListed)) {
      if (!body.empty()) body += "\n";
      body += fill_in("- [{}] {}", to_word(change.change_type), change.path);
    }
    text.body = std::move(body);
  }
  text.confidence = changes.empty() ? 0.35 : 0.85;
  message.modules.assign(modules.begin(), modules.end());
  message.changes = std::move(changes);
  return message;
}

// --- By a model

constexpr std::string_view kInstructions =
    "You are a concise Git commit message generator. Output ONLY a single valid JSON object with "
    "keys: commit_type (one of feat|fix|docs|style|refactor|perf|test|chore|ci|revert), scope "
    "(string or null), title (concise summary without prefix), body (string or null), footer "
    "(string or null), confidence (number 0.0-1.0). Do not wrap in commentary.";

std::string question_about(const std::string& repository, const CommitMessage& message,
                           const Json& options, const PermissionPort::FileTest& kept) {
  const Wishes wishes(options, Wishes::model);
  constexpr std::size_t kMostListed = 40;
  std::string files;
  for (const StagedChange& change : message.changes | std::views::take(kMostListed)) {
    if (!files.empty()) files += "\n";
    files += fill_in("- {} {} (+{}/-{})", to_word(change.change_type), change.path,
                     change.additions, change.deletions);
  }
  return fill_in(
      "Generate a commit message in {}.\nFormat: {}\nMax title length: {}\nInclude body: {}\n\n"
      "Changed files ({}, +{} / -{}):\n{}\n\nDiff:\n{}",
      wishes.language_for_model(), wishes.format, wishes.longest_title,
      wishes.body ? "true" : "false", message.changes.size(), message.additions, message.deletions,
      files, diff_for_commit(repository, kept));
}

std::optional<CommitText> text_by_model(const std::string& repository, const CommitMessage& message,
                                        const Json& options, const DaemonModelCatalog& models,
                                        const TextsOfRepository& texts) {
  constexpr auto kLimit = std::chrono::seconds(30);
  try {
    const auto chat = texts.chat_model(repository);
    const Hearers hearers = models.hearers_in_chat(chat);
    auto config = models.for_commits(hearers);
    if (!config && hearers.are_here_only()) config = models.for_small_work_on_chat(chat);
    if (!config) return std::nullopt;
    config->max_output_tokens = 1024;
    const auto answer = within(kLimit, [&] {
      return ask_model(*config, kInstructions,
                       question_about(repository, message, options, texts.kept(repository)),
                       "commit-msg");
    });
    if (answer) return read_commit_answer(*answer, options, message.changes.size());
    log_warning("changes", "Commit message LLM generation timed out; falling back to heuristic");
  } catch (const Failure& failure) {
    log_warning("changes", fill_in("Commit message LLM generation failed ({}); falling back to "
                                   "heuristic",
                                   failure.what()));
  }
  return std::nullopt;
}

CommitType type_named(std::string_view written) {
  const std::string name = to_lower(trim(written));
  if (name == "bugfix") return CommitType::fix;
  if (name == "doc") return CommitType::docs;
  if (name == "feature") return CommitType::feat;
  if (name == "tests") return CommitType::test;
  return from_word<CommitType>(name).value_or(CommitType::chore);
}

}  // namespace

std::string CommitText::full() const {
  std::string text = title;
  for (const auto& part : {body, footer}) {
    if (part) text += "\n\n" + *part;
  }
  return text;
}

std::optional<CommitText> read_commit_answer(std::string_view answer, const Json& options,
                                             std::size_t changed_files) {
  const Wishes wishes(options, Wishes::model);
  const Json written = object_in_answer(answer);
  if (written.is_null()) return std::nullopt;
  for (const char* name : {"commit_type", "title"}) {
    if (written.find(name) && !written[name].text()) return std::nullopt;
  }
  CommitText text;
  text.type = type_named(written["commit_type"].text().value_or(""));
  text.scope = trimmed_text(written["scope"]);
  if (wishes.body) text.body = trimmed_text(written["body"]);
  text.footer = trimmed_text(written["footer"]);
  text.confidence = std::clamp(written["confidence"].number().value_or(0.85), 0.0, 1.0);
  const std::string title = trimmed_text(written["title"]).value_or("");
  std::string summary(trim(std::string_view(title).substr(0, title.find('\n'))));
  if (summary.empty()) {
    summary = fill_in(kSeveral.in(wishes.words), changed_files);
  }
  text.title = title_of(text, summary, wishes);
  return text;
}

CommitMessage propose_commit_message(const std::string& repository, const Json& options,
                                     const DaemonModelCatalog& models,
                                     const TextsOfRepository& texts) {
  std::error_code ignored;
  if (!std::filesystem::is_directory(repository, ignored)) {
    throw Failure("Repository directory does not exist: '" + repository + "'");
  }
  CommitMessage message = message_by_rules(commit_changes(repository), options);
  if (message.changes.empty()) return message;
  if (auto text = text_by_model(repository, message, options, models, texts)) {
    message.text = *std::move(text);
  }
  return message;
}

}  // namespace brask
