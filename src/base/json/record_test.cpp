#include "base/json/record.h"

#include <gtest/gtest.h>

#include "base/json/record_code.h"

namespace brask {
namespace {

enum class Policy { safe_only, force_parallel, serial };
constexpr auto words(Policy) { return std::array{"safe_only", "force_parallel", "serial"}; }

enum class Timing { immediate, later };
constexpr auto words(Timing) { return std::array{"immediate", "later"}; }
constexpr Timing unknown_word(Timing) { return Timing::immediate; }

struct Limits {
  std::uint8_t small = 3;
  std::int64_t large = -1;
  double ratio = 0.5;

  static void fields(auto& f, auto& it) {
    f("small", it.small);
    f("large", it.large);
    f("ratio", it.ratio);
  }
};

struct Inherit {
  static constexpr std::string_view tag = "inherit";
  static void fields(auto&, auto&) {}
};
struct Fixed {
  static constexpr std::string_view tag = "fixed";
  static constexpr std::string_view old_tag = "static";
  std::string model;
  static void fields(auto& f, auto& it) { f("model", it.model, required); }
};
struct Pool {
  static constexpr std::string_view tag = "pool";
  static constexpr bool closed = true;
  std::map<std::string, Json> models;
  static void fields(auto& f, auto& it) { f("models", it.models, required); }
};
struct Choice : Tagged<"kind", Inherit, Fixed, Pool> {
  using Tagged::Tagged;
};

struct ChosenObject : Tagged<"kind", Inherit, Fixed> {
  using Tagged::Tagged;
  static constexpr bool object_only = true;
};

struct Hook : Untagged<std::string, Fixed, std::vector<int>> {
  using Untagged::Untagged;
};

struct Everything {
  std::string id;
  std::string session;
  std::optional<std::uint32_t> timeout = 600;
  std::optional<std::string> color;
  std::optional<Json> raw;
  std::optional<Json> kept;
  Limits limits{.small = 9};
  std::vector<Limits> more;
  std::map<std::string, std::optional<bool>> flags = {{"default", true}};
  Policy policy = Policy::serial;
  Timing timing = Timing::later;
  Choice choice;
  std::vector<Hook> hooks;
  Json extra_settings;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("sessionId", it.session, alias("session_id"), alias("session"));
    f("timeout", it.timeout, null_when_absent);
    f("color", it.color, required_in_array);
    f("raw", it.raw);
    f("kept", it.kept, null_is_value);
    f("limits", it.limits);
    f("more", it.more, omit_if(it.more.empty()));
    f("flags", it.flags, null_is_default);
    f("policy", it.policy);
    f("timing", it.timing);
    f("choice", it.choice);
    f("hooks", it.hooks, omit_if(it.hooks.empty()));
    f("settings", it.extra_settings, omit_if(it.extra_settings.is_null()));
  }
};

struct Closed {
  static constexpr bool closed = true;
  static constexpr bool object_only = true;
  static constexpr std::string_view record_name = "ClosedDto";
  Limits limits;
  static void fields(auto& f, auto& it) { Limits::fields(f, it.limits); }
};

struct Open {
  int known = 0;
  JsonObject others;
  static void fields(auto& f, auto& it) {
    f("known", it.known);
    f.others(it.others);
  }
};

enum class State { running, done };
constexpr auto words(State) { return std::array{"running", "done"}; }
constexpr auto old_words(State) {
  return std::array{std::pair{"Done", State::done}, std::pair{"finished", State::done}};
}

// Once it was one number.
struct Span {
  int first = 0;
  int last = 0;
  State state{};
  static void fields(auto& f, auto& it) {
    f("first", it.first);
    f("last", it.last);
    f("state", it.state);
  }

  struct ReadAs {
    int length = 0;
    State state{};
    static void fields(auto& f, auto& it) {
      f("length", it.length);
      f("state", it.state);
    }
  };
  static Span from(ReadAs old) { return {0, old.length, old.state}; }
};

struct Place {
  static constexpr bool array_only = true;
  std::filesystem::path file;
  std::uint64_t line = 0;
  static void fields(auto& f, auto& it) {
    f("file", it.file, required);
    f("line", it.line, required, usize);
  }
};

struct Found {
  std::vector<Place> places;
  std::optional<std::uint64_t> limit;
  static void fields(auto& f, auto& it) {
    f("places", it.places);
    f("limit", it.limit, usize);
  }
};

// What reading as T and writing again makes of a text, or the fault: once straight
// from the text, once from the value.
template <class T>
std::pair<std::string, std::string> again(const std::string& text) {
  std::string from_text, from_value;
  try {
    from_text = write_record(parse_record<T>(text));
  } catch (const JsonError& error) {
    from_text = error.what();
  }
  try {
    from_value = write_json(to_json(from_json<T>(parse_json(text))));
  } catch (const JsonError& error) {
    from_value = error.what();
  }
  return {from_text, from_value};
}

TEST(Record, MissingMembersKeepTheirDefaultsAndWritingFollowsTheMarks) {
  const auto [from_text, from_value] = again<Everything>(R"({"unknown":[{}],"id":"x"})");
  EXPECT_EQ(
      from_text,
      R"({"id":"x","sessionId":"","timeout":600,"limits":{"small":9,"large":-1,"ratio":0.5},)"
      R"("flags":{"default":true},"policy":"serial","timing":"later","choice":{"kind":"inherit"}})");
  EXPECT_EQ(parse_json(from_text), parse_json(from_value));
  EXPECT_EQ(from_value.substr(0, 30), R"({"choice":{"kind":"inherit"},")");
}

TEST(Record, ReadsEveryKindOfMember) {
  const std::string text =
      R"({"id":"\u00e9","sessionId":"s","timeout":null,"color":"red","kept":null,)"
      R"("limits":{"small":3,"large":7,"ratio":2.0},"more":[{"small":1,"large":-1,"ratio":0.5}],)"
      R"("flags":{"a":null,"b":false},"policy":"safe_only","timing":"immediate",)"
      R"("choice":{"kind":"fixed","model":"m"},"hooks":["make",{"model":"m"},[1,2]],)"
      R"("settings":{"x":[1]}})";
  const std::string given =
      R"({"session_id":"s","id":"é","timeout":null,"color":"red","raw":null,"kept":null,)"
      R"("limits":{"large":7,"ratio":2},"more":[[1]],"flags":{"a":null,"b":false},)"
      R"("policy":{"safe_only":{}},"timing":"whenever","choice":["static","m"],)"
      R"("hooks":["make",{"model":"m"},[1,2]],"settings":{"x":[1]}})";
  const auto [from_text, from_value] = again<Everything>(given);
  EXPECT_EQ(parse_json(from_text), parse_json(text));
  EXPECT_EQ(parse_json(from_value), parse_json(text));
}

TEST(Record, NamesWhatIsWrong) {
  struct Case {
    std::string text;
    std::string fault;
  };
  const std::vector<Case> cases = {
      {"{}", "missing field `id`"},
      {R"({"policy":3})", "invalid type: integer `3`, expected string or map"},
      {R"({"id":7})", "invalid type: integer `7`, expected a string"},
      {R"({"id":"a","session":"b","session_id":"b"})", "duplicate field `sessionId`"},
      {R"({"limits":{"small":256}})", "invalid value: integer `256`, expected u8"},
      {R"({"limits":{"small":-1}})", "invalid value: integer `-1`, expected u8"},
      {R"({"limits":{"small":1.0}})", "invalid type: floating point `1.0`, expected u8"},
      {R"({"limits":null})", "invalid type: null, expected struct Limits"},
      {R"({"more":{}})", "invalid type: map, expected a sequence"},
      {R"({"flags":{"a":"b"}})", R"(invalid type: string "b", expected a boolean)"},
      {R"({"policy":"Serial"})",
       "unknown variant `Serial`, expected one of `safe_only`, `force_parallel`, `serial`"},
      {R"({"policy":{}})", "invalid value: map, expected map with a single key"},
      {R"({"policy":{"serial":1}})", "invalid type: integer `1`, expected unit"},
      {R"({"policy":{"a":1,"b":2}})", "invalid value: map, expected map with a single key"},
      {R"({"choice":{"model":"m"}})", "missing field `kind`"},
      {R"({"choice":{"kind":"fixed"}})", "missing field `model`"},
      {R"({"choice":{"kind":"x"}})",
       "unknown variant `x`, expected one of `inherit`, `static`, `fixed`, `pool`"},
      {R"({"choice":{"models":{},"x":1,"kind":"pool"}})", "unknown field `x`, expected `models`"},
      {R"({"choice":["inherit",1,2]})", "invalid length 2, expected 0 elements in sequence"},
      {R"({"choice":["fixed"]})", "invalid length 0, expected struct Fixed with 1 element"},
      {R"({"hooks":[{"module":"m"}]})", "data did not match any variant of untagged enum Hook"},
      {R"({"choice":"inherit"})",
       R"(invalid type: string "inherit", expected internally tagged enum Choice)"},
      {"[]", "invalid length 0, expected struct Everything with 14 elements"},
      {R"(["a","b",1])", "invalid length 3, expected struct Everything with 14 elements"},
      {"true", "invalid type: boolean `true`, expected struct Everything"},
  };
  for (const auto& [text, fault] : cases) {
    const auto [from_text, from_value] = again<Everything>(text);
    EXPECT_EQ(from_text.substr(0, from_text.find(" at line 1 column ")), fault) << text;
    EXPECT_EQ(from_value, fault) << text;
  }
  EXPECT_EQ(again<Limits>("[1,2,3,4]").first.substr(0, 19), "trailing characters");
  EXPECT_EQ(again<Limits>("[1,2,3,4]").second,
            "invalid length 4, expected fewer elements in array");
  // Only a text can say the same thing twice. The tag of a choice may stand anywhere.
  EXPECT_EQ(again<Choice>(R"({"models":{"a":[{}]},"kind":"pool","kind":"pool"})").first,
            "duplicate field `kind` at line 1 column 43");
  EXPECT_EQ(again<Limits>(R"({"small":1,"small":2})").first,
            "duplicate field `small` at line 1 column 20");
}

TEST(Record, ReadsSizesPathsAndRecordsThatAreArrays) {
  struct Case {
    std::string text;
    std::string result;
  };
  const std::vector<Case> cases = {
      {R"({"places":[["a/b",7],["",0]],"limit":9})", R"({"places":[["a/b",7],["",0]],"limit":9})"},
      {R"({"places":[{"file":"a","line":7}]})", "invalid type: map, expected a tuple of size 2"},
      {R"({"places":[["a"]]})", "invalid length 1, expected a tuple of size 2"},
      {R"({"places":[[1,7]]})", "invalid type: integer `1`, expected path string"},
      {R"({"places":[["a",-7]]})", "invalid value: integer `-7`, expected usize"},
      {R"({"limit":true})", "invalid type: boolean `true`, expected usize"},
  };
  for (const auto& [text, result] : cases) {
    const std::string from_text = again<Found>(text).first;
    EXPECT_EQ(from_text.substr(0, from_text.find(" at line 1 column ")), result) << text;
  }
  EXPECT_EQ(again<Found>(R"({"places":[["a",7,7]]})").first.substr(0, 19), "trailing characters");
  EXPECT_THROW(write_record(Found{{{"\xFF", 1}}}), JsonError);
}

TEST(Record, KeepsOrRefusesUnknownMembers) {
  EXPECT_EQ(again<Open>(R"({"z":1,"known":2,"a":{"b":null}})").first,
            R"({"known":2,"a":{"b":null},"z":1})");
  EXPECT_EQ(again<Closed>(R"({"huge":1})").second,
            "unknown field `huge`, expected one of `small`, `large`, `ratio`");
  EXPECT_EQ(again<Closed>("[]").second, "invalid type: sequence, expected struct ClosedDto");
  EXPECT_EQ(again<ChosenObject>(R"(["inherit"])").second,
            "invalid type: sequence, expected internally tagged enum ChosenObject");
  EXPECT_EQ(again<Closed>(R"({"small":1})").first, R"({"small":1,"large":-1,"ratio":0.5})");
}

TEST(Record, ReadsWhatOlderVersionsWrote) {
  for (const char* word : {"done", "Done", "finished"}) {
    const std::string text = R"({"length":7,"state":")" + std::string(word) + "\"}";
    EXPECT_EQ(again<Span>(text).first, R"({"first":0,"last":7,"state":"done"})");
  }
  EXPECT_EQ(again<Span>(R"({"state":"x"})").second,
            "unknown variant `x`, expected one of `running`, `Done`, `done`, `finished`");
}

TEST(Record, WritesValidTextWhateverItHolds) {
  Everything it{.id = "a\xFF\"b\n", .flags = {{"\xC3 and more than sixteen bytes", true}}};
  const Json read = parse_json(write_record_pretty(it));
  EXPECT_EQ(read["id"], Json("a\uFFFD\"b\n"));
  EXPECT_EQ(read["flags"], Json({{"\uFFFD and more than sixteen bytes", true}}));
  EXPECT_EQ(read, to_json(it));
}

TEST(Record, PassesOverWhatNobodyWantsHoweverDeepItIs) {
  const int deep = 100'000;
  const std::string text =
      R"({"id":"x","skipped":)" + std::string(deep, '[') + "{}" + std::string(deep, ']') + "}";
  EXPECT_EQ(parse_record<Everything>(text).id, "x");
  const std::string wanted =
      R"({"id":"x","settings":)" + std::string(127, '[') + std::string(127, ']') + "}";
  EXPECT_EQ(again<Everything>(wanted).first.substr(0, 24), "recursion limit exceeded");
}

}  // namespace
}  // namespace brask
