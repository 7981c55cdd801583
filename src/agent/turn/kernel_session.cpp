/*
 * Holds a conversation's history, counters, tools and extensions in one core, on which a Turn made
 * for each call does the work. The constructor opens the history before it mounts anything, then
 * takes its mode through set_mode as later changes do. Tools and extensions are grouped by scope,
 * one for the host and one for the current mode, so that a whole group can be taken away at once.
 */
#include "agent/turn/kernel_session.h"

#include "agent/engine_session.h"
#include "agent/turn/request_items.h"
#include "agent/turn/turn.h"
#include "agent/turn/turn_lock.h"
#include "base/files/private_directory.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

SessionTree open_history(const std::filesystem::path& directory, const AgentMode& mode,
                         const KernelPorts& ports) {
  make_private_directory(directory);
  std::filesystem::create_directories(EngineSession(directory).notes());
  const std::string workspace = to_utf8(ports.workspace->root().text);
  return SessionTree::open(EngineSession(directory).history(),
                           {.workspace_hint = workspace, .preset_id = mode.id});
}

}  // namespace

KernelSession::KernelSession(std::filesystem::path directory, std::string session_id,
                             AgentMode mode, EngineSettings config, KernelPorts ports,
                             const ExtensionRuntime::Extensions& extensions)
    : core_{.directory = directory,
            .id = std::move(session_id),
            .ports = ports,
            .config = std::move(config),
            .tree = open_history(directory, mode, ports),
            .noted_mode = mode.id},
      host_extensions_(extensions) {
  core_.meta = load_counters(core_.directory, core_.id, core_.tree);
  core_.tools.leave_out([&](std::string_view tool) { return core_.extensions.rules_out(tool); });
  core_.extensions.mount(ToolSet::new_scope(), {core_.late_limit}, place(), core_.tools);
  if (!mode.on_its_own) {
    core_.extensions.mount(host_scope_, host_extensions_, place(), core_.tools);
  }
  // set_mode compares this flag with the new mode's. Set beforehand, the two agree, and the host
  // extensions are neither mounted twice nor taken away.
  core_.mode.on_its_own = mode.on_its_own;
  set_mode(std::move(mode));
}

KernelSession::~KernelSession() {
  core_.extensions.unmount(mode_scope_, core_.tools);
  core_.extensions.unmount(host_scope_, core_.tools);
}

ExtensionMountCtx KernelSession::place() const {
  return {.session_id = core_.id,
          .session_dir = core_.directory,
          .config = core_.config,
          .ports = core_.ports};
}

// The new mode is there before the old one goes, so that there is always a whole one.
void KernelSession::set_mode(AgentMode mode) {
  if (mode.id == core_.mode.id && mode.settings == core_.mode.settings) return;
  const bool brings_hosts = core_.mode.on_its_own && !mode.on_its_own;
  const ToolSet::Scope scope = ToolSet::new_scope();
  core_.tools.offer(scope, mode.tools);
  try {
    if (brings_hosts) {
      core_.extensions.mount(host_scope_, host_extensions_, place(), core_.tools);
    }
    core_.extensions.mount(scope, mode.extensions, place(), core_.tools);
  } catch (...) {
    // Undoes what was begun: the host's extensions go again, and an empty offer takes back the new
    // mode's tools. mode_scope_ still names the old mode, which stays whole.
    if (brings_hosts) core_.extensions.unmount(host_scope_, core_.tools);
    core_.tools.offer(scope, {});
    throw;
  }
  const ToolSet::Scope old = std::exchange(mode_scope_, scope);
  core_.extensions.unmount(old, core_.tools);
  core_.tools.offer(old, {});
  if (mode.on_its_own && !core_.mode.on_its_own) core_.extensions.unmount(host_scope_, core_.tools);
  // An empty id means that no mode was taken before, as in the constructor, and that is no switch
  // to tell of.
  if (!core_.mode.id.empty() && mode.id != core_.mode.id)
    core_.emit(kernel::PresetSwitched{core_.mode.id, mode.id});
  core_.mode = std::move(mode);
}

TurnOutcome KernelSession::run(TurnInput input, std::uint64_t epoch) {
  return Turn(core_, std::move(input)).run(epoch);
}

TurnOutcome KernelSession::compact(const std::string& turn_id, std::uint64_t epoch) {
  return Turn(core_, {.text = "", .turn_id = turn_id}).compact(epoch);
}

void KernelSession::switch_branch(const std::string& entry_id, std::string_view summary) {
  const auto alone = try_lock_turns(core_.directory);
  if (!alone) throw Failure("Cannot switch branch while session is busy");
  // Another process may have written turns since. They are read under the lock, before the switch
  // is added behind them.
  core_.catch_up();
  core_.tree.switch_branch(entry_id, summary);
  core_.extensions.on_branch_switch(core_.tree.active_leaf());
  core_.write_instructions();
  // What was known of the cache and the context belongs to the branch that was left, so the size
  // is counted anew from what the model would read now.
  core_.prompt_cache = {};
  SessionMeta& meta = core_.meta;
  meta.forget_context();
  meta.last_context_tokens = size_of(core_, visible_context(core_).items);
  core_.save_meta();
  core_.emit(kernel::BranchSwitched{core_.tree.active_leaf()});
}

}  // namespace brask
