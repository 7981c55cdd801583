/*
 * Checks reading, printing, building and comparing JSON values. Tables of texts pin down the exact
 * output and the exact messages with their positions. Other tests build values by hand, nest them
 * far deeper than the reader allows, and give members out of order. The last one damages a valid
 * text at random and expects either a JsonError or a value that survives being printed and read
 * again.
 */
#include "base/json/json.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

namespace brask {
namespace {

// Gives the whole message with its position, or "no fault" when the text can be read. Exceptions
// of other types pass through and fail the test.
std::string fault_of(std::string_view text) {
  try {
    parse_json(text);
    return "no fault";
  } catch (const JsonError& error) {
    return error.what();
  }
}

TEST(Json, PrintsWhatItRead) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {" null\r\n", "null"},
      {"[true,false]", "[true,false]"},
      {"{ }", "{}"},
      {"[ ]", "[]"},
      // Members in byte order, the last of a name.
      {R"({"b":1,"a":2,"b":{"c":3}})", R"({"a":2,"b":{"c":3}})"},
      {R"({"é":1,"z":2,"Z":3,"":4})", R"({"":4,"Z":3,"z":2,"é":1})"},
      // Whole numbers keep all their bits; larger ones become real.
      {"[0,-1,9223372036854775807,-9223372036854775808,18446744073709551615]",
       "[0,-1,9223372036854775807,-9223372036854775808,18446744073709551615]"},
      {"[18446744073709551616,-9223372036854775809]",
       "[1.8446744073709552e+19,-9.223372036854776e+18]"},
      {"[1.0,1e2,-0,0.1,1e-7,123456789012.5,5e-324,1e-400]",
       "[1.0,100.0,-0.0,0.1,1e-07,123456789012.5,5e-324,0.0]"},
      {R"("\"\\\/\b\f\n\r\t\u0001\u001F\u00e9\u20AC\ud83d\ude00/")",
       R"("\"\\/\b\f\n\r\t\u0001\u001fé€😀/")"},
      // Half a character costs no more than itself.
      {R"(["cut \ud83d","\ude00 off","\ud83d\n","\uD83D\ud83d\ude00","\ude00\ud83dx"])",
       R"(["cut �","� off","�\n","�😀","��x"])"},
      {"\"\x7F plain text that is longer than sixteen bytes, \\\" and then some more\"",
       "\"\x7F plain text that is longer than sixteen bytes, \\\" and then some more\""},
  };
  for (const auto& [text, printed] : cases) {
    const Json value = parse_json(text);
    EXPECT_EQ(write_json(value), printed);
    // Equality compares kinds as well, so this also shows that 1.0 is printed in a way that reads
    // as real again, not as a natural number.
    EXPECT_EQ(parse_json(printed), value) << printed;
    EXPECT_EQ(parse_json(write_json_pretty(value)), value) << printed;
  }
}

TEST(Json, NamesTheFaultAndItsPlace) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", "EOF while parsing a value at line 1 column 1"},
      {"[1,\n 2,]", "trailing comma at line 2 column 4"},
      {"{\"a\":1 \"b\":2}", "expected `,` or `}` at line 1 column 8"},
      {"{a:1}", "key must be a string at line 1 column 2"},
      {"{\"a\" 1}", "expected `:` at line 1 column 6"},
      {"[1", "EOF while parsing a list at line 1 column 3"},
      {"{\"a\":1", "EOF while parsing an object at line 1 column 7"},
      {"\"abc", "EOF while parsing a string at line 1 column 5"},
      {"\"a\nb\"",
       "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
      {"01", "invalid number at line 1 column 1"},
      {"1.", "invalid number at line 1 column 3"},
      {"-", "invalid number at line 1 column 2"},
      {"1e400", "number out of range at line 1 column 6"},
      {"nul", "EOF while parsing a value at line 1 column 4"},
      {"nuLL", "expected ident at line 1 column 3"},
      {"1 2", "trailing characters at line 1 column 3"},
      {R"("\ud83d\u12")", "EOF while parsing a string at line 1 column 13"},
      {R"("\x")", "invalid escape at line 1 column 4"},
      {"\"\xFF\"", "invalid unicode code point at line 1 column 3"},
      {std::string(128, '['), "recursion limit exceeded at line 1 column 129"},
  };
  for (const auto& [text, fault] : cases) EXPECT_EQ(fault_of(text), fault);
  // 127 levels are the most that can be read; the table above has 128 and fails.
  EXPECT_EQ(fault_of(std::string(127, '[') + std::string(127, ']')), "no fault");
}

TEST(Json, IsBuiltAndAskedByName) {
  Json value = {
      {"text", "hello"}, {"list", JsonArray{1, "two", nullptr}}, {"none", std::optional<int>()}};
  // member() makes "deep" as null, and set() then turns that null into an object.
  value.member("deep").set("er", 1.5);
  value.set("bad", "a\xFF");
  EXPECT_EQ(write_json(value),
            R"({"bad":"a�","deep":{"er":1.5},"list":[1,"two",null],"none":null,"text":"hello"})");
  const Json& read = value;
  EXPECT_EQ(read["text"].text(), "hello");
  // The first lookup gives the shared null, and asking that for a member gives null again.
  EXPECT_EQ(read["nothing"]["at all"], Json());
  EXPECT_EQ((*read["list"].array())[0].integer(), 1);
  // "text" is there but holds a text, which is neither null nor an object, so it can't get
  // members.
  EXPECT_THROW(value.member("text").set("x", 1), std::logic_error);

  // Reading changes nothing, whatever the value is.
  Json part = value;
  EXPECT_EQ(part["nothing"]["at all"], Json());
  EXPECT_EQ(part["text"]["x"], Json());
  EXPECT_EQ(part.take("nothing"), Json());
  EXPECT_EQ(part["text"], "hello");
  EXPECT_EQ(Json(7).take("x"), Json());
  EXPECT_EQ(part, value);
  // The new value comes out of the one it replaces. take() has moved it out before the assignment
  // drops the rest.
  part = part.take("deep");
  EXPECT_EQ(part, Json({{"er", 1.5}}));

  Json copy = value;
  EXPECT_TRUE(copy.object()->erase("bad"));
  copy.object()->set("deep", nullptr);
  EXPECT_EQ(copy.find("bad"), nullptr);
  EXPECT_NE(copy, value);
  // The first is natural, the second real.
  EXPECT_NE(Json(1), Json(1.0));
  EXPECT_EQ(Json(std::numeric_limits<double>::infinity()), Json());
  // A default view has no data pointer, yet it gives an empty text and not null.
  EXPECT_EQ(Json(std::string_view()), "");
}

TEST(Json, MayBeDeeperThanTheStack) {
  const int levels = 100'000;
  Json deep;
  Json* innermost = &deep;
  // Each round adds an array and an object within it, hence the step of 2: 50,000 rounds make
  // 100,000 levels. Recursion in copying, comparing, writing or dropping would risk running out of
  // stack.
  for (int level = 0; level < levels; level += 2) {
    *innermost = JsonArray{"beside", Json(), true};
    // The null in the middle becomes an object with one member, where the next round goes on. The
    // pointer holds because nothing is added to these containers afterwards.
    innermost = &(*innermost->array())[1].member("in");
  }
  *innermost = 1;
  Json copy = deep;
  EXPECT_EQ(copy, deep);
  EXPECT_EQ(write_json(copy).size(), write_json(deep).size());
  *innermost = 2;
  EXPECT_FALSE(copy == deep);
  // The first 24 characters are the fault without its position.
  EXPECT_EQ(fault_of(write_json(deep)).substr(0, 24), "recursion limit exceeded");
  EXPECT_THROW(write_json_pretty(deep), JsonError);
}

TEST(Json, TakesManyMembersInAnyOrder) {
  std::vector<JsonMember> members;
  // 7919 shares no factor with 50,000, so the names run through all 50,000 remainders and then
  // repeat. i = 1 and i = 50,001 both give "7919", and the later one has to stay.
  for (int i = 0; i < 100'000; ++i) members.push_back({std::to_string(i * 7919 % 50'000), i});
  const auto object = JsonObject::of(std::move(members));
  EXPECT_EQ(object.size(), 50'000);
  EXPECT_EQ(*object.find("7919"), Json(50'001));
}

// Whatever is done to a valid text, reading it never crashes, and what reads
// prints as a text that reads the same.
TEST(Json, SurvivesRandomEdits) {
  const std::string original =
      R"({"a":[1,-2.5e3,"t\u00e9xt \"quoted\" and long enough",true,null],"b":{"c":{},"d":[]},"ünï":"\ud83d\ude00"})";
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(7);
  const auto below = [&](std::size_t end) { return random() % end; };
  int read = 0;
  for (int round = 0; round < 20'000; ++round) {
    std::string text = original;
    for (std::size_t edits = 1 + below(3); edits > 0; --edits) {
      // The text can't become empty, which would divide by zero in below(): three edits remove at
      // most 12 bytes, and the original is far longer.
      const std::size_t at = below(text.size());
      switch (below(3)) {
        case 0:
          // Any byte at all, so control characters and broken UTF-8 occur too.
          text[at] = static_cast<char>(random());
          break;
        case 1:
          text.erase(at, 1 + below(4));
          break;
        default:
          text.insert(at, text.substr(below(text.size()), below(8)));
      }
    }
    try {
      const Json value = parse_json(text);
      ASSERT_EQ(parse_json(write_json(value)), value) << text;
      ++read;
    } catch (const JsonError&) {
    }
  }
  // If hardly any edited text could still be read, the comparison above would prove little.
  EXPECT_GT(read, 100);
}

}  // namespace
}  // namespace brask
