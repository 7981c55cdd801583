/*
 * Sends a request and reads head and body under one common limit; running out of time becomes an
 * HttpError like other failures.
 */
#include "base/net/ask_within.h"

namespace brask {

WholeReply ask_within(Duration limit, const HttpClient& client, HttpRequest request,
                      std::size_t largest) {
  auto answer = within(limit, [&] {
    const HttpReply reply = client.send(std::move(request));
    const int status = wait_for(reply.head()).status;
    return WholeReply{status, reply.read_all(largest)};
  });
  if (!answer) throw HttpError(HttpError::Kind::timeout, "operation timed out");
  return *std::move(answer);
}

}  // namespace brask
