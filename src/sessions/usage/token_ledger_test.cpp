/*
 * Checks the ledger through the files it leaves in a temporary user directory and through what a
 * second ledger, in this process or another, makes of them. The cases plant pages, older files or
 * a damaged reset list, then record, reset or read, and compare the records or the files on disk.
 * Many requests have small numbers as attempt ids, which lets the hashes in the index be turned
 * back into names.
 */
#include "sessions/usage/token_ledger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using std::chrono::hours;
using testing::ElementsAre;

const Moment kNoon = *from_rfc3339("2025-03-01T12:00:00Z");

// Leaves out the id and the total, which the ledger fills in: the total becomes 10 + 5 = 15.
StoredTokenUsageRecord attempt(const std::string& id, const std::string& session = "s1") {
  StoredTokenUsageRecord record;
  record.attempt_id = id;
  record.session_id = session;
  record.effective_model_name = "coder-2";
  record.timestamp = kNoon;
  record.input_tokens = 10;
  record.output_tokens = 5;
  return record;
}

struct TokenLedgerTest : testing::Test {
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const std::filesystem::path pages = files / "data/token_usage/daemon-records";

  void write(const std::filesystem::path& path, const std::string& text) {
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
  }
  std::size_t records_in(const std::string& page) {
    return parse_json(read_file(pages / page).value())["records"].array()->size();
  }
  // Entries hold their ids as hashes, so the names 0 to 899 are hashed first and looked up
  // backwards. A record with no such attempt id comes out as an empty string.
  std::vector<std::string> attempts(TokenLedger& ledger) {
    std::map<UsageKey, std::string> names;
    for (int i = 0; i < 900; ++i) {
      const std::string name = std::to_string(i);
      names[UsageKeys::of_attempt(name)] = name;
    }
    std::vector<std::string> ids;
    const auto records = ledger.records();
    for (const UsageEntry* entry : records->all()) ids.push_back(names[entry->attempt]);
    return ids;
  }
};

// The prefix keeps GoogleTest from running it with the others; the next test starts it in a second
// process, with the shared directory as its argument.
TEST(DISABLED_OtherDaemon, Records) {
  TokenLedger ledger(StorageRoots::from_user_root(OtherProcess::argument()));
  OtherProcess::report("ready");
  for (int i = 400; i < 900; ++i) ledger.record(attempt(std::to_string(i)));
  OtherProcess::report("done");
}

TEST_F(TokenLedgerTest, TwoDaemonsKeepEachRequestOnce) {
  OtherProcess other("DISABLED_OtherDaemon.Records", files.path());
  ASSERT_EQ(other.next_report(), "ready");
  TokenLedger ledger(roots);
  for (int i = 0; i < 500; ++i) ledger.record(attempt(std::to_string(i)));
  ASSERT_EQ(other.next_report(), "done");

  // Both wrote 400 to 499, so 500 + 500 requests leave 900 records. A page is full at 512, hence
  // 512 and 388.
  auto ids = attempts(ledger);
  std::ranges::sort(ids);
  EXPECT_EQ(ids.size(), 900u);
  EXPECT_EQ(std::ranges::unique(ids).size(), 0u);
  TokenLedger fresh(roots);
  EXPECT_EQ(fresh.records()->all().size(), 900u);
  EXPECT_EQ(records_in("2025-03-01.00000000.json"), 512u);
  EXPECT_EQ(records_in("2025-03-01.00000001.json"), 388u);
}

TEST_F(TokenLedgerTest, CompletesWhatItStores) {
  write(files / "data/workspace_data.json", R"({"workspaces": {"w1": {"assistantId": " a1 "}}})");
  write(files / "brask-home/projects/p/sessions/s1/metadata.json",
        R"({"sessionId": "s1", "workspaceId": "w1"})");
  TokenLedger ledger(roots);
  auto late = attempt("1");
  // This is 04:30 on 2 March in UTC, and pages go by the UTC day.
  late.timestamp = *from_rfc3339("2025-03-01T23:30:00-05:00");
  const auto [stored, is_new] = ledger.record(late);
  EXPECT_TRUE(is_new);
  EXPECT_EQ(stored.id.size(), 6u + 32u) << stored.id;
  EXPECT_EQ(stored.total_tokens, 15u);
  EXPECT_EQ(stored.workspace_id, "w1");
  EXPECT_EQ(stored.assistant_id, "a1");
  EXPECT_EQ(records_in("2025-03-02.00000000.json"), 1u);

  // `late` still has no id, so it's recognised by its attempt id; the answer carries the id made
  // the first time.
  const auto again = ledger.record(late);
  EXPECT_FALSE(again.is_new);
  EXPECT_EQ(again.record, stored);

  auto unknown = attempt("2");
  unknown.unknown_usage = true;
  EXPECT_EQ(ledger.record(unknown).record.total_tokens, 0u);
}

TEST_F(TokenLedgerTest, LeavesFilesAloneThatItCantUse) {
  const std::string newer = R"({"version": 2, "records": []})";
  write(pages / "2025-03-01.00000007.json", newer);
  write(pages / "2025-03-02.00000000.json", "{ broken");
  write(pages / "2025-03-03.00000000.json", "[]");
  write(pages / "reset.json", "{ broken");
  TokenLedger ledger(roots);
  EXPECT_TRUE(ledger.record(attempt("1")).is_new);
  for (const char* id : {"2", "3"}) {
    auto later = attempt(id);
    // Puts "2" one day and "3" two days after 1 March, so that each of the three days has a page
    // that can't be used.
    later.timestamp += hours(24) * (*id - '1');
    EXPECT_TRUE(ledger.record(later).is_new);
  }

  EXPECT_EQ(read_file(pages / "2025-03-01.00000007.json"), newer);
  EXPECT_EQ(read_file(pages / "2025-03-02.00000000.json"), "{ broken");
  // The number after the highest one present is taken, even if that page can't be used: 7 is
  // followed by 8.
  EXPECT_EQ(records_in("2025-03-01.00000008.json"), 1u);
  EXPECT_EQ(records_in("2025-03-02.00000001.json"), 1u);
  EXPECT_EQ(records_in("2025-03-03.00000001.json"), 1u);
  // What was reset is told again. The list stays for whoever can mend it.
  EXPECT_EQ(ledger.records()->all().size(), 3u);
  // Starting a new list moves the broken one aside, with its text as it was.
  ledger.reset({});
  EXPECT_EQ(ledger.records()->all().size(), 0u);
  const auto is_kept = [](const auto& file) {
    return file.path().filename().native().starts_with("reset.json.unreadable") &&
           read_file(file.path()) == "{ broken";
  };
  EXPECT_TRUE(std::any_of(std::filesystem::directory_iterator(pages), {}, is_kept));
}

TEST_F(TokenLedgerTest, ReadsAllAsSoonAsItCan) {
  TokenLedger(roots).record(attempt("1"));
  const auto older = files / "token_usage.json";
  // A link to itself can't be opened, yet it isn't missing either, so reading has to fail instead
  // of going on without the older records.
  std::filesystem::create_symlink(older, older);
  TokenLedger ledger(roots);
  EXPECT_THROW(ledger.records(), Failure);
  std::filesystem::remove(older);
  EXPECT_THAT(attempts(ledger), ElementsAre("1"));
}

TEST_F(TokenLedgerTest, ForgetsASessionForGood) {
  // A record of an older version, without any id.
  write(files / "token_usage.json",
        R"([{"timestamp": "2025-02-01T00:00:00Z", "sessionId": "s1", "effectiveModelName": "m",
             "inputTokens": 1, "outputTokens": 2}])");
  TokenLedger ledger(roots);
  ledger.record(attempt("1"));
  ledger.record(attempt("2", "s2"));
  // Reads everything before the reset, so that it has to notice later what `ledger` did to the
  // files.
  TokenLedger other(roots);
  EXPECT_EQ(other.records()->all().size(), 3u);

  const auto none = ledger.reset("s3");
  EXPECT_EQ(none, (TokenLedger::ResetCounts{0, 3}));
  EXPECT_FALSE(std::filesystem::exists(pages / "reset.json"));
  const auto counts = ledger.reset("s1");
  EXPECT_EQ(counts, (TokenLedger::ResetCounts{2, 1}));
  for (TokenLedger* it : {&ledger, &other}) {
    EXPECT_THAT(attempts(*it), ElementsAre("2"));
    EXPECT_FALSE(it->record(attempt("1")).is_new);
  }
  // Without the list the forgotten records are back, so the reset had left them in their files.
  // The empty name is the older record, which has no attempt id.
  std::filesystem::remove(pages / "reset.json");
  EXPECT_THAT(attempts(ledger), ElementsAre("1", "2", ""));
}

// Pages of earlier days are kept in a short form as well, which is read much sooner.
TEST_F(TokenLedgerTest, ReadsOldPagesAsTheyAreNow) {
  const auto page = pages / "2025-03-01.00000000.json";
  const auto all = [&] {
    // `keep_short_form` passes over pages written within the last 24 hours, so the page is made 48
    // hours old first.
    std::filesystem::last_write_time(page,
                                     std::filesystem::file_time_type::clock::now() - hours(48));
    std::vector<StoredTokenUsageRecord> records;
    TokenLedger ledger(roots);
    for (const std::string& id : attempts(ledger)) {
      records.push_back(ledger.record(attempt(id)).record);  // which it gives as it is stored
    }
    return records;
  };
  TokenLedger ledger(roots);
  for (const char* id : {"1", "2", "3"}) {
    auto record = attempt(id, "s" + std::string(id));
    // A value that comes and goes between neighbours: the short form has to tell a field that
    // became empty from one that stayed the same.
    record.response_model = *id == '2' ? std::optional<std::string>("coder-2-mini") : std::nullopt;
    record.cache_reported_input_tokens = static_cast<std::uint64_t>(*id - '1');
    ledger.record(record);
  }
  const auto first = all();
  ASSERT_EQ(first.size(), 3u);
  const auto short_form = pages / ".short/2025-03-01.00000000";
  ASSERT_TRUE(std::filesystem::exists(short_form));
  EXPECT_EQ(all(), first);
  // Damaged, and older than the page.
  write(short_form, read_file(short_form).value().replace(200, 9, "unlikely!"));
  // The sum at the front covers the rest of the short form, so nine other bytes there make
  // `read_short_form` give nothing.
  EXPECT_EQ(all(), first);
  ledger.record(attempt("4"));
  EXPECT_EQ(all().size(), 4u);
}

TEST_F(TokenLedgerTest, ReadsOnlyFilesOfAKnownName) {
  const auto record = [](const char* id) {
    return R"([{"id": ")" + std::string(id) +
           R"(", "timestamp": "2025-02-01T00:00:00Z", "inputTokens": 1, "outputTokens": 2}])";
  };
  write(files / "token_usage/records/2025-02-01.json", record("old"));
  // Has the right shape, but February has no 30th, so it's passed over.
  write(files / "token_usage/records/2025-02-30.json", record("no such day"));
  write(files / "data/token_usage/records/2025-02-01.json", record("later"));
  write(pages / "2025-02-01.0000000.json", record("seven digits"));
  write(pages / "2025-02-01.00000000.json/x", "");
  write(pages / "notes.json", record("notes"));
  TokenLedger ledger(roots);
  std::vector<UsageKey> ids;
  const auto records = ledger.records();
  for (const UsageEntry* entry : records->all()) ids.push_back(entry->id);
  // The record under `data` comes first, though the older place was written before it.
  EXPECT_THAT(ids, ElementsAre(UsageKeys::of_id("later"), UsageKeys::of_id("old")));
}

}  // namespace
}  // namespace brask
