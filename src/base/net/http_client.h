// HttpClient: requests whose replies are read piece by piece.
//
//   HttpReply reply = client.send({.url = url});
//   auto won = wait_any(at(deadline), reply.head());   // or wait_for(reply.head())
//   while (auto piece = wait_for(reply.body())) use(*piece);
//
// A wait for a reply can be cancelled at any moment, whatever the network does:
// the transfer is given up behind the caller's back.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/async/wait.h"
#include "base/failure.h"
#include "base/net/http_headers.h"

namespace brask {

struct HttpSettings {
  struct Proxy {
    std::string url;
    std::string user = {};
    std::string password = {};
  };

  std::string user_agent = {};
  Duration connect_timeout = std::chrono::seconds(15);
  // The longest wait for the next bytes of a reply.
  Duration read_timeout = Duration::max();
  bool check_certificates = true;
  // Without one the user's counts, else the environment says (HTTPS_PROXY and the like); an empty
  // URL means none at all. What is on this machine itself, or named by NO_PROXY, is never asked for
  // through a proxy.
  std::optional<Proxy> proxy = {};
};

struct HttpRequest {
  std::string url;
  std::string method = "GET";
  HttpHeaders headers = {};
  std::string body = {};
  bool follow_redirects = false;
  bool stay_encrypted = false;  // never follow from https to http
  bool accept_compressed = false;
  // The IP address to connect to, whatever the host of the URL stands for, and without a proxy: so
  // it can't become another after it was checked. No redirect is followed then.
  std::string address = {};
};

struct HttpHead {
  int status = 0;
  HttpHeaders headers;

  // The value of a header, whatever case its name is in.
  std::optional<std::string_view> header(std::string_view name) const {
    return find_header(headers, name);
  }
};

// The request got no reply, or not all of it. The text holds neither the URL nor the
// address of a proxy, in which there may be secrets.
class HttpError : public Failure {
 public:
  enum class Kind {
    invalid_request,  // it was never sent, and never will be
    name_lookup,
    refused,  // nobody listens there
    connection,
    certificate,
    timeout,
    broken,    // the reply ended early, or is no HTTP
    too_large  // for the limit of its reader
  };
  HttpError(Kind kind, const std::string& text) : Failure(text), kind(kind) {}
  const Kind kind;
};

struct HttpTransfer;

// A request on its way, and what comes back. Dropping it ends the transfer.
class HttpReply {
 public:
  explicit HttpReply(std::shared_ptr<HttpTransfer> transfer) : transfer_(std::move(transfer)) {}
  HttpReply(HttpReply&&) = default;
  HttpReply& operator=(HttpReply&&) = delete;
  ~HttpReply();

  // The source of the status and headers. Throws HttpError, as does body().
  struct Head {
    HttpTransfer& transfer;
    std::optional<HttpHead> try_take() const;
    Wake wake() const;
  };
  Head head() const { return {*transfer_}; }

  // The source of the next piece of the body, which is all that has come since the
  // last; nothing at its end. Little is held for a slow reader: the server has to
  // wait as well.
  struct Body {
    std::shared_ptr<HttpTransfer> transfer;
    std::optional<std::optional<std::string>> try_take() const;
    Wake wake() const;
  };
  Body body() const { return {transfer_}; }

  // The whole rest. More than `limit` bytes are an HttpError.
  std::string read_all(std::size_t limit) const;

  // For a reader who has all it wanted, though the reply hasn't quite ended: a short
  // rest is read in the background, so that the connection can serve again.
  void finish();

 private:
  std::shared_ptr<HttpTransfer> transfer_;
};

// Copies are cheap. All clients of the process share their connections.
class HttpClient {
 public:
  explicit HttpClient(HttpSettings settings = {});

  // Returns at once; what goes wrong shows in the reply.
  HttpReply send(HttpRequest request) const;

 private:
  std::shared_ptr<const HttpSettings> settings_;
};

}  // namespace brask
