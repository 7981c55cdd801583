/*
 * Sends bytes through a real pipe and checks what MessageReader makes of them. The first test runs
 * a table of streams, each cut into pieces of several sizes, and expects the same messages and the
 * same fault whatever the cut. The second breaks off a wait in the middle of a message and expects
 * the next wait to finish it.
 */
#include "search/protocol/message_reader.h"

#include <gtest/gtest.h>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/failure.h"

namespace brask::search::protocol {
namespace {

constexpr std::size_t kLimit = 20;

// The messages in the bytes, which come in pieces of that size, and the fault at the end.
std::vector<std::string> messages_in(const std::string& bytes, Framing framing, std::size_t piece) {
  auto pipe = make_pipe();
  // The write end moves into the task, because the reader sees the end of the stream only when no
  // write end is open any more.
  const auto writer = spawn([&, end = std::move(pipe.write)] {
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
      write_all(end.get(), std::string_view(bytes).substr(at, piece));
      // The pause lets the reader see the pieces apart. Single bytes go without it, as the longest
      // case would pause 9,000 times.
      if (piece > 1) sleep_for(std::chrono::microseconds(100));
    }
  });
  MessageReader reader(pipe.read.get(), framing, kLimit);
  std::vector<std::string> messages;
  try {
    for (;;) {
      const auto message = wait_for(reader);
      if (std::holds_alternative<MessageReader::End>(message)) return messages;
      messages.push_back(std::get<std::string>(message));
    }
  } catch (const Failure& failure) {
    // The fault goes behind the messages that came before it, so a case can expect both in one
    // list.
    messages.push_back(failure.what());
    return messages;
  }
}

TEST(MessageReader, FindsMessagesWhateverPiecesTheyComeIn) {
  using Messages = std::vector<std::string>;
  struct Case {
    Framing framing;
    std::string bytes;
    Messages messages;
  };
  constexpr auto lines = Framing::lines, headers = Framing::headers;
  const std::string missing = "protocol error: missing Content-Length header";
  const std::string invalid = "protocol error: invalid Content-Length header: ";
  const std::string nothing = "Content-Length: 0\r\n\r\n";
  // With headers, a stream that ends between messages or among headers is a plain end, but one
  // that ends inside a message is a fault. `null` ends the messages there, so "more" is never
  // looked at, while with lines it is a message like others. In the second case the length 9 gives
  // way to "+2".
  const std::vector<Case> cases = {
      {headers,
       framed("{\"a\":\n1}", headers) + framed("é", headers) + nothing,
       {"{\"a\":\n1}", "é", ""}},
      {headers, "Type: x\nContent-Length:9\r\nContent-Length: +2 \nX\n\n{}", {"{}"}},
      {headers, framed("{}", headers) + framed(" null\n", headers) + "more", {"{}"}},
      {headers, "Content-Length: 2\r\n", {}},
      {headers, "Content-Length: 3\r\n\r\n{}", {"io error: failed to fill whole buffer"}},
      {headers, framed("{}", headers) + "\r\n", {"{}", missing}},
      {headers, "content-length: 2\r\n\r\n{}", {missing}},
      {headers, "Content-Length : 2\r\n\r\n{}", {missing}},
      {headers, "no header\r\nContent-Length: 2\r\n\r\n{}", {"{}"}},
      {headers, "Content-Length:\n", {invalid + "cannot parse integer from empty string"}},
      {headers, "Content-Length: -2\n", {invalid + "invalid digit found in string"}},
      {headers, "Content-Length: +\n", {invalid + "invalid digit found in string"}},
      {headers,
       "Content-Length: 18446744073709551616\n",
       {invalid + "number too large to fit in target type"}},
      {headers, "Content-Length: 21\n", {"protocol error: message of 21 bytes, more than 20"}},
      {headers, "X: \xFF\n", {"io error: stream did not contain valid UTF-8"}},
      {headers, std::string(9'000, 'x'), {"protocol error: line of more than 8192 bytes"}},
      {lines, framed("{}", lines) + "\r\n  \n[]\r\nnull\n1", {"{}", "[]", "null", "1"}},
      {lines,
       std::string(20, '1') + "\n" + std::string(21, '1') + "\n",
       {std::string(20, '1'), "protocol error: line of more than 20 bytes"}},
      {lines, "\"\xC3\"\n", {"io error: stream did not contain valid UTF-8"}},
  };
  for (const auto& [framing, bytes, messages] : cases) {
    // Pieces of 1 split even the two bytes of "é" and "\r\n"; 100,000 is more than any case has,
    // so all comes in one write.
    for (const std::size_t piece : {1, 7, 100'000}) {
      EXPECT_EQ(messages_in(bytes, framing, piece), messages) << bytes.substr(0, 100);
    }
  }
}

TEST(MessageReader, KeepsHalfAMessageWhenItsWaitIsCancelled) {
  const auto pipe = make_pipe();
  MessageReader reader(pipe.read.get(), Framing::headers);
  const std::string message(100'000, '1');
  const std::string bytes = framed(message, Framing::headers);
  // Nobody reads yet, so this must fit into the pipe, which usually holds 64 KiB on Linux.
  write_all(pipe.write.get(), bytes.substr(0, 30'000));
  {
    // The task takes what is there and waits for more; the end of the block destroys it in that
    // wait, while the reader lives on.
    auto waiting = spawn([&] { wait_for(reader); });
    sleep_for(std::chrono::milliseconds(20));
  }
  // The other 70,026 bytes are more than such a pipe holds, so they are written while the reader
  // takes them.
  const auto writer = spawn([&] { write_all(pipe.write.get(), bytes.substr(30'000)); });
  EXPECT_EQ(std::get<std::string>(wait_for(reader)), message);
}

}  // namespace
}  // namespace brask::search::protocol
