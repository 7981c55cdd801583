/*
 * Checks two merge policies and the clean-up of an index. The policy tests build manifests in
 * memory from lists of sizes and compare what pick_merge returns with an expected task, so they
 * need no segment files. The clean-up test works on real directories: it publishes manifests,
 * plans with and without pins, executes the plan and then damages the same index step by step. Its
 * later parts therefore depend on the state that the earlier ones leave.
 */
#include "search/index/merge.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "search/index/reclaimer.h"

namespace brask::search {
namespace {

using testing::ElementsAre;

constexpr std::uint64_t kMiB = 1 << 20;

// Segments "0", "1" and so on, each a change newer; deletions between them.
Manifest manifest_of(std::vector<std::uint64_t> sizes, std::vector<std::uint64_t> deletions = {}) {
  Manifest manifest;
  for (const std::uint64_t size : sizes) {
    // The number is the count so far: sizes {5, 7} become "0" at change 0 and "1" at change 1.
    const std::uint64_t number = manifest.active_segments.size();
    manifest.active_segments.push_back({std::to_string(number), number, number, 1, size});
  }
  // Deletion n sits at the same change as segment n. A number past the last segment makes a
  // deletion newer than all of them.
  for (const std::uint64_t number : deletions) {
    manifest.active_delete_segments.push_back({"d" + std::to_string(number), number, number, 1, 1});
  }
  return manifest;
}

Manifest based_on(std::vector<SegmentId> foundation, Manifest manifest) {
  manifest.source = GitBase{.foundation_segment_ids = std::move(foundation)};
  return manifest;
}

Manifest overlay(Manifest manifest) {
  manifest.source = WorkspaceOverlay();
  return manifest;
}

TEST(TieredMergePolicy, picks_deletions_first_and_then_the_oldest) {
  using Sizes = std::vector<std::uint64_t>;
  const TieredMergePolicy policy;
  // In the plain cases 13 segments give up two for one and 15 give up four for one, which leaves
  // 12 both times. The deletion d1 takes along the segments up to its own number, "0" and "1",
  // though three segments are far below that limit.
  const std::optional<MergeTask> nothing;
  struct Case {
    Manifest manifest;
    std::optional<MergeTask> task;
  };
  // In an overlay d0 alone is no reason to merge, and when 13 segments force a merge anyway, the
  // task takes "0" and "1" but leaves d0 out.
  for (const auto& [manifest, task] : std::vector<Case>{
           {manifest_of(Sizes(12, kMiB)), nothing},
           {manifest_of(Sizes(13, kMiB)), MergeTask{{"0", "1"}, {}}},
           {manifest_of(Sizes(15, kMiB)), MergeTask{{"0", "1", "2", "3"}, {}}},
           {manifest_of(Sizes(13, 300 * kMiB)), nothing},
           {manifest_of(Sizes(3, kMiB), {1}), MergeTask{{"0", "1"}, {"d1"}}},
           {overlay(manifest_of(Sizes(3, kMiB), {0, 1})), MergeTask{{"0", "1"}, {"d0", "d1"}}},
           // All that a merge can do was done.
           {overlay(manifest_of(Sizes(3, kMiB), {0})), nothing},
           {overlay(manifest_of(Sizes(13, kMiB), {0})), MergeTask{{"0", "1"}, {}}}}) {
    EXPECT_EQ(policy.pick_merge(manifest), task) << write_record_pretty(manifest);
  }
}

TEST(BaseDeltaMergePolicy, leaves_the_foundation_alone) {
  const BaseDeltaMergePolicy policy{
      .max_segments = 3, .max_delete_segments = 2, .max_bytes_ratio = 0.5};
  // Without a GitBase there is no foundation to measure against, and even five segments stay.
  EXPECT_EQ(policy.pick_merge(manifest_of({9, 9, 9, 9, 9})), std::nullopt);
  EXPECT_EQ(policy.pick_merge(based_on({"0"}, manifest_of({100, 1, 1, 1}))), std::nullopt);
  // Four segments above the foundation are one too many; merging the oldest two leaves three.
  EXPECT_EQ(policy.pick_merge(based_on({"0"}, manifest_of({100, 1, 1, 1, 1}))),
            (MergeTask{{"1", "2"}, {}}));
  // Three segments are within the count, but 30 + 30 + 1 = 61 bytes is more than half of the
  // foundation's 100.
  EXPECT_EQ(policy.pick_merge(based_on({"0"}, manifest_of({100, 30, 30, 1}))),
            (MergeTask{{"1", "2"}, {}}));
  // Three deletions exceed the two allowed and are merged with each other, without a segment.
  EXPECT_EQ(policy.pick_merge(based_on({"0"}, manifest_of({100, 1}, {2, 3, 4}))),
            (MergeTask{{}, {"d2", "d3", "d4"}}));
}

TEST(Reclaimer, keeps_what_somebody_may_still_need) {
  const TemporaryDirectory index;
  ManifestStore manifests(index.path());
  // Each generation names a segment of its own, so the segments in a plan show which manifests
  // counted as wanted.
  for (std::uint64_t generation = 1; generation <= 5; ++generation) {
    Manifest manifest{.manifest_id = manifest_id_of(generation), .generation = generation};
    const std::string id = "s" + std::to_string(generation);
    manifest.active_segments = {{id, 1, 1, 1, 1}};
    std::filesystem::create_directories(index / "segments" / id);
    manifests.publish(manifest);
  }
  std::ofstream(index / "manifests/half-written.json") << "{";
  std::filesystem::create_directories(index / "deletes/never-published");
  std::filesystem::create_directories(index / "segments/being-shown");
  const auto ids = [&](const Pins& pins) {
    std::vector<std::string> ids;
    for (const GcCandidate& item : plan_with_pins(index.path(), manifests, pins)) {
      ids.push_back(item.id);
    }
    return ids;
  };
  // Generations 4 and 5 stay, and with them s4 and s5. The rest comes sorted by kind, then by id.
  EXPECT_THAT(ids({}),
              ElementsAre("never-published", "half-written", manifest_id_of(1), manifest_id_of(2),
                          manifest_id_of(3), "being-shown", "s1", "s2", "s3"));
  const Pins pins{.manifests = {manifest_id_of(2)}, .segments = {"being-shown"}};
  EXPECT_THAT(ids(pins), ElementsAre("never-published", "half-written", manifest_id_of(1),
                                     manifest_id_of(3), "s1", "s3"));

  SegmentStore segments(index.path(), {});
  DeleteStore deletes(index.path());
  execute(plan_with_pins(index.path(), manifests, pins), manifests, segments, deletes);
  EXPECT_THAT(ids(pins), ElementsAre());

  // A pull may have put a link there, and behind it anything of the user's.
  const TemporaryDirectory home;
  std::filesystem::create_directory(home / "letters");
  std::filesystem::rename(index / "segments", index / "aside");
  std::filesystem::create_directory_symlink(home.path(), index / "segments");
  // Planning or removing may be what fails here; the test accepts either.
  EXPECT_NE(failure_of([&] {
              execute(plan_with_pins(index.path(), manifests, {}), manifests, segments, deletes);
            }),
            "");
  EXPECT_NE(failure_of([&] { segments.remove_segment("letters"); }), "");
  EXPECT_TRUE(std::filesystem::exists(home / "letters"));

  // Without the current state nobody knows what is needed.
  std::ofstream(index / "manifests" / (manifest_id_of(5) + ".json")) << "{";
  // The damaged manifest is the current one, so planning has to throw, whereas half-written.json
  // was merely planned for removal.
  EXPECT_NE(failure_of([&] { ids(pins); }), "");
}

}  // namespace
}  // namespace brask::search
