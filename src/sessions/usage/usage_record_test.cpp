/*
 * Checks how usage records are read and how IndexedRecords joins those that were reported twice.
 * The first two tests set the strict reader against the lenient parse(), which fills in what older
 * layouts keep elsewhere. The others insert records one block at a time and look at what is left.
 * All but the strict cases build on with(), whose fixed time and counts make records alike unless
 * the added members set them apart.
 */
#include <gtest/gtest.h>

#include "sessions/usage/usage_index.h"

namespace brask {
namespace {

// Adds the members to the least that a record has.
Json with(const std::string& members) {
  // The members are pasted in as text, so they have to be valid JSON without the outer braces.
  return parse_json(R"({"timestamp": "2025-01-02T03:04:05+02:00", "inputTokens": 3,
                        "outputTokens": 4)" +
                    (members.empty() ? "" : ", " + members) + "}");
}

// Gives "none" for a text that can be read, so that good and bad cases fit into one table.
std::string fault_of(const std::string& text) {
  try {
    parse_record<StoredTokenUsageRecord>(text);
    return "none";
  } catch (const JsonError& error) {
    return error.fault;
  }
}

TEST(UsageRecord, IsReadStrictly) {
  const std::string time = R"("timestamp": "2025-01-02T03:04:05Z")";
  // Both spellings of a name are accepted, but not together, and members that aren't known are
  // passed over.
  const struct {
    std::string text;
    std::string fault;
  } cases[] = {
      {"{" + time + R"(, "input_tokens": 1, "output_tokens": 2, "other": 3})", "none"},
      {"{" + time + R"(, "input_tokens": 1, "inputTokens": 1, "outputTokens": 2})",
       "duplicate field `inputTokens`"},
      {R"({"inputTokens": 1})", "missing field `timestamp`"},
      {"{" + time + R"(, "inputTokens": 1})", "missing field `outputTokens`"},
      {"{" + time + R"(, "inputTokens": 1, "outputTokens": 2, "cacheInputSemantics": "Inclusive"})",
       "unknown variant `Inclusive`, expected `inclusive` or `exclusive`"},
      {"[\"id\"]", "invalid length 19, expected struct StoredTokenUsageRecord with 31 elements"}};
  for (const auto& [text, fault] : cases) EXPECT_EQ(fault_of(text), fault) << text;
  // Only the refusal of a negative count matters here, not its wording.
  EXPECT_NE(fault_of("{" + time + R"(, "inputTokens": -1, "outputTokens": 2})"), "none");

  const Json written = to_json(from_json<StoredTokenUsageRecord>(with("")));
  // Absent members are written as null, so even the smallest record has all 31 fields.
  EXPECT_EQ(written.object()->size(), 31u);
  EXPECT_EQ(written["timestamp"], "2025-01-02T01:04:05Z");
  EXPECT_TRUE(written["group"].is_null());
}

TEST(UsageRecord, OfOlderVersionsIsFilledIn) {
  const auto parse = [](const std::string& members) {
    return to_json(StoredTokenUsageRecord::parse(with(members)));
  };
  // Spaces around a text are dropped, so " a " becomes "a" and " " counts as missing, which lets
  // the channel's "coder" through. The record's own "m1" wins over "m2", and the provider comes
  // from the account because the channel names none.
  const Json details = parse(R"("modelConfigId": "m1", "tokenDetails": {"marivexModelRequest": {
      "attemptId": " a ", "requestedModel": " ", "outcome": "failed",
      "channel": {"name": "Team", "model": "coder", "modelConfigId": "m2"},
      "account": {"provider": "acme"}}})");
  EXPECT_EQ(details["attemptId"], "a");
  EXPECT_EQ(details["effectiveModelName"], "coder");
  EXPECT_EQ(details["modelConfigId"], "m1");
  EXPECT_EQ(details["providerName"], "acme");
  EXPECT_EQ(details["failed"], true);
  EXPECT_EQ(details["totalTokens"], 7);

  EXPECT_EQ(parse(R"("total_tokens": 0)")["totalTokens"], 0);
  EXPECT_EQ(parse(R"("cachedTokens": 1)")["cachedTokensAvailable"], true);
  // The 3 and 4 tokens that with() supplies are wiped once the details say that the usage isn't
  // known.
  const Json unknown = parse(R"("token_details": {"marivexModelRequest": {"usageKnown": false}})");
  EXPECT_EQ(unknown["unknownUsage"], true);
  EXPECT_EQ(unknown["inputTokens"], 0);
  EXPECT_FALSE(StoredTokenUsageRecord::parse(JsonArray{"id"}));
}

TEST(IndexedRecords, FindWhatWasReportedTwice) {
  // Each case gives two records and how many are left. A shared id or attempt joins them whatever
  // else differs. Differing ids, or differing attempts, keep them apart even when time and counts
  // agree. If the two have no kind of key in common, the scalar identity decides, which knows the
  // session but not the turn.
  const struct {
    const char* first;
    const char* second;
    std::size_t left;
  } cases[] = {{R"("id": "1", "attemptId": "a")", R"("id": "2", "attemptId": "a")", 1},
               {R"("turnId": "t1")", R"("turnId": "t2")", 1},
               {R"("id": "1")", R"("id": "2")", 2},
               {R"("attemptId": "1")", R"("attemptId": "2")", 2},
               {R"("id": "1")", R"("attemptId": "a")", 1},
               {R"("id": "1")", R"("id": "1", "sessionId": "s")", 1},
               {R"("sessionId": "r")", R"("sessionId": "s")", 2}};
  for (const auto& it : cases) {
    UsageOrigins origins;
    IndexedRecords index(origins);
    for (const char* members : {it.first, it.second}) {
      const auto record = StoredTokenUsageRecord::parse(with(members));
      // Each record comes in a block of its own, so they meet only in the index.
      index.insert(usage_block(std::span(&*record, 1), origins), {});
    }
    EXPECT_EQ(index.records().size(), it.left) << it.first << " and " << it.second;
  }
}

TEST(IndexedRecords, MergeWithoutLosingAnything) {
  UsageOrigins origins;
  IndexedRecords index(origins);
  const auto insert = [&](const char* members) {
    const auto record = StoredTokenUsageRecord::parse(with(members));
    auto block = usage_block(std::span(&*record, 1), origins);
    index.insert(block, {});
    return block;
  };
  insert(R"("id": "1", "cacheWriteTokens": 9, "group": "g")");
  // Held across the next insert and read again below, so the index must put a new entry in place
  // and leave the old one as it was.
  const UsageEntry* const before = index.records().front();
  // It shares no strong key with the first record and is joined by its scalar identity. The "g"
  // and the 9 that were there stay, while the missing attempt and the cached tokens are filled in.
  insert(R"("attemptId": "a", "cacheWriteTokens": 5, "group": "h", "cachedTokens": 2)");
  const UsageEntry& merged = *index.records().front();
  EXPECT_EQ(merged.id, UsageKeys::of("id:1"));
  EXPECT_EQ(merged.attempt, UsageKeys::of("attempt:a"));
  EXPECT_EQ(merged.origin().group, "g");
  EXPECT_EQ(merged.cached_tokens, 2u);
  EXPECT_EQ(merged.cache_write_tokens, 9u);
  // Whoever holds the old one still reads it as it was.
  EXPECT_EQ(before->attempt, 0u);
  // Both names lead to it, and so do the texts that files have for them.
  const char* const members = R"("id": "3", "attemptId": "a", "sessionId": "other")";
  // The session differs and so does the id, so only the attempt can lead to the merged record.
  const auto again = insert(members);
  EXPECT_EQ(index.records().size(), 1u);
  // These are the keys of the block's own entry, not of the merged one, and they must match the
  // texts that a file's record yields.
  const UsageKeys keys(again->front());
  EXPECT_EQ(keys.strong[1], UsageKeys::of("attempt:a"));
  EXPECT_EQ(keys.identity,
            UsageKeys::of(StoredTokenUsageRecord::parse(with(members))->scalar_identity()));
}

}  // namespace
}  // namespace brask
