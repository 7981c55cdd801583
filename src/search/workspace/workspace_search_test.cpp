/*
 * Changes files in real git repositories, refreshes the overlay, and compares what a search finds
 * with a plain scan or with counts that are written out. SearchedRepository keeps the base, the
 * overlay and the view that joins them. Its open() has to come before refresh(), and refresh()
 * before search(), which looks only at the view of the last refresh. Other tests delete, damage or
 * block the files of the index, or let a second process write to them.
 */
#include "search/workspace/workspace_search.h"

#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "search/index/app_error.h"
#include "search/workspace/base_snapshot.h"
#include "search/workspace/scanned_repository.h"

namespace brask::search {
namespace {

// Asks for counts, so the results are in file_counts and not in line_match_files.
QueryRequest lines_with(const std::string& word) {
  QueryRequest request;
  request.pattern = word;
  request.search_mode = SearchMode::count_only;
  return request;
}

// A repository with all that it takes to search it.
struct SearchedRepository : ScannedRepository {
  void open() {
    overlay.reset();
    // With limits this low, the 30 files that several tests write are enough to exceed both.
    overlay.emplace(config, "repo",
                    OverlayOptions{.max_uncommitted_ops = 10, .max_files_in_vain = 10});
  }

  void refresh(const WorkspaceOverlayIndex::Scope& scope = {}) {
    // What the overlay finds holds for this base only, so the view keeps the very reader that
    // refresh() was given. If the base moves on, the view stays behind until the next refresh.
    const auto reader = base.open_committed();
    view = {path(), reader, overlay->refresh(*reader, scope).snapshot};
  }

  LineCounts search(const std::string& word, bool prefer_worktree = true) const {
    LineCounts counts;
    for (const auto& [file, count] : line_counts(view.search(lines_with(word), prefer_worktree))) {
      // Search gives absolute paths, but scan() and the expected counts have them relative to the
      // repository.
      counts[std::filesystem::path(file).lexically_relative(path())] = count;
    }
    return counts;
  }

  // The storage lies inside .git, so git never lists the index among the untracked files. This has
  // to stay above the base and the overlay, which are made from it.
  const BuildConfig config{.repo_path = path(), .storage_root = path() / ".git/index of words"};
  const WorkspaceBaseSnapshotIndex base{config, "repo"};
  // Empty until open(), so that a test can build the base first, and can drop the overlay and open
  // it again on the same files.
  std::optional<WorkspaceOverlayIndex> overlay;
  WorkspaceQuerySnapshot view;
};

// Whatever people do to the files, and however far the index has come after it.
TEST(WorkspaceSearch, FindsWhatAPlainScanFinds) {
  SearchedRepository repository;
  repository.change_files();
  // Starts with one commit, so that the checkout below always has one to pick from.
  std::vector<std::string> commits = {repository.commit()};
  repository.base.build();
  repository.open();
  for (int round = 0; round < 100; ++round) {
    // Of ten picks two commit, two check out an old commit, and 8 and 9 change files. The rest
    // reset, advance the base, merge, or reopen the overlay half of the time.
    switch (repository.pick(10)) {
      case 0:
      case 1:
        commits.push_back(repository.commit());
        break;
      case 2:
      case 3: {
        const auto any =
            static_cast<std::size_t>(repository.pick(static_cast<int>(commits.size())));
        repository.git({"checkout", "-q", "-f", "--detach", commits[any]});
        break;
      }
      case 4:
        // Moves HEAD and git's own index only, so what differs from HEAD changes without any file
        // being written.
        repository.git({"reset", "-q", commits.back()});  // the files stay
        break;
      case 5:
        // Happens in about one round of ten, so the base mostly lags behind HEAD and the overlay
        // has to make up for the commits in between.
        repository.base.advance_to_head(repository.git({"rev-parse", "HEAD"}), 4);
        break;
      case 6:
        repository.overlay->run_requested_merge();
        break;
      case 7:
        if (repository.pick(2) == 0) repository.open();
        break;
      default:
        repository.change_files();
    }
    repository.refresh();
    const std::string word =
        ScannedRepository::kWords[static_cast<std::size_t>(repository.pick(5))];
    // Three times out of four unchanged files are read from the working tree, otherwise from the
    // commit. Both ways have to find the same.
    ASSERT_EQ(repository.search(word, repository.pick(4) > 0), repository.scan(word)) << round;
  }
}

TEST(WorkspaceSearch, LooksOnlyAtTheFilesItIsToldOf) {
  SearchedRepository repository;
  for (const char* name : {"a", "b/c", "b/d", "e"}) repository.write(name, "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  // The first time it looks at everything.
  repository.write("a", "beta");
  repository.refresh({{repository / "e"}});
  EXPECT_EQ(repository.search("beta"), (LineCounts{{"a", 1}}));

  repository.write("b/c", "beta");
  repository.write("b/new", "beta");
  std::filesystem::remove(repository / "b/d");
  repository.write("e", "beta");
  // A folder in the scope stands for all that is in it: this has to find the changed b/c, the new
  // b/new and the missing b/d. The change to e is left out on purpose.
  repository.refresh({{repository / "b", repository / "a"}});
  EXPECT_EQ(repository.search("beta"), (LineCounts{{"a", 1}, {"b/c", 1}, {"b/new", 1}}));
  // The file e says beta by now, but nobody has looked at it, so the base still answers for it.
  // Without prefer_worktree it does so with the text of the commit, which is alpha.
  EXPECT_EQ(repository.search("alpha", false), (LineCounts{{"e", 1}}));

  repository.refresh({{repository / "e"}});
  EXPECT_EQ(repository.search("beta"), repository.scan("beta"));
}

TEST(WorkspaceSearch, HasOneLimitForAll) {
  SearchedRepository repository;
  repository.write("a", "alpha\nalpha\nalpha\n");
  repository.write("c", "alpha\nalpha\n");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.write("b", "alpha\nalpha\nalpha\n");
  repository.refresh();

  // Writes each file as the last letter of its path and the number of its lines, so "a3b2c2" means
  // 3 lines in a and 2 each in b and c.
  const auto lines = [&](std::optional<std::uint64_t> limit) {
    QueryRequest request;
    request.pattern = "alpha";
    request.global_max_results = limit;
    const SearchResults results = repository.view.search(request);
    std::string found;
    for (const LineMatchFile& file : results.line_match_files) {
      EXPECT_EQ(std::filesystem::path(file.path).parent_path(), repository.path());
      found += file.path.back() + std::to_string(file.line_numbers.size());
    }
    EXPECT_EQ(results.searches_with_match, results.line_match_files.size());
    return found;
  };
  // The base has a and c with 5 lines, the overlay has b with 3. A limit of 0 is the same as none.
  // Of 7, the base uses 5 and b gets the other 2; of 5 nothing is left, and b is missing.
  EXPECT_EQ(lines(std::nullopt), "a3b3c2");
  EXPECT_EQ(lines(0), "a3b3c2");
  EXPECT_EQ(lines(7), "a3b2c2");
  EXPECT_EQ(lines(5), "a3c2");

  QueryRequest files;
  files.pattern = "alpha";
  files.search_mode = SearchMode::files_with_matches;
  EXPECT_EQ(repository.view.search(files).matched_paths.size(), 3);
  // The lines of all three files are counted, 3 + 3 + 2, though only paths are listed.
  EXPECT_EQ(repository.view.search(files).matched_lines, 8);
  files.global_max_results = 2;
  // Here the limit counts files: a and c from the base use up both, so the overlay isn't searched.
  EXPECT_EQ(repository.view.search(files).matched_paths.size(), 2);
}

TEST(WorkspaceSearch, SeesWholeStatesWhileEverythingChanges) {
  SearchedRepository repository;
  const auto write_all = [&](const std::string& text) {
    for (int file = 0; file < 10; ++file) repository.write(std::to_string(file), text);
  };
  write_all("alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.refresh();
  Guarded<WorkspaceQuerySnapshot> view(repository.view);
  std::atomic<bool> done = false;
  TaskGroup<> others;
  for (int searcher = 0; searcher < 3; ++searcher) {
    others.spawn([&] {
      while (!done) {
        // The lock is held for the copy only. The search runs on while the view is replaced and
        // the stores are merged and vacuumed, and the copy keeps its readers alive.
        const WorkspaceQuerySnapshot mine = *view.lock();
        // Must not read the working tree, where write_all() may be halfway through the ten files.
        const auto files = mine.search(lines_with("alpha"), false).file_counts.size();
        // Each view is made after write_all() has finished, so it has the word in all ten files or
        // in none. Any other number is a mixture of two states.
        EXPECT_TRUE(files == 0 || files == 10) << files;
      }
    });
  }
  others.spawn([&] {
    while (!done) {
      repository.overlay->run_requested_merge();
      repository.overlay->runtime_stats();
      repository.base.vacuum_base_artifacts();
    }
  });
  for (int round = 0; round < 20; ++round) {
    write_all(round % 2 ? "alpha" : "beta");
    // Rounds 4, 9, 14 and 19 also move the base. They write beta and alpha in turn, so each of
    // these commits differs from the one before.
    if (round % 5 == 4) {
      repository.base.advance_to_head(repository.commit(), 1);
      repository.base.compact_base_deltas({1, 1, 0}, 1);
    }
    repository.refresh();
    *view.lock() = repository.view;
  }
  // The other tasks loop until this is set, so it has to come before the wait for them.
  done = true;
  while (!others.empty()) wait_for(others.next()).join();
}

// Also when that takes it less work than it had before.
TEST(WorkspaceSearch, ForgetsWhatIsGoneHoweverMuchItWas) {
  SearchedRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  for (int file = 0; file < 30; ++file) repository.write(std::to_string(file), "beta");
  repository.refresh();
  EXPECT_EQ(repository.search("beta").size(), 30);
  // Deletes all 30 untracked files at once. That is more than the 10 that the overlay may keep in
  // vain, so it may start anew instead of removing them one by one.
  repository.git({"clean", "-q", "-f"});
  repository.refresh();
  EXPECT_EQ(repository.search("beta", false), LineCounts());
}

// Another server has begun to write there since.
TEST(WorkspaceSearch, SharesNoOverlayAfterItsFilesWereDeleted) {
  namespace fs = std::filesystem;
  SearchedRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.refresh();
  const fs::path place = repository.config.storage_root / "workspace-overlay";
  // Both have to go: the lock lies next to the directory, not in it.
  fs::remove_all(place);
  fs::remove(fs::path(place) += ".lock");
  EXPECT_FALSE(repository.overlay->holds_place());
  // Who has deleted them may be about to delete all around them.
  EXPECT_THROW(repository.refresh(), AppError);
  // The failed refresh must not have made the directory again.
  EXPECT_FALSE(fs::exists(place));
  // Now there are files in the old place again, but they belong to the other overlay, so the first
  // still doesn't hold its place.
  WorkspaceOverlayIndex other(repository.config, "repo", {.max_uncommitted_ops = 10});
  EXPECT_FALSE(repository.overlay->holds_place());
  // The old place is taken, so this has to find another. From here on both write, and each must
  // stay right.
  repository.overlay->take_place();
  for (int round = 0; round < 3; ++round) {
    for (int file = 0; file < 30; ++file) {
      repository.write(std::to_string(file), "beta " + std::to_string(round));
    }
    other.refresh(*repository.base.open_committed());
    repository.refresh();
    EXPECT_EQ(repository.search("beta").size(), 30U);
  }
  EXPECT_TRUE(other.holds_place());
  EXPECT_TRUE(repository.overlay->holds_place());
  // One that is damaged is made anew.
  fs::remove_all(place / "segments");
  repository.write("31", "beta");
  // These are the files 0 to 29 and the new 31; there is no 30. All are counted again though the
  // stores have lost them.
  EXPECT_EQ(other.refresh(*repository.base.open_committed()).dirty_files.new_files, 31U);
}

TEST(WorkspaceSearch, FindsWhatCouldNotBeWrittenAtFirst) {
  namespace fs = std::filesystem;
  SearchedRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.refresh();
  for (int file = 0; file < 30; ++file) repository.write(std::to_string(file), "beta");
  sleep_for(std::chrono::milliseconds(20));  // so that nothing needs to be read twice
  const fs::path segments = repository.config.storage_root / "workspace-overlay/segments";
  // A plain file where the overlay needs a folder makes every write of a segment fail. It can be
  // put there because nothing has differed from the base so far.
  std::ofstream(segments) << "in the way";
  EXPECT_THROW(repository.refresh(), AppError);
  // Fails again because the first failure must not have marked the 30 files as taken up.
  EXPECT_THROW(repository.refresh(), AppError);
  fs::remove(segments);
  // The files haven't changed since the failed attempts, so their stamps alone would give no
  // reason to look at them again.
  repository.refresh();
  EXPECT_EQ(repository.search("beta"), repository.scan("beta"));
}

// Git says nothing of these.
TEST(WorkspaceSearch, FindsTheUsersOwnSettings) {
  SearchedRepository repository;
  for (const char* name : {"conf", "more"}) repository.write(name, "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  // With either of these flags git doesn't report changes to the file any more, so only a scope
  // that names it can bring them up.
  repository.git({"update-index", "--skip-worktree", "conf"});
  repository.git({"update-index", "--assume-unchanged", "more"});
  // A scope counts only if the base is the same as last time, so one full refresh has to come
  // first.
  repository.refresh();
  for (const char* name : {"conf", "more"}) repository.write(name, "beta");
  repository.refresh({{repository / "conf", repository / "more"}});
  EXPECT_EQ(repository.search("beta"), (LineCounts{{"conf", 1}, {"more", 1}}));
  EXPECT_EQ(repository.search("alpha"), LineCounts());
}

// As in a large repository of which the user has some folders only.
TEST(WorkspaceSearch, FindsNothingInFilesThatAreOnlyInTheCommit) {
  SearchedRepository repository;
  repository.write("here/a", "alpha");
  repository.write("there/a", "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.write("there/a", "alpha beta");
  repository.write("there/b", "alpha");
  const std::string pulled = repository.commit();
  // Takes there/ out of the working tree, but not out of the commit. Git doesn't call such files
  // deleted, so the overlay has to find out by itself that they aren't there.
  repository.git({"sparse-checkout", "set", "here"});
  repository.base.advance_to_head(pulled, 1);
  repository.refresh();
  EXPECT_EQ(repository.search("alpha"), (LineCounts{{"here/a", 1}}));
}

// As when large files take the place of their pointers: git says that nothing has changed.
TEST(WorkspaceSearch, FindsWhatAFilterHasMadeOfAFile) {
  SearchedRepository repository;
  repository.write(".gitattributes", "*.dat filter=rot\n");
  // No command is set for the filter yet, so git commits the text as it is.
  for (int file = 0; file < 3; ++file) repository.write(std::to_string(file) + ".dat", "nycun");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.refresh();
  EXPECT_EQ(repository.search("nycun").size(), 3);
  // The command moves each letter by 13 places, so nycun becomes alpha and the same command turns
  // it back. Smudge runs when git writes a file, clean when it compares one with the commit.
  for (const char* way : {"clean", "smudge"}) {
    repository.git({"config", std::string("filter.rot.") + way, "tr a-z n-za-m"});
  }
  // Checkout writes only what is missing or changed. These two come back through the filter as
  // alpha, while 2.dat stays as it was.
  for (const char* file : {"0.dat", "1.dat"}) std::filesystem::remove(repository / file);
  repository.git({"checkout", "-q", "--", "."});
  EXPECT_EQ(repository.git({"status", "--porcelain"}), "");
  // To git the files are unchanged, as clean turns alpha back into what was committed. Only the
  // scope leads to them.
  repository.refresh({{repository / "0.dat", repository / "1.dat"}});
  EXPECT_EQ(repository.search("alpha"), (LineCounts{{"0.dat", 1}, {"1.dat", 1}}));
  EXPECT_EQ(repository.search("nycun"), (LineCounts{{"2.dat", 1}}));
}

TEST(WorkspaceSearch, KnowsTheTextsThatNoIndexHas) {
  SearchedRepository repository;
  for (int file = 0; file < 30; ++file) repository.write("lib/" + std::to_string(file), "alpha");
  // The length is given because the last byte is zero, and a plain literal would end before it.
  repository.write("lib/zz.rc", std::string_view("\xFF\xFE\x61\0", 4));
  repository.write("large", std::string(100, 'x'));
  repository.commit();
  // The base and the overlay have to agree on the size limit, so both are made here from a changed
  // copy. The file of 100 bytes is just one over it.
  BuildConfig config = repository.config;
  config.max_file_size = 99;
  const WorkspaceBaseSnapshotIndex base(config, "repo");
  base.build();
  WorkspaceOverlayIndex overlay(config, "repo", {.max_files_in_vain = 10});
  // The large file must be named every time, also when a later refresh knows it already and
  // doesn't read it again.
  const auto look = [&] {
    const OverlayState state = overlay.refresh(*base.open_committed());
    EXPECT_EQ(state.too_large, std::vector<std::string>{"large"});
    return state.apart;
  };
  EXPECT_EQ(look(), std::vector<std::string>{"lib/zz.rc"});
  std::filesystem::remove_all(repository / "lib");
  EXPECT_EQ(look(), std::vector<std::string>());
  // The overlay has so much in vain then that it starts anew.
  repository.git({"checkout", "-q", "--", "lib"});
  EXPECT_EQ(look(), std::vector<std::string>{"lib/zz.rc"});
}

// Of very large repositories people have only the folders in which they work.
TEST(WorkspaceSearch, FetchesNothing) {
  SearchedRepository repository;
  repository.write("here/a", "alpha");
  repository.write("there/a", "alpha beta");
  repository.commit();
  repository.git({"sparse-checkout", "set", "here"});
  // Git fetches objects that it lacks from a promisor remote. This one leads nowhere, so any
  // attempt to fetch would fail.
  repository.git({"config", "remote.origin.url", "/no/such/place"});
  repository.git({"config", "remote.origin.promisor", "true"});
  const std::string id = repository.git({"rev-parse", "HEAD:there/a"});
  // Git keeps a loose object in a folder named by the first two digits of its id, in a file named
  // by the rest. With the file moved away the commit still names the blob, but nobody can read it.
  const auto blob = repository / ".git/objects" / id.substr(0, 2) / id.substr(2);
  std::filesystem::rename(blob, repository / ".git/kept");
  repository.base.build();
  repository.open();
  repository.refresh();
  EXPECT_EQ(repository.search("alpha"), (LineCounts{{"here/a", 1}}));
  // Has to be back before there/ is added, since git then writes there/a from it.
  std::filesystem::rename(repository / ".git/kept", blob);
  repository.git({"sparse-checkout", "add", "there"});
  repository.refresh({{repository / "there"}});
  EXPECT_EQ(repository.search("alpha"), (LineCounts{{"here/a", 1}, {"there/a", 1}}));
}

TEST(WorkspaceSearch, DoesWithoutFilesThatItMayNotRead) {
  SearchedRepository repository;
  for (const char* name : {"a", "b"}) repository.write(name, "alpha");
  repository.commit();
  repository.base.build();
  repository.open();
  repository.write("new", "alpha");
  const auto permit = [&](std::filesystem::perms what) {
    for (const char* name : {"b", "new"}) std::filesystem::permissions(repository / name, what);
  };
  permit(std::filesystem::perms::none);
  // File permissions don't stop root, so the test would prove nothing then.
  if (std::ifstream(repository / "new")) GTEST_SKIP() << "root may read everything";
  repository.refresh();
  // The base has alpha for b, but that must not show while the file itself can't be read.
  EXPECT_EQ(repository.search("alpha"), (LineCounts{{"a", 1}}));
  permit(std::filesystem::perms::owner_read);
  // Only the permissions have changed, not the texts, and still both files have to be taken up
  // now.
  repository.refresh();
  EXPECT_EQ(repository.search("alpha"), repository.scan("alpha"));
}

// Whatever file of the index it is: what is wrong is told, or found out and put right.
TEST(WorkspaceSearch, NeverTakesADamagedIndexForOneWithoutMatches) {
  namespace fs = std::filesystem;
  SearchedRepository repository;
  for (int changes = 0; changes < 10; ++changes) repository.change_files();
  repository.commit();
  repository.base.build();
  repository.open();
  for (int round = 0; round < 4; ++round) {
    repository.change_files();
    // Gives the base a second commit, so that its files from advancing are among those damaged
    // below.
    if (round == 1) repository.base.advance_to_head(repository.commit(), 1);
    repository.refresh();
    repository.overlay->checkpoint();
  }
  const fs::path storage = repository.config.storage_root, whole = repository / ".git/whole";
  const std::string word = "alpha";
  // Taken before anything is damaged. The working tree stays the same from here on, so it holds
  // for every try.
  const LineCounts expected = repository.scan(word);
  ASSERT_FALSE(expected.empty());
  // The view goes too, since its readers keep the stores open.
  const auto forget = [&] { repository.view = {}, repository.overlay.reset(); };
  forget();
  fs::rename(storage, whole);
  std::vector<fs::path> files;
  for (const auto& entry : fs::recursive_directory_iterator(whole)) {
    // An empty file has no byte to change and can't be cut.
    if (entry.is_regular_file() && entry.file_size() > 0) {
      files.push_back(entry.path().lexically_relative(whole));
    }
  }

  int told = 0, mended = 0;
  for (const fs::path& file : files) {
    for (const bool cut : {false, true}) {
      // Each try gets a fresh copy, because opening and refreshing may repair or rewrite the
      // files.
      fs::copy(whole, storage, fs::copy_options::recursive);
      const auto size = static_cast<int>(fs::file_size(storage / file));
      // From 0 to size - 1, so a cut always takes away at least one byte, and a change always hits
      // one that is there.
      const int at = repository.pick(size);
      if (cut) {
        fs::resize_file(storage / file, static_cast<std::uintmax_t>(at));
      } else {
        std::fstream bytes(storage / file, std::ios::binary | std::ios::in | std::ios::out);
        // Flips one bit, as the shift comes before the xor: with a pick of 1, 97 becomes 97 ^ 2 =
        // 99.
        const auto byte = static_cast<char>(bytes.seekg(at).get() ^ 1 << repository.pick(8));
        bytes.seekp(at).put(byte);
      }
      // An AppError and the right counts are both fine. Only a wrong answer without an error fails
      // the test.
      try {
        repository.open();
        repository.refresh();
        EXPECT_EQ(repository.search(word), expected) << file << (cut ? " cut at " : " at ") << at;
        ++mended;
      } catch (const AppError&) {
        ++told;
      }
      forget();
      fs::remove_all(storage);
    }
  }
  // Both outcomes have to occur, or one of the two ways would go untested.
  EXPECT_GT(told, 0);
  EXPECT_GT(mended, 0);
}

// Commits the same change to many files again and again.
TEST(WorkspaceOverlay, DISABLED_IsWrittenWithoutEnd) {
  // Run by the test below in a process of its own, with the repository's path as argument. The
  // prefix keeps it out of ordinary runs, where its loop would never end.
  const std::filesystem::path path = OtherProcess::argument();
  const BuildConfig config{.repo_path = path, .storage_root = path / ".git/index of words"};
  // With at most one uncommitted change it writes to the disk all the time, so a sudden end is
  // likely to hit a write.
  WorkspaceOverlayIndex overlay(config, "repo", {.max_uncommitted_ops = 1});
  const auto base = WorkspaceBaseSnapshotIndex(config, "repo").open_committed();
  for (int round = 0;; ++round) {
    for (int file = 0; file < 20; ++file) {
      std::ofstream(path / std::to_string(file)) << (round % 2 ? "alpha" : "beta");
    }
    overlay.refresh(*base);
    overlay.run_requested_merge();
    OtherProcess::report("refreshed");
  }
}

TEST(WorkspaceOverlay, IsRightAfterACrashAndNextToAnother) {
  SearchedRepository repository;
  // The other process rewrites only 0 to 19, so 20 to 24 keep gamma and the base has something to
  // answer for.
  for (int file = 0; file < 25; ++file) repository.write(std::to_string(file), "gamma");
  repository.commit();
  repository.base.build();
  for (int round = 0; round < 12; ++round) {
    {
      OtherProcess other("WorkspaceOverlay.DISABLED_IsWrittenWithoutEnd", repository.path());
      // Waits for one to four reports, so at least one refresh and merge is complete before the
      // end.
      for (int reports = repository.pick(4); reports >= 0; --reports) {
        ASSERT_EQ(other.next_report(), "refreshed");
      }
      if (round % 3 == 0) repository.open();  // has to write elsewhere
      // Up to 20 ms more, so that the other process is stopped at any point of its work.
      sleep_for(std::chrono::microseconds(repository.pick(20'000)));
    }
    if (round % 3 != 0) repository.open();  // goes on with what the other has left
    repository.refresh();
    for (const std::string word : {"alpha", "beta", "gamma"}) {
      // Compared with a scan and not with fixed counts, since the other process may have been
      // stopped between two files or within one.
      ASSERT_EQ(repository.search(word), repository.scan(word)) << word << " in round " << round;
    }
    // Gives the place free for the process of the next round.
    repository.overlay.reset();
  }
}

}  // namespace
}  // namespace brask::search
