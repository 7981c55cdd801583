/*
 * Checks the index against ScannedRepository: after builds, advances, merges and removals, a
 * search must give what the repository's own scan gives. One test walks from commit to commit,
 * others damage, cancel or cut off the index and expect either the earlier state or a full repair.
 * The last two belong together: the disabled one is the body of a process that writes until it is
 * killed, and the one after it starts two of these at a time and reads while they write and die.
 */
#include "search/workspace/base_snapshot.h"

#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/text/trim.h"
#include "search/index/app_error.h"
#include "search/index/manifest_store.h"
#include "search/workspace/git_head.h"
#include "search/workspace/scanned_repository.h"

namespace brask::search {
namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;

WorkspaceBaseSnapshotIndex index_of(const fs::path& repository) {
  return WorkspaceBaseSnapshotIndex(
      {.repo_path = repository, .storage_root = repository / ".git/index of words"}, "repo");
}

LineCounts search(const IndexSnapshotReader& snapshot, const std::string& word) {
  QueryRequest request;
  request.pattern = word;
  request.search_mode = SearchMode::count_only;
  return line_counts(snapshot.search(request));
}

// Each round moves HEAD, brings the snapshot after it by a build or an advance, perhaps merges and
// vacuums, and then compares all words with a scan. Merging and vacuuming come before the
// comparison, so a segment wrongly dropped by either shows in the same round.
TEST(BaseSnapshot, FollowsHeadAcrossBranches) {
  ScannedRepository repository;
  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  repository.change_files();
  std::vector<std::string> commits = {repository.commit()};
  index.build();
  int from_cache = 0;
  for (int round = 0; round < 40; ++round) {
    if (repository.pick(2) == 0) {
      const auto any = static_cast<std::size_t>(repository.pick(static_cast<int>(commits.size())));
      repository.git({"checkout", "-q", "--detach", commits[any]});
      // The commit is added a second time so that commits.back() stays the one at HEAD, which the
      // calls below rely on.
      commits.push_back(commits[any]);
    } else {
      repository.change_files();
      commits.push_back(repository.commit());
    }
    if (repository.pick(8) == 0) {
      index.build({.force_rebuild = repository.pick(2) == 0});
      EXPECT_EQ(index.read_snapshot_metadata()->head_commit, commits.back());
    } else {
      // A hit counts as 1. With three heads kept, going back to a commit left a moment ago can be
      // answered from the cache.
      from_cache += index.advance_to_head(commits.back(), 3).cache_hit;
    }
    if (repository.pick(4) == 0) index.compact_base_deltas({2, 2, 0.1}, 3);
    if (repository.pick(4) == 0) index.vacuum_base_artifacts();
    const auto snapshot = index.open_committed();
    for (const std::string word : ScannedRepository::kWords) {
      ASSERT_EQ(search(*snapshot, word), repository.scan(word)) << word << " in round " << round;
    }
    // The count in the metadata is kept apart from the documents themselves, so it is compared
    // with a walk over them.
    std::uint64_t count = 0;
    snapshot->each_document([&](auto, auto&) { ++count; });
    EXPECT_EQ(index.read_snapshot_metadata()->doc_count, count);
  }
  // Without this the test would also pass if the cache never hit and each advance read its files
  // anew.
  EXPECT_GT(from_cache, 4);
}

TEST(BaseSnapshot, IsBuiltAnewWhereItIsDamaged) {
  ScannedRepository repository;
  for (int changes = 0; changes < 9; ++changes) repository.change_files();
  repository.commit();
  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  index.build();
  const fs::path root = index.index_root();
  // The path is taken once, though the index is rebuilt after each damage. The second and third
  // damage therefore need the rebuild to put a segment at this same path; otherwise they would hit
  // nothing and the build would count as reused.
  const fs::path segment = fs::directory_iterator(root / "segments")->path();
  // Opening the stream is what truncates the file.
  const auto empty = [](const fs::path& file) { std::ofstream(file) << ""; };
  const std::vector<std::function<void()>> damages = {
      [&] { fs::remove_all(segment); },
      [&] { empty(segment / "docs.bin"); },
      [&] { fs::remove(segment / "checksums.bin"); },  // as older versions left it
      [&] { empty(root / "manifests" / trim(read_file(root / "CURRENT_MANIFEST").value())); },
      [&] { empty(root / "CURRENT_MANIFEST"); },
      [&] { empty(root / "BASE_SNAPSHOT_META.json"), fs::remove(root / "CURRENT_MANIFEST"); },
  };
  for (std::size_t damage = 0; damage < damages.size(); ++damage) {
    damages[damage]();
    // The first build has to notice the damage, and the one at the end of the round has to find
    // nothing left to do, which shows that the repair was complete.
    EXPECT_FALSE(index.build().reused) << damage;
    EXPECT_EQ(search(*index.open_committed(), "alpha"), repository.scan("alpha")) << damage;
    EXPECT_TRUE(index.build().reused) << damage;
  }
}

// It came with a clone then.
TEST(BaseSnapshot, IsNotBelievedWhereGitTracksIt) {
  ScannedRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  // The storage lies in the working tree here and not below .git, because git doesn't track
  // anything in there.
  const WorkspaceBaseSnapshotIndex index(
      {.repo_path = repository.path(), .storage_root = repository / "tools/index"}, "repo");
  index.build();
  EXPECT_EQ(search(*index.open_committed(), "alpha"), (LineCounts{{"a", 1}}));
  repository.git({"add", "-f", "tools/index"});
  // Reading is refused as well as building, although the same index answered a moment ago.
  EXPECT_THROW(index.open_committed(), AppError);
  EXPECT_THROW(index.build(), AppError);
}

TEST(BaseSnapshot, StaysAsItWasWhenABuildIsCancelled) {
  ScannedRepository repository;
  repository.write("a", "alpha");
  const std::string commit = repository.commit();
  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  index.build();
  repository.write("a", "beta");
  repository.commit();
  // Looks beside the index, in the storage root, for work folders. The lock file stays there and
  // doesn't match: it is called "base-snapshot.build.lock", with a dot where the prefix has a
  // hyphen.
  const auto expect_no_leftovers = [&] {
    for (const auto& entry : fs::directory_iterator(index.index_root().parent_path())) {
      EXPECT_FALSE(entry.path().filename().string().starts_with("base-snapshot.build-"));
    }
  };
  for (const protocol::TaskPhase last :
       {protocol::TaskPhase::scanning, protocol::TaskPhase::tokenizing}) {
    // The build runs in a task of its own, so that the cancellation, which comes from inside its
    // progress callback, ends that task and reaches the test through join().
    Task<> build = spawn([&] {
      index.build({.on_progress = [&](const IndexProgress& progress) {
        if (progress.phase == last) CancelToken::current().cancel();
      }});
    });
    EXPECT_THROW(build.join(), TaskCancelled);
    EXPECT_EQ(index.read_snapshot_metadata()->head_commit, commit);
    EXPECT_EQ(search(*index.open_committed(), "alpha"), (LineCounts{{"a", 1}}));
    expect_no_leftovers();
  }
  // Nobody cancels this one. It also shows that the cancelled builds have let go of the build
  // lock.
  index.build();
  EXPECT_EQ(search(*index.open_committed(), "beta"), (LineCounts{{"a", 1}}));
  expect_no_leftovers();
}

TEST(BaseSnapshot, IsBuiltAgainAfterADeathBeforeTheLastStep) {
  ScannedRepository repository;
  repository.write("a", "alpha");
  repository.commit();
  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  index.build();
  // Segments and metadata stay, as after a crash just before the switch to the new manifest.
  fs::remove(index.index_root() / "CURRENT_MANIFEST");
  EXPECT_FALSE(index.build().reused);
  EXPECT_EQ(search(*index.open_committed(), "alpha"), repository.scan("alpha"));
}

TEST(BaseSnapshot, LearnsFromOldMetadataWhatItWasMadeFrom) {
  ScannedRepository repository;
  repository.write("a", "alpha");
  const std::string commit = repository.commit();
  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  // Without a snapshot this must neither throw nor create one.
  index.ensure_manifest_source_identity();
  EXPECT_EQ(index.read_snapshot_metadata(), std::nullopt);
  index.build();
  const auto metadata = index.read_snapshot_metadata();

  ManifestStore manifests(index.index_root());
  Manifest manifest = manifests.load_current();
  // Publishes the same segments under a manifest that names no commit. The metadata must still be
  // readable then, so it can't depend on the manifest's source alone.
  manifest.source = std::nullopt;
  manifest.manifest_id = "manifest-old";
  manifests.publish(manifest);
  EXPECT_EQ(index.read_snapshot_metadata(), metadata);
  index.ensure_manifest_source_identity();
  EXPECT_EQ(git_base_of(manifests.load_current())->head_commit, commit);
  // The source is added by publishing a successor, not by changing the manifest in place, so the
  // old one appears as its parent.
  EXPECT_EQ(git_base_of(manifests.load_current())->parent_manifest_id, "manifest-old");
  EXPECT_TRUE(index.build().reused);
}

// Writes the snapshot of one commit after the other, in every way there is.
TEST(BaseSnapshot, DISABLED_IsWrittenWithoutEnd) {
  // Googletest skips names with DISABLED_ in a normal run; the next test starts this one by name
  // and passes the repository as the argument.
  const fs::path repository = OtherProcess::argument();
  const WorkspaceBaseSnapshotIndex index = index_of(repository);
  const std::string older = read_file(repository / ".git/older").value();
  const std::string newer = resolve_git_head(repository).value();
  // Comes before the first write, so that the other side can time its kill from here.
  OtherProcess::report("ready");
  // Ends only when the process is killed. Each step leaves the snapshot at one of two commits,
  // which is what the reader checks for.
  for (;;) {
    index.build({.force_rebuild = true});
    index.advance_to_head(older, 0);
    index.advance_to_head(newer, 1);
    index.compact_base_deltas({1, 1, 0}, 1);
    index.advance_to_head(older, 1);
    index.vacuum_base_artifacts();
    index.advance_to_head(newer, 1);
  }
}

TEST(BaseSnapshot, StaysWholeAmongOthersWhoDie) {
  ScannedRepository repository;
  const std::string word = "omega";
  for (int changes = 0; changes < 10; ++changes) repository.change_files();
  // Lies below .git so that it doesn't become a file of the next commit.
  repository.write(".git/older", repository.commit());
  const LineCounts older = repository.scan(word);
  for (int changes = 0; changes < 10; ++changes) repository.change_files();
  const std::string newest = repository.commit();
  const LineCounts newer = repository.scan(word);
  // If both commits gave the same counts, a search couldn't tell one state from the other.
  ASSERT_NE(older, newer);

  const WorkspaceBaseSnapshotIndex index = index_of(repository.path());
  bool built = false;
  const auto look = [&] {
    const LineCounts found = search(*index.open_committed(), word);
    // Nothing found is all right only until a whole snapshot has been seen once. After that, an
    // empty answer means that a reader lost the index.
    if (found.empty() && !built) return;
    EXPECT_TRUE(found == older || found == newer);
    built = true;
  };
  for (int round = 0; round < 12; ++round) {
    const std::string test = "BaseSnapshot.DISABLED_IsWrittenWithoutEnd";
    OtherProcess one(test, repository.path()), two(test, repository.path());
    EXPECT_EQ(one.next_report() + two.next_report(), "readyready");
    const Deadline end = after(milliseconds(repository.pick(200)));
    // Looks at least once, even when the chosen time is 0 ms.
    do {
      look();
    } while (Clock::now() < end);
    one.kill();
    look();
    two.kill();
    look();
    // Repairs only in rounds 0, 3, 6 and 9. In the others the next two writers start from whatever
    // the dead ones left.
    if (round % 3 > 0) continue;
    // Needs the build lock, so it would get stuck here if a lock outlived the process that held
    // it.
    index.build();
    EXPECT_EQ(index.read_snapshot_metadata()->head_commit, newest);
    EXPECT_EQ(search(*index.open_committed(), word), newer);
  }
}

}  // namespace
}  // namespace brask::search
