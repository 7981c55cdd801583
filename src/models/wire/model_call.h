// call_model: one round with a model, whatever it takes: streaming, retries, waiting
// out a rate limit.
//
//   const ModelReply reply = call_model({.config = config, .input = items, ...});
//   const ReplyDigest digest = wire_format(config.provider).digest(reply, true);
//
// A conversation is a list of items, JSON values in the format of the service that it
// is spoken with. WireFormat makes and reads them.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "models/provider_kind.h"

namespace brask {

struct EngineSettings;

using WireItems = std::vector<Json>;

// What is heard of a reply while it comes.
struct StreamEvent {
  enum class Kind {
    text,               // a piece of the visible reply
    reasoning_started,  // the model thinks
    reasoning,          // a piece of what it thinks
    reasoning_finished,
    item_finished,
    waiting,   // nothing has come for a while
    completed  // the reply is whole and accepted; once, and last
  };
  enum class Phase { first_byte, streaming, tool_input };

  Kind kind;
  std::string text = {};
  Phase phase = Phase::first_byte;  // of `waiting`, like the next
  std::uint64_t waited_ms = 0;
};

struct ReplyUsage {
  std::optional<std::uint64_t> total_tokens;
  std::optional<double> cost;
  std::uint64_t input_tokens = 0;
  std::uint64_t cached_tokens = 0;
  std::uint64_t cache_write_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t reasoning_tokens = 0;
  bool cached_tokens_available = false;
};

struct ModelReply {
  std::optional<ReplyUsage> usage;
  std::optional<std::string> model;  // as the service names it
  std::optional<std::string> stop_reason;
  Json output;  // in the format of the service
  std::optional<Json> incomplete_details;
  std::optional<Json> refusal;
  double elapsed_secs = 0;
  bool truncated = false;  // by the output limit or the context window
  // Waits for the sake of a rate limit, over all attempts.
  std::uint64_t throttle_waits = 0;
  double throttle_wait_s = 0;
};

// A call of a tool, as the model wrote it.
struct ExtractedToolCall {
  std::string id;
  std::string name;
  std::string arguments;               // the text of a JSON object, unless it's refused
  std::optional<std::string> refusal;  // why it must not be run
};

struct ReplyDigest {
  WireItems items;  // for the conversation
  std::vector<ExtractedToolCall> calls;
  std::string text;
};

// Says why the service gave no reply. what() is for the user.
struct ModelError : Failure {
  explicit ModelError(std::uint16_t status, const std::string& message,
                      std::optional<std::string> code = std::nullopt);

  // Whether the conversation is too long for the model, or for the account.
  bool is_context_overflow() const;
  // Whether the request is larger than all that the account may use in a minute. No wait helps.
  bool exceeds_account() const;

  std::string message;              // as it came
  std::optional<std::string> code;  // the service's own
  std::uint16_t status = 0;         // of HTTP; 0 when there was none
  double waited_s = 0;              // by the call, for limits and between attempts
};

// An attempt failed, and another one follows. What the failed one said is void: the
// next begins from the start. The same is told to whoever has to wait since the service has had
// enough of another request.
struct ModelRetry {
  std::string error;
  std::string kind;  // "request" or "stream"
  std::uint32_t attempt = 0;
  std::uint32_t most_attempts = 0;
  double delay_s = 0;
  std::optional<std::uint16_t> status;
  bool may_pass = false;  // by itself: the service is out of reach, says nothing, or has no time
};

// What an endpoint has refused: members of a request with the values that they had, answers that
// may be longer than so many tokens, and to go on with a conversation that it was to remember. A
// session keeps that between its calls, for each endpoint by itself.
struct RejectedMembers {
  struct ByRoute {
    std::map<std::string, Json> members;
    std::optional<std::uint64_t> longest_answer;
    std::string continuation;
  };
  std::map<std::string, ByRoute> by_route;
};

// A request on its way out, as the service gets it.
struct SentRequest {
  const Json& body;
  std::string_view conversation;  // the member with what was said
  std::string_view bytes;         // the text of the body
};

struct ModelRequest {
  const EngineSettings& config;
  std::string_view instructions = {};  // the system prompt
  const WireItems& input;
  const std::vector<Json>& tools;  // {"name", "description", "parameters"}
  std::string_view session_id = {};
  RejectedMembers* rejected = nullptr;  // may be missing
  // These are called from the calling thread, in order.
  std::function<void(const StreamEvent&)> on_event = {};
  std::function<void(const ModelRetry&)> on_retry = {};
  std::function<void(const SentRequest&)> on_send = {};  // each time that one goes out
  // An answer had begun and has broken off, be it by a cancel: has only what the service has told
  // of the model and of its usage. It costs something all the same.
  std::function<void(const ModelReply&)> on_broken_off = {};
  // How many of the first items are as they were in the request before, and how many will be so in
  // the next one, when later ones are shortened: up to there the service finds the conversation in
  // its cache.
  std::vector<std::size_t> settled = {};

  // The same with other settings.
  ModelRequest with(const EngineSettings& other) const {
    return {other,    instructions, input,   tools,         session_id, rejected,
            on_event, on_retry,     on_send, on_broken_off, settled};
  }
};

// Throws ModelError once no retry can help, and Cancelled at any moment. While there is no network
// it goes on trying, unless the configuration limits that. Each attempt goes the way that the
// user's settings have by then.
ModelReply call_model(const ModelRequest& request);

// How one kind of service writes a conversation. Nothing here fails. What is in an item of any
// kind is read by wire_items.h.
class WireFormat {
 public:
  virtual ~WireFormat() = default;

  // `parts` are {"type": "input_text", "text"} and {"type": "input_image", "image_url"}.
  virtual Json user_message(const std::vector<Json>& parts) const = 0;
  virtual Json tool_result(std::string_view call_id, std::string_view output) const = 0;
  // Adds a remark of the program itself.
  virtual void append_note(WireItems& items, std::string_view model,
                           std::string_view text) const = 0;
  // Gives every call without a result this one. Says how many there were.
  virtual std::size_t pair_calls(WireItems& items, std::string_view result) const = 0;
  virtual ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const = 0;
};

const WireFormat& wire_format(ProviderKind kind);

}  // namespace brask
