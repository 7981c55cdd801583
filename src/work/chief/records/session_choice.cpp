#include "work/chief/records/session_choice.h"

#include <algorithm>
#include <set>
#include <string_view>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/composed.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"

template struct brask::RecordCode<brask::ListAssistantSessionsRequest>;
template struct brask::RecordCode<brask::AssistantSessionSummary>;

namespace brask {

namespace {

// They say nothing about the subject.
constexpr std::string_view kCommonWords[] = {
    "also",   "code",   "done",   "file",    "find",    "from",    "have",    "help",    "into",
    "just",   "list",   "make",   "more",    "need",    "next",    "open",    "plan",    "read",
    "show",   "some",   "stop",   "task",    "test",    "that",    "then",    "this",    "what",
    "when",   "with",   "work",   "your",    "about",   "after",   "again",   "build",   "check",
    "clean",  "debug",  "error",  "files",   "issue",   "start",   "tests",   "using",   "write",
    "change", "config", "create", "delete",  "please",  "remove",  "review",  "server",  "status",
    "update", "verify", "window", "current", "project", "restart", "session", "continue"};
constexpr std::string_view kCommonPairs[] = {"一下", "一个", "继续", "更新", "修复", "检查",
                                             "测试", "处理", "查看", "帮我", "进行", "问题",
                                             "任务", "窗口", "对话", "会话"};
constexpr std::string_view kGenericTitles[] = {
    "fix",      "chat",     "test",   "update", "测试",        "更新",     "修复",    "general",
    "new chat", "untitled", "新对话", "新会话", "new session", "新建对话", "新建会话"};

bool is_in(const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::end(list);
}

// Where one kind ends the next word begins.
enum class Kind { none, letter, ideograph, hiragana, katakana };
Kind kind_of(char32_t c) {
  if ((c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF)) return Kind::ideograph;
  if (c == '-' || c == '_' || is_in_word(c)) {
    if (c >= 0x3040 && c <= 0x309F) return Kind::hiragana;
    return c >= 0x30A0 && c <= 0x30FF ? Kind::katakana : Kind::letter;
  }
  return Kind::none;
}

// The words of a folded text, and pairs of ideographs.
std::set<std::string> subjects_of(std::string_view text) {
  std::set<std::string> found;
  std::u32string word;
  Kind last = Kind::none;
  const auto end_word = [&] {
    std::string whole;
    for (const char32_t c : word) append_utf8(whole, c);
    if (word.size() >= 2 && !is_in(kCommonWords, whole) && !is_in(kCommonPairs, whole)) {
      found.insert(std::move(whole));
    }
  };
  for (const char32_t c : characters_of(text)) {
    const Kind kind = kind_of(c);
    if (kind != last || kind == Kind::ideograph) {
      end_word();
      // The next pair begins with the last ideograph.
      word.erase(0, kind == Kind::ideograph && last == kind ? word.size() - 1 : word.size());
    }
    if (kind != Kind::none) word += c;
    last = kind;
  }
  end_word();
  return found;
}

// Shorter words are mostly such as "the", in any language that has letters.
bool is_telling(std::string_view subject) {
  return count_characters(subject) >= 4 || is_cjk(characters_of(subject)[0]);
}

}  // namespace

const AssistantSessionSummary* select_reusable_assistant_session(
    const std::vector<AssistantSessionSummary>& sessions, const std::string& title,
    const std::string& summary) {
  constexpr std::uint64_t kMostTurns = 120;  // the model has long forgotten how a longer chat began
  const std::string query = folded(title + " " + summary);
  const auto wanted = subjects_of(query);
  const AssistantSessionSummary* best = nullptr;
  std::pair<std::size_t, std::uint64_t> best_rank;  // then the one in which something was said last
  for (const AssistantSessionSummary& session : sessions) {
    const std::string name = folded(trim(session.title));
    if (equal_ignoring_case(session.status, "archived") || session.turn_count > kMostTurns ||
        name.empty() || is_in(kGenericTitles, name)) {
      continue;
    }
    const auto subjects = subjects_of(name);
    std::vector<std::string> shared;
    std::ranges::set_intersection(wanted, subjects, std::back_inserter(shared));
    if (shared.empty()) continue;
    // A shorter title such as "API" may be a part of any word.
    std::string letters = one_line(name);
    std::erase(letters, ' ');
    const bool contained = count_characters(letters) >= 4 && query.find(name) != query.npos;
    // One word may be a common one, which no list has for all languages.
    const auto both = std::ranges::count_if(shared, is_telling);
    const bool has_most = both >= 2 && 2 * both > std::ranges::count_if(subjects, is_telling);
    if (!contained && !has_most) continue;
    // The whole title counts as much as two words more.
    const std::pair rank(shared.size() + (contained ? 2 : 0), session.last_active_at);
    if (rank <= best_rank) continue;
    best = &session;
    best_rank = rank;
  }
  return best;
}

}  // namespace brask
