/*
 * Makes a usage record from the token counts that an agent sends with its answer. turn_usage()
 * copies the counts, lets semantics_of() work out whether the input includes cached tokens, and
 * adds names from the answer and the session's options.
 */
#include "external_agents/turns/turn_usage.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

namespace brask {

namespace {

// An id that isn't in the list serves as its own name.
std::string channel_name(const std::string& client_id) {
  constexpr std::array<std::pair<std::string_view, const char*>, 5> kNames{
      {{"omp", "OMP"},
       {"codex", "Codex"},
       {"corvale", "Corvale"},
       {"antigravity", "Antigravity"},
       {"claude-code", "Claude Code"}}};
  const auto found = std::ranges::find(kNames, client_id, [](const auto& it) { return it.first; });
  return found == kNames.end() ? client_id : found->second;
}

// Finds out which sum gives the total. Input 100, output 50, 200 read and total 350 is exclusive,
// since the cached tokens come on top. Input 300, output 50, 200 read and total 350 is inclusive.
// If neither sum fits, nothing is claimed.
std::optional<CacheInputSemantics> semantics_of(const acp::Usage& usage) {
  if (!usage.cached_read || usage.total == 0) return std::nullopt;
  const std::uint64_t read = *usage.cached_read;
  const std::uint64_t cached = saturating_sum(read, usage.cached_write.value_or(0));
  const std::uint64_t plain = saturating_sum(usage.input, usage.output);
  // With no cached tokens both sums are equal. That case is left to the check below, which calls
  // it inclusive.
  if (cached != 0 && saturating_sum(plain, cached) == usage.total) {
    return CacheInputSemantics::exclusive;
  }
  if (read <= usage.input && plain == usage.total) return CacheInputSemantics::inclusive;
  return std::nullopt;
}

}  // namespace

std::optional<StoredTokenUsageRecord> turn_usage(const acp::PromptResponse& answer,
                                                 const std::string& client_id,
                                                 const std::optional<AcpSessionOptions>& options) {
  if (!answer.usage) return std::nullopt;
  const acp::Usage& usage = *answer.usage;
  const bool has_cached = usage.cached_read.value_or(0) != 0;
  if (usage.total == 0 && usage.input == 0 && usage.output == 0 && !has_cached) return std::nullopt;
  StoredTokenUsageRecord record;
  record.timestamp = std::chrono::system_clock::now();
  record.input_tokens = usage.input;
  record.output_tokens = usage.output;
  record.total_tokens = usage.total;
  record.cached_tokens = usage.cached_read.value_or(0);
  // Tells a count of 0 from one that the agent didn't give.
  record.cached_tokens_available = usage.cached_read.has_value();
  record.cache_write_tokens = usage.cached_write.value_or(0);
  record.cache_input_semantics = semantics_of(usage);
  record.channel_name = channel_name(client_id);
  record.protocol = "acp";
  record.engine_kind = client_id;
  if (answer.meta) {
    record.effective_model_name = (*answer.meta)[acp::kUsageModel].text().value_or("");
  }
  // The record is complete enough without options, and just lacks the names that they would add.
  if (!options || options->agent_disconnected || !options->current_model_id) return record;
  const std::string& current = *options->current_model_id;
  if (client_id == "corvale") record.model_config_id = current;
  // A model named in the answer takes precedence. The provider below still goes by the session's
  // current model.
  if (record.effective_model_name.empty()) record.effective_model_name = current;
  const auto model =
      std::ranges::find(options->available_models, current, &AcpSessionModelOption::id);
  if (model != options->available_models.end()) record.provider_name = model->provider_name;
  return record;
}

}  // namespace brask
