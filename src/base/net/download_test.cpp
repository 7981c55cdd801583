#include "base/net/download.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using Kind = DownloadError::Kind;

// "0123456789", as `sha256sum` says.
constexpr char kDigits[] = "0123456789";
constexpr char kDigest[] = "84d89877f0d4041efb6bf91a16f0248f2fd573e6af05c19f96bedb9f882f7882";

class DownloadTest : public testing::Test {
 protected:
  std::optional<Kind> fault(Download what) {
    what.url = server_.url();
    try {
      got_ = download(client_, what, file_);
      return std::nullopt;
    } catch (const DownloadError& error) {
      return error.kind;
    }
  }

  const TemporaryDirectory directory_;
  const std::filesystem::path file_ = directory_ / "file";
  const HttpClient client_{{.read_timeout = 10s}};
  Downloaded got_;
  Watched<std::string> asked_;
  // What the server says; "$" stands for the part that a range asks for, and `cut_` bytes are
  // missing in the end.
  Watched<std::string> answer_{"HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n0123456789"};
  TestServer server_{[this](auto& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      asked_.update([&](std::string& all) { all += request; });
      const auto range = request.find("Range: bytes=");
      if (range == request.npos) {
        connection.send(answer_.get());
        continue;
      }
      const std::size_t from = std::stoul(request.substr(range + 13));
      if (from >= 10) {
        connection.send(
            "HTTP/1.1 416 No\r\nContent-Range: bytes */10\r\nContent-Length: 0\r\n\r\n");
      } else {
        connection.send("HTTP/1.1 206 Partial\r\nContent-Range: bytes " + std::to_string(from) +
                        "-9/10\r\nContent-Length: " + std::to_string(10 - from) + "\r\n\r\n" +
                        std::string(kDigits).substr(from));
      }
    }
  }};
};

TEST_F(DownloadTest, GoesOnBehindWhatIsThere) {
  const struct {
    std::string there;
    bool knows_size;
    bool asks;
  } cases[] = {{"", true, true},
               {"0123", true, true},
               {"0123", false, true},
               {"0123456789", true, false},
               {"0123456789", false, true},
               {"xxxxxxxxxx", true, true},  // another file of that length
               {"0123456789 and more", true, true},
               {"0123456789 and more", false, true}};
  for (const auto& [there, knows_size, asks] : cases) {
    replace_file(file_, there);
    asked_.set("");
    Download what{.resume = true, .sha256 = kDigest};
    if (knows_size) what.size = 10;
    EXPECT_EQ(fault(what), std::nullopt) << there;
    EXPECT_EQ(read_file(file_), kDigits);
    EXPECT_EQ(got_.sha256, kDigest);
    EXPECT_EQ(!asked_.get().empty(), asks) << there;
  }
}

TEST_F(DownloadTest, WhatCantBecomeRightIsRemoved) {
  const std::string other = "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc";
  const struct {
    Download what;
    std::string answer;
    std::optional<Kind> fault;
    std::optional<std::string> left;
  } cases[] = {
      {{}, other, std::nullopt, "abc"},
      {{.size = 10}, other, Kind::wrong_size, std::nullopt},
      {{.sha256 = kDigest}, other, Kind::wrong_digest, std::nullopt},
      {{.largest = 2}, other, Kind::too_large, std::nullopt},
      {{.largest = 2},
       "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n",
       Kind::too_large,
       std::nullopt},
      {{}, "HTTP/1.1 404 No\r\nContent-Length: 3\r\n\r\nabc", Kind::status, ""},
      {{},
       "HTTP/1.1 302 Go\r\nLocation: ftp://x/\r\nContent-Length: 0\r\n\r\n",
       Kind::no_reply,
       ""},
  };
  for (const auto& [what, answer, expected, left] : cases) {
    answer_.set(answer);
    EXPECT_EQ(fault(what), expected) << answer;
    EXPECT_EQ(read_file(file_), left) << answer;
  }
  const Download upper{.sha256 =
                           "84D89877F0D4041EFB6BF91A16F0248F2FD573E6AF05C19F96BEDB9F882F7882"};
  answer_.set("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n0123456789");
  EXPECT_EQ(fault(upper), std::nullopt);
}

TEST_F(DownloadTest, WhatHasComeStaysForTheNextTime) {
  answer_.set("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n01234");  // and the rest never comes
  std::uint64_t seen = 0;
  Download what{.resume = true, .sha256 = kDigest};
  what.progress = [&](std::uint64_t done, std::optional<std::uint64_t> total) {
    EXPECT_EQ(total, 10u);
    seen = done;
    if (done == 5) CancelToken::current().cancel();
  };
  auto downloading = spawn([&] { return fault(what); });
  EXPECT_THROW(downloading.join(), TaskCancelled);
  EXPECT_EQ(seen, 5u);
  EXPECT_EQ(read_file(file_), "01234");
  what.progress = {};
  EXPECT_EQ(fault(what), std::nullopt);
  EXPECT_EQ(read_file(file_), kDigits);
}

}  // namespace
}  // namespace brask
