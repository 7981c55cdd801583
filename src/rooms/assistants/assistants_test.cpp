/*
 * Tests the bridge to cloud assistants from its store to its webhooks. The store tests share a
 * fixture with a database in a temporary directory and cover hop counts, keys, a lost sealing key
 * and older tables. The tool test lets real room devices talk and checks who may learn what. The
 * others cover callback addresses, delivery and the role texts, whose language is a global
 * setting.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "rooms/assistants/mcp_server.h"
#include "rooms/assistants/role_templates.h"
#include "rooms/assistants/webhook.h"
#include "rooms/messages/mounted_agents.h"
#include "rooms/messages/room_devices.h"
#include "settings/config/language.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The order matters: the seal and the store use the directory, and being declared later they are
// destroyed before it.
struct BridgeStoreTest : testing::Test {
  const TemporaryDirectory files = {};
  const ColumnSeal seal{files.path()};
  TavelBridgeStore store{files / "bridge.sqlite3", seal};
};

// With a maximum of 2, events a and b count, and c trips the thread.
TEST_F(BridgeStoreTest, StopsAssistantsThatNeverEnd) {
  const auto count = [&](const char* event) {
    const TavelThreadHopsRecord hops = store.count_hop("garden", "main", 2, event);
    return std::to_string(hops.hop_count) + (hops.tripped ? " tripped" : "");
  };
  EXPECT_EQ(count("a"), "1");
  EXPECT_EQ(count("a"), "1");  // it was told twice
  EXPECT_EQ(count("b"), "2");
  EXPECT_EQ(count("b"), "2");
  // The count stays at the maximum; only the flag changes.
  EXPECT_EQ(count("c"), "2 tripped");
  // An event that was counted before doesn't undo the trip.
  EXPECT_EQ(count("b"), "2 tripped");
  // Hops belong to a thread, so another one in the same room starts at 0.
  EXPECT_EQ(store.hops("garden", "other").hop_count, 0U);
  // A reset clears the flag as well as the count, so d is 1 again.
  store.reset_hops("garden", "main", "human");
  EXPECT_EQ(count("d"), "1");
  store.reset_hops("garden", "main");
  // A reset without an event keeps the human event noted earlier.
  EXPECT_EQ(store.hops("garden", "main").last_human_event_id, "human");
}

TEST_F(BridgeStoreTest, KeepsKeysUntilTheyAreToChange) {
  const auto first = store.upsert_endpoint({.endpoint_slug = " Rose ", .display_name = "Rose"});
  // Slugs are trimmed and put in lower case, which is why "ROSE" finds the same endpoint below.
  EXPECT_EQ(first.endpoint_slug, "rose");
  store.save(TavelSubscriptionRecord{.endpoint_slug = "rose", .callback_url = "https://a.example"});
  // A blank token counts as none given, so the old one stays. 1000 hops are cut down to 50.
  const auto renamed = store.upsert_endpoint(
      {.endpoint_slug = "rose", .display_name = "Lily", .max_hops = 1000, .bearer_token = " "});
  EXPECT_EQ(renamed.bearer_token, first.bearer_token);
  EXPECT_EQ(renamed.max_hops, 50U);
  // Editing the endpoint leaves its subscription alone.
  EXPECT_TRUE(store.subscription("rose"));
  const auto rotated = store.upsert_endpoint(
      {.endpoint_slug = "rose", .display_name = "Lily", .rotate_tokens = true});
  EXPECT_NE(rotated.bearer_token, first.bearer_token);
  EXPECT_NE(rotated.signing_secret, first.signing_secret);
  EXPECT_TRUE(store.delete_endpoint("ROSE"));
  // The subscription goes together with its endpoint.
  EXPECT_FALSE(store.subscription("rose"));
}

// The file with the key that seals them may be lost.
TEST_F(BridgeStoreTest, MendsAssistantsWhoseKeysCannotBeRead) {
  const auto lost = store.upsert_endpoint({.endpoint_slug = "rose", .display_name = "Rose"});
  store.save(TavelSubscriptionRecord{
      .endpoint_slug = "rose", .callback_url = "https://a.example", .signing_secret = "secret"});
  // A seal made in another directory has another key, as if the first key file were gone.
  const TemporaryDirectory elsewhere;
  const ColumnSeal other(elsewhere.path());
  // Opens the same database, whose sealed columns it can't read.
  TavelBridgeStore again(files / "bridge.sqlite3", other);
  // The assistant is still listed, but disabled, and its subscription is in error, rather than the
  // whole list failing.
  EXPECT_EQ(again.endpoints().size(), 1U);
  EXPECT_EQ(again.subscriptions().at(0).liveness_at(0), SubscriptionLiveness::error);
  EXPECT_FALSE(again.endpoints().at(0).enabled);
  // The old ones hold again when their key comes back.
  again.upsert_endpoint({.endpoint_slug = "rose", .display_name = "Lily"});
  // Editing without the key left the sealed values untouched, so the first store still reads them.
  EXPECT_TRUE(store.endpoint("rose")->enabled);
  EXPECT_EQ(store.endpoint("rose")->bearer_token, lost.bearer_token);
  // New tokens are sealed with the key at hand, which makes the endpoint usable again.
  again.upsert_endpoint({.endpoint_slug = "rose", .display_name = "Lily", .rotate_tokens = true});
  EXPECT_TRUE(again.endpoint("rose")->enabled);
}

TEST_F(BridgeStoreTest, OpensWhatOlderVersionsHaveStored) {
  store.upsert_endpoint({.endpoint_slug = "rose", .display_name = "Rose"});
  store.save(TavelSubscriptionRecord{.endpoint_slug = "rose", .callback_url = "https://a.example"});
  {
    // The block closes this connection before the store is opened again.
    Database database(files / "bridge.sqlite3");
    // A token that was never sealed has to be read as it stands.
    database.run("UPDATE tavel_endpoints SET bearer_token = 'in the clear'");
    // Takes away columns to get tables of an older shape; opening the store has to cope without
    // them.
    for (const char* column : {"tavel_tasks DROP COLUMN trigger_body_markdown",
                               "tavel_subscriptions DROP COLUMN signing_secret",
                               "tavel_subscriptions DROP COLUMN protocol_mode",
                               "tavel_thread_hops DROP COLUMN last_counted_event_id"}) {
      database.run("ALTER TABLE " + std::string(column));
    }
  }
  TavelBridgeStore again(files / "bridge.sqlite3", seal);
  EXPECT_EQ(again.endpoint("rose")->bearer_token, "in the clear");
  EXPECT_EQ(again.subscriptions().at(0).callback_url, "https://a.example");
  // Counting works although the column with the last counted event was dropped.
  EXPECT_EQ(again.count_hop("garden", "main", 2, "a").hop_count, 1U);
}

// Who came without the history doesn't learn it from an assistant.
TEST(AssistantTools, ReadWhatTheAskerMayKnow) {
  RoomDevice ann, bob;
  const std::string room = ann.found("Garden");
  mount_agent(ann.rooms, room,
              {.room_agent_id = "rose",
               .assistant_id = "rose",
               .display_name = "Rose",
               .engine_type = "tavel_webhook",
               .access_tier = RoomAccessTier::read_only},
              {});
  // Said before Bob joins, so it is what his question must not bring to light.
  post_message(ann.rooms, room, {.body_markdown = "Bob gets a watch"}, true);
  bob.join(ann, room, "Bob", false);
  const RoomNews asked = post_message(bob.rooms, room, {.body_markdown = "What do I get?"}, true);
  // Ann's device runs the bridge and needs Bob's question in its own copy of the room.
  ann.hear(bob, room);
  const RoomNews own = post_message(ann.rooms, room, {.body_markdown = "Is it wrapped?"}, true);

  TavelBridge bridge({.rooms = ann.rooms,
                      .events = EventBus(10),
                      .is_owner_online = [] { return true; },
                      .posted = [](const std::string&, const RoomNews&) {}});
  const auto endpoint =
      bridge.store.upsert_endpoint({.endpoint_slug = "rose", .display_name = "Rose"});
  // Makes a task for the given question and returns the thread as the assistant would read it.
  // Only the question differs between calls, so a different result comes from who asked.
  const auto read_for = [&](const RoomNews& question) {
    const auto task = bridge.store.create_task({.endpoint_slug = "rose",
                                                .room_id = room,
                                                .thread_key = "main",
                                                .event_id = question.item.event_id,
                                                .room_agent_id = "rose"});
    return write_json(call_assistant_tool(bridge, endpoint, "collab_read_thread",
                                          {{"task_id", task.value().task_id}}));
  };
  EXPECT_THAT(read_for(asked), AllOf(HasSubstr("What do I get?"), Not(HasSubstr("a watch"))));
  // Ann was there from the start, so for her question the same assistant sees the older message.
  EXPECT_THAT(read_for(own), HasSubstr("a watch"));

  // Nor does who comes before the answer.
  RoomDevice carl;
  carl.join(ann, room, "Carl", false);
  // Finds the task that read_for made for Bob's question.
  const auto task = bridge.store.task_of("rose", asked.item.event_id);
  // Carl has joined by now, after the question but before its answer.
  call_assistant_tool(bridge, endpoint, "collab_post_reply",
                      {{"task_id", task.value().task_id}, {"body_markdown", "A watch"}});
  // Lets a device catch up with Ann's and looks for the answer in its own timeline.
  const auto hears = [&](RoomDevice& device) {
    device.hear(ann, room);
    return device.rooms.read(room, [](RoomJournal& it) {
      return write_json(to_json(list_timeline(it, {}, 100))).find("A watch") != std::string::npos;
    });
  };
  EXPECT_TRUE(hears(bob));
  EXPECT_FALSE(hears(carl));
}

TEST(Webhooks, GoOnlyWhereNobodyListens) {
  for (const auto& [url, fault] : std::vector<std::pair<std::string, std::string>>{
           {"https://assistant.example/wake", ""},
           {"http://127.0.0.1:8000/wake", ""},
           {"http://[::1]/wake", ""},
           {"http://assistant.example/wake", "must use https"},
           {"http://localhost.example/wake", "must use https"},
           {"http://127.0.0.1@assistant.example/", "must use https"},
           {"file:///etc/passwd", "callbackUrl"},
           {"ftp://assistant.example/", "unsupported callbackUrl scheme 'ftp'"},
           {"wake", "invalid callbackUrl format"}}) {
    EXPECT_THAT(failure_of([&] { validate_callback_url(url); }), HasSubstr(fault)) << url;
    // An empty fault is part of any text, so the line above proves nothing for good addresses;
    // this one does.
    EXPECT_EQ(failure_of([&] { validate_callback_url(url); }).empty(), fault.empty()) << url;
  }
}

TEST(Webhooks, AreDeliveredOnceTheAssistantSaysSo) {
  // Promises 9 bytes of body and sends none. Waiting for a second request keeps the connection
  // open, so a sender that wanted the whole body would hang.
  const TestServer assistant([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 202 Accepted\r\nContent-Length: 9\r\n\r\n");
    connection.request();  // the rest never comes
  });
  const auto answer = send_webhook({.url = assistant.url("/wake"), .delivery_id = "task"});
  // Stops the test here, as the answer is dereferenced next.
  ASSERT_TRUE(answer);
  EXPECT_EQ(answer->status, 202);
}

TEST(RoleTemplates, AddressTheAssistant) {
  // Joins the roles of the templates returned, each followed by a space.
  const auto titles = [](const char* role) {
    std::string all;
    for (const auto& it : build_tavel_prompt_templates({{"rolePreset", role}})) {
      all.append(*it["rolePreset"].text()).append(" ");
    }
    return all;
  };
  EXPECT_EQ(titles(" Reviewer "), "reviewer ");
  // An unknown role gives all the templates; a known one gives just its own, whatever its case and
  // the spaces around it.
  EXPECT_EQ(titles("architect"), "builder reviewer general ");
  // The slug looks like a placeholder itself, the display name is blank and has to be replaced by
  // a default, and the workspace brings its own backticks.
  const Json query{{"endpointSlug", "{}"},
                   {"displayName", " "},
                   {"workspaceHint", "`the shed`"},
                   {"branchHint", "the branch"}};
  for (const auto& it : build_tavel_prompt_templates(query)) {
    const std::string_view text = *it["instructionsMarkdown"].text();
    const std::string role(*it["rolePreset"].text());
    EXPECT_THAT(
        text, HasSubstr("**Tavel-Assistant**（端点标识：`{}`，当前角色预设：`" + role + "`）。\n"));
    EXPECT_THAT(text,
                HasSubstr("- 默认工作区提示：``the shed``\n- 默认协作分支提示：`the branch`\n"));
    // First and last place are the same, so "{}" is there once: the slug was put in and not filled
    // again.
    EXPECT_EQ(text.find("{}"), text.rfind("{}"));
    EXPECT_NE(text.back(), '\n');
  }
  // The loop above relies on Chinese being set; this one checks the same values in English.
  set_user_language(Language::english);
  for (const auto& it : build_tavel_prompt_templates(query)) {
    EXPECT_THAT(
        std::string(*it["instructionsMarkdown"].text()),
        AllOf(HasSubstr("**Tavel-Assistant**"),
              HasSubstr("(endpoint: `{}`, current role: `" + std::string(*it["rolePreset"].text()) +
                        "`)"),
              HasSubstr("- Usual workspace: ``the shed``\n- Usual branch: `the branch`\n")));
  }
  // The language is shared by the whole process, so it is set back for the tests that follow.
  set_user_language(Language::simplified_chinese);
}

}  // namespace
}  // namespace brask
