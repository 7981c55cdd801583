/*
 * Drives ToolSet and ToolCatalog with tools that do nothing and differ in name, description,
 * origin and whether they are deferred. Some tests offer batches under several scopes and compare
 * the refusals, or the specs that come of them. Others build a catalog directly and read its
 * specs, or turn the answers of its lookup into short strings of names.
 */
#include "agent/turn/tool_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text/fill_in.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct TestTool : KernelTool {
  std::string name_;
  std::string description_;
  std::optional<ToolOrigin> origin_;
  // Only `plain` switches this off. Tools from the other helpers get no spec of their own, so a
  // test that reads them back has to go through find or look_up.
  bool deferred = true;

  TestTool(std::string name, std::string description = "For tests.")
      : name_(std::move(name)), description_(std::move(description)) {}

  std::string name() const override { return name_; }
  std::string description() const override { return description_; }
  std::optional<ToolOrigin> origin() const override { return origin_; }
  bool is_deferred() const override { return deferred; }
  Json input_schema() const override { return {{"type", "object"}}; }
  ToolOutput execute(const Json&, const ToolCtx&) const override { return {}; }
};

ToolSet::Tool tool(std::string name, std::string description = "For tests.") {
  return std::make_shared<TestTool>(std::move(name), std::move(description));
}
ToolSet::Tool plain(std::string name, std::string description = "For tests.") {
  auto made = std::make_shared<TestTool>(std::move(name), std::move(description));
  made->deferred = false;
  return made;
}
ToolSet::Tool of_server(std::string name, std::string local_name) {
  auto made = std::make_shared<TestTool>(std::move(name));
  made->origin_ = ToolOrigin{"servers", "box", std::move(local_name)};
  return made;
}

// What the model is told of, each tool with its description.
std::vector<std::string> told(const ToolSet& tools) {
  std::vector<std::string> all;
  for (const Json& spec : tools.catalog().specs()) {
    all.push_back(std::string(*spec["name"].text()) + ": " +
                  std::string(spec["description"].text()->substr(0, 10)));
  }
  return all;
}

TEST(ToolSet, HandsANameOnWhenItsOwnerGoes) {
  ToolSet tools;
  const auto first = ToolSet::new_scope();
  const auto second = ToolSet::new_scope();
  tools.offer(first, {plain("Read", "first"), plain("Grep", "first")});
  tools.offer(second, {plain("Read", "second"), plain("Ls", "second")});
  EXPECT_THAT(told(tools), ElementsAre("Read: first", "Grep: first", "Ls: second"));

  // Another offer of the same scope neither loses the name nor its place.
  tools.offer(first, {plain("Edit", "newer"), plain("Read", "newer")});
  // "Read" goes back to the front of its queue, before the second scope's offer. "Grep" has no
  // offers left and vanishes, while "Edit" is a new name and comes after "Ls".
  EXPECT_THAT(told(tools), ElementsAre("Read: newer", "Ls: second", "Edit: newer"));

  tools.offer(first, {});
  // The second scope's "Read" has waited in the queue since its offer, and moves up without being
  // offered again.
  EXPECT_THAT(told(tools), ElementsAre("Read: second", "Ls: second"));
  tools.offer(second, {});
  EXPECT_THAT(told(tools), IsEmpty());
}

TEST(ToolSet, KnowsWhatAnOldNameMayHaveMeant) {
  const ToolCatalog catalog({tool("mcp__box__run--0123abcd"), tool("mcp__box__run--4567cdef"),
                             tool("mcp__box__run--fast"), tool("run--0123abcd")});
  // A call needs the exact name; only the lookup is lenient about a missing suffix.
  EXPECT_EQ(catalog.find("mcp__box__run"), nullptr);
  const auto found = [&](const char* name) {
    std::string names;
    // An answer must be structured even when nothing matches, as the last check here expects an
    // empty list and not an error.
    const Json answer = *catalog.look_up({{"names", JsonArray{name}}}).structured;
    for (const Json& it : *answer["tools"].array()) names += std::string(*it["name"].text()) + " ";
    return names;
  };
  // Only endings of eight hex digits count as left out: "--fast" is none, and "run--0123abcd" has
  // another name before its ending.
  EXPECT_EQ(found("mcp__box__run"), "mcp__box__run--0123abcd mcp__box__run--4567cdef ");
  // Else a call for one that is gone would go to another.
  EXPECT_EQ(found("mcp__box__run--89abcdef"), "");
}

TEST(ToolSet, RefusesWhatWouldHideAnotherTool) {
  ToolSet tools;
  tools.offer(7, {plain("Read"), of_server("box_get", "get")});
  // Four of the six are refused. "Read" has an origin here and none in scope 7, and "GET" is
  // another local name than "get". The first "Twice" is taken, and so is "box_get " with its
  // trailing blank, which is a name of its own.
  EXPECT_THAT(
      tools.offer(8, {tool("GetToolSpec"), tool("Twice"), tool("Twice"), of_server("Read", "read"),
                      of_server("box_get", "GET"), of_server("box_get ", "get")}),
      ElementsAre(R"(tool name "GetToolSpec" is reserved for deferred dispatch)",
                  R"(duplicate tool name "Twice" in registration batch)",
                  R"(tool "Read" conflicts with the registration in scope 7)",
                  R"(tool "box_get" conflicts with the registration in scope 7)"));
  EXPECT_NE(tools.catalog().find("Twice"), nullptr);
  // The same origin as in scope 7, so this offer queues up behind that one instead of being
  // refused.
  EXPECT_THAT(tools.offer(9, {of_server("box_get", "get")}), IsEmpty());
}

TEST(ToolCatalog, ListsDeferredToolsUntilThereAreTooMany) {
  std::vector<ToolSet::Tool> tools = {tool("mcp__git__log", "Shows commits.\nWith options."),
                                      plain("Write"), tool("Read")};
  const ToolCatalog few(tools);
  // "Write", then the two tools for deferred dispatch. The deferred tools appear only in the
  // description of the lookup, each with the first line of its own.
  ASSERT_EQ(few.specs().size(), 3u);
  EXPECT_EQ(few.specs()[0]["name"], "Write");
  EXPECT_EQ(few.specs()[1]["description"],
            "Load the full JSON input schema for one or more deferred tools before calling them "
            "via CallDeferredTool.\nAvailable deferred tools:\n"
            "- mcp__git__log: Shows commits.\n- Read: For tests.");
  EXPECT_EQ(few.specs()[2]["name"], "CallDeferredTool");

  // Adds 94 tools to the three, for 97 with 96 deferred. Spread over 14 letters, 94 is 6 * 14 +
  // 10, so "a" to "j" get seven each and "k" to "n" six.
  for (int at = 0; tools.size() < 97; ++at) {
    tools.push_back(tool(fill_in("mcp_{}_x{}", std::string(1, char('a' + at % 14)), at)));
  }
  // Takes the place of "mcp_a_x0". That leaves "a" with six tools, so it is listed after "j", and
  // makes "mcp_a_x14" the first of its examples.
  tools[3] = tool("mcp_" + std::string(65, 'z') + "_get");
  const ToolCatalog many(tools);
  const std::string text(*many.specs()[1]["description"].text());
  EXPECT_THAT(text, HasSubstr("(96 deferred).\nNamespaces: b (7), c (7), d (7), e (7), f (7), g "
                              "(7), h (7), i (7), j (7), a (6), k (6), l (6), +5 more; search by "
                              "query.\nCommon tools / examples: Read, mcp__git__log, mcp_a_x14, "));
  EXPECT_EQ(many.specs()[1]["strict"], false);
  EXPECT_TRUE(many.specs()[1]["parameters"]["required"].is_null());
}

TEST(ToolCatalog, FindsToolsByNameAndByWhatTheyDo) {
  const ToolCatalog catalog({tool("mcp__GitHub__create_issue", "Öffnet ein Ticket."),
                             tool("mcp__GitHub__list", "Lists issues."),
                             tool("memory_search", "Finds what was said."), plain("Read")});
  const auto found = [&](const Json& arguments) {
    const ToolOutput output = catalog.look_up(arguments);
    // An error comes back as its text, so that the table can hold it beside the names. Otherwise
    // each tool found ends in a blank, and each missing name starts with a dash.
    if (output.is_error) return output.text;
    std::string names;
    for (const Json& it : *(*output.structured)["tools"].array()) {
      names.append(*it["name"].text()).append(" ");
    }
    for (const Json& it : *(*output.structured)["missing"].array())
      names += "-" + std::string(*it.text());
    return names;
  };
  // Names that aren't strings are passed over, as the 7 is, and a plain tool can be looked up by
  // name though a query doesn't find it. All words of a query must occur, in name or description,
  // whatever their case: "issue" is in the name of one tool and in the description of the other.
  // The wide space parts words too. A namespace must match in case. Empty names or an empty query
  // don't count beside a filled argument, but alone they give an error.
  const struct {
    Json arguments;
    const char* found;
  } kCases[] = {
      {{{"names", JsonArray{"Read", 7, "nope"}}}, "Read -nope"},
      {{{"name", "memory_search"}, {"query", ""}}, "memory_search "},
      {{{"query", " ISSUE\u2003github "}}, "mcp__GitHub__create_issue mcp__GitHub__list "},
      {{{"query", "öFFNET"}}, "mcp__GitHub__create_issue "},
      {{{"query", "for tests"}}, ""},  // the model knows that one
      {{{"namespace", "GitHub"}, {"query", "lists"}}, "mcp__GitHub__list "},
      {{{"namespace", "github"}}, ""},
      {{{"names", JsonArray()}, {"query", " "}}, "GetToolSpec: query must be a nonempty string."},
      {{{"namespace", nullptr}}, "GetToolSpec: namespace must be a nonempty string."},
      {JsonObject(), "GetToolSpec requires names, query, or namespace."},
  };
  for (const auto& it : kCases)
    EXPECT_EQ(found(it.arguments), it.found) << write_json(it.arguments);
}

}  // namespace
}  // namespace brask
