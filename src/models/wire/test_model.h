// TestModel: a service for chat completions on this machine, whose answers the test
// writes.
//
//   TestModel model({TestModel::fails(503), TestModel::says({"Hel", "lo"})});
//   call_model({.config = model.config(), ...});
//   model.asked(1)["messages"]
#pragma once

#include <vector>

#include "base/async/guarded.h"
#include "base/json/json.h"
#include "base/net/test_server.h"
#include "models/engine_settings.h"

namespace brask {

// Plays a chat service for tests: a local server gives prepared answers and keeps the text of the
// requests for later checks. config() points the code under test at it, and asked() gives back the
// body of a request. The static functions build the answers, from single events up to whole
// streams and failures. The list of answers must not be empty, since the last one is looked up by
// the size of the list.
class TestModel {
 public:
  using Answer = std::function<void(TestServer::Connection&)>;

  // They come one after the other; the last one serves all further requests.
  explicit TestModel(std::vector<Answer> answers)
      : answers_(std::move(answers)), server_([this](auto& connection) { serve(connection); }) {}

  EngineSettings config() const {
    EngineSettings config;
    config.provider = ProviderKind::openai_chat;
    config.api_base = server_.url("/v1");
    config.api_key = "test-key";
    config.model = "test-model";
    return config;
  }

  // Requests as they came, and the body of one.
  std::vector<std::string> requests() const { return *requests_.lock(); }
  // Counts from 0, and throws out of `at` for a request that has not come. The body starts behind
  // the blank line that ends the head, hence the 4 for "\r\n\r\n".
  Json asked(std::size_t number) const {
    const std::string request = requests().at(number);
    return parse_json(std::string_view(request).substr(request.find("\r\n\r\n") + 4));
  }

  static std::string event(std::string_view data) { return "data: " + std::string(data) + "\n\n"; }
  static std::string delta(const Json& delta) {
    const Json choice = {{"index", 0}, {"delta", delta}};
    return event(write_json({{"choices", JsonArray{choice}}}));
  }
  // The reason comes in a chunk with an empty delta, and "[DONE]" closes the stream.
  static std::string end(const char* reason = "stop") {
    const Json choice = {{"index", 0}, {"delta", JsonObject()}, {"finish_reason", reason}};
    return event(write_json({{"choices", JsonArray{choice}}})) + event("[DONE]");
  }

  // A whole reply in pieces.
  static Answer says(const std::vector<std::string>& pieces) {
    std::string stream;
    for (const std::string& piece : pieces) stream += delta({{"content", piece}});
    return streams(stream + end());
  }
  static Answer streams(std::string events) {
    // Keeps its own copy of the events, because the answer runs later and perhaps for several
    // requests.
    return [events](auto& connection) {
      connection.answer(events, "Content-Type: text/event-stream\r\n");
    };
  }
  // The stream has begun, and more would follow.
  static void begin_stream(TestServer::Connection& connection, std::string_view events) {
    // The promised length is far more than what is sent, so the client goes on waiting for the
    // rest.
    connection.send(
        "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n"
        "Content-Length: 1000000000\r\n\r\n" +
        std::string(events));
  }
  // `headers` goes into the head as it is, so a header given here needs its own "\r\n" at the end.
  static Answer fails(int status, std::string body = "{}", std::string headers = "") {
    return [=](auto& connection) {
      connection.send("HTTP/1.1 " + std::to_string(status) + " No\r\n" + headers +
                      "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    };
  }

 private:
  void serve(TestServer::Connection& connection) {
    // One connection may carry several requests; an empty one ends the loop.
    for (auto request = connection.request(); !request.empty(); request = connection.request()) {
      std::size_t number;
      {
        // Number and entry are taken under one lock, so two connections can't get the same number.
        // The lock is gone before the answer runs, so a slow answer doesn't block requests().
        const auto requests = requests_.lock();
        number = requests->size();
        requests->push_back(std::move(request));
      }
      answers_[std::min(number, answers_.size() - 1)](connection);
    }
  }

  // server_ stands last on purpose: its handler uses the two members above it, which are therefore
  // made before it and destroyed after it.
  const std::vector<Answer> answers_;
  Guarded<std::vector<std::string>> requests_;
  TestServer server_;
};

}  // namespace brask
