/*
 * Builds the text that introduces an agent to its session: persona, duties, background jobs and
 * memories, in that order, joined by blank lines and wrapped in one envelope. The persona step and
 * the memory step each run in their own attempt, so a Failure in one costs its part and not the
 * whole text. They share `remembered`, which the persona step completes with the assistant's root
 * before the memory step looks up its roots, so their order matters.
 */
#include "external_agents/session_context.h"

#include <chrono>
#include <vector>

#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "memory/memory_extension.h"
#include "workspaces/look/persona_prompt.h"

namespace brask {

namespace {

// Takes the persona text first, then the assistant's directory. The wording says "above", so the
// persona has to stay in front of it.
constexpr std::string_view kPersona =
    "{}\n\nIMPORTANT: You are operating as this Brask assistant inside `{}`.\nAdopt the name, "
    "persona, tone, boundaries, and user preferences defined in `IDENTITY.md`, `SOUL.md`, and "
    "`USER.md` above (instead of your generic underlying engine identity) when interacting with "
    "the user.";
// Both placeholders take the same session id: one tells the agent its session, the other shows it
// in the job_start call.
constexpr std::string_view kJobs =
    R"(## Non-Blocking Background Jobs (Brask Host Managed)

Current Brask Session ID: `{}`

When you need to run a long command (builds, remote syncs, test suites, packaging — anything likely to take >15–20 seconds), do NOT block this conversation turn waiting for it. Instead:
- Call the `job_start` MCP tool with `sessionId="{}"`, a concise `title`, the shell `command`, optional `cwd`, and an optional `onCompletePrompt` describing what to do once it finishes.
- Immediately finish your turn with a brief confirmation so the user can keep chatting freely without interrupting the job.
- If the user asks about progress (e.g. "还没好吗？"), call `job_status` / `job_list` and answer immediately without cancelling anything.
- When the job finishes, Brask automatically wakes this session with the exit status and tail output so you can wrap up or report.
- Only call `job_cancel` when the user explicitly asks to stop that job.)";
constexpr std::string_view kEnvelope =
    "<brask_session_context>\n{}\n</brask_session_context>\n\nRespond directly to the user's "
    "message below using the persona and memory context above. Do not quote or mention the "
    "`<brask_session_context>` wrapper itself.";

}  // namespace

std::optional<std::string> session_context(const WorkspaceStore& workspaces, MemoryEngine& memory,
                                           const SessionMetadata& session, const AgentPlace& place,
                                           const AgentPrompt& prompt, const AssistantDuties& duties,
                                           Hearers text) {
  // Without a path on this machine, return before any persona or memory is read.
  const auto here = place.at.root.here();
  if (!here) return std::nullopt;
  std::vector<std::string> parts;
  MemoryEngine::Place remembered{.session_id = session.session_id};
  const AssistantContext assistant =
      assistant_context(workspaces, {.id = prompt.assistant}, place.at);
  // The project's root is added just for an assistant that doesn't work there. For one that does,
  // the assistant's own root, set below, stands alone.
  if (!assistant.works_there) remembered.workspace = place.at.project.root;
  attempt<Failure>("acp", "Failed to build ACP assistant persona prompt: path=" + here->native(),
                   [&] {
                     if (!assistant.root) return;
                     // Set before the persona is read, so that a Failure there still leaves the
                     // assistant's memories to the later step.
                     remembered.assistant = *assistant.root;
                     if (const auto persona = persona_prompt(
                             *assistant.root, assistant.works_there && !prompt.terms.permission)) {
                       parts.push_back(fill_in(kPersona, *persona, *assistant.root));
                     }
                     // This return leaves the lambda only: a subagent goes without duties but
                     // still gets the persona above, and the jobs and memories below.
                     if (session.is_subagent()) return;
                     if (auto text = duties(assistant)) parts.push_back(*std::move(text));
                   });
  // Added outside any attempt and without a condition, so the envelope has content even when
  // persona, duties and memories all yield nothing.
  parts.push_back(fill_in(kJobs, session.session_id, session.session_id));
  attempt<Failure>(
      "acp", "Failed to build ACP Memory 2.0 prompt context: session_id=" + session.session_id,
      [&] {
        const MemoryView view = memory.view(memory.roots_for(remembered), text);
        // Others may be in the middle of a change.
        const auto snapshot = within(std::chrono::seconds(1), [&] { return view.snapshot(); });
        // If no snapshot comes within the second, an empty introduction takes its place and the
        // prompt goes out without memories rather than waiting longer. The `text` given to the
        // view above is the Hearers parameter, while prompt.text is the user's message. One agent
        // type is marked as knowing the project rules already.
        auto known = snapshot ? introduce_memories(view, *snapshot, prompt.text,
                                                   {.hears_of_tools = true,
                                                    .knows_project_rules =
                                                        trim(session.agent_type) == "acp:corvale"})
                              : MemoryIntroduction();
        if (!known.text.empty()) parts.push_back(std::move(known.text));
      });
  return fill_in(kEnvelope, joined(parts, "\n\n"));
}

}  // namespace brask
