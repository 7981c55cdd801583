/*
 * Sends requests through a RequestOrder and checks in which order they finish, or that they are
 * refused. Most tests use take(), which lines a request up at once and has a task wait for its
 * turn, hold it for a while and write its name into done_. What hangs holds its turn until gate_
 * is set, so the gate has to open before done() can collect every task. Two tests hold turns
 * directly, as they only ask whether begin() throws.
 */
#include "base/rpc/request_order.h"

#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// Requests that have come one after the other, each with a task of its own that is slow to begin.
class RequestOrderTest : public testing::Test {
 protected:
  void take(const Taking& taking, const Json& params, const std::string& name,
            Duration lasts = 10ms) {
    // The capture makes the turn, so turns are lined up in the order of the calls, however late
    // the tasks begin. It is dropped with the closure, after the name is written, so whoever waits
    // for it writes later.
    tasks_.spawn([this, turn = order_.line_up(taking, params), name, lasts] {
      try {
        if (turn) turn->begin();
      } catch (const Failure&) {
        done_.lock()->push_back(name + " refused");
        return;
      }
      if (lasts == kHangs) {
        wait_for(gate_.until(true));
      } else {
        sleep_for(lasts);
      }
      done_.lock()->push_back(name);
    });
  }

  std::vector<std::string> done() {
    EXPECT_TRUE(within(60s, [this] {
      while (!tasks_.empty()) wait_for(tasks_.next());
    }));
    return *done_.lock();
  }

  static constexpr Duration kHangs = Duration::max();
  RequestOrder order_{1s};  // more than a busy machine needs for what lasts some milliseconds
  Watched<bool> gate_;
  Guarded<std::vector<std::string>> done_;
  // Declared last, so it is destroyed before the order, the gate and the list that its tasks use.
  TaskGroup<> tasks_;
};

TEST_F(RequestOrderTest, KnowsWhatIsTheSameByAnyOfItsNames) {
  const Taking note = saves("note", {"id", "note.id", "folder", "note_folder"});
  // Both mean note "a" in folder 7. The second says so inside "request" and by other names, with
  // blanks around the id and a member that doesn't count.
  const Json same[] = {{{"id", "a"}, {"folder", 7}},
                       {{"request", {{"note", {{"id", " a\n"}}}, {"note_folder", 7}, {"x", 1}}}}};
  const Json others[] = {{{"id", "a"}}, {{"id", "a"}, {"folder", "b"}}, {{"id", 7}}, {}};
  const auto first = order_.line_up(note, same[0]);
  first->begin();
  EXPECT_THAT(failure_of([&] { order_.line_up(note, same[1])->begin(); }),
              testing::StartsWith("Nothing was changed"));
  for (const Json& other : others) order_.line_up(note, other)->begin();
  order_.line_up(saves("folder", {"id", "folder"}), same[0])->begin();
  EXPECT_EQ(order_.line_up({}, same[0]), nullptr);
}

// They are many when the machine has much to do, and then all of them wait for more than a moment.
TEST_F(RequestOrderTest, LetsKeysOvertakeOnlyOneThatHangs) {
  const Taking keys = types_into("terminal", {"id"});
  std::vector<std::string> typed;
  // Twenty keys of 80ms take 1.6s, so the last waits about 1.5s, longer than the patience of 1s,
  // and still has to come in its place.
  for (char key = 'a'; key <= 't'; ++key) {
    typed.emplace_back(1, key);
    take(keys, {{"id", "t"}}, typed.back(), 80ms);
  }
  EXPECT_EQ(done(), typed);
  take(keys, {{"id", "t"}}, "hangs", kHangs);
  take(keys, {{"id", "t"}}, "x");
  EXPECT_TRUE(within(60s, [&] { wait_for(tasks_.next()); }));
  EXPECT_EQ(done_.lock()->back(), "x");
  gate_.set(true);
}

TEST_F(RequestOrderTest, RefusesASaveBehindOneThatHangsAndNoWord) {
  take(saves("note", {"id"}), {{"id", "a"}}, "older save", kHangs);
  take(saves("note", {"id"}), {{"id", "a"}}, "newer save");
  // Lasts twice the patience of 1s, yet the second word is neither refused nor ahead of it.
  take(tells("chat", {"id"}), {{"id", "a"}}, "first word", 2s);
  take(tells("chat", {"id"}), {{"id", "a"}}, "second word");
  // Three of the four finish while the older save hangs. With the gate open sooner, that save
  // could end before the newer one is refused.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(within(60s, [&] { wait_for(tasks_.next()); }));
  gate_.set(true);
  EXPECT_THAT(done(), testing::ElementsAre("newer save refused", "first word", "second word",
                                           "older save"));
}

TEST_F(RequestOrderTest, RefusesNobodyInALongLine) {
  std::vector<std::string> saved;
  for (char name = 'a'; name <= 'j'; ++name) {
    saved.emplace_back(1, name);
    take(saves("note", {"id"}), {{"id", "n"}}, saved.back(), 40ms);
  }
  EXPECT_EQ(done(), saved);
}

TEST_F(RequestOrderTest, StartsWhatWasSavedBeforeAndHoldsNoSaveUp) {
  const Taking lists = saves("servers");
  const Taking starts = after_saving("servers", types_into("server", {"id"}));
  // Both later requests wait about 100ms for this one. Then "remove" needs 10ms and "start" 300ms
  // side by side; if "remove" waited for "start", it would come last.
  take(lists, {{"id", "a"}}, "add", 100ms);
  take(starts, {{"id", "a"}}, "start", 300ms);
  take(lists, {{"id", "a"}}, "remove");
  EXPECT_THAT(done(), testing::ElementsAre("add", "remove", "start"));
}

TEST_F(RequestOrderTest, KeepsWhatIsMovedBetweenItsOldPlaceAndItsNewOne) {
  const Taking save = saves_files({"path"});
  const Taking move = saves_files({"from", "to"});
  take(save, {{"path", "/r/a"}}, "save a", 60ms);
  take(move, {{"from", "/r/a"}, {"to", "/r/b"}}, "move", 60ms);
  take(save, {{"path", "/r/b"}}, "save b", 0ms);
  // Names one place twice, which must not make it wait for itself.
  take(move, {{"from", "/r/b"}, {"to", "/r/b"}}, "stay", 0ms);
  EXPECT_THAT(done(), testing::ElementsAre("save a", "move", "save b", "stay"));
}

// An editor that loses the focus saves, and the click that took it stages, commits or renames.
TEST_F(RequestOrderTest, TakesFilesAsTheyWereSavedBefore) {
  const Taking save = saves_files({"path"});
  const Taking commit = after_files({"repository"}, tells("repository", {"repository"}));
  const Taking move = saves_files({"from", "to"});
  const Taking paste = after_files({"sources"});
  take(save, {{"path", "/r/a/x"}}, "save", 60ms);
  take(commit, {{"repository", "/r/"}}, "commit", 0ms);
  EXPECT_THAT(done(), testing::ElementsAre("save", "commit"));

  // Nobody waits for the commit because of that.
  done_.lock()->clear();
  // Hangs through this round without changing files, so the four requests after it have to finish
  // before the gate opens.
  take(commit, {{"repository", "/r"}}, "long commit", kHangs);
  take(save, {{"path", "/r/a/y"}}, "save", 60ms);
  take(move, {{"from", "/r/a"}, {"to", "/r/b"}}, "move", 60ms);
  take(save, {{"path", "/r/b/x"}}, "save where it has moved", 30ms);
  take(paste, {{"sources", JsonArray{"/q", "/r/b"}}}, "paste", 0ms);
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(within(60s, [&] { wait_for(tasks_.next()); }));
  gate_.set(true);
  EXPECT_THAT(done(), testing::ElementsAre("save", "move", "save where it has moved", "paste",
                                           "long commit"));
}

// Each request names the same by another way, and "tree" is one that git keeps.
TEST_F(RequestOrderTest, LooksWherePathsLead) {
  const TemporaryDirectory files;
  std::filesystem::create_directories(files / "tree/inner");
  std::filesystem::create_directory_symlink(files / "tree/inner", files / "link");
  const Taking save = saves_files({"path"});
  // Cuts a path behind its last "/tree", so ".../tree/inner" and ".../tree" both give ".../tree".
  static constexpr Taking commit = changes_whole(
      [](const std::string& path) { return path.substr(0, path.rfind("/tree") + 5); }, {"path"});
  static constexpr Taking checkout = changes_files(commit), push = leaves(commit);
  const struct {
    const Taking& earlier;
    const char* its_path;
    const Taking& later;
    const char* path;
    bool waits;
  } cases[] = {
      {save, "link/../new", commit, "link", true},
      {save, "tree/f", push, "link", true},
      {commit, "link", checkout, "tree", true},
      {commit, "tree", push, "tree/inner", true},
      {checkout, "link", save, "tree/f", true},
      {commit, "tree/inner", save, "link/f", false},
      {checkout, "link", save, "link/../../f", false},
  };
  // The link leads to tree/inner, so "link/../new" is tree/new and concerns a commit in tree,
  // though its text alone would put it outside. "link/../../f" lies beside tree and is free.
  for (const auto& it : cases) {
    const auto line_up = [&](const Taking& taking, const char* path) {
      return order_.line_up(taking, {{"path", (files / path).string()}});
    };
    // The earlier turn is held throughout, so a later one that has to wait is refused after 1s. An
    // empty text means that it could begin.
    const auto earlier = line_up(it.earlier, it.its_path), later = line_up(it.later, it.path);
    earlier->begin();
    EXPECT_EQ(!failure_of([&] { later->begin(); }).empty(), it.waits) << it.its_path << it.path;
  }
}

TEST_F(RequestOrderTest, HoldsNobodyUpBehindOneThatLeaves) {
  static constexpr Taking change = tells("repository", {"path"});
  take(change, {{"path", "a"}}, "commit", 60ms);
  take(leaves(change), {{"path", "a"}}, "push", kHangs);
  take(change, {{"path", "a"}}, "add", 0ms);
  while (done_.lock()->size() < 2) sleep_for(1ms);
  // The commit and "add" are done by now; opened sooner, the gate could let the push end before
  // "add".
  gate_.set(true);
  EXPECT_THAT(done(), testing::ElementsAre("commit", "add", "push"));
}

}  // namespace
}  // namespace brask
