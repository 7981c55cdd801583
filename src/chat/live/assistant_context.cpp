/*
 * Works out which assistant a session belongs to, where his root is and whether the session works
 * inside it, then hands that to the engine's settings and to the model. assistant_context lets the
 * caller's wish go before what the workspace says, and checks the root before it fills in the
 * rest. apply_to copies the result into the config, and persona turns it into an extension that
 * adds to the system prompt when the session is mounted.
 */
#include "chat/live/assistant_context.h"

#include <utility>

#include "base/files/is_within.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "workspaces/look/persona_prompt.h"

namespace brask {

namespace {

// The first placeholder takes the persona text, the second the root directory.
constexpr std::string_view kAdoptIt =
    "{}\n\nIMPORTANT: You are operating as this Brask assistant inside `{}`.\nAdopt the name, "
    "persona, tone, boundaries, and user preferences defined in `IDENTITY.md`, `SOUL.md`, and "
    "`USER.md` above when interacting with the user.";

class AssistantPersona : public KernelExtension {
 public:
  AssistantPersona(std::filesystem::path root, bool may_introduce)
      : root_(std::move(root)), may_introduce_(may_introduce) {}

  std::string_view id() const override { return "assistant-persona"; }

  // It works without a persona, too.
  void on_mount(ExtensionMountCtx& session) override {
    // A persona that can't be built costs the session only this part of its prompt: the Failure is
    // logged and mounting goes on.
    try {
      const auto persona = persona_prompt(root_, may_introduce_);
      if (persona) session.append_system_prompt(fill_in(kAdoptIt, *persona, root_.string()));
    } catch (const Failure& failure) {
      log_warning("chat",
                  fill_in("Failed to build kernel assistant persona prompt: path={} error={}",
                          root_.string(), failure.what()));
    }
  }

 private:
  const std::filesystem::path root_;
  const bool may_introduce_;
};

// Uses the workspace at hand if it is this assistant's, by either of its ids, and otherwise looks
// him up in the store. Throws Failure when he isn't found there.
std::string root_of(const WorkspaceStore& workspaces, const std::string& assistant,
                    const std::optional<WorkspaceInfoDto>& workspace) {
  if (workspace && workspace->is_assistant() &&
      (workspace->id == assistant || workspace->assistant_id == assistant)) {
    return workspace->root_path;
  }
  const auto found = workspaces.find_assistant_workspace(assistant);
  if (!found) throw Failure("Unknown assistant workspace: " + assistant);
  return found->root_path;
}

}  // namespace

AssistantContext assistant_context(const WorkspaceStore& workspaces, const AssistantWish& wish,
                                   const WorkPlace& place) {
  const auto here = place.root.here();
  const auto& workspace = place.assistant;
  AssistantContext context;
  context.is_chief = wish.is_chief.value_or(workspace && workspace->is_chief());
  // A blank id counts as none, so the workspace decides. There the assistant_id goes first, and
  // the workspace's own id stands in when that is missing or empty.
  if (wish.id && !is_blank(*wish.id)) {
    context.id = trim(*wish.id);
  } else if (workspace && !workspace->assistant_id.value_or("").empty()) {
    context.id = workspace->assistant_id;
  } else if (workspace) {
    context.id = workspace->id;
  }
  if (!context.id) {
    // Without an assistant there is no root to compare with, so only an explicit yes from the
    // caller counts.
    context.works_there = wish.is_workspace == true;
    return context;
  }
  const std::filesystem::path root = root_of(workspaces, *context.id, workspace);
  if (!root.is_absolute()) throw Failure("Assistant root must be an absolute path");
  // With the error code, a directory that can't be examined counts as unavailable and doesn't
  // throw a filesystem error.
  std::error_code error;
  if (!std::filesystem::is_directory(root, error)) {
    throw Failure("Assistant workspace is unavailable");
  }
  context.root = to_utf8(root.native());
  // Silence from the caller leaves the decision to the paths; only an explicit no overrules them.
  // A root such as `/a/ada/` has no filename, and its parent_path is `/a/ada`, which drops the
  // trailing slash before the comparison.
  context.works_there = wish.is_workspace != false && here &&
                        is_within(*here, root.has_filename() ? root : root.parent_path());
  return context;
}

void AssistantContext::apply_to(EngineSettings& config) const {
  config.place.assistant_id = id;
  config.place.assistant_root = root;
  config.place.is_with_assistant = works_there;
  config.place.is_chief = is_chief;
}

ExtensionRuntime::Extensions AssistantContext::persona(const WorkingDirectory& directory,
                                                       bool is_unattended) const {
  // Only a session in his own workspace with somebody to answer may ask the user who he is to be.
  const bool may_introduce = works_there && !is_unattended;
  if (root) return {std::make_shared<AssistantPersona>(*root, may_introduce)};
  const auto here = directory.here();
  // Somebody who works in an assistant's workspace without a known id gets the persona of the
  // current directory.
  if (works_there && here) return {std::make_shared<AssistantPersona>(*here, may_introduce)};
  return {};
}

}  // namespace brask
