#include "work/chief/records/session_choice.h"

#include <algorithm>
#include <set>
#include <string_view>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

template struct brask::RecordCode<brask::ListAssistantSessionsRequest>;
template struct brask::RecordCode<brask::ListAssistantSessionsResponse>;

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

bool is_ideograph(char32_t c) {
  return (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF);
}
bool is_in_words(char32_t c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-';
}

// Words in lower case, and pairs of ideographs.
std::set<std::string> subjects_of(std::string_view text) {
  std::set<std::string> found;
  std::string word, before;  // `before` is the ideograph that stands before this place
  const auto end_word = [&] {
    if (word.size() >= 2 && !is_in(kCommonWords, to_lower(word))) found.insert(to_lower(word));
    word.clear();
  };
  for (const char32_t code : characters_of(text)) {
    std::string character;
    append_utf8(character, code);
    if (is_in_words(code)) {
      word += character;
      before.clear();
      continue;
    }
    end_word();
    if (!is_ideograph(code)) {
      before.clear();
      continue;
    }
    if (!before.empty() && !is_in(kCommonPairs, before + character))
      found.insert(before + character);
    before = character;
  }
  end_word();
  return found;
}

bool is_strong(const std::string& subject) {
  return subject.size() > 3 && static_cast<unsigned char>(subject[0]) < 0x80;
}

}  // namespace

const AssistantSessionSummary* select_reusable_assistant_session(
    const std::vector<AssistantSessionSummary>& sessions, const std::string& title,
    const std::string& summary) {
  constexpr std::uint64_t kMostTurns = 120;
  constexpr std::size_t kContained = 20, kShared = 10, kShortTitle = 4;
  const std::string query = to_lower(title + " " + summary);
  const auto wanted = subjects_of(query);
  const AssistantSessionSummary* best = nullptr;
  std::size_t best_score = 0;
  for (const AssistantSessionSummary& session : sessions) {
    const std::string name = to_lower(trim(session.title));
    if (equal_ignoring_case(session.status, "archived") || session.turn_count > kMostTurns ||
        name.empty() || is_in(kGenericTitles, name)) {
      continue;
    }
    std::vector<std::string> shared;
    std::ranges::set_intersection(wanted, subjects_of(name), std::back_inserter(shared));
    if (shared.empty()) continue;
    std::string letters = one_line(name);
    std::erase(letters, ' ');
    const bool contained =
        count_characters(letters) >= kShortTitle && query.find(name) != query.npos;
    if (!contained && shared.size() < 2 && std::ranges::none_of(shared, is_strong)) continue;
    const std::size_t score = (contained ? kContained : 0) + kShared * shared.size();
    if (!best || score > best_score ||
        (score == best_score && session.last_active_at > best->last_active_at)) {
      best = &session;
      best_score = score;
    }
  }
  return best;
}

}  // namespace brask
