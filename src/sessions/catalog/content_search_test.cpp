/*
 * Tests both searches on real files in a temporary directory. Turns are saved through
 * SessionTurns, read back through the catalogs of the store, and the hits are compared as short
 * lines of text, so that order, score and snippet are checked at once.
 */
#include "sessions/catalog/content_search.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "base/json/elements.h"
#include "base/text/fill_in.h"
#include "sessions/store/session_turns.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;

// The members are built in the order they are declared, and each of the last three is made from
// one before it: the workspaces from the directory, the store from the workspaces, the turns from
// the store.
class ContentSearch : public testing::Test {
 protected:
  void say(const std::string& session, std::uint64_t index, std::string user, std::string answer) {
    DialogTurnData turn{
        .turn_id = "t" + std::to_string(index), .turn_index = index, .session_id = session};
    turn.user_message.content = std::move(user);
    turn.model_rounds = {{.text_items = {{.content = std::move(answer)}}}};
    // Each turn also holds a tool result, to show that words said only by a tool aren't found.
    turn.model_rounds[0].tool_items = {
        {.tool_name = "Read",
         .tool_result = ToolResultData{.result = "only a tool has said this"}}};
    turns.save(std::move(turn), scope, events);
  }

  // Each hit as "session field score snippet".
  std::vector<std::string> hits(std::string_view query, bool archived = false) {
    std::vector<std::string> hits;
    const Json found = search_session_content({store.catalog(scope)}, query, 10, archived);
    for (const Json& hit : elements(found["hits"])) {
      hits.push_back(fill_in("{} {} {} {}", *hit["sessionId"].text(), *hit["matchedField"].text(),
                             static_cast<int>(*hit["score"].number()), *hit["snippet"].text()));
    }
    return hits;
  }

  const TemporaryDirectory files;
  const EventBus events{32};
  const SessionScope scope{.workspace_id = "w1", .workspace_path = files / "project"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionTurns turns{store};
};

TEST_F(ContentSearch, FindsWhatWasSaidInWhateverCase) {
  const std::string before(100, 'x');
  say("s1", 0, "Deploy ÜBER  \"night\"", "Done:\n" + before + " the BUILD " + before);
  say("s2", 0, "Look", "deploy");
  const std::string around(35, 'x');
  // The answer of s2 is the query and nothing else, so its 65 stands above the 60 of the longer
  // user message.
  EXPECT_THAT(hits("deploy"),
              ElementsAre("s1 title 80 Deploy ÜBER \"night\"", "s2 assistant_message 65 deploy",
                          "s1 user_message 60 Deploy ÜBER \"night\""));
  EXPECT_THAT(hits(" über  \"NIGHT\" "), ElementsAre("s1 title 80 Deploy ÜBER \"night\"",
                                                     "s1 user_message 60 Deploy ÜBER \"night\""));
  // Made one line, the text has "Done: ", 100 x and a space before the match, which is thus at
  // 107. The snippet begins at 67 with 39 x and that space; the 80 characters behind are a space
  // and 79 x.
  EXPECT_THAT(hits("the build"), ElementsAre("s1 assistant_message 50 ..." + std::string(39, 'x') +
                                             " the BUILD " + std::string(79, 'x') + "..."));
  // The words do stand in the turn files, so the files are parsed, but no field that is matched
  // holds them.
  EXPECT_THAT(hits("only a tool"), ElementsAre());
  EXPECT_THAT(hits("  "), ElementsAre());

  store.set_archived("s2", scope, true);
  // Only the title and the user message of s1 are left.
  EXPECT_EQ(hits("deploy").size(), 2u);
  EXPECT_EQ(hits("deploy", true).size(), 3u);
}

TEST_F(ContentSearch, OffersSessionsOfAllWorkspaces) {
  say("s1", 0, "Plan A", "");
  store.create_session({.workspace_id = "w2"}, {.session_id = "s2", .session_name = "plan b"},
                       events);
  const auto found = find_referenceable_sessions(store.catalogs(), "PLAN", 30);
  ASSERT_EQ(found.size(), 2u);
  // Which session was active last isn't fixed here, so they are told apart by id.
  const auto& first = found[found[0]["sessionId"] == "s1" ? 0 : 1];
  const auto& second = found[found[0]["sessionId"] == "s1" ? 1 : 0];
  EXPECT_EQ(first["workspaceLabel"], "project");
  // No path is known for this workspace, so its id becomes the label.
  EXPECT_EQ(second["workspaceLabel"], "w2");
  EXPECT_EQ(find_referenceable_sessions(store.catalogs(), "plan", 1).size(), 1u);
  EXPECT_EQ(find_referenceable_sessions(store.catalogs(), " ", 30).size(), 0u);
}

}  // namespace
}  // namespace brask
