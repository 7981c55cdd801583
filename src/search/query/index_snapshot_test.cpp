/*
 * Tests IndexSnapshot on contents put together by hand: segments written to a temporary directory,
 * numbered deletions, and documents added or removed outside any segment. A random test compares
 * keys and line counts with a scan of the texts that should be live. The others check filters, the
 * order under a limit, texts kept outside the index, the profile output and the error messages.
 */
#include "search/query/index_snapshot.h"

#include <gmock/gmock.h>

#include <fstream>
#include <ranges>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "search/index/segment_writer.h"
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
using Paths = std::vector<std::string>;

// The size in the metadata is that of the text, as it is for the documents in add_segment().
IndexDocument document(const std::string& path, const std::string& text) {
  return {{"repo", path}, std::make_shared<const std::string>(text), {.size = text.size()}};
}

// An index in the making. Each change has the next number.
struct Index {
  TemporaryDirectory directory;
  IndexSnapshot::Content content;
  // The last number given out. Documents and deletions share one sequence, which decides whether a
  // deletion is newer than a segment.
  std::uint64_t number = 0;

  // Takes one number for each text: after number 3, two texts give a segment from 4 to 5. `texts`
  // must not be empty, or the first number would lie above the last.
  void add_segment(const Texts& texts, DocSourceKind kind = DocSourceKind::inline_source) {
    // Counting the segments gives each a new name, which serves as its id and as its folder.
    const std::string id = std::to_string(content.segments.size());
    SegmentWriter writer(directory.path() / id);
    // The extra parentheses keep this from being parsed as the declaration of a function.
    DocumentTerms terms((TokenizerOptions()));
    for (const auto& [path, text] : texts) {
      writer.add_document({"repo", path}, {.size = text.size()}, kind, text, terms.of(text));
    }
    const std::uint64_t first = number + 1;
    number += texts.size();
    writer.finish({.segment_id = id, .min_seq_no = first, .max_seq_no = number});
    // Opened only once finish() has been called, as the reader needs the completed segment.
    content.segments.push_back(std::make_shared<SegmentReader>(directory.path() / id));
  }

  // Makes a new snapshot of the current content for each search, so a test may change the content
  // in between.
  SearchResults search(const QueryRequest& request, const PathSet& shadowed = {}) const {
    return IndexSnapshot(content, {}).search(request, shadowed);
  }
};

QueryRequest files_with(const std::string& pattern) {
  QueryRequest request;
  request.pattern = pattern;
  request.search_mode = SearchMode::files_with_matches;
  return request;
}

// `live` holds what a search should see at the end, while each segment gets only its own texts.
// Older versions of a path therefore stay in older segments, and the snapshot has to hide them.
TEST(IndexSnapshot, FindsWhatAFullScanFinds) {
  RandomTexts random;
  std::uint64_t found = 0;
  for (int round = 0; round < 20; ++round) {
    Index index;
    Texts live;
    const auto path = [&] { return "f" + std::to_string(random.pick(30)); };
    const auto text = [&] { return random.text(12) + "\n" + random.text(12); };
    for (int segments = random.pick(4); segments > 0; --segments) {
      Texts texts;
      // The 1 keeps a segment from being empty, which add_segment() can't number.
      for (int documents = 1 + random.pick(20); documents > 0; --documents) {
        const std::string changed = path();
        // A path picked twice for one segment is there once, with its last text, as both maps
        // replace the earlier one.
        live[changed] = texts[changed] = text();
      }
      index.add_segment(texts);
      if (random.one_in(2)) {
        const std::string deleted = path();
        // The deletion gets the next number, so it hits the segments written so far but not a
        // later one. After a segment from 1 to 5 it is 6, and a document that comes back in the
        // next segment has at least 7.
        index.content.deleted[{"repo", deleted}] = ++index.number;
        live.erase(deleted);
      }
    }
    // Changes that are in no segment yet must win over all segments and deletions.
    if (random.one_in(2)) {
      const std::string changed = path(), removed = path();
      live[changed] = text();
      index.content.added[{"repo", changed}] = document(changed, live[changed]);
      // A path can't be both added and removed, so when the two picks agree only the addition is
      // made.
      if (removed != changed) {
        index.content.removed.insert({"repo", removed});
        live.erase(removed);
      }
    }
    const IndexSnapshot snapshot(index.content, {});
    const IndexSnapshot::Keys keys = snapshot.visible_keys();
    // A set of plain paths sorts like the map of live texts, so the two can be compared in step.
    std::set<std::string> paths;
    for (const DocKey& key : keys.live) paths.insert(key.logical_path);
    EXPECT_TRUE(std::ranges::equal(paths, std::views::keys(live)));
    // A deleted key that is still live would hide nothing rightly, so the two may not overlap.
    for (const DocKey& key : keys.deleted) EXPECT_FALSE(live.contains(key.logical_path));
    for (int patterns = 0; patterns < 20; ++patterns) {
      QueryRequest request;
      request.pattern = random.pattern();
      request.case_insensitive = random.one_in(3);
      request.search_mode = SearchMode::count_only;
      TextSearch search({request.pattern}, {.ignore_case = request.case_insensitive},
                        TextSearch::Wanted::line_count);
      std::map<std::string, std::uint64_t> expected, told;
      for (const auto& [where, what] : live) {
        const std::uint64_t lines = search.search(what).matched_lines;
        // Files without a matching line have no count in the results either.
        if (lines > 0) expected[where] = lines;
      }
      const SearchResults results = snapshot.search(request);
      for (const FileCount& it : results.file_counts) told[it.path] = it.matched_lines;
      EXPECT_EQ(told, expected) << request.pattern;
      // Candidates are only documents that may match, so there can be more of them than matches
      // but not fewer.
      EXPECT_GE(results.candidate_docs, results.searches_with_match);
      found += expected.size();
    }
  }
  EXPECT_GT(found, 500);  // else the patterns tell nothing
}

// Takes the filters one at a time on a single segment, with a pattern that matches all four files.
TEST(IndexSnapshot, LooksOnlyWhereItIsAskedTo) {
  Index index;
  index.add_segment(
      {{"src/a.rs", "foo"}, {"src/b/c.RS", "foo"}, {"srcx/d.rs", "foo"}, {"e", "foo"}});
  const auto paths = [&](const QueryFilters& filters, const PathSet& shadowed = {}) {
    QueryRequest request = files_with("foo");
    request.filters = filters;
    return index.search(request, shadowed).matched_paths;
  };
  EXPECT_THAT(paths({}), ElementsAre("e", "src/a.rs", "src/b/c.RS", "srcx/d.rs"));
  // A prefix stands for a whole folder or file name: "src" covers "src/a.rs" but not "srcx/d.rs",
  // and "e" covers the file of that name.
  EXPECT_THAT(paths({.path_prefixes = {"src", "e"}}), ElementsAre("e", "src/a.rs", "src/b/c.RS"));
  // The extension is compared without regard to case, so "rs" also finds "c.RS".
  EXPECT_THAT(paths({.extensions = {"rs"}}), ElementsAre("src/a.rs", "src/b/c.RS", "srcx/d.rs"));
  // All documents here belong to "repo", so another repo id leaves nothing.
  EXPECT_THAT(paths({.repo_id = "other"}), IsEmpty());
  EXPECT_THAT(paths({.path_filter = [](auto path) { return path.size() < 2; }}), ElementsAre("e"));
  EXPECT_THAT(paths({}, {"e", "src/a.rs"}), ElementsAre("src/b/c.RS", "srcx/d.rs"));
}

// Shows that a limit favours the newest segment, although the results come out sorted by path.
TEST(IndexSnapshot, EndsAtTheLimitWithTheNewestSegmentsFirst) {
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
  // The second segment uses 4 of the 5 lines, so "a" gives only the first of its two and "b"
  // doesn't appear.
  EXPECT_THAT(lines.line_match_files, ElementsAre(is("a", {1}), is("c", {1, 2, 3}), is("d", {2})));
  EXPECT_EQ(lines.matched_lines, 5);
  request.search_mode = SearchMode::files_with_matches;
  request.global_max_results = 1;
  // A limit of one file is met within the newer segment, before "a" is looked at.
  EXPECT_THAT(index.search(request).matched_paths, ElementsAre("c"));
  // Zero means no limit.
  request.global_max_results = 0;
  EXPECT_EQ(index.search(request).matched_paths.size(), 4);
}

// The terms of the documents are in the index but their texts have to come from files or from the
// callback.
TEST(IndexSnapshot, ReadsTextsThatAreKeptElsewhere) {
  Index index;
  index.add_segment({{"gone", "foo"}, {"there", "foo"}}, DocSourceKind::working_tree);
  index.add_segment({{"old", "foo"}}, DocSourceKind::git_blob);
  // Nothing says where the texts are, and that has to be an error rather than a search without
  // matches.
  EXPECT_THAT(failure_of([&] { index.search(files_with("foo")); }),
              StartsWith("unsupported index format: segment "));

  std::ofstream(index.directory.path() / "there") << "foo";
  // Unlike the text from the callback, this one doesn't match, so the two searches below show
  // which source was used. "gone" has no file and is left out of both results.
  std::ofstream(index.directory.path() / "old") << "changed";
  const IndexSnapshot snapshot(index.content, {},
                               {.repo_root = index.directory.path(),
                                .read_git_blob = [](std::string_view) { return "foo"; }});
  QueryRequest request = files_with("foo");
  EXPECT_THAT(snapshot.search(request).matched_paths, ElementsAre("old", "there"));
  // From here on "old" is read from the working tree instead of the commit, and so drops out.
  request.prefer_worktree_for_git_head_blob = true;
  EXPECT_THAT(snapshot.search(request).matched_paths, ElementsAre("there"));
}

TEST(IndexSnapshot, TellsWhereItsTimeGoes) {
  Index index;
  index.add_segment({{"a", "foo"}});
  ::setenv("QUARRIX_PROFILE_SEARCH_PHASES", "", 1);
  ::setenv("QUARRIX_PROFILE_CANDIDATE_SOURCES", "", 1);
  // Only what the search itself prints is captured; the settings are taken back before the check,
  // so later tests don't print.
  testing::internal::CaptureStderr();
  index.search(files_with("foo\"?"));
  ::unsetenv("QUARRIX_PROFILE_SEARCH_PHASES");
  ::unsetenv("QUARRIX_PROFILE_CANDIDATE_SOURCES");
  // The document is inline and three bytes long, which accounts for the counts. Only the start is
  // compared, so later figures may vary.
  EXPECT_THAT(
      testing::internal::GetCapturedStderr(),
      StartsWith("candidate_sources label=single_segment_clean pattern=\"foo\\\"?\" "
                 "prefer_worktree_for_git_head_blob=false inline_docs=1 inline_bytes=3 "
                 "worktree_docs=0 worktree_bytes=0 git_head_blob_docs=0 "
                 "git_head_blob_bytes=0\n"
                 "search_phases label=single_segment_clean pattern=\"foo\\\"?\" "
                 "active_segments=1 candidate_docs=1 bytes_searched=3 prepare_s=0.000000 "));
}

// An index without segments reports the same bad pattern under another heading than one with a
// segment, so both wordings are fixed here.
TEST(IndexSnapshot, SaysWhatIsWrongWithAPattern) {
  Index index;
  EXPECT_THAT(failure_of([&] { index.search(files_with("(")); }), StartsWith("regex error: "));
  index.add_segment({{"a", "foo"}});
  EXPECT_THAT(failure_of([&] { index.search(files_with("(")); }),
              StartsWith("invalid regex pattern: "));
  // The regex asks for a line break between the letters, which is refused like a syntax error.
  EXPECT_THAT(failure_of([&] { index.search(files_with("a\\nb")); }),
              StartsWith("invalid regex pattern: "));
}

}  // namespace
}  // namespace brask::search
