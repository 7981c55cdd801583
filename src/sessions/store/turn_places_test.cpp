// Which turns a chat has, at which place, whoever stores them, and when.
#include <gtest/gtest.h>

#include "agent/history/session_tree.h"
#include "agent/turn/session_meta.h"
#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "models/wire/model_call.h"
#include "models/wire/wire_items.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/session_branch.h"
#include "sessions/store/session_store.h"
#include "sessions/store/turn_files.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
constexpr auto kRunning = TurnStatus::inprogress;

// A chat, the engine that runs its turns, and an application that stores them when it likes.
class Chat {
 public:
  Chat() {
    open();
    store->create_session({}, {.session_id = id}, events);
  }

  DialogTurnData turn(const std::string& name, std::uint64_t index = 0,
                      TurnStatus status = TurnStatus::completed) const {
    DialogTurnData turn{
        .turn_id = name, .turn_index = index, .session_id = id, .start_time = 1, .status = status};
    turn.user_message.content = "Say " + name;
    return turn;
  }
  void save(const std::string& name, std::uint64_t index) {
    turns->save(turn(name, index), {}, events);
  }
  void save_early(const std::string& name, std::uint64_t index) {
    turns->save(turn(name, index, kRunning), {}, events);
  }

  void say(const std::string& name) {
    tree().append(WireItem{ProviderKind::openai_chat,
                           wire_format(ProviderKind::openai_chat)
                               .user_message({{{"type", "input_text"}, {"text", "Say " + name}}}),
                           DisplayHint{"user", "Say"}},
                  name);
  }
  void begin(const std::string& name) {
    running = name;
    fs::remove(TurnReceipt::path(engine(), name));
    turns->begin(turn(name, 0, kRunning), tree(), {}, events);
    say(name);
  }
  void note_end(const std::string& name, TerminalStatus how = TerminalStatus::completed) {
    TurnReceipt::of(id, name, {how, "..."}).save(engine());
  }
  void end(const std::string& name, TerminalStatus how = TerminalStatus::completed) {
    note_end(name, how);
    turns->end(TurnReceipt::of(id, name, {how, "..."}), tree(), {}, events);
    running.clear();
  }
  void run(const std::string& name, TerminalStatus how = TerminalStatus::completed) {
    begin(name);
    end(name, how);
  }
  void compact(const std::string& name) {
    DialogTurnData compaction = turn(name, 0, kRunning);
    compaction.kind = DialogTurnKind::manual_compaction;
    turns->begin(compaction, tree(), {}, events);
    tree().append(CompactionCut{.summary = "S", .receipt = CompactionReceipt{.trigger = "manual"}},
                  name);
    end(name);
  }
  // The user takes back that turn and all later ones.
  void go_back(const std::string& name) {
    RetiredTurns retired;
    bool goes = false;
    for (const ViewTurn& it : read_session_turn_files(directory(), id)) {
      goes |= it.turn.turn_id == name;
      if (!goes) continue;
      retired.add(it.turn.turn_id);
      fs::remove(it.file);
    }
    write_json_file(RetiredTurns::path(directory() / id), retired);
    store->change_session(id, {}, [](SessionMetadata& session) {
      session.unread_completion.reset();
      return true;
    });
    for (const SessionEntry* entry : tree().active_branch()) {
      if (entry->turn_id != name) continue;
      tree().switch_branch(*entry->parent_id);
      break;
    }
  }
  // The daemon dies, and another one begins.
  void restart() {
    running.clear();
    turns.reset();
    store.reset();
    open();
  }
  void copy() {
    id = branch_session(*store, *turns, id, {}, {}, events).session_id;
    tree_.reset();
  }

  // "a0 b1..." is a at 0, and b at 1 in progress.
  std::string shown() {
    std::string all;
    for (const DialogTurnData& it : turns->load(id, {})) {
      all += (all.empty() ? "" : " ") + it.turn_id + std::to_string(it.turn_index);
      if (it.status == kRunning) all += "...";
      if (it.status == TurnStatus::error) all += " failed";
      if (it.status == TurnStatus::cancelled) all += " cancelled";
    }
    const auto session = store->find_metadata(id);
    EXPECT_EQ(session->turn_count, turns->load(id, {}).size());
    if (session->unread_completion) all += ", unread";
    return all;
  }

  fs::path directory() { return *store->find_directory(id, {}); }
  EngineSession engine() { return EngineSessions::below(files.path()).of(id); }
  SessionTree& tree() {
    fs::create_directories(engine().notes());
    if (!tree_) tree_ = SessionTree::open(engine().history(), {});
    return *tree_;
  }
  void open() {
    store.emplace(workspaces);
    turns.emplace(*store);
    turns->add_liveness([this](const auto&, const auto& name) { return name == running; });
  }

  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  const WorkspaceStore workspaces{roots};
  std::string id = "chat";
  std::string running;
  std::optional<SessionStore> store;
  std::optional<SessionTurns> turns;

 private:
  std::optional<SessionTree> tree_;
};

TEST(TurnPlaces, BelongToOneTurnEach) {
  struct Case {
    std::function<void(Chat&)> happens;
    const char* shown;
  };
  const Case cases[] = {
      {[](Chat& it) { it.begin("a"); }, "a0..."},
      {[](Chat& it) { it.save("a", 0), it.begin("b"); }, "a0 b1..."},
      // Saved before it began, and once more when it had ended.
      {[](Chat& it) { it.save("a", 0), it.save_early("b", 1), it.begin("b"); }, "a0 b1..."},
      {[](Chat& it) { it.run("a"), it.save("a", 0), it.save("a", 0); }, "a0"},
      // Saved while it waited, and another went first.
      {[](Chat& it) { it.save("a", 0), it.save_early("b", 1), it.save("c", 2), it.begin("b"); },
       "a0 c2 b3..."},
      // A window that counts its turns names the place which that one has left.
      {[](Chat& it) {
         it.save("a", 0), it.save_early("b", 1), it.save("c", 2), it.run("b");
         DialogTurnData next = it.turn("d", 1);
         next.start_time = 2;
         it.turns->save(next, {}, it.events);
       },
       "a0 c2 b3 d4"},
      // Two were saved while they waited, and the user has put the second first.
      {[](Chat& it) {
         it.save("a", 0), it.save_early("b", 1), it.save_early("c", 2), it.run("c"), it.begin("b");
       },
       "a0 c2 b3..."},
      // Taken back, and said again.
      {[](Chat& it) { it.run("a"), it.run("b"), it.run("c"), it.go_back("b"), it.begin("d"); },
       "a0 d1..."},
      {[](Chat& it) { it.run("a"), it.run("b"), it.go_back("b"), it.begin("b"); }, "a0 b1..."},
      {[](Chat& it) { it.save("a", 0), it.save("b", 1), it.go_back("b"), it.save("b", 1); }, "a0"},
      // At the place of another one.
      {[](Chat& it) { it.save("a", 0), it.save("b", 1), it.save("b", 3); }, "a0 b1"},
      {[](Chat& it) { it.save("a", 0), it.save("b", 1), it.save("c", 1); }, "a0 b1 c2"},
      {[](Chat& it) { it.save("a", 0), it.begin("b"), it.save("usage", 1); }, "a0 b1... usage2"},
      {[](Chat& it) { it.save("a", 0), it.save("b", 0); }, "a0 b1"},
      // The application didn't know the id of a turn yet.
      {[](Chat& it) {
         DialogTurnData early = it.turn("x", 1, kRunning);
         early.user_message.content = "Say b";
         it.save("a", 0), it.turns->save(early, {}, it.events), it.save("b", 1);
       },
       "a0 b1"},
      // Saves may overtake each other.
      {[](Chat& it) { it.save("a", 0), it.save("c", 2), it.save("b", 1); }, "a0 b1 c2"},
      // A file that can't be read may be mended.
      {[](Chat& it) {
         it.save("a", 0);
         replace_file(session_turn_path(it.directory(), it.id, 1), "{");
         it.begin("b");
       },
       "a0 b2..."},
      // By a daemon that has died, and by one that has stopped before anybody stored it.
      {[](Chat& it) { it.save("a", 0), it.begin("b"), it.restart(), it.begin("c"); },
       "a0 b1 cancelled c2..., unread"},
      {[](Chat& it) {
         it.save("a", 0), it.say("b"), it.note_end("b", TerminalStatus::cancelled), it.begin("c");
       },
       "a0 b1 cancelled c2..., unread"},
      // Who hasn't stored a turn hasn't shown it.
      {[](Chat& it) { it.save("a", 0), it.run("b", TerminalStatus::error); },
       "a0 b1 failed, unread"},
      {[](Chat& it) {
         it.save("a", 0), it.begin("b"), it.save_early("b", 1), it.end("b", TerminalStatus::error);
       },
       "a0 b1 failed"},
      {[](Chat& it) { it.run("a", TerminalStatus::cancelled), it.save("a", 0); }, "a0"},
      // Compactions are turns as well.
      {[](Chat& it) { it.run("a"), it.save("a", 0), it.compact("x"), it.begin("b"); },
       "a0 x1 b2..."},
      {[](Chat& it) { it.save("a", 0), it.compact("x"), it.run("b"), it.go_back("b"); }, "a0 x1"},
      // What has ended stays so.
      {[](Chat& it) { it.save("a", 0), it.save("b", 1), it.save_early("b", 1); }, "a0 b1"},
      {[](Chat& it) { it.save("a", 0), it.note_end("b"), it.restart(), it.save_early("b", 1); },
       "a0 b1"},
      // One count for all agents, copies and daemons.
      {[](Chat& it) {
         it.run("a"), it.save("a", 0);
         DialogTurnData other = it.turn("b", it.turns->place_of(it.id, {}, "b").index);
         other.agent_type = "acp:other";
         it.turns->save_external(other, {});
         it.begin("c");
       },
       "a0 b1 c2..., unread"},
      {[](Chat& it) {
         it.run("a"), it.save("a", 0), it.save("usage", 1), it.run("b"), it.copy(), it.begin("c");
       },
       "a0 usage1 b2 c3..."},
      {[](Chat& it) {
         SessionStore other(it.workspaces);
         SessionTurns other_turns(other);
         it.run("a"), it.save("a", 0), other_turns.save(it.turn("b", 1), {}, it.events),
             it.begin("c");
       },
       "a0 b1 c2..."},
      // As earlier versions have left them.
      {[](Chat& it) {
         it.save("a", 0);
         fs::rename(session_turn_path(it.directory(), it.id, 0),
                    it.directory() / it.id / "turns/turn_0.json");
         it.save("a", 0);
       },
       "a0"},
      {[](Chat& it) {
         it.save("a", 0), it.save("b", 1);
         DialogTurnData again = it.turn("b", 3);
         write_session_turn(it.directory(), again);
       },
       "a0 b3"},
  };
  for (const Case& it : cases) {
    Chat chat;
    it.happens(chat);
    EXPECT_EQ(chat.shown(), it.shown) << "case " << &it - cases;
  }
}

// What is told to the model is more than what the user has said.
TEST(TurnPlaces, HaveTheWordsThatTheUserSaw) {
  Chat chat;
  const auto said = [&] {
    return chat.turns->load("chat", {}).at(0).user_message.content + ", " +
           chat.store->find_metadata("chat")->session_name;
  };
  DialogTurnData shown = chat.turn("a", 0, kRunning);
  shown.user_message.content = "Fix it";
  chat.turns->begin(shown, chat.tree(), {}, chat.events);
  chat.say("a");
  chat.end("a");
  EXPECT_EQ(said(), "Fix it, Fix it");
  shown.status = TurnStatus::completed;
  shown.user_message.content = "Fix the boiler";
  chat.turns->save(shown, {}, chat.events);
  EXPECT_EQ(said(), "Fix the boiler, Fix the boiler");
}

// The application tells whether the user has seen a turn in two ways, in any order.
TEST(TurnPlaces, AreUnreadAsTheApplicationSays) {
  const auto say = [](Chat& chat, std::optional<std::string> unread) {
    SessionMetadata session = *chat.store->find_metadata("chat");
    session.unread_completion = std::move(unread);
    const UiSessionMetadataFields fields{UiSessionMetadataField::unread_completion};
    chat.store->save_metadata(session, fields, {}, chat.events);
  };
  for (const bool says_first : {true, false}) {
    for (const bool is_unread : {true, false}) {
      Chat chat;
      chat.run("a");
      const auto word = is_unread ? std::optional<std::string>("completed") : std::nullopt;
      if (says_first) say(chat, word);
      chat.save("a", 0);
      if (!says_first) say(chat, word);
      EXPECT_EQ(chat.shown(), is_unread ? "a0, unread" : "a0");
    }
  }
}

}  // namespace
}  // namespace brask
