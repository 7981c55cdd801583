/*
 * Tests the ledger against a real database file in a temporary directory, and through it the
 * comment images and the commands of the application. Most tests make an item, change it as one
 * actor or another, and read back its fields or its history. Those about visibility use several
 * ledgers on the same file, and two tests let eight tasks at once work on it. Refusals are checked
 * by their exact message, often followed by a look that nothing was left behind.
 */
#include "work/items/item_ledger.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/async/task.h"
#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "work/items/comment_attachments.h"
#include "work/items/item_commands.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// The order of the members matters: the path is built from the directory and the ledger from the
// path, and the directory is removed only after the ledger is gone.
struct ItemLedgerTest : testing::Test {
  TemporaryDirectory directory;
  const fs::path file = directory / "data" / "brask_items.db";
  const ItemLedger items{file};

  std::int64_t make(const std::string& title = "Paint the fence") {
    return items.create({.title = title}, "owner").item.number;
  }
  // "created owner, asked agent": what has happened to an item since it was made.
  std::string history(std::int64_t number) {
    std::string all;
    for (const ItemEvent& event : items.get(number).events) {
      // Seq 1 is the "created" event that every item starts with, so it's left out.
      if (event.seq > 1) all += event.kind + " " + event.author + ", ";
    }
    return all;
  }
};

// A patch that replaces all open questions with this one and makes the item need the owner.
UpdateItem question(const std::string& id) {
  return {.status = ItemStatus::needs_you, .questions = {{{.id = id, .prompt = "Which colour?"}}}};
}

// Builds a file with user_version 1 by hand, whose tables lack columns such as the owner and the
// origin, and expects the ledger to bring it up to date without losing the item, its link or its
// event.
TEST_F(ItemLedgerTest, TakesOverAFileOfTheFirstVersion) {
  fs::create_directories(file.parent_path());
  {
    Database old(file);
    old.run_script(R"(
      CREATE TABLE items (id TEXT PRIMARY KEY, number INTEGER UNIQUE NOT NULL,
        version INTEGER NOT NULL DEFAULT 1, title TEXT NOT NULL,
        description TEXT NOT NULL DEFAULT '', done_means TEXT NOT NULL, status TEXT NOT NULL,
        waiting_note TEXT, workspace_path TEXT, session_id TEXT,
        questions_json TEXT NOT NULL DEFAULT '[]', created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL);
      CREATE TABLE item_links (id TEXT PRIMARY KEY, item_id TEXT NOT NULL REFERENCES items(id),
        kind TEXT NOT NULL, target TEXT NOT NULL, label TEXT, status TEXT,
        created_at TEXT NOT NULL);
      CREATE TABLE item_events (id TEXT PRIMARY KEY, item_id TEXT NOT NULL REFERENCES items(id),
        seq INTEGER NOT NULL, kind TEXT NOT NULL, author TEXT NOT NULL, body TEXT NOT NULL,
        metadata_json TEXT, created_at TEXT NOT NULL, UNIQUE(item_id, seq));
      INSERT INTO items VALUES ('a', 7, 3, 'Old', '', 'Done', 'waiting', 'rain', NULL, NULL,
        '[{"id":"q","prompt":"When?"}]', 't', 't');
      INSERT INTO item_links VALUES ('l', 'a', 'pr', 'x/1', NULL, NULL, 't');
      INSERT INTO item_events VALUES ('e', 'a', 1, 'created', 'owner', 'Old', NULL, 't');
      PRAGMA user_version = 1;)");
  }
  // Several look at it first at the same time.
  TaskGroup<> group;
  // Eight tasks race to open the old file. Each must find exactly the one item, whoever gets to
  // convert it.
  for (int each = 0; each < 8; ++each) group.spawn([&] { EXPECT_EQ(items.list(true).size(), 1U); });
  while (!group.empty()) wait_for(group.next()).join();

  const ItemDetail old = items.get(7);
  EXPECT_EQ(old.item.waiting_note, "rain");
  EXPECT_EQ(old.item.questions.at(0).prompt, "When?");
  EXPECT_EQ(old.item.links.at(0).target, "x/1");
  EXPECT_EQ(old.events.size(), 1U);
  // Numbering goes on from the highest number in the old file, 7.
  EXPECT_EQ(make(), 8);
}

TEST_F(ItemLedgerTest, LetsTheOwnerAnswerQuestions) {
  const auto item = make();
  items.update(item,
               {.status = ItemStatus::needs_you,
                .questions = {{{.id = "1", .prompt = "Which colour?"},
                               {.id = "2", .prompt = "How often?"}}}},
               "agent");
  // The agent is refused for naming a question at all, though question 1 is open.
  EXPECT_EQ(failure_of([&] {
              items.comment(item, {"red", "1"}, "agent");
            }),
            "Only an owner can answer an open item question");
  // Without a question id an agent's comment is just a comment, and the item goes on needing the
  // owner.
  items.comment(item, {"I'm waiting"}, "agent");
  EXPECT_EQ(items.get(item).item.status, ItemStatus::needs_you);

  // No question is named, so the ledger takes question 1 from the front of the list. The item
  // moves on while question 2 stays.
  items.comment(item, {"red"}, "owner");  // the first one
  const BraskItem answered = items.get(item).item;
  EXPECT_EQ(answered.status, ItemStatus::in_progress);
  ASSERT_EQ(answered.questions.size(), 1U);
  // The other one is still open, though the item goes on.
  items.comment(item, {"twice", "2"}, "owner");
  // Question 2 was closed by the comment before, so naming it again fails.
  EXPECT_EQ(failure_of([&] {
              items.comment(item, {"thrice", "2"}, "owner");
            }),
            "Item question is no longer open: 2");
  // Each question has its own "asked" event, written before the change of status. Each answer
  // gives two events, and the refused ones give none. The step to in_progress by a comment has no
  // "status_changed" event.
  EXPECT_EQ(
      history(item),
      "asked agent, asked agent, status_changed agent, comment agent, answered owner, comment "
      "owner, answered owner, comment owner, ");
}

// Goes through the three cases in which an update carries a comment of the owner: the item didn't
// need him before, its old question was replaced, and its question was there already.
TEST_F(ItemLedgerTest, DoesntTakeACommentForTheAnswerToItsOwnQuestion) {
  const auto item = make();
  UpdateItem patch = question("1");
  patch.comment = "I wonder";
  EXPECT_EQ(items.update(item, patch, "owner").item.questions.size(), 1U);
  patch = question("2");
  // The item needs the owner by now, but question 2 comes with the same patch as the comment, so
  // it has to stay open.
  patch.comment = "Or rather";
  EXPECT_EQ(items.update(item, patch, "owner").item.questions.size(), 1U);
  // Now question 2 is older than the comment, which therefore answers it.
  const BraskItem answered = items.update(item, {.comment = "red"}, "owner").item;
  EXPECT_TRUE(answered.questions.empty());
  EXPECT_EQ(answered.status, ItemStatus::in_progress);
}

TEST_F(ItemLedgerTest, RefusesAStaleVersionAndChangesNothing) {
  const auto item = make();
  // This takes the item from version 1 to 2, which makes the expected version below stale.
  items.update(item, {.description = "The back, too"}, "agent");
  UpdateItem stale = question("1");
  stale.expected_version = 1;
  try {
    items.update(item, stale, "owner");
    FAIL();
  } catch (const ItemVersionConflict& conflict) {
    EXPECT_STREQ(conflict.what(), "version_conflict: item #1 is at version 2, expected 1");
    EXPECT_EQ(conflict.actual, 2);
  }
  // The only event is that of the new description. The "asked" event of the refused patch was
  // appended before the version was checked, so it must have been undone.
  EXPECT_EQ(history(item), "comment system, ");
  // The blank title is wrong as well, but the item is looked up first, and so its absence is what
  // gets reported.
  EXPECT_EQ(failure_of([&] { items.update(99, {.title = " "}, "owner"); }),
            "Item not found: Number(99)");
  // The id in the message is shown with its quotation mark escaped.
  EXPECT_EQ(failure_of([&] { items.get(ItemKey("a\"b")); }), R"(Item not found: Id("a\"b"))");
}

TEST_F(ItemLedgerTest, NotesSinceWhenAnItemWaits) {
  const auto item = make();
  items.update(item, question("1"), "agent");
  EXPECT_TRUE(items.get(item).item.waiting_ask_event_id);
  const auto since = items.update(item, {.status = ItemStatus::waiting}, "agent").item.waiting_at;
  ASSERT_TRUE(since);
  // Setting the same status again must not restart the wait.
  const BraskItem still = items.update(item, {.status = ItemStatus::waiting}, "agent").item;
  EXPECT_EQ(still.waiting_at, since);
  // The item no longer needs the owner, so it doesn't point to the asking event any more.
  EXPECT_FALSE(still.waiting_ask_event_id);
  // A note of white space only counts as no note. No status is given, so this relies on the
  // default of CloseItem being a closed one.
  const BraskItem closed = items.close(item, {.note = " "}, "agent").item;
  // False only if all three are empty: the time of waiting, the note and the questions.
  EXPECT_FALSE(closed.waiting_at || closed.close_note || !closed.questions.empty());
  EXPECT_TRUE(items.list(false).empty());
  EXPECT_EQ(failure_of([&] { items.close(item, {.status = ItemStatus::waiting}, "agent"); }),
            "Closing an item requires done or cancelled status");
}

TEST_F(ItemLedgerTest, ShowsAWorkspaceItsOwnItemsOnly) {
  fs::create_directories(directory / "here");
  // The workspace is given by a symbolic link, so that the test covers paths that differ as text
  // but lead to the same directory.
  fs::create_directory_symlink(directory / "here", directory / "link");
  const ItemLedger scoped(file, directory / "link");
  // The directory in the request is overridden by that of the ledger, or this item would be
  // missing from the count below.
  const auto mine = scoped.create({.title = "Mine", .workspace_path = "/elsewhere"}, "agent").item;
  // Item 2 has no directory, so the scoped ledger must not find it.
  make();
  items.create({.title = "By the link", .workspace_path = directory / "link"}, "owner");
  EXPECT_EQ(scoped.list(true).size(), 2U);
  EXPECT_FALSE(scoped.find(2));
  // A blank path would remove the item's directory, which counts as leaving the workspace.
  EXPECT_EQ(failure_of([&] { scoped.update(mine.id, {.workspace_path = ""}, "agent"); }),
            "Cannot move an item outside its workspace");
}

// One agent has a model on this machine, the other doesn't, and both share the file with the user.
// What the first one writes must be missing for the second, and nothing may be missing for the
// user.
TEST_F(ItemLedgerTest, TellsOtherServicesNothingOfWhatStaysOnThisMachine) {
  const ItemLedger here = items.for_agent(Hearers::here_only());
  const ItemLedger elsewhere = items.for_agent(Hearers::as_chosen());
  // The two are made in this order, and only the second is hidden from the agent elsewhere.
  const auto shared = make(), own = here.create({.title = "See the doctor"}, "agent").item.number;
  here.comment(shared, {.text = "While Jo is ill"}, "agent");
  elsewhere.comment(shared, {.text = "In green"}, "agent");
  EXPECT_EQ(elsewhere.list(true).size(), 1U);
  EXPECT_THROW(elsewhere.get(own), ItemNotFound);
  EXPECT_EQ(elsewhere.get(shared).events.back().body, "In green");
  // The shared item has three events: its creation and two comments. The user and the agent here
  // see 3, the one elsewhere sees 2, without the comment about Jo.
  for (const auto& [reader, events] : {std::pair(&items, 3U), {&here, 3U}, {&elsewhere, 2U}}) {
    EXPECT_EQ(reader->get(shared).events.size(), events);
  }
  // A new status holds no text of the agent's, so the item stays visible to the other.
  here.update(shared, {.status = ItemStatus::waiting}, "agent");
  EXPECT_EQ(elsewhere.get(shared).item.status, ItemStatus::waiting);
  // A new description does, and from then on the whole item is hidden from the other, though the
  // user made it.
  here.update(shared, {.description = "When Jo is well again"}, "agent");
  EXPECT_FALSE(elsewhere.find(shared));
}

TEST_F(ItemLedgerTest, PagesThroughTheHistoryBothWays) {
  const auto item = make();
  // Creation is event 1, so comment 2 gets seq 2 and so on up to 120.
  for (int each = 2; each <= 120; ++each) items.comment(item, {std::to_string(each)}, "agent");
  // The rows give cursor, limit and direction, then the first and last seq of the page and the
  // next cursor. After 100 only 20 events are left, fewer than the usual 50, so there's no next
  // cursor. Before 21 there are exactly 20, as many as asked for, and that must not promise
  // another page either.
  const struct {
    std::optional<std::int64_t> cursor;
    std::optional<std::uint32_t> limit;
    bool descending;
    std::int64_t first, last;
    std::optional<std::int64_t> next;
  } cases[] = {{{}, {}, false, 1, 50, 50},     {100, {}, false, 101, 120, {}},
               {{}, 10, true, 111, 120, 111},  {111, 10, true, 101, 110, 101},
               {{}, 1000, false, 1, 100, 100}, {{}, 0, true, 120, 120, 120},
               {21, 20, true, 1, 20, {}}};
  for (const auto& it : cases) {
    const auto page = items.events(item, it.cursor, it.limit, it.descending);
    ASSERT_FALSE(page.events.empty());
    // The front is the lowest seq for backward pages too, since they are turned round.
    EXPECT_EQ(page.events.front().seq, it.first);
    EXPECT_EQ(page.events.back().seq, it.last);
    EXPECT_EQ(page.next_cursor, it.next);
  }
}

// Eight tasks each make an item, comment on a shared one and report as the same worker. If changes
// got in each other's way, the counts at the end would be off.
TEST_F(ItemLedgerTest, GivesEachChangeItsTurn) {
  const auto item = make();
  TaskGroup<> group;
  for (int each = 0; each < 8; ++each) {
    group.spawn([&, each] {
      make();
      // Half of them repeat a comment of the others.
      items.comment(item, {.text = "Hello", .request_id = std::to_string(each / 2)}, "agent");
      // Each report has another status but the same worker, so they share one link.
      items.record_worker(item, "w", std::to_string(each), "Report", {{"workerId", "w"}});
    });
  }
  while (!group.empty()) wait_for(group.next()).join();
  const ItemDetail detail = items.get(item);
  // `each / 2` gives the ids 0 to 3, each twice, so 8 comments come to 4 events. With the creation
  // and 8 reports that makes 13.
  EXPECT_EQ(detail.events.size(), 1U + 4 + 8);
  // The version starts at 1 and rises with each stored comment and report; a repeated comment
  // doesn't raise it.
  EXPECT_EQ(detail.item.version, 1 + 4 + 8);
  EXPECT_EQ(detail.item.links.size(), 1U);
  // The shared item and one from each task make 9, so no number was skipped or given twice.
  EXPECT_EQ(items.list(true).back().number, 9);
}

// Covers both ways to send an image, what is noted about it, the refusals, and that a comment that
// isn't made leaves no files.
TEST_F(ItemLedgerTest, KeepsTheImagesOfAComment) {
  const std::string id = items.create({.title = "Paint"}, "owner").item.id;
  // The stream is a temporary, so the file is written and closed by the end of this line.
  std::ofstream(directory / "photo.png") << "pixels";
  const CommentImageInput photo{.image_path = directory / "photo.png", .mime_type = "image/png"};
  // The type in the data URL contradicts `mime_type`, and the name has a directory in front.
  // Below, the URL's type and the bare file name are expected.
  const CommentImageInput shot{.data_url = "data:image/jpeg;base64," + to_base64("more"),
                               .mime_type = "image/png",
                               .metadata = Json({{"name", "dir/shot.jpg"}})};
  // The text may be empty because images come with it.
  const ItemComment comment{.text = "", .request_id = "r"};
  const ItemEvent event = post_comment(items, id, comment, {photo, shot}, "owner");
  const JsonArray images = *(*event.metadata)["images"].array();
  ASSERT_EQ(images.size(), 2U);
  EXPECT_EQ(images[0]["name"], "photo.png");
  EXPECT_EQ(images[1]["name"], "shot.jpg");
  EXPECT_EQ(images[1]["mime"], "image/jpeg");
  // The size is that of the decoded bytes: "more" has 4.
  EXPECT_EQ(images[1]["bytes"], 4);

  // Counts the files kept for this item, in a directory named after its id.
  const auto stored = [&] {
    return std::distance(fs::directory_iterator(items.attachments() / id), {});
  };
  // The request id was used before, so the earlier event comes back and the photo sent this time
  // isn't kept.
  EXPECT_EQ(post_comment(items, id, comment, {photo}, "owner").id, event.id);
  const struct {
    CommentImageInput image;
    std::string expected;
  } faults[] = {
      {{.data_url = "data:image/png;base64,####"}, "Invalid base64 in the image data URL"},
      {{.data_url = "data:image/png,abc"}, "Expected a base64 image data URL"},
      {{.data_url = "data:image/svg+xml;base64,YQ=="},
       "Unsupported comment image type: image/svg+xml"},
      {{.mime_type = "image/png"}, "Image requires a data URL or a stored path"},
      {{.image_path = "photo.png", .mime_type = "image/png"}, "Stored image path must be absolute"},
      {{.image_path = directory.path(), .mime_type = "image/png"},
       "Stored image path must point to a file"},
      {{.image_path = "/dev/null", .mime_type = "image/png"},
       "Stored image path must point to a file"}};
  for (const auto& it : faults) {
    EXPECT_EQ(failure_of([&] {
                // The good photo goes first, so each fault comes up when there is already an image
                // that could be left behind.
                post_comment(items, id, {"Look"}, {photo, it.image}, "owner");
              }),
              it.expected);
  }
  // One byte more than the limit, so a file of exactly 20 MB isn't what is refused here.
  fs::resize_file(directory / "photo.png", 20 * 1024 * 1024 + 1);
  EXPECT_EQ(failure_of([&] { post_comment(items, id, {"Look"}, {photo}, "owner"); }),
            "Image exceeds 20 MB");
  // Still the two files of the first comment, after the repeated request and all the refused ones.
  EXPECT_EQ(stored(), 2);
  // The author is compared with its case, so "Owner" doesn't pass for "owner".
  EXPECT_EQ(failure_of([&] { post_comment(items, id, {"Look"}, {}, "Owner"); }),
            "Invalid item author");
}

TEST_F(ItemLedgerTest, AnswersTheApplication) {
  Router router;
  add_item_commands(router, items);
  const EventBus events(64);
  // Subscribes before the first command, so that the count at the end covers them all.
  auto heard = events.subscribe();
  const auto ask = [&](const std::string& command, const std::string& params) {
    return answer_of(router, "brask_item_" + command, params, events);
  };
  const Json made = parse_json(ask("create", R"({"title":"Paint","owner":null})"));
  EXPECT_EQ(made["waitingNote"], nullptr);
  // A missing member could read as null as well, so this checks that it's really there. The owner,
  // in contrast, is left out when there is none.
  EXPECT_NE(made.find("waitingNote"), nullptr);
  EXPECT_EQ(made.find("owner"), nullptr);
  EXPECT_EQ(made["madeBy"], Json({{"kind", "owner"}}));
  ask("update", R"({"id":")" + std::string(*made["id"].text()) + R"(","waitingNote":"rain"})");
  // Left without its closing brace, so that the cases can add members of their own.
  const std::string id = R"({"id":")" + std::string(*made["id"].text()) + '"';

  // The cases run in order on the same item and build on each other. `expected` is only the
  // beginning of the answer. The item is made at version 1, the update above gives 2, and the one
  // with a null note gives 3, which is the version that "done" then reports.
  const struct {
    const char* command;
    std::string params;
    const char* expected;
  } cases[] = {
      {"get", R"({"itemId":" ","number":1.0})", "Missing 'itemId' or 'number' parameter"},
      {"get", R"({"itemId":7,"id":"x"})", "Missing 'itemId' or 'number' parameter"},
      {"get", R"({"number":9})", "null"},
      {"list", R"({"workspacePath":"/x","all":false})", "[{"},
      {"list", R"({"all":null})",
       "Invalid request parameters: invalid type: null, expected a boolean"},
      {"update", id + R"(,"waitingNote":7})",
       "Invalid request parameters: invalid type: integer `7`, expected a string"},
      {"update", id + R"(,"waitingNote":null})", R"({"createdAt")"},
      {"update", R"({"item_id":"x"})", "Invalid request parameters: missing field `itemId`"},
      {"events", R"({"number":1,"before":" 2 "})", R"({"events":[{)"},
      {"events", R"({"number":1,"before":"4x"})",
       "Invalid 'before' cursor '4x': invalid digit found in string"},
      {"events", R"({"number":1,"before":"-99999999999999999999"})",
       "Invalid 'before' cursor '-99999999999999999999': number too small to fit in target type"},
      {"events", R"({"number":1,"before":4.5})", "Invalid 'before' cursor: 4.5"},
      {"events", R"({"number":1,"newest":true,"after":1})",
       "Cannot combine forward and backward paging"},
      {"done", R"({"number":1,"expectedVersion":1})",
       "version_conflict: item #1 is at version 3, expected 1"},
      {"link", id + R"(,"link":{"kind":"pr","target":"x/1"}})", R"({"createdAt")"},
      {"comment", id + R"(,"text":"Hm"})", R"({"actor")"},
      {"cancel", R"({"number":1,"reason":"rain"})", R"({"closeNote":"rain")"}};
  for (const auto& it : cases) {
    EXPECT_EQ(ask(it.command, it.params).substr(0, std::string(it.expected).size()), it.expected)
        << it.command << " " << it.params;
  }
  const Json newest = parse_json(ask("events", R"({"number":1,"newest":true,"limit":1})"));
  // The cursor of a backward page has to be a text, not a number.
  EXPECT_TRUE(newest["nextCursor"].text());
  EXPECT_EQ(items.get(1).item.waiting_note, std::nullopt);
  // Six commands changed something: the creation, the update right after it, the one with the null
  // note, the link, the comment and the cancelling. Refused commands and mere reads tell nothing.
  std::int64_t told = 0;
  while (const auto event = heard.try_take()) ++told;
  EXPECT_EQ(told, 6);
}

}  // namespace
}  // namespace brask
