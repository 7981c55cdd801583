// For tests: a relay with another device of the user, and the account service. All are played by a
// program that knows nothing of our code.
#pragma once

#include <array>
#include <string>

#include "base/async/cancel.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/process/child.h"

namespace brask {

class TestRelay {
 public:
  static constexpr const char* kDevice = "dddddddddddddddddddddddddddddddd";

  explicit TestRelay(const std::string& program = "relay/relay.py")
      : child_({.program = std::string(STAND_INS) + "/" + program,
                .pipe_input = true,
                .pipe_output = true}) {
    std::array<char, 256> buffer;
    while (!address_.ends_with('\n')) {
      const std::size_t size = read_some(child_.output.get(), buffer);
      if (size == 0) throw Failure("The relay doesn't start");
      address_.append(buffer.data(), size);
    }
    address_.pop_back();
  }

  std::string url() const { return address_ + "/relay"; }
  std::string account_service() const { return address_ + "/market"; }

  // Does what relay.py says of the order, and gives its answer.
  Json operator()(const std::string& what, Json order = JsonObject()) const {
    order["do"] = what;
    const HttpReply reply = HttpClient().send({.url = address_ + "/script",
                                               .method = "POST",
                                               .headers = {{"Content-Type", "application/json"}},
                                               .body = write_json(order)});
    const int status = wait_for(reply.head()).status;
    const std::string body = reply.read_all(128 * 1024 * 1024);
    if (status != 200) throw Failure("The relay can't do that: " + body);
    return parse_json(body);
  }

  std::uint64_t passed(const std::string& text) const {
    return (*this)("passed", {{"text", text}})["count"].natural().value();
  }

 private:
  Child child_;
  std::string address_;
};

}  // namespace brask
