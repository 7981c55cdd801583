/*
 * Feeds remote commands as JSON text to parse_remote_command and compares what comes out. The
 * helper turns either outcome into one string, so a single table holds good commands next to bad
 * ones. A good command gives its name and the members that were kept; a bad one gives the exact
 * wording of its fault.
 */
#include "remote/protocol/remote_command.h"

#include <gmock/gmock.h>

namespace brask {
namespace {

// The command as it was understood, or what is wrong with it.
std::string read(std::string_view text) {
  // Only JsonError becomes text here; another exception would fail the test.
  try {
    const RemoteCommand command = parse_remote_command(text);
    // A command without members reads "ping {}", as an empty object is still written.
    return command.name + " " + write_json(command.members);
  } catch (const JsonError& error) {
    return error.fault;
  }
}

// The first cases show that unknown members are dropped, that a given null is kept, and that an
// array works too: its first element is the name and the others fill the fields in order.
TEST(RemoteCommand, IsCheckedWhetherThisHostDoesItOrNot) {
  // Members are expected in alphabetical order, whatever their order in the input: "after" comes
  // before "stream_id".
  const std::pair<const char*, const char*> cases[] = {
      {R"({"session_id":"s1","cmd":"get_session_key","more":[1]})",
       R"(get_session_key {"session_id":"s1"})"},
      {R"({"cmd":"host_invoke","command":"x"})", R"(host_invoke {"command":"x"})"},
      {R"({"cmd":"confirm_tool","tool_id":"t","updated_input":null})",
       R"(confirm_tool {"tool_id":"t","updated_input":null})"},
      {R"({"cmd":"read_stream","stream_id":"a","after":7,"subscribe":true})",
       R"(read_stream {"after":7,"stream_id":"a","subscribe":true})"},
      {R"(["get_session_key","s1"])", R"(get_session_key {"session_id":"s1"})"},
      {R"(["ping"])", "ping {}"},
      {R"({"cmd":"send_message","session_id":"s"})", "missing field `content`"},
      {R"({"cmd":"get_session_key","session_id":"a","session_id":"b"})",
       "duplicate field `session_id`"},
      {R"({"cmd":"ping","cmd":"ping"})", "duplicate field `cmd`"},
      {R"({"cmd":"read_file","path":null})", "invalid type: null, expected a string"},
      {R"({"cmd":"set_workspace","path":null})", "invalid type: null, expected a string"},
      {R"({"cmd":"poll_session","session_id":"a","since_version":-1})",
       "invalid value: integer `-1`, expected u64"},
      {R"({"cmd":"ping","client":{"id":"a"}})", "missing field `name`"},
      {R"({"cmd":"set_permission_mode","mode":"Auto"})",
       "unknown variant `Auto`, expected one of `ask`, `auto`, `full_access`"},
      {R"({"cmd":5})", "invalid type: integer `5`, expected variant identifier"},
      {"{}", "missing field `cmd`"},
      {"[]", "missing field `cmd`"},
      {"7", "invalid type: integer `7`, expected internally tagged enum RemoteCommand"},
      {R"(["send_message","s1","hi"])",
       "invalid length 4, expected struct variant RemoteCommand::SendMessage with 7 elements"},
      {R"(["get_workspace_info",1])", "invalid length 1, expected 0 elements in sequence"},
      {R"(["read_stream"])",
       "invalid type: sequence, expected struct variant RemoteCommand::ReadStream"},
      {R"({"cmd":"ping"} {})", "trailing characters"},
  };
  // A failed case prints its input, and the loop goes on to the others.
  for (const auto& [text, expected] : cases) EXPECT_EQ(read(text), expected) << text;
  // Names are case-sensitive: "ping" passes above, "Ping" does not. The fault lists the known
  // commands, of which only the start and the end are checked.
  EXPECT_THAT(read(R"({"cmd":"Ping"})"),
              testing::AllOf(testing::HasSubstr("unknown variant `Ping`, expected one of "
                                                "`dialog_queue`, `get_session_key`"),
                             testing::EndsWith("`host_invoke`, `device_event`")));
}

}  // namespace
}  // namespace brask
