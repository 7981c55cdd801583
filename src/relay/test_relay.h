// For tests: a relay with another device of the user, and the account service. All are played by a
// program that knows nothing of our code.
#pragma once

#include <array>
#include <string>

#include "base/async/cancel.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/process/child.h"
#include "base/test_file.h"

namespace brask {

// A program that does what its own words say of an order.
class ScriptedProgram {
 public:
  // It writes its address to standard output.
  explicit ScriptedProgram(const std::string& program)
      : child_({.program = test_file("stand_ins/" + program),
                .pipe_input = true,
                .pipe_output = true}) {
    std::array<char, 256> buffer;
    while (!address_.ends_with('\n')) {
      const std::size_t size = read_some(child_.output.get(), buffer);
      if (size == 0) throw Failure(program + " doesn't start");
      address_.append(buffer.data(), size);
    }
    address_.pop_back();
  }

  const std::string& address() const { return address_; }

  Json operator()(const std::string& what, Json order = JsonObject()) const {
    order.set("do", what);
    const HttpReply reply = HttpClient().send({.url = address_ + "/script",
                                               .method = "POST",
                                               .headers = {{"Content-Type", "application/json"}},
                                               .body = write_json(order)});
    const int status = wait_for(reply.head()).status;
    const std::string body = reply.read_all(128 * 1024 * 1024);
    if (status != 200) throw Failure("It can't do that: " + body);
    return parse_json(body);
  }

 private:
  Child child_;
  std::string address_;
};

class TestRelay : public ScriptedProgram {
 public:
  static constexpr const char* kDevice = "dddddddddddddddddddddddddddddddd";

  explicit TestRelay(const std::string& program = "relay/relay.py") : ScriptedProgram(program) {}

  std::string url() const { return address() + "/relay"; }
  std::string account_service() const { return address() + "/market"; }

  std::uint64_t passed(const std::string& text) const {
    return (*this)("passed", {{"text", text}})["count"].natural().value();
  }
};

}  // namespace brask
