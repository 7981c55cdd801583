#include "relay/relay_payloads.h"

#include "base/net/http_client.h"
#include "base/text/is_uuid.h"
#include "relay/relay_http.h"
#include "relay/relay_url.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMostInline = 128 * 1024;
constexpr std::size_t kMostBytes = 64 * 1024 * 1024;
constexpr std::size_t kMostReference = 4 * 1024 * 1024;

struct Reference {
  std::string id;
  std::uint64_t bytes = 0;
};

Reference reference(const Json& value) {
  const Json& it = value["$relayPayload"];
  const auto id = it["id"].text();
  // It becomes part of a path.
  if (!id || !is_uuid(*id)) throw RelayPayloadRefused("Invalid Relay payload id");
  const auto bytes = it["bytes"].natural();
  if (!bytes || *bytes == 0 || *bytes > kMostBytes)
    throw RelayPayloadRefused("Invalid Relay payload size");
  return {std::string(*id), *bytes};
}

// The body of the reply, which may have that many bytes. `what` says in errors what was done.
std::string exchange(HttpRequest request, std::size_t most, const std::string& what) {
  try {
    std::optional<std::string> body;
    const bool in_time = within(120s, [&] {
      const HttpReply reply = relay_http_client().send(std::move(request));
      if (wait_for(reply.head()).status / 100 == 2) body = reply.read_all(most);
    });
    if (!in_time) throw Failure("RPC payload " + what + " failed");
    if (!body) throw Failure("RPC payload " + what + " rejected");
    return *std::move(body);
  } catch (const HttpError& error) {
    if (error.kind == HttpError::Kind::too_large) throw Failure("Relay payload length mismatch");
    throw Failure("RPC payload " + what + " failed", error);
  }
}

}  // namespace

RelayPayloads::RelayPayloads(const std::string& relay_url, std::string token)
    : endpoint_(relay_endpoint(relay_url, "/v1/rpc/payloads")), token_(std::move(token)) {}

Json RelayPayloads::send(Json value) const {
  std::string bytes = write_json(value);
  if (bytes.size() <= kMostInline) return value;
  if (bytes.size() > kMostBytes) {
    throw Failure("RPC payload exceeds a transfer block; use paginated or chunked operations");
  }
  HttpHeaders headers = bearer(token_);
  headers.emplace_back("Content-Type", "application/octet-stream");
  Json stored = parse_json(exchange(
      {.url = endpoint_, .method = "POST", .headers = std::move(headers), .body = std::move(bytes)},
      kMostReference, "upload"));
  reference(stored);
  return stored;
}

// Small ones always find some that large ones can't take.
bool RelayPayloads::InFlight::has_room(std::uint64_t more) const {
  const bool is_small = more <= kMostInline;
  return count < (is_small ? 5 : 4) && bytes + more <= kMostBytes + (is_small ? kMostInline : 0);
}

// Room for something that is being fetched, until it's there.
class RelayPayloads::Place {
 public:
  Place(std::shared_ptr<Watched<InFlight>> all, std::uint64_t bytes, WhenBusy when_busy)
      : all_(std::move(all)), bytes_(bytes) {
    while (!take()) {
      if (when_busy == WhenBusy::refuse) {
        throw RelayPayloadRefused("RPC payload download budget busy");
      }
      wait_for(all_->until([&](const InFlight& now) { return now.has_room(bytes_); }));
    }
  }
  ~Place() {
    all_->update([&](InFlight& now) {
      --now.count;
      now.bytes -= bytes_;
    });
  }
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;

 private:
  bool take() {
    bool has_taken = false;
    all_->update([&](InFlight& now) {
      has_taken = now.has_room(bytes_);
      if (!has_taken) return;
      ++now.count;
      now.bytes += bytes_;
    });
    return has_taken;
  }

  const std::shared_ptr<Watched<InFlight>> all_;
  const std::uint64_t bytes_;
};

Json RelayPayloads::receive(Json value, WhenBusy when_busy) const {
  if (!value.find("$relayPayload")) return value;
  const Reference wanted = reference(value);
  const Place place(in_flight_, wanted.bytes, when_busy);
  const std::string bytes = exchange(
      {.url = endpoint_ + "/" + wanted.id, .headers = bearer(token_)}, wanted.bytes, "download");
  if (bytes.size() != wanted.bytes) throw Failure("Incomplete Relay payload transfer");
  return parse_json(bytes);
}

}  // namespace brask
