// "brask_spark_ai": the user's models for the pages of Sparks.

#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

namespace {

// Reads what "complete" and "chat" have in common. The messages and the stream are left for the
// caller to fill in.
SparkAiRequest request_of(const std::string& spark, const Json& params) {
  // A number that doesn't fit 32 bits is left out and not cut down: 4294967296 would otherwise
  // become 0.
  const auto most = first_member(params, {"maxTokens", "max_tokens"}).natural();
  return {.spark = spark,
          .system_prompt = text_of(params, {"systemPrompt", "system_prompt"}),
          .model = text_of(params, {"model"}),
          .max_tokens = most && *most <= UINT32_MAX
                            ? std::optional(static_cast<std::uint32_t>(*most))
                            : std::nullopt,
          .temperature = params["temperature"].number()};
}

// An absent list has a message of its own, while a wrong type or a bad entry is reported through
// or_say. An empty list passes and gives no messages.
std::vector<SparkAiMessage> messages_of(const Json& params) {
  const Json* given = params.find("messages");
  if (!given) throw Failure("Missing 'messages' parameter");
  return or_say("Invalid 'messages' array", [&] {
    if (!given->array()) throw JsonError("invalid type, expected a sequence");
    std::vector<SparkAiMessage> messages;
    for (const Json& message : *given->array()) {
      messages.push_back(from_json<SparkAiMessage>(message));
    }
    return messages;
  });
}

}  // namespace

constexpr Taking kAsks = for_spark({"complete", "chat", "listModels"});

// The handler keeps a reference to ai, which has to outlive the router.
void add_spark_ai_command(Router& router, SparkAi& ai) {
  router.add("brask_spark_ai", kAsks, [&](Call& call) -> Json {
    const std::string operation = call.deciding_text("op");
    const std::string spark = spark_id_of(call);
    if (operation == "listModels") return ai.models(spark);
    // Settled before request_of, since it needs only the Spark and the stream.
    if (operation == "cancel") {
      ai.cancel(spark, call.deciding_text("streamId", "stream_id"));
      return {};
    }
    SparkAiRequest request = request_of(spark, call.params());
    if (operation == "complete") {
      // The prompt becomes a single message from the user. Here a stream is optional, and an empty
      // one stands for none given.
      request.messages = {{"user", call.deciding_text("prompt")}};
      request.stream =
          call.optional_deciding_text("streamId", "stream_id", "requestId", "request_id")
              .value_or("");
      return ai.complete(request);
    }
    if (operation == "chat") {
      // Unlike "complete", this returns no text but the id of the stream, so that the page can
      // match what belongs to it.
      request.stream = call.deciding_text("streamId", "stream_id", "requestId", "request_id");
      request.messages = messages_of(call.params());
      ai.chat(request);
      return {{"streamId", request.stream}};
    }
    throw Failure(fill_in("Unsupported brask_spark_ai op: '{}'", operation));
  });
}

}  // namespace brask
