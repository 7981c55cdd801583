/*
 * Checks parse_web_url() and WebUrl::text() from three sides: the text that comes out for valid
 * URLs, the texts that are refused, and the single parts of one URL. The tests share no state.
 */
#include "base/net/web_url.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

// What comes out is what a browser makes of it.
TEST(WebUrl, HasOneForm) {
  // A row may cover several rules at once. The first loses its blank, its capitals and port 443,
  // and gains the path "/", but keeps the "#" of its empty fragment.
  const struct {
    std::string given;
    std::string text;
  } cases[] = {
      {" HTTPS://Relay.Example:443?v=1#", "https://relay.example/?v=1#"},
      {"WSS://h", "wss://h/"},
      {"ws:host", "ws://host/"},
      {"http://h:/a/../b/%2e/c/..", "http://h/b/"},
      {"http:\\\\h\\a", "http://h/a"},
      {"ht\ntp://h/a b\"?a'b c#d e", "http://h/a%20b%22?a%27b%20c#d%20e"},
      {"https://a@b:c d@h:8080/", "https://a%40b:c%20d@h:8080/"},
      {"http://0x7f.1/", "http://127.0.0.1/"},
      {"http://017700000001", "http://127.0.0.1/"},
      {"http://%31%32%37.1", "http://127.0.0.1/"},
      {"http://_09_", "http://_09_/"},
      {"http://[1:0:0:2::3]:80", "http://[1:0:0:2::3]/"},
      {"http://[::FFFF:1.2.3.4]", "http://[::ffff:102:304]/"},
      {"http://M\u00FCnchen.de/\u00FC", "http://xn--mnchen-3ya.de/%C3%BC"},
      {"ssh://git@h/a/./b", "ssh://git@h/a/b"},
      {"foo:/..//b", "foo:/.//b"},
      {"host:some/path", "host:some/path"},
      {"mailto:a@b?c", "mailto:a@b?c"},
      {"file://localhost/etc/../x", "file:///x"},
  };
  for (const auto& it : cases) {
    const auto url = parse_web_url(it.given);
    // Ends the test at the first URL that is refused, since the next line needs a value.
    ASSERT_TRUE(url) << it.given;
    EXPECT_EQ(url->text(), it.text);
  }
}

TEST(WebUrl, IsAbsolute) {
  for (const char* text : {"",
                           "a",
                           "/a",
                           "//h/a",
                           "git@host:path",
                           "1a://h",
                           "wss://",
                           "http:///",
                           "https://u@",
                           "https://:80",
                           "ws://h:65536",
                           "ws://h:a",
                           "http://a b",
                           "http://a%20b",
                           "http://a%00b",
                           "http://256.1.1.1",
                           "http://1.2.3.4.5",
                           "http://h.09",
                           "http://[::1",
                           "http://[1::2::3]",
                           "foo://a b"}) {
    EXPECT_FALSE(parse_web_url(text)) << text;
  }
}

TEST(WebUrl, TellsItsParts) {
  const auto url = parse_web_url("wss://user:@[::1]:8443/p?#f");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->username, "user");
  EXPECT_EQ(url->password, "");
  EXPECT_EQ(url->host, "[::1]");
  EXPECT_EQ(url->port, 8443);
  // A missing query would not equal "", so this also shows that the bare question mark was
  // noticed.
  EXPECT_EQ(url->query, "");
  EXPECT_EQ(url->fragment, "f");
  // No host at all, unlike the empty one of a file URL.
  EXPECT_FALSE(parse_web_url("mailto:a@b")->host);
}

}  // namespace
}  // namespace brask
