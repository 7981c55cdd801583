/*
 * Sends session commands as JSON through a router and compares the answers, mostly as whole text.
 * The fixture wires the stores to a temporary directory, so what one command writes the next can
 * read back. One test follows a session from its making to its deletion, one looks for the machine
 * of a remote path, and one runs a table of odd parameters.
 */
#include <gtest/gtest.h>

#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "models/catalog/model_catalog.h"
#include "sessions/commands.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

// Members are built in the order they are declared and destroyed in reverse: files comes first
// because several others keep their paths in it, and router last because its commands refer to the
// rest.
class SessionCommands : public testing::Test {
 protected:
  SessionCommands() {
    // m1 is the one model there is, so a session that names no model gets it, as the case with the
    // huge preset shows. Title generation is off, which lets the tests expect exact titles made
    // from the user's words.
    settings.set("ai.models", JsonArray{{{"id", "m1"}}}, events);
    settings.set("app.ai_experience.enable_session_title_generation", false, events);
    add_session_commands(router, store, turns, settings, models, usage, routing);
  }

  std::string answer(const std::string& method, const std::string& params) {
    return answer_of(router, method, params, events);
  }

  const TemporaryDirectory files;
  const EventBus events{32};
  ConfigStore settings{files / "app.json"};
  PublicCatalogService known{files / "catalog.json"};
  DaemonModelCatalog models{settings, known};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionTurns turns{store};
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  const WorkspaceExtState elsewhere{workspace_ext_state_path(workspaces.roots())};
  const FileRouting routing{workspaces, elsewhere};
  Router router;
};

TEST_F(SessionCommands, MakeASessionAndShowItEverywhere) {
  EXPECT_EQ(
      answer("create_session", R"({"request":{"sessionId":"s1","sessionName":" Plan ",
      "workspaceId":"w1","workspacePath":"/project","config":{"modelName":" m1 ",
      "reasoningPreset":"high","autoCompact":false},"sessionKind":"other","relationship":null,
      "executionTarget":{"kind":"local"}}})"),
      R"({"agentType":"Standard","modelId":"m1","projectWorkspacePath":"/project",)"
      R"("sessionId":"s1","sessionName":"Plan","workspaceId":"w1","workspacePath":"/project"})");
  const Json stored =
      parse_json(answer("load_persisted_session_metadata", R"({"session_id":"s1"})"));
  // The request names a preset but not the model it is for; the stored metadata ties the preset to
  // m1.
  EXPECT_EQ(stored["customMetadata"],
            parse_json(R"({"reasoningPreset":"high","reasoningModelId":"m1"})"));
  EXPECT_EQ(stored["autoCompact"], Json(false));
  EXPECT_EQ(stored["executionTarget"]["kind"], Json("local"));

  // Metadata keeps the time a thousand times finer than the answers show it, and the division
  // drops the rest: 5999 becomes 5.
  const std::string created = std::to_string(*stored["createdAt"].natural() / 1000);
  const std::string shown = R"({"agentType":"Standard","createdAt":)" + created +
                            R"(,"lastSubmittedAgentType":null,"lastUserDialogAgentType":null,)"
                            R"("modelName":"m1","reasoningPreset":"high","sessionId":"s1",)"
                            R"("sessionName":"Plan","state":"Idle","turnCount":0})";
  EXPECT_EQ(answer("restore_session", R"({"sessionId":"s1"})"), shown);

  // Lists show what a session has used up, and which model answered last.
  StoredTokenUsageRecord used;
  used.session_id = "s1";
  // The total grows before each record, so the three hold 10, 20 and 30 tokens, 60 in all. Only
  // the middle one names its model, so coder-2 has to stay although a later record has an empty
  // name. The growing id keeps the records apart.
  for (const char* model : {"", "coder-2", ""}) {
    used.id += "x";
    used.total_tokens += 10;
    used.timestamp += std::chrono::seconds(1);
    used.response_model = model;
    usage.record_soon(used, events);
  }
  // This record still holds 30 tokens. Counted in, it would make the total 90, so the 60 expected
  // below shows that a subagent's use is left out.
  used.id = "of its subagent";
  used.is_subagent = true;
  usage.record_soon(used, events);
  usage.records();  // lists don't wait for long until they are read
  Json listed = parse_json(shown);
  listed.set("totalTokens", 60);
  listed.set("modelName", "coder-2");
  EXPECT_EQ(answer("list_sessions", R"({"workspacePath":"/project"})"),
            write_json(JsonArray{listed}));
  EXPECT_EQ(answer("update_session_title", R"({"sessionId":"s1","title":" New "})"), R"("New")");
  EXPECT_EQ(answer("generate_session_title", R"({"sessionId":"s1","userMessage":"Hi"})"),
            R"("New")");  // the user's own
  EXPECT_EQ(answer("delete_session", R"({"sessionId":"s1"})"), "null");
  EXPECT_EQ(answer("list_sessions", R"({"workspacePath":"/project"})"), "[]");
}

// Two connections have /srv/app, so the path alone doesn't tell the machine and no session is
// made; naming c2 settles it. /srv/one is known to c2 alone and needs no id.
TEST_F(SessionCommands, MakeNoSessionOfWhichNobodyKnowsTheMachine) {
  // Written after the fixture is built, so the routing has to read the file when a command asks,
  // not when it is constructed.
  write_json_file(elsewhere.path(),
                  Json{{"remoteWorkspaces",
                        {{"a", {{"rootPath", "/srv/app"}, {"connectionId", "c1"}}},
                         {"b", {{"rootPath", "/srv/app"}, {"connectionId", "c2"}}},
                         {"c", {{"rootPath", "/srv/one"}, {"connectionId", "c2"}}}}}});
  const auto made = [&](const char* more) {
    return answer("create_session", std::string(R"({"sessionName":"Far",)") + more + "}")
               .find("\"sessionId\"") != std::string::npos;
  };
  EXPECT_FALSE(made(R"("workspacePath":"/srv/app")"));
  EXPECT_TRUE(made(R"("workspacePath":"/srv/app","remoteConnectionId":"c2")"));
  EXPECT_TRUE(made(R"("workspacePath":"/srv/one")"));
}

TEST_F(SessionCommands, SayWhatIsWrongWithTheirParameters) {
  // fault also holds plain results, such as null, 0 or a title, since answer gives back both kinds
  // as text.
  struct Case {
    const char* method;
    const char* params;
    const char* fault;
  };
  // The cases share one store, and many count on s1 not being there. A sessionId of the wrong
  // type, 5, gives way to session_id, but a blank one doesn't and counts as missing. A maxLength
  // of 3 still yields eight characters, "Mend th" and the ellipsis, from the first line that isn't
  // blank, without its heading mark.
  const Case cases[] = {
      {"create_session", R"({"sessionId":"../x"})", "session_id cannot contain path separators"},
      {"create_session", R"({"config":{"reasoningPreset":"huge"}})",
       "Unsupported reasoning preset `huge` for model `m1`"},
      {"create_session", R"({"config":{"reasoningModelId":"m2","reasoningPreset":"high"}})",
       "Draft model deployment changed before applying reasoning"},
      {"create_session", R"({"relationship":"x"})",
       "Invalid 'relationship' parameter: invalid type: string \"x\", expected struct "
       "SessionRelationship"},
      {"create_session", R"({"executionTarget":{"rootPath":"/none/such"}})",
       "Execution target worktree directory does not exist: '/none/such'"},
      {"generate_session_title",
       R"({"sessionId":"s1","maxLength":3,"userMessage":"\n # Mend the build\nplease"})",
       R"("Mend th…")"},
      {"generate_session_title", R"({"sessionId":"s1"})", R"("New Session")"},
      {"fork_session", R"({"sourceSessionId":"s1"})", "Missing 'source_turn_id' parameter"},
      {"copy_session", R"({"sourceSessionId":"s1"})", "Source session not found: 's1'"},
      {"archive_session", R"({"sessionId":"s1"})", "Session not found: 's1'"},
      {"delete_all_archived_sessions", "{}", "0"},
      {"restore_session", R"({"sessionId":"s1"})", "Session not found: 's1'"},
      {"restore_session", R"({"sessionId":5,"session_id":"s1"})", "Session not found: 's1'"},
      {"restore_session", R"({"sessionId":" ","session_id":"s1"})",
       "Missing 'sessionId' parameter"},
      {"load_persisted_session_metadata", R"({"sessionId":"s1"})", "null"},
      {"update_session_title", R"({"sessionId":"s1","title":" "})",
       "Session title cannot be empty"},
      {"restore_session_with_turns", R"({"sessionId":"s1"})", "Session not found: 's1'"},
      {"load_session_turns", R"({"sessionId":"s1"})", "[]"},
      {"save_session_turn", R"({"turnData":{"sessionId":"s1","turnId":" "}})",
       "turn_id cannot be empty"},
      {"save_session_turn", R"({"turnData":{"turnIndex":-1}})",
       "Invalid 'turn_data' parameter: invalid value: integer `-1`, expected u64"},
      {"save_session_metadata", R"({})", "Missing 'metadata' parameter"},
      {"save_session_metadata", R"({"metadata":null})",
       "Invalid 'metadata' parameter: invalid type: null, expected struct SessionMetadata"},
      {"save_session_metadata", R"({"metadata":{"sessionId":"s1"},"fields":["id"]})",
       "Invalid 'fields' parameter: unknown variant `id`, expected one of `sessionName`, `tags`, "
       "`todos`, `reviewActionState`, `unreadCompletion`, `needsUserAttention`, `titleMetadata`"},
  };
  for (const Case& it : cases) EXPECT_EQ(answer(it.method, it.params), it.fault) << it.params;
  EXPECT_EQ(answer("list_sessions", "{}"), "[]");
}

}  // namespace
}  // namespace brask
