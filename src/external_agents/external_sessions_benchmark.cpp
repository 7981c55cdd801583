// How long the application waits until a turn of an agent is accepted.
#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "external_agents/external_sessions.h"
#include "sessions/store/session_turns.h"
#include "sessions/store/turn_files.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A chat with a long history, whose agent is never there.
struct LongChat {
  // The history is written straight into the chat's directory, so no agent has to answer it. Each
  // turn has a question of 200 letters and an answer of 4000; a count of 5000 thus makes about 20
  // MB of answers.
  explicit LongChat(std::uint64_t count) {
    fs::create_directories(*scope.workspace_path);
    sessions.create({.client_id = "stub", .scope = scope, .id = "chat"});
    const fs::path directory = store.find_directory("chat", scope).value();
    DialogTurnData turn{.session_id = "chat", .agent_type = "acp:stub"};
    turn.user_message.content = std::string(200, 'q');
    turn.model_rounds = {{.text_items = {{.id = "text", .content = std::string(4000, 'a')}}}};
    turn.status = TurnStatus::completed;
    for (std::uint64_t index = 0; index < count; ++index) {
      turn.turn_id = "old" + std::to_string(index);
      turn.turn_index = index;
      // Index 0 gets the time 1, so times rise with the index and none is 0.
      turn.timestamp = turn.start_time = index + 1;
      write_session_turn(directory, turn);
    }
    turns.load_window("chat", scope, {});  // as when the user opens it
  }

  // The order matters: members are built from ones above them, and `sessions`, which keeps
  // references to many, comes last so that it's destroyed first.
  const TemporaryDirectory files;
  const SessionScope scope{.workspace_id = "w1", .workspace_path = files / "project"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionTurns turns{store};
  KernelJournalDirectory journals;
  Channel<std::string> idle;
  DaemonPermissionBroker permissions;
  UserQuestions questions;
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  ExternalSessions sessions{
      {.store = store,
       .turns = turns,
       .journals = journals,
       .idle = idle,
       .permissions = permissions,
       .questions = questions,
       .usage = usage,
       .events = EventBus(4096),
       .place = [this](const auto&, const auto&,
                       const auto&) { return WorkPlace{.root = *scope.workspace_path}; },
       .agents = {.launch = [](const AgentLaunch&) -> AgentTransport {
         // An accepted turn fails here, before there is any process whose speed would count.
         throw AgentFailure(AgentFault::configuration, "There is no such agent");
       }}}};
};

void BM_StartTurn(benchmark::State& state) {
  LongChat chat(static_cast<std::uint64_t>(state.range(0)));
  int turns = 0;
  for (auto _ : state) {
    const auto end = std::make_shared<WatchedTurn>();
    // Ids run new1, new2 and so on, because start() returns false for a turn that it has accepted
    // before.
    chat.sessions.start("chat", "stub", chat.scope,
                        {.turn_id = "new" + std::to_string(++turns),
                         .text = "go on",
                         .shown = "go on",
                         .blocks = {acp::TextContent{"go on"}},
                         .result = end});
    // The turn has to be over before the next one begins, or that would find the session busy.
    // This wait isn't measured.
    state.PauseTiming();
    wait_for(end->until([](const auto& result) { return result.has_value(); }));
    state.ResumeTiming();
  }
}
// The iterations are fixed, so that new turns add equally little to both histories. Time is taken
// by the clock, so waiting counts too.
BENCHMARK(BM_StartTurn)
    ->Arg(10)
    ->Arg(5000)
    ->Iterations(50)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
