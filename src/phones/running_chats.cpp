#include "phones/running_chats.h"

#include <vector>

#include "base/json/elements.h"
#include "base/json/json_or_null.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/trim.h"
#include "phones/loose_json.h"

namespace brask {

RunningChats::Chat& RunningChats::chat(Chats& chats, const std::string& session) {
  Chat* const known = chats.find(session);
  return known ? *known : chats.put(session, {});
}

void RunningChats::begin_turn(const std::string& session, const std::string& turn,
                              std::uint64_t seq) {
  const auto chats = chats_.lock();
  Chat& running = chat(*chats, session);
  // The end of a turn in another window may be told later.
  const bool is_next = !running.turn_id.empty() && running.turn_id != turn;
  running = {.turn_id = turn, .ended = is_next ? seq : running.ended};
}

void RunningChats::end_turn(const std::string& session, const std::string& turn,
                            std::uint64_t seq) {
  const auto chats = chats_.lock();
  Chat* const known = chats->find(session);
  if (!known || known->turn_id != turn) return;
  *known = {.ended = seq, .question = std::move(known->question)};
  if (known->question) known->question->is_over = true;
}

bool RunningChats::may_show_ended(const std::string& session, std::uint64_t seen) {
  const auto chats = chats_.lock();
  const Chat* const known = chats->find(session);
  return known && known->ended > seen;
}

std::string RunningChats::add(const std::string& session, const std::string& kind,
                              const std::string& round, const std::string& text) {
  const auto chats = chats_.lock();
  Chat& running = chat(*chats, session);
  const auto [last, is_first] = running.last_rounds.try_emplace(kind, round);
  const bool begins_line = !is_first && std::exchange(last->second, round) != round;
  std::string shown = (begins_line ? "\n" : "") + text;
  if (kind == "thinking") return shown;
  if (is_first || begins_line) {
    running.round = round;
    running.round_start = running.answer.size() + (begins_line ? 1 : 0);
  }
  running.answer += shown;
  return shown;
}

bool RunningChats::begin_anew(const std::string& session, const std::string& round) {
  const auto chats = chats_.lock();
  Chat* const known = chats->find(session);
  if (!known || known->round != round || known->answer.size() <= known->round_start) return false;
  known->answer.resize(known->round_start);
  return true;
}

std::optional<RunningChats::Answer> RunningChats::answer(const std::string& session) {
  const auto chats = chats_.lock();
  const Chat* const known = chats->find(session);
  if (!known || known->turn_id.empty()) return std::nullopt;
  return Answer{known->turn_id, known->answer};
}

ChatQuestion RunningChats::ask(const std::string& session, const std::string& id, Json questions,
                               std::uint64_t seq) {
  const auto chats = chats_.lock();
  Chat& asking = chat(*chats, session);
  asking.question = {id, asking.turn_id, std::move(questions), asking.question ? seq : 0};
  return *asking.question;
}

std::optional<ChatQuestion> RunningChats::take_question(const std::string& session,
                                                        std::uint64_t seen) {
  const auto chats = chats_.lock();
  Chat* const known = chats->find(session);
  if (!known || !known->question) return std::nullopt;
  const ChatQuestion now = *known->question;
  if (now.is_over) {
    known->question.reset();
  } else {
    known->question->is_over = now.seq <= seen;
  }
  return now;
}

std::string shown_question(const Json& questions) {
  std::vector<std::string> lines;
  for (const Json& question : elements(questions)) {
    lines.push_back(text_of(question, {"question"}).value_or(""));
    std::size_t number = 0;
    for (const Json& option : elements(question["options"])) {
      const std::string more = text_of(option, {"description"}).value_or("");
      lines.push_back(std::to_string(++number) + ". " + text_of(option, {"label"}).value_or("") +
                      (is_blank(more) ? "" : ": " + more));
    }
  }
  return joined(lines, "\n");
}

std::string shown_answers(const Json& result) {
  const Json answers = json_or_null(result.text().value_or(""));
  if (!answers.object()) return "";
  std::vector<std::string> lines;
  for (const auto& [question, answer] : *answers.object()) {
    std::vector<std::string_view> chosen;
    if (const auto text = answer.text()) chosen.push_back(*text);
    for (const Json& it : elements(answer)) chosen.push_back(it.text().value_or(""));
    lines.push_back("> " + joined(chosen, ", "));
  }
  return joined(lines, "\n");
}

namespace {

std::optional<std::string> choice_in(const Json& question, std::string_view said) {
  std::size_t number = 0;
  for (const Json& option : elements(question["options"])) {
    const std::string label = text_of(option, {"label"}).value_or("");
    if (trim(said) == std::to_string(++number) || lower_case(trim(said)) == lower_case(label)) {
      return label;
    }
  }
  return std::nullopt;
}

Json answer_to(const Json& question, std::string_view said) {
  if (question["multiSelect"] != true) {
    return choice_in(question, said).value_or(std::string(trim(said)));
  }
  JsonArray chosen;
  for (std::string_view rest = said; !rest.empty();) {
    const auto choice = choice_in(question, take_until(',', rest));
    if (!choice) return JsonArray{trim(said)};
    chosen.push_back(*choice);
  }
  return chosen;
}

}  // namespace

JsonObject answers_to(const Json& questions, const std::string& said) {
  std::vector<std::string_view> lines = split_lines(said);
  std::erase_if(lines, [](std::string_view line) { return is_blank(line); });
  const auto all = elements(questions);
  const bool has_one_each = lines.size() == all.size();
  JsonObject answers;
  for (std::size_t at = 0; at < all.size(); ++at) {
    answers.set(std::to_string(at), answer_to(all[at], has_one_each ? lines[at] : said));
  }
  return answers;
}

bool is_choice(const Json& questions, const std::string& said) {
  const JsonObject answers = answers_to(questions, said);
  const auto all = elements(questions);
  for (std::size_t at = 0; at < all.size(); ++at) {
    const Json& answer = answers[std::to_string(at)];
    const JsonArray one = {answer};
    for (const Json& label : answer.array() ? *answer.array() : one) {
      if (!choice_in(all[at], label.text().value_or(""))) return false;
    }
  }
  return !all.empty();
}

}  // namespace brask
