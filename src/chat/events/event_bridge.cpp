/*
 * Carries kernel events of one session to the journal and the application, and model usage to the
 * ledger. Events pass through the projection and then publish() under order_, which keeps them in
 * one sequence across threads. Usage takes a separate way without order_, so it has no fixed place
 * among the events.
 */
#include "chat/events/event_bridge.h"

#include "base/async/cancel.h"

namespace brask {

StoredTokenUsageRecord usage_record(ModelCallUsage usage) {
  const ReplyUsage& tokens = usage.tokens;
  ProviderIdentity& route = usage.route;
  StoredTokenUsageRecord record;
  // The id follows from the call, so the same call gives the same record id: "c1" becomes
  // "kernel:c1".
  record.id = "kernel:" + usage.call_id;
  record.turn_id = std::move(usage.turn_id);
  record.timestamp = std::chrono::system_clock::now();
  record.model_config_id = usage.catalog_model_id.value_or("");
  record.effective_model_name = std::move(usage.model);
  record.response_model = std::move(usage.response_model);
  // The name in the route goes first; without one the word for the provider stands in. The
  // protocol below takes that word in either case.
  record.provider_name =
      route.provider_name ? std::move(route.provider_name) : std::string(to_word(usage.provider));
  record.group = std::move(route.provider_group);
  record.provider_instance_id = std::move(route.provider_instance_id);
  record.channel_name = std::move(route.channel_name);
  record.protocol = to_word(usage.provider);
  record.endpoint = std::move(usage.endpoint);
  record.workspace_id = std::move(usage.workspace_id);
  record.assistant_id = std::move(usage.assistant_id);
  record.engine_kind = "brask-kernel";
  record.is_subagent = usage.is_subagent;
  record.unknown_usage = usage.is_unknown;
  record.input_tokens = tokens.input_tokens;
  record.output_tokens = tokens.output_tokens;
  record.cached_tokens = tokens.cached_tokens;
  record.cached_tokens_available = tokens.cached_tokens_available;
  record.cache_write_tokens = tokens.cache_write_tokens;
  // Whatever the service, our input includes what came from its cache.
  record.cache_input_semantics = CacheInputSemantics::inclusive;
  // A total from the service is kept. Otherwise 1200 in and 300 out give 1500, and a sum too large
  // for the type stays at its maximum instead of wrapping.
  record.total_tokens =
      tokens.total_tokens.value_or(saturating_sum(tokens.input_tokens, tokens.output_tokens));
  return record;
}

void DaemonEventBridge::emit(KernelEvent event) {
  // An event counts also when the work it tells of was cancelled.
  const CancelShield shield;
  // Has to span both projecting and publishing; released in between, a later event could overtake
  // this one.
  const auto in_order = order_.lock();
  publish(projection_.lock()->project(std::move(event)));
}

void DaemonEventBridge::record_model_usage(ModelCallUsage usage) {
  StoredTokenUsageRecord record = usage_record(std::move(usage));
  record.session_id = session_id_;
  // The projection is asked only if the call itself names no workspace.
  if (!record.workspace_id) record.workspace_id = projection_.lock()->workspace();
  usage_.record_soon(std::move(record), events_);
}

void DaemonEventBridge::turn_dropped(const std::string& turn_id) {
  const CancelShield shield;
  const auto in_order = order_.lock();
  std::vector<HostEvent> told = {
      {"agentic://dialog-turn-cancelled", {{"sessionId", session_id_}, {"turnId", turn_id}}}};
  {
    const auto projection = projection_.lock();
    // With another turn active, only the cancellation is told. The false says that this turn never
    // began, which lets idle() ask whether another process is busy.
    if (projection->active_turn().empty()) {
      for (HostEvent& it : projection->idle(turn_id, false)) told.push_back(std::move(it));
    }
  }
  publish(std::move(told));
}

void DaemonEventBridge::publish(std::vector<HostEvent> events) {
  for (HostEvent& event : events) {
    // The journal comes first because the next line moves the payload away.
    journal_->record(event.name, event.payload);
    events_.emit(event.name, std::move(event.payload));
  }
}

void DaemonEventBridge::expect(std::string turn_id, TurnMetadata metadata) {
  projection_.lock()->expect(std::move(turn_id), std::move(metadata));
}

}  // namespace brask
