/*
 * Starts a turn in which the agent of a session writes AGENTS.md, after making sure where that
 * turn will work. The request and what is stored of the session may each name a workspace, a path
 * or an execution target; run_init() gathers these, turns them into one existing local directory
 * and refuses the command when they contradict each other. The helpers throw Failure as soon as
 * something doesn't fit, so the turn starts only when all checks have passed. A second command
 * only answers that assistants need no preparation.
 */
#include <algorithm>
#include <array>
#include <filesystem>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "chat/commands.h"
#include "chat/live/live_sessions.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"
#include "settings/config/language.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

// Goes into the turn's input only; its metadata has a short sentence instead, `shown` below.
constexpr std::string_view kInstructions =
    R"(The user is asking you to create or update AGENTS.md for this repository. You should analyze this codebase and generate an AGENTS.md file, which will be given to future instances of coding agents to operate in this repository.

Operate conservatively:
- Inspect existing docs and the structure of the repository before you write.
- If AGENTS.md exists, prefer focused improvements over replacing it as a whole.
- Run only commands that read, unless another is needed to find out documented project commands.
- Change no source code and no configuration of the project for this.

What to add:
1. Commands that are commonly used: how to build, to lint, to run the tests, and how to run a single test.
2. The high-level architecture: what one only understands after reading several files.

Usage notes:
- AGENTS.md, CLAUDE.md and ".github/copilot-instructions.md" serve the same purpose. If one of them exists, suggest improvements to it.
- Don't repeat yourself, and leave out obvious instructions that hold for any project.
- Don't list every component, or files that are easily discovered.
- Leave out generic development practices.
- Include the important parts of Cursor rules (in ".cursor/rules/" or ".cursorrules"), if there are any.
- Include the important parts of README.md, if there is one.
- Don't make up sections such as "Common Development Tasks", "Tips for Development" or "Support and Documentation", unless another file says what is in them.)";

// A member that older versions write in another way. Both must agree.
const Json& either(const Json& value, std::string_view name, std::string_view other) {
  const Json& first = value[name];
  const Json& second = value[other];
  // A null counts as absent. '/a' under both names passes, '/a' and '/b' fail, and with neither
  // the result is null.
  if (!first.is_null() && !second.is_null() && first != second) {
    throw Failure("Conflicting aliases for " + std::string(name));
  }
  return first.is_null() ? second : first;
}

std::optional<std::string> text_of(const Json& value) {
  if (value.is_null()) return std::nullopt;
  const auto text = value.text();
  // What is there but blank or no text is refused, not taken as absent: otherwise a malformed
  // place would be passed over.
  if (!text || is_blank(*text)) throw Failure("Expected a nonempty string");
  return std::string(*text);
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words,
                             [&](auto word) { return equal_ignoring_case(trim(text), word); });
}

// Where a request, or what is stored of a session, has the work done, if it says so. Throws Failure
// when that isn't here.
std::optional<std::string> named_root(const Json& value) {
  refuse_other_machines(value);
  const Json& target = either(value, "executionTarget", "execution_target");
  if (!target.is_null()) {
    if (!target.object()) throw Failure("/init requires a local execution target object");
    // The target is checked by itself as well, as it may name a machine that its surroundings
    // don't.
    refuse_other_machines(target);
    const auto kind = trimmed_text(target["kind"]);
    constexpr std::array<std::string_view, 3> kLocal = {"local", "managedWorktree",
                                                        "existingWorktree"};
    // A target without a kind passes; one with an unlisted kind doesn't, so a new kind is refused
    // until it is added here.
    if (kind && std::ranges::find(kLocal, *kind) == kLocal.end()) {
      throw Failure("/init requires a local execution target; refusing unknown or remote target");
    }
  }
  const auto kind = text_of(either(value, "workspaceKind", "workspace_kind"));
  const auto host = text_of(either(value, "workspaceHostname", "workspace_hostname"));
  if ((kind && !is_one_of(*kind, {"normal", "assistant", "local"})) ||
      (host && !is_one_of(*host, {"localhost"}))) {
    throw Failure("/init requires a local workspace; refusing remote execution");
  }
  // Comes back untrimmed; run_init() trims it before comparing.
  return text_of(either(target, "rootPath", "root_path"));
}

std::filesystem::path real_directory(const std::string& path) {
  std::error_code error;
  // Resolves links and needs the path to exist, so two spellings of one directory become equal.
  const auto real = std::filesystem::canonical(path, error);
  if (error || !std::filesystem::is_directory(real, error)) {
    throw Failure("Workspace must resolve to an existing directory");
  }
  return real;
}

// The local directory that both the id and the path of a workspace mean.
std::filesystem::path workspace_root(const WorkspaceStore& workspaces,
                                     const std::optional<std::string>& id,
                                     const std::optional<std::string>& path) {
  // A relative path would be resolved against the directory in which this process runs.
  if (path && !path->starts_with('/')) {
    throw Failure("workspacePath must be an absolute directory");
  }
  // The id goes first; the path is tried only when no id was given.
  auto workspace = id     ? workspaces.find_workspace_any(*id)
                   : path ? workspaces.find_workspace_by_path(*path)
                          : std::nullopt;
  if (id && !workspace) throw Failure("Unknown workspaceId");
  std::optional<std::filesystem::path> root;
  if (path) root = real_directory(*path);
  // The path as written may be a link: if '/link' leads to '/project', that one may be registered.
  if (!workspace && root) workspace = workspaces.find_workspace_by_path(to_utf8(root->native()));
  if (!workspace && !root) throw Failure("A workspacePath or registered workspaceId is required");
  // A directory that no workspace is registered for is enough by itself.
  if (!workspace) return *root;
  if (workspace->has_remote_identity()) {
    throw Failure("Remote workspaces cannot be used for local execution");
  }
  if (!root) return real_directory(workspace->root_path);
  if (!fits_workspace(workspaces, *workspace, *root)) {
    throw Failure("workspacePath does not match the registered workspace");
  }
  // The directory that the path means, and not the workspace's root, which may be another one that
  // fits.
  return *root;
}

std::optional<std::string> first_of(const std::optional<std::string>& one,
                                    const std::optional<std::string>& other) {
  return one ? one : other;
}

// What is missing on either side contradicts nothing. `as` brings both to the form in which they
// are compared.
bool differ(const std::optional<std::string>& one, const std::optional<std::string>& other,
            const auto& as) {
  return one && other && as(*one) != as(*other);
}

// All working trees of a project are one place.
std::filesystem::path as_path(const std::string& text) { return main_directory(trim(text)); }

Json run_init(Call& call, LiveSessions& sessions, SessionStore& store, const ConfigStore& config) {
  const Json& request = call.params();
  const std::string id = call.deciding_text("sessionId", "session_id");
  validate_session_id(id);
  // Gathered from here on and compared only further down, once the real root is known.
  std::vector<std::optional<std::string>> roots = {named_root(request)};
  const SessionScope scope = SessionScope::of(call);
  const auto stored = store.find_metadata(id, scope);
  if (is_external_session(id, stored) ||
      call.optional_deciding_text("agentType", "agent_type").value_or("").starts_with("acp:")) {
    throw Failure("/init is not supported for ACP sessions by this daemon");
  }
  if (sessions.active_turn(id)) throw Failure("/init requires an idle session");

  auto workspace = first_of(scope.workspace_id, scope.project_workspace_id);
  auto path = first_of(scope.workspace_path, scope.project_workspace_path);
  if (stored) {
    roots.push_back(named_root(to_json(*stored)));
    if (stored->custom_metadata) roots.push_back(named_root(*stored->custom_metadata));
    const auto stored_workspace = first_of(stored->workspace_id, stored->project_workspace_id);
    const auto stored_path = first_of(stored->workspace_path, stored->project_workspace_path);
    // Ids have to be the same text, while paths agree when they have the same main directory: a
    // worktree and its main tree don't differ.
    if (differ(workspace, stored_workspace, std::identity()) ||
        differ(path, stored_path, as_path)) {
      throw Failure("/init workspace does not match the stored session");
    }
    // The request goes first and what is stored fills the gaps, so a bare session id is enough
    // where the session's place is stored.
    workspace = first_of(workspace, stored_workspace);
    path = first_of(path, stored_path);
  }
  const auto root = workspace_root(store.workspaces(), workspace, path);
  for (const auto& named : roots) {
    // Places that name no root are skipped. With the root '/p', a target '/p-wt' passes if it is a
    // working tree of that project; '/q' or a relative path fails.
    if (named && (!trim(*named).starts_with('/') || as_path(*named) != main_directory(root))) {
      throw Failure("/init execution target does not match the requested workspace");
    }
  }
  // The checks above say nothing of the workspace that an open session already works in, so it is
  // refused even when idle.
  if (sessions.is_open(id)) {
    throw Failure(
        "/init cannot verify the workspace of an already open kernel session; use a new session in "
        "this workspace");
  }

  constexpr Wording kShown = {
      "Please generate or update AGENTS.md so it matches the current project",
      "请根据当前项目内容生成或更新 AGENTS.md", "請根據目前專案內容產生或更新 AGENTS.md"};
  // English is taken where no language was chosen.
  const std::string shown =
      kShown.in(chosen_language(config.config()->chosen.language.value_or("en-US")));
  // The path as it was given or stored, links and all; the real directory stands in only where
  // there is just an id.
  const std::string place = path.value_or(to_utf8(root.native()));
  // The model gets the instructions and the short sentence; the metadata has that sentence alone
  // as what the user said.
  sessions.start_turn(
      {.session_id = id, .scope = {.workspace_id = workspace, .workspace_path = place}},
      {.input = {std::string(kInstructions) + "\n\n" + shown},
       .metadata = {.user_input = shown,
                    .original_user_input = shown,
                    .workspace_path = place,
                    .workspace_id = workspace}},
      call.events());
  return {{"success", true}, {"message", "Submitted /init turn to brask-kernel"}};
}

}  // namespace

void add_init_commands(Router& router, LiveSessions& sessions, SessionStore& store,
                       SessionTurns& turns, const ConfigStore& config) {
  router.add("run_init_agents_md",
             [&](Call& call) { return run_init(call, sessions, store, config); });
  // Assistants introduce themselves in their first turn by what their files say: nothing has to be
  // prepared for that.
  router.add("ensure_assistant_bootstrap", [&](Call& call) -> Json {
    const std::string id = call.deciding_text("sessionId", "session_id");
    // One turn is enough to tell whether the session has any.
    const auto window = turns.load_window(id, SessionScope::of(call), LastTurns{1});
    // The status is 'skipped' in either case; only the reason varies. A session without a window
    // counts as one without turns.
    return {{"sessionId", id},
            {"status", "skipped"},
            {"reason", window && !window->turns.empty() ? "session_has_existing_turns"
                                                        : "bootstrap_not_required"}};
  });
}

}  // namespace brask
