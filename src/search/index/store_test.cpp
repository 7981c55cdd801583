/*
 * Checks the text form of manifests and what the two stores do in a real, temporary directory:
 * replacing the current manifest, removing old ones, reading back after damage. Some tests write
 * to the stores' files directly, so they also pin the file names and the content of the pointer.
 * Calls that should fail go through failure_of, whose empty text stands for no failure.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "search/index/app_error.h"
#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"

namespace brask::search {
namespace {

using std::filesystem::path;
using testing::EndsWith;
using testing::HasSubstr;

void write(const path& file, const std::string& text) { std::ofstream(file) << text; }

Manifest generation(std::uint64_t number) {
  return {.manifest_id = manifest_id_of(number), .generation = number};
}

TEST(Manifest, is_written_as_others_read_it) {
  EXPECT_EQ(write_record_pretty(Manifest()), R"({
  "manifest_id": "manifest-0000000000000000",
  "generation": 0,
  "created_at_unix_ms": 0,
  "committed_seq_no": 0,
  "refreshed_seq_no": 0,
  "writer_epoch": 0,
  "schema_fingerprint": "uninitialized",
  "active_segments": [],
  "active_delete_segments": []
})");
  // Seventeen digits, one more than the id is padded to, so nothing may be cut off. The number is
  // odd and above 2^53, so a parser that went through double would change it and fail the
  // comparison below.
  Manifest manifest = generation(12345678901234567);
  manifest.active_segments = {{"seg", 1, 2, 3, 4}};
  manifest.active_delete_segments = {{"del", 5, 6, 7, 8}};
  manifest.source = GitBase{.head_commit = "c0ffee", .foundation_segment_ids = {"seg"}};
  const std::string text = write_record_pretty(manifest);
  EXPECT_THAT(text, HasSubstr(R"("manifest_id": "manifest-12345678901234567")"));
  EXPECT_THAT(text, HasSubstr(R"("source": {
    "kind": "git_base",
    "head_commit": "c0ffee")"));
  EXPECT_THAT(text, HasSubstr(R"("parent_manifest_id": null,)"));
  EXPECT_EQ(parse_record<Manifest>(text), manifest);

  manifest.source = WorkspaceOverlay{.base_manifest_id = "manifest-base-1", .probe_epoch = 9};
  EXPECT_EQ(parse_record<Manifest>(write_record_pretty(manifest)), manifest);
}

TEST(ManifestStore, publishes_only_over_the_expected_state) {
  const TemporaryDirectory index;
  ManifestStore store(index / "new");
  EXPECT_EQ(store.load_current(), Manifest());
  EXPECT_TRUE(store.publish_if_current(Manifest().manifest_id, generation(1)));
  EXPECT_EQ(read_file(index / "new/CURRENT_MANIFEST"), "manifest-0000000000000001.json\n");

  // The caller still expects the empty state, but 1 is current by now: the answer is false, not an
  // exception, and the pointer stays.
  EXPECT_FALSE(store.publish_if_current(Manifest().manifest_id, generation(2)));
  EXPECT_EQ(store.load_current(), generation(1));
  EXPECT_TRUE(store.publish_if_current(manifest_id_of(1), generation(2)));
  EXPECT_EQ(store.load_current(), generation(2));

  Manifest other = generation(2);
  other.writer_epoch = 1;
  // Publishing the same content again under its id is accepted; the same id with another
  // writer_epoch is a collision.
  store.publish(generation(2));
  EXPECT_THAT(failure_of([&] { store.publish(other); }),
              EndsWith("manifest id collision for manifest-0000000000000002"));
  EXPECT_THAT(failure_of([&] { store.remove_manifest(manifest_id_of(2)); }),
              EndsWith("refusing to remove current manifest manifest-0000000000000002"));
  store.remove_manifest(manifest_id_of(1));
  store.remove_manifest(manifest_id_of(1));
  EXPECT_EQ(store.list_manifests().size(), 1);
}

TEST(ManifestStore, never_takes_a_damaged_index_for_an_empty_one) {
  const TemporaryDirectory index;
  ManifestStore store(index.path());
  store.publish(generation(1));
  const path pointer = index / "CURRENT_MANIFEST";
  const path manifest = index / "manifests/manifest-0000000000000001.json";
  const std::string whole = read_file(manifest).value();
  // The second text leads to a file that exists, seen from manifests/, so it has to be refused for
  // its form and not because nothing is found.
  for (const std::string text :
       {"manifest-00000000000", "../manifests/manifest-0000000000000001.json"}) {
    write(pointer, text);
    EXPECT_NE(failure_of([&] { store.load_current(); }), "") << text;
  }
  write(pointer, " \n");
  EXPECT_EQ(store.load_current(), Manifest());
  write(pointer, " manifest-0000000000000001.json \n\n");
  EXPECT_EQ(store.load_current(), generation(1));
  // Cuts at 0, 20, 40 and so on stop short of the whole. Even the empty file must fail to decode
  // and not pass for a new index.
  for (std::size_t size = 0; size < whole.size(); size += 20) {
    write(manifest, whole.substr(0, size));
    EXPECT_THAT(failure_of([&] { store.load_current(); }), HasSubstr("failed to decode manifest"));
  }
  // The current one stays for whoever can mend it; others can't be in the way.
  EXPECT_NE(failure_of([&] { store.publish(generation(1)); }), "");
  write(manifest, whole);
  // Broken but not current, so publishing 2 may write over it.
  write(index / "manifests/manifest-0000000000000002.json", "{");
  store.publish(generation(2));
  EXPECT_EQ(store.load_current(), generation(2));
}

TEST(DeleteStore, gives_back_what_was_written_or_an_error) {
  const TemporaryDirectory index;
  DeleteStore store(index.path());
  const std::vector<DeleteRecord> records = {{{"12345678", "dir/b.txt"}, 7},
                                             {{"12345678", "a.txt"}, 5}};
  const DeleteSegmentRef ref = store.write_delete_segment("del", records);
  // The records come with 7 first, yet the ref has 5 before 7: the bounds follow the numbers, not
  // the order of the records. 2 is their count.
  EXPECT_EQ(ref, (DeleteSegmentRef{"del", 5, 7, 2, 46}));
  EXPECT_EQ(store.read_delete_segment("del"), records);
  for (const char* name : {"DELETE_META.json", "delete_records.bin", "checksums.bin"}) {
    const path file = index / "deletes/del" / name;
    const std::string whole = read_file(file).value();
    // A flipped bit, then a cut at the same place. The file is made whole before the next one's
    // turn, so each is tested alone.
    for (std::size_t at = 0; at < whole.size(); at += 3) {
      std::string damaged = whole;
      damaged[at] ^= 4;
      write(file, damaged);
      EXPECT_NE(failure_of([&] { store.read_delete_segment("del"); }), "") << name << at;
      write(file, whole.substr(0, at));
      EXPECT_NE(failure_of([&] { store.read_delete_segment("del"); }), "") << name << at;
    }
    write(file, whole);
  }
  store.write_delete_segment("empty", {});
  EXPECT_THAT(store.read_delete_segment("empty"), testing::IsEmpty());
  store.remove_delete_segment("del");
  store.remove_delete_segment("del");
  EXPECT_NE(failure_of([&] { store.read_delete_segment("del"); }), "");
  // Joined to deletes/, these would name that directory itself, its parent and a sibling.
  for (const char* id : {"", "..", "../manifests"}) {
    EXPECT_NE(failure_of([&] { store.remove_delete_segment(id); }), "") << id;
  }
}

}  // namespace
}  // namespace brask::search
