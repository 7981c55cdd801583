/*
 * Opens a new chat session for a tool call and leaves a handoff in it when the caller gives one.
 * The root is settled first, then the workspace id that belongs to it, then the agent, which is
 * looked up with both. The handoff comes last, as it is left under the id of the session just
 * made.
 */
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "chat/continuity/handoff.h"
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"
#include "workspaces/catalog/chat_agent.h"

namespace brask {

namespace {

Json new_chat(SessionStore& sessions, const EventBus& events, const ToolCaller& caller,
              const Json& arguments) {
  const auto text = [&](const char* name, const char* usual) {
    return std::string(arguments[name].text().value_or(usual));
  };
  const WorkspaceStore& workspaces = sessions.workspaces();
  const WorkspaceScope here = workspace_scope(workspaces, caller);
  const auto wanted = filled(text("workspaceRoot", ""));
  // A root that the caller names has to pass the authorization, even if it is his own. Without
  // one, or with an empty one, the chat stays where he is.
  const auto root =
      wanted ? authorize_workspace_root(workspaces, here, *wanted, here.is_assistant) : here.root;
  SessionScope scope{.workspace_path = to_utf8(root.native())};
  // Path and id must belong together, so the caller's id is taken for his own root only. Another
  // root gets the id of its record, or just the path when it has none.
  if (root == here.root) {
    scope.workspace_id = here.workspace_id;
  } else if (const auto record = workspaces.find_workspace_by_path(*scope.workspace_path)) {
    scope.workspace_id = record->id;
  }
  const std::string agent = chat_agent_type(workspaces, scope.workspace_id, scope.workspace_path,
                                            text("agentId", "Standard"));
  // An agent whose type begins with "acp:" gets an empty model name. Others take over the caller's
  // model, or an empty name when he has none.
  const SessionMetadata made = sessions.create_session(
      scope,
      {.session_name = text("title", "Brask Handoff Chat"),
       .agent_type = agent,
       .model_name = agent.starts_with("acp:") ? "" : caller.model.value_or("")},
      events);
  Json answer{{"sessionId", made.session_id}};
  if (const auto handoff = arguments["handoff"].text()) {
    const auto file = leave_handoff(sessions, made.session_id, scope, std::string(*handoff));
    answer.set("handoffPath", to_utf8(file.native()));
    answer.set("summary", *handoff);
  }
  return answer;
}

}  // namespace

ToolFamily chat_family(SessionStore& sessions, const EventBus& events) {
  using namespace schema;
  // The handler holds a reference to the sessions, which must outlive the family, but a copy of
  // the event bus.
  return {{"new_chat", "Write a handoff snapshot and start a fresh session in the same workspace.",
           members({{"workspaceRoot", kText},
                    {"fromSessionId", kText},
                    {"handoff", kText},
                    {"title", kText},
                    {"agentId", kText}}),
           [&sessions, events](const ToolCaller& caller, const Json& arguments) {
             return new_chat(sessions, events, caller, arguments);
           },
           nullptr, nullptr,
           // A new chat without any words does nothing yet.
           [](const ToolCaller&, const Json& arguments) {
             return is_blank(arguments["handoff"].text().value_or(""));
           }}};
}

}  // namespace brask
