/*
 * Runs find_cut over short conversations spelled as strings, one letter for an item, in the wire
 * formats of four providers. The format functions turn a letter into an item, and the table gives
 * the expected index for each string, which must be the same in all four formats. A second test
 * takes away the origins of items to see which places are left.
 */
#include "agent/history/find_cut.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

using Format = std::function<Json(char what, const std::string& text)>;

// u: the user speaks; a: the assistant does; c, d: it calls a tool; 1, 2: the result of c, d.
std::string call_of(char what) { return what == 'c' || what == '1' ? "call-c" : "call-d"; }

Json chat_item(char what, const std::string& text) {
  if (what == 'u') return {{"role", "user"}, {"content", text}};
  if (what == 'a') return {{"role", "assistant"}, {"content", text}};
  // Digits sort before small letters, so this picks the results. `S` and `L` would pass as well,
  // but the test hands them over as `u`.
  if (what < 'a') {
    return {{"role", "tool"}, {"tool_call_id", call_of(what)}, {"content", text}};
  }
  const Json call{{"id", call_of(what)}, {"function", {{"arguments", text}}}};
  return {{"role", "assistant"}, {"tool_calls", JsonArray{call}}};
}

Json responses_item(char what, const std::string& text) {
  if (what == 'u' || what == 'a') return chat_item(what, text);
  if (what < 'a') {
    return {{"type", "function_call_output"}, {"call_id", call_of(what)}, {"output", text}};
  }
  return {{"type", "function_call"}, {"call_id", call_of(what)}, {"arguments", text}};
}

Json anthropic_item(char what, const std::string& text) {
  if (what == 'u' || what == 'a') return chat_item(what, text);
  Json part{{"type", "tool_use"}, {"id", call_of(what)}, {"input", text}};
  if (what < 'a') {
    // A result has the role `user` here like a spoken message, so only the part tells them apart.
    part = {{"type", "tool_result"}, {"tool_use_id", call_of(what)}, {"content", text}};
  }
  return {{"role", what < 'a' ? "user" : "assistant"}, {"content", JsonArray{part}}};
}

Json gemini_item(char what, const std::string& text) {
  Json part{{"text", text}};
  if (what == 'c' || what == 'd') {
    part = {{"functionCall", {{"name", call_of(what)}, {"args", text}}}};
  } else if (what < 'a') {
    part = {{"functionResponse", {{"name", call_of(what)}, {"response", text}}}};
  }
  const bool is_user = what == 'u' || what < 'a';
  return {{"role", is_user ? "user" : "model"}, {"parts", JsonArray{part}}};
}

TEST(FindCut, KeepsCallsAndResultsTogetherInEveryFormat) {
  struct Case {
    std::string conversation;  // S: a summary
    int keep;                  // items, if possible
    int cut;                   // -1: none
    int most = 99;             // items that the model takes
  };
  // In `ucd12au` with three to keep, the size is reached at the 2, but its call and that of the 1
  // stand further ahead; the first index with no open result is 1. In `uauLu` the L is as long as
  // three items and brings the sum to four, above the two allowed, so the cut found before it, 4,
  // is given.
  const Case kCases[] = {
      {"uaua", 1, 3},
      {"uaua", 2, 2},
      {"uaua", 9, 1},
      {"uc1c1au", 1, 6},
      {"uc1c1au", 3, 3},
      {"ucd12au", 3, 1},
      {"ucd21au", 3, 1},
      {"ucd1c1d2au", 7, 1},  // the first d was cut off
      {"ucua", 3, 1},
      {"uc", 1, 1},
      // What tools have just answered stays, however long it is.
      {"uauc1", 1, 3},
      {"uauc1", 1, 3, 1},
      {"uauc1uu", 1, 3},
      {"uc1d2", 1, 3},
      {"", 1, -1},
      {"u", 1, -1},
      {"S", 1, -1},
      {"Su", 1, -1},
      {"Sua", 9, 2},
      {"Suc1", 1, 2},
      // A message that is too long goes, with all before it.
      {"uauLu", 9, 4, 2},
      {"uaL", 1, 3, 2},
      {"L", 1, 1, 2},
  };
  const SessionEntry entry;
  const std::pair<ProviderKind, Format> kFormats[] = {
      {ProviderKind::openai_chat, chat_item},
      {ProviderKind::openai_responses, responses_item},
      {ProviderKind::anthropic, anthropic_item},
      {ProviderKind::gemini, gemini_item}};
  for (const auto& [kind, format] : kFormats) {
    for (const Case& it : kCases) {
      ModelContext context;
      for (const char what : it.conversation) {
        // The summary also takes up the first item, so the search ends before index 0.
        if (what == 'S') context.summary = "before";
        const bool is_user = what == 'S' || what == 'L';
        context.items.push_back(
            format(is_user ? 'u' : what, std::string(what == 'L' ? 12'000 : 4000, 'x')));
        context.origins.push_back(&entry);
      }
      // An item of 4000 characters must be estimated at 1000 to 1100 tokens for the table to hold.
      const auto cut = find_cut(context, kind, it.keep * 1000, it.most * 1100);
      EXPECT_EQ(cut ? static_cast<int>(*cut) : -1, it.cut)
          << to_word(kind) << " " << it.conversation << " " << it.keep;
    }
  }
}

// In the middle of what was converted there is no entry to go on from.
TEST(FindCut, CutsOnlyWhereTheHistoryCanBeCut) {
  const SessionEntry entry;
  const std::string text(4000, 'x');
  ModelContext context{.items = {chat_item('u', text), chat_item('a', text), chat_item('u', text),
                                 chat_item('a', text)},
                       .origins = {&entry, nullptr, nullptr, &entry}};
  // Item 3 alone falls short of 2000 tokens, but 1 and 2 have no origin and 0 is the beginning, so
  // 3 stays the answer.
  EXPECT_EQ(find_cut(context, ProviderKind::openai_chat, 2000, 9000), 3u);
  context.origins.back() = nullptr;
  EXPECT_EQ(find_cut(context, ProviderKind::openai_chat, 2000, 9000), std::nullopt);
}

}  // namespace
}  // namespace brask
