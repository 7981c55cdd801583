/*
 * Lets whole devices talk to each other in one process and checks who may change a room, who can
 * read it, and how mention jobs end. Nothing travels by itself: hear() brings one device what
 * another has, while claim() yields an event that a test hands to ingest_envelope on the devices
 * it chooses, even if its sender had no right to it. failure_of gives the text of what was thrown,
 * or an empty string, so many checks compare with "". Tests on RoomMembers start with Ann as
 * founder and Bob and Eve as members; the others make their own devices.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "rooms/messages/mention_jobs.h"
#include "rooms/messages/mounted_agents.h"
#include "rooms/messages/room_devices.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum MemberUpdateAction;
using enum MemberRole;

// The room as a device sees it: "Garden, Bob member, Founder owner".
std::string describe(RoomDevice& device, const std::string& room) {
  return device.rooms.in(room, [](RoomJournal& it) {
    // The set sorts the members by their text, so the result doesn't depend on the order in which
    // a device keeps them.
    std::set<std::string> members;
    for (const MemberRecord& member : it.members()) {
      std::string text = ", " + member.display_name + " ";
      text += member.active ? to_word(member.role) : "gone";
      for (const MountedAgentInfo& agent : member.mounted_agents) {
        // An agent that stands with a member who isn't its principal gets other words, so that a
        // comparison with the expected text fails.
        text += (agent.principal_id == member.device_id ? " with " : " with a stolen ") +
                agent.display_name;
      }
      members.insert(text);
    }
    std::string text = it.meta().name;
    for (const std::string& member : members) text += member;
    return text;
  });
}

// Takes up to 100 items of the timeline and leaves out whatever isn't a chat message, so that
// joins and removals don't show up between the texts.
std::vector<std::string> said_in(RoomDevice& device, const std::string& room) {
  std::vector<std::string> said;
  const auto all =
      device.rooms.in(room, [](RoomJournal& it) { return list_timeline(it, {}, 100); });
  for (const TimelineItem& item : all) {
    if (const auto message = item.payload.as<ChatMessagePayload>()) {
      said.push_back(message->body_markdown);
    }
  }
  return said;
}

// A room that Ann has founded. All know of each other.
struct RoomMembers : testing::Test {
  RoomDevice ann, bob, eve;
  const std::string room = ann.found("Garden");

  RoomMembers() {
    bob.join(ann, room, "Bob");
    eve.join(ann, room, "Eve");
    // Bob came before Eve and has to listen once more to learn of her.
    bob.hear(ann, room);
  }

  // Writes the role into all three stores without any event, so that the devices agree on it
  // however little they have heard of each other.
  void make_bob_admin() {
    for (RoomDevice* device : {&ann, &bob, &eve}) {
      device->rooms.in(room, [&](RoomJournal& it) {
        MemberRecord record = it.member(bob.id()).value();
        record.role = admin;
        it.save(record);
      });
    }
  }
};

TEST_F(RoomMembers, ChangeOnlyWhatTheyMay) {
  const auto change = [](const RoomDevice& whom, MemberUpdateAction action, MemberRole role,
                         std::vector<MountedAgentInfo> agents = {}) {
    return RoomEventPayload::of(MemberUpdatePayload{.action = action,
                                                    .device_id = whom.id(),
                                                    .role = role,
                                                    .mounted_agents = std::move(agents)});
  };
  const auto rename = [](const char* name) {
    return RoomEventPayload::of(RoomMetaPayload{.name = name});
  };
  const MountedAgentInfo cat{
      .room_agent_id = "cat", .principal_id = ann.id(), .display_name = "Cat"};
  // Each row is something that Bob claims and how Ann must see the room afterwards. The rows build
  // on one another. A claim beyond his rights doesn't throw here; it just leaves the room as it
  // was.
  const auto check = [&](const std::vector<std::pair<RoomEventPayload, std::string>>& rows) {
    for (const auto& [claim, then] : rows) {
      const SignedRoomEnvelope event = bob.claim(room, claim);
      for (RoomDevice* other : {&ann, &eve}) ingest_envelope(other->rooms, room, event, true);
      EXPECT_EQ(describe(ann, room), then) << write_json(claim.data);
    }
  };
  const std::string begin = "Garden, Bob member, Eve member, Founder owner";
  // As a member Bob can't rename the room, remove Eve, make himself owner or give Eve an agent. He
  // may bring his own: cat names Ann as its principal, yet must show up as his and not as stolen.
  // A list of 1000 leaves him with no agent at all.
  check({{rename("Jungle"), begin},
         {change(eve, removed, member), begin},
         {change(bob, updated, owner), begin},
         {change(eve, updated, member, {cat}), begin},
         {change(bob, updated, member, {cat}),
          "Garden, Bob member with Cat, Eve member, Founder owner"},
         {change(bob, updated, member, std::vector(1000, cat)), begin},
         {change(bob, updated, member), begin}});

  // Bob hears of his new role from Ann's event. make_bob_admin then puts the other stores in the
  // same state.
  ingest_envelope(bob.rooms, room, ann.claim(room, change(bob, updated, admin)), true);
  const std::string with_admin = "Garden, Bob admin, Eve member, Founder owner";
  EXPECT_EQ(describe(bob, room), with_admin);
  make_bob_admin();
  // An admin may rename the room and remove a member, but neither remove the founder nor make Eve
  // an owner, whether by an update or by a join.
  check({{change(ann, removed, member), with_admin},
         {change(eve, updated, owner), with_admin},
         {change(eve, joined, owner), with_admin},
         {rename("Jungle"), "Jungle, Bob admin, Eve member, Founder owner"},
         {change(eve, removed, member), "Jungle, Bob admin, Eve gone, Founder owner"}});
  // Once removed, Eve isn't merely ignored: her event is refused with an error.
  EXPECT_THAT(failure_of([&] {
                ingest_envelope(ann.rooms, room, eve.claim(room, rename("Desert")), true);
              }),
              HasSubstr("is not an active member"));
}

// Who has keys may not make himself the master of the room with them.
TEST_F(RoomMembers, BelieveASnapshotAsFarAsItsSenderMaySaySo) {
  make_bob_admin();
  // Seals the sender's keys for Eve together with a snapshot of the members that edit has changed,
  // and gives what Eve's device threw when it applied them. The sender's own records stay as they
  // are.
  const auto give = [&](RoomDevice& sender, const std::function<void(MemberSnapshotEntry&)>& edit) {
    const KeyEnvelope envelope = sender.rooms.in(room, [&](RoomJournal& it) {
      std::vector<MemberSnapshotEntry> snapshot = member_snapshot(it);
      for (MemberSnapshotEntry& entry : snapshot) edit(entry);
      // An edit can't take an entry out while the loop runs over the list. It clears the id
      // instead, and the entry is dropped here.
      std::erase_if(snapshot, [](const auto& it) { return it.device_id.empty(); });
      return seal_key_envelope(it.identity, eve.id(), eve.rooms.identity.x25519_public_b64u(),
                               {.room_id = room,
                                .current_epoch = it.meta().current_epoch,
                                .keys = it.epoch_keys(),
                                .members_snapshot = std::move(snapshot)});
    });
    return failure_of([&] { apply_key_envelope(eve.rooms, room, envelope); });
  };
  const auto role_of = [](const RoomDevice& whom, MemberRole role) {
    return [&whom, role](MemberSnapshotEntry& it) {
      if (it.device_id == whom.id()) it.role = role;
    };
  };
  // Bob is an admin, yet he may not make himself owner, make Eve an admin, demote Ann or put his
  // own key in the place of hers.
  EXPECT_THAT(give(bob, role_of(bob, owner)), HasSubstr("cannot grant Owner role"));
  EXPECT_THAT(give(bob, role_of(eve, admin)), HasSubstr("cannot grant or alter Admin role"));
  EXPECT_THAT(give(bob, role_of(ann, member)), HasSubstr("room route_owner"));
  EXPECT_THAT(give(bob, [&](auto& it) { it.x25519_pub = bob.rooms.identity.x25519_public_b64u(); }),
              HasSubstr("cannot tamper with Owner record"));
  // Four refused envelopes must have left no trace, not even of the entries that were in order.
  EXPECT_EQ(describe(eve, room), "Garden, Bob admin, Eve member, Founder owner");
  // The same edit that was refused from Bob is accepted from the founder.
  EXPECT_EQ(give(ann, role_of(eve, admin)), "");
  EXPECT_EQ(describe(eve, room), "Garden, Bob admin, Eve admin, Founder owner");
  // Keys that are as old as his membership say nothing about whether he was removed.
  EXPECT_EQ(give(ann,
                 [&](auto& it) {
                   if (it.device_id == bob.id()) it.device_id.clear();
                 }),
            "");
  // Bob stays although the snapshot lacks him. Eve is a member again, since Ann's own record says
  // so and the admin role stood only in the edited copy.
  EXPECT_EQ(describe(eve, room), "Garden, Bob admin, Eve member, Founder owner");
}

TEST_F(RoomMembers, StayAwayWhenTheyAreRemoved) {
  make_bob_admin();
  // Made while Bob still belongs to the room, to be tried after his removal.
  const std::string kept = create_invite(ann.rooms, room, 60, true, {}).encode_uri();
  // He has prepared himself: the next key is his, there is no epoch after this one, and the room is
  // to go on in one without a key.
  const auto give = [&](std::uint64_t epoch, std::uint64_t of_key) {
    const KeyEnvelope envelope = bob.rooms.in(room, [&](RoomJournal& it) {
      return seal_key_envelope(it.identity, ann.id(), ann.rooms.identity.x25519_public_b64u(),
                               {.room_id = room,
                                .current_epoch = epoch,
                                .keys = {{of_key, to_base64url(std::string(32, 'k'))}}});
    });
    return failure_of([&] { apply_key_envelope(ann.rooms, room, envelope); });
  };
  // The room is in epoch 1, and Bob as an admin hands Ann a key for epoch 2 ahead of time. This
  // must not throw; the removal below has to cope with it.
  EXPECT_EQ(give(1, 2), "");
  // The largest number that a signed 64-bit integer holds. No epoch could follow it, so the
  // envelope must be refused.
  constexpr std::uint64_t kLast = std::numeric_limits<std::int64_t>::max();
  EXPECT_THAT(give(kLast, kLast), HasSubstr("epoch"));
  ingest_envelope(
      ann.rooms, room,
      bob.claim(room, RoomEventPayload::of(MemberUpdatePayload{
                          .action = removed, .device_id = eve.id(), .new_epoch = 1U << 30U})),
      true);
  // Nor can the members get new keys while one of them has none.
  for (const auto& [device, key] : {std::pair("ghost", "key"), {eve.id().c_str(), "key"}}) {
    ingest_envelope(ann.rooms, room,
                    bob.claim(room, RoomEventPayload::of(MemberUpdatePayload{
                                        .action = joined, .device_id = device, .x25519_pub = key})),
                    true);
  }
  // Neither this nor the removal may throw, whatever was claimed before.
  post_message(ann.rooms, room, {.body_markdown = "Bob has to go"}, true);
  remove_member(ann.rooms, room, bob.id());

  // Lets a device forget the room and ask to come back with the given invitation. Gives the reason
  // why Ann didn't admit it, or an empty string if she did.
  const auto come = [&](RoomDevice& device, const std::string& invite) {
    leave_room(device.rooms, room);
    prepare_join(device.rooms, invite, "Back");
    return failure_of([&] { admit(ann.rooms, room, device.rooms.in(room, pending_join).value()); });
  };
  EXPECT_THAT(come(bob, kept), HasSubstr("invite has been revoked"));
  // The removal ended the old invitation, but it doesn't shut Bob out for good: with a new one Ann
  // admits him like Eve.
  for (RoomDevice* device : {&bob, &eve}) {
    EXPECT_EQ(come(*device, create_invite(ann.rooms, room, 60, true, {}).encode_uri()), "");
  }
}

// Even by those who hear of it when the room has long gone on.
TEST_F(RoomMembers, AreGoneForAllWhenTheyAreRemoved) {
  RoomDevice carl, dora;
  post_message(bob.rooms, room, {.body_markdown = "Farewell"}, true);
  // Ann must have the farewell before she removes Bob, for it is from her that the others get it
  // later.
  ann.hear(bob, room);
  remove_member(ann.rooms, room, bob.id());
  // Carl comes without the history, which brings yet another key. When Eve listens at last, the
  // room has moved on twice since she last heard of it.
  carl.join(ann, room, "Carl", false);
  eve.hear(ann, room);
  // He doesn't care, and neither does the relay.
  const SignedRoomEnvelope more =
      bob.claim(room, RoomEventPayload::of(ChatMessagePayload{.body_markdown = "I stay"}));
  for (RoomDevice* device : {&ann, &eve}) {
    EXPECT_THAT(failure_of([&] { ingest_envelope(device->rooms, room, more, true); }),
                HasSubstr("is not an active member"));
  }
  EXPECT_EQ(describe(eve, room), "Garden, Bob gone, Carl member, Eve member, Founder owner");

  // What they have said stays, also for those who come later.
  dora.join(ann, room, "Dora");
  // Only the farewell may appear. Eve was there when it was said, and Dora, who comes with the
  // history, gets it although Bob has gone.
  for (RoomDevice* device : {&eve, &dora}) {
    EXPECT_THAT(said_in(*device, room), ElementsAre("Farewell"));
  }
}

// The word that she came back may come before the one that she had to go.
TEST_F(RoomMembers, ComeBackInWhateverOrderItIsHeard) {
  remove_member(ann.rooms, room, eve.id());
  leave_room(eve.rooms, room);
  eve.join(ann, room, "Eve");
  const SignedRoomEnvelope said =
      eve.claim(room, RoomEventPayload::of(ChatMessagePayload{.body_markdown = "I'm back"}));
  // Bob gets the keys first, so that he can read the events below in whatever order they come.
  for (const KeyEnvelope& it : ann.rooms.in(room, pending_key_deliveries)) {
    if (it.recipient_device_id == bob.id()) apply_key_envelope(bob.rooms, room, it);
  }
  auto events = ann.rooms.in(room, pending_broadcasts);
  // Now the join stands before the removal that it followed. Applied simply as they come, the
  // events would leave Eve gone.
  std::ranges::reverse(events);
  for (const SignedRoomEnvelope& it : events) ingest_envelope(bob.rooms, room, it, true);
  EXPECT_EQ(describe(bob, room), "Garden, Bob member, Eve member, Founder owner");
  ingest_envelope(bob.rooms, room, said, true);
  EXPECT_THAT(said_in(bob, room), ElementsAre("I'm back"));

  // A removal that is really the later one must still count, which shows that Bob doesn't just
  // disregard removals of Eve.
  remove_member(ann.rooms, room, eve.id());
  bob.hear(ann, room);
  EXPECT_EQ(describe(bob, room), "Garden, Bob member, Eve gone, Founder owner");
}

// Neither as they speak, nor as they come, nor later.
TEST_F(RoomMembers, BearNoNameOfAnother) {
  RoomDevice carl;
  // Differs from "Founder" in its case and in a space, and still counts as the same name, so Carl
  // becomes "founder 2". Eve, who wants to be called Bob, becomes "Bob 2".
  carl.join(ann, room, "founder ");
  const MemberUpdatePayload rename{.action = updated, .device_id = eve.id(), .display_name = "Bob"};
  ingest_envelope(ann.rooms, room, eve.claim(room, RoomEventPayload::of(rename)), true);
  EXPECT_EQ(describe(ann, room),
            "Garden, Bob 2 member, Bob member, Founder owner, founder 2 member");
  // Lets Bob send the message and gives the name under which Ann shows it, which need not be the
  // one it carries.
  const auto heard_from = [&](const ChatMessagePayload& message) {
    const auto event = bob.claim(room, RoomEventPayload::of(message));
    const auto news = ingest_envelope(ann.rooms, room, event, true).news.value();
    return news.item.payload.as<ChatMessagePayload>()->sender_display_name;
  };
  mount_agent(bob.rooms, room, {.assistant_id = "dog", .display_name = "Dog"}, {});
  ann.hear(bob, room);
  // Agents are known in a room by the first 8 characters of their device's id, a colon and the
  // assistant's id.
  const std::string dog = bob.id().substr(0, 8) + ":dog";
  // His own name stays as it is. With the founder's name his own is put in front, so that readers
  // see who is speaking.
  EXPECT_EQ(heard_from({.body_markdown = "Hi", .sender_display_name = "Bob"}), "Bob");
  EXPECT_EQ(heard_from({.body_markdown = "Hi", .sender_display_name = "Founder"}), "Bob (Founder)");
  // The same holds for an agent: "Dog" may pass as Dog, while "Founder" becomes "Dog (Founder)".
  for (const char* name : {"Dog", "Founder"}) {
    EXPECT_EQ(heard_from({.body_markdown = "Hi",
                          .sender_role = SenderRole::agent,
                          .sender_agent_id = dog,
                          .sender_display_name = name}),
              name == std::string("Dog") ? "Dog" : "Dog (Founder)");
  }
}

// Not with the id of another's event, and not with a time that stands behind everything else.
TEST_F(RoomMembers, CannotPushAsideWhatOthersSay) {
  const auto message = [](const std::string& text) {
    return RoomEventPayload::of(ChatMessagePayload{.body_markdown = text});
  };
  // Made first but delivered last, so that a forgery with the same event id can get to Ann before
  // it.
  const SignedRoomEnvelope truth = bob.claim(room, message("truth"));
  std::vector<SignedRoomEnvelope> forged;
  // Some of these times lie far ahead, and others depart from the form that ordinary events use.
  // With none of them may a forgery end up behind what Ann says later.
  for (const char* time : {"9999999999999:0000:x", "99999999999999:0000:x", "9:0:x",
                           "1700000000000:ffff:x", "1700000000000:0000:a|b"}) {
    forged.push_back(eve.rooms.in(room, [&](RoomJournal& it) {
      // Eve is a member and uses the right key, so nothing but the id and the time is wrong. The
      // first forgery takes the id of Bob's event, and the others get ids of their own.
      return seal_room_event(it.identity, it.epoch_key(1),
                             {.room_id = room,
                              .epoch = 1,
                              .event_id = forged.empty() ? truth.event_id : it.new_event_id(),
                              .sender_seq = 100 + forged.size(),
                              .hlc = time},
                             message("forged"));
    }));
    ingest_envelope(ann.rooms, room, forged.back(), true);
  }
  // Comes twice, since the same event may arrive by more than one way. It must be there once:
  // neither lost to the forgery nor doubled.
  for (int times = 0; times < 2; ++times) ingest_envelope(ann.rooms, room, truth, true);
  post_message(ann.rooms, room, {.body_markdown = "I believe you"}, true);
  const std::vector<std::string> said = said_in(ann, room);
  EXPECT_EQ(std::ranges::count(said, "truth"), 1);
  EXPECT_EQ(said.back(), "I believe you");
  ann.rooms.in(room, [&](RoomJournal& it) {
    // Nor as long as nobody can read them.
    for (const auto& event : {forged[0], truth, truth}) defer_envelope(it, event, {});
    EXPECT_EQ(deferred_envelopes(it).size(), 2U);
  });
}

// Who holds an invitation gets as far as the relay, and can send what nobody will ever read.
TEST_F(RoomMembers, AreHeardHoweverMuchStrangersSend) {
  const auto stranger = IdentityKeyPair::generate();
  // Seals a message of 1 MiB with a key and an epoch that the room doesn't have. Ann can't read
  // it, and can merely keep it for later or refuse it.
  const auto send = [&](const IdentityKeyPair& sender, std::uint64_t seq) {
    const SignedRoomEnvelope event = seal_room_event(
        sender, std::string(32, 'k'),
        {.room_id = room,
         .epoch = 999,
         .event_id = RoomJournal::new_event_id(),
         .sender_seq = seq,
         .hlc = "1700000000000:0000:x"},
        RoomEventPayload::of(ChatMessagePayload{.body_markdown = std::string(1 << 20, '!')}));
    return failure_of([&] { ingest_envelope(ann.rooms, room, event, true); });
  };
  // The highest possible number comes from yet another stranger. Ann takes it, and the call of
  // sync_vector below shows that it doesn't upset her count of events.
  EXPECT_EQ(send(IdentityKeyPair::generate(), std::numeric_limits<std::uint64_t>::max()), "");
  // Counts up until Ann refuses. The check wants the first refusal at 19 or earlier, so one
  // stranger can leave at most 18 such messages with her.
  std::uint64_t seq = 1;
  while (seq < 100 && send(stranger, seq).empty()) ++seq;
  EXPECT_LT(seq, 20U);
  EXPECT_EQ(failure_of([&] { ann.rooms.in(room, sync_vector); }), "");
  // An equally large message that she can't read is still accepted from a member after all that,
  // so strangers don't use up the room that is meant for him.
  EXPECT_EQ(send(bob.rooms.identity, 100), "");
}

// With the key it shows what an event is worth that came before it.
TEST_F(RoomMembers, JudgeWhatHadToWaitForItsKey) {
  remove_member(ann.rooms, room, eve.id());
  // The removal is sealed in epoch 2, whose key Bob doesn't have yet.
  const SignedRoomEnvelope removal = ann.rooms.in(room, pending_broadcasts).back();
  std::vector<SignedRoomEnvelope> said{removal};
  // Ann signs both texts as her event 100, though one number can stand for one event only.
  for (const char* text : {"yes", "no"}) {  // with the same number
    said.push_back(ann.rooms.in(room, [&](RoomJournal& it) {
      return seal_room_event(it.identity, it.epoch_key(2),
                             {.room_id = room,
                              .epoch = 2,
                              .event_id = it.new_event_id(),
                              .sender_seq = 100,
                              .hlc = removal.hlc},
                             RoomEventPayload::of(ChatMessagePayload{.body_markdown = text}));
    }));
  }
  // None of the three can be judged yet, not even the removal, so all are put aside.
  for (const auto& it : said) EXPECT_TRUE(ingest_envelope(bob.rooms, room, it, true).deferred);
  for (const auto& it : ann.rooms.in(room, pending_key_deliveries)) {
    if (it.recipient_device_id == bob.id()) apply_key_envelope(bob.rooms, room, it);
  }
  const std::vector<RoomNews> news = replay_deferred(bob.rooms, room, true);
  // There is news of the removal and of one message. The other one has a number that is already
  // taken and yields nothing, yet it doesn't stay among the waiting ones either.
  ASSERT_EQ(news.size(), 2U);
  EXPECT_EQ(news[0].removed, eve.id());
  EXPECT_EQ(bob.rooms.in(room, deferred_envelopes).size(), 0U);
}

TEST(MentionJobs, WaitForTheOwnerOfTheAgent) {
  RoomDevice ann, bob;
  const std::string room = ann.found("Garden");
  bob.join(ann, room, "Bob");
  mount_agent(
      ann.rooms, room,
      {.assistant_id = "Cat", .display_name = "Cat", .access_tier = RoomAccessTier::read_only}, {});
  post_message(
      bob.rooms, room,
      {.body_markdown = "Mouse?", .mentions = {{.room_agent_id = ann.id().substr(0, 8) + ":Cat"}}},
      true);
  ann.hear(bob, room, false);
  // The first call must leave the job pending for the second one to find it: waiting for the owner
  // neither uses it up nor ends it.
  EXPECT_FALSE(claim_mention(ann.rooms, room, false));
  EXPECT_TRUE(claim_mention(ann.rooms, room, true));
}

// Whatever the owner does that ends an answer, nobody waits for it any longer.
TEST(MentionJobs, TellWhoHasAskedThatTheirOwnerHasEndedThem) {
  using End = std::function<void(Rooms&, const std::string& room, const std::string& agent)>;
  const MountedAgentInfo cat{
      .assistant_id = "Cat", .display_name = "Cat", .access_tier = RoomAccessTier::read_only};
  // Four ways to end what the agent owes: to revoke it directly, to unmount the agent, to lower
  // its tier to observe, and to mount it again on the same terms.
  const End ends[] = {
      [](Rooms& rooms, const std::string& room, const std::string& agent) {
        // Counts 2, since the job that is already running is revoked like the one that still
        // waits.
        rooms.in(room, [&](RoomJournal& it) { EXPECT_EQ(revoke_mentions(it, agent), 2U); });
      },
      [](Rooms& rooms, const std::string& room, const std::string& agent) {
        unmount_agent(rooms, room, agent);
      },
      [](Rooms& rooms, const std::string& room, const std::string& agent) {
        update_agent_tier(rooms, room, agent, {.access = RoomAccessTier::observe});
      },
      [&](Rooms& rooms, const std::string& room, const std::string&) {
        mount_agent(rooms, room, cat, {});
      }};
  for (const End& end : ends) {
    RoomDevice ann, bob;
    const std::string room = ann.found("Garden");
    bob.join(ann, room, "Bob");
    mount_agent(ann.rooms, room, cat, {});
    const std::string agent = ann.id().substr(0, 8) + ":Cat";
    for (const char* question : {"Mouse?", "Bird?"}) {
      post_message(bob.rooms, room,
                   {.body_markdown = question, .mentions = {{.room_agent_id = agent}}}, true);
    }
    ann.hear(bob, room);
    // Leaves one job running and one pending, so that each way is tried on both.
    const auto begun = claim_mention(ann.rooms, room, true);  // the other one waits
    ASSERT_TRUE(begun);
    end(ann.rooms, room, agent);
    // The worker still holds its lease but must not get its answer through.
    EXPECT_NE(failure_of([&] { commit_mention_reply(ann.rooms, *begun, "Yes", "Cat"); }), "");
    bob.hear(ann, room);
    const std::string stopped = "My owner has stopped this answer.";
    // The notice comes twice, once for each question, and "Yes" doesn't appear.
    EXPECT_THAT(said_in(bob, room), ElementsAre("Mouse?", "Bird?", stopped, stopped));
  }
}

// Somebody asks while he is away, and meanwhile the room gets other keys.
TEST(MentionJobs, OutliveTheKeysOfTheRoom) {
  // All four combinations, because each leads to another choice of the epoch for the answer.
  for (const auto& [somebody_comes, somebody_goes] :
       {std::pair(false, false), {true, false}, {false, true}, {true, true}}) {
    RoomDevice ann, bob, eve, carl;
    const std::string room = ann.found("Garden");
    bob.join(ann, room, "Bob");
    eve.join(ann, room, "Eve");
    const auto mount = [&](RoomDevice& owner, const char* name) {
      mount_agent(
          owner.rooms, room,
          {.assistant_id = name, .display_name = name, .access_tier = RoomAccessTier::read_only},
          {});
      return owner.id().substr(0, 8) + ":" + name;
    };
    const std::string cat = mount(ann, "Cat");
    mount(bob, "Dog");
    // Bob asks in the first epoch, and Ann doesn't hear it until the room has changed below.
    post_message(bob.rooms, room, {.body_markdown = "Mouse?", .mentions = {{.room_agent_id = cat}}},
                 true);
    // Carl comes without the history, and so with a new key. Eve's removal brings one as well, so
    // the room may be up to two epochs further than the question.
    if (somebody_comes) carl.join(ann, room, "Carl", false);
    if (somebody_goes) remove_member(ann.rooms, room, eve.id());
    ann.hear(bob, room);
    // The news of Dog is sealed with the old key too and must still count when Ann hears it late.
    EXPECT_THAT(describe(ann, room), HasSubstr("Bob member with Dog"));

    const auto question = claim_mention(ann.rooms, room, true);
    ASSERT_TRUE(question);
    // New keys alone don't end a lease, so this must not throw.
    renew_lease(ann.rooms, *question);
    commit_mention_reply(ann.rooms, *question, "Purr", "Cat");
    bob.hear(ann, room);
    if (somebody_comes) carl.hear(ann, room);
    if (!somebody_goes) eve.hear(ann, room);
    // With Carl alone there is no removal for the one new key, and the answer goes out in the old
    // epoch. With Eve's removal alone 1 equals 1, and the new epoch fits. With both it is 1
    // against 2, neither key fits, and Bob is asked to try again.
    const char* answer = somebody_comes && somebody_goes ? "ask me again" : "Purr";
    EXPECT_THAT(said_in(bob, room), ElementsAre("Mouse?", HasSubstr(answer)));
    // Carl doesn't know the question, and Eve isn't to know the answer.
    const std::uint64_t epoch = ann.rooms.read(room, pending_broadcasts).back().epoch;
    const auto can_read = [&](RoomDevice& device) {
      return device.rooms.read(room, [&](RoomJournal& it) { return it.find_epoch_key(epoch); })
          .has_value();
    };
    EXPECT_EQ(can_read(eve), !somebody_goes);
    // Carl can read the last event if Eve was removed as well, for then it is the request to ask
    // again, which says nothing of the question.
    if (somebody_comes) EXPECT_EQ(can_read(carl), somebody_goes);
  }
}

// Whoever comes back has his agents still, and the others see them.
TEST_F(RoomMembers, BringTheirAgentsBack) {
  mount_agent(bob.rooms, room, {.assistant_id = "dog", .display_name = "Dog"}, {});
  ann.hear(bob, room);
  // The first time Bob leaves by himself, the second time Ann has removed him before. His agent
  // must vanish and return in both cases.
  for (const bool is_removed : {false, true}) {
    if (is_removed) remove_member(ann.rooms, room, bob.id());
    leave_room(bob.rooms, room);
    // Ann must see the agent go before he returns, or the check at the end would prove nothing.
    ann.hear(bob, room);
    EXPECT_THAT(describe(ann, room), testing::Not(HasSubstr("Dog")));
    bob.join(ann, room, "Bob");
    ann.hear(bob, room);
    EXPECT_THAT(describe(ann, room), HasSubstr("Bob member with Dog"));
  }
}

// They hear that they had to go, and that they are back, only after their keys have come.
TEST_F(RoomMembers, MaySpeakAsSoonAsTheyAreBack) {
  remove_member(ann.rooms, room, eve.id());
  // Kept back, to be given to Eve when she is already a member again.
  const SignedRoomEnvelope removal = ann.rooms.read(room, pending_broadcasts).back();
  leave_room(eve.rooms, room);
  prepare_join(eve.rooms, create_invite(ann.rooms, room, 60, true, {}).encode_uri(), "Eve");
  admit(ann.rooms, room, eve.rooms.read(room, pending_join).value());
  // Eve gets her keys before she has heard of her removal or of her return.
  for (const KeyEnvelope& it : ann.rooms.read(room, pending_key_deliveries)) {
    if (it.recipient_device_id == eve.id()) apply_key_envelope(eve.rooms, room, it);
  }
  const auto speak = [&] {
    return failure_of([&] { post_message(eve.rooms, room, {.body_markdown = "Hello"}, true); });
  };
  // This removal is older than her new membership and must not silence her.
  ingest_envelope(eve.rooms, room, removal, true);
  EXPECT_EQ(speak(), "");
  // The next time it counts.
  remove_member(ann.rooms, room, eve.id());
  // Eve gets the new key without being admitted, so that she can read her second removal. There is
  // no snapshot with it that would make her a member again, and this time she must stay silent.
  apply_key_envelope(eve.rooms, room, ann.rooms.read(room, [&](RoomJournal& it) {
    return seal_key_envelope(
        it.identity, eve.id(), eve.rooms.identity.x25519_public_b64u(),
        {.room_id = room, .current_epoch = it.meta().current_epoch, .keys = it.epoch_keys()});
  }));
  ingest_envelope(eve.rooms, room, ann.rooms.read(room, pending_broadcasts).back(), true);
  EXPECT_THAT(speak(), HasSubstr("inactive membership"));
}

// The description is set before either of them comes, and the removal then changes the key. Carl
// gets the history and Dora doesn't, but both must know the description.
TEST_F(RoomMembers, LearnWhatTheRoomIsAbout) {
  RoomDevice carl, dora;
  rename_room(ann.rooms, room, "Garden", "All about roses");
  remove_member(ann.rooms, room, eve.id());
  carl.join(ann, room, "Carl");
  dora.join(ann, room, "Dora", false);
  for (RoomDevice* device : {&carl, &dora}) {
    EXPECT_EQ(device->rooms.read(room, room_summary).meta.description, "All about roses");
  }
}

// Who has come without the history has no right to the keys of what was said before.
TEST_F(RoomMembers, MissOnlyKeysThatTheyShouldHave) {
  RoomDevice dora;
  post_message(ann.rooms, room, {.body_markdown = "before"}, true);
  const SignedRoomEnvelope before = ann.rooms.read(room, pending_broadcasts).back();
  dora.join(ann, room, "Dora", false);
  post_message(ann.rooms, room, {.body_markdown = "after"}, true);
  const SignedRoomEnvelope after = ann.rooms.read(room, pending_broadcasts).back();
  // Dora can read neither kind of gap from the outside: the event is closed to her by right, so it
  // isn't reported as a lack. Her coming brought a new key that Bob should have but hasn't got
  // yet, so for him it is one.
  EXPECT_FALSE(ingest_envelope(dora.rooms, room, before, true).lacks_key);
  EXPECT_TRUE(ingest_envelope(bob.rooms, room, after, true).lacks_key);
}

TEST_F(RoomMembers, ReadWhatSomebodySaidWhoWasRemovedTwice) {
  RoomDevice dora;
  const auto say = [&](const char* text) {
    post_message(bob.rooms, room, {.body_markdown = text}, true);
    ann.hear(bob, room);
  };
  // Said in Bob's first membership, and "two" in his second. By the time Dora comes he is gone
  // again, and both must still count as said by a member.
  say("one");
  remove_member(ann.rooms, room, bob.id());
  leave_room(bob.rooms, room);
  bob.join(ann, room, "Bob");
  say("two");
  remove_member(ann.rooms, room, bob.id());
  // One more removal, so that the room has moved on again since Bob's last one.
  remove_member(ann.rooms, room, eve.id());
  dora.join(ann, room, "Dora");
  EXPECT_THAT(said_in(dora, room), ElementsAre("one", "two"));
}

// The others have events of Bob that he doesn't know any more, and has given their numbers away.
TEST_F(RoomMembers, AreHeardAfterABackupWasRestored) {
  const TemporaryDirectory backup;
  // The copy is made before Bob says anything more, so the restored device knows nothing of "one"
  // and "two".
  std::filesystem::copy(bob.files / "collab", backup / "collab",
                        std::filesystem::copy_options::recursive);
  for (const char* text : {"one", "two"})
    post_message(bob.rooms, room, {.body_markdown = text}, true);
  ann.hear(bob, room);
  Rooms restored(backup / "collab");
  // The restored device counts on from the state of the backup, and so gives these messages
  // numbers that Ann already knows from "one" and "two".
  for (const char* text : {"three", "four", "five"}) {
    post_message(restored, room, {.body_markdown = text}, true);
  }
  // With this vector Ann finds the events that the restored device lacks, although it has used
  // their numbers itself.
  const SyncVector theirs = restored.read(room, vector_for_others);
  const auto missing = ann.rooms.read(
      room, [&](RoomJournal& it) { return missing_envelopes(it, theirs, 1024 * 1024, {}); });
  for (const auto& it : missing.envelopes) ingest_envelope(restored, room, it, true);
  // Sent after the gap is filled. Ann must accept them all, despite the numbers that were used
  // twice.
  for (const auto& it : restored.read(room, pending_broadcasts)) {
    EXPECT_EQ(failure_of([&] { ingest_envelope(ann.rooms, room, it, true); }), "");
  }
  EXPECT_THAT(said_in(ann, room), ElementsAre("one", "two", "three", "four", "five"));
  // Equal vectors mean that neither side believes that it still lacks something of the other.
  EXPECT_EQ(restored.read(room, sync_vector), ann.rooms.read(room, sync_vector));
}

// Also those of a room whose addresses nobody has looked at.
TEST(Invites, NameOnlyRelaysThatOthersCanReach) {
  RoomDevice ann;
  const auto create = [&](const std::string& url) {
    return create_room(ann.rooms, {.name = "Garden", .relay_urls = {url}});
  };
  // An address without a scheme is refused, and the error names it so that one can see which it
  // was.
  EXPECT_THAT(failure_of([&] { create("127.0.0.1:8080"); }), HasSubstr("127.0.0.1:8080"));
  // Blanks and line breaks around an address are dropped rather than refused, as the invitation
  // below shows.
  const std::string room = create(" wss://relay.example/\n").meta.room_id;
  EXPECT_THAT(failure_of([&] { persist_relay_url(ann.rooms, room, "relay.example"); }),
              HasSubstr("relay.example"));
  const auto invited_to = [&] { return create_invite(ann.rooms, room, 60, true, {}).relay_urls; };
  EXPECT_THAT(invited_to(), ElementsAre("wss://relay.example/"));
  // Saves the addresses directly, past the checks of create_room and persist_relay_url, so that
  // create_invite has to sort them out itself.
  ann.rooms.in(room, [](RoomJournal& it) {
    RoomMetaRecord meta = it.meta();
    meta.relay_urls = {"127.0.0.1:8080"};
    for (char c = '0'; c <= '9'; ++c)
      meta.relay_urls.push_back("wss://" + std::string(1, c) + "/ ");
    it.save(meta);
  });
  EXPECT_EQ(invited_to().size(), 8U);
  EXPECT_EQ(invited_to().front(), "wss://0/");
}

TEST(MentionJobs, EndWithTheRightToAnswer) {
  RoomDevice ann, bob;
  const std::string room = ann.found("Garden");
  bob.join(ann, room, "Bob");
  const auto mount = [&](RoomAccessTier tier) {
    mount_agent(ann.rooms, room,
                {.assistant_id = "cat",
                 .display_name = "Cat",
                 .access_tier = tier,
                 .offline_access_tier = RoomAccessTier::observe},
                {});
  };
  mount(RoomAccessTier::read_only);
  const std::string cat = ann.id().substr(0, 8) + ":cat";
  const auto ask = [&](const std::string& text) {
    post_message(bob.rooms, room, {.body_markdown = text, .mentions = {{.room_agent_id = cat}}},
                 true);
    ann.hear(bob, room);
  };
  ask("one");
  ask("two");
  EXPECT_FALSE(claim_mention(ann.rooms, room, false));  // its owner has to be there
  const auto one = claim_mention(ann.rooms, room, true);
  const auto two = claim_mention(ann.rooms, room, true);
  ASSERT_TRUE(one && two);
  // The jobs come in the order of the questions, even when both were asked within the same second.
  EXPECT_EQ(one->mention.body_markdown + two->mention.body_markdown, "onetwo");
  // Both jobs are running with leases that haven't ended, so there is nothing left to claim.
  EXPECT_FALSE(claim_mention(ann.rooms, room, true));

  // Whoever has it longer than his lease has lost it to the next one.
  ann.rooms.in(room, [&](RoomJournal& it) {
    // Puts the end of the lease far into the past instead of waiting for it.
    it.database.run("UPDATE mention_jobs SET lease_until = 1 WHERE claim = ?", one->claim);
  });
  const auto again = claim_mention(ann.rooms, room, true);
  ASSERT_TRUE(again);
  const auto answer = [&](const MentionLease& lease) {
    return failure_of([&] { commit_mention_reply(ann.rooms, lease, "Purr", "Cat"); });
  };
  // The first worker has lost its claim to the second. That one can answer once, and then its job
  // is no longer running, so another try fails as well.
  EXPECT_THAT(answer(*one), HasSubstr("revoked before reply commit"));
  EXPECT_EQ(answer(*again), "");
  EXPECT_THAT(answer(*again), HasSubstr("revoked before reply commit"));

  renew_lease(ann.rooms, *two);
  // The same lease, but as if its work had begun without the owner. Then the offline tier counts,
  // which is observe, and that isn't enough to answer.
  MentionLease alone = *two;
  alone.owner_online = false;
  EXPECT_THAT(failure_of([&] { renew_lease(ann.rooms, alone); }), HasSubstr("stale"));
  mount(RoomAccessTier::read_only);  // the same terms, but they were given anew
  EXPECT_THAT(failure_of([&] { renew_lease(ann.rooms, *two); }), HasSubstr("stale"));

  ask("three");
  const auto three = claim_mention(ann.rooms, room, true);
  ASSERT_TRUE(three);
  // This time the agent keeps its right, but the one who asked has lost his place in the room,
  // which ends the lease too.
  remove_member(ann.rooms, room, bob.id());
  EXPECT_THAT(answer(*three), HasSubstr("revoked before reply commit"));
}

}  // namespace
}  // namespace brask
