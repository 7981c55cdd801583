#include "sparks/bridges/spark_ai.h"

#include <algorithm>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/wire/model_call.h"
#include "models/wire/refusal_words.h"
#include "models/wire/reply_counter.h"
#include "models/wire/wire_items.h"

template struct brask::RecordCode<brask::SparkAiMessage>;

namespace brask {

namespace {

constexpr std::uint64_t kLongestAnswer = 180'000;  // milliseconds

AiPermissions ai_permissions(const SparkStore& store, const std::string& id) {
  const auto turn = store.lock(id);
  return read_permissions(store.load(id).permissions).ai.value_or(AiPermissions());
}

bool can_chat(const Json& entry) {
  const auto capabilities = elements(entry["capabilities"]);
  return capabilities.empty() || std::ranges::any_of(capabilities, [](const Json& capability) {
           const std::string name = to_lower(capability.text().value_or(""));
           return name == "text_chat" || name == "textchat" || name == "chat";
         });
}

// What each kind of service calls the temperature.
std::map<std::string, Json> extras(const EngineSettings& config, double temperature) {
  if (config.provider != ProviderKind::gemini) return {{"temperature", temperature}};
  JsonObject generation = {{"temperature", temperature}};
  if (config.max_output_tokens) generation.set("maxOutputTokens", *config.max_output_tokens);
  return {{"generationConfig", std::move(generation)}};
}

Json usage_of(const ModelReply& reply) {
  if (!reply.usage) return {};
  const ReplyUsage& used = *reply.usage;
  const auto total = used.total_tokens.value_or(used.input_tokens + used.output_tokens);
  if (total == 0) return {};  // the service hasn't said
  return {{"promptTokens", used.input_tokens},
          {"completionTokens", used.output_tokens},
          {"totalTokens", total}};
}

void refuse_refusal(const ModelReply& reply) {
  const std::string why = refusal_words(reply);
  if (!why.empty()) throw Failure("The AI service has refused the answer: " + why);
  if (reply.refusal) throw Failure("The AI service has refused or filtered the answer");
}

// The service's own words, when it has broken off a reply that began well.
std::string reported(const std::string& event) {
  const Json said = json_or_null(event);
  if (said.is_null()) return event;
  for (const Json* text : {&said["error"]["message"], &said["error"], &said["message"],
                           &said["response"]["error"]["message"]}) {
    if (text->text()) return std::string(*text->text());
  }
  return "Upstream AI provider stream error";
}

std::string describe(const ModelError& error) {
  if (error.status == 0) return "AI request failed: " + error.message;
  if (error.status == 200) return reported(error.message);
  const std::string_view message = first_characters(trim(error.message), 400);
  const std::string status = fill_in("AI provider returned HTTP {}", error.status);
  return message.empty() ? status : fill_in("{}: {}", status, message);
}

}  // namespace

struct SparkAi::Plan {
  EngineSettings config;
  std::string instructions;
  WireItems items;
};

Json SparkAi::models(const std::string& spark) const {
  std::vector<std::string> allowed;
  try {
    allowed = ai_permissions(store_, spark).allowed_models.value_or(allowed);
  } catch (const Failure&) {
    // Which models there are is no secret.
  }
  const auto document = config_.document();
  const Json& ai = (*document)["ai"];
  const Json& chosen = first_member(ai, {"default_models", "defaultModels"});
  const std::string_view primary = chosen["primary"].text().value_or("");
  const std::string_view fast = chosen["fast"].text().value_or("");
  JsonArray found;
  for (const Json& entry : elements(ai["models"])) {
    const auto id = trimmed_text(entry["id"]);
    if (!id || entry["enabled"].boolean() == false || !can_chat(entry)) continue;
    const std::string name(entry["name"].text().value_or(*id));
    const std::string model(
        first_member(entry, {"model_name", "modelName", "model"}).text().value_or(name));
    const bool is_allowed =
        allowed.empty() || std::ranges::any_of(allowed, [&](const std::string& it) {
          if (it == "primary") return *id == primary;
          if (it == "fast") return *id == fast;
          return it == *id || it == name || it == model;
        });
    if (!is_allowed) continue;
    found.push_back({{"id", *id},
                     {"name", name},
                     {"modelName", model},
                     {"provider", entry["provider"].text().value_or("custom")},
                     {"isDefault", *id == primary}});
  }
  return found;
}

SparkAi::Plan SparkAi::plan(const SparkAiRequest& request) {
  const AiPermissions may = ai_permissions(store_, request.spark);
  if (request.messages.empty()) throw Failure("messages must not be empty");
  if (!may.enabled) throw Failure("AI access is not enabled for this Spark");
  rates_.count(request.spark, may.rate_limit_per_minute.value_or(0),
               "AI rate limit exceeded: max {} requests/minute");
  const std::string reference = request.model.value_or("primary");
  const auto& allowed = may.allowed_models;
  if (allowed && !allowed->empty() && std::ranges::find(*allowed, reference) == allowed->end()) {
    throw Failure(fill_in("Model '{}' is not allowed by this Spark's AI permissions", reference));
  }
  auto model = models_.resolve_model(reference);
  // Where the user has said which models it may ask, no other one stands in.
  if (!model && (!allowed || allowed->empty())) {
    model = models_.resolve_model(models_.default_model_id().value_or(""));
  }
  if (!model) {
    throw Failure(
        fill_in("No configured AI model could be resolved for '{}'. Configure an enabled "
                "model under ai.models.",
                reference));
  }
  Plan plan;
  EngineSettings& config = plan.config;
  model->apply_to(config, models_.hearers_of(reference));
  // What was said can't be taken back from the page, so there is no second attempt.
  config.request_max_retries = config.stream_max_retries = 0;
  config.unbounded_connection_retries = false;
  // A local model may take long for its first word.
  config.stream_max_duration_ms = kLongestAnswer;
  config.stream_first_byte_timeout_ms = config.stream_idle_timeout_ms = kLongestAnswer;
  if (request.max_tokens) config.max_output_tokens = request.max_tokens;
  // This format has to name a limit, and smaller services refuse a high one.
  if (config.provider == ProviderKind::anthropic && !config.max_output_tokens) {
    config.max_output_tokens = 4096;
  }
  if (const auto most = may.max_tokens_per_request.value_or(0); most > 0) {
    config.max_output_tokens = std::min(config.max_output_tokens.value_or(most), most);
  }
  if (request.temperature) config.request_extra = extras(config, *request.temperature);
  plan.instructions = request.system_prompt.value_or("");
  for (const SparkAiMessage& message : request.messages) {
    plan.items.push_back(
        equal_ignoring_case(message.role, "assistant")
            ? assistant_message(config.provider, message.content)
            : wire_format(config.provider).user_message({text_part(message.content)}));
  }
  return plan;
}

Json SparkAi::answer(const SparkAiRequest& request, const Plan& plan) const {
  std::string heard;
  const auto tell = [&](const Json& text, const Json& reasoning) {
    emit(request, "chunk", {{"text", text}, {"reasoningContent", reasoning}});
  };
  const auto listen = [&](const StreamEvent& event) {
    if (event.text.empty()) return;
    if (event.kind == StreamEvent::Kind::text) {
      heard += event.text;
      tell(event.text, {});
    } else if (event.kind == StreamEvent::Kind::reasoning) {
      tell({}, event.text);
    }
  };
  const auto count = reply_counter(plan.config, "spark-" + request.spark);
  try {
    const ModelReply reply = call_model({.config = plan.config,
                                         .instructions = plan.instructions,
                                         .input = plan.items,
                                         .tools = {},
                                         .session_id = "spark-" + request.spark,
                                         .on_event = listen,
                                         .on_broken_off = count});
    count(reply);
    refuse_refusal(reply);
    if (heard.empty()) {
      heard = wire_format(plan.config.provider).digest(reply, false).text;
      if (!heard.empty()) tell(heard, {});
    }
    Json answer = {{"text", heard}, {"usage", usage_of(reply)}};
    if (reply.truncated) answer.set("truncated", true);
    return answer;
  } catch (const ModelError& error) {
    throw Failure(describe(error));
  }
}

SparkAi::Cancelling SparkAi::begin(const SparkAiRequest& request, const CancelToken& parent) {
  auto cancelling = std::make_shared<const CancelToken>(parent.child());
  if (request.stream.empty()) return cancelling;
  const auto running = running_.lock();
  Cancelling& place = (*running)[{request.spark, request.stream}];
  if (place) place->cancel();
  place = cancelling;
  return cancelling;
}

Json SparkAi::run(const SparkAiRequest& request, const Plan& plan, const Cancelling& cancelling) {
  try {
    const UseToken use(*cancelling);
    const Json answer = this->answer(request, plan);
    Json done = {{"fullText", answer["text"]}, {"usage", answer["usage"]}};
    if (answer.find("truncated")) done.set("truncated", true);
    finish(request, cancelling, "done", std::move(done));
    return answer;
  } catch (const Failure& failure) {
    finish(request, cancelling, "error", {{"message", failure.what()}});
    throw;
  } catch (const Cancelled&) {
    finish(request, cancelling, "done", {});
    throw;
  }
}

void SparkAi::finish(const SparkAiRequest& request, const Cancelling& cancelling,
                     std::string_view type, Json data) {
  {
    const auto running = running_.lock();
    const auto place = running->find({request.spark, request.stream});
    // A later stream with its id speaks for itself.
    if (place == running->end() || place->second != cancelling) return;
    running->erase(place);
  }
  if (cancelling->cancelled()) {
    emit(request, "done", {{"fullText", ""}, {"usage", Json()}, {"cancelled", true}});
  } else {
    emit(request, type, std::move(data));
  }
}

void SparkAi::emit(const SparkAiRequest& request, std::string_view type, Json data) const {
  if (request.stream.empty()) return;
  events_.emit("spark://ai-stream", {{"appId", request.spark},
                                     {"streamId", request.stream},
                                     {"type", type},
                                     {"data", std::move(data)}});
}

Json SparkAi::complete(const SparkAiRequest& request) {
  const Plan it = plan(request);
  const Cancelling cancelling = begin(request, CancelToken::current());
  try {
    return run(request, it, cancelling);
  } catch (const Cancelled&) {
    if (CancelToken::current().cancelled()) throw;
    throw Failure("AI stream cancelled");
  }
}

void SparkAi::chat(const SparkAiRequest& request) {
  auto it = std::make_shared<const Plan>(plan(request));
  const Cancelling cancelling = begin(request, CancelToken());
  tasks_.start(*cancelling, [this, request, it, cancelling] {
    try {
      run(request, *it, cancelling);
    } catch (const Failure&) {
      // The page has heard of it.
    }
  });
}

void SparkAi::cancel(const std::string& spark, const std::string& stream) {
  const auto running = running_.lock();
  const auto place = running->find({spark, stream});
  if (place != running->end()) place->second->cancel();
}

void SparkAi::cancel_all(const std::string& spark) {
  for (const auto running = running_.lock(); const auto& [stream, cancelling] : *running) {
    if (stream.first == spark) cancelling->cancel();
  }
}

void SparkAi::close() { tasks_.close(); }

}  // namespace brask
