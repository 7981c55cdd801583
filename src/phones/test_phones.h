// For tests: phones, and the relay between them and their host. All are played by a program that
// knows nothing of our code.
#pragma once

#include <array>
#include <string>

#include "base/async/cancel.h"
#include "base/json/json.h"
#include "base/process/child.h"
#include "base/test_file.h"

namespace brask {

class TestPhones {
 public:
  // One of them does what phone.py says of the order, and gives its answer.
  Json operator()(const std::string& phone, const std::string& what, Json order = JsonObject()) {
    order.set("phone", phone);
    return run(what, std::move(order));
  }

  // What the host answers to a request of a phone.
  Json call(const std::string& phone, const std::string& method, Json params = JsonObject()) {
    return (*this)(phone, "call", {{"method", method}, {"params", std::move(params)}});
  }
  // The next event of that kind that a phone hears of: its payload.
  Json event(const std::string& phone, const std::string& event) {
    return (*this)(phone, "event", {{"event", event}})["payload"];
  }

  // The URL for the host.
  Json open_relay() { return run("relay"); }
  void close_relay() { run("close_relay"); }
  // Whether the relay could read that.
  bool passed(const std::string& text) { return run("passed", {{"text", text}}) == Json(true); }

 private:
  Json run(const std::string& what, Json order = JsonObject()) {
    order.set("do", what);
    write_all(child_.input.get(), write_json(order) + "\n");
    std::size_t end = 0;
    while ((end = received_.find('\n')) == received_.npos) {
      std::array<char, 64 * 1024> buffer;
      const std::size_t size = read_some(child_.output.get(), buffer);
      if (size == 0) throw Failure("The phones are gone");
      received_.append(buffer.data(), size);
    }
    const Json answer = parse_json(std::string_view(received_).substr(0, end));
    received_.erase(0, end + 1);
    if (const auto fault = answer["fault"].text()) throw Failure(std::string(*fault));
    return answer["ok"];
  }

  Child child_{
      {.program = test_file("stand_ins/phone/phone.py"), .pipe_input = true, .pipe_output = true}};
  std::string received_;
};

}  // namespace brask
