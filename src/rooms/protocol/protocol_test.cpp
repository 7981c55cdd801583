/*
 * Pins down the formats and rules that devices must share to understand each other. Fixed
 * envelopes, made elsewhere from known seeds, are opened to show that the byte layouts agree, and
 * then damaged to show that it is noticed. An invitation is taken through its whole course, from
 * signing to the joiner's proof. The rest covers presence that cannot be read, the order of
 * timestamps, and the record of which events have arrived. Times are passed in as numbers where
 * the result depends on them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "base/failure_of.h"
#include "base/json/record_code.h"
#include "rooms/protocol/invite.h"
#include "rooms/protocol/key_envelope.h"
#include "rooms/protocol/relay_frames.h"
#include "rooms/protocol/room_clock.h"
#include "rooms/protocol/room_envelope.h"
#include "rooms/protocol/room_ids.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Repeats two hex digits 32 times, so "01" becomes a seed of 32 bytes that are all 1. The same
// arguments give the same device in every run, which the fixed envelopes below rely on.
IdentityKeyPair identity(const char* ed25519_byte, const char* x25519_byte) {
  IdentityKeySeeds seeds;
  for (int at = 0; at < 32; ++at) {
    seeds.ed25519_seed_hex += ed25519_byte;
    seeds.x25519_seed_hex += x25519_byte;
  }
  return IdentityKeyPair::from_seed_hex(seeds);
}

// Made with the Python package "cryptography", by the device with the seeds 01… and 02….
constexpr const char* kEnvelope =
    R"({"t":"room_event","roomId":"garden-1","epoch":3,"eventId":"event-1","senderDeviceId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","senderSeq":7,"hlc":"1700000000000:000a:iojj3XQJ","prevHeads":["a","bc"],"nonce":"BgYGBgYGBgYGBgYG","ciphertext":"4ZkJEjHsj2z1CIHGd0POlrKh6-CNgeDJ4epudC05n1mMjcnDDQZXGxKs-dBngKiQYBkO-VUL_vwx4SWa6jZtocAdnpEimnrqQPceLYSMSeiybRJx74136m7pGJ_vVYviKMdzyfc","sig":"D8rGDbxYdg9znHDGHQY18wSmGDWsLuo-lghQyXJZbajY9NRfFuav31vdOJMbfVUo0nVnERJZueH2v5PSKJhPCQ"})";
constexpr const char* kKeys =
    R"({"roomId":"garden-1","epoch":3,"senderDeviceId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","senderX25519":"zo060cy2M-x7cMF4FKXHbs0CloUFDTRHRboFhw5YfVk","recipientDeviceId":"7UkoxijRwsbq6QM4kFmVYSlZJzpcY_k2NsFGFKyHN9E","nonce":"BgYGBgYGBgYGBgYG","ciphertext":"T9wQfxQEf4uQwJvlu9bB_V8sRc18Du7zcXrKh3THBf6YaPXw5Gks-VMhR9aWUD137Rta-EHahwsFXAVXUZCKPiAVdHFV7GSHLyc_bcSlataHTcXAg0v5D9coeZr4jKZU7vzRqREEYGDM62f_kQhIrpE7dQnp3zPH9a82KeOmJJbC1NeVCe_DeTDk8DbjsL0mqcpJZh1Zmw7h","sig":"YvLlcm8XtB5Ib2hF4m0D314qg0kmVcZuJleNchzzxpEXmNWOtVTOHvdR2AHUD8Gf0CfxJ4j3yPIDRNTCwc5OCQ"})";

TEST(RoomProtocol, ReadsWhatOthersHaveSealed) {
  const WrappedRoomKeys keys =
      open_key_envelope(identity("03", "04"), parse_record<KeyEnvelope>(kKeys));
  ASSERT_EQ(keys.keys.size(), 1U);
  const auto envelope = parse_record<SignedRoomEnvelope>(kEnvelope);
  const auto message = open_room_event(std::string(32, '\5'), envelope).as<ChatMessagePayload>();
  ASSERT_TRUE(message);
  EXPECT_EQ(message->body_markdown, "Wasser für Rosen");
  EXPECT_EQ(keys.keys[0].key_b64u, "BQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQU");
  // Not even its sender can read the keys again.
  EXPECT_THAT(
      failure_of([] { open_key_envelope(identity("01", "02"), parse_record<KeyEnvelope>(kKeys)); }),
      HasSubstr("AEAD decryption failed"));
}

TEST(RoomProtocol, NoticesEveryChange) {
  // Each entry spoils one field. A field added to the signed bytes needs an entry of its own here,
  // or nothing shows that it is covered.
  const std::vector<std::function<void(SignedRoomEnvelope&)>> changes{
      [](auto& it) { it.t = "room_event_2"; },
      [](auto& it) { it.room_id = "garden-2"; },
      [](auto& it) { ++it.epoch; },
      [](auto& it) { it.event_id = "event-2"; },
      [](auto& it) { it.sender_device_id = identity("03", "04").device_id(); },
      [](auto& it) { ++it.sender_seq; },
      [](auto& it) { it.hlc = "1700000000001:000a:iojj3XQJ"; },
      [](auto& it) {
        // The original is "a", "bc", which joins to the same letters. This is only noticed if the
        // signed bytes keep the borders between the texts.
        it.prev_heads = {"ab", "c"};
      },
      [](auto& it) { it.prev_heads.assign(33, "a"); },
      [](auto& it) { it.nonce[0] = 'C'; },
      [](auto& it) { it.ciphertext[0] = '5'; },
      [](auto& it) { it.sig[0] = 'E'; }};
  for (std::size_t at = 0; at < changes.size(); ++at) {
    // Parsed afresh each time, so that one change cannot hide behind the one before.
    auto envelope = parse_record<SignedRoomEnvelope>(kEnvelope);
    changes[at](envelope);
    // Any failure will do, whether from a check of the field or from the signature. The index
    // tells which change slipped through.
    EXPECT_THAT(failure_of([&] { verify_envelope_signature(envelope); }), Not(IsEmpty())) << at;
  }
}

TEST(RoomProtocol, LetsNobodyInWithoutTheSecretOfHisInvitation) {
  const IdentityKeyPair founder = identity("01", "02"), joiner = identity("03", "04");
  const CollabInviteToken token =
      CollabInviteToken::create_signed(founder,
                                       {.room_id = "garden-1",
                                        .room_name = "Garden",
                                        .relay_urls = {"wss://relay.example/room"},
                                        .expires_at = 1000},
                                       std::string(32, '\5'));
  const CollabInviteToken read = CollabInviteToken::decode_uri(token.encode_uri());
  // Exactly the expiry time, which is still allowed; one second later is not.
  read.verify(1000);
  EXPECT_THAT(failure_of([&] { read.verify(1001); }), HasSubstr("expired"));
  CollabInviteToken changed = read;
  // A well-formed URL, so it passes the check of the relays and only the signature can object.
  changed.relay_urls = {"wss://other.example/room"};
  EXPECT_THAT(failure_of([&] { changed.verify(1000); }), HasSubstr("signature"));

  const JoinRequest request = JoinRequest::create_signed(joiner, read, "Bob");
  request.verify();
  // The token holds the secret as base64url, but proves() wants the raw bytes.
  EXPECT_TRUE(request.proves(b64u_decode(token.invite_secret)));
  EXPECT_FALSE(request.proves(std::string(32, 'A')));
  JoinRequest stolen = request;
  // The founder's id is a valid one, so the request gets as far as the signature, which was made
  // with the joiner's key and does not fit.
  stolen.joiner_device_id = founder.device_id();
  EXPECT_THAT(failure_of([&] { stolen.verify(); }), HasSubstr("signature"));
}

// A newer version may say more of itself, and in other words.
TEST(RelayFrames, ShowWhoIsThereWhateverHeSaysOfHimself) {
  // A missing name, a status that is not in AgentStatus, and two values that are not objects. None
  // of them may spoil the frame or the peer listed after it.
  for (const char* payload :
       {R"({"displayName":null})", R"({"mountedAgents":[{"status":"sleeping"}]})", "7", "null"}) {
    const auto frame = parse_record<RoomRelayFrame>(
        R"({"t":"subscribed","roomId":"garden","latestSpoolSeq":1,"onlinePeers":[)"
        R"({"deviceId":"bob","online":true,"payload":)" +
        std::string(payload) +
        R"(},{"deviceId":"eve","online":true,"payload":{"hostKind":"daemon"}}]})");
    const auto* subscribed = frame.as<room_frame::Subscribed>();
    ASSERT_TRUE(subscribed);
    const auto& peers = subscribed->online_peers;
    // Bob is still listed as a peer; only what he says of himself is unreadable.
    EXPECT_FALSE(readable_presence(peers.at(0).payload)) << payload;
    EXPECT_EQ(readable_presence(peers.at(1).payload), peers.at(1).payload);
  }
}

TEST(HlcTimestamp, OrdersEventsWhateverTheClockDoes) {
  using Time = HlcTimestamp;
  // Returns the text, since its order is what counts below. Only the first eight characters of the
  // device id end up in it.
  const auto next = [](std::optional<Time> latest, std::uint64_t now) {
    return Time::next(latest, now, "Qm9x-7_abcdef").text();
  };
  EXPECT_EQ(next({}, 1'700'000'000'123), "1700000000123:0000:Qm9x-7_a");
  // The clock has not moved since the latest event, so the counter goes from 9 to 10, which is
  // 000a in hex.
  EXPECT_EQ(next(Time{1'700'000'000'123, 9, "z"}, 1'700'000'000'123),
            "1700000000123:000a:Qm9x-7_a");
  // The clock has fallen far behind. The latest time is kept and the counter goes on, so the new
  // event still sorts after the old one.
  EXPECT_EQ(next(Time{1'700'000'000'123, 9, "z"}, 5), "1700000000123:000a:Qm9x-7_a");
  // The counter is at its highest here. However that is resolved, the result has to sort, as text,
  // before whatever follows the next millisecond.
  EXPECT_LT(next(Time{1'700'000'000'123, 0xFFFF, "z"}, 5),
            next(Time{1'700'000'000'124, 0, "z"}, 5));

  // Signs, capitals and odd padding are accepted, but written back in one form: 13 decimal digits,
  // then four hex digits. What follows the second colon is kept whole, even with a colon in it.
  for (const char* text : {"+1:+A:x:y", "001:000a:x:y"}) {
    EXPECT_EQ(Time::parse(text).text(), "0000000000001:000a:x:y") << text;
  }
  // Among these are a counter one above FFFF and a time of 2 to the 64th, one more than 64 bits
  // can hold.
  for (const char* text : {"", "1:2", "1:2:", ":2:x", "-1:2:x", "1:10000:x", "1:g:x",
                           "18446744073709551616:0:x", "+:0:x"}) {
    EXPECT_EQ(failure_of([&] { Time::parse(text); }),
              "Invalid HLC timestamp: " + std::string(text));
  }
}

TEST(SyncVector, KnowsWhatIsMissing) {
  SyncVector vector;
  // 1 and 2 move the cursor to 2. With 3 absent, 4, 5, 6 and 9 wait above it in order, the second
  // 4 is not listed twice, and 0 changes nothing.
  for (const std::uint64_t seq : {1, 2, 4, 6, 5, 4, 9, 0}) vector.observe("ann", seq);
  EXPECT_EQ(write_record(vector), R"({"cursors":{"ann":2},"receivedAbove":{"ann":[4,5,6,9]}})");
  std::vector<std::uint64_t> missing;
  for (std::uint64_t seq = 0; seq < 11; ++seq) {
    if (vector.is_missing("ann", seq)) missing.push_back(seq);
  }
  // 10 is missing too, although nothing that high has been seen, while 0 is not.
  EXPECT_EQ(missing, (std::vector<std::uint64_t>{3, 7, 8, 10}));
  // Fills the gap, so the cursor runs on through 4, 5 and 6. It stops there because 7 is absent,
  // and 9 keeps waiting.
  vector.observe("ann", 3);
  EXPECT_EQ(write_record(vector), R"({"cursors":{"ann":6},"receivedAbove":{"ann":[9]}})");
  EXPECT_TRUE(vector.is_missing("bob", 1));
}

}  // namespace
}  // namespace brask
