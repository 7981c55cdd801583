/*
 * Turns saved dialog turns into the text a model is given to read, and works out which withdrawn
 * facts still count. next_batch goes through the turns in order, strips and shortens each, leaves
 * out sentences that tell of withdrawn facts and redacts the joined text last; its through_turn
 * can be passed back as the point to read on from. The batch keeps the word marks of each turn
 * shown, with which turn_that_tells finds the turn closest to a fact.
 */
#include "memory/digest/transcript.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kContext = "brask_session_context";
constexpr std::size_t kQuestion = 700;
// The line that leads from the context to what the user has said.
constexpr std::string_view kAfterContext = "Respond directly to the user's message below";

// Without the blocks of a tag. One that never ends takes the rest with it, one that never began
// what was before.
std::string without_blocks(std::string_view text, std::string_view name) {
  const std::string tag(name);
  const std::string open = "<" + tag + ">", close = "</" + tag + ">";
  std::string kept;
  int depth = 0;
  while (!text.empty()) {
    if (text.starts_with(open)) {
      ++depth;
      text.remove_prefix(open.size());
    } else if (text.starts_with(close)) {
      depth > 0 ? void(--depth) : kept.clear();
      text.remove_prefix(close.size());
      if (const auto rest = trim_start(text);
          depth == 0 && tag == kContext && rest.starts_with(kAfterContext)) {
        // Without a line break the minimum is the last position, so the result starts at the very
        // end and nothing is left.
        text = rest.substr(std::min(rest.find('\n'), rest.size() - 1) + 1);
      }
    } else {
      // Searching from 1 takes a "<" that starts neither tag as text, so each round moves on by at
      // least one character.
      const std::size_t end = std::min(text.find('<', 1), text.size());
      if (depth == 0) kept += text.substr(0, end);
      text.remove_prefix(end);
    }
  }
  return kept;
}

std::string cleaned(std::string_view text, std::size_t most) {
  std::string clean(text);
  for (const std::string_view tag :
       {kContext, std::string_view("think"), std::string_view("thinking")}) {
    clean = without_blocks(clean, tag);
  }
  return std::string(first_characters(trim(clean), most));
}

std::string without_sentences(std::string_view text, const auto& left_out) {
  std::string kept;
  for (const std::string_view sentence : sentences_of(text)) {
    if (!left_out(marks_of(sentence))) kept += sentence;
  }
  return std::string(trim(kept));
}

std::string reply_in(const DialogTurnData& turn) {
  std::string reply;
  for (const auto& round : turn.model_rounds) {
    for (const auto& item : round.text_items) {
      const bool others = item.origin.is_subagent_item.value_or(false) ||
                          item.origin.subagent_session_id || item.origin.parent_task_tool_id;
      if (others || is_blank(item.content)) continue;
      reply += (reply.empty() ? "" : "\n") + std::string(trim(item.content));
    }
  }
  return reply;
}

// Keys in blocks go as a whole; of anything else the line.
std::string redacted(std::string_view transcript) {
  std::string kept;
  bool in_key = false;
  for (const std::string_view line : split_lines(transcript)) {
    const std::string lower = to_lower(line);
    if (in_key || lower.find("-----begin ") != lower.npos) {
      // A block that begins and ends on one line doesn't drop the next. One that doesn't end takes
      // the rest of the transcript, later turns included.
      in_key = lower.find("-----end ") == lower.npos;
      continue;
    }
    kept += looks_sensitive(line) ? "[redacted]" : std::string(line);
    kept += '\n';
  }
  return kept;
}

}  // namespace

std::string DigestBatch::turn_that_tells(std::string_view fact) const {
  const WordMarks words = marks_of(fact);
  const auto count = [&](const auto& turn) {
    return std::ranges::count_if(
        words, [&](auto mark) { return std::ranges::binary_search(turn.second, mark); });
  };
  // On a tie the first turn wins, and a turn is named even if no word matches; the id is empty
  // only if there are no turns. The binary search needs the marks of each turn to be sorted.
  const auto found = std::ranges::max_element(turns, {}, count);
  return found == turns.end() ? "" : found->first;
}

// A fact leaves the list once the user has stated it in a turn begun later than its withdrawal.
// One begun at the same time doesn't count, nor does what the agent says.
std::vector<WithdrawnFact> still_withdrawn(std::vector<WithdrawnFact> facts,
                                           const std::vector<DialogTurnData>& turns) {
  for (const DialogTurnData& turn : turns) {
    if (turn.kind != DialogTurnKind::user_dialog) continue;
    const auto is_older = [&](const WithdrawnFact& fact) { return fact.at < turn.start_time; };
    if (std::ranges::none_of(facts, is_older)) continue;
    const std::string said = cleaned(turn.user_message.content, kQuestion);
    for (const std::string_view sentence : sentences_of(said)) {
      // Asking whether the test server is alpha doesn't state that it is.
      if (trim(sentence).ends_with('?')) continue;
      const WordMarks words = marks_of(sentence);
      std::erase_if(facts, [&](const WithdrawnFact& fact) {
        return is_older(fact) && fact.is_told_by(words);
      });
    }
  }
  return facts;
}

bool looks_sensitive(std::string_view text) {
  constexpr std::array<std::string_view, 6> kMarks{"eyjhbgci", "ghp_",        "github_pat_",
                                                   "bearer ",  "-----begin ", "secret_key"};
  constexpr std::array<std::string_view, 8> kNames{
      "api_key",       "apikey",        "password",      "access_token",
      "refresh_token", "client_secret", "authorization", "cookie"};
  std::string lower = to_lower(text);
  const auto contains = [&](std::string_view part) { return lower.find(part) != lower.npos; };
  if (std::ranges::any_of(kMarks, contains)) return true;
  // Many words end so, such as "task-".
  for (std::size_t at = 0; (at = lower.find("sk-", at)) != lower.npos; ++at) {
    // In "task-1" the letter before "sk-" rules it out. At the start of the text a space is
    // assumed, so there it counts.
    const char before = at == 0 ? ' ' : lower[at - 1];
    if (!(before >= 'a' && before <= 'z') && !(before >= '0' && before <= '9')) return true;
  }
  // Makes a quoted name with spaces before its equals sign read as password=1. This comes after
  // the search for the marks, as two of them contain a space.
  std::erase_if(lower, [](char c) {
    return std::string_view(" \t\n\r\f\"'").find(c) != std::string_view::npos;
  });
  return std::ranges::any_of(kNames, [&](std::string_view name) {
    return contains(std::string(name) + "=") || contains(std::string(name) + ":");
  });
}

std::optional<DigestBatch> next_batch(const std::vector<DialogTurnData>& turns,
                                      std::optional<std::uint64_t> after,
                                      const std::vector<WithdrawnFact>& withdrawn) {
  constexpr std::size_t kAnswer = 900, kLongest = 6000, kMostTurns = 6;
  std::optional<DigestBatch> batch;
  std::size_t taken = 0, characters = 0;
  std::string transcript;
  std::vector<std::pair<std::string, WordMarks>> in_it;
  for (const DialogTurnData& turn : turns) {
    if (after && turn.turn_index <= *after) continue;
    // A turn in progress ends the batch instead of being skipped, so through_turn can't get past
    // it before it is done.
    if (turn.status == TurnStatus::inprogress || taken == kMostTurns) break;
    if (turn.status != TurnStatus::completed) continue;
    std::string said;
    if (turn.kind == DialogTurnKind::user_dialog) {
      const std::string asked = cleaned(turn.user_message.content, kQuestion);
      // Of what was said before a fact was withdrawn, all that may tell of it is left out. Later
      // the agent may repeat it, while the user knows what he says.
      const auto still_holds = [&](std::string_view text, bool by_agent) {
        return without_sentences(text, [&](const WordMarks& words) {
          return std::ranges::any_of(withdrawn, [&](const WithdrawnFact& fact) {
            return fact.at >= turn.start_time ? fact.may_be_told_by(words)
                                              : by_agent && fact.is_told_by(words);
          });
        });
      };
      const std::string question = withdrawn.empty() ? asked : still_holds(asked, false);
      const std::string reply = cleaned(reply_in(turn), kAnswer);
      const std::string answer = withdrawn.empty() ? reply : still_holds(reply, true);
      // If the whole question was left out, the answer goes too, even if some of it would remain.
      const bool is_withdrawn = question.empty() && !asked.empty();
      if (!is_withdrawn && !(question.empty() && answer.empty())) {
        said = "[Turn " + std::to_string(turn.turn_index) + "]\nUser: " + question +
               "\nAssistant: " + answer + "\n\n";
      }
    }
    characters += count_characters(said);
    // A turn that doesn't fit is left for the next batch. One has at most 700 and 900 characters
    // besides its labels, so the first fits within 6000 and reading can't get stuck on it; of
    // turns at full length, three fit.
    if (characters > kLongest) break;
    transcript += said;
    if (!said.empty()) in_it.emplace_back(turn.turn_id, marks_of(said));
    // Turns with nothing to show count as well and move through_turn on. Those that failed don't,
    // so if there are no others the result is empty.
    ++taken;
    batch = {turn.turn_index, ""};
  }
  if (batch) *batch = {batch->through_turn, redacted(transcript), withdrawn, std::move(in_it)};
  return batch;
}

}  // namespace brask
