/*
 * Runs RollbackJournals against real files in a temporary directory, with a workspace that an
 * agent has changed and an engine history of two turns. Most tests take plan(), alter a few of its
 * changes, apply it and compare texts_in() with `before` or `after`. For a crash, a forked child
 * applies the plan and dies at a chosen point, in a callback of the plan or by a file size limit;
 * the parent waits for it, has the journals recover and looks at the same directory. The children
 * leave by _exit() or a signal, so what they find out reaches the parent only as a status or as
 * files.
 */
#include "changes/undo/rollback_journal.h"

#include <grp.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "agent/history/session_tree.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/hanging_drive.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"
#include "base/git/trusted.h"
#include "changes/undo/staged.h"
#include "sessions/store/metadata_files.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

void write(const fs::path& path, std::string_view text) {
  fs::create_directories(path.parent_path());
  // Cuts off what a file held and keeps its inode, so other hard links see the new text too.
  std::ofstream(path) << text;
}

// Every file below a directory, with its text and whether it may be run.
std::map<std::string, std::string> texts_in(const fs::path& directory) {
  std::map<std::string, std::string> files;
  // The iterator doesn't go into linked directories, and is_directory() follows links. So a link
  // to a directory, like an empty directory, doesn't show up in the result; tests that care look
  // for these themselves.
  for (const auto& entry : fs::recursive_directory_iterator(directory)) {
    if (entry.is_directory()) continue;
    const bool runs = (entry.status().permissions() & fs::perms::owner_exec) != fs::perms::none;
    files[entry.path().lexically_relative(directory)] =
        read_file(entry.path()).value() + (runs ? " (program)" : "");
  }
  return files;
}

// A session with two turns in the engine's history, and a workspace that the second has changed.
class Rollback : public testing::Test {
 protected:
  // `leaf` is the entry of turn 1, while the history stands at turn 2; so a plan with this leaf
  // has something to switch. `before` is read last, when the whole workspace is there.
  Rollback() {
    write(work / "edited", "new");
    write(work / "run.sh", "new");
    // Readable for owner and group, but nobody may run it; ChangesEverything derives the
    // permissions after the rollback from this.
    fs::permissions(work / "run.sh", fs::perms(0640));
    write(work / "made/by/agent", "new");
    write(work / "was_file/now/directory", "new");
    write(work / "was_directory", "new");
    fs::create_directories(session);
    SessionTree tree = history();
    tree.append(ModeSwitch{"a", "b"}, "turn 1");
    leaf = tree.active_leaf();
    tree.append(ModeSwitch{"b", "c"}, "turn 2");
    before = texts_in(work);
  }

  // Opens the history from disk each time, so that a test sees what apply() or another process has
  // written and not a tree from before.
  SessionTree history() const {
    return SessionTree::open(roots.user_root / "kernel_sessions/s/session.jsonl", {});
  }

  static std::function<std::string()> text(std::string it) {
    return [it] { return it; };
  }
  // For the last file: the system kills the process when all are in their places, since what is
  // kept for the undo needs a longer record than the notes of `files`.
  static std::function<std::string()> death_behind(rlim_t files) {
    // RLIMIT_FSIZE holds for each file the process writes from here on, and a write past it brings
    // SIGXFSZ. With 8 files that's 8 * 70 = 560 bytes. The limit can't be lifted again without
    // privileges, so this belongs in a forked child. The file itself gets an empty text, which
    // fits under any limit.
    return [most = files * 70] {
      const rlimit little{most, most};
      ::setrlimit(RLIMIT_FSIZE, &little);
      return "";
    };
  }
  // The order counts: the file `was_directory` has to go before a file can be made below that
  // name. Tests also pick changes by position, such as 0 for made/by/agent, 2 for edited, 3 for
  // run.sh and the last for was_file, so new ones are best added by the tests themselves.
  RollbackPlan plan() const {
    return {.session_id = "s",
            .session_dir = session,
            .workspace = work,
            .files = {{.path = work / "made/by/agent"},
                      {.path = work / "was_directory"},
                      {.path = work / "edited", .content = text("old")},
                      {.path = work / "run.sh", .content = text("old"), .executable = true},
                      {.path = work / "deleted/by/agent", .content = text("old")},
                      {.path = work / "was_directory/with/file", .content = text("old")},
                      {.path = work / "was_file", .content = text("old"), .replaces_others = true}},
            .leaf = leaf};
  }
  // Somebody else does it, in a process of his own. Gives 0 when all went well, and 1 when nothing
  // has changed.
  int apply_as(bool (*become)(), const RollbackPlan& plan) const {
    const pid_t child = ::fork();
    if (child == 0) {
      // 2 tells that the child couldn't become the other user, which no test takes for a result of
      // apply().
      if (!become()) ::_exit(2);
      // RecoveryRequired is a Failure as well, so it has to be caught first; else 4 would come out
      // as 1, "nothing has changed".
      try {
        journals.apply(plan);
      } catch (const RecoveryRequired&) {
        ::_exit(4);
      } catch (const Failure&) {
        ::_exit(1);
      }
      ::_exit(0);
    }
    int status = -1;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    return WEXITSTATUS(status);
  }
  // What plan() leads to. The files made/by/agent, was_directory and was_file/now/directory are
  // missing here because they have to be gone.
  const std::map<std::string, std::string> after = {{"edited", "old"},
                                                    {"run.sh", "old (program)"},
                                                    {"deleted/by/agent", "old"},
                                                    {"was_directory/with/file", "old"},
                                                    {"was_file", "old"}};

  // The members are set up in this order, and the paths and roots below are built from
  // `directory`. It also goes last, after all that uses it.
  const TemporaryDirectory directory;
  const StorageRoots roots = StorageRoots::from_user_root(directory / "data");
  const fs::path work = directory / "work";
  const fs::path session = directory / "J\xf6rg/s";  // a home whose name isn't UTF-8
  const RollbackJournals journals{roots};
  std::string leaf;
  std::map<std::string, std::string> before;
};

// The plain case: files are removed, made, rewritten and swapped with directories, and the history
// is switched along with them.
TEST_F(Rollback, ChangesEverything) {
  journals.apply(plan());
  EXPECT_EQ(texts_in(work), after);
  // texts_in() shows no empty directories, so this looks whether the folders went with their last
  // file.
  EXPECT_FALSE(fs::exists(work / "made"));
  // Whoever may read may now run: 0640 has the read bit for owner and group, so both get the run
  // bit, and others still get nothing.
  EXPECT_EQ(fs::status(work / "run.sh").permissions(), fs::perms(0750));
  EXPECT_EQ(history().active_leaf(), leaf);
  // is_empty() throws for a directory that isn't there, so this also needs the journals to have
  // made theirs.
  EXPECT_TRUE(fs::is_empty(roots.user_root / "rollback-transactions"));
}

// The link comes first, and leads anywhere.
TEST_F(Rollback, WritesNothingBehindALink) {
  const fs::path home = directory / "home";
  fs::create_directory(home);
  RollbackPlan plan{.session_id = "s", .session_dir = session, .workspace = work};
  // The text of a link is its target. Once the first change is done, the path of the second leads
  // into `home`; `may_stay` lets it be passed over instead of failing the whole plan.
  plan.files = {{.path = work / "to_home", .content = text(home), .is_link = true},
                {.path = work / "to_home/.profile", .content = text("agent's"), .may_stay = true}};
  plan.finish = [&](const auto& stayed) {
    // The reason is empty because the journals passed the file over themselves, not because the
    // system refused.
    EXPECT_THAT(stayed, testing::ElementsAre(testing::Pair(work / "to_home/.profile", "")));
  };
  journals.apply(plan);
  EXPECT_TRUE(fs::is_empty(home));
}

// A file that was removed comes back as it was, however large it is, and so do links to nothing.
TEST_F(Rollback, BringsBackTheVeryFile) {
  // More than a year back, so that a file which merely got the current date can't pass.
  const fs::file_time_type then = fs::file_time_type::clock::now() - std::chrono::hours(9999);
  RollbackPlan plan{.session_id = "s", .session_dir = session, .workspace = work};
  // One tiny file and one of 9 MB, as large files may be handled without being read.
  for (const std::size_t size : {3, 9'000'000}) {
    const fs::path kept = directory / std::to_string(size);
    write(kept, std::string(size, 'x'));
    fs::last_write_time(kept, then);
    // Neither private nor private/in exists yet, so `folder_mode` has to show on the new folder.
    // `mode` counts without `executable` here, since there is no file whose permissions could be
    // kept.
    plan.files.push_back({.path = work / "private/in" / kept.filename(),
                          .content = [kept] { return read_file(kept).value(); },
                          .stored_at = kept,
                          .folder_mode = 0700,
                          .mode = 04640});
  }
  plan.files.push_back({.path = work / "link", .content = text("none"), .is_link = true});
  journals.apply(plan);
  for (const char* const name : {"3", "9000000"}) {
    const fs::path file = work / "private/in" / name;
    EXPECT_EQ(read_file(file), read_file(directory / name));
    EXPECT_EQ(fs::last_write_time(file), then);
    // Writing to a file or changing its owner can clear the set-user-ID bit, so 04640 is only
    // whole if it's set after those.
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(04640));
  }
  EXPECT_EQ(fs::status(work / "private/in").permissions(), fs::perms(0700));
  // exists() would follow the link and find nothing, so the link itself is read.
  EXPECT_EQ(fs::read_symlink(work / "link"), "none");
  // A new Undos knows only what is on disk. The files, and the link too, have to be gone again
  // after this.
  Undos(roots).bring_back("s", plan.undo_id);
  EXPECT_EQ(texts_in(work), before);
}

// Goes back, undoes that, and undoes the undo, with a link among the files that a careless write
// would follow.
TEST_F(Rollback, ComesBackAndGoesAgain) {
  // A link has taken the place of a folder, and leads to a file of the same name.
  write(directory / "elsewhere/file", "new");
  fs::create_directory_symlink(directory / "elsewhere", work / "was_folder");
  RollbackPlan wanted = plan();
  // A link is no regular file, so it takes `replaces_others` to remove it. That has to come first,
  // or the path of the next change would lead to elsewhere/file.
  wanted.files.push_back({.path = work / "was_folder", .replaces_others = true});
  wanted.files.push_back({.path = work / "was_folder/file", .content = text("old")});
  journals.apply(wanted);
  EXPECT_EQ(read_file(work / "was_folder/file"), "old");
  const auto now = texts_in(work);

  const Undos undos(roots);
  // Bringing files back is a change of its own: its result has an `undo_id`, by which the same
  // files go again below.
  const auto back = undos.bring_back("s", wanted.undo_id);
  EXPECT_TRUE(back.reasons.empty());
  EXPECT_TRUE(fs::is_symlink(work / "was_folder"));
  fs::remove(work / "was_folder");
  EXPECT_EQ(texts_in(work), before);
  // The link is made anew with the same target, and has to count as the one that was brought back:
  // the next undo gives no reasons against it.
  fs::create_directory_symlink(directory / "elsewhere", work / "was_folder");
  EXPECT_TRUE(undos.bring_back("s", back.undo_id).reasons.empty());
  EXPECT_EQ(texts_in(work), now);
  // Had any step written through the link, this file would hold "old".
  EXPECT_EQ(read_file(directory / "elsewhere/file"), "new");
}

TEST_F(Rollback, ChangesNothingWhenOneFileIsNotWhatItWas) {
  RollbackPlan wrong = plan();
  // The last change is the one refused, so what was done for the six before it has to go back.
  wrong.files.back().is_expected = [](const fs::path&) { return false; };
  EXPECT_THROW(journals.apply(wrong), Failure);
  EXPECT_EQ(texts_in(work), before);

  wrong = plan();
  // The file comes while its own content is asked for, as if the user had saved it in that moment.
  // No `is_expected` is needed for apply() to notice.
  wrong.files.push_back({.path = work / "came/since", .content = [&] {
                           write(work / "came/since", "by the user");
                           return "old";
                         }});
  EXPECT_THROW(journals.apply(wrong), Failure);
  // Taking everything back must not take the user's new file along.
  before["came/since"] = "by the user";
  EXPECT_EQ(texts_in(work), before);
  EXPECT_NE(history().active_leaf(), leaf);
}

// What goes needs its room until all the rest is written.
TEST_F(Rollback, ChangesNothingOnAFullDisk) {
  const fs::path disk = directory / "disk";
  fs::create_directory(disk);
  // The mount covers the empty folder with a disk of 1 MiB, on which space can really run out.
  if (::mount("none", disk.c_str(), "tmpfs", 0, "size=1m") != 0) {
    GTEST_SKIP() << "only root can make a small disk";
  }
  // A shared_ptr calls its deleter for a null pointer as well, so this unmounts at the end of the
  // test also when an expectation fails, and before the temporary directory is removed.
  const std::shared_ptr<void> mounted(nullptr, [&](void*) { ::umount2(disk.c_str(), MNT_DETACH); });
  // Four bytes longer than the whole disk, so it's full for certain. The stream drops what doesn't
  // fit, which is why `full` is read back from the disk.
  write(disk / "made", "new " + std::string(1 << 20, 'x'));
  const auto full = texts_in(disk);
  // `made` goes first, but its room isn't free yet, as it may have to come back. So the 99999
  // bytes of the second file don't fit, and the removal has to be undone.
  const RollbackPlan plan{
      .session_id = "s",
      .session_dir = session,
      .workspace = disk,
      .files = {{.path = disk / "made"},
                {.path = disk / "deleted", .content = text(std::string(99999, 'o'))}}};
  EXPECT_THROW(journals.apply(plan), Failure);
  EXPECT_EQ(texts_in(disk), full);
}

// Each change gets its own kind of disturbance, and `may_stay` turns each into a file that is
// passed over while the others go through.
TEST_F(Rollback, PassesOverWhatIsSavedMeanwhile) {
  RollbackPlan busy = plan();
  busy.files[3].is_expected = [&](const fs::path&) {
    write(work / "run.sh", "saved again");
    return false;
  };
  busy.files[2].is_expected = [](const fs::path&) { return false; };
  write(work / "removed", "new");
  // Does two things at its turn: it makes its own file, and removes one whose turn is still to
  // come. So `removed` has to stand behind it in the plan.
  busy.files.push_back({.path = work / "came/since", .content = [&] {
                          write(work / "came/since", "by the user");
                          fs::remove(work / "removed");
                          return "old";
                        }});
  // It's there when apply() begins and gone at its turn. That counts as a change by the user, so
  // it isn't made anew.
  busy.files.push_back({.path = work / "removed", .content = text("old")});
  // He may also add a line to what was found to be as expected.
  const auto add_line = [](const fs::path& path) {
    // Writes by the path, as an editor would, and not by the name that it's given. The text
    // becomes "new, and a line" only because the path still leads to the old file at this time.
    return [path](const fs::path&) {
      std::ofstream(path, std::ios::app) << ", and a line";
      return true;
    };
  };
  // This one was to be removed. Though `is_expected` says yes, the line added during the call has
  // to keep it.
  busy.files[0].is_expected = add_line(work / "made/by/agent");
  write(work / "typed", "new");
  // What a file with one more name held is kept as a copy.
  fs::create_hard_link(work / "typed", directory / "twin");
  busy.files.push_back(
      {.path = work / "typed", .content = text("old"), .is_expected = add_line(work / "typed")});
  for (FileChange& it : busy.files) it.may_stay = true;
  const StayedFiles stayed = journals.apply(busy);
  for (const char* name : {"made/by/agent", "edited", "run.sh", "came/since", "removed", "typed"}) {
    EXPECT_TRUE(stayed.contains(work / name)) << name;
  }
  // Of ten changes six are passed over; was_directory, deleted/by/agent, was_directory/with/file
  // and was_file still happen.
  EXPECT_EQ(stayed.size(), 6u);
  auto expected = after;
  expected["made/by/agent"] = expected["typed"] = "new, and a line";
  expected["edited"] = "new";
  // No "(program)" behind it: a file that was passed over doesn't get the run bits either.
  expected["run.sh"] = "saved again";
  expected["came/since"] = "by the user";
  EXPECT_EQ(texts_in(work), expected);
  EXPECT_TRUE(fs::is_empty(roots.user_root / "rollback-transactions"));

  // He goes on with it, and hears nothing of it when the others come back.
  std::ofstream(work / "typed", std::ios::app) << ", and another";
  // What was passed over is no part of the undo, so the line added to `typed` since is no
  // conflict.
  EXPECT_THAT(Undos(roots).bring_back("s", busy.undo_id).reasons, testing::IsEmpty());
  EXPECT_EQ(read_file(work / "typed"), "new, and a line, and another");
}

// The group of the files is that of another program, which reads them.
struct RollbackOfOthers : Rollback, testing::WithParamInterface<bool> {
  static constexpr unsigned kNobody = 65534, kOthers = 4242;

  // The user has to change last: after setuid() the process has no right any more to set its
  // groups.
  static bool become_nobody() {
    return ::setgroups(0, nullptr) == 0 && ::setgid(kNobody) == 0 && ::setuid(kNobody) == 0;
  }
  // Root there knows no other group.
  static bool enter_container() {
    if (::unshare(CLONE_NEWUSER) != 0) return false;
    // Without privileges outside the namespace, the kernel accepts a gid_map only after setgroups
    // has been denied, so this has to come before the maps.
    std::ofstream("/proc/self/setgroups") << "deny" << std::flush;
    for (const char* map : {"/proc/self/uid_map", "/proc/self/gid_map"}) {
      // Maps the single id 0 to itself. All others, kOthers among them, are unknown inside, and
      // files can't be given to them there. Flushing makes the write happen before the stream is
      // tested.
      if (!(std::ofstream(map) << "0 0 1" << std::flush)) return false;
    }
    return ::geteuid() == 0;
  }
};

INSTANTIATE_TEST_SUITE_P(InAContainer, RollbackOfOthers, testing::Bool());

// As after "sudo chown -R me".
TEST_P(RollbackOfOthers, LeavesFilesToTheirGroup) {
  if (::geteuid() != 0) GTEST_SKIP() << "Only root gives files to others";
  // Root in the container is user 0 outside as well, so the files belong to whoever applies the
  // plan in both cases.
  const unsigned owner = GetParam() ? 0 : kNobody;
  fs::create_directories(roots.user_root);
  for (const auto& it : fs::recursive_directory_iterator(directory.path())) {
    ASSERT_EQ(::lchown(it.path().c_str(), owner, kOthers), 0);
  }
  // The iterator above doesn't give the directory itself.
  ASSERT_EQ(::chown(directory.path().c_str(), owner, owner), 0);
  // The failing run comes first, as it has to leave everything for the second to start from.
  for (const bool fails : {true, false}) {
    RollbackPlan done = plan();
    if (fails)
      done.files.push_back(
          {.path = work / "x", .content = []() -> std::string { throw Failure("No"); }});
    // The last file throws when the others have had their turn, so they go back and apply() throws
    // a plain Failure: status 1.
    EXPECT_EQ(apply_as(GetParam() ? enter_container : become_nobody, done), fails ? 1 : 0);
    EXPECT_EQ(texts_in(work), fails ? before : after);
    struct stat edited;
    ASSERT_EQ(::stat((work / "edited").c_str(), &edited), 0);
    // Neither process may give files to this group, so a newly made file in this place would as a
    // rule have another. It has to hold after the failed run too.
    EXPECT_EQ(edited.st_gid, kOthers);
  }
}

// As in "/tmp": everybody adds files there, and only their owner removes them.
TEST_F(Rollback, AddsNothingThatAFolderWouldKeep) {
  if (::geteuid() != 0) GTEST_SKIP() << "Only root gives files to others";
  const fs::path shared = work / "shared";
  write(shared / "edited", "new");
  write(shared / "made", "new");
  // With the sticky bit only the owner of a file, or of the folder, may remove or rename it. Both
  // files stay root's, but mode 0666 lets everybody write into them.
  fs::permissions(shared, fs::perms::all | fs::perms::sticky_bit);
  for (const char* it : {"edited", "made"}) fs::permissions(shared / it, fs::perms(0666));
  fs::create_directories(roots.user_root);
  // Not recursive, on purpose: `shared` and what is in it have to remain root's.
  for (const fs::path& it : {directory.path(), roots.user_root, work, work / "edited"}) {
    ASSERT_EQ(::chown(it.c_str(), RollbackOfOthers::kNobody, RollbackOfOthers::kNobody), 0);
  }
  before = texts_in(work);
  for (const bool fails : {true, false}) {
    RollbackPlan plan{.session_id = "s", .workspace = work};
    // The user can't remove `made`, so it stays. He can write into shared/edited where it is, so
    // that one changes although it can't be replaced.
    plan.files = {{.path = shared / "made", .may_stay = true},
                  {.path = shared / "edited", .content = text("old"), .may_stay = true},
                  {.path = work / "edited", .content = text("old"), .may_stay = true}};
    plan.finish = [&](const StayedFiles& stayed) {
      // An expectation that fails in the child wouldn't be seen by the parent, so a status of its
      // own tells it.
      if (stayed.size() != 1 || !stayed.contains(shared / "made")) ::_exit(3);
      if (fails) throw Failure("No");
    };
    EXPECT_EQ(apply_as(RollbackOfOthers::become_nobody, plan), fails ? 1 : 0);
    if (!fails) before["edited"] = before["shared/edited"] = "old";
    // A second name for one of root's files couldn't be removed again by this user, and would show
    // up here.
    EXPECT_EQ(texts_in(work), before);
  }
}

// The process dies right before that is on record, or right behind it.
TEST_F(Rollback, IsFinishedWhenItIsOnRecord) {
  for (const bool is_on_record : {false, true}) {
    RollbackPlan cut = plan();
    // Without a session directory and a leaf only files change, which is the kind that
    // recover_files() looks after. The record then decides, not the history.
    cut.session_dir.clear();
    cut.leaf.reset();
    cut.record = directory / "record";
    // A record that is there but names another undo must not count as the end of this one.
    write(cut.record, "an earlier one");
    const pid_t child = ::fork();
    if (child == 0) {
      cut.finish = [&](const auto&) {
        if (is_on_record) write(cut.record, "by " + cut.undo_id);
        ::_exit(0);
      };
      journals.apply(cut);
      ::_exit(1);
    }
    int status = -1;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
    // Asked for another workspace, it has to leave this one as it is.
    journals.recover_files(directory / "another project");
    EXPECT_NE(texts_in(work), after);  // what was there is still aside
    journals.recover_files(work);
    EXPECT_EQ(texts_in(work), is_on_record ? after : before);
    // What was taken back offers no undo; what was finished does.
    EXPECT_EQ(Undos(roots).has("s", cut.undo_id), is_on_record);
  }
}

// The user has made a folder with its name since.
TEST_F(Rollback, LetsNoFileWaitForAnother) {
  const pid_t child = ::fork();
  if (child == 0) {
    RollbackPlan cut{.session_id = "s", .workspace = work};
    cut.files = {{.path = work / "run.sh", .content = text("old")},
                 {.path = work / "edited", .content = text("old")}};
    // Dies when both files are in place but nothing is finished, so both have to go back.
    cut.finish = [](const auto&) { ::_exit(0); };
    journals.apply(cut);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  // A folder now has the name that the old file needs. Only `edited` has to wait for it; run.sh
  // comes back at once.
  fs::remove(work / "edited");
  write(work / "edited/his", "");
  journals.recover();
  EXPECT_EQ(read_file(work / "run.sh"), "new");
  // The same text that the rollback had written, so the second recovery can't go by the text to
  // tell whose it is. It has to remember that this file is done.
  write(work / "run.sh", "old");  // by now that's his
  fs::rename(work / "edited", directory / "moved");
  journals.recover();
  before["run.sh"] = "old";
  EXPECT_EQ(texts_in(work), before);
}

// The process dies before each step in turn.
TEST_F(Rollback, IsSettledAfterACrash) {
  // Each round needs the files to be as at the beginning, so recovery in one is also the setup for
  // the next.
  for (std::size_t step = 0; step < plan().files.size(); ++step) {
    const pid_t child = ::fork();
    if (child == 0) {
      RollbackPlan cut = plan();
      // This hook ends the process for a file that is there; the one for the content does it for a
      // file that is still missing. The empty text stands in for changes without content, and
      // isn't written since the process ends first.
      cut.files[step].is_expected = [](const fs::path&) -> bool { ::_exit(0); };
      cut.files[step].content = [text = cut.files[step].content, &path = cut.files[step].path] {
        if (!fs::exists(path)) ::_exit(0);
        return text ? text() : "";
      };
      journals.apply(cut);
      ::_exit(1);
    }
    int status = -1;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
    journals.recover();
    EXPECT_EQ(texts_in(work), before) << "killed at step " << step;
    // Else he would count as at work on just these files, and the next attempt would leave them.
    EXPECT_TRUE(UserWrites(roots).since(0).steps.empty());
  }
  EXPECT_TRUE(fs::is_empty(roots.user_root / "rollback-transactions"));
}

// Its disk may be out or hang, or somebody has renamed it.
TEST_F(Rollback, WaitsAfterACrashForAProjectThatIsAway) {
  const pid_t child = ::fork();
  if (child == 0) {
    RollbackPlan cut = plan();
    cut.files.back().is_expected = [](const fs::path&) -> bool { ::_exit(0); };
    journals.apply(cut);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  // The drive hangs only for this statement, and recover() has to return nevertheless. Where no
  // such drive can be made, the step is left out.
  if (const HangingDrive drive(work); drive) journals.recover();  // as the daemon starts
  const fs::path renamed = directory / "renamed";
  fs::rename(work, renamed);
  // The old path is gone, so this may neither settle the rollback nor forget it: follow() still
  // needs its notes.
  journals.recover();
  EXPECT_NE(texts_in(renamed), before);
  journals.follow({work, renamed});
  EXPECT_EQ(texts_in(renamed), before);
  EXPECT_TRUE(fs::is_empty(roots.user_root / "rollback-transactions"));
}

// What was staged goes back last, and is there again when the files are.
TEST_F(Rollback, TakesTheIndexAlong) {
  // Lists the entries of the index with their digests, so an empty text means that nothing is
  // staged.
  const auto staged = [&] { return git_text(work, {"ls-files", "-s"}); };
  git_text(work, {"init", "-q"}, {.changes = true});
  trust(work);
  git_text(work, {"add", "edited"}, {.changes = true});
  // Hides the member of the fixture: here it's the index, not the files.
  const std::string before = staged();
  RollbackPlan cut = plan();
  // Takes `edited` out of the index as the last step, with the notes in the directory of the undo,
  // and then ends in the given way. `end` only runs if the index is really empty; otherwise
  // apply() returns and the test fails.
  const auto end_with = [&](const std::function<void()>& end) {
    cut.finish = [&, end](const auto&) {
      unstage(Index(work), {{"edited", {{"", {}, {.exists = true, .content = "new"}}}}}, {},
              Undos(roots).directory_of("s", cut.undo_id));
      if (staged().empty()) end();
    };
    journals.apply(cut);
  };
  EXPECT_THROW(end_with([] { throw Failure("No"); }), Failure);
  EXPECT_EQ(staged(), before);
  const pid_t child = ::fork();
  if (child == 0) {
    end_with([] { ::_exit(0); });
    ::_exit(1);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  ASSERT_EQ(status, 0);
  EXPECT_EQ(staged(), "");
  // Git takes this file as the lock of the index, so recovery can't write the index while it's
  // there, and has to try again next time.
  write(work / ".git/index.lock", "");  // the editor for somebody's commit is open
  journals.recover();
  EXPECT_EQ(staged(), "");
  fs::remove(work / ".git/index.lock");
  journals.recover();
  EXPECT_EQ(staged(), before);
  EXPECT_EQ(read_file(work / "edited"), "new");
}

// The user goes on working before a daemon starts again, and in another window also meanwhile.
TEST_F(Rollback, LosesNothingThatWasSavedAfterACrash) {
  // HEAD, objects and refs are enough for git to see a repository here. HEAD is a file in the
  // workspace, so `before` has to be read again.
  write(work / ".git/HEAD", "ref: refs/heads/main\n");
  for (const char* name : {"objects", "refs"}) fs::create_directories(work / ".git" / name);
  trust(work);
  before = texts_in(work);
  const pid_t child = ::fork();
  if (child == 0) {
    RollbackPlan cut = plan();
    // Seven changes of plan() and this one make the eight that the limit is reckoned for.
    cut.files.push_back({.path = work / "last", .content = death_behind(8)});
    journals.apply(cut);
    ::_exit(1);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  ASSERT_TRUE(WIFSIGNALED(status));
  // Recovery has to wait for this lock, as for somebody who is saving. The pause gives it time to
  // get there, and "old" shows that it hasn't begun to take anything back.
  auto saving = lock_tree(work, FileLockMode::shared, "");
  auto recovery = spawn([&] { journals.recover(); });
  sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(read_file(work / "edited"), "old");
  // All three saves happen after recovery was started and before it gets the lock, so it has to
  // look at the files only once it holds it.
  write(work / "edited", "user's");            // written by the rollback
  write(work / "deleted/by/agent", "user's");  // made by it
  write(work / "made/by/agent", "user's");     // removed by it
  saving.reset();
  recovery.join();
  auto now = texts_in(work);
  for (const char* name : {"edited", "deleted/by/agent", "made/by/agent"}) {
    EXPECT_EQ(now[name], "user's") << name;
    now.erase(name);
    before.erase(name);
  }
  // What the rollback had put aside is still there, too.
  std::erase_if(now, [](const auto& file) {
    return file.first.find(".before-") != std::string::npos && file.second == "new";
  });
  EXPECT_EQ(now, before);
  EXPECT_TRUE(fs::is_empty(roots.user_root / "rollback-transactions"));
}

// Else who writes into one of them has changed both.
TEST_F(Rollback, LeavesNoTwinOfAFileThatWasMovedAfterACrash) {
  RollbackPlan cut = plan();
  // The second change ends the process at its turn, when the first has been made.
  cut.files = {{.path = work / "edited", .content = text("old")},
               {.path = work / "last", .content = []() -> std::string { ::_exit(0); }}};
  const pid_t child = ::fork();
  if (child == 0) journals.apply(cut);
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  fs::rename(work / "edited", work / "moved");
  journals.recover();
  for (const char* name : {"edited", "moved"}) {
    EXPECT_EQ(read_file(work / name), "new") << name;
    // Equal texts could also come from one file with two names; a count of 1 rules that out.
    EXPECT_EQ(fs::hard_link_count(work / name), 1u) << name;
  }
}

// Another daemon may go on meanwhile.
TEST_F(Rollback, IsSeenInListsOfSessionsAlsoWhenACrashHasCutItShort) {
  const MetadataFiles sessions;
  SessionMetadata record{.session_id = "s", .session_name = "before"};
  // Reads through the same object each time, so what it may remember from an earlier call must not
  // hide a change by another process.
  const auto listed = [&] { return sessions.read_all(session.parent_path()).at(0)->session_name; };
  {
    // The lock is held for the write alone and given back before the child needs the session.
    const auto alone = sessions.lock(session.parent_path());
    sessions.write(session.parent_path(), record);
  }
  EXPECT_EQ(listed(), "before");
  const pid_t child = ::fork();
  if (child == 0) {
    // Changes only the child's copy; the parent's record still says "before".
    record.session_name = "after";
    RollbackPlan cut = plan();
    // The metadata is written before the second change sets the limit, here 2 * 70 = 140 bytes, so
    // its own length doesn't matter.
    cut.files = {
        {.path = session / "metadata.json",
         .content = text(write_record_pretty(StoredSessionMetadataFile{.session = record}))},
        {.path = work / "edited", .content = death_behind(2)}};
    journals.apply(cut);
    ::_exit(1);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  ASSERT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(listed(), "after");
  journals.recover();
  // The list has to follow the way back as well, not only the way there.
  EXPECT_EQ(listed(), "before");
}

TEST_F(Rollback, LeavesNothingOfAFileThatWasHalfWritten) {
  const pid_t child = ::fork();
  if (child == 0) {
    RollbackPlan cut = plan();
    // Of 100 bytes only 10 can be written before the signal comes. The limit goes for whatever
    // else the process writes, too.
    cut.files[2].content = [] {
      const rlimit little{10, 10};
      ::setrlimit(RLIMIT_FSIZE, &little);  // the system kills who writes more
      return std::string(100, 'x');
    };
    journals.apply(cut);
    ::_exit(0);
  }
  int status = 0;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  // Had the process not been killed, its status would be an ordinary exit, and the test would show
  // nothing.
  ASSERT_TRUE(WIFSIGNALED(status));
  journals.recover();
  // texts_in() gives every file by name, so a half-written one left beside the others would be
  // seen as well.
  EXPECT_EQ(texts_in(work), before);
}

// A daemon died right behind the switch of the history; by another the session has gone on.
TEST_F(Rollback, IsFinishedWhenTheHistoryHasBeenSwitched) {
  RollbackPlan last = plan();
  const fs::path pending = roots.user_root / "rollback-transactions";
  const pid_t child = ::fork();
  if (child == 0) {
    // Switches the history itself and adds turn 3, so that `leaf` is no longer the active one but
    // lies on the way to it. That has to count as switched. The limit is set after this, as the
    // history may be longer than it allows.
    last.files.push_back({.path = work / "last", .content = [&] {
                            SessionTree tree = history();
                            tree.switch_branch(leaf);
                            tree.append(ModeSwitch{"b", "d"}, "turn 3");
                            return death_behind(8)();
                          }});
    journals.apply(last);
    ::_exit(1);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  ASSERT_TRUE(WIFSIGNALED(status));
  ASSERT_FALSE(fs::is_empty(pending));
  // A note that can't be read must not keep the others from being settled.
  write(pending / "broken.pending", "{");
  journals.recover();
  auto expected = after;
  // Everything goes forward, not back: the last file stays too, with the empty text that its
  // content gave.
  expected["last"] = "";
  EXPECT_EQ(texts_in(work), expected);
  for (const auto& left : fs::directory_iterator(pending)) {
    // Neither the settled note nor the broken one may be tried again at each start. Files with
    // other names may be left.
    EXPECT_THAT(left.path().filename().string(), Not(testing::EndsWith(".pending")));
  }
}

}  // namespace
}  // namespace brask
