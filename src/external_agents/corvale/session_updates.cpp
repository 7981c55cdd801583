/*
 * Turns the events of the engine into updates for the client and lines in the logs of the session.
 * Each event enters through emit, which picks the take for its type; most of these write to the
 * journal first and then tell the client. Text of the model goes out as the agent's words, while
 * retries and compactions are told as thoughts, so they don't mix with the answer. A tool call is
 * remembered from its start to its end, because the later event lacks the command and the
 * description.
 */
#include "external_agents/corvale/session_updates.h"

#include <cmath>
#include <cstdio>

#include "base/text/fill_in.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

// One digit after the point, so a wait of 2 seconds reads "2.0".
std::string with_decimal(double seconds) {
  std::array<char, 64> text;
  std::snprintf(text.data(), text.size(), "%.1f", seconds);
  return text.data();
}

// Who reads the file of a batch gets no command.
bool runs_command(const std::string& tool) { return tool == "bash"; }

}  // namespace

void CorvaleClient::tell(acp::Update update) const {
  peer.notify("session/update", to_json(acp::SessionUpdate{session_id, std::move(update)}));
}

void CorvaleClient::say(std::string text) const {
  if (!text.empty()) tell(acp::MessageChunk{acp::TextContent{std::move(text)}});
}

void CorvaleUpdates::think(std::string text) const {
  if (!text.empty()) client_.tell(acp::ThoughtChunk{acp::TextContent{std::move(text)}});
}

// An event without a take of its own falls to the empty template and is dropped without a word. A
// new kind of event therefore compiles, but shows up nowhere until it gets an overload.
void CorvaleUpdates::emit(KernelEvent event) {
  std::visit([this](const auto& it) { take(it); }, event);
}

void CorvaleUpdates::take(const kernel::Notice& it) {
  // These notices go into both logs: as an entry that programs can find, and as plain text below.
  if (it.text.starts_with("[harness] concurrent_wave")) {
    log_.journal("concurrent_wave", {{"detail", it.text}});
  }
  log_.note(it.text);
}

void CorvaleUpdates::take(const StreamEvent& it) {
  if (it.kind == StreamEvent::Kind::text) client_.say(it.text);
  if (it.kind == StreamEvent::Kind::reasoning) think(it.text);
}

void CorvaleUpdates::take(const kernel::AttemptSuperseded& it) {
  const ModelRetry& retry = it.retry;
  log_.journal("retry", {{"reason", retry.error},
                         {"status", retry.status},
                         {"wait_s", retry.delay_s},
                         {"attempt", retry.attempt},
                         {"layer", retry.kind}});
  // Zero means that no limit is known: the third attempt is then "#3", and "3/5" where there are
  // at most five.
  const std::string attempt = retry.most_attempts == 0
                                  ? fill_in("#{}", retry.attempt)
                                  : fill_in("{}/{}", retry.attempt, retry.most_attempts);
  think(fill_in("\n[Brask Corvale] {}; retrying ({}) in {}s...\n", retry.error, attempt,
                with_decimal(retry.delay_s)));
}

void CorvaleUpdates::take(const kernel::Usage& it) {
  constexpr std::uint64_t kUsualWindow = 200'000;
  // An unknown window counts as 200,000 tokens. One of zero becomes 1, so that a client can divide
  // by it.
  acp::UsageUpdate update{it.context_tokens,
                          std::max<std::uint64_t>(it.context_window.value_or(kUsualWindow), 1)};
  if (it.session_cost) update.cost = {*it.session_cost, "USD"};
  client_.tell(std::move(update));
}

void CorvaleUpdates::take(const kernel::ToolStarted& it) {
  const auto text_of = [&](std::string_view member) {
    return std::string(it.arguments[member].text().value_or(""));
  };
  // The description of the event goes before the one that the model put into the arguments.
  const Running call{text_of("command"),
                     it.description.empty() ? text_of("description") : it.description};
  std::size_t running;
  {
    // The lock covers only the map and its size; the logs and the client are served after it is
    // released. The size is taken under the same lock, so two calls that start together see
    // different counts.
    const auto all = running_.lock();
    all->insert_or_assign(it.call_id, call);
    running = all->size();
  }
  // Noted only when the second call joins the first, not again for a third. If the number falls to
  // one and rises to two, that is a new wave.
  if (running == 2) log_.journal("concurrent_wave", {{"count", running}});
  log_.journal("tool_start",
               {{"call_id", it.call_id}, {"name", it.name}, {"command", call.command}});

  acp::ToolCall told{.id = it.call_id,
                     .title = call.description,
                     .kind = acp::ToolKind::read,
                     .status = acp::ToolStatus::in_progress,
                     .raw_input = it.arguments};
  if (runs_command(it.name)) {
    told.kind = acp::ToolKind::execute;
    // A command is shown with the directory it belongs to and only the arguments a reader needs.
    // For the other tools the client gets the arguments as they came.
    told.raw_input = {
        {"command", call.command}, {"description", call.description}, {"cwd", workdir_}};
    if (const auto limit = it.arguments["timeout_s"].natural()) {
      told.raw_input->set("timeout_s", *limit);
    }
  }
  client_.tell(std::move(told));
}

void CorvaleUpdates::take(const kernel::ToolFinished& it) {
  Running call;
  // Takes the call out of the map, so that it no longer counts as running. For a call whose start
  // was never seen, command and description stay empty.
  if (auto found = running_.lock()->extract(it.call_id)) call = std::move(found.mapped());
  const Json result = it.result.value_or(Json());
  const Json& exit_code = result["exit_code"];
  log_.journal("tool_end", {{"call_id", it.call_id},
                            {"name", it.name},
                            {"exit_code", exit_code},
                            {"blocked", it.how == kernel::ToolFinished::How::rejected}});

  // The duration is rounded to hundredths of a second: 1234 ms become 123.4, then 123, then 1.23.
  Json output = {{"output", it.text},
                 {"duration_s", std::round(static_cast<double>(it.duration_ms) / 10) / 100}};
  if (runs_command(it.name)) output.set("command", call.command);
  // Left out when the result has none, so the client never gets them as null.
  for (const char* member : {"exit_code", "output_path"}) {
    if (!result[member].is_null()) output.set(member, result[member]);
  }
  // Whatever didn't complete is told as failed, a rejected call among them; only the journal marks
  // that one as blocked.
  client_.tell(acp::ToolCallUpdate{
      .id = it.call_id,
      .title = call.description,
      .kind = runs_command(it.name) ? acp::ToolKind::execute : acp::ToolKind::read,
      .status = it.how == kernel::ToolFinished::How::completed ? acp::ToolStatus::completed
                                                               : acp::ToolStatus::failed,
      .content = std::vector<acp::ToolContent>{acp::ToolText{acp::TextContent{it.text}}},
      .raw_output = std::move(output)});
}

void CorvaleUpdates::take(const kernel::CompactionStarted& it) {
  log_.journal("compaction_start",
               {{"tokens_before", it.tokens_before}, {"reason", to_word(it.trigger)}});
  think(fill_in("\n[Brask Corvale] Compacting context ({} tokens)...\n",
                in_thousands(it.tokens_before)));
}

void CorvaleUpdates::take(const kernel::CompactionCompleted& it) {
  const std::uint64_t after = it.receipt.tokens_after;
  log_.journal(
      "compaction_complete",
      {{"tokens_before", it.tokens_before}, {"tokens_after_est", after}, {"count", it.count}});
  // The size afterwards is an estimate, hence the "~" here and the "_est" in the journal.
  think(fill_in("[Brask Corvale] Context compacted: {} -> ~{} tokens.\n",
                in_thousands(it.tokens_before), in_thousands(after)));
}

void CorvaleUpdates::take(const kernel::CompactionFailed& it) {
  log_.journal("compaction_failed", {{"error", it.error}});
  think(fill_in("\n[Brask Corvale] Compaction skipped: {}\n", it.error));
}

void CorvaleUpdates::take(const kernel::CacheBroken& it) {
  // The general sentence of the engine is compared word for word and written as a short code
  // instead. If its wording changes there, it has to change here, or the journal will carry the
  // sentence itself.
  const bool is_known = it.reason != "prompt cache read tokens dropped unexpectedly";
  log_.journal("cache_break",
               {{"turn", it.turn},
                {"prev_cached_tokens", it.previous_tokens},
                {"curr_cached_tokens", it.current_tokens},
                {"drop_tokens", it.previous_tokens - it.current_tokens},
                {"reason", is_known ? it.reason : "unexpected_prefix_invalidation"}});
}

}  // namespace brask
