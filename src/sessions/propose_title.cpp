/*
 * Finds a short title for a session. propose_title() brings the length into range and lets
 * title_by_model() try first, if that is allowed and the message isn't blank. The model gets fixed
 * instructions and excerpts of the conversation, and read_title_answer() takes the bare title out
 * of its reply. No model, a timeout, a Failure or an empty answer all come back as nothing, and
 * then title_by_rules() makes the title from the first line of the message.
 */
#include "sessions/propose_title.h"

#include <algorithm>
#include <array>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/providers/ask_model.h"
#include "sessions/records/session_metadata.h"
#include "settings/config/global_config.h"
#include "settings/config/language.h"

namespace brask {

namespace {

using namespace std::string_view_literals;

// fill_in() gets the values for the two {} in this order: the greatest number of characters, then
// the sentence from language_rule(). Moving one means changing the call in title_by_model() as
// well.
constexpr const char* kInstructions =
    "You are a session title generator for a developer/assistant workspace sidebar. Write a "
    "clear, scannable title that puts the topic first, so that the user finds this conversation "
    "again later.\n\nRequirements:\n"
    "- Ideally 6 to 16 Chinese characters or 3 to 7 English words; never more than {} characters\n"
    "- {}\n"
    "- Name the concrete subject and what is done or intended, as in \"Docker 镜像瘦身\", "
    "\"React 表单校验修复\", \"SQLite 备份方案\"\n"
    "- Ignore greetings and filler (\"你好\", \"请问\", \"帮我\", \"麻烦\", \"看一下\", \"hi\"), "
    "leading numbering, URL schemes and local file paths, unless a file name is the topic itself\n"
    "- When there is an excerpt of the assistant's reply, title the task that both are about "
    "rather than repeat a vague opening\n"
    "- Output only the plain title, without quotes, brackets, markdown or punctuation at its end";

// Trimming the start first skips blank lines, so "\n\nA\nB" gives "A". Without a line break find()
// returns npos, and substr() takes the whole text.
std::string first_line(std::string_view text) {
  text = trim_start(text);
  return std::string(trim(text.substr(0, text.find('\n'))));
}

std::string language_rule(std::string_view message, const std::optional<std::string>& language) {
  constexpr Wording kNames = {"English", "Simplified Chinese", "Traditional Chinese"};
  const std::string chosen = to_lower(trim(language.value_or("")));
  const Language wanted = chosen.empty() ? language_of(message) : chosen_language(chosen);
  // English is demanded only where the setting itself begins with "en". With a blank setting and a
  // message taken for English, the model is told to follow the message instead.
  if (wanted == Language::english && !chosen.starts_with("en")) {
    return "Match the language of the user message";
  }
  return fill_in("Write the title in {} (unless the user explicitly wrote in another language)",
                 kNames.in(wanted));
}

std::string excerpt(std::string_view text) { return shortened(trim(text), 400, "..."); }

std::string question_about(const TitleRequest& request) {
  std::string question = "User message:\n" + excerpt(request.user_message) + "\n\n";
  if (request.assistant_reply && !is_blank(*request.assistant_reply)) {
    question += "Assistant reply excerpt:\n" + excerpt(*request.assistant_reply) + "\n\n";
  }
  return question + "Session title:";
}

std::optional<std::string> title_by_model(const TitleRequest& request, const ChosenSettings& chosen,
                                          const DaemonModelCatalog& models) {
  constexpr auto kLimit = std::chrono::seconds(12);
  auto config = models.for_small_work_on_chat(request.chat_model, chosen.title_model);
  // Nothing is logged here: having no model for this is an ordinary case.
  if (!config) return std::nullopt;
  config->max_output_tokens = 512;
  const std::string instructions = fill_in(kInstructions, request.most_characters,
                                           language_rule(request.user_message, chosen.language));
  try {
    const auto answer = within(kLimit, [&] {
      return ask_model(*config, instructions, question_about(request), "session-title");
    });
    // An answer without a usable title gives nothing too, so the caller falls back without a
    // warning.
    if (answer) return read_title_answer(*answer, request.most_characters);
    log_warning("sessions", "Session title LLM generation timed out; falling back to heuristic");
  } catch (const Failure& failure) {
    log_warning("sessions", fill_in("Session title LLM generation failed ({}); falling back to "
                                    "heuristic",
                                    failure.what()));
  }
  return std::nullopt;
}

std::string title_by_rules(std::string_view message, std::size_t most_characters) {
  std::string line = first_line(message);
  // The dash stands for itself, not for a range. "## Fix it" becomes "Fix it"; a line of nothing
  // but marks has no other character, so npos erases it whole and the default title is used.
  line.erase(0, line.find_first_not_of("#*->` "));
  line = one_line(line);
  if (line.empty()) return std::string(kNewSessionTitle);
  if (count_characters(line) <= most_characters) return line;
  // Leaves room for the ellipsis: with a limit of 24, 23 characters and "…" remain. The limit must
  // not be 0, or the subtraction would wrap around; propose_title() passes at least 8.
  return std::string(first_characters(line, most_characters - 1)) + "…";
}

// Without any of the marks at the end.
std::string_view trim_marks(std::string_view text, std::span<const std::string_view> marks) {
  // Marks are compared as whole strings because many take several bytes in UTF-8. Each round
  // shortens the text, so the loop ends.
  for (;;) {
    const auto mark = std::ranges::find_if(marks, [&](auto it) { return text.ends_with(it); });
    if (mark == marks.end()) return text;
    text.remove_suffix(mark->size());
  }
}

}  // namespace

std::optional<std::string> read_title_answer(std::string_view answer, std::size_t most_characters) {
  constexpr std::array kQuotes = {"\""sv, "'"sv,  "`"sv,  "‘"sv,  "’"sv,  "“"sv,  "”"sv,
                                  "《"sv, "》"sv, "「"sv, "」"sv, "【"sv, "】"sv, "*"sv};
  constexpr std::array kEnds = {"!"sv,  ","sv,  "."sv,  ":"sv,  ";"sv,  "?"sv, "…"sv,
                                "！"sv, "，"sv, "："sv, "；"sv, "？"sv, "。"sv};
  constexpr std::array kLabels = {"Session title:"sv, "Title:"sv, "标题："sv, "标题:"sv};
  // `title` is a view into this string, which therefore has to live until the end.
  const std::string line = first_line(without_thoughts(answer));
  std::string_view title = line;
  // Peels layers until a pass removes nothing; the 1 added lets the first pass run. "# 标题：《修复构建》。"
  // loses "# ", the label and "。" in the first pass, and only then are the brackets at the ends,
  // for the second to take.
  for (std::size_t before = title.size() + 1; title.size() < before;) {
    before = title.size();
    title = trim_marks(trim(title), kQuotes);
    for (const std::string_view quote : kQuotes) {
      while (title.starts_with(quote)) title.remove_prefix(quote.size());
    }
    // With nothing but such marks left the search gives npos, and min() keeps remove_prefix()
    // within the text.
    title.remove_prefix(std::min(title.find_first_not_of(" #*->"), title.size()));
    title = trim(title);
    for (const std::string_view label : kLabels) {
      if (title.starts_with(label)) title = trim(title.substr(label.size()));
    }
    title = trim_marks(title, kEnds);
  }
  const std::string clean = one_line(title);
  if (clean.empty()) return std::nullopt;
  return std::string(first_characters(clean, most_characters));
}

ProposedTitle propose_title(const TitleRequest& wanted, const GlobalConfig& settings,
                            const DaemonModelCatalog& models) {
  TitleRequest request = wanted;
  // A wish for 3 characters becomes 8, and one for 500 becomes 120.
  request.most_characters = std::clamp<std::size_t>(wanted.most_characters, 8, 120);
  const bool allowed =
      request.force_model || settings.app.ai_experience.enable_session_title_generation;
  if (allowed && !is_blank(request.user_message)) {
    if (auto title = title_by_model(request, settings.chosen, models))
      return {*std::move(title), true};
  }
  return {title_by_rules(request.user_message, request.most_characters), false};
}

}  // namespace brask
