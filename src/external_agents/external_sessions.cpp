/*
 * Keeps one Chat for each open session id, with its agent and at most one running turn, and leads
 * that turn from start() through a task to keep(). A gate per session serializes starting, saving,
 * creating and closing within this process, while a file lock held for the length of a turn keeps
 * others off the same session. cancel() and steer() don't take the gate, so they work while it is
 * held; a turn that hasn't been published yet is found through arriving_. A turn whose history
 * couldn't be saved stays in the chat, and is tried again at the next start or at the end. Agents
 * outlive their turns until they are stopped as idle, by client, on closing or at shutdown.
 */
#include "external_agents/external_sessions.h"

#include <system_error>

#include "agent/turn/turn_lock.h"
#include "base/async/ticker.h"
#include "base/crypto/random.h"
#include "base/json/text_of.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"
#include "external_agents/agent_turn.h"
#include "external_agents/external_chat.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_turns.h"
#include "workspaces/catalog/renamed_projects.h"

namespace brask {

namespace {

[[noreturn]] void throw_other_client() {
  throw AgentFailure(AgentFault::validation,
                     "ACP session engine changed before applying session options");
}

// Unless the session is the client's, or nobody's yet.
void check_client(const std::optional<SessionMetadata>& session, const std::string& client_id) {
  if (session && AgentFields(*session).client_id() != client_id) throw_other_client();
}

// Side by side, so that it takes no longer for many.
void stop_all(const std::vector<std::shared_ptr<AgentSession>>& agents, std::string_view reason) {
  // The tasks refer to elements of the caller's vector and to its reason, so every one of them has
  // to be joined before this returns.
  TaskGroup<> stopping;
  for (const auto& agent : agents) {
    if (agent->is_running() || agent->is_starting()) {
      stopping.spawn([&agent, reason] { agent->stop(reason); });
    }
  }
  while (!stopping.empty()) wait_for(stopping.next()).join();
}

}  // namespace

// The callbacks in the host capture this, and every AgentSession shares the host. They must not be
// called once this object is gone.
ExternalSessions::ExternalSessions(ExternalParts parts)
    : parts_(std::move(parts)),
      host_(std::make_shared<const AgentHost>(
          AgentHost{.store = parts_.store,
                    .setup = parts_.agents,
                    .started =
                        [this](const std::string& session, const std::string& client) {
                          // A client that starts again has no bad fate any more. The message to
                          // started_ wakes tend_agents(), which may stop others to make room.
                          fates_.lock()->erase(client);
                          started_.send(session);
                        },
                    .fallen =
                        [this](const std::string& client, bool failed) {
                          // Kept by client and not by session, so the latest fall of any of its
                          // agents is what fate() tells.
                          fates_.lock()->insert_or_assign(client, failed ? "failed" : "stopped");
                        },
                    .permit =
                        [this](const std::string& session, const std::string& client,
                               const acp::PermissionRequest& request) {
                          return permit(session, client, request);
                        },
                    .fill_in_form = [this](const std::string& session, const Json& form) -> Json {
                      const auto answers = ask(session, AgentQuestion::of_form(form));
                      // A form that nobody answers is reported to the agent as cancelled, so that
                      // it gets a reply in any case.
                      if (!answers) return {{"action", "cancel"}};
                      return {{"action", "accept"}, {"content", *answers}};
                    }})) {}

void ExternalSessions::end() {
  const CancelShield shield;
  std::map<std::string, std::shared_ptr<Chat>> chats;
  // Takes the whole table at once, so the lock isn't held while turns end and agents stop, and
  // find() no longer sees these chats.
  chats.swap(*chats_.lock());
  for (const auto& [id, chat] : chats) {
    if (chat->task) chat->task.cancel();
  }
  std::vector<std::shared_ptr<AgentSession>> agents;
  for (const auto& [id, chat] : chats) agents.push_back(chat->agent);
  stop_all(agents, "shutdown");
  for (const auto& [id, chat] : chats) {
    // The task goes before unsaved is read, because the turn ends in keep(), which may still put
    // its data there.
    chat->task = {};
    if (!chat->unsaved) continue;
    try {
      // A last try to save the turn. A failure is only logged, so that the other chats still get
      // theirs.
      end_turn(parts_, {}, *chat->unsaved);
    } catch (const std::exception& failure) {
      log_error("acp", fill_in("The last turn of {} is lost: {}", id, failure.what()));
    }
  }
}

// The returned pointer shares ownership, so the chat stays alive after the table is unlocked even
// if close() removes it. Unlike chat(), this adds nothing to the table.
std::shared_ptr<ExternalSessions::Chat> ExternalSessions::find(
    const std::string& session_id) const {
  const auto chats = chats_.lock();
  const auto found = chats->find(session_id);
  return found == chats->end() ? nullptr : found->second;
}

std::shared_ptr<ExternalSessions::Chat> ExternalSessions::chat(const std::string& session_id,
                                                               const std::string& client_id) {
  validate_session_id(session_id);
  std::shared_ptr<Chat> other;  // of somebody who has only looked; ends when the table is unlocked
  const auto chats = chats_.lock();
  // Adds an empty entry for an unknown session, which is filled below. If client A only looked at
  // the options of a session and client B now asks for it, A's chat is replaced; with a turn
  // running, B is refused.
  auto& chat = (*chats)[session_id];
  if (chat && chat->agent->client_id != client_id) {
    if (chat->turn.get()) throw_other_client();
    other = std::move(chat);
    chat = nullptr;
  }
  if (!chat) {
    chat = std::make_shared<Chat>(std::make_shared<AgentSession>(session_id, client_id, host_));
  }
  return chat;
}

AgentPlace ExternalSessions::place_of(const std::string& session_id,
                                      const SessionScope& scope) const {
  const auto metadata = parts_.store.find_metadata(session_id, scope);
  const auto scratch = parts_.store.engine_sessions().of(session_id).scratch();
  AgentPlace place{scope, parts_.place(scope, metadata, scratch)};
  // Nobody else makes that one, and the agent begins there.
  if (place.at.root.here() == scratch) std::filesystem::create_directories(scratch);
  return place;
}

std::optional<std::filesystem::path> ExternalSessions::root_of(const std::string& session_id,
                                                               const SessionScope& scope) const {
  auto root = place_of(session_id, scope).at.root.here();
  // The path that the scope names replaces the root, but only if there is a root on this machine.
  // Without one the result stays empty.
  if (root && scope.workspace_path) root = *scope.workspace_path;
  return root;
}

std::shared_ptr<AgentSession> ExternalSessions::agent(const std::string& session_id,
                                                      const std::string& client_id,
                                                      const SessionScope& scope,
                                                      bool has_to_exist) {
  const auto metadata = parts_.store.find_metadata(session_id, scope);
  // A stored session has to belong to the scope in either case. One without a record passes only
  // if has_to_exist is false.
  if (metadata ? !parts_.store.belongs_to(*metadata, scope) : has_to_exist) {
    throw AgentFailure(AgentFault::validation, "ACP session not found in the selected workspace");
  }
  check_client(metadata, client_id);
  // From its first moment on the agent may call the daemon's tools, which go by these permissions.
  parts_.restore_permissions(session_id, scope);
  return chat(session_id, client_id)->agent;
}

SessionMetadata ExternalSessions::create(NewAgentSession wanted) {
  return create(std::move(wanted), parts_.events);
}

SessionMetadata ExternalSessions::create(NewAgentSession wanted, const EventBus& events) {
  const std::string& client = wanted.client_id;
  const std::string id =
      wanted.id ? *wanted.id : "acp_" + sanitize_identifier(client) + "_" + new_uuid();
  validate_session_id(id);
  // Held from the check to the end, so that two calls with the same id can't both find it free and
  // create it.
  const auto alone = gates_.lock(id);
  if (parts_.store.find_metadata(id, wanted.scope)) {
    throw AgentFailure(AgentFault::validation, "ACP flow session ID already exists: " + id);
  }
  // A name of blanks counts as none: for the client "omp" the session is then called "omp ACP" and
  // its agent type is "acp:omp".
  const bool is_named = wanted.name && !is_blank(*wanted.name);
  SessionMetadata session{.session_id = id,
                          .session_name = is_named ? *wanted.name : client + " ACP",
                          .agent_type = "acp:" + client,
                          .model_name = "primary"};
  session.execution_target = std::move(wanted.execution_target);
  JsonObject custom{{"kind", "normal"},
                    {"provider", "acp"},
                    {"acpClientId", client},
                    {"acpRemoteSessionId", nullptr},
                    {"acpResumeStrategy", nullptr},
                    {"acpLastResumeError", nullptr},
                    {kNothingSent, true}};
  AcpSessionLaunchOverrides wishes = wanted.overrides.normalized();
  // What the caller asked for comes first, and the workspace's wishes complete it. The result goes
  // both into the stored metadata and, through prefer(), to the agent session in memory.
  wishes.complete(parts_.agents.workspace_wishes(wanted.scope));
  if (wishes.profile_dir) custom.set("acpProfileDir", *wishes.profile_dir);
  if (wishes.model_id) custom.set("acpDefaultModelId", *wishes.model_id);
  if (wishes.thought_level) custom.set("acpDefaultReasoningPreset", *wishes.thought_level);
  session.custom_metadata = std::move(custom);
  SessionMetadata created = parts_.store.create_session(wanted.scope, std::move(session), events);
  chat(id, client)->agent->prefer(wishes);
  return created;
}

SessionMetadata ExternalSessions::create_with_agent(const NewAgentSession& wanted) {
  const EventBus unheard(0);  // nobody is told of a chat that may come to nothing
  SessionMetadata created = create(wanted, unheard);
  try {
    // The agent is started while nobody has heard of the session. The event below goes out only
    // once that has worked.
    const auto chat = this->chat(created.session_id, wanted.client_id);
    chat->agent->talk.lock()->start(place_of(created.session_id, wanted.scope));
  } catch (...) {
    // The user would have a chat that nobody answers in.
    const CancelShield shield;
    // Deleted under the shield, so that a cancelled caller leaves no session behind, and without
    // an event, since its creation wasn't told either.
    parts_.store.delete_session(created.session_id, wanted.scope, unheard);
    throw;
  }
  // Also of one that has no title yet: its agent is there.
  parts_.events.emit("agentic://session-created",
                     {{"sessionId", created.session_id},
                      {"sessionName", created.session_name},
                      {"agentType", created.agent_type},
                      {"workspaceId", created.workspace_id},
                      {"workspacePath", created.workspace_path},
                      {"projectWorkspaceId", created.project_workspace_id},
                      {"projectWorkspacePath", created.project_workspace_path},
                      {"executionTarget", created.execution_target},
                      {"remoteConnectionId", created.remote_connection_id},
                      {"remoteSshHost", created.remote_ssh_host}});
  return created;
}

std::optional<FileLock> ExternalSessions::try_lock(const std::string& session_id) const {
  validate_session_id(session_id);
  const auto directory = parts_.store.engine_sessions().of(session_id);
  // A session that has stored nothing so far may lack this folder, so it is made before locking.
  std::filesystem::create_directories(directory.notes());
  return try_lock_turns(directory);
}

// Reserves a session without waiting. It gives null if the gate is taken, a turn runs or the file
// lock is held elsewhere; otherwise both locks last until the returned pointer is dropped.
std::shared_ptr<void> ExternalSessions::hold(const std::string& session_id) {
  auto alone = gates_.try_lock(session_id);
  if (!alone || active_turn(session_id)) return nullptr;
  auto everywhere = try_lock(session_id);
  if (!everywhere) return nullptr;
  return std::make_shared<std::pair<KeyedMutex<std::string>::Held, FileLock>>(
      *std::move(alone), *std::move(everywhere));
}

std::shared_ptr<void> ExternalSessions::close(const std::string& session_id) {
  constexpr auto kPatience = std::chrono::seconds(5);
  for (;;) {
    if (const auto chat = find(session_id)) {
      cancel(session_id, std::nullopt);
      const auto is_over = [](const auto& turn) { return !turn; };
      // The turn gets five seconds to end after the cancellation. Then its agent is stopped, and
      // the wait below has no limit, because keep() must have run before the chat may go.
      if (wait_any(chat->turn.until(is_over), at(after(kPatience))).index() == 1) {
        chat->agent->stop("session_released");  // the turn fails, and ends
      }
      wait_for(chat->turn.until(is_over));
    }
    auto alone = gates_.lock(session_id);
    if (active_turn(session_id)) continue;  // it has begun meanwhile, and needs the gate to end
    if (const auto chat = find(session_id)) {
      // The local pointer keeps the chat alive past this, so its task and agent end without the
      // table being locked.
      chats_.lock()->erase(session_id);
      chat->task = {};  // the last turn still tells its end
      chat->agent->release();
    }
    // The caller gets the gate itself. No turn can start in this process until it is dropped,
    // which leaves time to delete what belongs to the session. The file lock isn't part of it,
    // unlike in hold().
    return std::make_shared<KeyedMutex<std::string>::Held>(std::move(alone));
  }
}

// Empty if no agent of this client has fallen, or if one has started since.
std::optional<std::string> ExternalSessions::fate(const std::string& client_id) const {
  const auto fates = fates_.lock();
  const auto found = fates->find(client_id);
  return found == fates->end() ? std::nullopt : std::optional(found->second);
}

// A copy made under the lock. Callers stop agents from it, which may take long, with the table
// free for others.
std::vector<std::shared_ptr<AgentSession>> ExternalSessions::agents() const {
  std::vector<std::shared_ptr<AgentSession>> agents;
  const auto chats = chats_.lock();
  for (const auto& [id, chat] : *chats) agents.push_back(chat->agent);
  return agents;
}

void ExternalSessions::stop_agents(const std::optional<std::string>& client_id,
                                   std::string_view reason) {
  auto agents = this->agents();
  std::erase_if(agents,
                [&](const auto& agent) { return client_id && agent->client_id != *client_id; });
  stop_all(agents, reason);
}

void ExternalSessions::stop_idle_agents(const std::string& spared) {
  constexpr auto kLongest = std::chrono::minutes(10);
  constexpr std::size_t kMost = 3;
  // A multimap, since two agents may have been used at the same moment. It is walked from the
  // longest unused on.
  std::multimap<Clock::time_point, std::shared_ptr<AgentSession>> running;  // by their last use
  for (const auto& agent : agents()) {
    if (agent->is_running()) running.emplace(agent->last_used(), agent);
  }
  const auto long_ago = Clock::now() - kLongest;
  std::size_t count = running.size();
  for (const auto& [when, agent] : running) {
    if (agent->id == spared) continue;
    // The order comes from times read earlier. After catching up the time is read again, so an
    // agent that was active meanwhile is judged by its new one.
    agent->catch_up();
    const auto used = agent->last_used();
    // With five agents running, all used within ten minutes, the two longest unused are stopped
    // and three remain. One that refuses to stop isn't subtracted, so the next in line is tried.
    // The spared one counts but is passed over.
    if ((count > kMost || used <= long_ago) && agent->stop_if_idle(used)) --count;
  }
}

void ExternalSessions::tend_agents() {
  for (Ticker ticker(std::chrono::minutes(1));;) {
    // Wakes when an agent starts or a minute has passed. The session just started is spared, while
    // a tick spares nobody. The loop has no exit of its own.
    auto won = wait_any(started_, ticker);
    const auto* started = std::get_if<0>(&won);
    stop_idle_agents(started ? started->value_or("") : "");
  }
}

AcpSessionLaunchOverrides launch_wishes(const TurnTerms& terms) {
  return {.model_id = terms.model,
          .thought_level = terms.reasoning_preset,
          .fast_mode = terms.fast_mode};
}

void ExternalParts::tell(std::string_view name, Json payload) const {
  // The payload has to carry "sessionId", which picks the journal. It is recorded first, because
  // emit() then takes the payload away.
  journals.get_or_create(text_or(payload["sessionId"]))->record(name, payload);
  events.emit(name, std::move(payload));
}

bool ExternalSessions::start(const std::string& session_id, const std::string& client_id,
                             const SessionScope& scope, AgentPrompt prompt) {
  if (is_blank(session_id) || is_blank(client_id) || is_blank(prompt.turn_id)) {
    throw AgentFailure(AgentFault::validation, "ACP session, turn and client ids are required");
  }
  // Registered before waiting for the gate, so that cancel() can reach a turn that isn't in the
  // chat yet. The mark is looked at again once the turn is set.
  const ArrivingTurns::Turn arriving(arriving_, session_id, prompt.turn_id);
  const auto alone = gates_.lock(session_id);
  check_client(parts_.store.find_metadata(session_id, scope), client_id);
  const std::shared_ptr<Chat> chat = this->chat(session_id, client_id);
  const auto running = chat->turn.get();
  // The running turn may come again under its own id. It skips the preparations below and goes to
  // begin_turn(), which is told that it runs.
  if (running && running->id != prompt.turn_id) throw AgentBusy();
  std::optional<FileLock> alone_everywhere;
  if (!running) {
    alone_everywhere = try_lock(session_id);
    // The lock is held elsewhere. If this turn has been taken already the call is a repetition and
    // gives false; any other turn is told that the session is busy.
    if (!alone_everywhere && has_taken(session_id, prompt.turn_id)) return false;
    if (!alone_everywhere) throw AgentBusy();
  }
  // The history of an earlier turn that couldn't be saved goes in first, to keep the order. If
  // that fails again, the new turn isn't begun and the old one stays in unsaved.
  if (chat->unsaved) {
    end_turn(parts_, scope, *chat->unsaved);
    chat->unsaved.reset();
  }
  if (!running) {
    parts_.store.settle(session_id, scope);
    parts_.turns.settle_revert(session_id, scope, prompt.turn_id);
  }
  const AgentPlace place = place_of(session_id, scope);
  // The agent would make the folder, and work there.
  if (const auto root = place.at.root.here(); root && !running) {
    require_project_at(parts_.store.workspaces(), *root);
  }
  if (!running) settle_pending(parts_, session_id, scope, prompt.turn_id);
  parts_.restore_permissions(session_id, scope);
  auto begun = begin_turn(parts_, *chat->agent, scope, prompt, running != nullptr);
  if (!begun) return false;

  // From here on the turn runs, whoever is cancelled meanwhile.
  const CancelShield shield;
  chat->agent->prefer(launch_wishes(prompt.terms));
  chat->agent->expect_turn(prompt.turn_id, begun->previous);
  if (const auto mode = prompt.terms.permission) {
    parts_.permissions.give_turn_mode(session_id, prompt.turn_id, *mode);
  }
  if (prompt.terms.is_alone) parts_.permissions.leave_alone(session_id, prompt.turn_id);
  // The file lock passes to the chat, so it outlasts this call. keep() lets it go when the turn
  // ends.
  chat->alone = std::move(alone_everywhere);
  chat->turn.set(std::make_shared<RunningTurn>(prompt.turn_id, prompt.result != nullptr));
  // Whoever stops it from now on sees it run.
  if (arriving.is_cancelled()) stop(*chat, *chat->turn.get());
  Json metadata = begun->turn.user_message.metadata.value_or(JsonObject());
  // Metadata that isn't an object goes out as it is, since a key can't be added to it.
  if (metadata.object()) metadata.set("acpRuntimeOwnsHistory", true);
  parts_.tell("agentic://dialog-turn-started",
              {{"sessionId", session_id},
               {"turnId", prompt.turn_id},
               {"turnIndex", begun->has_place ? Json(begun->turn.turn_index) : Json()},
               {"userInput", prompt.text},
               {"originalUserInput", prompt.shown},
               {"userMessageMetadata", std::move(metadata)}});
  parts_.tell("agentic://session-state-changed",
              {{"sessionId", session_id}, {"newState", "Processing"}});
  try {
    // The turn ends in keep(), which needs the gate that is still held here. So even a very short
    // turn can't finish before chat->task is set and this call is over.
    chat->task = spawn([this, chat, place, prompt = std::move(prompt),
                        begun = *std::move(begun)]() mutable {
      AgentTurn(parts_, gates_, *chat->agent, place, chat->turn.get(), std::move(prompt),
                std::move(begun))
          .run([&](DialogTurnData ended) { return keep(*chat, place.scope, std::move(ended)); });
    });
  } catch (const std::system_error&) {  // there is no thread left
    // Undoes what was set for the turn, or the session would stay busy for good. The prompt may
    // have been moved away, so the id is read from the turn before that is cleared.
    parts_.permissions.end_turn(session_id, chat->turn.get()->id);
    chat->alone.reset();
    chat->turn.set(nullptr);
    throw;
  }
  return true;
}

// Called by the turn's task when it is over. The chat is freed for the next turn whether or not
// saving works, and a failure is returned as text so that the turn can tell of it.
std::optional<std::string> ExternalSessions::keep(Chat& chat, const SessionScope& scope,
                                                  DialogTurnData ended) {
  const std::string& id = chat.agent->id;
  std::optional<std::string> fault;
  const auto alone = gates_.lock(id);
  // Copied now, because a failed save moves the data into unsaved and the id is needed after that.
  const std::string turn = ended.turn_id;
  try {
    end_turn(parts_, scope, ended);
  } catch (const std::exception& failure) {
    log_error("acp", fill_in("Failed to save ACP turn history: session_id={} error={}", id,
                             failure.what()));
    fault = failure.what();
    chat.unsaved = std::move(ended);
  }
  // Let go before the turn is cleared, so that whoever waits for the turn's end finds the file
  // lock free.
  chat.alone.reset();
  chat.turn.set(nullptr);
  parts_.permissions.end_turn(id, turn);
  return fault;
}

std::optional<std::string> ExternalSessions::active_turn(const std::string& session_id) const {
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  return running ? std::optional(running->id) : std::nullopt;
}

// A turn counts as taken if it runs here, is stored in the history or is still pending. start()
// asks this to tell a repeated request from a competing one.
bool ExternalSessions::has_taken(const std::string& session_id, const std::string& turn_id) {
  return active_turn(session_id) == turn_id ||
         parts_.turns.place_of(session_id, {}, turn_id).stored ||
         is_pending(parts_, {}, session_id, turn_id);
}

DialogCancelStatus ExternalSessions::cancel(const std::string& session_id,
                                            const std::optional<std::string>& turn_id) {
  // An empty id stands for no particular turn. This comes before the look at the running turn, so
  // that one still waiting in start() is marked too.
  const bool arrives = arriving_.cancel(session_id, turn_id.value_or("")).has_value();
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  // Without a turn id the running turn is compared with itself and matches. With t2 running, t1
  // doesn't match, and the result is stale_turn unless t1 is just arriving.
  const bool runs = running && turn_id.value_or(running->id) == running->id;
  if (runs) stop(*chat, *running);
  if (runs || arrives) return DialogCancelStatus::cancelled;
  return running ? DialogCancelStatus::stale_turn : DialogCancelStatus::already_settled;
}

void ExternalSessions::stop(Chat& chat, RunningTurn& turn) {
  std::shared_ptr<AgentConnection> told;  // goes when nobody holds the turn's state any more
  turn.cancel([&] {
    // The agent hears of the cancellation first and its open questions are withdrawn after that,
    // so it already knows why no answer comes.
    told = chat.agent->notify_cancel();
    // An agent that waits for an answer can't stop.
    questions_.cancel_session(chat.agent->id);
  });
}

// Puts text into the running turn. False means that it wasn't taken in: there is no turn, the
// agent can't steer, or it wants a prompt of its own. Where the outcome is unclear this throws
// instead, as sending again could say the same thing twice.
bool ExternalSessions::steer(const std::string& session_id, const std::string& text,
                             const std::string& steering_id) {
  constexpr auto kPatience = std::chrono::seconds(5);
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  if (!running) return false;
  auto said = chat->agent->start_steering(
      text, [&](const RunningTurn::Ask& ask) { return running->steer(ask); });
  if (!said) return false;
  try {
    auto won = wait_any(said->request, at(after(kPatience)));
    if (won.index() == 1) {
      throw AgentFailure(
          AgentFault::unknown_outcome,
          "The ACP agent did not confirm steering; check the active turn before resending.");
    }
    const auto outcome = std::get<0>(won)["outcome"].text();
    // If the text went out as a prompt, any reply counts as success. Otherwise the receipt has to
    // say "injected" or "startedNewTurn".
    if (said->is_prompt || outcome == "injected" || outcome == "startedNewTurn") {
      // A caller that gives no steering id gets the result alone, and no event is sent.
      if (steering_id.empty()) return true;
      parts_.tell("agentic://user-steering-injected", {{"sessionId", session_id},
                                                       {"turnId", running->id},
                                                       {"roundIndex", 0},
                                                       {"steeringId", steering_id},
                                                       {"content", text},
                                                       {"displayContent", text}});
      return true;
    }
    if (outcome == "promptRequired") return false;
    throw AgentFailure(AgentFault::unknown_outcome,
                       "The ACP agent returned an unrecognized steering receipt.");
  } catch (const JsonRpcError& error) {
    // An agent that doesn't know the method can't have taken the text, so this is a plain false.
    // Other errors leave that open and are passed on as failures.
    if (error.code == JsonRpcError::kNoSuchMethod) return false;
    throw protocol_failure(error);
  } catch (const JsonRpcEnded& end) {
    throw protocol_failure(end.what());
  }
}

}  // namespace brask
