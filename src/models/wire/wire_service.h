// WireService: what sets one kind of service apart. A new one is a class of this kind
// and a line in wire_service(); sending, waiting and retrying are the same for all.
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
  virtual ~StreamedReply() = default;

  // Takes the next event, which is an object. Throws AttemptError.
  virtual void take(const Json& event) = 0;
  // Whether the reply itself has ended. What comes in the next moments is still taken:
  // often it tells the usage.
  virtual bool ended() const = 0;
  // Throws AttemptError when something is missing. `closed` says that the service
  // ended the stream in due form, and didn't just stop.
  virtual ModelReply finish(bool closed) = 0;
};

class WireService : public WireFormat {
 public:
  // Where requests go. Throws AttemptError when the configuration doesn't tell.
  virtual std::string endpoint(const CorvaleConfig& config) const = 0;
  // Those that carry the key, and others that only this service wants.
  virtual HttpHeaders headers(const ModelRequest& request, const std::string& endpoint,
                              const std::optional<std::string>& api_key) const = 0;
  virtual Json body(const ModelRequest& request) const = 0;
  // The member of the body that may be left out, when that is what an error is about.
  virtual std::optional<std::string> rejected_member(std::string_view error) const = 0;

  // Reads a reply that came whole, an object. Throws AttemptError when it is unfinished.
  virtual ModelReply read(const Json& reply) const = 0;
  virtual std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                                     const EventSink& on_event) const = 0;
};

// Throws Failure for a kind that this version doesn't speak.
const WireService& wire_service(ProviderKind kind);

}  // namespace brask
