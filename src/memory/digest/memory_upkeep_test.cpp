/*
 * Runs whole upkeep passes against real session, workspace and memory stores in a temporary
 * directory, with a lambda giving the model's answers. Typically a test saves turns, dates the
 * session's metadata ten minutes back so that it counts as at rest, calls run_once and then looks
 * at what the model was shown and what the memory lists. Some tests forget, delete or take back
 * things between passes to see which facts stay away and which return. The lambdas capture locals
 * by reference, so the answer can change from pass to pass.
 */
#include "memory/digest/memory_upkeep.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/time/wall_clock.h"
#include "memory/digest/transcript.h"
#include "sessions/store/retired_turns.h"
#include "settings/workspace_directories.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The id is "t" plus the index, so turn 1 is "t1". The start time keeps its default; a test that
// dates a turn sets it on the result.
DialogTurnData turn(std::uint64_t index, const std::string& question, const std::string& answer,
                    TurnStatus status = TurnStatus::completed) {
  DialogTurnData turn{
      .turn_id = "t" + std::to_string(index), .turn_index = index, .session_id = "s1"};
  turn.user_message.content = question;
  turn.status = status;
  turn.model_rounds.emplace_back().text_items.push_back({.content = answer});
  return turn;
}

TEST(Transcript, HoldsWhatWasSaidAndNoSecrets) {
  // Reading after 0, the batch skips turn 0, takes 1, passes over the failed turn 2, takes 3 and
  // stops at 4, which is still in progress; hence through_turn is 3. In turn 3 the key block
  // vanishes with its marker lines, while the password line leaves a "[redacted]" behind.
  const auto batch = next_batch(
      {turn(0, "old", "old"),
       turn(1,
            "<brask_session_context>a</brask_session_context>\n\nRespond directly to the user's "
            "message below.\n<think>hm</think>Use tabs",
            "<thinking>so</thinking>Fine"),
       turn(2, "x", "", TurnStatus::error),
       turn(3, "The key:\n-----BEGIN KEY-----\nabc\n-----END KEY-----\npassword = 1", "Thanks"),
       turn(4, "now", "", TurnStatus::inprogress)},
      0);
  ASSERT_TRUE(batch);
  EXPECT_EQ(batch->through_turn, 3U);
  EXPECT_EQ(batch->transcript,
            "[Turn 1]\nUser: Use tabs\nAssistant: Fine\n\n"
            "[Turn 3]\nUser: The key:\n[redacted]\nAssistant: Thanks\n\n");
}

TEST(MemoryUpkeep, LearnsFromAConversationOnceItHasComeToRest) {
  TemporaryDirectory directory;
  const auto roots = StorageRoots::from_user_root(directory.path());
  const TestRepository shop;
  const auto workspace = shop.path(), linked = directory.path() / "shop-fix";
  std::filesystem::create_directories(linked);
  const EventBus events(16);
  WorkspaceStore workspaces(roots);
  SessionStore sessions(workspaces);
  SessionTurns turns(sessions);
  auto update = workspaces.begin_catalog_update();
  update.catalog.workspaces["w1"] = {.id = "w1", .name = "shop", .root_path = workspace};
  // It has the same conversations.
  auto& worktree = update.catalog.workspaces["w0"] = {.id = "w0", .root_path = linked};
  worktree.worktree = Json{{"isMain", false}, {"mainWorkspaceId", "w1"}};
  update.commit();
  // The target is relative to the directory of the link, so the link points to itself and can't be
  // resolved. The pass has to get along with such a workspace.
  std::filesystem::create_symlink(".brask", linked / ".brask");  // a repository may bring that
  const SessionScope scope{.workspace_path = workspace};
  turns.save(turn(0, "We never deploy on Mondays", "Understood."), scope, events);

  std::vector<std::string> asked;
  // There are braces in the thinking and prose before the JSON, so the object can't be found by
  // taking the first brace. The second memory looks like a password and must not be stored, which
  // is why one entry is expected later.
  std::string answer =
      "<think>Is {that} worth it?</think>Here: {\"memories\": [{\"text\": \"Never deploy on "
      "Mondays\"}, "
      "{\"text\": \"password: hunter2 is used\"}]}";
  MemoryEngine engine(roots);
  const auto memory = engine.view(engine.roots_for({.workspace = workspace}), Hearers::as_chosen());
  // Called inside the model call, when the transcript is made but the answer isn't used yet, so a
  // test can change things in the middle of a pass.
  std::function<void()> while_it_reads = [] {};
  bool is_wanted = false;
  MemoryUpkeep upkeep(
      roots, engine, sessions, turns,
      [&](const auto&, const std::string& transcript, const auto&) {
        asked.push_back(transcript);
        while_it_reads();
        return answer;
      },
      [](const auto&) { return Hearers::as_chosen(); }, [&](const auto&) { return is_wanted; });
  upkeep.run_once(events);
  EXPECT_TRUE(asked.empty());  // somebody may still be talking

  const auto rest = [&] {
    auto session = *sessions.find_metadata("s1", scope);
    session.last_active_at = static_cast<std::uint64_t>(unix_milliseconds()) - 10 * 60'000;
    session.last_finished_at = session.last_active_at;
    sessions.save_metadata(session, std::nullopt, scope, events);
  };
  rest();
  upkeep.run_once(events);
  EXPECT_TRUE(asked.empty());  // the user has said that nobody may remember it
  is_wanted = true;
  upkeep.run_once(events);
  upkeep.run_once(events);
  ASSERT_EQ(asked.size(), 1U);
  EXPECT_THAT(asked[0], HasSubstr("User: We never deploy on Mondays"));
  const auto known = memory.list(std::nullopt, false).entries;
  ASSERT_EQ(known.size(), 1U);
  EXPECT_EQ(known[0].text, "Never deploy on Mondays");
  EXPECT_EQ(known[0].source, "session-digest:s1");
  // Nobody was asked, so it isn't for others who have the project.
  shop.commit();
  // git clean deletes untracked files but leaves ignored ones, so if the entry's file were merely
  // untracked, it would be gone and the count below would be 0.
  shop.git({"clean", "-fdq"});
  EXPECT_THAT(shop.git({"ls-files"}), Not(HasSubstr("not-shared")));
  EXPECT_EQ(memory.list(std::nullopt, false).entries.size(), 1U);

  // A turn that came to nothing is looked at once: nobody would see it if it got any better.
  turns.save(turn(1, "And on Sundays?", "", TurnStatus::cancelled), scope, events);
  rest();
  upkeep.run_once(events);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory.path())) {
    // The link made above points to itself, and is_regular_file would throw when following it, so
    // links are ruled out first.
    const bool is_file = !entry.is_symlink() && entry.is_regular_file();
    std::string text = is_file ? read_file(entry.path()).value_or("") : "";
    const std::size_t status = text.find("\"cancelled\"");
    if (status == text.npos || text.find("And on Sundays?") == text.npos) continue;
    replace_file(entry.path(), text.replace(status, 11, "\"completed\""));
  }
  upkeep.run_once(events);
  EXPECT_EQ(asked.size(), 1U);

  // After he has gone back, what is said then has the numbers of what was said before.
  const auto state = roots.product_home_dir / "memory" / kReadSoFar;
  std::string cursors = *read_file(state);
  const std::string digested = "\"lastDigestedAtMs\":";
  // Finds the first digit of the stored time: the key has no digits, and looking for 1 to 9 skips
  // the colon and any space after it.
  const std::size_t moment = cursors.find_first_of("123456789", cursors.find(digested));
  const auto minutes_ago = [](int minutes) {
    return static_cast<std::uint64_t>(unix_milliseconds()) - minutes * std::uint64_t{60'000};
  };
  // Overwriting in place works because the milliseconds of now and of twenty minutes ago have the
  // same number of digits. The last digest now seems to be twenty minutes old, so a turn begun
  // fifteen minutes ago counts as later than it.
  cursors.replace(moment, std::to_string(minutes_ago(0)).size(), std::to_string(minutes_ago(20)));
  replace_file(state, cursors);
  auto anew = turn(0, "We deploy on Mondays after all", "Understood.");
  anew.start_time = minutes_ago(15);
  turns.save(anew, scope, events);
  auto session = *sessions.find_metadata("s1", scope);
  // Index 0 is below the turns already read, so by the index alone the new text would be missed.
  // Its start time has to give it away.
  session.last_turn->turn_index = 0;
  sessions.save_metadata(session, std::nullopt, scope, events);
  rest();
  upkeep.run_once(events);
  ASSERT_EQ(asked.size(), 2U);
  EXPECT_THAT(asked[1], HasSubstr("after all"));
  asked.pop_back();

  // What the user has had forgotten meanwhile doesn't come back.
  turns.save(turn(2, "We always use tabs", "Understood."), scope, events);
  rest();
  answer = R"({"memories": [{"text": "They always use tabs"}]})";
  // The memory is emptied while the model is being asked about the tabs, so its answer rests on a
  // transcript from before the forgetting and has to be dropped. The second pass shows that the
  // turn isn't read again either.
  while_it_reads = [&] { engine.forget_all(); };
  for (int time = 0; time < 2; ++time) upkeep.run_once(events);
  EXPECT_EQ(asked.size(), 2U);
  for (const auto& it : memory.list(std::nullopt, false).entries) {
    EXPECT_THAT(it.text, Not(HasSubstr("tabs")));
  }
}

// As one that dies in the middle of it: there are more directories in each other than it can open.
void fail_to_forget_all(MemoryEngine& engine, const std::filesystem::path& memories) {
  auto deep = memories / "sessions";
  for (int level = 0; level < 50; ++level) deep /= "s";
  std::filesystem::create_directories(deep);
  rlimit before;
  ::getrlimit(RLIMIT_NOFILE, &before);
  const int next = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  ::close(next);
  // open gave the lowest free descriptor, so this leaves room for about 25 more, while the tree is
  // 50 directories deep. Only the soft limit is lowered; a process without privileges couldn't
  // raise the hard one again.
  const rlimit few{static_cast<rlim_t>(next) + 25, before.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  EXPECT_THROW(engine.forget_all(), Failure);
  ::setrlimit(RLIMIT_NOFILE, &before);
}

// The memory file exists but holds prose and no entries, which must not keep the bullet in
// AGENTS.md from being taken over. One pass does it without a single conversation, and the prose
// doesn't become an entry.
TEST(MemoryUpkeep, TakesOverRulesWhereThereAreOnlyNotes) {
  TemporaryDirectory directory;
  const auto roots = StorageRoots::from_user_root(directory.path());
  const auto workspace = directory.path() / "shop";
  std::filesystem::create_directories(workspace / ".brask/memory");
  std::ofstream(workspace / ".brask/memory/MEMORY.md") << "Some notes\n";
  std::ofstream(workspace / "AGENTS.md") << "- Never deploy on Mondays\n";
  const EventBus events(16);
  WorkspaceStore workspaces(roots);
  auto update = workspaces.begin_catalog_update();
  update.catalog.workspaces["w1"] = {.id = "w1", .name = "shop", .root_path = workspace};
  update.commit();
  SessionStore sessions(workspaces);
  SessionTurns turns(sessions);
  MemoryEngine engine(roots);
  MemoryUpkeep upkeep(roots, engine, sessions, turns, [](auto&...) { return ""; });
  upkeep.run_once(events);
  const auto known = engine.view(engine.roots_for({.workspace = workspace}), Hearers::as_chosen())
                         .list(std::nullopt, false)
                         .entries;
  ASSERT_EQ(known.size(), 1U);
  EXPECT_EQ(known[0].text, "Never deploy on Mondays");
}

// A project without conversations.
struct Shop {
  Shop() {
    std::filesystem::create_directories(workspace);
    auto update = workspaces.begin_catalog_update();
    update.catalog.workspaces["w1"] = {.id = "w1", .name = "shop", .root_path = workspace};
    update.commit();
  }
  // The conversation was left ten minutes ago.
  void rest(const std::string& id = "s1") {
    auto session = *sessions.find_metadata(id, scope);
    session.last_active_at = static_cast<std::uint64_t>(unix_milliseconds()) - 10 * 60'000;
    session.last_finished_at = session.last_active_at;
    sessions.save_metadata(session, std::nullopt, scope, events);
  }

  // The order matters: members are built from top to bottom, and later ones use earlier ones, as
  // roots uses directory. They are destroyed in reverse, so the directory outlasts the stores. One
  // test also unpacks the struct by position, so adding or moving a member means changing that
  // list too.
  TemporaryDirectory directory;
  const StorageRoots roots = StorageRoots::from_user_root(directory.path());
  const std::filesystem::path workspace = directory.path() / "shop";
  const SessionScope scope{.workspace_path = workspace};
  const EventBus events{16};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  SessionTurns turns{sessions};
  MemoryEngine engine{roots};
  const MemoryView memory =
      engine.view(engine.roots_for({.workspace = workspace}), Hearers::as_chosen());
};

// The records of older versions don't name the last turn.
TEST(MemoryUpkeep, ReadsOldRecordsButNotWhatTheUserHasHadForgotten) {
  // nothing comes first so that it converts to false, and the three kinds that forget a single
  // entry come last, so that comparing with one_entry covers them.
  enum Forgotten { nothing, all, all_but_died, one_entry, global_entry, entry_about_else };
  for (const Forgotten forgotten :
       {nothing, all, all_but_died, one_entry, global_entry, entry_about_else}) {
    SCOPED_TRACE(forgotten);
    // When something was forgotten that the conversation may tell of, the old record counts as
    // read, so the fact can't come back from it. The office in Oslo has nothing to do with the
    // talk of Mondays, so there the conversation is still read.
    const bool counts_as_read = forgotten != nothing && forgotten != entry_about_else;
    Shop shop;
    auto& [directory, roots, workspace, scope, events, workspaces, sessions, turns, engine,
           memory] = shop;
    turns.save(turn(0, "We never deploy on Mondays", "Understood."), scope, events);
    auto session = *sessions.find_metadata("s1", scope);
    session.last_active_at = static_cast<std::uint64_t>(unix_milliseconds()) - 10 * 60'000;
    session.last_finished_at = session.last_active_at;
    session.last_turn.reset();
    sessions.save_metadata(session, std::nullopt, scope, events);
    ASSERT_FALSE(sessions.find_metadata("s1", scope)->last_turn);

    int asked = 0;
    const MemoryEngine::Place place{.workspace = forgotten == one_entry ? std::optional(workspace)
                                                                        : std::nullopt};
    const auto memories = engine.view(engine.roots_for(place), Hearers::as_chosen());
    const auto entry = memories.remember(
        {.text = forgotten == entry_about_else ? "The office is in Oslo" : "We like Mondays"});
    if (forgotten >= one_entry) EXPECT_TRUE(memories.forget(entry.id));
    if (forgotten == all) engine.forget_all();
    if (forgotten == all_but_died) fail_to_forget_all(engine, roots.product_home_dir / "memory");
    // Even the removal that broke off halfway must leave nothing to be listed; only the case
    // without forgetting still has its entry.
    EXPECT_EQ(memories.list({}, true).entries.size(), forgotten ? 0 : 1);
    MemoryUpkeep upkeep(roots, engine, sessions, turns, [&](const auto&...) {
      ++asked;
      return std::string(R"({"memories": []})");
    });
    upkeep.run_once(events);
    EXPECT_EQ(asked, counts_as_read ? 0 : 1);
    EXPECT_FALSE(std::filesystem::exists(roots.product_home_dir / "memory.forgotten"));

    // What is said from then on is read.
    turns.save(turn(1, "We always use tabs", "Understood."), scope, events);
    session = *sessions.find_metadata("s1", scope);
    session.last_active_at = static_cast<std::uint64_t>(unix_milliseconds()) - 10 * 60'000;
    session.last_finished_at = session.last_active_at;
    sessions.save_metadata(session, std::nullopt, scope, events);
    // The new turn adds one question in each case: 0 becomes 1 where the old talk counted as read,
    // and 1 becomes 2 elsewhere.
    upkeep.run_once(events);
    EXPECT_EQ(asked, counts_as_read ? 1 : 2);
  }
}

// A user, his only project, and a model that finds the same fact in a chat whenever it reads of it.
TEST(MemoryUpkeep, WhatHoldsNoLongerIsNotLearntAnew) {
  using Change = std::function<void(const MemoryView&, const std::string& id,
                                    const std::filesystem::path& file)>;
  // Replaces the first match with the new text or, if that is empty, drops everything from the
  // match to the end of its line. ASSERT_NE returns from this lambda alone, so the lambda has to
  // return void, and the case goes on after a failure.
  const auto edit = [](const std::filesystem::path& file, std::string_view from,
                       std::string_view to) {
    std::string text = *read_file(file);
    const std::size_t at = text.find(from);
    ASSERT_NE(at, text.npos);
    replace_file(file, text.replace(at, to.empty() ? text.find('\n', at) - at : from.size(), to));
  };
  const struct {
    const char* how;
    Change change;
    bool stays_away = true;
  } cases[] = {
      {"nothing", [](const auto&...) {}, false},
      {"corrected", [](auto& it, auto& id, auto&) { it.update(id, {.text = "We test on beta"}); }},
      {"replaced", [](auto& it, auto& id,
                      auto&) { it.remember({.text = "We test on beta", .supersedes = id}); }},
      {"forgotten", [](auto& it, auto& id, auto&) { it.forget(id); }},
      {"deleted by hand", [&](auto&, auto&, auto& file) { edit(file, "- 20", ""); }},
      {"corrected by hand", [&](auto&, auto&, auto& file) { edit(file, "alpha.", "beta."); }},
  };
  for (const auto& it : cases) {
    SCOPED_TRACE(it.how);
    Shop shop;
    const MemoryView& memory = shop.memory;
    // The model's wording has the same words in another order, so the facts must be matched by
    // their words and not by their text. It also lets the count below tell the learnt entry from
    // this one.
    const auto entry = memory.remember({.text = "The test server is alpha."});
    std::string read;
    MemoryUpkeep upkeep(shop.roots, shop.engine, shop.sessions, shop.turns,
                        [&](const auto&, const std::string& transcript, const auto&) {
                          read = transcript;
                          return std::string(R"({"memories": [{"text": "alpha is the test server"},
                                                 {"text": "The shop opens at nine"}]})");
                        });
    const auto say = [&](std::uint64_t index, const std::string& question,
                         const std::string& answer) {
      auto said = turn(index, question, answer);
      said.start_time = static_cast<std::uint64_t>(unix_milliseconds());
      shop.turns.save(said, shop.scope, shop.events);
      // Puts what follows into a later millisecond than the turn, so that a change to the entry is
      // clearly dated after what was said.
      sleep_for(std::chrono::milliseconds(2));
    };
    const auto learnt = [&] {
      shop.rest();
      upkeep.run_once(shop.events);
      return std::ranges::count_if(memory.list(std::nullopt, false).entries, [](auto& entry) {
        return entry.text == "alpha is the test server";
      });
    };
    say(0, "Our test server is alpha. We open at nine.", "Alpha is the test server, then.");
    it.change(memory, entry.id, shop.workspace / ".brask/memory/MEMORY.md");
    EXPECT_EQ(learnt(), it.stays_away ? 0 : 1);
    // "lpha" matches the word with a capital or a small letter. Once the fact is withdrawn,
    // neither the user's sentence nor the agent's may reach the model, while the user's next
    // sentence, about nine o'clock, still does.
    EXPECT_EQ(read.find("lpha") == read.npos, it.stays_away);
    EXPECT_THAT(read, HasSubstr("We open at nine"));
    EXPECT_EQ(memory.search({.query = "shop opens"}).hits.size(), 1U);
    if (!it.stays_away) continue;
    // The agent still knows it from there. When the user says it himself, it holds again.
    say(1, "Where do we test?", "The test server is alpha.");
    EXPECT_EQ(learnt(), 0);
    // In turn 1 only the agent stated the fact, in reply to a question, and that wasn't enough.
    // Here the user states it himself after the withdrawal, which lifts it.
    say(2, "The test server is alpha again", "Fine");
    EXPECT_EQ(learnt(), 1);
  }
}

TEST(MemoryUpkeep, WhatATurnRememberedGoesAndComesWithIt) {
  Shop shop;
  shop.turns.save(turn(0, "Hello", "Hello"), shop.scope, shop.events);
  shop.rest();
  MemoryUpkeep upkeep(shop.roots, shop.engine, shop.sessions, shop.turns,
                      [](auto&...) { return R"({"memories": []})"; });
  for (const char* taken_back : {"t0", "t1"}) {
    const auto entry = shop.memory.remember({.text = std::string("We use ") + taken_back});
    shop.engine.origins().change([&](Origins& all) { all.entries[entry.id] = {"s1", taken_back}; });
  }
  const auto own = shop.engine.whole(shop.engine.roots_for({.session_id = "s1"}));
  const auto note = own.remember({.text = "Only for this chat", .scope = MemoryScope::session});
  shop.engine.origins().change([&](Origins& all) { all.entries[note.id] = {"s1", "t1"}; });
  const auto home = shop.directory.path() / "ann";
  std::filesystem::create_directories(home);
  auto update = shop.workspaces.begin_catalog_update();
  update.catalog.workspaces["ann"] = {
      .id = "ann", .root_path = home, .workspace_kind = "assistant"};
  update.commit();
  const auto assistant = shop.engine.whole(shop.engine.roots_for({.assistant = home}));
  const auto habit = assistant.remember({.text = "Jo likes tea"});
  shop.engine.origins().change([&](Origins& all) { all.entries[habit.id] = {"s1", "t1"}; });
  // The entry of t0 stays throughout, so the project lists 2 entries while t1 stands and 1 once it
  // is taken back. The session's and the assistant's memory hold just a fact of t1, so they must
  // find one less than that, 1 or 0.
  const auto known = [&] {
    upkeep.run_once(shop.events);
    const std::size_t count = shop.memory.list({}, false).entries.size();
    EXPECT_EQ(own.search({.query = "chat"}).hits.size(), count - 1) << "it goes with t1 as well";
    EXPECT_EQ(assistant.search({.query = "tea"}).hits.size(), count - 1) << "and so does this";
    return count;
  };
  EXPECT_EQ(known(), 2U);
  const auto retired = RetiredTurns::path(*shop.sessions.find_directory("s1", shop.scope) / "s1");
  RetiredTurns turns;
  turns.add("t1");
  replace_file(retired, write_json(to_json(turns)));
  // Reports that turns were taken back: which ones are gone and the id under which this can be
  // undone. An undo passes no turns and just names the earlier id, so the upkeep has to know what
  // u1 and u2 stood for.
  const auto go_back = [&](const char* target, JsonArray gone, const char* undo) {
    upkeep.follow_turns_of("s1", target,
                           {{"retiredTurnIds", std::move(gone)}, {"undoSnapshotId", undo}});
    return known();
  };
  EXPECT_EQ(go_back("t1", {"t1"}, "u1"), 1U);
  EXPECT_EQ(go_back("u1", {}, "u2"), 2U) << "by the undo";
  EXPECT_EQ(go_back("u2", {}, "u3"), 1U) << "by the undo of that";
  // With the file gone nothing there names t1 as retired, yet its facts stay away until a turn
  // with that id is saved again.
  std::filesystem::remove(retired);
  EXPECT_EQ(known(), 1U);
  shop.turns.save(turn(1, "Again", "Hello"), shop.scope, shop.events);
  EXPECT_EQ(known(), 2U);
}

TEST(MemoryUpkeep, WhatTwoChatsTellStaysWithEither) {
  Shop shop;
  MemoryUpkeep upkeep(shop.roots, shop.engine, shop.sessions, shop.turns, [](auto&...) {
    return R"({"memories": [{"text": "Ann has a window seat", "scope": "project"}]})";
  });
  // Each chat is read in a pass of its own, so the second tells a fact that is already known. The
  // list still has one entry, which goes only when both sessions are forgotten.
  for (const char* id : {"s1", "s2"}) {
    DialogTurnData told = turn(0, "I have a window seat", "Fine");
    told.session_id = id;
    shop.turns.save(told, shop.scope, shop.events);
    shop.rest(id);
    upkeep.run_once(shop.events);
  }
  // What can't be read keeps nothing else from being forgotten.
  const auto projects = projects_root(shop.roots);
  std::filesystem::create_directories(projects / "damaged");
  for (const char* name : {".migration.lock", "damaged/.brask"}) replace_file(projects / name, "");
  const auto known = [&] { return shop.memory.list({}, false).entries.size(); };
  EXPECT_EQ(known(), 1U);
  shop.engine.forget_session("s1");
  EXPECT_EQ(known(), 1U);
  shop.engine.forget_session("s2");
  EXPECT_EQ(known(), 0U);
}

TEST(MemoryUpkeep, WhatADeletedChatToldGoesAndOthersMayTellIt) {
  Shop shop;
  std::string read;
  MemoryUpkeep upkeep(shop.roots, shop.engine, shop.sessions, shop.turns,
                      [&](const auto&, const std::string& transcript, const auto&) {
                        read = transcript;
                        return R"({"memories": [{"text": "Ann has a window seat"},
                                                {"text": "Ann drinks tea", "scope": "global"}]})";
                      });
  shop.sessions.when_deleted([&](const std::string& id) { shop.engine.forget_session(id); });
  const auto tell = [&](const char* id, const char* question, const char* answer) {
    DialogTurnData told = turn(0, question, answer);
    told.session_id = id;
    shop.turns.save(told, shop.scope, shop.events);
  };
  const auto known = [&] {
    std::vector<std::string> texts;
    for (const auto& entry : shop.memory.list({}, false).entries) texts.push_back(entry.text);
    std::ranges::sort(texts);
    return texts;
  };
  tell("s1", "I have a window seat and drink tea", "Fine");
  tell("user", "I have a window seat", "Fine");
  tell("agent", "Where do I sit?", "You have a window seat");
  shop.rest("s1");
  upkeep.run_once(shop.events);
  EXPECT_THAT(known(), ElementsAre("Ann drinks tea", "Ann has a window seat"));

  // Nobody can write where it remembers what holds for all projects.
  const auto lock = shop.roots.product_home_dir / "memory/.index/markdown.lock";
  std::filesystem::remove(lock);
  // A directory in place of the lock file can't be opened for writing, so the change to the global
  // memory fails while the project's goes through.
  std::filesystem::create_directory(lock);
  shop.sessions.delete_session("s1", shop.scope, shop.events);
  EXPECT_THAT(known(), ElementsAre("Ann drinks tea")) << "the project's goes all the same";
  std::filesystem::remove(lock);
  // The forgetting that failed has to be made up for by this pass, now that the lock can be taken.
  upkeep.run_once(shop.events);
  EXPECT_THAT(known(), IsEmpty());

  // In this chat only the agent told of the seat, so its sentence is kept from the model, and the
  // model's answer, which names the seat all the same, isn't stored.
  shop.rest("agent");
  upkeep.run_once(shop.events);
  EXPECT_THAT(read, Not(HasSubstr("You have")));
  EXPECT_THAT(known(), IsEmpty());
  // This chat too was saved before the deletion, but here the user said it himself, so the seat is
  // learnt again. The tea isn't, since only the deleted chat told of it.
  shop.rest("user");
  upkeep.run_once(shop.events);
  EXPECT_THAT(known(), ElementsAre("Ann has a window seat"));
}

TEST(MemoryUpkeep, RemovesTheDirectoriesOfSessionsWithoutMemories) {
  TemporaryDirectory directory;
  const auto roots = StorageRoots::from_user_root(directory.path());
  WorkspaceStore workspaces(roots);
  SessionStore sessions(workspaces);
  SessionTurns turns(sessions);
  MemoryEngine engine(roots);
  MemoryUpkeep upkeep(roots, engine, sessions, turns, {});
  const auto all = roots.product_home_dir / "memory/sessions";
  const auto old = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(11);
  for (const char* path : {"empty", "topics/topics", "used/topics", "young"}) {
    std::filesystem::create_directories(all / path);
  }
  replace_file(all / "used/topics/a.md", "a");
  // The times are set after the file was written, as writing it renews the time of its directory.
  // Removing topics/topics does the same to topics, so both can go in one pass only if that new
  // time isn't held against the parent.
  for (const char* path : {"topics/topics", "topics", "used/topics", "used", "empty"}) {
    std::filesystem::last_write_time(all / path, old);
  }
  upkeep.run_once(EventBus(16));
  std::set<std::string> left;
  for (const auto& entry : std::filesystem::directory_iterator(all)) {
    left.insert(entry.path().filename());
  }
  // "used" is old but holds a file, and "young" is empty but was just made. The set has sorted the
  // names, as a directory is listed in no fixed order.
  EXPECT_THAT(left, testing::ElementsAre("used", "young"));
}

}  // namespace
}  // namespace brask
