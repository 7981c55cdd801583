/*
 * Runs the work between turns on one session's shared state: its history tree, counters and system
 * prompt. What other processes wrote comes in first; when there is any, the counters are read
 * anew, as they are checked against the history. The choices of mode and model go into the history
 * only when they differ from the last noted ones. A request then takes the prompt as it was last
 * written, so that has to come first.
 */
#include "agent/turn/session_core.h"

#include <algorithm>
#include <set>

#include "agent/workspace/shell.h"

namespace brask {

void SessionCore::attempt(const char* what, const std::function<void()>& work) const {
  try {
    work();
  } catch (const std::exception& error) {
    emit(kernel::Notice{std::string("Failed to ") + what + ": " + error.what()});
  }
}

void SessionCore::save_meta() const {
  attempt("update session metadata", [&] { meta.save(directory); });
}

// The list is swapped out under the lock, which ends with this statement. The waiting happens when
// the local copy is destroyed, so nobody else is kept from the lock meanwhile.
void SessionCore::await_rests() const { const auto all = std::exchange(*ports.rests->lock(), {}); }

void SessionCore::catch_up() {
  if (tree.catch_up()) meta = load_counters(directory, id, tree);
}

void SessionCore::note_choices() {
  if (mode.id != noted_mode) tree.append(ModeSwitch{noted_mode, mode.id});
  noted_mode = mode.id;
  const ModelSwitch* noted = nullptr;
  // The scan doesn't stop at the first match: the last switch on the branch is the one in force.
  for (const SessionEntry* entry : tree.active_branch()) {
    if (const auto* model = entry->kind.as<ModelSwitch>()) noted = model;
  }
  if (noted && noted->provider == config.provider && noted->model_id == config.model) return;
  tree.append(ModelSwitch{config.provider, config.model});
  prompt_cache = {};
}

void SessionCore::write_instructions() {
  instructions = extensions.extend(mode.system_prompt);
  if (!tools.catalog().find("ExecCommand")) return;
  instructions += "\n\n" + exec_shell_hint(ports.workspace->is_remote(), config.shell_executable);
}

ModelRequest SessionCore::request(const WireItems& items) const {
  return {.config = config,
          .instructions = instructions,
          .input = items,
          .tools = tools.catalog().specs(),
          .session_id = id};
}

SessionMeta load_counters(const std::filesystem::path& directory, const std::string& id,
                          const SessionTree& history) {
  SessionMeta meta = SessionMeta::load(directory);
  meta.session_id = id;
  std::set<std::string_view> turns;
  const SessionEntry* last = nullptr;  // of those that the model knows of
  for (const SessionEntry* entry : history.active_branch()) {
    if (entry->turn_id) turns.insert(*entry->turn_id);
    if (entry->kind.as<WireItem>() || entry->kind.as<CompactionCut>()) last = entry;
  }
  // Takes the higher count: with 5 saved and 6 turn ids on the branch, it goes on from 6.
  meta.turn = std::max<std::uint64_t>(meta.turn, turns.size());
  // Only a cut with nothing for the model after it counts here. What was measured before it no
  // longer holds, so the receipt's size replaces it.
  const auto* cut = last ? last->kind.as<CompactionCut>() : nullptr;
  if (cut && cut->receipt) {
    meta.forget_context();
    meta.last_context_tokens = cut->receipt->tokens_after;
  }
  return meta;
}

}  // namespace brask
