/*
 * Tests the reader on indexes that a real IndexEngine writes into a temporary directory. The main
 * test makes random changes and compares each answer with a plain scan of the same texts, for the
 * refreshed and the committed snapshot. The others fix single promises: filters, limits, where
 * texts are read from, damaged files, the profile output and the error messages.
 */
#include "search/query/index_snapshot_reader.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>
#include <map>
#include <ranges>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "search/index/index_engine.h"
#include "search/query/random_texts.h"
#include "search/text/text_search.h"

namespace brask::search {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::StartsWith;

using Texts = std::map<std::string, std::string>;  // by path

// The directory is declared before the engine, so it exists when the engine starts and is removed
// only after the engine is gone.
struct Index {
  TemporaryDirectory directory;
  IndexEngine engine{{.index_dir = directory.path() / "index"}};

  // Hands the document to the writer without committing, so a test decides itself when to flush,
  // commit or refresh.
  void add(const std::string& path, const std::string& text) {
    engine.writer().add_document(
        {{"repo", path}, std::make_shared<const std::string>(text), {.size = text.size()}});
  }
  // Commits all the texts together. The tests on order and on the profile label count on getting
  // one segment from each call.
  void add_segment(const Texts& texts) {
    for (const auto& [path, text] : texts) add(path, text);
    engine.writer().commit();
  }
  // The reader keeps using the stores of this engine, so the Index must outlive it.
  IndexSnapshotReader open(std::shared_ptr<const Snapshot> snapshot, OutsideTexts texts = {}) {
    return {std::move(snapshot), engine.segments(), engine.deletes(), {}, std::move(texts)};
  }
  // Asks for the snapshot anew each time, so that a search sees what was added since the one
  // before.
  SearchResults search(const QueryRequest& request, const PathSet& shadowed = {}) {
    return open(engine.snapshots().refreshed()).search(request, shadowed);
  }
};

QueryRequest files_with(const std::string& pattern) {
  QueryRequest request;
  request.pattern = pattern;
  request.search_mode = SearchMode::files_with_matches;
  return request;
}

// The matching lines of each text that has one, without any index.
std::map<std::string, std::uint64_t> scan(const Texts& texts, const QueryRequest& request) {
  TextSearch search({request.pattern}, {.ignore_case = request.case_insensitive},
                    TextSearch::Wanted::line_count);
  std::map<std::string, std::uint64_t> lines;
  for (const auto& [path, text] : texts) {
    // Texts without a matching line are left out, as they are in the file counts this is compared
    // with.
    if (const auto found = search.search(text).matched_lines) lines[path] = found;
  }
  return lines;
}

// Keeps the expected texts in plain maps beside the index. Whatever mix of adds, deletions,
// flushes, commits and merges took place, both snapshots must answer like a scan of their map.
TEST(IndexSnapshotReader, FindsWhatAFullScanFinds) {
  RandomTexts random;
  std::size_t found = 0;
  for (int round = 0; round < 20; ++round) {
    Index index;
    Texts texts, committed;
    for (int changes = random.pick(60); changes > 0; --changes) {
      // There are few names, so that later changes often replace or delete earlier documents.
      const std::string path = "f" + std::to_string(random.pick(30));
      if (random.one_in(4)) {
        index.engine.writer().delete_document({"repo", path});
        texts.erase(path);
      } else {
        index.add(path, texts[path] = random.text(12) + "\n" + random.text(12));
      }
      // Neither a flush nor a merge touches the two maps, as neither may change what a search
      // finds.
      if (random.one_in(12)) index.engine.writer().flush();
      if (random.one_in(20)) {
        index.engine.writer().commit();
        // Only a commit moves the expectation for the committed snapshot forward.
        committed = texts;
      }
      if (random.one_in(40)) index.engine.maybe_merge();
    }
    // Brings the last changes into the refreshed snapshot, which is compared with `texts`.
    index.engine.writer().refresh();

    for (const auto& [snapshot, expected] :
         {std::pair(index.engine.snapshots().refreshed(), texts),
          std::pair(index.engine.snapshots().committed(), committed)}) {
      const IndexSnapshotReader reader = index.open(snapshot);
      const IndexSnapshotReader::Keys keys = reader.visible_keys();
      // Both sides are sorted by path, as all keys share one repo, so they can be compared in
      // step.
      EXPECT_TRUE(
          std::ranges::equal(keys.live, std::views::keys(expected), {}, &DocKey::logical_path));
      for (const DocKey& key : keys.deleted) EXPECT_FALSE(expected.contains(key.logical_path));
      for (int patterns = 0; patterns < 10; ++patterns) {
        QueryRequest request;
        request.pattern = random.pattern();
        request.case_insensitive = random.one_in(3);
        request.search_mode = SearchMode::count_only;
        const SearchResults results = reader.search(request);
        std::map<std::string, std::uint64_t> told;
        for (const FileCount& it : results.file_counts) told[it.path] = it.matched_lines;
        EXPECT_EQ(told, scan(expected, request)) << request.pattern;
        // The index may offer documents that turn out not to match, but it can't offer fewer than
        // do match.
        EXPECT_GE(results.candidate_docs, results.searches_with_match);
        found += told.size();
      }
    }
  }
  EXPECT_GT(found, 500);  // else the patterns tell nothing
}

TEST(IndexSnapshotReader, LooksOnlyWhereItIsAskedTo) {
  Index index;
  index.add_segment(
      {{"src/a.rs", "foo"}, {"src/b/c.RS", "foo"}, {"srcx/d.rs", "foo"}, {"e", "foo"}});
  QueryRequest request = files_with("foo");
  // Captures the request by reference, so the filter set further down applies to the last call.
  const auto paths = [&](const PathSet& shadowed = {}) {
    return index.search(request, shadowed).matched_paths;
  };
  EXPECT_THAT(paths(), ElementsAre("e", "src/a.rs", "src/b/c.RS", "srcx/d.rs"));
  EXPECT_THAT(paths({"e", "src/a.rs"}), ElementsAre("src/b/c.RS", "srcx/d.rs"));
  // Lets through only paths of a single character, which here is "e".
  request.path_filter = [](std::string_view path) { return path.size() < 2; };
  EXPECT_THAT(paths(), ElementsAre("e"));
}

// The limit is spent on the newest segment first, while the results are still listed by path.
TEST(IndexSnapshotReader, EndsAtTheLimitWithTheNewestSegmentsFirst) {
  Index index;
  index.add_segment({{"a", "foo\nfoo\n"}, {"b", "foo\n"}});
  index.add_segment({{"c", "foo\nfoo\nfoo\n"}, {"d", "x\nfoo\n"}});
  QueryRequest request;
  request.pattern = "foo";
  request.global_max_results = 5;
  const SearchResults lines = index.search(request);
  const auto is = [](const std::string& path, const std::vector<std::uint64_t>& numbers) {
    return AllOf(Field(&LineMatchFile::path, path), Field(&LineMatchFile::line_numbers, numbers));
  };
  // Of the 5 lines allowed, the newer segment takes 4: three in "c" and one in "d". One is left
  // for "a", which has two, and none for "b".
  EXPECT_THAT(lines.line_match_files, ElementsAre(is("a", {1}), is("c", {1, 2, 3}), is("d", {2})));
  EXPECT_EQ(lines.matched_lines, 5);
  request.search_mode = SearchMode::files_with_matches;
  request.global_max_results = 1;
  // By path "a" would be first, but "c" is in the newer segment and uses up the limit of one file.
  EXPECT_THAT(index.search(request).matched_paths, ElementsAre("c"));
  // Zero stands for no limit, so all four files come back.
  request.global_max_results = 0;
  EXPECT_EQ(index.search(request).matched_paths.size(), 4);
}

// Writes the segments by hand, with the terms of "foo" but an empty text, so a match can only come
// from a text read elsewhere.
TEST(IndexSnapshotReader, ReadsTextsThatAreKeptElsewhere) {
  Index index;
  Manifest manifest;
  for (const auto& [path, kind] : {std::pair("gone", DocSourceKind::working_tree),
                                   std::pair("there", DocSourceKind::working_tree),
                                   std::pair("old", DocSourceKind::git_blob)}) {
    SegmentWriter writer = index.engine.segments().create_segment(path);
    // The extra parentheses keep this from being parsed as the declaration of a function.
    DocumentTerms terms((TokenizerOptions()));
    writer.add_document({"repo", path}, {.size = 3}, kind, "", terms.of("foo"));
    writer.finish({.segment_id = path});
    manifest.active_segments.push_back({.id = path, .doc_count = 1});
  }
  // The manifest goes straight into a snapshot; the engine serves only for its stores.
  const auto snapshot = std::make_shared<const Snapshot>(Snapshot{.manifest = manifest});
  // No repo root and no git callback are given here, so the search has to fail and not just report
  // no matches.
  EXPECT_THAT(failure_of([&] { index.open(snapshot).search(files_with("foo")); }),
              StartsWith("unsupported index format: segment "));

  std::ofstream(index.directory.path() / "there") << "foo";
  // The file differs from what the callback returns for the commit, so the result shows which of
  // the two was read. "gone" gets no file at all and is simply not found.
  std::ofstream(index.directory.path() / "old") << "changed";
  const IndexSnapshotReader reader =
      index.open(snapshot, {.repo_root = index.directory.path(),
                            .read_git_blob = [](std::string_view) { return "foo"; }});
  QueryRequest request = files_with("foo");
  EXPECT_THAT(reader.search(request).matched_paths, ElementsAre("old", "there"));
  request.prefer_worktree_for_git_head_blob = true;
  // Now "old" is read from the working tree, where it says "changed" and no longer matches.
  EXPECT_THAT(reader.search(request).matched_paths, ElementsAre("there"));
}

// Overwrites the last byte of the stored documents and expects an error, since an empty result
// would look like a true answer.
TEST(IndexSnapshotReader, NeverTakesADamagedTextForOneWithoutMatches) {
  Index index;
  index.add_segment({{"a", "foo"}});
  for (const auto& file :
       std::filesystem::recursive_directory_iterator(index.directory.path() / "index")) {
    if (file.path().filename() != "docs.bin") continue;
    // Opened for reading and writing together, as opening for writing alone would empty the file.
    std::fstream docs(file.path(), std::ios::in | std::ios::out | std::ios::binary);
    docs.seekp(-1, std::ios::end) << "x";
  }
  EXPECT_EQ(failure_of([&] { index.search(files_with("foo")); }),
            "unsupported index format: docs.bin is damaged");
}

TEST(IndexSnapshotReader, TellsWhereItsTimeGoes) {
  Index index;
  index.add_segment({{"a", "foo"}});
  ::setenv("QUARRIX_PROFILE_SEARCH_PHASES", "", 1);
  ::setenv("QUARRIX_PROFILE_CANDIDATE_SOURCES", "", 1);
  testing::internal::CaptureStderr();
  // The quote in the pattern shows that it is escaped in the output. It is optional in the regex,
  // so "foo" still matches.
  index.search(files_with("foo\"?"));
  ::unsetenv("QUARRIX_PROFILE_SEARCH_PHASES");
  ::unsetenv("QUARRIX_PROFILE_CANDIDATE_SOURCES");
  // Compares only the start, so the figures after the first time may differ from run to run.
  EXPECT_THAT(
      testing::internal::GetCapturedStderr(),
      StartsWith("candidate_sources label=single_segment_clean pattern=\"foo\\\"?\" "
                 "prefer_worktree_for_git_head_blob=false inline_docs=1 inline_bytes=3 "
                 "worktree_docs=0 worktree_bytes=0 git_head_blob_docs=0 "
                 "git_head_blob_bytes=0\n"
                 "search_phases label=single_segment_clean pattern=\"foo\\\"?\" "
                 "active_segments=1 candidate_docs=1 bytes_searched=3 prepare_s=0.000000 "));
}

// The wording depends on the state of the index: with no segments the error is of the regex kind,
// with one clean segment of the invalid pattern kind.
TEST(IndexSnapshotReader, SaysWhatIsWrongWithAPattern) {
  Index index;
  EXPECT_THAT(failure_of([&] { index.search(files_with("(")); }), StartsWith("regex error: "));
  index.add_segment({{"a", "foo"}});
  // An unclosed group, and a regex that asks for a line break, which is refused as well.
  for (const char* const pattern : {"(", "a\\nb"}) {
    EXPECT_THAT(failure_of([&] { index.search(files_with(pattern)); }),
                StartsWith("invalid regex pattern: "));
  }
}

}  // namespace
}  // namespace brask::search
