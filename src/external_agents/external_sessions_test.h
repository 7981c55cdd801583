// ExternalSessionsTest: a chat with a stand-in for another program's agent.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>

#include "agent/workspace/local_workspace.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/test_file.h"
#include "external_agents/external_sessions.h"
#include "sessions/store/session_turns.h"

namespace brask {

// Stands in for the port that keeps track of file changes and writes each one down as a line of
// text. A new file with the text "one" gives "Write a.txt: - > one", where "-" means that there
// was no text to read. record() drops what it gets, so only changes seen through a watch show up
// in all.
struct RecordedChanges : FileMutationPort {
  struct Edit : Watch {
    Edit(RecordedChanges& changes, std::string tool) : changes(changes), tool(std::move(tool)) {}
    // emplace() keeps the first text of a path. If a tool names the same file again after writing
    // it, the text from before the write stays.
    void name(const std::string& path) override { before.emplace(path, read_file(path)); }
    std::optional<std::string> end(const std::vector<ToldEdit>& told) override {
      // The agent may have written the file by the time that it's named.
      for (const ToldEdit& it : told) before[it.path] = it.old_text;
      // The map is sorted by path, so the lines of one tool come in that order and not in the
      // order of naming.
      for (const auto& [path, text] : before) {
        changes.all.push_back(tool + ' ' + std::filesystem::path(path).filename().string() + ": " +
                              text.value_or("-") + " > " + read_file(path).value_or("-"));
        // The hook is emptied before it is called, so it runs for the first change only. It runs
        // while the turn still waits for the watch to end.
        if (changes.next) std::exchange(changes.next, nullptr)();
      }
      return std::nullopt;
    }
    // Only a reference, so the port has to outlive its watches. The fixture holds it for the whole
    // test.
    RecordedChanges& changes;
    const std::string tool;
    std::map<std::string, std::optional<std::string>> before;
  };
  void record(const TurnOfTool&, FileMutation) override {}
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override {
    return std::make_unique<Edit>(*this, by.tool);
  }
  std::vector<std::string> all;
  std::function<void()> next;  // called once
};

class ExternalSessionsTest : public testing::Test {
 protected:
  // The directories have to be there before an agent is launched. The chat that is created here
  // has the ids which the fields session and client begin with.
  ExternalSessionsTest() {
    std::filesystem::create_directories(scope.workspace_path.value());
    std::filesystem::create_directories(files / "agent");
    start();
    sessions->create({.client_id = "stub", .scope = scope, .id = "chat", .name = "Chat"});
  }

  // Again, as after a restart.
  void start() {
    // The old sessions go first, because their turns use the store and the stored turns that are
    // replaced below.
    sessions.reset();
    store.emplace(workspaces);
    stored_turns.emplace(*store);
    sessions.emplace(parts());
  }
  ExternalParts parts() {
    return {
        .store = *store,
        .turns = *stored_turns,
        .journals = journals,
        .idle = idle,
        .permissions = permissions,
        .questions = questions,
        .usage = usage,
        .events = events,
        .place =
            [this](const auto&, const auto&, const std::filesystem::path& scratch) {
              return WorkPlace{.root = has_project ? *scope.workspace_path : scratch.native()};
            },
        .agents =
            {.launch = [this](const AgentLaunch&) { return launch(); },
             .account =
                 [this](const AgentLaunch&) {
                   sleep_for(
                       Duration::zero());  // accounts are in a file, which others may have locked
                   return account;
                 }},
        .rules =
            [this](const auto&, const auto&) {
              // Reads rules at each call, so a test can change them while a turn is running.
              return AgentRules{{rules},
                                std::make_shared<LocalWorkspacePort>(*scope.workspace_path)};
            },
        .changes =
            [this](const auto&...) {
              // ExternalSessions::run() asks for the changes once the agent's session is open,
              // which makes this the place for before_prompt.
              if (before_prompt) std::exchange(before_prompt, nullptr)();
              return changes;
            },
        .said_of_commit = [](const auto&...) { return "others have edits"; },
        .context = {[this](const auto&, const auto&, const auto&) -> std::optional<std::string> {
          // Asked only for a first turn or one that carries the history, so before_sending also
          // shows whether a turn was one of these. Nothing is added to the prompt.
          if (before_sending) std::exchange(before_sending, nullptr)();
          return std::nullopt;
        }}};
  }

  AgentTransport launch() {
    if (before_launch) std::exchange(before_launch, nullptr)();
    std::vector<std::string> all{test_file("stand_ins/agent/agent.py"), "--sessions",
                                 files / "agent", "--diary", files / "diary"};
    // Read at each launch, so new options reach the next agent that is started and not the one at
    // work.
    all.insert(all.end(), options.begin(), options.end());
    Child child({.program = "python3",
                 .arguments = std::move(all),
                 .pipe_input = true,
                 .pipe_output = true,
                 .pipe_errors = true});
    // Taken while the child is still here, as it moves into the transport below.
    agent = child.id();
    // Crosswise: what the child writes is what we read.
    Descriptor input = std::move(child.output);
    Descriptor output = std::move(child.input);
    return {.input = std::move(input),
            .output = std::move(output),
            .program = std::move(child),
            .server = {},
            .is_antigravity = is_antigravity,
            .account = account};
  }

  std::shared_ptr<WatchedTurn> begin(const std::string& turn, const std::string& text) {
    return begin(*sessions, turn, text);
  }
  std::shared_ptr<WatchedTurn> begin(ExternalSessions& there, const std::string& turn,
                                     const std::string& text) {
    const auto result = std::make_shared<WatchedTurn>();
    AgentPrompt prompt{.turn_id = turn,
                       .text = text,
                       .shown = text,
                       .blocks = {acp::TextContent{text}},
                       .result = result};
    // A turn that was already taken gives false and fails the test here. A failure thrown by
    // start() goes on to the caller.
    EXPECT_TRUE(there.start(session, client, scope, std::move(prompt)));
    return result;
  }
  // Waits for the end of the turn and gives it as one string, such as "completed: Done". After a
  // failure the text is that of the failure.
  static std::string end(const std::shared_ptr<WatchedTurn>& turn) {
    const auto is_over = [](const auto& result) { return result.has_value(); };
    const TurnResult result = *wait_for(turn->until(is_over));
    // In the order of TurnResult::End, whose value is the index.
    constexpr std::array kEnds{"completed", "failed", "cancelled"};
    return std::string(kEnds[static_cast<std::size_t>(result.end)]) + ": " + result.text;
  }
  // Counts the ids up as t1, t2 and so on. A test that also chooses ids itself must keep clear of
  // these.
  std::string ask(const std::string& text) {
    return end(begin("t" + std::to_string(++turns), text));
  }

  // Each stored turn as "what was said > status: answer".
  std::vector<std::string> history() {
    std::vector<std::string> all;
    // Reads "chat" whatever the field session says. The texts of a turn are joined with nothing
    // between them, so "Hello" and "Done" give "HelloDone".
    for (const DialogTurnData& turn : stored_turns->load_whole("chat", scope)) {
      std::string answer;
      for (const auto& round : turn.model_rounds) {
        for (const auto& item : round.text_items) answer += item.content;
      }
      all.push_back(turn.user_message.content + " > " + std::string(to_word(turn.status)) + ": " +
                    answer);
    }
    return all;
  }
  SessionMetadata metadata() { return store->find_metadata("chat", scope).value(); }
  // The methods that agents were asked for, one on each line, or nothing if there is no diary yet.
  std::string asked_of_agent() { return read_file(files / "diary").value_or(""); }
  void forget_diary() { std::filesystem::remove(files / "diary"); }
  // Finds the method anywhere in the diary, so an earlier call counts too. Forget the diary first,
  // or look for the method twice in a row. There is no time limit.
  void wait_until_asked(const std::string& method) {
    while (asked_of_agent().find(method) == std::string::npos)
      sleep_for(std::chrono::milliseconds(5));
  }

  // Declared first and so destroyed last, after all that has files in it.
  const TemporaryDirectory files;
  const SessionScope scope{.workspace_id = "w1", .workspace_path = files / "project"};
  const EventBus events{4096};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  KernelJournalDirectory journals;
  Channel<std::string> idle;
  DaemonPermissionBroker permissions;
  std::vector<PermissionRule> rules;
  UserQuestions questions;
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  const std::shared_ptr<RecordedChanges> changes = std::make_shared<RecordedChanges>();
  std::function<void()> before_launch;   // called once
  std::function<void()> before_prompt;   // called once, when the agent's session is open
  std::function<void()> before_sending;  // once, before a prompt that has to tell what was said
  std::vector<std::string> options;
  std::string session = "chat";
  std::string client = "stub";
  bool is_antigravity = false;
  bool has_project = true;
  std::optional<std::string> account;
  // launch() needn't run on the thread of the test, hence atomic.
  std::atomic<pid_t> agent = 0;  // the one that was started last
  int turns = 0;
  std::optional<SessionStore> store;
  std::optional<SessionTurns> stored_turns;
  // Declared last and so destroyed first, while the stores, hooks and brokers that its turns use
  // are still there.
  std::optional<ExternalSessions> sessions;
};

}  // namespace brask
