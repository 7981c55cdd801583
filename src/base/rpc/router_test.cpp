/*
 * Checks the router through its replies: results, error codes and texts, wrapped handlers, and
 * paths that are refused before a handler runs. The last test reads parameters from a Call
 * directly, without a router. An "echo" handler that returns its parameters shows what reaches a
 * handler.
 */
#include "base/rpc/router.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"

namespace brask {
namespace {

const EventBus no_events(0);

// Throws when the reply is a result, so a call that wrongly succeeds fails the test.
RpcError error_of(const Reply& reply) { return std::get<RpcError>(reply); }

TEST(Router, AnswersWithTheResultOrTheHandlersOwnWords) {
  Router router;
  router.add("echo", [](Call& call) { return call.raw_params(); });
  router.add("broken", [](Call&) -> Json { throw Failure("The disk is \"full\""); });

  EXPECT_EQ(std::get<Json>(router.dispatch("echo", Json(), no_events)), Json());
  EXPECT_EQ(std::get<Json>(router.dispatch("echo", {{"a", 1}}, no_events)), Json({{"a", 1}}));
  EXPECT_EQ(error_of(router.dispatch("broken", {}, no_events)).code, -32000);
  EXPECT_EQ(error_of(router.dispatch("broken", {}, no_events)).message, "The disk is \"full\"");
  EXPECT_EQ(error_of(router.dispatch("Echo", {}, no_events)).code, -32601);
  // The name goes into the message as it is, even with a quote in it.
  EXPECT_EQ(error_of(router.dispatch("E'", {}, no_events)).message, "Unknown daemon command 'E''");
}

TEST(Router, RefusesATakenNameAndWrapsOnlyWhatIsThere) {
  Router router;
  router.add("b", [](Call&) { return Json(2); });
  router.add("a", [](Call&) { return Json(1); });
  EXPECT_THROW(router.add("a", [](Call&) { return Json(); }), std::logic_error);
  EXPECT_EQ(router.names(), (std::vector<std::string>{"a", "b"}));

  const auto double_it = [](Call& call, const Handler& wrapped) {
    return Json(*wrapped(call).integer() * 2);
  };
  EXPECT_THROW(router.wrap("c", double_it), std::logic_error);
  router.wrap("b", double_it);
  // Wraps the wrapped handler again: 2 becomes 4, then 8.
  router.wrap("b", double_it);
  EXPECT_EQ(std::get<Json>(router.dispatch("b", {}, no_events)), Json(8));
}

TEST(Router, ShowsNobodyAPathWithAZeroCharacter) {
  Router router;
  router.add("echo", [](Call& call) { return call.raw_params(); });
  // The length is given because a plain literal would end at the zero character, after "src".
  const std::string zero("src\0/x", 6);
  // The bad path is found at the top, in a list inside "request", and one object deeper.
  const Json refused[] = {{{"path", zero}},
                          {{"request", {{"sourcePaths", JsonArray{"a", zero}}}}},
                          {{"request", {{"options", {{"working_directory", zero}}}}}}};
  for (const Json& params : refused) {
    EXPECT_THAT(error_of(router.dispatch("echo", params, no_events)).message,
                testing::HasSubstr("has a zero character in it"))
        << write_json(params);
  }
  // Keys that are typed into a terminal, and what a model has once said.
  const Json call = {{"input", {{"path", zero}}}};
  // "data" isn't taken for a path, and the "path" deep inside "turn" is left alone, so both come
  // back unchanged.
  const Json accepted[] = {{{"data", zero}},
                           {{"turn", {{"rounds", JsonArray{{{"calls", JsonArray{call}}}}}}}}};
  for (const Json& params : accepted) {
    EXPECT_EQ(std::get<Json>(router.dispatch("echo", params, no_events)), params);
  }
}

TEST(Call, FindsItsParametersByAnyOfTheirNamesAndInsideARequest) {
  Call plain({{"session_id", "s1"}, {"deep", nullptr}, {"count", 3}}, no_events);
  EXPECT_EQ(plain.text("sessionId", "session_id"), "s1");
  // A null counts as absent, while the number below counts as missing where a text is needed.
  EXPECT_EQ(plain.optional_text("deep"), std::nullopt);
  EXPECT_EQ(failure_of([&] { plain.text("count"); }), "Missing 'count' parameter");

  Call padded({{"id", " s1\n"}, {"title", " "}}, no_events);
  EXPECT_EQ(padded.filled_text("id"), "s1");
  EXPECT_EQ(padded.optional_filled_text("title"), std::nullopt);
  EXPECT_EQ(failure_of([&] { padded.filled_text("title"); }), "Missing 'title' parameter");

  // The number under "id" is passed over for the text under "ID". A blank "name" is a text and so
  // decides: it counts as missing, and "title" is not asked.
  Call mixed({{"id", 7}, {"ID", "s1 "}, {"name", " "}, {"title", "T"}}, no_events);
  EXPECT_EQ(mixed.deciding_text("id", "ID"), "s1");
  EXPECT_EQ(failure_of([&] { mixed.deciding_text("name", "title"); }), "Missing 'name' parameter");

  Call wrapped({{"request", {{"id", "inner"}}}, {"id", "outer"}}, no_events);
  EXPECT_EQ(wrapped.text("id"), "inner");
  // A "request" that is no object wraps nothing, so the outer members count.
  Call not_wrapped({{"request", "x"}, {"id", "outer"}}, no_events);
  EXPECT_EQ(not_wrapped.text("id"), "outer");
}

}  // namespace
}  // namespace brask
