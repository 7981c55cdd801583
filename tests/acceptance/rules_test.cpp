// What the user keeps from his agents, whoever speaks with them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "machine.h"
#include "model_server.h"
#include "phones/test_phones.h"

namespace brask {
namespace {

// A project with an agent, which its owner reaches in his window, by his phone and from his other
// machine, and a colleague in a room.
struct RulesTest : testing::Test {
  // Two relays: the first connects the owner's machines, the second one the room. They are
  // declared before home and the colleague, so they outlive both.
  const TestRelay relay, room_relay{"room_relay/room_relay.py"};
  ModelServer model;
  Machine home{relay, 'a'};
  const std::filesystem::path project = home.files / "project";
  TestPhones phones;
  RunningDaemon colleague;
  Json workspace, chat, room, agent;

  RulesTest() {
    home.sign_in();
    set("ai.models", JsonArray{model.entry()});
    std::filesystem::create_directory(project);
    workspace = ask_home("open_workspace", {{"path", project.string()}})["id"];
    chat = ask_home("create_session", {{"workspacePath", project.string()}})["sessionId"];

    ask_home("mobile_gateway_configure", {{"enabled", true}, {"lanPort", 0}});
    phones("phone", "pair", {{"uri", ask_home("mobile_gateway_create_pairing_qr")["qrUri"]}});

    room = ask_home("collab_create_room",
                    {{"name", "Garden"}, {"relayUrls", JsonArray{room_relay.url()}}})["roomId"];
    const Json mounted = ask_home("collab_mount_agent", {{"roomId", room},
                                                         {"assistantId", "gardener"},
                                                         {"displayName", "Gardener"},
                                                         {"workspaceId", workspace}});
    // The same form as in the rooms: the first eight characters of the device id, a colon and the
    // assistant's id.
    agent = std::string(*mounted["localDeviceId"].text()).substr(0, 8) + ":gardener";
    colleague.result(
        "collab_join_room",
        {{"inviteUri", ask_home("collab_create_invite", {{"roomId", room}})["inviteUri"]},
         {"displayName", "Bob"}});
    // The owner and his colleague make two. The colleague has to see that himself before he can
    // speak to the agent.
    while (colleague.result("collab_get_room", {{"roomId", room}})["summary"]["memberCount"] != 2) {
      sleep_for(std::chrono::milliseconds(50));
    }
  }

  Json ask_home(const std::string& command, const Json& params = {}) {
    return home.daemon->result(command, params);
  }
  void set(const char* path, const Json& value) {
    ask_home("set_config", {{"path", path}, {"value", value}});
  }

  void speak_in_window(const Json& text) {
    ask_home("start_dialog_turn",
             {{"sessionId", chat}, {"workspacePath", project.string()}, {"userInput", text}});
  }
  // Starts one turn in the way of that person. The first three end up in the same chat, the
  // colleague in the room. Any other name does nothing.
  void speak(const std::string& who) {
    if (who == "owner") speak_in_window("Look");
    if (who == "phone") {
      phones.call("phone", "mobile.chat.send",
                  {{"assistantId", ""}, {"sessionId", chat}, {"content", "Look"}});
    }
    if (who == "laptop") {
      relay("tell",
            {{"to", home.id}, {"command", {{"cmd", "execute_on_device"}, {"content", "Look"}}}});
      // The daemon only reports what the other machine wants. It is the window that starts the
      // turn, so the test does its part here.
      speak_in_window(home.daemon->event("account://execute-on-device")["content"]);
    }
    if (who == "colleague") {
      colleague.result("collab_send_message", {{"roomId", room},
                                               {"bodyMarkdown", "Look"},
                                               {"mentions", JsonArray{{{"roomAgentId", agent}}}}});
    }
  }
};

TEST_F(RulesTest, HoldWhoeverAsks) {
  // A file each, and what the owner, his phone, his other machine and the colleague get to see of
  // it: all, nothing, or nothing as long as the owner doesn't allow it.
  const std::map<std::string, std::string> files = {
      {"open", "yyyy"},        {"denied", "nnnn"},     {"asked", "???n"},
      {"denied_here", "nnnn"}, {"asked_here", "???n"}, {"denied_in_chat", "nnnn"}};
  const auto rule = [](const char* file, const char* effect) {
    return Json{{"action", "Read"}, {"resource", file}, {"effect", effect}};
  };
  set("tool_permissions.policy.rules",
      JsonArray{rule("denied", "deny"), rule("asked", "ask"), rule("denied_in_chat", "ask")});
  ask_home("save_project_permission_rules",
           {{"workspaceId", workspace},
            {"rules", JsonArray{rule("denied_here", "deny"), rule("asked_here", "ask")}}});
  // The general rule for this file is to ask. The refusal given in the chat goes before it, so
  // that not even the owner is asked any more.
  ask_home("grant_session_permission", {{"sessionId", chat},
                                        {"toolName", "Read"},
                                        {"resourcePattern", "denied_in_chat"},
                                        {"allow", false}});
  // A text instead of a boolean must change nothing. Taken as a yes it would open "asked", taken
  // as a no it would close "open", and the table would fail either way.
  EXPECT_TRUE(ask_home("grant_session_permission",
                       {{"sessionId", chat}, {"toolName", "Read"}, {"allow", "false"}})
                  .is_null());
  std::vector<ScriptedCall> calls;
  for (const auto& [name, expected] : files) {
    // The full stop ends the name, so that a search for "text of denied." doesn't find "text of
    // denied_here.".
    std::ofstream(project / name) << "text of " << name << ".";
    calls.push_back({name, "Read", {{"path", name}}});
  }
  const std::string askers[] = {"owner", "phone", "laptop", "colleague"};
  for (std::size_t who = 0; who < std::size(askers); ++who) {
    // Makes the ids differ from round to round: "open0", then "open01", then "open012".
    for (ScriptedCall& call : calls) call.id += std::to_string(who);
    model.reply(tool_calls(calls));
    model.reply(text({"Done."}));
    speak(askers[who]);
    std::string asked;
    for (bool goes_on = true; goes_on;) {
      const Json event = home.daemon->next_event();
      const Json& payload = event["payload"];
      if (event["event"] == "agentic://tool-confirmation-required") {
        asked += write_json(payload["resources"]);
        // Each question is refused, so a file that was asked about stays unseen and the turn can
        // go on.
        home.daemon->call("reject_tool_execution", {{"requestId", payload["requestId"]}});
      }
      // A turn in the chat ends with the first event, one in the room when its agent is idle
      // again.
      goes_on = event["event"] != "agentic://dialog-turn-completed" &&
                !(event["event"] == "collab://agent-status" && payload["status"] == "idle");
    }
    // The first request was made before the tools ran. The files can be in the second one, with
    // the results.
    model.request();
    const std::string seen = model.request().bytes;
    for (const auto& [name, expected] : files) {
      const bool is_seen = seen.find("text of " + name + ".") != seen.npos;
      const bool is_asked = asked.find("\"" + name + "\"") != asked.npos;
      // Being seen counts before being asked about, so a file that is read in spite of the refusal
      // shows up as 'y' where '?' is expected.
      EXPECT_EQ(is_seen ? 'y' : is_asked ? '?' : 'n', expected[who]) << askers[who] << ": " << name;
    }
  }
}

}  // namespace
}  // namespace brask
