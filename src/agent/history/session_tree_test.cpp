/*
 * Tests SessionTree by way of its file: entries are appended, the file is cut, damaged, shared or
 * removed, and a tree opened anew must show the right conversation. Most checks look at
 * active_context(), which is what a model would read, and not at the entries themselves. The
 * fixture gives each test an empty directory; open() makes the history in it, and write() then
 * replaces its content to play a crash or a damaged disk.
 */
#include "agent/history/session_tree.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/text/lines.h"

namespace brask {
namespace {

using testing::Test;

constexpr auto kChat = ProviderKind::openai_chat;

WireItem said(const std::string& text) {
  return {kChat, {{"role", "user"}, {"content", text}}, {}};
}

struct SessionTreeTest : Test {
  TemporaryDirectory directory;
  const std::filesystem::path path = directory / "s1" / "session.jsonl";

  // Reads the file anew each time, so a look at its result checks what has reached the disk, not
  // what a tree holds in memory.
  SessionTree open() { return SessionTree::open(path, {.workspace_hint = "/w"}); }
  std::string text() { return read_file(path).value(); }
  // Needs an open() before it, since ofstream makes no directories. The file is cut to nothing and
  // filled again, so it stays the same file under new content.
  void write(const std::string& text) { std::ofstream(path) << text; }
};

TEST_F(SessionTreeTest, KeepsWhatWasAppended) {
  std::string leaf;
  {
    SessionTree tree = open();
    tree.append(said("a"), "t1");
    leaf = tree.append(ModelSwitch{kChat, "m"});
  }
  const SessionTree tree = open();
  EXPECT_EQ(tree.active_leaf(), leaf);
  // The header, the message and the switch of the model. The header comes first, so the message
  // stands at 1.
  EXPECT_EQ(tree.active_branch().size(), 3u);
  EXPECT_EQ(tree.active_branch()[1]->turn_id, "t1");
  // The header and the switch are on the branch too, but give the model no items.
  EXPECT_EQ(tree.active_context(kChat).items, WireItems{said("a").wire});
  EXPECT_TRUE(text().starts_with(R"({"id":"e_)"));
  EXPECT_NE(text().find(R"(,"kind":"session_header","schema_version":1,"workspace_hint":"/w")"),
            std::string::npos);
}

TEST_F(SessionTreeTest, GoesOnBehindALineThatACrashCutOff) {
  open().append(said("a"));
  const std::string whole = text();
  for (const std::string torn : {R"({"id":"e_1","par)", R"({"id":"é)"}) {
    // Without its last byte, which leaves half a character in the second case.
    write(whole + torn.substr(0, torn.size() - 1));
    SessionTree tree = open();
    EXPECT_EQ(tree.active_context(kChat).items.size(), 1u);
    tree.append(said("b"));
    // Both are there, so the torn rest has not swallowed the line of the new entry.
    EXPECT_EQ(open().active_context(kChat).items.size(), 2u);
  }
  // The line end alone may be missing as well.
  write(whole.substr(0, whole.size() - 1));
  open().append(said("b"));
  EXPECT_EQ(open().active_context(kChat).items.size(), 2u);
}

// Whichever line it is: the others are there, the file keeps all of its bytes, and the
// conversation goes on in it.
TEST_F(SessionTreeTest, LosesOnlyWhatStoodInADamagedLine) {
  const WireItem call{
      kChat, {{"role", "assistant"}, {"tool_calls", JsonArray{{{"id", "c1"}}}}}, {}};
  const WireItem result{kChat, {{"role", "tool"}, {"tool_call_id", "c1"}, {"content", "r"}}, {}};
  {
    // Writes eleven lines: the header, a, left, the way back to a, the call, its result, b, c, d,
    // the compaction and e. The rows of `expected` stand in this order.
    SessionTree tree = open();
    const std::string first = tree.append(said("a"));
    tree.append(said("left"));
    tree.switch_branch(first);
    for (const WireItem& item : {call, result, said("b")}) tree.append(item);
    const std::string kept = tree.append(said("c"));
    tree.append(said("d"));
    tree.append(CompactionCut{.summary = "about a and b", .kept_from_entry_id = kept});
    tree.append(said("e"));
  }
  const std::string whole = text();
  const auto lines = split_lines(whole);
  // Way 0 gives zero bytes of the same length, way 1 the first half of the line. Way 2 changes
  // only the first letter behind `"kind":"`, which is 8 characters long, so the line stays valid
  // JSON, but of a kind that does not exist.
  const auto damage = [](std::string line, int way) {
    const std::size_t middle = line.size() / 2;
    if (way == 0) return std::string(line.size(), '\0');
    if (way == 1) return line.substr(0, middle);  // and the next writer took no notice
    return line.replace(line.find("\"kind\":\"") + 8, 1, "?");
  };
  // Makes one word of each item. No message here is longer than the 4 characters of "left", so a
  // longer text can only be the summary, and an item without text is the call.
  const auto shown = [](const SessionTree& tree) {
    std::string all;
    for (const Json& item : tree.active_context(kChat).items) {
      const std::string text(item["content"].text().value_or("call"));
      all += text.size() > 4 ? "summary " : text + " ";
    }
    return all;
  };
  // Damage before c changes nothing, as the summary stands for those lines. Without c, where the
  // kept part was to begin, the conversation goes on with d behind the summary. Without the
  // compaction nothing is summed up, and the whole branch is back, still without "left".
  const std::vector<std::string> expected = {
      "summary c d e ",     // the header
      "summary c d e ",     // a
      "summary c d e ",     // left
      "summary c d e ",     // the way back to a
      "summary c d e ",     // the call
      "summary c d e ",     // its result
      "summary c d e ",     // b
      "summary d e ",       // c
      "summary c e ",       // d
      "a call r b c d e ",  // the compaction
      "summary c d ",       // e
  };
  ASSERT_EQ(lines.size(), expected.size());
  for (std::size_t at = 0; at < lines.size(); ++at) {
    for (const int way : {0, 1, 2}) {
      std::string damaged;
      for (std::size_t i = 0; i < lines.size(); ++i) {
        damaged += i == at ? damage(std::string(lines[i]), way) : std::string(lines[i]);
        damaged += "\n";
      }
      write(damaged);
      EXPECT_EQ(shown(open()), expected[at]) << "line " << at << ", way " << way;
      // The tree is opened on the damaged file and adds to it. The next open() must find the new
      // entry at the end of the same conversation, whichever line is damaged.
      open().append(said("on"));
      EXPECT_EQ(shown(open()), expected[at] + "on ");
      EXPECT_TRUE(text().starts_with(damaged));
    }
  }

  // Services refuse a result without its call.
  std::string without_call;
  // The header, a, the result and b. The entry that the result follows is gone with the call, yet
  // a before the gap is still found.
  for (const std::size_t at : {0, 1, 5, 6}) without_call += std::string(lines[at]) + "\n";
  write(without_call);
  EXPECT_EQ(shown(open()), "a b ");

  // Nothing is left.
  for (const std::string& content :
       {std::string(), std::string("{\"id\":"), std::string(9, (char)0)}) {
    // An empty file, the beginning of a line, and nine zero bytes: none of them has a header to go
    // on from, and still an entry can be added.
    write(content);
    open().append(said("on"));
    EXPECT_EQ(shown(open()), "on ");
    EXPECT_TRUE(text().starts_with(content));
  }
}

TEST_F(SessionTreeTest, BranchesAndShowsTheModelOnlyItsBranch) {
  SessionTree tree = open();
  const std::string first = tree.append(said("a"));
  tree.append(said("b"));
  tree.switch_branch(first, "tried b");
  tree.append(said("c"));
  const auto texts = [](const SessionTree& tree) {
    std::string all;
    for (const Json& item : tree.active_context(kChat).items) all += write_json(item["content"]);
    return all;
  };
  // The switch with its summary must come back from the file just as the tree in memory has it.
  EXPECT_EQ(texts(open()), texts(tree));
  EXPECT_NE(texts(tree).find("tried b"), std::string::npos);
  // As JSON the content of the left message would be b within quotes. The b of "tried b" has a
  // space before it and doesn't match.
  EXPECT_EQ(texts(tree).find("\"b\""), std::string::npos);
  EXPECT_THROW(tree.switch_branch("nowhere"), SessionTreeError);
}

TEST_F(SessionTreeTest, GoesOnFromWhatOthersHaveAdded) {
  SessionTree one = open();
  SessionTree other = open();
  for (int at = 0; at < 3; ++at) {
    one.append(said("one"));
    other.append(said("other"));
  }
  // `other` was the last to append, and `one` has not looked since. The second call finds nothing
  // new and gives false.
  EXPECT_TRUE(one.catch_up());
  EXPECT_FALSE(one.catch_up());
  EXPECT_EQ(one.active_context(kChat).items.size(), 6u);
  EXPECT_EQ(one.active_leaf(), other.active_leaf());

  // A line without its end is whole all the same.
  write(text().substr(0, text().size() - 1));
  one = open();
  other = open();
  one.append(said("one"));
  // `other` has read the last line while it had no end. What `one` has added behind it must count
  // as a line of its own, not as the rest of that one.
  EXPECT_TRUE(other.catch_up());
  other.append(said("other"));
  // The six from before, and one more from each.
  EXPECT_EQ(open().active_context(kChat).items.size(), 8u);

  // Another history may take its place, or none.
  std::filesystem::remove(path);
  // A deleted history is not made again by an append; that would leave a file without its
  // beginning.
  EXPECT_THROW(one.append(said("one")), SessionTreeError);
  EXPECT_FALSE(std::filesystem::exists(path));
  open().append(said("new"));
  one.append(said("one"));
  // "new" from the file that has taken the place, and its own entry. The eight items of the old
  // history are gone from the tree as well.
  EXPECT_EQ(one.active_context(kChat).items.size(), 2u);
}

TEST_F(SessionTreeTest, ShowsTheModelASummaryOfWhatWasCompacted) {
  SessionTree tree = open();
  tree.append(said("a"));
  const std::string kept = tree.append(said("b"));
  tree.append(CompactionCut{.summary = "about a", .kept_from_entry_id = kept});
  tree.append(said("c"));
  const auto items = tree.active_context(kChat).items;
  // The summary, b and c. The cut names b as the first entry to stay, so only a is summed up.
  ASSERT_EQ(items.size(), 3u);
  // write_json() escapes line ends, hence the backslashes in the text to find.
  EXPECT_NE(write_json(items[0]).find("<summary>\\nabout a\\n</summary>"), std::string::npos);
  EXPECT_EQ(items[1], said("b").wire);
}

// Also where nobody has noted them with what was said.
TEST_F(SessionTreeTest, FindsTheRulesOfTheUserWhateverServiceHeardThem) {
  SessionTree tree = open();
  const DisplayHint shown{.role = "user", .preview = "Never push."};
  const Json part = {{"text", "Never push."}};
  // This format keeps the text in `parts` and has no `content`, so the rule is found only if the
  // item is read by its own provider's format.
  tree.append(
      WireItem{ProviderKind::gemini, {{"role", "user"}, {"parts", JsonArray{part}}}, shown});
  tree.append(WireItem{kChat,
                       {{"role", "user"}, {"content", "Only read."}},
                       DisplayHint{.role = "user", .preview = "Only read."}});
  // Without an entry to keep from, the manifest covers the whole branch.
  const auto rules = tree.prepare_compaction_manifest({}).facts.hard_constraints;
  EXPECT_TRUE(rules.contains("Never push."));
  EXPECT_TRUE(rules.contains("Only read."));
}

}  // namespace
}  // namespace brask
