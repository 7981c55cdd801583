/*
 * Turns server messages into text and back, and unpacks responses for a client. A client can call
 * answer_id to match a message to its request cheaply, then read_response for the full decoding,
 * then result_of, which yields the result or throws what server_failure builds. The last two
 * functions render names and results for people.
 */
#include "search/protocol/responses.h"

#include "base/or_say.h"
#include "search/protocol/call_code.h"

namespace brask {
template struct RecordCode<search::protocol::Response>;
template struct RecordCode<search::protocol::ResponseEnvelope>;
}  // namespace brask

namespace brask::search::protocol {

std::string write_server_message(const ServerMessage& message) {
  if (const auto* response = std::get_if<ResponseEnvelope>(&message)) {
    return write_record(*response);
  }
  return write_envelope(std::get<NotificationEnvelope>(message),
                        &NotificationEnvelope::notification);
}

ResponseEnvelope read_response(std::string_view text) {
  return or_say("protocol error: failed to decode response",
                [&] { return parse_record<ResponseEnvelope>(text); });
}

// A fault in the text after the id goes unnoticed, since reading stops there; one before it gives
// nothing instead of throwing.
std::optional<std::uint64_t> answer_id(std::string_view message) try {
  TextInput in(message);
  if (in.next().kind != Json::Kind::object) return std::nullopt;
  while (const auto name = in.next_member()) {
    if (*name == "id") return in.value().natural();
    // The value has to be consumed before the next member name can be read.
    in.skip();
  }
  return std::nullopt;
} catch (const JsonError&) {
  return std::nullopt;
}

Failure server_failure(const std::string& message) {
  constexpr std::string_view kKind = "protocol error: ";
  // It may have said so already.
  return Failure(message.starts_with(kKind) ? message : std::string(kKind) + message);
}

Response result_of(ResponseEnvelope response, std::uint64_t request_id) {
  const auto fail = [](const std::string& text) { throw server_failure(text); };
  // An absent id differs from every number, so it fails here too.
  if (response.id != request_id) {
    fail("daemon response id mismatch: expected " + std::to_string(request_id) + ", got " +
         (response.id ? "Some(" + std::to_string(*response.id) + ")" : "None"));
  }
  if (response.jsonrpc != "2.0") fail("unsupported daemon jsonrpc version: " + response.jsonrpc);
  // Checked before the result, so a response that carries both counts as failed.
  if (response.error) fail(response.error->message);
  if (!response.result) fail("daemon response missing result");
  return *std::move(response.result);
}

std::string readable_name(std::string_view word) {
  std::string name;
  bool capital = true;
  for (const char c : word) {
    // The shift to a capital works for lowercase ASCII letters, so each part between underscores
    // has to begin with one.
    if (c != '_') name += capital ? static_cast<char>(c - 'a' + 'A') : c;
    capital = c == '_';
  }
  return name;
}

std::string describe(const Response& response) {
  Json members = to_json(response);
  // Taken before the erase below, which removes the word it is made from.
  const std::string name = readable_name(*members["kind"].text());
  members.object()->erase("kind");
  return name + " " + write_json(members);
}

}  // namespace brask::search::protocol
