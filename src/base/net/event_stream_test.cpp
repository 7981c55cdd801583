#include "base/net/event_stream.h"

#include <gtest/gtest.h>

#include <ctime>

#include "base/net/test_server.h"

namespace brask {
namespace {

// "name|data|id" of each event, from pieces of `size` bytes.
std::vector<std::string> events_of(std::string_view text, std::size_t size,
                                   EventStreamRules rules = EventStreamRules::strict) {
  EventStreamParser parser(rules);
  std::vector<std::string> events;
  const auto take = [&] {
    while (const auto event = parser.next()) {
      events.push_back(event->name + "|" + event->data + "|" + event->id);
    }
  };
  for (; !text.empty(); text.remove_prefix(std::min(size, text.size()))) {
    parser.feed(text.substr(0, size));
    take();
  }
  parser.finish();
  take();
  return events;
}

TEST(EventStreamParser, FollowsTheGrammarWhereverThePiecesEnd) {
  using Events = std::vector<std::string>;
  const std::vector<std::pair<std::string, Events>> cases = {
      {"data: {}\n\n", {"message|{}|"}},
      {"\uFEFFdata: x\r\n\r\n", {"message|x|"}},
      {"event: a\ndata:1\ndata: 2\ndata:  3\n\ndata:b\n\n", {"a|1\n2\n 3|", "message|b|"}},
      {"data: a\rdata: b\r\rdata: c\n\n", {"message|a\nb|", "message|c|"}},
      {": comment\n\nevent: lost\n\ndata\n\nid: 7\ndata: x\n\ndata: y\n\n",
       {"message|x|7", "message|y|7"}},
      {"data: a\r\ndata: b\r\n\r\ndata: c\n\r\ndata\ndata\n\n",
       {"message|a\nb|", "message|c|", "message|\n|"}},
      {"unknown: 1\nretry: 10\ndata: x\n\ndata: never ended\n", {"message|x|"}},
  };
  for (const auto& [text, events] : cases) {
    for (const std::size_t size : {1, 2, 3, 1000}) EXPECT_EQ(events_of(text, size), events) << text;
  }
}

TEST(EventStreamParser, RefusesWhatIsNoText) {
  EXPECT_THROW(events_of("data: \xFF\n", 1), EventStreamError);
}

TEST(EventStreamParser, MakesTheBestOfABadStream) {
  const std::vector<std::string> mended = {"message|\uFFFD|", "message|last|"};
  EXPECT_EQ(events_of("data: \xFF\n\ndata: last", 3, EventStreamRules::lenient), mended);
}

// Both take minutes of the processor where bytes are looked at again and again.
TEST(EventStreamParser, TakesTimeInProportion) {
  const std::clock_t start = std::clock();
  const std::string data(1'000'000, 'x');
  EXPECT_EQ(events_of("data: " + data + "\n\n", 1).at(0).size(), data.size() + 9);
  const std::string lines(3'000'000, '\r');
  EXPECT_EQ(events_of(lines + "data: x\n\n", lines.size()).size(), 1u);
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 30);
}

// Some servers never stop to say that they are alive.
TEST(EventStream, EndsWithItsTaskWhateverComes) {
  const TestServer server([](TestServer::Connection& client) {
    client.request();
    client.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n");
    std::string words;
    while (words.size() < 100'000) words += ": x\n";
    for (;;) client.send(words);
  });
  EXPECT_FALSE(within(std::chrono::seconds(1), [&] {
    const HttpReply reply = HttpClient({}).send({.url = server.url()});
    EventStream events(reply);
    wait_for(events);
  }));
}

}  // namespace
}  // namespace brask
