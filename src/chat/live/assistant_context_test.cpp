/*
 * Covers two things that hang on an assistant's workspace: which assistant a session is found to
 * have, and which of his sessions accept deliveries. Both tests run against real stores in a
 * temporary directory, with one assistant created for each test.
 */
#include "chat/live/assistant_context.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "chat/live/delivery_target.h"
#include "sessions/store/session_store.h"
#include "workspaces/catalog/assistants.h"

namespace brask {
namespace {

// The members depend on each other in this order: the directory has to exist before the store, the
// store before the assistant, and his root is read from the record. They are destroyed in reverse,
// so the directory goes last.
struct AssistantTest : testing::Test {
  const TemporaryDirectory files;
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  const WorkspaceInfoDto assistant = create_assistant_workspace(workspaces, {.name = "Ada"});
  const std::string root = assistant.root_path;
};

TEST_F(AssistantTest, IsTheOneOfTheWorkspaceOrTheOneThatIsNamed) {
  // Sums up a context in a few words, or gives the message of the failure. A question mark would
  // mean that an assistant was found with the wrong root.
  const auto context = [&](const AssistantWish& wish, const std::string& directory) {
    std::string said;
    const std::string failure = failure_of([&] {
      const auto home = workspaces.find_workspace_by_path(directory);
      const auto it = assistant_context(workspaces, wish, {.root = directory, .assistant = home});
      said = (it.id ? it.root == root ? "Ada" : "?" : "nobody") +
             std::string(it.works_there ? " there" : "");
    });
    return failure.empty() ? said : failure;
  };
  const std::string id = assistant.assistant_id.value_or(assistant.id);
  // With an empty wish the workspace at the directory decides, and a directory without one yields
  // nobody.
  EXPECT_EQ(context({}, root), "Ada there");
  EXPECT_EQ(context({}, "/project"), "nobody");
  EXPECT_EQ(context({.is_workspace = true}, "/project"), "nobody there");
  // The id is trimmed before the lookup, so the leading space does no harm.
  EXPECT_EQ(context({.id = " " + id}, "/project"), "Ada");
  EXPECT_EQ(context({.id = id}, root + "/notes"), "Ada there");
  // A sibling whose name merely begins with the root's isn't inside it, so comparing the paths as
  // plain text would fail here.
  EXPECT_EQ(context({.id = id}, root + "2"), "Ada");
  EXPECT_EQ(context({.id = id, .is_workspace = false}, root), "Ada");
  EXPECT_EQ(context({.id = "Bob"}, "/project"), "Unknown assistant workspace: Bob");
}

TEST_F(AssistantTest, TakesDeliveriesInItsOwnConversationsWhenItDelegatesWork) {
  SessionStore sessions(workspaces);
  const EventBus events(64);
  const SessionScope scope{.workspace_id = assistant.id, .workspace_path = root};
  const auto make = [&](const char* id, SessionMetadata session) {
    session.session_id = id;
    session.session_name = id;
    sessions.create_session(scope, std::move(session), events);
  };
  // One ordinary conversation, then one for each reason to be refused: archived, child of another
  // session, on a remote host, and named like a delegation.
  make("chat", {});
  make("old", {});
  sessions.set_archived("old", scope, true);
  make("helper", {.relationship = SessionRelationship{.parent_session_id = "chat"}});
  make("remote", {.remote_ssh_host = "host"});
  make("brask-delegation-1", {});
  const auto takes = [&](const char* id, const std::string& workspace) {
    return failure_of([&] { require_delivery_target(sessions, id, workspace); }).empty();
  };
  // The same conversation is refused now and accepted below, so the tag added in between is what
  // makes the difference.
  EXPECT_FALSE(takes("chat", assistant.id));
  {
    CatalogUpdate update = workspaces.begin_catalog_update();
    update.catalog.find(assistant.id)->tags = {"Brask-Chief"};
    update.commit();
  }
  EXPECT_TRUE(takes("chat", assistant.id));
  // The session has to be in the workspace that the delivery names.
  EXPECT_FALSE(takes("chat", "other"));
  // The workspace carries the tag by now, so each refusal comes from the session itself, or from
  // there being none.
  for (const char* id : {"old", "helper", "remote", "brask-delegation-1", "missing"}) {
    EXPECT_FALSE(takes(id, assistant.id)) << id;
  }
}

}  // namespace
}  // namespace brask
