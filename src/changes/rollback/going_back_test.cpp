#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_port.h"
#include "changes/review/change_recorder.h"
#include "changes/review/file_state.h"
#include "changes/review/review_decisions.h"
#include "changes/rewind/session_rewind.h"
#include "changes/rollback/session_rollback.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;
using Files = std::map<std::string, Lines>;
using Boundary = CheckpointPort::Boundary;

// A user, two chats and their commands write into the same files. Each line says whose it is:
// "A3.17" is of the third turn of all, by chat A.
class BesideOthers : public SessionHold {
 public:
  struct Chat {
    char name;
    std::string id;
    std::unique_ptr<DaemonCheckpointPort> checkpoints;
    std::unique_ptr<ChangeRecorder> changes;
    std::vector<int> turns;
    bool is_at_work = false;
  };
  struct Deletion {
    int turn;
    std::string path;
    Lines lines;
  };

  explicit BesideOthers(unsigned seed) : random(seed) {
    work.write(".gitignore", "i*\n");
    for (const char* name : {"t0", "t1", "d/t2"}) work.write(name, "base\n");
    fs::create_symlink("t0", work / "l0");
    work.commit();
    for (const char* name : {"u0", "e/u1", "i0"}) work.write(name, "base\n");
    // No checkpoint is whole then, so only rewinding is left.
    if (seed % 2) fs::create_symlink("u0", work / "l1");
    for (const char name : {'A', 'B'}) {
      Chat& chat = chats.emplace_back(Chat{name});
      chat.id = sessions.create_session(scope(), {.session_name = "S"}, events).session_id;
      chat.checkpoints =
          std::make_unique<DaemonCheckpointPort>(checkpoints, workspaces, "w", work.path());
      chat.changes = std::make_unique<ChangeRecorder>(ChangeRecording{
          .store = reviews,
          .scope = reviews.scope_of({.workspace_id = "w", .workspace_path = work.path()}),
          .root = work.path(),
          .events = events,
          .beside_tool = [&](const TurnOfTool& tool) {
            checkpoints.capture_in_turn(
                {.session_id = tool.session_id,
                 .turn_id = tool.turn_id,
                 .turn_index = static_cast<std::uint32_t>(tool.turn_number - 1),
                 .workspace_id = "w"},
                work.path());
          }});
    }
  }

  void run(int steps) {
    for (int step = 0; step < steps && faults.empty(); ++step) {
      Chat& chat = chats[pick(2)];
      const int what = pick(12);
      if (what < 3) {
        user();
      } else if (what < 7 && !chat.is_at_work && !chat.turns.empty()) {
        go_back(chat);
      } else if (!chat.is_at_work) {
        begin(chat);
      } else if (what == 4) {
        end(chat);
      } else if (what < 8) {
        edit(chat);
      } else {
        command(chat);
      }
    }
  }

  std::vector<std::string> faults;
  std::string story;

 private:
  SessionScope scope() const { return {.workspace_id = "w", .workspace_path = work.path()}; }
  std::unique_ptr<Held> try_hold(const std::string&) override { return std::make_unique<Held>(); }
  int pick(int count) { return static_cast<int>(random() % count); }
  std::string pick_file() {
    constexpr const char* kNames[] = {"t0", "t1", "d/t2", "u0", "e/u1", "i0", "n0", "f/n1"};
    return kNames[pick(std::size(kNames))];
  }
  void tell(const std::string& what) { story += what + "\n"; }

  static std::string turn_id(const Chat& chat, int turn) {
    return chat.name + std::to_string(turn);
  }
  TurnOfTool by(const Chat& chat, const char* tool) const {
    return {chat.id, turn_id(chat, chat.turns.back()), chat.turns.size(), tool};
  }
  std::string tag(const Chat& chat) {
    return turn_id(chat, chat.turns.back()) + "." + std::to_string(++count) + "\n";
  }

  Files read() const {
    Files all;
    for (fs::recursive_directory_iterator it(work.path()), end; it != end; ++it) {
      const std::string path = it->path().lexically_relative(work.path());
      if (path == ".git") it.disable_recursion_pending();
      if (it->is_symlink() || !it->is_regular_file()) continue;
      const std::string text = read_file(it->path()).value();
      Lines& lines = all[path];
      for (const auto line : split_lines(text)) lines.emplace_back(line);
    }
    return all;
  }
  // Files are replaced as editors do that, or written as shells do.
  void add_line(const std::string& path, const std::string& line) {
    const std::string text = read_file(work / path).value_or("");
    work.write(path, pick(2) ? text + line : line + text);
  }

  void user() {
    pause();
    const std::string path = pick_file(), line = "U." + std::to_string(++count) + "\n";
    if (pick(10) == 0) {
      fs::remove(work / path);
      tell("user removes " + path);
    } else {
      add_line(path, line);
      tell("user adds " + line.substr(0, line.size() - 1) + " to " + path);
    }
    pause();
  }
  // In the editor of the application, whatever runs meanwhile.
  void save() {
    const std::string path = pick_file(), line = "U." + std::to_string(++count) + "\n";
    const auto writing = reviews.user_writes().begin({work / path});
    add_line(path, line);
    tell("user saves " + path + " with " + line.substr(0, line.size() - 1));
  }
  // The clocks of files and daemons aren't one.
  static void pause() { sleep_for(std::chrono::milliseconds(12)); }

  void begin(Chat& chat) {
    chat.turns.push_back(++turns);
    chat.is_at_work = true;
    chat.checkpoints->capture_boundary(chat.id, turn_id(chat, turns), chat.turns.size(),
                                       Boundary::before_turn);
    tell("turn " + turn_id(chat, turns) + " begins");
  }
  void end(Chat& chat) {
    chat.is_at_work = false;
    const std::string id = turn_id(chat, chat.turns.back());
    chat.checkpoints->capture_boundary(chat.id, id, chat.turns.size(), Boundary::after_turn);
    stored_turns.save({.turn_id = id, .turn_index = chat.turns.size() - 1, .session_id = chat.id},
                      scope(), events);
    tell("turn " + id + " ends");
  }
  void edit(Chat& chat) {
    const std::string path = pick_file();
    const FileState before = look(work / path);
    if (before.exists && pick(8) == 0) {
      forget(chat, path);
      tell(turn_id(chat, chat.turns.back()) + " removes " + path);
    } else {
      const std::string line = tag(chat);
      add_line(path, line);
      tell("edit adds " + line.substr(0, line.size() - 1) + " to " + path);
    }
    chat.changes->record(by(chat, "Edit"), {path, before, look(work / path)});
  }
  void command(Chat& chat) {
    const auto watch = chat.changes->watch(by(chat, "ExecCommand"));
    if (pick(3) == 0) save();
    const std::string path = pick_file();
    switch (pick(8)) {
      case 0:
        tell("a command does nothing");
        break;
      case 1:
        if (!fs::exists(work / path)) break;
        forget(chat, path);
        tell("a command of " + turn_id(chat, chat.turns.back()) + " removes " + path);
        break;
      default: {
        const std::string line = tag(chat);
        add_line(path, line);
        tell("a command adds " + line.substr(0, line.size() - 1) + " to " + path);
      }
    }
  }
  void forget(const Chat& chat, const std::string& path) {
    deletions.push_back({chat.turns.back(), path, read()[path]});
    fs::remove(work / path);
  }

  static bool is_of(const std::string& line, const Chat& chat, std::span<const int> of) {
    return line.front() == chat.name && std::ranges::count(of, std::stoi(line.substr(1))) > 0;
  }

  // Nothing tells of an ignored file that a command has made.
  bool is_new_to_all(const std::string& path) const {
    return path == "i0" && story.find("removes i0") != story.npos;
  }

  void go_back(Chat& chat) {
    if (chat.turns.empty()) return;
    const std::size_t target = pick(static_cast<int>(chat.turns.size()));
    const int how = pick(4);  // 3 takes back the edits of the whole chat
    const std::string id = turn_id(chat, chat.turns[target]);
    const auto gone = std::span(chat.turns).subspan(how == 3 ? 0 : target);
    const Files before = read();
    std::set<std::string> left;
    tell((how == 3 ? "reject edits of " : how == 2 ? "roll back to " : "rewind to ") + id);
    Json done;
    try {
      if (how == 3) {
        OpenReview review =
            reviews.open(reviews.scope_of({.workspace_id = "w", .workspace_path = work.path()}));
        reject_session(review, chat.id, false);
      } else if (how == 2) {
        done = SessionRollback(sessions, stored_turns, reviews, checkpoints, *this, journals)
                   .roll_back({.session_id = chat.id, .target_turn_id = id}, scope(), events);
      } else {
        done =
            SessionRewind(checkpoints, reviews, workspaces, sessions, stored_turns, *this, journals)
                .rewind({.session_id = chat.id,
                         .target_turn_id = id,
                         .workspace_scope = RewindWorkspaceScope::conversation_and_workspace},
                        events);
      }
      tell("  " + write_json(done));
      if (const JsonArray* names = done["unrestoredFiles"].array()) {
        for (const Json& it : *names) left.emplace(*it.text());
      }
    } catch (const Failure& failure) {
      tell(std::string("  refused: ") + failure.what());
      if (read() != before) faults.push_back("A refusal has changed files");
      return;
    }
    Files after = read();
    for (const auto& [path, lines] : before) {
      for (const std::string& line : lines) {
        const bool is_there = std::ranges::count(after[path], line) > 0;
        if (!is_of(line, chat, gone)) {
          if (!is_there) faults.push_back(path + " has lost " + line);
        } else if (is_there && how != 3 && !left.contains(path) && !is_new_to_all(path)) {
          faults.push_back(path + " still has " + line);
        }
      }
    }
    if (how == 3) return;
    std::erase_if(deletions, [&](const Deletion& it) {
      if (std::ranges::count(gone, it.turn) == 0) return false;
      for (const std::string& line : it.lines) {
        if (is_of(line, chat, gone) || left.contains(it.path)) continue;
        if (std::ranges::count(after[it.path], line) == 0) {
          faults.push_back(it.path + ", once deleted, lacks " + line);
        }
      }
      return true;
    });
    chat.turns.resize(target);
  }

  std::mt19937 random;
  const TestRepository work;
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  SessionTurns stored_turns{sessions};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{sessions};
  const RollbackJournals journals{roots};
  std::vector<Chat> chats;
  std::vector<Deletion> deletions;
  int count = 0, turns = 0;
};

TEST(GoingBack, LosesNothingOfOthers) {
  const unsigned seed = std::random_device()();
  BesideOthers all(seed);
  all.run(60);
  EXPECT_THAT(all.faults, testing::IsEmpty()) << "The seed is " << seed << "\n" << all.story;
}

}  // namespace
}  // namespace brask
