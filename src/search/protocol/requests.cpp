/*
 * Turns requests into JSON text and back: call_code.h handles the envelope and the call in its
 * `request` member, and or_say names the direction that failed.
 */
#include "search/protocol/requests.h"

#include "base/or_say.h"
#include "search/protocol/call_code.h"

namespace brask::search::protocol {

RequestEnvelope read_request(std::string_view text) {
  return or_say("protocol error: invalid daemon request",
                [&] { return read_envelope(text, &RequestEnvelope::request); });
}

std::string write_request(const RequestEnvelope& envelope) {
  return or_say("protocol error: failed to encode request",
                [&] { return write_envelope(envelope, &RequestEnvelope::request); });
}

}  // namespace brask::search::protocol
