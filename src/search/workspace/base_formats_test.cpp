// What stands on people's disks, and has to be found again by later versions.
#include <gmock/gmock.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "search/workspace/base_metadata.h"
#include "search/workspace/base_shards.h"
#include "search/workspace/head_cache.h"

namespace brask::search {
namespace {

using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;

// The values are written out because snapshots on disk carry them. If a fingerprint came out
// differently, build() would take the old snapshots for ones with other settings and keep none of
// their shards.
TEST(BaseFormats, NameEverythingByWhatItWasBuiltFrom) {
  BuildConfig config;
  EXPECT_EQ(base_snapshot_config_fingerprint(config), "acda9647-segment-publish-v3");
  config.tokenizer = protocol::TokenizerModeConfig::trigram;
  config.corpus_mode = protocol::CorpusModeConfig::no_ignore;
  config.include_hidden = true;
  config.max_file_size = 100;
  config.min_sparse_len = 2;
  config.max_sparse_len = 9;
  // Six settings are changed at once: this shows that the first part follows the settings, not
  // which of them count.
  EXPECT_EQ(base_snapshot_config_fingerprint(config), "f4862149-segment-publish-v3");

  // Three files fill two of the 16 shards. The empty ones are dropped, but the others keep their
  // ids: 7 stands at place 0, and 10 at place 1, as the "0010" in its segment id shows.
  const auto shards = split_into_shards({{"src/b.c", "89abcdef0123456789abcdef0123456789abcdef"},
                                         {"b2", "89abcdef0123456789abcdef0123456789abcdef"},
                                         {"a.txt", "0123456789abcdef0123456789abcdef01234567"}});
  ASSERT_EQ(shards.size(), 2);
  EXPECT_EQ(shards[0].id, 7);
  EXPECT_EQ(shards[1].segment_id(), "seg-base-0010-16cd23e16bc7ba97");
}

TEST(BaseFormats, DescribeASnapshot) {
  const TemporaryDirectory snapshot;
  // A directory without the files is no error for either reader.
  EXPECT_EQ(read_base_metadata(snapshot.path(), "/repo"), std::nullopt);
  EXPECT_EQ(read_base_key(snapshot.path()), std::nullopt);

  WorkspaceBaseSnapshotMetadata metadata{.snapshot_key = "base-git-c0ffee-1234",
                                         .doc_count = 7,
                                         .shards = {{3, "print", "segment", 7, 99}}};
  write_base_metadata(snapshot.path(), metadata);
  // Compared to the letter, with the order of the fields and the nulls for what wasn't set.
  EXPECT_EQ(read_file(snapshot / "BASE_SNAPSHOT_META.json"), R"({
  "snapshot_key": "base-git-c0ffee-1234",
  "revision": null,
  "tokenizer": null,
  "doc_count": 7,
  "head_commit": null,
  "config_fingerprint": null,
  "repo_root": null,
  "shards": [
    {
      "shard_id": 3,
      "fingerprint": "print",
      "segment_id": "segment",
      "doc_count": 7,
      "size_bytes": 99
    }
  ]
})");
  // The line end belongs to the file, not to the key: the next line gets the key without it.
  EXPECT_EQ(read_file(snapshot / "BASE_SNAPSHOT_KEY"), "base-git-c0ffee-1234\n");
  EXPECT_EQ(read_base_key(snapshot.path()), "base-git-c0ffee-1234");
  metadata.revision = "c0ffee";  // the key tells it
  EXPECT_EQ(read_base_metadata(snapshot.path(), "/repo"), metadata);
  // In turn: an empty commit before the dash, no second dash, another prefix, and nothing after
  // the prefix.
  for (const char* key : {"base-git--x", "base-git-x", "base-repo-1-2", "base-git-"}) {
    EXPECT_EQ(parse_snapshot_revision(key), std::nullopt) << key;
  }

  // Valid JSON, but without the required "snapshot_key". The stream is a temporary, closed at the
  // end of this statement, so the reader below finds the text on disk.
  std::ofstream(snapshot / "BASE_SNAPSHOT_META.json") << "{}";
  EXPECT_THAT(failure_of([&] { read_base_metadata(snapshot.path(), "/repo"); }),
              HasSubstr("unsupported index format: failed to decode base snapshot metadata for "
                        "/repo: "));
}

TEST(BaseFormats, RememberTheLastHeads) {
  const TemporaryDirectory snapshot;
  const auto remember = [&](const std::string& commit, const std::string& manifest) {
    // Room for two heads, so that the third one below has to push one out.
    remember_head(snapshot.path(), {commit, manifest, "config", "/repo"}, 2);
  };
  const auto is = [](const std::string& manifest) {
    return Field(&HeadManifestCacheEntry::manifest_id, manifest);
  };
  std::ofstream(snapshot / "HEAD_MANIFESTS.json") << R"({"version": 2, "entries": []})";
  // "a" comes twice: its second manifest takes the place of the first and moves to the front,
  // which leaves "3" and "2".
  remember("a", "1");
  remember("b", "2");
  remember("a", "3");
  EXPECT_THAT(read_head_cache(snapshot.path()), ElementsAre(is("3"), is("2")));
  // "b" was used longest ago, so its manifest "2" has to go.
  remember("c", "4");
  HeadManifestCache cache = read_head_cache(snapshot.path());
  EXPECT_THAT(cache, ElementsAre(is("4"), is("3")));

  // Somebody sets the clock back.
  cache[0].last_used_unix_secs = std::uint64_t{1} << 60;
  // The newest entry now has a time far in the future. The next head must still get a later one,
  // or it wouldn't count as the last used.
  write_head_cache(snapshot.path(), cache);
  remember("d", "5");
  EXPECT_GT(read_head_cache(snapshot.path())[0].last_used_unix_secs, cache[0].last_used_unix_secs);
}

}  // namespace
}  // namespace brask::search
