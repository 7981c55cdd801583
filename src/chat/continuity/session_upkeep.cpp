/*
 * Keeps the choice whether a session may be remembered, and answers a few small requests about
 * sessions. The choice goes into a document shared by all sessions, which may_remember reads, and
 * for a session of our own into its metadata too. The handlers hold references to the store and
 * the document, so both must live as long as the router.
 */
#include "chat/continuity/session_upkeep.h"

#include "base/json/record_code.h"
#include "base/text/utf8.h"
#include "sessions/store/session_store.h"

namespace brask {

// Emits the members of this instantiation in this translation unit, so that others can link to
// them.
template struct RecordCode<SessionMemoryModesFile>;

namespace {

Json set_memory_mode(Call& call, SessionStore& store, SessionMemoryModes& modes) {
  const std::string session = call.deciding_text("sessionId", "session_id");
  const std::string mode = call.deciding_text("mode");
  // Checked before anything is written, so a misspelt mode leaves both places as they were.
  if (mode != "enabled" && mode != "disabled") {
    throw Failure("Invalid session memory mode: '" + mode + "'");
  }
  // Written even if no metadata is found below, so the choice holds for a session that the store
  // doesn't know. "enabled" is stored as a word too and doesn't remove the entry.
  modes.change([&](SessionMemoryModesFile& all) { all.modes[session] = mode; });
  // Copies of the session take it along.
  const SessionScope scope = SessionScope::of(call);
  // External sessions and unknown ones are passed over, and the answer still reports success.
  const auto metadata = store.find_metadata(session, scope);
  if (metadata && !is_external_session(session, metadata)) {
    store.change_native(session, scope, [&](SessionMetadata& it) { it.memory_mode = mode; });
  }
  return {{"mode", mode}, {"success", true}};
}

}  // namespace

// Remembering is the default: a session without an entry may be remembered, and only the exact
// word "disabled" forbids it. The document is held in a local while the iterator into it is in
// use.
bool may_remember(const SessionMemoryModes& modes, const std::string& session_id) {
  const auto all = modes.get();
  const auto found = all->modes.find(session_id);
  return found == all->modes.end() || found->second != "disabled";
}

void add_session_upkeep_commands(Router& router, SessionStore& store, SessionMemoryModes& modes,
                                 const std::filesystem::path& memories) {
  router.add("set_session_memory_mode", saves("memory mode", {"sessionId", "session_id"}),
             [&](Call& call) { return set_memory_mode(call, store, modes); });
  // The path is copied into the handler, unlike the store and the modes, so the caller's path may
  // go away after registration.
  router.add("get_memory_paths", [memories](Call&) -> Json {
    // Makes the folder on demand, so the path in the answer exists. An existing folder is no
    // error, while a failure throws.
    std::filesystem::create_directories(memories);
    return {{"memoriesRootDir", to_utf8(memories.native())}};
  });
  // Settings are read anew whenever they have changed, so there is nothing else to do.
  router.add("reload_session_context", [](Call& call) -> Json {
    call.events().emit("agentic://session-context-reloaded",
                       {{"sessionId", call.deciding_text("sessionId", "session_id")},
                        {"target", call.optional_deciding_text("target").value_or("all")}});
    return nullptr;
  });
  // The next turn goes on from what the interrupted one has left.
  router.add("recover_interrupted_dialog_turn", [](Call& call) -> Json {
    const std::string session = call.deciding_text("sessionId", "session_id");
    const std::string turn = call.deciding_text("dialogTurnId", "dialog_turn_id", "turnId");
    throw Failure("Interrupted turn recovery is not supported by this daemon: session '" + session +
                  "', turn '" + turn + "' was not resumed");
  });
  // Agents have no time limit that could be put off.
  router.add("set_subagent_timeout", [](Call& call) -> Json {
    call.deciding_text("sessionId", "session_id");
    return nullptr;
  });
}

}  // namespace brask
