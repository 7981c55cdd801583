#include "search/protocol/requests.h"

#include "search/protocol/call_code.h"

namespace brask::search::protocol {

RequestEnvelope read_request(std::string_view text) try {
  return read_envelope(text, &RequestEnvelope::request);
} catch (const JsonError& error) {
  throw Failure("protocol error: invalid daemon request: " + std::string(error.what()));
}

std::string write_request(const RequestEnvelope& envelope) try {
  return write_envelope(envelope, &RequestEnvelope::request);
} catch (const JsonError& error) {
  throw Failure("protocol error: failed to encode request: " + std::string(error.what()));
}

}  // namespace brask::search::protocol
