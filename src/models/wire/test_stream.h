// For tests: a streamed reply, read without any network.
#pragma once

#include <string>
#include <vector>

#include "models/wire/read_reply.h"

namespace brask {

// The events are objects as text. `heard` takes what is told meanwhile, as one text: "…" stands
// around what the model thinks, "." is the end of an item.
inline ModelReply read_stream(const WireService& service, const std::vector<std::string>& events,
                              std::string* heard = nullptr, bool closed = true) {
  std::string told;
  const EventSink listen = [&](const StreamEvent& event) {
    using enum StreamEvent::Kind;
    const bool is_edge = event.kind == reasoning_started || event.kind == reasoning_finished;
    told += is_edge ? "…" : event.kind == item_finished ? "." : event.text;
  };
  const EngineSettings config;
  StreamWatchdog watchdog(config, listen);
  const auto reply = open_reply(service, watchdog, listen);
  for (const std::string& event : events) reply->take(parse_json(event));
  ModelReply read = reply->finish(closed);
  if (heard) *heard = told;
  return read;
}

inline std::string output_or_failure(const WireService& service,
                                     const std::vector<std::string>& events) {
  try {
    return write_json(read_stream(service, events).output);
  } catch (const Failure& failure) {
    return failure.what();
  }
}

}  // namespace brask
