// WireService: what sets one kind of service apart; sending, waiting and retrying are the same for
// all. A new one is a class of this kind and a word in ProviderKind: then the compiler names each
// switch and each table that wants a line for it. What a single kind needs besides is an `if` where
// it matters, which `git grep ProviderKind::` finds. A new one passes there like most others.
//
// Each stands in three files: one has the class, with how the service writes a conversation;
// its `_request` makes the bodies of requests, and its `_reply` reads what comes back.
#pragma once

#include <memory>

#include "base/net/http_client.h"
#include "models/wire/model_call.h"
#include "models/wire/stream_watchdog.h"

namespace brask {

// Puts one streamed reply together, and tells of it while it comes. It calls all that
// carries a part of the reply progress.
class StreamedReply {
 public:
  enum class State {
    open,
    ended,    // What comes in the next moments is still taken: often it tells the usage.
    complete  // Nothing more is waited for.
  };

  virtual ~StreamedReply() = default;

  // Takes the next event, which is an object. Throws AttemptError.
  virtual void take(const Json& event) = 0;
  virtual State state() const = 0;
  // What the service has told so far of the model, and of its usage.
  virtual ModelReply told() const = 0;
  // Throws AttemptError when something is missing. `closed` says that the service
  // ended the stream in due form, and didn't just stop.
  virtual ModelReply finish(bool closed) = 0;
};

// What a service says instead of a reply, or in the middle of one.
struct ReportedError {
  std::string message;
  std::optional<std::string> code = {};

  // Nothing when the member is missing or null.
  static std::optional<ReportedError> in_member(const Json& event);
};

class WireService : public WireFormat {
 public:
  // With a message for each result.
  std::size_t pair_calls(WireItems& items, std::string_view result) const override;

  // Where requests go. Throws AttemptError when the configuration doesn't tell.
  virtual std::string endpoint(const EngineSettings& config) const = 0;
  // The headers that carry the key, and others that only this service wants.
  virtual HttpHeaders headers(const EngineSettings& config,
                              const std::optional<std::string>& api_key) const = 0;
  // The header that tells the service which session this is, if it takes any.
  virtual std::optional<std::string> session_header(const EngineSettings&,
                                                    const std::string& /*endpoint*/) const {
    return std::nullopt;
  }
  virtual Json body(const ModelRequest& request) const = 0;
  // Leaves out what the settings of a model have added and the service refuses for this very
  // conversation.
  virtual void settle(JsonObject& /*body*/) const {}
  // The member of the body that holds the conversation.
  virtual std::string_view conversation_member() const = 0;
  // The member of the body that may be left out, when that is what an error is about.
  virtual std::optional<std::string> rejected_member(std::string_view /*error*/) const {
    return std::nullopt;
  }

  // Looks at events of a stream, and at replies that came whole.
  virtual std::optional<ReportedError> error_in(const Json& event) const {
    return ReportedError::in_member(event);
  }
  // Reads a reply that came whole, an object. Throws AttemptError when it is unfinished.
  virtual ModelReply read(const Json& reply) const = 0;
  virtual std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                                     const EventSink& on_event) const = 0;
};

// Never throws.
const WireService& wire_service(ProviderKind kind);

// The header with a key that most services want.
HttpHeaders bearer(const std::optional<std::string>& api_key);

// Their sum, or the largest number there is.
std::uint64_t add_counts(std::uint64_t a, std::uint64_t b);

// For a stream that tells several times what its reply has used up so far. Counts only grow: some
// gateways end with one that they don't have.
void take_usage(std::optional<ReplyUsage>& known, const std::optional<ReplyUsage>& told);

}  // namespace brask
