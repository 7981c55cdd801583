/*
 * Checks the engine against plain maps of the texts it should hold: under random changes, with
 * damaged files, with several tasks at once and after a process was killed. texts_of reads a
 * snapshot back through its live segments and its pending changes, and its result is what these
 * tests compare. Other tests look at single segments, held by a snapshot or kept for an overlay.
 * The engines merge from few segments on, so that short tests reach merges too. The crash test
 * runs the disabled one in another process and takes its reports.
 */
#include "search/index/index_engine.h"

#include <gmock/gmock.h>

#include <fstream>
#include <map>
#include <random>
#include <string>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "search/index/app_error.h"
#include "search/index/live_documents.h"

namespace brask::search {
namespace {

using std::filesystem::path;
using Texts = std::map<std::string, std::string>;  // by path

IndexDocument document(const std::string& path, const std::string& text) {
  return {{"repository", path}, std::make_shared<std::string>(text), {.size = text.size()}};
}

// What a reader of the snapshot finds, and whether the terms lead there as well.
Texts texts_of(IndexEngine& engine, const Snapshot& snapshot) {
  Texts texts;
  for (const LiveSegment& segment :
       live_documents(snapshot.manifest, engine.segments(), engine.deletes())) {
    for (DocumentId id = 0; id < segment.live.size(); ++id) {
      if (!segment.live[id]) continue;
      const DocKey key(segment.reader->documents.doc_key(id));
      std::string unpacked;
      const std::string text(segment.reader->documents.source(id, unpacked));
      // A path that is live in two segments fails here, as only its newest version may be seen.
      EXPECT_TRUE(texts.emplace(key.logical_path, text).second) << key.logical_path;
      // Searches by the terms of the whole text; the document must be among its own hits.
      const auto found = segment.reader->postings.with_all(all_query_posting_terms(text, {}));
      EXPECT_THAT(found, testing::Contains(id)) << text;
    }
  }
  // Changes not yet flushed lie over the segments. A key is in at most one of the two collections,
  // since the writer keeps one change per key.
  for (const DocKey& key : snapshot.pending_deletes) texts.erase(key.logical_path);
  for (const auto& [key, document] : snapshot.pending_documents) {
    texts[key.logical_path] = *document.content;
  }
  return texts;
}

EngineConfig small_merges(const path& index) {
  return {.index_dir = index, .merge = {.max_segments = 3}};
}

// The parameter chooses the overlay, and with it another seed.
class AnyIndex : public testing::TestWithParam<bool> {};

// Random changes against a plain map, in an index of its own and in an overlay.
TEST_P(AnyIndex, always_has_the_newest_documents) {
  const TemporaryDirectory directory;
  std::mt19937 random(GetParam() ? 1 : 2);
  Texts texts, committed;
  std::optional<IndexEngine> engine;
  const auto open = [&] {
    engine.reset();
    engine.emplace(small_merges(directory.path()));
    if (GetParam()) engine->writer().set_manifest_source(WorkspaceOverlay());
  };
  open();
  for (int step = 0; step < 350; ++step) {
    const std::string path = "file" + std::to_string(random() % 20);
    // Of 16 draws, on average 7 add, 3 delete and one each flushes, commits, merges or vacuums;
    // the forced merge and the reopening each happen only once in 64.
    switch (random() % 16) {
      case 0:
        engine->writer().flush();
        break;
      case 1:
        engine->writer().commit();
        committed = texts;
        break;
      case 2:
        engine->maybe_merge();
        break;
      case 3:
        engine->vacuum();
        break;
      case 4:
        if (random() % 4 == 0) engine->force_merge(1);
        break;
      case 5:
        if (random() % 4 == 0) {
          open();
          // Whatever wasn't committed is gone with the old engine, flushed or not.
          texts = committed;
        }
        break;
      case 6:
      case 7:
      case 8:
        engine->writer().delete_document({"repository", path});
        texts.erase(path);
        break;
      default:
        texts[path] = "some words and the number " + std::to_string(random());
        engine->writer().add_document(document(path, texts[path]));
    }
    if (step % 5 != 0) continue;
    engine->writer().refresh();
    // After the refresh this snapshot has to show every change, while the committed one stays as
    // the last commit left it, whatever was merged since.
    ASSERT_EQ(texts_of(*engine, *engine->snapshots().refreshed()), texts) << step;
    ASSERT_EQ(texts_of(*engine, *engine->snapshots().committed()), committed) << step;
  }
  engine->writer().commit();
  int merges = 0;
  while (engine->maybe_merge()) ASSERT_LT(++merges, 20) << "merging never ends";
}
INSTANTIATE_TEST_SUITE_P(, AnyIndex, testing::Bool());

TEST(IndexEngine, keeps_the_deletions_of_an_overlay) {
  const TemporaryDirectory directory;
  IndexEngine engine(small_merges(directory.path()));
  engine.writer().set_manifest_source(WorkspaceOverlay());
  engine.writer().add_document(document("a", "text"));
  engine.writer().delete_document({"repository", "only in the base"});
  engine.writer().commit();
  // One segment isn't more than the limit, so it is the delete segment that brings about this
  // merge. It must outlast it: the document it hides is in the base, not here.
  engine.force_merge(1);
  const auto snapshot = engine.snapshots().committed();
  ASSERT_EQ(snapshot->manifest.active_delete_segments.size(), 1);
  EXPECT_EQ(engine.deletes()
                .read_delete_segment(snapshot->manifest.active_delete_segments[0].id)[0]
                .key.logical_path,
            "only in the base");
}

TEST(IndexEngine, leaves_a_snapshot_as_long_as_it_is_held) {
  const TemporaryDirectory directory;
  IndexEngine engine(small_merges(directory.path()));
  engine.writer().add_document(document("a", "the old text"));
  engine.writer().commit();
  // Holding the snapshot pins its segments against the vacuum at the end of each force_merge.
  auto old = engine.snapshots().committed();
  for (int round = 0; round < 4; ++round) {
    engine.writer().add_document(document("a", "a new text"));
    engine.writer().commit();
    engine.force_merge(1);
  }
  // Not from what is open already, but from the disk.
  SegmentStore segments(directory.path(), {});
  const SegmentRef segment = old->manifest.active_segments.at(0);
  EXPECT_EQ(segments.open_segment(segment)->documents.count(), 1);
  old.reset();
  // The earlier vacuums had to leave the old segment, so there is something left to remove.
  EXPECT_GT(engine.vacuum(), 0);
  EXPECT_NE(failure_of([&] { SegmentStore(directory.path(), {}).open_segment(segment); }), "");
}

TEST(IndexEngine, never_gives_wrong_answers_when_its_manifest_is_damaged) {
  const TemporaryDirectory directory;
  const EngineConfig config = small_merges(directory.path());
  Texts texts;
  {
    IndexEngine engine(config);
    for (const std::string text : {"the old text", "the new text"}) {
      engine.writer().add_document(document("a", text));
      engine.writer().add_document(document(text, text));
      engine.writer().commit();
    }
    engine.writer().delete_document({"repository", "the old text"});
    engine.writer().commit();
    texts = texts_of(engine, *engine.snapshots().committed());
    ASSERT_EQ(texts, (Texts{{"a", "the new text"}, {"the new text", "the new text"}}));
  }
  // The three commits took the generations 1 to 3, so this is the current manifest. The flush
  // within a commit takes no number of its own.
  for (const char* name : {"CURRENT_MANIFEST", "manifests/manifest-0000000000000003.json"}) {
    const std::string whole = read_file(directory / name).value();
    for (std::size_t at = 0; at < whole.size(); ++at) {
      std::string damaged = whole;
      // Flips one of the lower seven bits, so an ASCII character stays ASCII: position 9 flips bit
      // 2.
      damaged[at] ^= static_cast<char>(1 << at % 7);
      std::ofstream(directory / name) << damaged;
      // Right answers and an AppError both pass; a wrong answer or another exception fails.
      try {
        IndexEngine engine(config);
        EXPECT_EQ(texts_of(engine, *engine.snapshots().committed()), texts) << damaged;
      } catch (const AppError&) {
        // That is what it should say.
      }
    }
    // Whole again, so that only one file is damaged at a time.
    std::ofstream(directory / name) << whole;
  }
}

TEST(IndexEngine, loses_nothing_when_everything_happens_at_once) {
  const TemporaryDirectory directory;
  std::optional<IndexEngine> engine(std::in_place, small_merges(directory.path()));
  constexpr int kFiles = 60;
  {
    std::atomic<bool> done = false;
    TaskGroup tasks;
    for (const char* name : {"a", "b"}) {
      tasks.spawn([&, name] {
        for (int file = 0; file < kFiles; ++file) {
          const std::string path = name + std::to_string(file);
          engine->writer().add_document(document(path, "the text of " + path));
          // Deletes half as far along: 59 / 2 = 29, so files 0 to 29 go, each after it was added,
          // and 30 to 59 remain.
          engine->writer().delete_document({"repository", name + std::to_string(file / 2)});
          if (file % 7 == 0) engine->writer().commit();
        }
      });
    }
    TaskGroup maintenance;
    maintenance.spawn([&] {
      while (!done) engine->maybe_merge();
    });
    maintenance.spawn([&] {
      while (!done) engine->vacuum();
    });
    while (!tasks.empty()) wait_for(tasks.next()).join();
    // Set only when the writers are through, so that merges and vacuums run beside them to the
    // end; without it the maintenance loops would not stop.
    done = true;
    while (!maintenance.empty()) wait_for(maintenance.next()).join();
  }
  engine->writer().commit();
  engine.emplace(small_merges(directory.path()));
  Texts expected;
  for (const std::string name : {"a", "b"}) {
    for (int file = kFiles / 2; file < kFiles; ++file) {
      const std::string path = name + std::to_string(file);
      expected[path] = "the text of " + path;
    }
  }
  EXPECT_EQ(texts_of(*engine, *engine->snapshots().committed()), expected);
}

// Every commit writes all documents anew, each time with the next number.
constexpr int kTogether = 30;

std::string numbered(std::uint64_t number) { return "number " + std::to_string(number); }

// Not a test by itself: has_the_last_commit_after_any_crash runs it in another process, which has
// to be stopped from outside, as the loop has no end.
TEST(IndexEngine, DISABLED_commits_until_it_is_killed) {
  IndexEngine engine(small_merges(OtherProcess::argument()));
  std::uint64_t number = engine.writer().committed_seq_no();
  for (;;) {
    // 30 documents and one deletion take 31 numbers, so from 0 the first commit ends at 31 and the
    // next at 62. The texts thus carry the committed_seq_no of their own commit.
    number += kTogether + 1;
    for (int file = 0; file < kTogether; ++file) {
      engine.writer().add_document(document(std::to_string(file), numbered(number)));
    }
    engine.writer().delete_document({"repository", "none"});
    engine.writer().commit();
    // After the commit has returned, since a reported number is one that must survive.
    OtherProcess::report(std::to_string(number));
    engine.maybe_merge();
    engine.vacuum();
  }
}

TEST(IndexEngine, has_the_last_commit_after_any_crash) {
  const TemporaryDirectory directory;
  std::mt19937 random(6);
  std::uint64_t last = 0;
  for (int crash = 0; crash < 12; ++crash) {
    {
      OtherProcess other("IndexEngine.DISABLED_commits_until_it_is_killed", directory.path());
      for (int commits = 1 + static_cast<int>(random() % 3); commits > 0; --commits) {
        const std::string report = other.next_report();
        ASSERT_NE(report, "") << "it can't go on after crash " << crash;
        last = std::stoull(report);
      }
      // Up to 8 ms more, so that the process ends at varying points of its work.
      sleep_for(std::chrono::microseconds(random() % 8000));
    }
    IndexEngine engine(small_merges(directory.path()));
    const Texts texts = texts_of(engine, *engine.snapshots().committed());
    ASSERT_EQ(texts.size(), kTogether);
    const std::uint64_t number = engine.writer().committed_seq_no();
    // It may be greater, as a commit can be finished before its report is read.
    EXPECT_GE(number, last);
    // One number in all texts means that no commit is there in part.
    EXPECT_THAT(texts, testing::Each(testing::Pair(testing::_, numbered(number))));
  }
}

}  // namespace
}  // namespace brask::search
