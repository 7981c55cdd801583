/*
 * Moves bytes through a pipe and a socket pair, for which write_all chooses different calls and
 * chunk sizes, and hands the transfer functions numbers that aren't open.
 */
#include "base/async/descriptor.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "base/async/task.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

Pipe make_sockets() {
  int ends[2];
  EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
  return {Descriptor(ends[0]), Descriptor(ends[1])};
}

std::string read_all(int descriptor) {
  std::string all, buffer(10'000, '\0');
  while (const std::size_t size = read_some(descriptor, buffer)) all.append(buffer, 0, size);
  return all;
}

TEST(Descriptor, CarriesMoreThanFitsAndNoticesTheEnd) {
  std::string text;
  while (text.size() < 1'000'000) text += std::to_string(text.size());
  for (const auto make : {make_pipe, make_sockets}) {
    auto ends = make();
    auto reader = spawn([&] { return read_all(ends.read.get()); });
    write_all(ends.write.get(), text);
    // Closes the only write end, so that the reader gets 0 and read_all returns; otherwise the
    // join would never end.
    ends.write = Descriptor();
    EXPECT_EQ(reader.join(), text);

    // With nobody left to read.
    ends = make();
    ends.read.close();
    EXPECT_THROW(write_all(ends.write.get(), "x"), std::system_error);
  }
}

TEST(Descriptor, FailsWhenItIsClosedInsteadOfWaitingForEver) {
  // The temporary Pipe closes both ends when this statement is over, which leaves a number that
  // was valid a moment ago.
  const int closed = make_pipe().read.get();
  for (const int number : {-1, closed}) {
    char byte;
    EXPECT_THROW(read_some(number, {&byte, 1}), std::system_error);
    EXPECT_THROW(write_all(number, "x"), std::system_error);
  }
}

}  // namespace
}  // namespace brask
