/*
 * Translates kernel events of one session into the named events and JSON payloads that the
 * application understands. project() picks the on() for the type of event, which updates the state
 * of the running turn and returns zero or more events in the order to send them. TurnStarted sets
 * up that state, RoundStarted replaces the part for the round, and TurnFinished closes what is
 * still open and clears it. Nothing here locks or sends; the owner has to guard the object and
 * publish the results in order.
 */
#include "chat/events/session_projection.h"

#include <algorithm>

#include "agent/turn/late_words.h"
#include "agent/turn/tool_catalog.h"
#include "agent/workspace/running_commands.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/exec_command_input.h"
#include "sessions/records/session_id.h"
#include "sessions/usage/usage_record.h"

namespace brask {

namespace {

// Without a start the result is empty and appears as null in the payload, so an unknown time is
// not mistaken for 0.
std::optional<std::int64_t> elapsed_ms(const std::optional<Deadline>& start) {
  if (!start) return std::nullopt;
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - *start).count();
}

// As the application and stored turns have a call of a deferred tool, however the model wrote it.
Json deferred_call(const std::string& tool, Json arguments) {
  // Arguments that already have a tool_name with text and an object as args are returned as they
  // are, even if that name differs from `tool`.
  const Json& given = arguments;
  if (!is_blank(given["tool_name"].text().value_or("")) && given["args"].object()) return arguments;
  // No arguments become an empty object, and a bare value is wrapped: "x" for tool T ends as
  // {"tool_name": "T", "args": {"value": "x"}}.
  if (arguments.is_null()) arguments = JsonObject();
  if (!arguments.object()) arguments = {{"value", arguments}};
  return {{"tool_name", tool}, {"args", std::move(arguments)}};
}

}  // namespace

// The type of the event chooses the overload at compile time, so a new alternative in KernelEvent
// does not build until it has an on() here.
std::vector<HostEvent> SessionProjection::project(KernelEvent event) {
  return std::visit([this](auto&& it) { return on(std::move(it)); }, std::move(event));
}

// Starts from the ids of the current turn and round. The members in `more` are set afterwards and
// replace those of the same name, which round_completed() uses for turnId.
Json SessionProjection::in_round(Json::Members more) const {
  Json payload = {{"sessionId", session_id_},
                  {"turnId", turn_},
                  {"roundId", round_},
                  {"subagentParentInfo", metadata_.subagent_parent}};
  for (const auto& [name, value] : more) payload.set(name, value);
  return payload;
}

// Changes nothing, so it can be asked before the turn starts and gives the same answer then. What
// was expected counts only if the turn ids match; a compaction has fixed metadata instead.
TurnMetadata SessionProjection::metadata_of(const kernel::TurnStarted& event) const {
  if (event.is_compaction) {
    return {.user_input = "/compact",
            .user_message_metadata = Json({{"kind", "manual_compaction"}})};
  }
  TurnMetadata told = expected_.turn_id == event.turn_id ? expected_.metadata : TurnMetadata();
  if (!event.notice.empty()) {
    // The notice is added to the metadata of the message. set() needs an object, so metadata that
    // is absent or of another type gives way to an empty one.
    if (!told.user_message_metadata || !told.user_message_metadata->object()) {
      told.user_message_metadata = JsonObject();
    }
    told.user_message_metadata->set(kLateNotice, event.notice);
  }
  return told;
}

std::vector<HostEvent> SessionProjection::on(const kernel::TurnStarted& event) {
  // metadata_of() reads expected_, so this has to come before the next line clears it.
  metadata_ = metadata_of(event);
  expected_ = {};
  turn_ = event.turn_id;
  turn_start_ = Clock::now();
  // A new turn must not inherit a round or commands: the first RoundStarted would report an old
  // round as completed, and TurnFinished would report old commands as cancelled.
  round_.clear();
  commands_.clear();
  const Json& said = metadata_.user_message_metadata ? *metadata_.user_message_metadata : Json();
  // One of three signs is enough: a parent in the metadata, an internal session id, or a
  // relationship of the kind "subagent" in the metadata of the message.
  is_subagent_ = !metadata_.subagent_parent.is_null() || is_internal_session_id(session_id_) ||
                 said["sessionRelationship"]["kind"].text() == "subagent";
  // turnIndex is one less than the turn of the event: 3 gives 2, and 0 stays 0 instead of going
  // below.
  return {{"agentic://dialog-turn-started",
           {{"sessionId", session_id_},
            {"turnId", turn_},
            {"turnIndex", event.turn > 0 ? event.turn - 1 : 0},
            {"userInput", metadata_.user_input},
            {"originalUserInput", metadata_.original_user_input},
            {"userMessageMetadata", metadata_.user_message_metadata},
            {"workspacePath", metadata_.workspace_path},
            {"workspaceId", metadata_.workspace_id},
            {"remoteConnectionId", metadata_.remote_connection_id},
            {"subagentParentInfo", metadata_.subagent_parent}}},
          {"agentic://session-state-changed",
           {{"sessionId", session_id_}, {"newState", "Processing"}}}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::RoundStarted& event) {
  HostEvents events;
  // The kernel event for a new round also marks the end of the one before. This has to run before
  // the fields below are overwritten, as it reports their old values. The last round of a turn is
  // closed by TurnFinished.
  if (!round_.empty()) events.push_back(round_completed(turn_));
  turn_ = event.turn_id;
  round_index_ = event.round;
  // Round 2 of turn "t1" gets the id "t1_r2".
  round_ = turn_ + "_r" + std::to_string(event.round);
  model_ = event.model;
  round_start_ = Clock::now();
  // Both belong to a single round; left over, they would give this one the tool calls and the
  // first token time of the last.
  round_has_tools_ = false;
  first_token_ms_.reset();
  events.push_back({"agentic://model-round-started",
                    in_round({{"roundIndex", round_index_}, {"effectiveModelName", model_}})});
  return events;
}

// The turn id is passed in because a turn can end under the id of its own event. A round without
// text or reasoning has a null ttftMs.
HostEvent SessionProjection::round_completed(const std::string& turn_id) const {
  return {"agentic://model-round-completed", in_round({{"turnId", turn_id},
                                                       {"hasToolCalls", round_has_tools_},
                                                       {"effectiveModelName", model_},
                                                       {"durationMs", elapsed_ms(round_start_)},
                                                       {"ttftMs", first_token_ms_}})};
}

std::vector<HostEvent> SessionProjection::on(StreamEvent event) {
  using enum StreamEvent::Kind;
  constexpr const char* kChunk = "agentic://text-chunk";
  switch (event.kind) {
    case text:
      // Measured once per attempt, at the first text or reasoning, whichever comes first. Later
      // chunks leave it alone.
      if (!first_token_ms_) first_token_ms_ = elapsed_ms(round_start_);
      return {{kChunk, in_round({{"text", event.text}})}};
    case reasoning:
      if (!first_token_ms_) first_token_ms_ = elapsed_ms(round_start_);
      return {{kChunk,
               in_round(
                   {{"text", event.text}, {"contentType", "thinking"}, {"isThinkingEnd", false}})}};
    // The end of the reasoning is told as an empty chunk with isThinkingEnd set, so it arrives in
    // sequence with the text.
    case reasoning_finished:
      return {
          {kChunk, in_round({{"text", ""}, {"contentType", "thinking"}, {"isThinkingEnd", true}})}};
    case waiting: {
      // The number of the phase is the index, so these words have to stay in the order of its
      // enumerators, with one for each.
      constexpr std::array kPhases = {"first_byte", "mid_stream_idle", "tool_input"};
      return {{"agentic://stream-waiting",
               in_round({{"phase", kPhases[static_cast<std::size_t>(event.phase)]},
                         {"waitedMs", event.waited_ms}})}};
    }
    // These kinds are not told to the application. They are listed instead of caught by a default,
    // so that the compiler can point out a new kind that nobody handles.
    case reasoning_started:
    case item_finished:
    case completed:
      break;
  }
  return {};
}

// The application drops what the attempt had shown.
std::vector<HostEvent> SessionProjection::on(const kernel::AttemptSuperseded& event) {
  const ModelRetry& retry = event.retry;
  std::string category = retry.kind;
  // A status decides the category: 429 gives "rate_limit" and 503 gives "http_503". Without a
  // status the kind of the retry stands.
  if (retry.status) {
    category = *retry.status == 429 ? "rate_limit" : "http_" + std::to_string(*retry.status);
  }
  // The time belonged to the attempt that is dropped. The next one sets it anew, but still counted
  // from the start of the round, so it includes the failed attempt and the wait.
  first_token_ms_.reset();
  // The attempt id extends the round id: attempt 1 in "t1_r2" is "t1_r2_a1".
  const Json diagnostic = {{"attemptId", round_ + "_a" + std::to_string(retry.attempt)},
                           {"attemptIndex", retry.attempt},
                           {"category", category},
                           {"rawError", retry.error},
                           {"mayPass", retry.may_pass},
                           {"toolCalls", JsonArray()}};
  return {{"agentic://model-round-attempt-superseded",
           in_round({{"diagnostic", diagnostic},
                     {"waitSeconds", retry.delay_s},
                     {"maxRetries", retry.most_attempts}})}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::ModelReplaced& event) {
  return {{"agentic://session-model-fallback-applied",
           {{"sessionId", session_id_},
            {"previousModelId", event.from},
            {"newModelId", event.to},
            {"reason", event.reason}}}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::Usage& event) {
  const ReplyUsage& tokens = event.tokens;
  // Used when the service gave no total of its own. The sum stops at the maximum of the type
  // instead of wrapping to a small number.
  const std::uint64_t total = saturating_sum(tokens.input_tokens, tokens.output_tokens);
  // Null stands for a count that the service did not report, so that it differs from a cache that
  // gave 0 tokens.
  const auto if_cached = [&](std::uint64_t count) {
    return tokens.cached_tokens_available ? Json(count) : Json();
  };
  // The estimate of the context is told only when the service reported 0 input tokens; otherwise
  // it is null. The usage counts as that of a subagent if either the event or the turn says so.
  return {{"agentic://token-usage-updated",
           {{"sessionId", session_id_},
            {"turnId", turn_},
            {"modelConfigId", event.catalog_model_id},
            {"effectiveModelName", model_},
            {"inputTokens", tokens.input_tokens},
            {"outputTokens", tokens.output_tokens},
            {"totalTokens", tokens.total_tokens.value_or(total)},
            {"maxContextTokens", event.context_window},
            {"tokenDetails",
             {{"compressionTriggerTokens", event.compaction_threshold},
              {"estimatedContextTokens",
               tokens.input_tokens == 0 ? Json(event.context_tokens) : Json()}}},
            {"cachedTokens", if_cached(tokens.cached_tokens)},
            {"cachedTokensAvailable", tokens.cached_tokens_available},
            {"cacheReportedInputTokens", if_cached(tokens.input_tokens)},
            {"cacheWriteTokens", tokens.cache_write_tokens},
            {"isSubagent", event.is_subagent || is_subagent_}}}};
}

HostEvent SessionProjection::tool_event(Json tool_event) const {
  return {"agentic://tool-event", in_round({{"toolEvent", std::move(tool_event)}})};
}

// The same event tells of the start and the end of a command. With `ended` false, ended_at is null
// and the timestamp is the start; with true, both are the present second.
HostEvent SessionProjection::command_event(const Command& command, std::string_view status,
                                           std::optional<std::int64_t> exit_code,
                                           bool ended) const {
  const std::int64_t now = unix_seconds();
  return {"backend-event-backgroundcommandlifecycle",
          {{"agent_session_id", session_id_},
           {"exec_session_id", command.id},
           {"command", command.command},
           {"workdir", command.workdir},
           {"remote", false},
           {"tty", command.tty},
           {"status", status},
           {"exit_code", exit_code},
           {"started_at", command.started_at},
           {"ended_at", ended ? Json(now) : Json()},
           {"timestamp", ended ? now : command.started_at}}};
}

std::vector<HostEvent> SessionProjection::on(kernel::ToolStarted event) {
  round_has_tools_ = true;
  // Filled only for a call of the deferred tool wrapper that names the tool behind it. It stays
  // empty for other tools and for a wrapper with a blank name.
  const std::string deferred(
      event.name == kCallDeferredTool ? trim(event.effective_name.value_or("")) : "");
  if (!deferred.empty()) event.arguments = deferred_call(deferred, std::move(event.arguments));
  // The arguments are rewritten in place before the event is built, so that `params` and the
  // command record below show the same form.
  normalize_exec_command_input(event.name, event.arguments);
  HostEvents events = {tool_event({{"event_type", "Started"},
                                   {"tool_id", event.call_id},
                                   {"tool_name", event.name},
                                   {"effective_tool_name", event.effective_name},
                                   {"params", event.arguments}})};
  // A command can be called directly or through the deferred wrapper. In the second case
  // event.name is the wrapper, and the arguments of the command lie one level down in "args".
  if ((deferred.empty() ? event.name : deferred) == "ExecCommand") {
    const Json& given = event.arguments;
    const Json& arguments = deferred.empty() ? given : given["args"];
    // Each text may stand under either of two names. A missing command becomes "" and a missing
    // tty false, so odd arguments still give an event.
    const Command command{.command = first_text(arguments, {"command", "cmd"}).value_or(""),
                          .workdir = first_text(arguments, {"workdir", "cwd"}),
                          .tty = arguments["tty"].boolean().value_or(false),
                          .started_at = unix_seconds(),
                          .id = command_id(session_id_, turn_, event.call_id)};
    events.push_back(command_event(command, "running", std::nullopt, false));
    // Kept under the call id until ToolFinished takes it out. What remains when the turn ends is
    // reported as cancelled.
    commands_.insert_or_assign(event.call_id, command);
  }
  return events;
}

std::vector<HostEvent> SessionProjection::on(kernel::ToolUpdated event) {
  Json told = {{"tool_id", event.call_id},
               {"tool_name", event.name},
               {"effective_tool_name", event.effective_name}};
  // An update holds either progress or a piece of output. Progress without a percentage is told as
  // 0.
  if (const auto* progress = std::get_if<ToolProgress>(&event.update)) {
    told.set("event_type", "Progress");
    told.set("message", progress->message);
    told.set("percentage", double(progress->percentage.value_or(0)));
  } else {
    told.set("event_type", "StreamChunk");
    told.set("data", std::get<Json>(std::move(event.update)));
  }
  return {tool_event(std::move(told))};
}

std::vector<HostEvent> SessionProjection::on(kernel::ToolFinished event) {
  using How = kernel::ToolFinished::How;
  // A missing result becomes null, so the lookups of exit_code, cancelled and timed_out further
  // down simply find nothing.
  const Json result = event.result.value_or(Json());
  HostEvents events;
  Json told = {{"tool_id", event.call_id},
               {"tool_name", event.name},
               {"effective_tool_name", event.effective_name}};
  switch (event.how) {
    case How::rejected:
      told.set("event_type", "Rejected");
      told.set("reason", event.text);
      break;
    case How::failed:
      told.set("event_type", "Failed");
      told.set("error", event.text);
      told.set("duration_ms", event.duration_ms);
      break;
    case How::completed:
      told.set("event_type", "Completed");
      // A tool with text alone still gets a result object: "done" becomes {"output": "done"}. The
      // text for the assistant is told separately in both cases.
      told.set("result", event.result ? result : Json({{"output", event.text}}));
      told.set("result_for_assistant", event.text);
      told.set("duration_ms", event.duration_ms);
  }
  events.push_back(tool_event(std::move(told)));

  // Taking the command out keeps TurnFinished from reporting it a second time as cancelled. For
  // calls that were no command nothing is found and no lifecycle event follows.
  if (const auto command = commands_.extract(event.call_id)) {
    const auto exit_code = result["exit_code"].integer();
    const char* status = "completed";
    // The order decides when several signs apply: cancelled goes before timed out, and that before
    // failed. A command that timed out with exit code 1 is "killed", while exit code 1 alone makes
    // it "failed", also if the tool call itself completed. No exit code counts as 0 here but is
    // told as null.
    if (event.how == How::rejected || result["cancelled"].boolean() == true) {
      status = "cancelled";
    } else if (result["timed_out"].boolean() == true) {
      status = "killed";
    } else if (event.how == How::failed || exit_code.value_or(0) != 0) {
      status = "failed";
    }
    events.push_back(command_event(command.mapped(), status, exit_code, true));
  }
  return events;
}

std::vector<HostEvent> SessionProjection::on(const kernel::BranchSwitched& event) {
  // The application is told both of the new leaf and that the history has changed. settledTurnId
  // is null because no turn has ended.
  return {
      {"brask-kernel://branch-switched", {{"sessionId", session_id_}, {"leafId", event.leaf_id}}},
      {"agentic://session-history-changed",
       {{"sessionId", session_id_}, {"settledTurnId", nullptr}}}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::PresetSwitched& event) {
  return {{"brask-kernel://mode-switched",
           {{"sessionId", session_id_}, {"fromPreset", event.from}, {"toPreset", event.to}}}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::RoundsUsedUp& event) {
  // The event comes when the rounds are used up, so the same number serves as consumed and as
  // limit.
  return {
      {"agentic://turn-budget-stopped",
       {{"sessionId", session_id_},
        {"turnId", event.turn_id},
        {"budget", {{"resource", "steps"}, {"consumed", event.rounds}, {"limit", event.rounds}}},
        {"reason", "max_steps_reached"}}}};
}

std::vector<HostEvent> SessionProjection::on(const kernel::SteeringInjected& event) {
  // The event names no turn or round itself, so the steering is placed in those that the
  // projection last saw start.
  return {{"agentic://user-steering-injected",
           {{"sessionId", session_id_},
            {"turnId", turn_},
            {"roundIndex", round_index_},
            {"steeringId", event.id},
            {"content", event.text},
            {"displayContent", event.text}}}};
}

HostEvent SessionProjection::compression_event(const char* name, const std::string& id,
                                               Json::Members more) const {
  Json payload = {{"sessionId", session_id_}, {"turnId", turn_}, {"compressionId", id}};
  for (const auto& [member, value] : more) payload.set(member, value);
  return {std::string("agentic://context-compression-") + name, std::move(payload)};
}

std::vector<HostEvent> SessionProjection::on(const kernel::CompactionStarted& event) {
  return {compression_event("started", event.id,
                            {{"trigger", to_word(event.trigger)},
                             {"tokensBefore", event.tokens_before},
                             {"contextWindow", event.context_window}})};
}

std::vector<HostEvent> SessionProjection::on(const kernel::CompactionProgress& event) {
  return {compression_event("progress", event.id, {{"stage", event.stage}})};
}

std::vector<HostEvent> SessionProjection::on(const kernel::CompactionCompleted& event) {
  const CompactionReceipt& receipt = event.receipt;
  // At least 1, so that the ratio below never divides by zero. From 100000 to 20000 tokens the
  // ratio is 0.2, so smaller means more was saved.
  const auto before = static_cast<double>(std::max<std::uint64_t>(1, event.tokens_before));
  return {
      compression_event("completed", receipt.id,
                        {{"compressionCount", event.count},
                         {"tokensBefore", event.tokens_before},
                         {"tokensAfter", receipt.tokens_after},
                         {"compressionRatio", static_cast<double>(receipt.tokens_after) / before},
                         {"contextWindow", receipt.context_window},
                         {"durationMs", receipt.duration_ms},
                         {"trigger", receipt.trigger},
                         {"summarySource", receipt.summary_source},
                         {"summaryContent", event.summary},
                         {"hasSummary", true},
                         {"applied", true}})};
}

std::vector<HostEvent> SessionProjection::on(const kernel::CompactionFailed& event) {
  return {compression_event("failed", event.id, {{"error", event.error}})};
}

// The order of the events matters: first the open round and the commands are closed, then the
// outcome of the turn is told, and the state of the session comes last. The fields are cleared
// after that, because the payloads are built from them.
std::vector<HostEvent> SessionProjection::on(const kernel::TurnFinished& event) {
  HostEvents events;
  if (!round_.empty()) events.push_back(round_completed(event.turn_id));
  // These had no ToolFinished before the turn ended, so their exit code is unknown and told as
  // null.
  for (const auto& [call, command] : commands_) {
    events.push_back(command_event(command, "cancelled", std::nullopt, true));
  }
  // A turn may end before it has started.
  if (expected_.turn_id == event.turn_id) metadata_ = std::exchange(expected_, {}).metadata;

  Json payload = {{"sessionId", session_id_}, {"turnId", event.turn_id}};
  const std::string_view status = event.status;
  // The status falls into three groups. A cancelled turn gets its ids alone, the three failures
  // carry the error and the input of the user, and whatever remains counts as completed, also a
  // status that is not known here.
  if (status == "cancelled") {
    events.push_back({"agentic://dialog-turn-cancelled", std::move(payload)});
  } else if (status == "error" || status == "aborted" || status == "context_full") {
    payload.set("error", event.text);
    // Blank input is left out of the payload instead of being sent as an empty string.
    if (!is_blank(metadata_.user_input)) payload.set("userInput", metadata_.user_input);
    if (!is_blank(metadata_.original_user_input.value_or(""))) {
      payload.set("originalUserInput", *metadata_.original_user_input);
    }
    if (metadata_.user_message_metadata) {
      payload.set("userMessageMetadata", *metadata_.user_message_metadata);
    }
    events.push_back({"agentic://dialog-turn-failed", std::move(payload)});
  } else {
    payload.set("success", true);
    // Two words are translated for the application: "completed" to "complete" and
    // "stopped_max_turns" to "max_rounds". Others pass unchanged.
    payload.set("finishReason", status == "completed"           ? "complete"
                                : status == "stopped_max_turns" ? "max_rounds"
                                                                : status);
    payload.set("hasFinalResponse", !event.text.empty());
    // Null if the turn ended without having started, since turn_start_ is reset at the end of each
    // turn.
    payload.set("durationMs", elapsed_ms(turn_start_));
    if (!event.text.empty()) payload.set("finalText", event.text);
    if (status == "completed") payload.set("endTime", unix_milliseconds());
    events.push_back({"agentic://dialog-turn-completed", std::move(payload)});
  }
  for (HostEvent& last : idle(event.turn_id, event.has_begun)) {
    events.push_back(std::move(last));
  }
  // An empty turn_ is how the bridge sees that no turn is active, so it may be cleared only once
  // the turn has been settled.
  turn_.clear();
  // Counts turns with whatever outcome, cancelled and failed ones included.
  ++turns_ended_;
  round_.clear();
  turn_start_.reset();
  commands_.clear();
  metadata_ = {};
  return events;
}

std::vector<HostEvent> SessionProjection::idle(const std::string& turn_id, bool has_begun) const {
  // is_busy_ is asked only for a turn that never began: if another process then has a turn in the
  // session, it stays "Processing". The end of a turn that did begin gives "Idle" without asking.
  const char* state = !has_begun && is_busy_() ? "Processing" : "Idle";
  return {{"agentic://session-state-changed", {{"sessionId", session_id_}, {"newState", state}}},
          {"agentic://session-history-changed",
           {{"sessionId", session_id_}, {"settledTurnId", turn_id}}}};
}

}  // namespace brask
