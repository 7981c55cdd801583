// ChatTest: a conversation with a scripted model, in a workspace of its own.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <vector>

#include "base/test_file.h"
#include "model_server.h"
#include "running_daemon.h"

namespace brask {

struct ChatTest : testing::Test {
  ModelServer model;
  TemporaryDirectory files;  // outlive the daemon
  std::optional<RunningDaemon> daemon;
  const std::filesystem::path workspace = files / "project";
  std::string session;
  int turns = 0;

  ChatTest() {
    std::filesystem::create_directories(workspace);
    start();
    use_model(128'000);
    const Json created = daemon->result(
        "create_session", {{"workspacePath", workspace.string()}, {"sessionName", "Chat"}});
    session = created["sessionId"].text().value();
  }

  void use_model(std::uint64_t context_window) {
    daemon->result("set_config",
                   {{"path", "ai.models"}, {"value", JsonArray{model.entry(context_window)}}});
  }

  // The agent "stub" of another program, which does what it's told.
  void add_stub_agent() {
    const Json agent = {{"command", "python3"},
                        {"args", JsonArray{test_file("stand_ins/agent/agent.py"), "--sessions",
                                           files.path().string()}}};
    daemon->result("set_config", {{"path", "acp_clients"}, {"value", {{"stub", agent}}}});
  }

  // Again, after it has died.
  void start() { daemon.emplace(places()); }
  std::map<std::string, std::string> places() const {
    return {{"BRASK_DATA_DIR", files / "data"}, {"BRASK_HOME_DIR", files / "home"}};
  }

  std::string ask(const std::string& text) {
    const std::string turn = "turn-" + std::to_string(++turns);
    const Json started =
        daemon->result("start_dialog_turn", {{"sessionId", session},
                                             {"turnId", turn},
                                             {"userInput", text},
                                             {"workspacePath", workspace.string()}});
    EXPECT_EQ(started["message"], "Dialog turn started (brask-kernel)");
    return turn;
  }

  // What the session's own next turn says that completes; agents that help it have turns as well.
  Json final_text() {
    for (;;) {
      const Json end = daemon->event("agentic://dialog-turn-completed");
      if (end["sessionId"] == session) return end["finalText"];
    }
  }

  // Doesn't wait for the answer: what follows may be told before it.
  void allow(const std::string& call) {
    daemon->call("confirm_tool_execution", {{"toolCallId", call}});
  }

  // Of all sessions that have one.
  void spoil_permission_mode() {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(files.path())) {
      if (entry.path().filename() != "state.json") continue;
      std::ofstream(entry.path()) << R"({"config": {"permission_mode": 3}})";
    }
  }

  void write(const std::string& name, const std::string& text) {
    std::ofstream(workspace / name) << text;
  }

  // The messages of a request to the model, as "role: text".
  static std::vector<std::string> messages(const ServedRequest& request) {
    std::vector<std::string> all;
    const Json body = request.body();
    for (const Json& message : *body["messages"].array()) {
      all.push_back(std::string(message["role"].text().value_or("")) + ": " +
                    std::string(message["content"].text().value_or("")));
    }
    return all;
  }

  // All text that the application would show for a turn, until its last event.
  std::string shown_until(std::string_view last) {
    std::string shown;
    for (;;) {
      const Json event = daemon->next_event();
      const auto name = event["event"].text();
      const Json& payload = event["payload"];
      if (name == "agentic://text-chunk") shown += payload["text"].text().value_or("");
      if (name == "agentic://model-round-attempt-superseded") shown.clear();
      if (name == last) return shown;
    }
  }
};

}  // namespace brask
