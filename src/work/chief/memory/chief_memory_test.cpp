/*
 * Runs ChiefMemory against a real ledger and a real memory engine in a temporary directory, and
 * checks what it returns as well as the Markdown files it writes. Where meaning matters, a small
 * HTTP server plays the embedding service with vectors simple enough to work out by hand. Most
 * tests go through several steps on the same TestMemory, so a later check often rests on what
 * earlier ones have stored. The last test tries how a profile learns from tags, without any store.
 */
#include "work/chief/memory/chief_memory.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "work/chief/memory/profile_edits.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// The order of the members matters: they are made from top to bottom and destroyed from bottom to
// top, so the directory, the store and the memories outlive chief, which keeps references to the
// last two.
struct TestMemory {
  TemporaryDirectory directory;
  const StorageRoots roots{.user_root = directory / "user",
                           .user_data_dir = directory / "user" / "data",
                           .product_home_dir = directory / "home"};
  ChiefStore store{directory / "ledger.db"};
  MemoryEngine memories{roots};
  ChiefMemory chief{roots, store, memories};

  // A file that doesn't exist reads as empty, which is how a removed profile is recognized below.
  std::string file(const char* name) const {
    return read_file(roots.product_home_dir / "memory" / "chief" / name).value_or("");
  }
};

// Knows what animals and fruit are, and nothing else.
void tell_meanings(TestServer::Connection& client) {
  // One connection may bring several requests, so it is served until an empty one tells that the
  // client is done.
  while (true) {
    const std::string request = client.request();
    if (request.empty()) return;
    JsonArray data;
    // Starts at the blank line that ends the headers; a JSON parser skips those line breaks as
    // white space.
    const Json body = parse_json(request.substr(request.find("\r\n\r\n")));
    for (const Json& text : *body["input"].array()) {
      const std::string words(*text.text());
      const auto says = [&](const char* word) { return words.find(word) != words.npos; };
      // One axis for animals, one for fruit. "The cat sleeps" is (1, 0) and "A pear a day" is (0,
      // 1): their similarity is 0, less than rank asks for. Capitals count, so "Fruit" isn't known
      // as fruit.
      data.push_back({{"index", data.size()},
                      {"embedding", JsonArray{says("cat") || says("animal") ? 1 : 0,
                                              says("pear") || says("fruit") ? 1 : 0}}});
    }
    const std::string answer = write_json({{"data", std::move(data)}});
    client.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(answer.size()) + "\r\n\r\n" +
                answer);
  }
}

TEST(ChiefMemory, FindsWhatOthersMayHearBehindWhatStaysHere) {
  TestMemory test;
  const auto remember = [&](const char* title, Hearers text) {
    test.chief.record({.assistant_id = "ann", .title = title, .summary = "Said so"}, text);
  };
  remember("The cat sleeps", Hearers::as_chosen());
  // Later than the other, and so the first hit wherever it may be shown.
  remember("The cat eats", Hearers::here_only());
  // By a phrase, by words and by time.
  for (const char* query : {"the cat", "cat said", ""}) {
    const auto first = [&](bool local) {
      // With a limit of one, an entry that is held back mustn't use up the only place: the other
      // has to be found behind it.
      const auto hits = test.chief.search(query, 1, {.local = local}, Hearers::as_chosen()).hits;
      return hits.empty() ? "" : hits[0].entry.title;
    };
    EXPECT_EQ(first(false), "The cat sleeps") << query;
    EXPECT_EQ(first(true), "The cat eats") << query;
  }
}

TEST(ChiefMemory, SearchesByWordsAndByMeaning) {
  TestMemory test;
  const auto remember = [&](const char* title, Hearers text = Hearers::as_chosen()) {
    // The blanks around the id have to be gone in the timeline, as the check of the file shows.
    test.chief.record({.assistant_id = " ann ", .title = title, .summary = "Said so"}, text);
  };
  remember("The cat sleeps");
  remember("A pear a day");
  EXPECT_THAT(test.file("timeline.md"), HasSubstr("`ann` (structured_event / mission_outcome) — "
                                                  "**A pear a day**: Said so\n"));
  const auto search = [&](const char* query) {
    // The limit of 0 is raised to 1, so the text below names the best hit alone.
    const auto answer = test.chief.search(query, 0, {}, Hearers::as_chosen());
    std::string text = answer.degraded.value_or("");
    for (const auto& hit : answer.hits) text += hit.entry.title + " by " + hit.matched_by;
    return text;
  };
  EXPECT_EQ(search("cat"), "The cat sleeps by keyword");
  // No entry has this word, and no service is set up yet that could know that a cat is one.
  EXPECT_EQ(search("animal"), "");

  // Optional, so that the service can be shut down in the middle of the test.
  std::optional<TestServer> server(tell_meanings);
  EXPECT_NE(failure_of([&] { test.chief.vectors.change({.enabled = true, .endpoint = " "}); }), "");
  const auto view = test.chief.vectors.change({.enabled = true,
                                               .endpoint = server->url("/v1"),
                                               .model = "m",
                                               .dimensions = 0,
                                               .api_key = " secret-key "});
  // The blanks around the key are gone, and of the rest the first two and the last four characters
  // are shown.
  EXPECT_EQ(view.api_key_masked, "se…-key");
  // This search first learns the vectors of the two entries and then compares them with the query.
  EXPECT_EQ(search("animal"), "The cat sleeps by semantic");
  // First by words and first by meaning, and therefore a hybrid.
  EXPECT_EQ(search("pear"), "A pear a day by hybrid");
  remember("Fruit for the cat", Hearers::here_only());
  // Both entries about the cat are (1, 0) and equally near, so the order of the timeline decides,
  // where the newer one stands first. It was sent to the service although it stays here.
  EXPECT_EQ(search("animal"), "Fruit for the cat by semantic") << "the service is on this machine";
  server.reset();
  // The search before has learned the last entry, so there is nothing left to learn and it is the
  // query that fails. The words still give their answer behind the complaint.
  EXPECT_THAT(search("cat"), testing::AllOf(testing::StartsWith("Query embedding failed"),
                                            testing::EndsWith("The cat sleeps by keyword")));
}

TEST(ChiefMemory, GivesAKeyOnlyToTheHostThatItIsFor) {
  TestMemory test;
  // The key belongs to the memories' own service. The requests below bring none, so has_api_key
  // tells whether this one was lent to them.
  test.memories.embeddings.change(
      {.endpoint = "https://one.example/v1", .model = "m", .api_key = "0123456789"});
  const auto has_key = [&](const char* endpoint, VectorProviderKind kind) {
    return test.chief.vectors.change({.provider_kind = kind, .endpoint = endpoint}).has_api_key;
  };
  // Another path on the same host may have the key; another host may not, nor may a local
  // provider, even under the same address.
  EXPECT_TRUE(has_key("https://one.example/v2", VectorProviderKind::cloud_open_ai));
  EXPECT_FALSE(has_key("https://two.example/v1", VectorProviderKind::cloud_open_ai));
  EXPECT_FALSE(has_key("https://one.example/v1", VectorProviderKind::local_ollama));
  // Settings made here go before those of the memories, so there is nothing to follow yet.
  EXPECT_FALSE(test.chief.vectors.follow_memories("abcdefghij"));
  // His own stays with its host as well, and comes back with it.
  const auto own = [&](const char* endpoint, std::optional<std::string> key = {}) {
    return test.chief.vectors.change({.endpoint = endpoint, .model = "m", .api_key = key})
        .api_key_masked.value_or("");
  };
  EXPECT_EQ(own("https://two.example/v1", "abcdefghij"), "ab…ghij");
  EXPECT_EQ(own("https://three.example/v1"), "");
  EXPECT_EQ(own("https://two.example/v2"), "ab…ghij");
  own("", "");
  // With his own key and endpoint emptied, the settings of the memories can be taken over.
  test.chief.vectors.change({});
  const auto followed = test.chief.vectors.follow_memories("abcdefghij");
  EXPECT_EQ(followed.value().endpoint, "https://one.example/v1");
}

TEST(ChiefMemory, TakesOverWhatAssistantsRememberOnce) {
  TestMemory test;
  const KnownAssistant ann{
      .id = "ann", .display_name = "Ann", .engine = "Standard", .root = test.directory / "ann"};
  // Becomes a memory of Ann's with the tag "handoff", which distill_memories_of has to pass over.
  // Hence one entry is written below, though she has two memories.
  test.chief.remember_handoff(
      *ann.root,
      {.worker_id = "w", .engine = "e", .summary = " Done ", .files_changed = {"a", "b"}}, "/shop");
  test.memories.view(test.memories.roots_for({.assistant = ann.root}), Hearers::as_chosen())
      .remember({.text = "Use tabs.", .scope = MemoryScope::assistant, .tags = {"Style"}});
  // The first call makes the card, the second finds nothing new. It has to come before the
  // distilling, which fills in a card but doesn't create one.
  EXPECT_TRUE(test.chief.sync_profile(ann));
  EXPECT_FALSE(test.chief.sync_profile(ann));
  const auto first = test.chief.distill_memories_of(ann);
  ASSERT_THAT(first.written_entries, SizeIs(1));
  EXPECT_EQ(first.written_entries[0].summary, "Use tabs.");
  // The watermark now stands at the time of the one memory, and nothing was forgotten.
  EXPECT_TRUE(test.chief.distill_memories_of(ann).skipped_noop);
  EXPECT_THAT(test.file("profiles/ann.md"), HasSubstr("- Active Focus: style\n"));

  // What the user has changed there stays until the assistant's workspace says something new.
  test.chief.update_profile({.assistant_id = "ann", .display_name = "Annie"});
  // The first sync has noted "Ann" as the catalogue's word, so it is no news now and doesn't touch
  // "Annie".
  test.chief.sync_profile(ann);
  EXPECT_THAT(test.file("profiles/ann.md"), HasSubstr("Annie"));
  KnownAssistant renamed = ann;
  renamed.display_name = "Anna";
  // "Anna" differs from the noted "Ann" and so replaces what the user wrote.
  EXPECT_TRUE(test.chief.sync_profile(renamed));
  EXPECT_THAT(test.file("profiles/ann.md"), HasSubstr("Anna"));
}

TEST(ChiefMemory, KeepsNothingOfDeletedChatsAndAssistants) {
  TestMemory test;
  const auto distill = [&](const char* session, const char* title) {
    test.chief.distill({.assistant_id = "ann",
                        .session_id = session,
                        .watermark_seq = 1,
                        .signals = {{.title = title, .summary = "Said so"}}},
                       Hearers::as_chosen());
  };
  distill("s1", "Ann is ill");
  distill("s2", "Ann drinks tea");
  test.chief.record({.assistant_id = "ann", .title = "Fence painted", .summary = "In green"},
                    Hearers::as_chosen());
  // Makes the card and its file, which distill and record don't do by themselves. Otherwise the
  // file would be empty from the start and the check below would show nothing.
  test.chief.update_profile({.assistant_id = "ann", .display_name = "Annie"});
  test.chief.forget_session("s1");
  // One chat takes its own entries along. Those of the other chat and the recorded event stay.
  EXPECT_THAT(test.file("timeline.md"),
              AllOf(Not(HasSubstr("ill")), HasSubstr("tea"), HasSubstr("Fence")));
  distill("s1", "Ann is back");  // another chat of that id
  test.chief.forget_assistant("ann");
  EXPECT_EQ(test.file("profiles/ann.md"), "");
  // What was distilled from chats goes with the assistant, while the event noted by record stays
  // in the timeline.
  EXPECT_THAT(test.file("timeline.md"),
              AllOf(Not(HasSubstr("back")), Not(HasSubstr("tea")), HasSubstr("Fence")));
}

TEST(ChiefMemory, ForgetsWhatAnAssistantForgets) {
  TestMemory test;
  const KnownAssistant ann{
      .id = "ann", .display_name = "Ann", .engine = "Standard", .root = test.directory / "ann"};
  const MemoryView memory =
      test.memories.view(test.memories.roots_for({.assistant = ann.root}), Hearers::as_chosen());
  const auto remember = [&](const char* text) {
    return memory.remember({.text = text, .scope = MemoryScope::assistant}).id;
  };
  const std::string secret = remember("The door code is 4711"), tea = remember("Tea at four");
  test.chief.distill_memories_of(ann);
  const auto found = [&](const char* text) {
    // Looks among superseded entries too, so that 0 means gone and not just replaced, and 1 means
    // that no older wording is left.
    return test.chief.search(text, 9, {.superseded = true}, Hearers::as_chosen()).hits.size();
  };
  EXPECT_EQ(found("4711"), 1U);
  memory.forget(secret);
  // Changes the memory in place. The old wording has to leave the timeline when the new one comes
  // in.
  memory.update(tea, {.text = "Tea at five"});
  test.chief.distill_memories_of(ann);
  EXPECT_EQ(found("4711"), 0U);
  // "Tea at five" alone; with "Tea at four" still there it would be 2.
  EXPECT_EQ(found("Tea at"), 1U);

  // His largest pieces of work are remembered as well, and only as they are now. That's no reason
  // to pass over what is said to him.
  const std::size_t withdrawn = memory.withdrawn().size();
  EXPECT_GT(withdrawn, 0U);
  for (int time = 0; time < 2; ++time) {
    // Far more than one memory takes: 9,000 characters of summary, and file names that make 2,998
    // when joined. Both are shortened before they are stored. The second round has to replace the
    // first, as the worker is the same.
    test.chief.remember_handoff(*ann.root,
                                {.worker_id = "w",
                                 .engine = "e",
                                 .summary = std::string(9000, 'x'),
                                 .files_changed = std::vector<std::string>(500, "file")},
                                std::nullopt);
  }
  // The memory about tea and one handoff.
  EXPECT_EQ(memory.list(MemoryScope::assistant, false).entries.size(), 2U);
  EXPECT_EQ(memory.withdrawn().size(), withdrawn);
}

TEST(ChiefMemory, CountsWhatAssistantsHaveDone) {
  TestMemory test;
  // The slash in the id is there for the name of the file, and the report is longer than a pitfall
  // may be.
  DelegationRecord failed{.target_assistant_id = "a/b",
                          .status = DelegationStatus::failed,
                          .title = "T",
                          .last_report = std::string(300, 'x')};
  const auto profile =
      test.chief.count_delegation(failed, "/home/me/shop/", " ", Hearers::as_chosen());
  EXPECT_EQ(profile.total_failed, 1U);
  // The focus is the last part of the path, in spite of the slash at its end.
  EXPECT_THAT(profile.active_focus, ElementsAre("shop"));
  EXPECT_EQ(profile.recent_pitfalls[0], std::string(140, 'x') + "…");
  // The failed delegation has also become an event, whose title opens with the wording for a
  // failure.
  EXPECT_EQ(test.chief.search("委派失败", 1, {}, Hearers::as_chosen()).hits[0].entry.title,
            "委派失败：T");
  EXPECT_EQ(
      test.chief.count_handoff({.lead_assistant_id = "a/b", .outcome = HandoffOutcome::rejected})
          .total_rejected,
      1U);
  // Both counts stand on one card, so the handoff was added to what the delegation had left.
  EXPECT_THAT(test.file("profiles/a_b.md"), HasSubstr("Failed: 1 | Rejected: 1\n"));
}

TEST(Profiles, LearnFromTheTagsOfEntries) {
  AssistantProfileCard profile{.active_focus = {"Api"}};
  const auto entry = [](std::vector<std::string> tags, const char* time) {
    return GlobalTimelineEntry{.tags = std::move(tags), .updated_at = time};
  };
  // "API" is already there as "Api", so the focus keeps that spelling and adds "Docs" without its
  // blanks. The specialties were empty and take the first spelling they meet. "Handoff" and
  // "ACP:x" teach nothing.
  EXPECT_TRUE(apply_timeline_to_profile(
      profile, {entry({"API", "Handoff", "ACP:x"}, "2"), entry({"api", " Docs "}, "1")}));
  EXPECT_THAT(profile.active_focus, ElementsAre("Api", "Docs"));
  EXPECT_THAT(profile.specialties, ElementsAre("API", "Docs"));
  EXPECT_EQ(profile.last_active_at, "2");
  // "coder" isn't learned either and the time is no later, so the profile stays as it was.
  EXPECT_FALSE(apply_timeline_to_profile(profile, {entry({"coder"}, "2")}));
}

}  // namespace
}  // namespace brask
