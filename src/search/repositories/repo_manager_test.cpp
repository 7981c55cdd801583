/*
 * Runs the manager on real git repositories, changes files and git's state under it, and compares
 * its answers with those of ripgrep, of a scan, or of the manager itself before it had an index.
 * The fixture joins a repository with a manager, and sends searches through a pointer that a test
 * can turn to a second manager. It keeps the last whole answer, so that a test can check which
 * backend gave it. Other tests cover storage that disappears, notifications, reopening with other
 * settings, listing of files, and what git gets to see of the index.
 */
#include "search/repositories/repo_manager.h"

#include <gmock/gmock.h>

#include <array>
#include <chrono>
#include <sstream>

#include "base/async/channel.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/process/run.h"
#include "base/text/numbers.h"
#include "search/repositories/repo_runtime.h"
#include "search/workspace/scanned_repository.h"

namespace brask::search {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using SearchMode = protocol::SearchModeConfig;
using protocol::RepoPhase;
using protocol::SearchBackend;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The manager is a member and the repository a base, so the manager is destroyed first and closes
// its runtimes while the base is still there.
struct OpenRepository : ScannedRepository {
  explicit OpenRepository(Notify notify = [](const auto&) {}) : manager(std::move(notify)) {}

  protocol::OpenRepoParams params() const {
    // Inside .git the index is no part of the working tree, so neither git nor the ripgrep run
    // below comes across it. The spaces test that the path is passed on whole.
    return {.repo_path = path(), .storage_root = path() / ".git/index of words"};
  }
  // The tests use the path as the id, so it has to be spelled as the manager spells the root.
  std::string id() const { return path(); }

  RepoSearchResult search(protocol::QuerySpec query, protocol::PathScope scope = {}) {
    return asked->repo(id())->search({id(), std::move(query), std::move(scope)});
  }
  LineCounts count(const std::string& word) {
    // The whole answer stays in `last`, as tests look at its backend and status after counting.
    last = search({.pattern = word, .search_mode = SearchMode::count_only});
    LineCounts counts;
    for (const auto& [file, lines] : line_counts(last.results)) {
      // Keys are made relative to the root, as count_with_ripgrep() has them, else the two maps
      // could never be equal.
      counts[fs::path(file).lexically_relative(path())] = lines;
    }
    return counts;
  }

  LineCounts count_with_ripgrep(const std::string& word) const {
    // "--no-config" keeps the settings of whoever runs the test out of it. Searching "." from the
    // root gives paths that begin with "./". With no match there is no output, and the counts stay
    // empty.
    const Output output =
        run({.program = "rg",
             .arguments = {"--no-config", "--with-filename", "--count", word, "."},
             .directory = path()});
    LineCounts counts;
    std::istringstream lines(output.text);
    for (std::string line; std::getline(lines, line);) {
      // "./path:12"
      const std::size_t end = line.rfind(':');
      // Here the colon is at 6, so the name is the 4 characters from 2 on, "path", and the number
      // starts at 7. Looking for the last colon leaves those in a file name alone.
      counts[line.substr(2, end - 2)] = *parse_number<std::uint64_t>(line.substr(end + 1));
    }
    return counts;
  }

  // Logs are nothing for git, whether it's told to ignore them or not.
  std::string commit_all_but_logs() const {
    git({"add", "-A", "--", ".", ":!*.log"});
    // Without "--allow-empty" git would fail in a round where nothing has changed.
    git({"commit", "-q", "--allow-empty", "-m", "More"});
    return git({"rev-parse", "HEAD"});
  }

  RepoManager manager;
  RepoManager* asked = &manager;
  RepoSearchResult last;
};

// Whatever people do to the files, a search right after it finds what is there, in one server as in
// another that shares the index.
TEST(RepoManager, NeverFindsWhatWasThereBefore) {
  OpenRepository repository;
  repository.change_files();
  // One commit is there from the start, so any_commit() has something to pick from in the first
  // round.
  std::vector<std::string> commits = {repository.commit_all_but_logs()};
  repository.manager.ensure_repo(repository.params());
  RepoManager second([](const auto&) {});
  // Both managers get the same storage root, and so work with the same index while either may
  // change it.
  second.ensure_repo(repository.params());
  const auto any_commit = [&] {
    return commits[static_cast<std::size_t>(repository.pick(static_cast<int>(commits.size())))];
  };
  int indexed = 0;
  for (int round = 0; round < 150; ++round) {
    // Of the numbers 0 to 14, the five from 10 on go to the default, which makes changed files the
    // most frequent step.
    switch (repository.pick(15)) {
      case 0:
      case 1:
        commits.push_back(repository.commit_all_but_logs());
        break;
      case 2:
        // "-f" throws away local changes that would stop the checkout, and "--detach" leaves the
        // branches where they are.
        repository.git({"checkout", "-q", "-f", "--detach", any_commit()});
        break;
      case 3:
        repository.git({"reset", "-q", any_commit()});  // the files stay
        break;
      case 4:
        // Takes untracked files away too. The stash is never applied again, so to the index these
        // files simply vanish.
        repository.git({"stash", "-q", "-u"});
        break;
      case 5:
        // Nobody waits for the task, so the searches below may come in the middle of the rebuild.
        repository.manager.start_build_base_snapshot(repository.id(), true);
        break;
      case 6:
        // Goes on for one number of three, as reopening is to be rarer than the other steps. The
        // second manager stays open meanwhile.
        if (repository.pick(3) > 0) break;
        repository.manager.close_repo(repository.id());
        repository.manager.open_repo(repository.params());
        break;
      case 7:
      case 8: {
        constexpr std::array kRules = {"", "*.log\n", "/d*/*.log\n"};
        repository.write(repository.pick(2) ? ".gitignore" : ".git/info/exclude",
                         kRules[static_cast<std::size_t>(repository.pick(3))]);
        break;
      }
      case 9:
        repository.write(repository.pick(2) ? "a.log" : "d1/b.log", "alpha beta\ngamma\n");
        break;
      default:
        repository.change_files();
    }
    // Counts down to 0 inclusive, so a pick of 0, 1 or 2 makes one, two or three searches.
    for (int searches = repository.pick(3); searches >= 0; --searches) {
      const std::string word =
          ScannedRepository::kWords[static_cast<std::size_t>(repository.pick(5))];
      // Picked for each search, so that a manager that wasn't asked for some rounds has to catch
      // up with all that happened since.
      repository.asked = repository.pick(2) ? &second : &repository.manager;
      ASSERT_EQ(repository.count(word), repository.count_with_ripgrep(word))
          << "in round " << round;
      // Adds 1 for an answer that didn't come from ripgrep.
      indexed += repository.last.backend != SearchBackend::rg_fallback;
    }
  }
  EXPECT_GT(indexed, 30);  // else ripgrep has only been compared with itself
}

TEST(RepoManager, ForgetsAFileThatGitIsToForget) {
  OpenRepository repository;
  // Committed before there is a rule against it, so the file is tracked.
  repository.write("a.log", "alpha");
  repository.commit();
  repository.manager.ensure_repo(repository.params());
  EXPECT_EQ(repository.count("alpha"), (LineCounts{{"a.log", 1}}));
  repository.write(".gitignore", "*.log");
  // Takes the file out of git's index but leaves it on disk. Until then it was tracked, and an
  // ignore rule has no effect on tracked files.
  repository.git({"rm", "-q", "--cached", "a.log"});
  // The word is still on disk, but its file is now both untracked and ignored. The check is
  // repeated after the commit, when HEAD has moved as well.
  EXPECT_EQ(repository.count("alpha"), LineCounts());
  repository.commit();
  EXPECT_EQ(repository.count("alpha"), LineCounts());
}

// What a search finds doesn't depend on who answers it.
TEST(RepoManager, FindsTheSameWithAndWithoutAnIndex) {
  OpenRepository repository;
  repository.write("a.txt", "one two\nthree\nTWO two\n");
  repository.write("b.md", "two(\nthree\n");
  repository.write("sub/c.txt", "two\nthree\nfour two\n");
  // The length is given because a view made from the bare literal would end before the zero byte,
  // and that byte is what makes the file binary.
  repository.write("binary", std::string_view("two\0", 4));
  repository.commit();
  // Written after the commit, so that the searches meet untracked and ignored files beside the
  // tracked ones.
  repository.write("new.txt", "new two\n");
  repository.write(".gitignore", "ignored.txt\n");
  repository.write("ignored.txt", "two\n");
  // Opening builds no index, so ripgrep has to answer the first round of searches.
  repository.manager.open_repo(repository.params());

  const auto text = [&](const RepoSearchResult& result) {
    std::string all;
    for (const auto& [path, lines] : result.results.line_match_files) {
      all += path + ":";
      for (const auto line : lines) all += std::to_string(line) + ",";
    }
    for (const auto& path : result.results.matched_paths) all += path + ";";
    for (const auto& [path, lines] : result.results.file_counts)
      all += path + std::to_string(lines);
    for (const auto& [path, count] : result.results.file_match_counts) {
      all += path + "*" + std::to_string(count);
    }
    return all + " " + std::to_string(result.results.matched_lines);
  };
  // The checks below pick entries 0, 4 and 5 by position, so an entry put in before them would
  // shift what they test.
  const std::vector<std::pair<protocol::QuerySpec, protocol::PathScope>> searches = {
      {{.pattern = "two"}, {}},
      {{.pattern = "two", .case_insensitive = true, .search_mode = SearchMode::count_matches}, {}},
      {{.pattern = "two", .search_mode = SearchMode::count_only}, {.roots = {"sub", "b.md"}}},
      {{.pattern = "two", .search_mode = SearchMode::files_with_matches}, {.globs = {"*.txt"}}},
      {{.pattern = "two"}, {.roots = {"sub"}, .globs = {"/c.txt"}}},  // as seen from the root
      {{.pattern = "two("}, {}},  // ripgrep refuses it, and so do we
      {{.pattern = "two(", .fixed_strings = true}, {}},
      {{.pattern = "", .patterns = {"four", "new"}}, {.types = {"txt"}}},
      {{.pattern = "t", .word_regexp = true}, {}},
      {{.pattern = "three", .line_regexp = true, .max_count = 1}, {}},
      {{.pattern = "two\\nthree", .multiline = true}, {}},
      {{.pattern = "^t", .multiline = true}, {}},  // in lines beside each other
      {{.pattern = "t\\w+\\s", .multiline = true}, {}},
      {{.pattern = "t\\w+\\s", .multiline = true, .max_count = 1}, {}},
      {{.pattern = "nowhere"}, {}},
  };
  std::vector<std::string> found;
  const auto find_all = [&](SearchBackend backend) {
    std::vector<std::string> all;
    for (const auto& [query, scope] : searches) {
      std::string answer;
      // A refusal is compared like an answer: the text of the failure is added to `answer`, which
      // stays empty when the search throws. The check of the backend is skipped then, too.
      const std::string failure = failure_of([&] {
        RepoSearchResult result = repository.search(query, scope);
        // On a busy machine the index may not be up with the files in time, and ripgrep answers.
        for (const Deadline soon = after(30s); result.backend != backend && Clock::now() < soon;) {
          result = repository.search(query, scope);
        }
        // Also reached when the 30 seconds are over, and then reports the wrong backend instead of
        // trying for ever.
        EXPECT_EQ(result.backend, backend) << query.pattern;
        answer = text(result);
      });
      all.push_back(answer + failure);
    }
    return all;
  };
  const std::vector<std::string> by_ripgrep = find_all(SearchBackend::rg_fallback);
  EXPECT_THAT(by_ripgrep[0], HasSubstr("/a.txt:1,3,"));
  EXPECT_THAT(by_ripgrep[4], HasSubstr("/sub/c.txt:1,3,"));
  EXPECT_THAT(by_ripgrep[5], HasSubstr("invalid regex pattern: "));
  repository.manager.build_base_snapshot(repository.id(), false);
  // Includes the failure for "two(", so the text of a refusal must not depend on the backend
  // either.
  EXPECT_EQ(find_all(SearchBackend::indexed_workspace_view), by_ripgrep);
}

// An index has nothing of other repositories inside, of names that aren't UTF-8, and of what is
// hidden or ignored. A search without it finds all of that, the last two if they are named.
TEST(RepoManager, FindsWhatNoIndexHas) {
  OpenRepository repository;
  // "module" is added to the outer repository below, while the two clones stay untracked.
  for (const char* inner : {"module", "clones/one", "clones/two"}) {
    repository.write(std::string(inner) + "/inner.txt", "two\n");
    repository.git({"init", "-q", inner});
    repository.git({"-C", inner, "add", "."});
    // Git can add a repository inside another only when it has a commit to point to.
    repository.git({"-C", inner, "commit", "-q", "-m", "Inner"});
  }
  repository.write(".gitignore", "out/\n*.log\n");
  // Two names have a lone byte E9, which isn't valid UTF-8. The last has "u" and a combining mark
  // instead of the single character.
  for (const char* file : {"a.txt", "caf\xE9.txt", "d\xE9/b.txt", ".github/ci", "Mu\u0308ller/a"}) {
    repository.write(file, "two\n");
  }
  // Tracked inside an ignored folder, and empty, so it never counts as a match itself.
  repository.write("out/tracked", "");
  // A byte order mark and "two" in UTF-16, 2 + 6 bytes. The length is given because of the zero
  // bytes.
  repository.write("utf16.txt", std::string_view("\xFF\xFEt\0w\0o\0", 8));
  // "-f" is needed for out/tracked, which a rule ignores. What isn't named here stays untracked:
  // the clones, the folder with the byte E9, and "Müller".
  repository.git(
      {"add", "-f", "module", "a.txt", "utf16.txt", "caf\xE9.txt", "out/tracked", ".github"});
  repository.git({"commit", "-q", "-m", "First"});
  repository.write("out/others", "two\n");
  repository.write("a.log", "two\n");
  repository.manager.open_repo(repository.params());

  const std::vector<protocol::PathScope> scopes = {
      {},
      {.roots = {"clones"}},
      {.roots = {"clones/one/inner.txt", "a.txt"}},
      {.globs = {"inner.*"}},
      {.roots = {".github"}},
      {.roots = {"out", "a.log", "a.txt"}},
      {.roots = {"out/others"}},
      {.roots = {"d\uFFFD", "M\u00FCller/a"}},  // as people are told them, and type them
  };
  // A limit of 0 means no limit, as the eight paths expected below show.
  const auto find_all = [&](const protocol::PathScope& scope, std::uint64_t limit) {
    const protocol::QuerySpec query{.pattern = "two",
                                    .global_max_results = limit,
                                    .search_mode = SearchMode::files_with_matches};
    return repository.search(query, scope).results.matched_paths;
  };
  std::vector<std::vector<std::string>> without;
  // Collected before the build, as the measure for the same searches with an index.
  for (const auto& scope : scopes) without.push_back(find_all(scope, 0));
  // Three inner.txt, a.txt, utf16.txt, the two with the byte E9, and "Müller/a". Neither
  // .github/ci nor the ignored out/others and a.log are among them, as no root names them.
  EXPECT_EQ(without[0].size(), 8);
  // out/others, a.log and a.txt; out/tracked is empty.
  EXPECT_EQ(without[5].size(), 3);
  // The replacement character finds the folder with the invalid byte, and the composed letter
  // finds the decomposed one.
  EXPECT_EQ(without[7].size(), 2);
  repository.manager.build_base_snapshot(repository.id(), false);
  for (std::size_t i = 0; i < scopes.size(); ++i) {
    EXPECT_EQ(find_all(scopes[i], 0), without[i]) << i;
  }
  // Eight would match, so the limit has to hold for the index and for what it lacks taken
  // together.
  EXPECT_EQ(find_all({}, 3).size(), 3);

  // What comes and goes while the index is kept.
  repository.write("utf16.txt", "now in UTF-8: two\n");
  // The file matches in either encoding, so the list must stay the same while the file moves
  // between what the index can hold and what it can't.
  EXPECT_EQ(find_all({}, 0), without[0]);
  repository.git({"checkout", "-q", "utf16.txt"});
  EXPECT_EQ(find_all({}, 0), without[0]);
  fs::remove_all(repository / "clones/two");
  fs::rename(repository / "clones/one", repository / "moved");
  // The deleted clone and the old place of the moved one must both be gone, though the index was
  // built when they existed.
  EXPECT_THAT(find_all({.globs = {"inner.*"}}, 0),
              ElementsAre(repository / "module/inner.txt", repository / "moved/inner.txt"));
}

// People clean up, and don't ask who is still running.
TEST(RepoManager, GetsOverTheLossOfItsStorageRoot) {
  OpenRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  auto params = repository.params();
  // Low enough for the four files written after the loss to go beyond it.
  params.refresh.overlay_auto_checkpoint_max_uncommitted_ops = 3;
  repository.manager.ensure_repo(params);
  repository.write("early", "beta");
  EXPECT_EQ(repository.count("beta"), repository.scan("beta"));
  const auto count_files = [&] {
    return repository.manager.repo(repository.id())->glob({repository.id(), {}}).paths.size();
  };
  // Counted before the loss. Each file written in the loop must then raise the count by exactly
  // one.
  std::size_t files = count_files();
  fs::remove_all(*params.storage_root);
  for (const char* file : {"b", "c", "d", "e"}) {
    repository.write(file, "beta");
    EXPECT_EQ(count_files(), ++files);
    EXPECT_EQ(repository.count("beta"), repository.scan("beta"));
  }
  // Nothing here asks for a build, so the index has to come back by itself. Until it does, the
  // answers must be right all the same.
  while (repository.last.backend != SearchBackend::indexed_workspace_view) {
    sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(repository.count("beta"), repository.scan("beta"));
  }
  // An explicit rebuild has to work after the recovery, too.
  repository.manager.build_base_snapshot(repository.id(), true);
  EXPECT_EQ(repository.count("beta"), repository.scan("beta"));
}

// Else "git clone" and "git worktree add" find something in their way.
TEST(RepoManager, LeavesNothingWhereARepositoryWas) {
  OpenRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  auto params = repository.params();
  // Without a storage root the index goes into the repository itself, in the folder removed below.
  params.storage_root = std::nullopt;
  repository.manager.ensure_repo(params);
  // Makes a full look at the files, and throws what that look reports.
  const auto look = [&] { repository.manager.repo(repository.id())->refresh(true); };
  // As it may happen to be when somebody has begun to delete it all.
  fs::remove_all(repository / ".quarrix-index-engine");
  EXPECT_THAT(failure_of(look), HasSubstr("the storage root is gone"));
  // The failed look must not have made the folder again.
  EXPECT_FALSE(fs::exists(repository / ".quarrix-index-engine"));
  fs::remove_all(repository.path());
  EXPECT_THAT(failure_of(look), HasSubstr("the repository is gone"));
  // Closing must not throw when the whole repository is gone, nor write a last checkpoint that
  // brings its folder back.
  repository.manager.close_repo(repository.id());
  EXPECT_FALSE(fs::exists(repository.path()));
}

TEST(RepoManager, TellsOfItsWork) {
  // Declared before the repository and so destroyed after it, since notifications may still arrive
  // while the manager shuts down.
  Channel<protocol::Notification> told;
  OpenRepository repository([&](const protocol::Notification& it) { told.send(it); });
  repository.write("a", "alpha");
  repository.commit();
  protocol::RepoStatus status = repository.manager.open_repo(repository.params());
  EXPECT_EQ(status.phase, RepoPhase::missing_base_snapshot);
  EXPECT_EQ(status.snapshot_key, std::nullopt);

  const protocol::TaskStatus task =
      repository.manager.start_build_base_snapshot(repository.id(), false);
  // The first number of this manager, as opening takes none.
  EXPECT_EQ(task.task_id, "task-1");
  int progress = 0, finished = 0;
  // Progress and changes of status come through the same channel, so it reads on until the task
  // has finished.
  while (finished == 0) {
    const auto next = *told.take();
    progress += std::holds_alternative<protocol::notification::Progress>(next);
    if (const auto* end = std::get_if<protocol::notification::TaskFinished>(&next)) {
      EXPECT_EQ(end->params.task.task_id, "task-1");
      EXPECT_EQ(end->params.task.message, "built base snapshot with 1 documents");
      ++finished;
    }
  }
  EXPECT_GT(progress, 2);
  status = repository.manager.repo(repository.id())->status();
  EXPECT_EQ(status.phase, RepoPhase::ready_clean);
  // The task is no longer active once its end has been told.
  EXPECT_EQ(status.active_task_id, std::nullopt);
  EXPECT_EQ(status.cached_head_count, 1);  // the commit can be gone back to
  EXPECT_EQ(repository.manager.get_task_status("task-1").state, protocol::TaskState::completed);
  EXPECT_FALSE(repository.manager.has_active_tasks());

  repository.write("a", "beta");
  repository.write("b", "beta");
  status = repository.manager.repo(repository.id())->refresh(false);
  EXPECT_EQ(status.phase, RepoPhase::ready_dirty);
  // "a" is in the commit that was indexed, so it counts as modified; "b" isn't, so it counts as
  // new.
  EXPECT_EQ(status.dirty_files.modified, 1);
  EXPECT_EQ(status.dirty_files.new_files, 1);
  const std::string commit = repository.commit();
  status = repository.manager.repo(repository.id())->refresh(false);
  EXPECT_EQ(status.phase, RepoPhase::ready_clean);
  // The base has moved on to the new commit without a build being asked for.
  EXPECT_EQ(status.base_head_commit, commit);

  EXPECT_EQ(failure_of([&] { repository.manager.cancel_task("task-9"); }),
            "protocol error: unknown task_id: task-9");
  repository.manager.close_repo(repository.id());
  // The manager itself throws here, as it no longer has the id in its table.
  EXPECT_EQ(failure_of([&] { repository.manager.repo(repository.id())->status(); }),
            "protocol error: unknown repo_id: " + repository.id());
}

TEST(RepoManager, OpensARepositoryOnce) {
  OpenRepository repository;
  repository.write("sub/a", "alpha");
  repository.commit();
  auto params = repository.params();
  // The count is there only when the call has built an index.
  EXPECT_EQ(repository.manager.ensure_repo(params).indexed_docs, 1);
  params.repo_path /= "sub";
  // A path inside the repository leads to the same root and settings, so the open runtime is used
  // again and nothing is built.
  EXPECT_EQ(repository.manager.ensure_repo(params).indexed_docs, std::nullopt);
  // With other settings it needs another index.
  params.config.max_file_size = 3;
  // "alpha" has 5 bytes, more than the 3 allowed, so the new index has no documents.
  EXPECT_EQ(repository.manager.ensure_repo(params).indexed_docs, 0);
  EXPECT_THAT(repository.count("alpha"), IsEmpty());
  // The file is left out of the search, but the status names it.
  EXPECT_EQ(repository.last.status.too_large_files.value().first, "sub/a");
  params.refresh.base_delta_max_bytes_ratio = -1;
  EXPECT_THAT(failure_of([&] { repository.manager.open_repo(params); }), HasSubstr("ratio"));
  // Would throw if the refused request had closed the repository.
  repository.manager.repo(repository.id())->status();
}

TEST(RepoManager, ListsFilesAsTheyAreNow) {
  OpenRepository repository;
  for (const char* name : {"a.txt", "sub/b.txt", "sub/c.md", "ignored/d.txt"}) {
    repository.write(name, "1");
  }
  repository.write(".gitignore", "/ignored/");
  // The lists below leave it out, though it points to a file that they have.
  fs::create_symlink("a.txt", repository / "link");
  repository.commit();
  repository.manager.open_repo(repository.params());
  const auto glob = [&](protocol::PathScope scope) {
    std::vector<std::string> names;
    for (const auto& path : repository.manager.repo(repository.id())
                                ->glob({repository.id(), std::move(scope)})
                                .paths) {
      // Relative to the root, so that the expected names don't depend on where the repository
      // lies.
      names.push_back(fs::path(path).lexically_relative(repository.path()));
    }
    return names;
  };
  EXPECT_THAT(glob({}), ElementsAre("a.txt", "sub/b.txt", "sub/c.md"));
  EXPECT_THAT(glob({.globs = {"*.txt"}}), ElementsAre("a.txt", "sub/b.txt"));
  EXPECT_THAT(glob({.roots = {"sub"}, .globs = {"*.txt"}}), ElementsAre("sub/b.txt"));
  // Moved without telling git; the next list must show the new place and not the old one.
  fs::rename(repository / "sub/b.txt", repository / "e.txt");
  EXPECT_THAT(glob({.globs = {"*.txt"}}), ElementsAre("a.txt", "e.txt"));
  // Ignores names with a leading dot, then takes back those that begin with ".git". That pattern
  // fits the .git folder as well, which must stay out of the list even so.
  repository.write(".gitignore", ".*\n!.git*\n");
  EXPECT_THAT(glob({}), Not(testing::Contains(testing::StartsWith(".git/"))));
  // "sub/../.." is the parent of the root, and the message names it in resolved form.
  EXPECT_EQ(failure_of([&] { glob({.roots = {"sub/../.."}}); }),
            "protocol error: scope root escapes repo boundary: " +
                repository.path().parent_path().string());
}

// An index inside the repository is none of git's business, whatever rules that has.
TEST(RepoManager, KeepsItsFilesOutOfGit) {
  // The last set ignores everything, then takes back folders, json files and .gitignore. Under it,
  // json files in a folder of the index would show up unless the folder itself is ignored.
  for (const std::string rules : {"", "*.o", "*\n!*/\n!*.json\n!.gitignore\n"}) {
    OpenRepository repository;
    if (!rules.empty()) repository.write(".gitignore", rules);
    repository.write("a.json", "1");
    repository.commit();
    const TemporaryDirectory folder;
    const fs::path tree = folder / "tree";
    // The second tree shares the git data of the first but has its own files, so both must be kept
    // clean.
    repository.git({"worktree", "add", "-q", "-b", "other", tree});
    for (const fs::path& place : {repository.path(), tree}) {
      // No storage root is given, so the index goes into the tree itself.
      repository.manager.ensure_repo({.repo_path = place});
      // "-uall" names each untracked file, so empty output means that git sees nothing of the
      // index.
      EXPECT_EQ(repository.git({"-C", place, "status", "--porcelain", "-uall"}), "") << rules;
      // What is kept apart from the files of the tree comes back with them.
      std::ofstream(place / "a.json") << "2";
      // "-u" would carry off files of the index if git saw them as untracked.
      repository.git({"-C", place, "stash", "-q", "-u"});
      repository.git({"-C", place, "add", "-A"});
      // The stash has put a.json back as committed, so "add -A" may have nothing to stage.
      EXPECT_EQ(repository.git({"-C", place, "diff", "--cached", "--name-only"}), "") << rules;
    }
  }
}

}  // namespace
}  // namespace brask::search
