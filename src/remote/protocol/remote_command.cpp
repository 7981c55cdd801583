/*
 * Turns the text of a remote command into its name and checked members, and writes commands
 * addressed to a device. A table has one row for each command, with the reader and the rule of
 * each member, and one pair of functions applies it to both forms of input: an object tagged with
 * "cmd", or an array that begins with the name. The name is found first, since it picks the row by
 * which the rest is read. One command, read_stream, leaves the table and is read as a record of
 * its own. Faults are reported through the input being read.
 */
#include "remote/protocol/remote_command.h"

#include <algorithm>
#include <set>
#include <vector>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "chat/queues/dialog_queue_records.h"
#include "remote/protocol/stream_records.h"

namespace brask {

// It reads itself in a way of its own, beside its declaration.
extern template struct RecordCode<DialogQueueRequest>;

namespace {

enum class RemotePermissionMode { ask, automatic, full_access };
// The words stand in the order of the enumerators, so "auto" is `automatic`. A change to one list
// needs the same change in the other.
constexpr auto words(RemotePermissionMode) { return std::array{"ask", "auto", "full_access"}; }

struct RemoteImageContext {
  std::string id;
  std::optional<std::string> image_path;
  std::optional<std::string> data_url;
  std::string mime_type;
  Json metadata;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("image_path", it.image_path, required_in_array);
    f("data_url", it.data_url, required_in_array);
    f("mime_type", it.mime_type, required);
    f("metadata", it.metadata, required_in_array);
  }
};

struct ImageAttachment {
  std::string name;
  std::string data_url;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("data_url", it.data_url, required);
  }
};

struct RemoteControlClient {
  std::string id;
  std::string name;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
  }
};

struct RemoteSessionAttachment {
  std::string attachment_id;
  std::string name;
  std::string content_base64;

  static void fields(auto& f, auto& it) {
    f("attachment_id", it.attachment_id, required);
    f("name", it.name, required);
    f("content_base64", it.content_base64, required);
  }
};

// addressed_command writes this key and read_object looks for it, so both ends depend on the same
// spelling.
constexpr std::string_view kForDevice = "for_device";

// Reads a value of that type as it is.
template <class T>
Json read_as(JsonInput& in) {
  ValueOutput out;
  JsonForm<T>::write(out, JsonForm<T>::read(in));
  return out.take();
}

Json read_queue_request(JsonInput& in) {
  Json request = in.value();
  try {
    // Decoded only to see whether it can be; the result is dropped, and the request is passed on
    // as it came.
    from_json<DialogQueueRequest>(request);
  } catch (const JsonError& error) {
    // The inner error arose from a separate value, so its fault is raised again through the input
    // of the whole command.
    in.fail(error.fault);
  }
  return request;
}

using Read = Json (*)(JsonInput&);
// Plain function pointers, so that rows can name a reader without knowing its type. All of them
// have the signature of `Read`, as a reader for a new type must.
constexpr Read kText = read_as<std::string>;
constexpr Read kFlag = read_as<bool>;
constexpr Read kNumber = read_as<std::uint64_t>;
constexpr Read kAny = read_as<Json>;
constexpr Read kObject = read_as<std::map<std::string, Json>>;
constexpr Read kAttachments = read_as<std::vector<ImageAttachment>>;
constexpr Read kImages = read_as<std::vector<RemoteImageContext>>;

// The two forms differ in what may be missing: an object needs just the `needed` members, an array
// the `nullable` ones as well. A null for a `needed` or `defaulted` member goes to its reader,
// which decides whether it will do.
enum class Rule {
  needed,
  nullable,   // may be missing or null, though not missing from an array
  optional,   // may be missing or null
  defaulted,  // may be missing
};
using enum Rule;

struct Member {
  std::string_view name;
  Read read;
  // A member listed without a rule is needed, so {"path", kText} can't be left out.
  Rule rule = needed;
};

// The order of the members is their order in the array form. Putting a new one in the middle would
// shift those behind it for senders that use arrays.
struct Row {
  std::string_view name;
  std::vector<Member> members = {};
};

// In the order in which errors name them.
const std::vector<Row>& rows() {
  static const std::vector<Row> kRows = {
      {"dialog_queue", {{"request", read_queue_request}}},
      {"get_session_key", {{"session_id", kText}}},
      {"read_stream"},  // a record of its own
      {"unsubscribe_stream", {{"stream_id", kText}, {"subscription_id", kText, optional}}},
      {"get_workspace_info"},
      {"get_workspace_icon", {{"workspace_id", kText}}},
      {"set_workspace_icon", {{"workspace_id", kText}}},
      {"list_recent_workspaces"},
      {"set_workspace",
       {{"workspace_id", kText, optional},
        {"path", kText, defaulted},
        {"remote_connection_id", kText, optional},
        {"remote_ssh_host", kText, optional}}},
      {"list_assistants"},
      {"set_assistant", {{"workspace_id", kText, optional}, {"path", kText, defaulted}}},
      {"list_sessions",
       {{"workspace_id", kText, optional},
        {"workspace_path", kText, nullable},
        {"remote_connection_id", kText, optional},
        {"remote_ssh_host", kText, optional},
        {"limit", kNumber, nullable},
        {"offset", kNumber, nullable},
        {"query", kText, nullable}}},
      {"create_session",
       {{"workspace_id", kText, optional},
        {"agent_type", kText, nullable},
        {"session_name", kText, nullable},
        {"workspace_path", kText, nullable},
        {"remote_connection_id", kText, optional},
        {"remote_ssh_host", kText, optional}}},
      {"get_model_catalog",
       {{"session_id", kText, nullable},
        {"prepare_model_write", kFlag, defaulted},
        {"model_write_fence", kText, optional}}},
      {"set_session_model",
       {{"session_id", kText},
        {"model_id", kText},
        {"reasoning_preset", kText, optional},
        {"model_write_token", kText, optional}}},
      {"set_model_defaults",
       {{"primary", kText, optional},
        {"fast", kText, optional},
        {"image_understanding", kText, optional}}},
      {"update_session_title", {{"session_id", kText}, {"title", kText}}},
      {"get_session_messages",
       {{"session_id", kText},
        {"limit", kNumber, nullable},
        {"before_message_id", kText, nullable}}},
      {"send_message",
       {{"session_id", kText},
        {"content", kText},
        {"display_content", kText, optional},
        {"turn_id", kText, optional},
        {"agent_type", kText, nullable},
        {"images", kAttachments, nullable},
        {"image_contexts", kImages, nullable}}},
      {"build_plan",
       {{"session_id", kText},
        {"plan_file_path", kText},
        {"plan_name", kText, optional},
        {"agent_type", kText, optional}}},
      {"steer_turn",
       {{"session_id", kText},
        {"turn_id", kText},
        {"content", kText},
        {"display_content", kText, optional},
        {"images", kAttachments, optional},
        {"image_contexts", kImages, optional},
        {"metadata", kObject, defaulted}}},
      {"cancel_task", {{"session_id", kText}, {"turn_id", kText, nullable}}},
      {"delete_session", {{"session_id", kText}}},
      {"rollback_session_to_turn",
       {{"session_id", kText},
        {"target_turn_id", kText},
        {"expected_storage_turn_index", kNumber, optional}}},
      {"cancel_tool", {{"tool_id", kText}, {"reason", kText, nullable}}},
      {"confirm_tool", {{"tool_id", kText}, {"updated_input", kAny, optional}}},
      {"reject_tool", {{"tool_id", kText}, {"reason", kText, nullable}}},
      {"get_permission_mode"},
      {"set_permission_mode", {{"mode", read_as<RemotePermissionMode>}}},
      {"start_question_interaction", {{"session_id", kText}, {"tool_id", kText}}},
      {"answer_question", {{"tool_id", kText}, {"answers", kAny}}},
      {"poll_session",
       {{"session_id", kText},
        {"since_version", kNumber},
        {"known_msg_count", kNumber},
        {"known_model_catalog_version", kNumber, nullable}}},
      {"store_session_attachment",
       {{"session_id", kText}, {"attachment", read_as<RemoteSessionAttachment>}}},
      {"read_file", {{"path", kText}, {"session_id", kText, nullable}}},
      {"read_file_chunk",
       {{"path", kText},
        {"session_id", kText, nullable},
        {"workspace_id", kText, optional},
        {"workspace_path", kText, optional},
        {"remote_connection_id", kText, optional},
        {"offset", kNumber},
        {"limit", kNumber}}},
      {"get_file_info",
       {{"path", kText},
        {"session_id", kText, nullable},
        {"workspace_id", kText, optional},
        {"workspace_path", kText, optional},
        {"remote_connection_id", kText, optional}}},
      {"provision_peer_device",
       {{"device_id", kText}, {"device_name", kText}, {"request_id", kText}}},
      {"ping", {{"client", read_as<RemoteControlClient>, optional}}},
      {"send_session_to_device",
       {{"session_data", kText}, {"session_id", kText}, {"session_name", kText, nullable}}},
      {"execute_on_device",
       {{"session_id", kText, nullable},
        {"content", kText},
        {"agent_type", kText, nullable},
        {"workspace_path", kText, nullable}}},
      {"device_query_info"},
      {"create_workspace", {{"path", kText}}},
      {"host_invoke", {{"command", kText}, {"args", kAny, defaulted}}},
      {"device_event", {{"event", kText}, {"payload", kAny, defaulted}}}};
  return kRows;
}

const Row& row_of(JsonInput& in, const Json& name) {
  // The name may have been read ahead of the input's position, so what kind of value it is comes
  // from an input over the name itself.
  if (!name.text()) fail_type(in, ValueInput(name).next(), "variant identifier");
  // The comparison is exact: "Ping" is not "ping".
  const auto row = std::ranges::find(rows(), *name.text(), &Row::name);
  if (row != rows().end()) return *row;
  // The error lists all known commands, so a new row also changes its text.
  std::vector<std::string_view> names;
  for (const Row& known : rows()) names.push_back(known.name);
  fail_unknown(in, "variant", *name.text(), names);
}

Json read_member(JsonInput& in, const Member& member) {
  // A null is taken here only where the rule allows it, and the member is then set to null, not
  // left out. For the other rules the null stays in the input for the reader.
  const bool may_be_null = member.rule == nullable || member.rule == optional;
  return may_be_null && in.take_null() ? Json() : member.read(in);
}

// "send_message" in errors about arrays: "SendMessage".
std::string type_of(const Row& row) {
  // With "send_message", the "s" at 0 and the "m" behind the underscore become capitals, and the
  // underscore is dropped.
  std::string type;
  for (std::size_t at = 0; at < row.name.size(); ++at) {
    if (row.name[at] == '_') continue;
    const bool begins = at == 0 || row.name[at - 1] == '_';
    type += begins ? to_upper(row.name[at]) : row.name[at];
  }
  return type;
}

// Members may come in any order, and those the row doesn't list are skipped, so a newer sender can
// add some without being refused.
Json read_object(JsonInput& in, const Row& row, std::optional<std::string>& for_device) {
  JsonObject members;
  std::set<std::string_view> seen;
  while (const auto name = in.next_member()) {
    const auto member = std::ranges::find(row.members, *name, &Member::name);
    // "cmd" is in no row but still may not occur twice, so it is handled by name. An unknown
    // member gives an empty view and isn't tracked. The views kept in `seen` are of the literal
    // and of the row's names, not of `name`, which is gone after each round.
    const std::string_view known = *name == "cmd"                ? "cmd"
                                   : member == row.members.end() ? ""
                                                                 : member->name;
    if (!known.empty() && !seen.insert(known).second) fail_duplicate(in, known);
    // No row lists this one, since it says who is to act and not what to do. It goes to the
    // command itself and stays out of the members.
    if (*name == kForDevice) {
      for_device = in.value().text();
    } else if (member == row.members.end()) {
      // "cmd" ends up here too: its value was already used to find the row.
      in.skip();
    } else {
      members.set(member->name, read_member(in, *member));
    }
  }
  // What is missing can be told only after the whole object was read. If several are, the error
  // names the first in the row's order.
  for (const Member& member : row.members) {
    if (member.rule == needed && !seen.contains(member.name)) fail_missing(in, member.name);
  }
  return members;
}

// The name was taken from the array before this, so member 0 is the array's second item.
Json read_array(JsonInput& in, const Row& row) {
  JsonObject members;
  bool has_ended = false;
  for (std::size_t at = 0; at < row.members.size(); ++at) {
    const Member& member = row.members[at];
    // Once the array has ended, next_item isn't called again, but the loop goes on, because each
    // remaining member must be one that may be missing.
    has_ended = has_ended || !in.next_item();
    if (!has_ended) {
      members.set(member.name, read_member(in, member));
    } else if (member.rule == needed || member.rule == nullable) {
      fail_too_short(in, at, "variant RemoteCommand::" + type_of(row), row.members.size());
    }
  }
  // All members were filled, so one more item is too many. If the array ended earlier, there is
  // nothing left to ask for.
  if (!has_ended && in.next_item()) fail_too_long(in, row.members.size());
  return members;
}

}  // namespace

RemoteCommand parse_remote_command(std::string_view text) {
  TextInput in(text);
  const auto found = in.next();
  std::optional<Json> name;
  if (found.kind == Json::Kind::object) {
    // Looks ahead without moving on, so "cmd" may stand anywhere in the object, and read_object
    // still meets all members from the first.
    name = in.ahead("cmd");
  } else if (found.kind != Json::Kind::array) {
    fail_type(in, found, "internally tagged enum RemoteCommand");
  } else if (in.next_item()) {
    // In an array the name is used up here. An empty array gives no name and fails below like an
    // object without "cmd".
    name = in.value();
  }
  if (!name) fail_missing(in, "cmd");
  const Row& row = row_of(in, *name);
  // The name is copied from the row, so the command doesn't depend on `text` staying alive.
  RemoteCommand command{std::string(row.name)};
  if (row.name == "read_stream") {
    if (found.kind == Json::Kind::array) {
      in.fail("invalid type: sequence, expected struct variant RemoteCommand::ReadStream");
    }
    // This reads `text` again from its start with the record's own rules, so the half-read `in` is
    // simply left behind.
    command.members = to_json(parse_record<StreamReadRequest>(text));
    return command;
  }
  command.members = found.kind == Json::Kind::object ? read_object(in, row, command.for_device)
                                                     : read_array(in, row);
  // Checked last, when the whole object or array has been read, so a fault inside the command is
  // reported before anything behind it.
  in.end();
  return command;
}

std::string addressed_command(Json command, std::string_view device_id) {
  // {"cmd": "ping"} for "d2" also gets "for_device": "d2", which parse_remote_command gives back
  // as for_device. A value that isn't an object has no place for it and is written as it is. The
  // command is taken by value, so the caller's own isn't changed.
  if (command.object()) command.set(kForDevice, device_id);
  return write_json(command);
}

}  // namespace brask
