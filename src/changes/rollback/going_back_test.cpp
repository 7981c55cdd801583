/*
 * Plays random days in a real repository and checks that going back takes the lines of the turns
 * that go and leaves the rest. The constructor sets up the repository and two chats. run() then
 * draws steps, which write to the files and note in `deletions` and several sets what may be
 * missing or left later. go_back() and decide() compare the files before and after with these
 * notes, and put what doesn't fit into `faults`, which the test expects to be empty. A new kind of
 * step has to keep the notes as well.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/json/elements.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_port.h"
#include "changes/review/change_recorder.h"
#include "changes/review/review_decisions.h"
#include "changes/rewind/session_rewind.h"
#include "changes/rollback/session_rollback.h"
#include "changes/undo/file_state.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;
using Files = std::map<std::string, Lines>;
using Boundary = CheckpointPort::Boundary;

// A user, two chats and a colleague write into the same files, and commands run for a while. Each
// line says whose it is: "A3.17" is of the third turn of all, by chat A; "U.5" is the user's, and
// "C.6" came with a commit of the colleague's. Below "own" nobody but one chat writes: there all
// has to go back, and naming a file is no excuse.
class BesideOthers : public SessionHold {
 public:
  struct Chat {
    // The first character of its turn ids and of its lines, by which is_of() and decide() know
    // them.
    char name;
    std::string id;
    std::unique_ptr<DaemonCheckpointPort> checkpoints;
    std::unique_ptr<ChangeRecorder> changes;
    // Numbers counted over both chats. The place in the vector is the chat's own count: with turns
    // 1 and 4 the latter is its second.
    std::vector<int> turns;
    bool is_at_work = false;
    // Declared after `changes`, which has made it, so that it is destroyed first.
    std::unique_ptr<FileMutationPort::Watch> command;  // while one runs
    std::string output;                                // the file that nobody else writes
    std::vector<ModelRoundData> rounds;                // of the turn, with its commands
  };
  // Lines that a turn has removed from a file. When the turn goes they have to be back, or the
  // file has to be named.
  struct Deletion {
    int turn;
    std::string path;
    Lines lines;
  };

  explicit BesideOthers(unsigned seed) : random(seed) {
    // The seed decides on more than the random numbers: half of it picks the kind of repository,
    // and whether it's odd decides on the link.
    set_up_repository(seed / 2 % 3);
    // No checkpoint is whole then, so only rewinding is left.
    if (seed % 2) fs::create_symlink("u0", work / "l1");
    for (const char name : {'A', 'B'}) {
      // The second chat may move the first within the vector. So the lambda below reaches
      // everything through the fixture and mustn't use `chat`.
      Chat& chat = chats.emplace_back(Chat{name});
      chat.id = sessions.create_session(scope(), {.session_name = "S"}, events).session_id;
      chat.checkpoints = std::make_unique<DaemonCheckpointPort>(checkpoints, workspaces, "w", work);
      chat.changes = std::make_unique<ChangeRecorder>(
          ChangeRecording{.store = reviews,
                          .scope = reviews.scope_of({.workspace_id = "w", .workspace_path = work}),
                          .root = work,
                          .events = events,
                          .beside_tool = [&](const TurnOfTool& tool, bool has_ended) {
                            if (has_ended) pause();
                            // Without a checkpoint between them, the writes of commands and of
                            // others can't be told apart by it. So the outputs of both chats lose
                            // the strict rule of is_own().
                            if (pick(4) == 0) {  // it would take too long
                              for (const Chat& it : chats) shared.insert(it.output);
                              tell("  nothing is kept beside it");
                              return false;
                            }
                            // The tool's turn number counts from 1 and the index of the checkpoint
                            // from 0: a chat's first turn has 1 and 0.
                            checkpoints.capture_in_turn(
                                {.session_id = tool.session_id,
                                 .turn_id = tool.turn_id,
                                 .turn_index = static_cast<std::uint32_t>(tool.turn_number - 1),
                                 .workspace_id = "w"},
                                work);
                            forget_unkept();
                            return true;
                          }});
    }
  }

  void run(int steps) {
    for (int step = 0; step < steps && faults.empty(); ++step) {
      Chat& chat = chats[pick(2)];
      // One draw decides, and what it means depends on the chat. In a turn without a command 4
      // ends the turn, 3 and 5 to 8 edit, and 9 to 13 begin a command. Between turns 3 to 6 go
      // back or decide, if the chat has any turn left, and all else begins a turn.
      const int what = pick(14);
      if (what < 2) {
        user();
      } else if (what == 2) {
        push();
      } else if (chat.command) {
        // Of the draws that are left, 3 to 5 end the command and 6 to 13 let it go on. The chat
        // doesn't edit meanwhile, but the other chat, the user and the colleague may have their
        // steps.
        if (what < 6) {
          chat.command.reset();
          pause();  // as long as a model thinks at the least
          tell("the command of " + turn_id(chat, chat.turns.back()) + " ends");
        } else {
          work_on(chat);
        }
      } else if (what < 7 && !chat.is_at_work && !chat.turns.empty()) {
        pick(4) == 0 ? decide(chat) : go_back(chat);
      } else if (!chat.is_at_work) {
        begin(chat);
      } else if (what == 4) {
        end(chat);
      } else if (what < 9) {
        edit(chat);
      } else {
        run_command(chat);
      }
    }
    // From here on go_back() rewinds rather than rolls back, and tries the undo as well. Commands
    // end before their turns, so that the checkpoint of end() comes after their last write.
    is_evening = true;
    for (Chat& chat : chats) {
      chat.command.reset();
      pause();
      if (chat.is_at_work) end(chat);
    }
    for (Chat& chat : chats) {
      if (!chat.turns.empty() && faults.empty()) go_back(chat);
    }
  }

  std::vector<std::string> faults;
  std::string story;

 private:
  // The project is a plain repository, a tree linked to one, or a submodule.
  void set_up_repository(unsigned kind) {
    const std::string base = "1\n2\n3\n4\n5\n6\n7\n8\n";
    // This makes i0 an ignored file, which neither `git add -A` nor a commit takes up.
    first.write(".gitignore", "i*\n");
    for (const char* name : {"t0", "t1", "d/t2"}) first.write(name, base);
    fs::create_symlink("t0", first / "l0");
    first.commit();
    const fs::path top = first.path().parent_path();
    // The colleague pushes to this bare clone, and pull() fetches from it. So his work comes into
    // the project by git alone.
    first.git({"clone", "-q", "--bare", first.path(), top / "server"});
    first.git({"clone", "-q", top / "server", theirs = top / "theirs"});
    work = top / "linked";
    if (kind == 0) {
      first.git({"clone", "-q", top / "server", work});
    } else if (kind == 1) {
      // The linked tree is on a branch of its own, as git doesn't check out one branch in two
      // trees. So pull() has to name both the server and `main`.
      first.git({"worktree", "add", "-q", "-b", "side", work});
    } else {
      first.git({"init", "-q", top / "whole"});
      // Git refuses by default to clone a submodule from a path on the disk, hence the setting.
      first.git({"-C", top / "whole", "-c", "protocol.file.allow=always", "submodule", "--quiet",
                 "add", top / "server", "part"});
      work = top / "whole/part";
    }
    // Written after the commit, so git doesn't track them at first. A command that stages all
    // takes up u0 and e/u1, but not i0.
    for (const char* name : {"u0", "e/u1", "i0"}) write(name, base);
    tell("The repository is of kind " + std::to_string(kind));
  }

  SessionScope scope() const { return {.workspace_id = "w", .workspace_path = work}; }
  // go_back() hands the fixture itself to the engine as the hold. It grants every request, so no
  // going back fails because a session is busy.
  std::unique_ptr<Held> try_hold(const std::string&) override { return std::make_unique<Held>(); }
  // Gives 0 to count - 1. The count mustn't be 0, so callers that pass the size of a list make
  // sure first that it has something.
  int pick(int count) { return static_cast<int>(random() % count); }
  std::string pick_file() {
    // Nobody has n0 and f/n1 at first, so adding a line makes the file. r1 is the colleague's
    // other name for t1, and may thus be taken when his renaming arrives. His c0 isn't in the
    // list, so just he writes to it.
    constexpr const char* kNames[] = {"t0", "t1", "r1", "d/t2", "u0", "e/u1", "i0", "n0", "f/n1"};
    return kNames[pick(std::size(kNames))];
  }
  Chat& chat_of(const std::string& id) { return *std::ranges::find(chats, id, &Chat::id); }
  void tell(const std::string& what) { story += what + "\n"; }
  bool runs_any() const {
    return std::ranges::any_of(chats, [](const Chat& it) { return it.command != nullptr; });
  }

  // There is a checkpoint.
  void forget_unkept() {
    unkept.clear();
    unkept_of_user.clear();
  }

  static std::string turn_id(const Chat& chat, int turn) {
    return chat.name + std::to_string(turn);
  }
  // The id has the number over both chats, the third field the chat's own count. If chat A has
  // turns 1 and 3, the id is A3 and the count 2.
  TurnOfTool by(const Chat& chat, const char* tool) const {
    return {chat.id, turn_id(chat, chat.turns.back()), chat.turns.size(), tool};
  }
  // The count goes on over all writers, so no two tagged lines are the same. That is why the
  // checks can look for a line by its text alone.
  std::string tag(const Chat& chat) {
    return turn_id(chat, chat.turns.back()) + "." + std::to_string(++count) + "\n";
  }

  static Lines lines_of(const std::string& text) {
    Lines lines;
    for (const auto line : split_lines(text)) lines.emplace_back(line);
    return lines;
  }
  Files read() const {
    Files all;
    for (fs::recursive_directory_iterator it(work), end; it != end; ++it) {
      const std::string path = it->path().lexically_relative(work);
      // In a linked tree or a submodule .git is a file rather than a folder, and is skipped just
      // the same.
      if (path == ".git") {
        it.disable_recursion_pending();
        continue;
      }
      // Links are left out, or the lines of t0 and u0 would be found a second time under l0 and
      // l1.
      if (it->is_symlink() || !it->is_regular_file()) continue;
      all[path] = lines_of(read_file(it->path()).value());
    }
    return all;
  }
  void write(const fs::path& path, const std::string& text) const {
    fs::create_directories((work / path).parent_path());
    std::ofstream(work / path) << text;
  }
  // Anywhere in the file.
  void add_line(const fs::path& top, const std::string& path, const std::string& line) {
    std::string text = read_file(top / path).value_or("");
    // One more than there are lines, as the new one may also go to the end. With "1\n2\n" the
    // choice is 0 to 2, and 1 leads to offset 2, between the two. A missing file reads as empty,
    // so its first line goes to offset 0.
    const int number = pick(static_cast<int>(std::ranges::count(text, '\n')) + 1);
    std::size_t at = 0;
    for (int i = 0; i < number; ++i) at = text.find('\n', at) + 1;
    fs::create_directories((top / path).parent_path());
    std::ofstream(top / path) << text.insert(at, line);
  }
  // Gives what git writes. A failure is as good.
  std::string git(const fs::path& place, std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"-C", place});
    try {
      return first.git(std::move(arguments));
    } catch (const std::runtime_error&) {
      // Callers take the empty text for "there is none": no merge under way, or no lines of a file
      // that HEAD lacks.
      return "";
    }
  }

  void user() {
    // While a command runs he writes through the application alone, which announces the write. A
    // write by another program couldn't be told from the command's.
    if (runs_any() || pick(3) == 0) return save();
    pause();
    const std::string path = pick_file(), line = "U." + std::to_string(++count) + "\n";
    if (pick(10) == 0) {
      fs::remove(work / path);
      tell("user removes " + path);
    } else {
      add_line(work, path, line);
      // Until the next checkpoint just the time of the file tells that this line is his. What
      // save() writes isn't noted here, since that has been announced.
      unkept_of_user.insert(lines_of(line).front());
      tell("user adds " + line.substr(0, line.size() - 1) + " to " + path);
    }
    pause();
  }
  // In the application, whatever runs meanwhile.
  void save() {
    if (pick(6) == 0) {
      pause();  // who pulls may have written anything that was written at that moment
      // Has to live until the writing is done, and does, as pull() returns before it is destroyed.
      // A pull may touch any file, so it announces the whole project, where a plain save names one
      // path.
      const auto writing = reviews.user_writes().begin({work});
      tell("user pulls");
      return pull();
    }
    const std::string path = pick_file(), line = "U." + std::to_string(++count) + "\n";
    const auto writing = reviews.user_writes().begin({work / path});
    add_line(work, path, line);
    tell("user saves " + path + " with " + line.substr(0, line.size() - 1));
  }
  // The clocks of files and daemons aren't one.
  static void pause() { sleep_for(std::chrono::milliseconds(12)); }

  // The colleague's work. One file has another name now and then.
  void push() {
    if (pick(4) == 0) {
      // Which way it goes depends on the name that the file has in the colleague's clone now.
      const bool is_back = fs::exists(theirs / "r1");
      git(theirs, {"mv", is_back ? "r1" : "t1", is_back ? "t1" : "r1"});
      tell(is_back ? "colleague renames r1 to t1" : "colleague renames t1 to r1");
    }
    const std::string path = std::vector<std::string>{"t0", "t1", "d/t2", "c0"}[pick(4)];
    const std::string line = "C." + std::to_string(++count) + "\n";
    add_line(theirs, path, line);
    git(theirs, {"add", "-A"});
    git(theirs, {"commit", "-qm", "Theirs"});
    // Nobody else pushes to the server, so this doesn't have to merge anything first.
    git(theirs, {"push", "-q"});
    tell("colleague pushes " + line.substr(0, line.size() - 1) + " in " + path);
  }
  void pull() {
    // Git may write a file anew that has the same text. Only edits tell whose that is.
    const auto look = [&] {
      std::map<std::string, std::pair<Lines, std::uint64_t>> all;
      for (const auto& [path, lines] : read()) {
        // Outputs of commands have a dot in their name, such as own/A3.17, while own/A is the file
        // for edits. For outputs the time counts too, so one that git has written anew with the
        // same text is found to differ.
        const bool is_output = path.starts_with("own/") && path.find('.') != path.npos;
        all[path] = {lines, is_output ? change_time(work / path) : 0};
      }
      return all;
    };
    const auto before = look();
    const std::string server = theirs.parent_path() / "server";
    git(work, {"pull", "-q", "--no-rebase", "--no-edit", server, "main"});
    // A merge with conflicts is given up. Otherwise git's conflict markers would stay in the files
    // as lines that belong to nobody.
    if (!git(work, {"rev-parse", "-q", "--verify", "MERGE_HEAD"}).empty()) {
      git(work, {"merge", "--abort"});
    }
    // That puts back what was staged, whoever has changed it since.
    const auto after = look();
    // Both maps are gone through, so that a file that is new and one that has vanished count as
    // well as a changed one. From then on is_own() doesn't hold for them.
    for (const auto* all : {&before, &after}) {
      for (const auto& [path, state] : *all) {
        if (!before.contains(path) || !after.contains(path) || before.at(path) != after.at(path)) {
          shared.insert(path);
        }
      }
    }
  }

  void begin(Chat& chat) {
    // Comes first, because the id and the count for the checkpoint are both taken from the list.
    // The new turn is already in its size.
    chat.turns.push_back(++turns);
    chat.is_at_work = true;
    chat.checkpoints->capture_boundary(chat.id, turn_id(chat, turns), chat.turns.size(),
                                       Boundary::before_turn);
    forget_unkept();
    tell("turn " + turn_id(chat, turns) + " begins");
  }
  void end(Chat& chat) {
    chat.is_at_work = false;
    const std::string id = turn_id(chat, chat.turns.back());
    chat.checkpoints->capture_boundary(chat.id, id, chat.turns.size(), Boundary::after_turn);
    forget_unkept();
    // Takes the rounds out of the chat, so that the next turn begins with none. As a chat goes
    // back only between turns, all the turns that may go have been stored here.
    stored_turns.save({.turn_id = id,
                       .turn_index = chat.turns.size() - 1,
                       .session_id = chat.id,
                       .model_rounds = std::exchange(chat.rounds, {})},
                      scope(), events);
    tell("turn " + id + " ends");
  }
  void edit(Chat& chat) {
    const std::string path = pick(3) == 0 ? std::string("own/") + chat.name : pick_file();
    // Has to be read before the file is touched: the record needs the state on both sides of the
    // edit.
    const FileState before = look(work / path);
    if (before.exists && pick(8) == 0) {
      noting_losses(chat, [&] { fs::remove(work / path); });
      tell(turn_id(chat, chat.turns.back()) + " removes " + path);
    } else {
      const std::string line = tag(chat);
      add_line(work, path, line);
      // decide() needs to know which lines came from edits, since rejecting deals with these and
      // not with what commands have written.
      edited.insert(line.substr(0, line.size() - 1));
      tell("edit adds " + line.substr(0, line.size() - 1) + " to " + path);
    }
    chat.changes->record(by(chat, "Edit"), {path, before, look(work / path)});
  }
  void run_command(Chat& chat) {
    const std::string turn = turn_id(chat, chat.turns.back());
    // The number makes a new file for every command. If this takes 17, the file is own/A3.17 and
    // its first line A3.18.
    chat.output = "own/" + turn + "." + std::to_string(++count);
    if (runs_any()) {
      // With two commands at once neither output is surely its command's own. This comes after the
      // new name is set, so it holds for both files.
      for (const Chat& it : chats) shared.insert(it.output);
    }
    // The watch has to begin before the command's first write, or that would lie outside the time
    // in which the command ran.
    chat.command = chat.changes->watch(by(chat, "ExecCommand"));
    chat.rounds.push_back({.tool_items = {{.tool_name = "ExecCommand"}}});
    tell("a command of " + turn + " begins, and writes " + chat.output);
    write(chat.output, tag(chat));
    work_on(chat);
  }
  // What a command does next.
  void work_on(Chat& chat) {
    const std::string path = pick_file(), turn = "a command of " + turn_id(chat, chat.turns.back());
    // 0 to 7 add a line, 8 and 9 remove a file, 10 stages, 11 commits, 12 and 13 pull, 14 checks
    // out a file, and with 15 the command does nothing this time.
    const int what = pick(16);
    // Git may write a file anew, or have it as it is by the next checkpoint. Then nobody knows any
    // more when it was saved.
    if (what >= 11 && what < 14) {
      perhaps_commands.insert(unkept_of_user.begin(), unkept_of_user.end());
    }
    if (what < 8) {
      const std::string line = tag(chat);
      add_line(work, path, line);
      unkept.insert(lines_of(line).front());
      return tell("a command adds " + line.substr(0, line.size() - 1) + " to " + path);
    }
    noting_losses(chat, [&] {
      if (what < 10) {
        fs::remove(work / path);
        tell(turn + " removes " + path);
      } else if (what == 10) {
        git(work, {"add", "-A"});
        tell(turn + " stages all");
      } else if (what == 11) {
        git(work, {"commit", "-qam", "Agent's"});
        tell(turn + " commits");
      } else if (what < 15) {
        const Files before = read();
        what < 14 ? pull() : void(git(work, {"checkout", "--", path}));
        for (const auto& [file, lines] : read()) {
          for (const std::string& line : lines) {
            // Lines that weren't in the file before and aren't the colleague's have come out of
            // git's store by this turn. If the turn goes, they may go with it, whoever wrote them
            // first.
            const bool is_back = line.front() != 'C' && !has(before, file, line);
            if (is_back) checked_out[{file, line}] = chat.turns.back();
          }
        }
        tell(turn + (what < 14 ? " pulls" : " checks out " + path));
      }
    });
  }
  // Compares the files around the act, line by line and path by path. What is new becomes `unkept`
  // until the next checkpoint; what is missing is charged to the chat's latest turn. A renamed
  // file therefore counts as lost under its old name.
  void noting_losses(const Chat& chat, const auto& act) {
    const Files before = read();
    act();
    const Files after = read();
    for (const auto& [path, lines] : after) {
      for (const std::string& line : lines) {
        if (!has(before, path, line)) unkept.insert(line);
      }
    }
    for (const auto& [path, lines] : before) {
      Lines lost;
      for (const std::string& line : lines) {
        // What a command has written a moment ago nobody has seen but the one that removes it.
        if (!has(after, path, line) && !unkept.contains(line)) lost.push_back(line);
      }
      if (!lost.empty()) deletions.push_back({chat.turns.back(), path, lost});
    }
  }

  static bool has(const Files& files, const std::string& path, const std::string& line) {
    const auto file = files.find(path);
    return file != files.end() && std::ranges::count(file->second, line) > 0;
  }
  static bool is_of(const std::string& line, const Chat& chat, std::span<const int> of) {
    // For "A3.17" stoi() reads 3 and stops at the dot. The name is compared first because a line
    // such as "1" has nothing after its first character, and stoi() would throw.
    return line.front() == chat.name && std::ranges::count(of, std::stoi(line.substr(1))) > 0;
  }

  // Whether nothing may keep the file from going back.
  bool is_own(const std::string& path) const {
    return path.starts_with("own/") && !shared.contains(path);
  }
  // Nothing tells of an ignored file that a command has made or removed.
  bool is_new_to_all(const std::string& path) const {
    // Searches the words that user(), edit() and work_on() have told, so the wording "removes i0"
    // there mustn't change. It holds for the rest of the run, whoever removed the file.
    return path == "i0" && story.find("removes i0") != story.npos;
  }

  // Whether git has all that the file held, so that nothing is lost where another text comes back.
  bool is_committed(const std::string& path, const Lines& lines) const {
    return lines == lines_of(git(work, {"show", "HEAD:" + path}));
  }

  // What is staged and not committed.
  Files staged() const {
    Files all;
    // The filter leaves out files whose removal is staged, as the index has no text of them to
    // show.
    const std::string names = git(work, {"diff", "--cached", "--name-only", "--diff-filter=d"});
    for (const auto name : split_lines(names)) {
      const std::string path(name);
      const Lines committed = lines_of(git(work, {"show", "HEAD:" + path}));
      for (std::string& line : lines_of(git(work, {"show", ":" + path}))) {
        // Just the lines that HEAD lacks count, so a file may be staged and still have no entry,
        // if lines were merely taken out.
        if (std::ranges::count(committed, line) == 0) all[path].push_back(std::move(line));
      }
    }
    return all;
  }

  // Accepts or rejects edits of the chat.
  void decide(Chat& chat) {
    OpenReview review =
        reviews.open(reviews.scope_of({.workspace_id = "w", .workspace_path = work}));
    const auto known = review.index().sessions.find(chat.id);
    if (known == review.index().sessions.end() || known->second.operations.empty()) return;
    // A copy, so that `one` doesn't depend on an index that the decision may change.
    const auto operations = known->second.operations;
    const OperationRecord& one = operations[pick(static_cast<int>(operations.size()))];
    const int how = pick(5);
    tell(std::vector<std::string>{"accept the edit of ", "accept ", "reject all with ",
                                  "reject the edit of ", "reject "}[how] +
         one.file_path + " by " + one.turn_id.value_or("?"));
    const Files before = read();
    Rejected rejected;
    try {
      if (how == 0) accept_operation(review, chat.id, one.operation_id);
      if (how == 1) accept_file(review, chat.id, one.file_path);
      if (how == 2) rejected = reject_session(review, chat.id, false);
      if (how == 3) rejected = reject_operation(review, chat.id, one.operation_id);
      if (how == 4) rejected = reject_file(review, chat.id, one.file_path);
    } catch (const Failure& failure) {
      tell(std::string("  refused: ") + failure.what());
      // Refusing is allowed here, but it has to be all or nothing.
      if (read() != before) faults.push_back("A refusal has changed files");
      return;
    }
    const Files after = read();
    if (how < 2 && after != before) faults.push_back("Accepting has changed files");
    for (const auto& [path, lines] : before) {
      for (const std::string& line : lines) {
        // Lines of the other chat, the user, the colleague and the first commit have to stay. The
        // chat's own may go, and so may those of turns that have gone already.
        if (line.front() != chat.name && !retired.contains(line) && !has(after, path, line)) {
          faults.push_back(path + " has lost " + line);
        }
      }
    }
    // Half of the rejections that can be undone stay as they are, and the notes have to follow
    // them. The others are undone below, which leaves the notes true as they stand.
    if (rejected.undo_id.empty() || pick(2) == 0) {
      for (Deletion& it : deletions) {  // nobody gets back what he has rejected
        std::erase_if(it.lines, [&](const std::string& line) {
          return how == 2 && line.front() == chat.name && edited.contains(line) &&
                 !has(after, it.path, line);
        });
      }
      // What has come back may be deleted by others from now on.
      std::erase_if(deletions, [&](const Deletion& it) {
        // This also drops deletions whose lines were all erased just now, since all_of() holds for
        // an empty list.
        return std::ranges::all_of(
            it.lines, [&](const std::string& line) { return has(after, it.path, line); });
      });
      return;
    }
    tell("  which is undone");
    // Undoing is the user's act. Its places are announced as his writes beforehand, in case a
    // command of the other chat is running.
    const auto writing =
        reviews.user_writes().begin(reviews.undos().places(chat.id, rejected.undo_id));
    undo(review, chat.id, rejected.undo_id, events);
    if (read() != before) faults.push_back("Not all that was rejected has come back");
  }

  // It has all come back, and goes again.
  void check_undo(const Chat& chat, const Json& done, const Files& before,
                  const Files& staged_then) {
    // Read before the undo, for the second undo has to lead back to just this. It also leaves the
    // files as go_back() goes on to judge them.
    const Files after = read();
    const std::string id(done["undoSnapshotId"].text().value());
    OpenReview review = reviews.open(reviews.scope_of(scope()));
    const auto undone = undo(review, chat.id, id, events);
    if (read() != before) faults.push_back("Not all has come back");
    if (!undone.reasons.empty()) {
      faults.push_back(undone.reasons.begin()->first + " hasn't come back");
    }
    for (const auto& [path, lines] : staged_then) {
      // Only files that the undo has put back are held to their old staging.
      if (!undone.back.contains(work / path)) continue;  // a command may have staged all
      const Files now = staged();
      if (!now.contains(path) || now.at(path) != lines) faults.push_back(path + " isn't staged");
    }
    undo(review, chat.id, undone.undo_id, events);
    if (read() != after) faults.push_back("Not all has gone again");
  }

  void go_back(Chat& chat) {
    const std::size_t target = pick(static_cast<int>(chat.turns.size()));
    // Rolling back may refuse, while rewinding does what it can and names the rest. So a refusal
    // is a fault just for rewinding, but in both cases no file may have changed.
    const bool is_strict = !is_evening && pick(3) == 0;
    const std::string id = turn_id(chat, chat.turns[target]);
    // A view into the list of turns, so that list mustn't be cut before the last check below.
    const auto gone = std::span(chat.turns).subspan(target);
    const Files before = read(), staged_before = staged();
    std::set<std::string> left, perhaps_his;
    tell((is_strict ? "roll back to " : "rewind to ") + id);
    Json done;
    try {
      SessionRewind engine(checkpoints, reviews, workspaces, sessions, stored_turns, *this,
                           journals);
      done = is_strict ? roll_back({.session_id = chat.id, .target_turn_id = id}, scope(), sessions,
                                   engine, events)
                       : engine.rewind(
                             {.session_id = chat.id,
                              .target_turn_id = id,
                              .workspace_scope = RewindWorkspaceScope::conversation_and_workspace},
                             events);
      tell("  " + write_json(done));
      // Files named in the first list excuse much of what is still there or missing; those in the
      // second just the user's lines that a command of git may have blurred.
      for (const auto& [list, names] :
           {std::pair("unrestoredFiles", &left), std::pair("perhapsYours", &perhaps_his)}) {
        for (const Json& it : elements(done[list])) names->emplace(*it.text());
      }
    } catch (const Failure& failure) {
      tell(std::string("  refused: ") + failure.what());
      if (read() != before) faults.push_back("A refusal has changed files");
      if (!is_strict) faults.push_back("Nothing goes back");
      return;
    }
    const Files after = read();
    if (is_evening) check_undo(chat, done, before, staged_before);
    for (const auto& [path, lines] : before) {
      for (const std::string& line : lines) {
        const bool is_there = has(after, path, line);
        // First the lines that aren't of the turns that go: each has to be in the same file still,
        // unless one of the reasons in may_go() holds.
        if (!is_of(line, chat, gone)) {
          const auto may_go = [&] {
            // What the turns had from the commit goes with them.
            const auto from_commit = checked_out.find({path, line});
            return retired.contains(line) ||
                   (perhaps_commands.contains(line) && perhaps_his.contains(path)) ||
                   (from_commit != checked_out.end() &&
                    std::ranges::count(gone, from_commit->second) > 0) ||
                   (left.contains(path) && is_committed(path, lines));
          };
          if (!is_there && !may_go()) faults.push_back(path + " has lost " + line);
        } else if (is_there && (!left.contains(path) || is_own(path)) && !is_new_to_all(path)) {
          faults.push_back(path + " still has " + line);
        }
      }
    }
    for (const auto& [path, lines] : after) {
      for (const std::string& line : lines) {
        // `retired` has just the lines of earlier goings here, as those of this one are added at
        // the end. None of them may come back with an older text.
        if (!retired.contains(line) || left.contains(path) || has(before, path, line)) continue;
        if (stayed.contains(line)) continue;  // another chat has deleted the file since
        faults.push_back(path + " has again " + line);
      }
    }
    for (const auto& [path, lines] : staged()) {
      if (!before.contains(path)) continue;  // nobody else may have these lines any more
      for (const std::string& line : lines) {
        // The index has to lose these lines too. The entry "git index" in the list excuses it as a
        // whole, a path just that file.
        if (is_of(line, chat, gone) && !left.contains(path) && !left.contains("git index")) {
          faults.push_back(path + " still has staged " + line);
        }
      }
    }
    std::erase_if(deletions, [&](const Deletion& it) {
      if (std::ranges::count(gone, it.turn) == 0) return false;
      for (const std::string& line : it.lines) {
        if (is_of(line, chat, gone) || retired.contains(line)) continue;
        // Other lines that these turns had deleted must be back. Any file will do, since the text
        // may stand under another name by now.
        if (is_new_to_all(it.path)) continue;
        const bool is_there = std::ranges::any_of(
            after, [&](const auto& file) { return has(after, file.first, line); });
        // The colleague's file may have its other name by now.
        const bool is_renamed =
            (it.path == "t1" && left.contains("r1")) || (it.path == "r1" && left.contains("t1"));
        if (!is_there && !left.contains(it.path) && !is_renamed) {
          faults.push_back(it.path + ", once deleted, lacks " + line);
        }
      }
      // The deletion is settled with its turn, whether or not it has led to a fault.
      return true;
    });
    // Nor need others bring them back.
    for (Deletion& it : deletions) {
      std::erase_if(it.lines, [&](const std::string& line) { return is_of(line, chat, gone); });
    }
    // Goes through the files as they were before, because most of these lines should be gone from
    // `after`. Those that are still there are noted in `stayed`, so that a later going back isn't
    // blamed for them.
    for (const auto& [path, lines] : before) {
      for (const std::string& line : lines) {
        if (!is_of(line, chat, gone)) continue;
        retired.insert(line);
        if (has(after, path, line)) stayed.insert(line);
      }
    }
    // The chat's own count starts again from here, but the numbers in the ids go on. After A3 has
    // gone the next turn may be A7, so its lines aren't mistaken for retired ones.
    chat.turns.resize(target);
  }

  std::mt19937 random;
  const TestRepository first;
  fs::path work, theirs;
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  SessionTurns stored_turns{sessions};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{sessions, nullptr, &checkpoints};
  const RollbackJournals journals{roots};
  // Lines since the last checkpoint: those of commands, and what the user has saved by another
  // program.
  std::set<std::string> unkept, unkept_of_user;
  std::set<std::string> perhaps_commands;  // lines of his that nobody can tell from a command's
  std::set<std::string> shared;  // outputs of commands beside which anybody may have written
  // Stands after the stores that the ports and recorders are built on, and is thus destroyed
  // before them.
  std::vector<Chat> chats;
  std::vector<Deletion> deletions;
  std::set<std::string> edited;   // lines of edits
  std::set<std::string> retired;  // lines of turns that have gone
  std::set<std::string> stayed;   // those of them that were only named
  // Lines that a command has brought back by git, by their files; and the turn that it was of.
  std::map<std::pair<std::string, std::string>, int> checked_out;
  int count = 0, turns = 0;
  bool is_evening = false;
};

class GoingBack : public testing::TestWithParam<unsigned> {};

TEST_P(GoingBack, LosesNothingOfOthers) {
  // The same days for all who build; GTEST_RANDOM_SEED names others.
  const unsigned seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed)) + GetParam();
  BesideOthers all(seed);
  all.run(80);
  EXPECT_THAT(all.faults, testing::IsEmpty()) << "The seed is " << seed << "\n" << all.story;
}
// One in each kind of repository.
INSTANTIATE_TEST_SUITE_P(, GoingBack, testing::Values(0, 3, 5));

}  // namespace
}  // namespace brask
