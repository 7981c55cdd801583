#include "external_agents/client/told_calls.h"

#include <gtest/gtest.h>

#include <string>

namespace brask {
namespace {

TEST(ToldCalls, AreKnownUntilTheyEndOrAreTooMany) {
  ToldCalls calls;
  const auto tell = [&](const std::string& id, const char* kind, Json members) {
    members.set("sessionUpdate", kind);
    members.set("toolCallId", id);
    calls.see(members);
  };
  const auto title = [&](const std::string& id) {  // for who asks by the id alone
    acp::PermissionRequest request{.session_id = "s", .tool_call = {.id = id}, .options = {}};
    calls.complete(request);
    return request.tool_call.title.value_or("");
  };
  const auto titles = [&] {
    acp::PermissionRequest request{
        .session_id = "s", .tool_call = {.id = "a", .title = "Go"}, .options = {}};
    calls.complete(request);
    return request.told().title.value_or("") + ", " + title("a");
  };
  tell("a", "tool_call", {{"title", "One"}});
  EXPECT_EQ(titles(), "One, One");
  calls.note_answer("a");
  EXPECT_EQ(titles(), ", One");
  tell("a", "tool_call", {{"title", "Two"}});
  EXPECT_EQ(titles(), "Two, Two");
  tell("a", "tool_call_update", {{"status", "failed"}});  // and may be tried again
  EXPECT_EQ(titles(), ", Two");
  tell("a", "tool_call_update", {{"status", "completed"}});
  EXPECT_EQ(titles(), ", ");

  const Json much = std::string(std::size_t{12} << 20, 'x');
  for (const char* id : {"1", "2", "3", "4"}) {
    tell(id, "tool_call", {{"title", id}, {"rawInput", much}});
  }
  EXPECT_EQ(title("1") + title("2") + title("3") + title("4"), "34");
}

}  // namespace
}  // namespace brask
