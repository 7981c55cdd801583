// The HTTP request with which a WebSocket begins, at both ends.
#include <openssl/sha.h>

#include <array>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/net/url.h"
#include "base/net/web_socket/host_stream.h"
#include "base/net/web_socket/web_socket.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Checked before each append of up to 4096 bytes, so as much as 69632 bytes may be held before the
// answer is given up.
constexpr std::size_t kMostHeaderBytes = 64 * 1024;

// What the server has to make of the client's key.
std::string answer_to_key(std::string_view key) {
  // The key goes in as its base64 text, not as the 16 bytes behind it. Both ends use this
  // function, so they agree on the form.
  const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  std::string digest(SHA_DIGEST_LENGTH, '\0');
  ::SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return to_base64(digest);
}

// Whether a word stands in a header that lists some.
bool lists(std::string_view header, std::string_view word) {
  // In "keep-alive, Upgrade" the first comma is at 10: "keep-alive" is compared, 11 characters are
  // dropped, and " Upgrade" is trimmed and compared. The last word has no comma, so the bounds
  // keep the cut within the text.
  while (!header.empty()) {
    const std::size_t end = std::min(header.find(','), header.size());
    if (equal_ignoring_case(trim(header.substr(0, end)), word)) return true;
    header.remove_prefix(std::min(end + 1, header.size()));
  }
  return false;
}

// After nothing the same view is offered again, as ByteStream demands, so the caller's text must
// stay in place until this returns.
void write_all(ByteStream& stream, std::string_view bytes) {
  while (!bytes.empty()) {
    if (const auto size = stream.write(bytes)) {
      bytes.remove_prefix(*size);
    } else {
      wait_for(ready::to_write(stream.descriptor()));
    }
  }
}

// The head of the answer. What comes behind it stays in `rest`.
HttpHead read_head(ByteStream& stream, std::string& rest) {
  std::size_t end = 0;
  // Searches all of the text again after each read, so an end that is split between two reads is
  // found too.
  while ((end = rest.find("\r\n\r\n")) == rest.npos) {
    std::array<char, 4096> buffer;
    const auto size = stream.read(buffer);
    // An empty optional isn't equal to 0: only a closed connection ends here, while nothing yet
    // goes on to the wait below.
    if (size == 0u || rest.size() > kMostHeaderBytes) {
      throw HttpError(HttpError::Kind::broken, "the server gave no answer to a WebSocket");
    }
    if (size) {
      rest.append(buffer.data(), *size);
    } else {
      wait_for(ready::to_read(stream.descriptor()));
    }
  }
  std::string_view text = std::string_view(rest).substr(0, end);
  HttpHead head;
  if (text.starts_with("HTTP/1.")) {
    // In "HTTP/1.1 101" the digits begin at 9. The bound keeps substr from throwing on a shorter
    // line, and what is no number becomes 0, which is refused like any status but 101.
    head.status =
        parse_number<int>(text.substr(std::min<std::size_t>(9, text.size()), 3)).value_or(0);
  }
  // The first round drops the status line, and each round drops the line before the one it reads.
  // The last header has no line break behind it, as the text was cut before the blank line.
  for (std::size_t at; (at = text.find("\r\n")) != text.npos;) {
    text.remove_prefix(at + 2);
    const std::string_view line = text.substr(0, text.find("\r\n"));
    // A line without a colon becomes a name with an empty value.
    const std::size_t colon = std::min(line.find(':'), line.size());
    head.headers.emplace_back(line.substr(0, colon),
                              trim(line.substr(std::min(colon + 1, line.size()))));
  }
  // What remains may already be the server's first messages, so it has to reach the WebSocket.
  rest.erase(0, end + 4);
  return head;
}

}  // namespace

WebSocketRefused::WebSocketRefused(int status)
    : Failure("The server refused the WebSocket with status " + std::to_string(status)),
      status(status) {}

WebSocket open_web_socket(const WebSocketRequest& request, const HttpSettings& http) {
  // The path and host are written into the request as they are, so a line break in the URL would
  // add lines to it.
  const auto url = is_one_line(request.url) ? split_url(request.url) : std::nullopt;
  const bool is_secure = url && (url->scheme == "wss" || url->scheme == "https");
  if (!url || !(is_secure || url->scheme == "ws" || url->scheme == "http")) {
    throw HttpError(HttpError::Kind::invalid_request, "the URL is invalid");
  }
  const std::string port = !url->port.empty() ? url->port : is_secure ? "443" : "80";
  const auto random = random_value<std::array<char, 16>>();
  // New for each request, so that an answer meant for another one doesn't match.
  const std::string key = to_base64({random.data(), random.size()});
  // For wss, port 443 is left out of the Host header, while 8443 gives "host:8443".
  const bool usual_port = port == (is_secure ? "443" : "80");
  std::string text = "GET " + url->path + (url->query.empty() ? "" : "?" + url->query) +
                     " HTTP/1.1\r\nHost: " + url->host + (usual_port ? "" : ":" + port) +
                     "\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13"
                     "\r\nSec-WebSocket-Key: " +
                     key + "\r\n";
  for (const auto& header : request.headers) {
    // Checked before anything is connected; a line break in a value would begin another header.
    if (!is_header(header)) {
      throw HttpError(HttpError::Kind::invalid_request, "the request holds an invalid header");
    }
    text += header.first + ": " + header.second + "\r\n";
  }

  auto stream =
      connect_to_host((is_secure ? "https://" : "http://") + url->host + ":" + port + "/", http);
  std::string rest;
  // The limit covers only the request and its answer, as the connection already stands. Nothing
  // comes back when the time is over.
  const auto head = within(http.connect_timeout, [&] {
    write_all(*stream, text + "\r\n");
    return read_head(*stream, rest);
  });
  if (!head) throw HttpError(HttpError::Kind::timeout, "the server didn't answer in time");
  // Before the key is checked, so that a refusal is reported with its status and not as a broken
  // answer.
  if (head->status != 101) throw WebSocketRefused(head->status);
  if (head->header("Sec-WebSocket-Accept") != answer_to_key(key)) {
    throw HttpError(HttpError::Kind::broken, "the server answered another request");
  }
  return {std::move(stream), WebSocket::Side::client, std::move(rest), request.settings};
}

HttpAnswer accept_web_socket(const HttpCall& call, std::function<void(WebSocket&)> serve,
                             const WebSocketSettings& settings) {
  const std::string key(call.header("Sec-WebSocket-Key").value_or(""));
  // A missing header counts as an empty one and is refused with 400. The key must decode to
  // exactly 16 bytes.
  if (call.method != "GET" || !lists(call.header("Connection").value_or(""), "upgrade") ||
      !lists(call.header("Upgrade").value_or(""), "websocket") ||
      from_base64(key).value_or("").size() != 16) {
    return {.status = 400, .body = "This is no request for a WebSocket"};
  }
  if (call.header("Sec-WebSocket-Version") != "13") {
    return {.status = 426, .headers = {{"Sec-WebSocket-Version", "13"}}};
  }
  // The function in take_over is kept in the answer and outlives this call, so it holds its own
  // copies of serve and settings.
  return {.status = 101,
          .headers = {{"Connection", "Upgrade"},
                      {"Upgrade", "websocket"},
                      {"Sec-WebSocket-Accept", answer_to_key(key)}},
          .take_over = [serve = std::move(serve), settings](Descriptor connection,
                                                            std::string received) {
            WebSocket socket(std::make_unique<SocketStream>(std::move(connection)),
                             WebSocket::Side::server, std::move(received), settings);
            int code = 1000;
            try {
              serve(socket);
            } catch (const WebSocketError&) {
              // The client is gone, or hears in a moment what was wrong.
            } catch (const std::exception&) {
              code = 1011;  // the fault is ours
            }
            // Also reached after a caught exception, so the client gets a goodbye if the
            // connection still carries one.
            socket.close(code);
          }};
}

}  // namespace brask
