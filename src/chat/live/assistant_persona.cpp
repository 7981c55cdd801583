/*
 * Gives a session an extension that adds the assistant's persona to its system prompt, provided
 * its directory is found as an assistant's workspace. The lookup happens when the extension is
 * made, but the persona is built only when the session is mounted.
 */
#include "chat/live/assistant_persona.h"

#include <utility>

#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "workspaces/look/persona_prompt.h"

namespace brask {

namespace {

// Filled with the persona text first and the root directory second.
constexpr std::string_view kAdoptIt =
    "{}\n\nIMPORTANT: You are operating as this Brask assistant inside `{}`.\nAdopt the name, "
    "persona, tone, boundaries, and user preferences defined in `IDENTITY.md`, `SOUL.md`, and "
    "`USER.md` above when interacting with the user.";

class AssistantPersona : public KernelExtension {
 public:
  explicit AssistantPersona(std::filesystem::path root) : root_(std::move(root)) {}

  std::string_view id() const override { return "assistant-persona"; }

  // It works without a persona, too.
  void on_mount(ExtensionMountCtx& session) override {
    try {
      // Without a persona nothing is appended. A Failure is logged and goes no further, so the
      // session is still mounted.
      const auto persona = persona_prompt(root_);
      if (persona) session.append_system_prompt(fill_in(kAdoptIt, *persona, root_.string()));
    } catch (const Failure& failure) {
      log_warning("chat",
                  fill_in("Failed to build kernel assistant persona prompt: path={} error={}",
                          root_.string(), failure.what()));
    }
  }

 private:
  const std::filesystem::path root_;
};

}  // namespace

ExtensionRuntime::Extensions assistant_persona(const WorkspaceStore& workspaces,
                                               const std::filesystem::path& directory) {
  // The store is asked for the path as UTF-8 text, whatever the platform's native form is.
  const auto workspace = workspaces.find_workspace_by_path(to_utf8(directory.native()));
  if (!workspace || !workspace->is_assistant()) return {};
  return {std::make_shared<AssistantPersona>(directory)};
}

}  // namespace brask
