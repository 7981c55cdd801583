// RoomRelayFrame: what a device and the relay of a room say to each other, as far as a device reads
// it, and DirectSignalKind: what one member says to another through it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/json/record.h"
#include "rooms/protocol/invite.h"
#include "rooms/protocol/key_envelope.h"
#include "rooms/protocol/room_clock.h"
#include "rooms/protocol/room_envelope.h"

namespace brask {

// What a device tells of itself when it comes to a room.
struct PresencePayload {
  std::string host_kind;
  std::vector<std::string> capabilities;
  std::string display_name;
  std::vector<MountedAgentInfo> mounted_agents;
  // A number of its own: nothing in this record ties it to the size of mounted_agents, so whoever
  // fills in one has to set the other too.
  std::uint64_t mounted_agent_count = 0;

  static void fields(auto& f, auto& it) {
    f("hostKind", it.host_kind);
    f("capabilities", it.capabilities);
    // An empty name is left out of the text, as is an empty list of agents below, so a reader
    // can't tell empty from not given.
    f("displayName", it.display_name, omit_if(it.display_name.empty()));
    f("mountedAgents", it.mounted_agents, omit_if(it.mounted_agents.empty()));
    f("mountedAgentCount", it.mounted_agent_count);
  }
};
// What another device tells of itself, as it came. Nothing when this version can't read it: a newer
// one may say more, and is there all the same.
std::optional<Json> readable_presence(std::optional<Json> payload);

// One device in the list that Subscribed brings and that RoomConnectionSnapshot shows. The payload
// stays raw Json, so that an entry can be read even if its payload has a shape that
// PresencePayload doesn't know.
struct PeerPresence {
  std::string device_id;
  bool online = false;
  std::optional<Json> payload;

  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id, required);
    f("online", it.online, required);
    f("payload", it.payload);
  }
};

namespace room_signal {

struct AskToJoin {
  // This text goes over the wire and tells the alternatives of DirectSignalKind apart. The struct
  // can be renamed freely, but another tag would cut off devices that use this one.
  static constexpr std::string_view tag = "join_request";
  JoinRequest request;
  static void fields(auto& f, auto& it) { f("request", it.request, required); }
};
struct Keys {
  static constexpr std::string_view tag = "key_envelope";
  KeyEnvelope envelope;
  static void fields(auto& f, auto& it) { f("envelope", it.envelope, required); }
};
// Only the epoch is marked as required. Code that relies on the digest or on sig has to test first
// whether they are there.
struct KeysArrived {
  static constexpr std::string_view tag = "key_envelope_ack";
  std::uint64_t epoch = 0;
  std::optional<std::string> envelope_digest;
  std::vector<std::uint64_t> acked_epochs;
  std::optional<std::string> sig;
  // The keys inside the signals are written with underscores, unlike the camel case of the frames
  // around them. Both spellings are part of the wire format and can't be made alike on one side
  // alone.
  static void fields(auto& f, auto& it) {
    f("epoch", it.epoch, required);
    f("envelope_digest", it.envelope_digest);
    f("acked_epochs", it.acked_epochs, omit_if(it.acked_epochs.empty()));
    f("sig", it.sig);
  }
};
// current_epoch is marked as required, so that a zero is stated and not left to a default, while
// an empty have_epochs goes unsaid.
struct AskForKeys {
  static constexpr std::string_view tag = "key_sync_request";
  std::uint64_t current_epoch = 0;
  std::vector<std::uint64_t> have_epochs;
  static void fields(auto& f, auto& it) {
    f("current_epoch", it.current_epoch, required);
    f("have_epochs", it.have_epochs, omit_if(it.have_epochs.empty()));
  }
};
// With the asker's vector, SyncVector::is_missing tells which events he still needs. If a sender's
// cursor is 5 and 8 is in receivedAbove, then 6 and 7 are missing and 8 isn't.
struct AskForEvents {
  static constexpr std::string_view tag = "sync_vector_request";
  SyncVector vector;
  std::optional<std::uint64_t> max_bytes;
  std::optional<std::string> cursor;
  static void fields(auto& f, auto& it) {
    f("vector", it.vector, required);
    f("max_bytes", it.max_bytes);
    f("cursor", it.cursor);
  }
};
// Each envelope has its own sender's signature, so a device can pass on events of others. They are
// verified against sender_device_id in the envelope, not against the device that sent the batch.
struct Events {
  static constexpr std::string_view tag = "sync_vector_batch";
  std::vector<SignedRoomEnvelope> envelopes;
  std::optional<std::string> batch_id;
  bool has_more = false;
  std::optional<std::string> next_cursor;
  static void fields(auto& f, auto& it) {
    f("envelopes", it.envelopes, required);
    f("batch_id", it.batch_id);
    f("has_more", it.has_more);
    f("next_cursor", it.next_cursor);
  }
};

}  // namespace room_signal

// Holds one of these signals, told apart in JSON by the key "signal". A new kind needs an entry in
// this list and a tag that no other entry has.
struct DirectSignalKind
    : Tagged<"signal", room_signal::AskToJoin, room_signal::Keys, room_signal::KeysArrived,
             room_signal::AskForKeys, room_signal::AskForEvents, room_signal::Events> {
  using Tagged::Tagged;
};

enum class RoomRelayErrorCode {
  bad_request,
  auth_failed,
  room_auth_failed,
  not_subscribed,
  invalid_frame,
  frame_too_large,
  peer_offline,
  rate_limited,
  quota_exceeded
};
// One word for each code, in the order of the enum: peer_offline has the value 6 and is the
// seventh word. A code added in the middle needs its word at the same place here, or the codes
// behind it get wrong names.
constexpr auto words(RoomRelayErrorCode) {
  return std::array{"bad_request",    "auth_failed",   "room_auth_failed",
                    "not_subscribed", "invalid_frame", "frame_too_large",
                    "peer_offline",   "rate_limited",  "quota_exceeded"};
}

namespace room_frame {

struct Challenge {
  static constexpr std::string_view tag = "challenge";
  std::string challenge;
  static void fields(auto& f, auto& it) { f("challenge", it.challenge, required); }
};
// As a device's id is its public key, the id and the signature are enough to check the answer to
// the challenge; no key has to be sent along.
struct Auth {
  static constexpr std::string_view tag = "auth";
  std::string device_id;
  std::string sig;
  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id, required);
    f("sig", it.sig, required);
  }
};
struct Ready {
  static constexpr std::string_view tag = "ready";
  std::string relay_generation;
  // Not marked as required, here or in Subscribed, so code that compares generations has to reckon
  // with an empty text.
  static void fields(auto& f, auto& it) { f("relayGeneration", it.relay_generation); }
};
struct Subscribe {
  static constexpr std::string_view tag = "subscribe";
  std::string room_id;
  std::string room_auth_tag;
  // Belongs to the numbers in RoomEvent::spool_seq, not to the sender_seq of an envelope. Absent
  // isn't the same as 0.
  std::optional<std::uint64_t> since_spool_seq;
  std::optional<PresencePayload> presence;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("roomAuthTag", it.room_auth_tag, required);
    f("sinceSpoolSeq", it.since_spool_seq);
    f("presence", it.presence);
  }
};
struct Subscribed {
  static constexpr std::string_view tag = "subscribed";
  std::string relay_generation;
  std::vector<PeerPresence> online_peers;
  static void fields(auto& f, auto& it) {
    f("relayGeneration", it.relay_generation);
    // Required even when nobody is there: an empty room is stated as an empty list.
    f("onlinePeers", it.online_peers, required);
  }
};
// Carries what AuthRotation holds, with both the tag that is valid so far and the one to come.
// admin_sig has room for the result of sign_room_auth_rotation, and may be absent as far as this
// record is concerned.
struct RotateRoomAuthTag {
  static constexpr std::string_view tag = "rotate_room_auth_tag";
  std::string room_id;
  std::string current_auth_tag;
  std::string new_auth_tag;
  std::uint64_t rotation_seq = 0;
  std::optional<std::string> admin_sig;
  std::vector<std::string> revoked_device_ids;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("currentAuthTag", it.current_auth_tag, required);
    f("newAuthTag", it.new_auth_tag, required);
    f("rotationSeq", it.rotation_seq);
    f("adminSig", it.admin_sig);
    f("revokedDeviceIds", it.revoked_device_ids, omit_if(it.revoked_device_ids.empty()));
  }
};
// Names the new tag and the number of the rotation, but neither the old tag nor the devices that
// were shut out.
struct RoomAuthRotated {
  static constexpr std::string_view tag = "room_auth_rotated";
  std::string room_id;
  std::string new_auth_tag;
  std::uint64_t rotation_seq = 0;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("newAuthTag", it.new_auth_tag, required);
    f("rotationSeq", it.rotation_seq);
  }
};
struct RoomEvent {
  static constexpr std::string_view tag = "room_event";
  std::string room_id;
  // Stands beside the envelope and outside of what its sender has signed, so
  // verify_envelope_signature says nothing about it.
  std::optional<std::uint64_t> spool_seq;
  SignedRoomEnvelope envelope;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("spoolSeq", it.spool_seq);
    f("envelope", it.envelope, required);
  }
};
struct DirectSignal {
  static constexpr std::string_view tag = "direct_signal";
  std::string room_id;
  // Neither id is marked as required, so one struct can serve for signals in both directions. Code
  // that needs one of them has to test for it.
  std::optional<std::string> target_device_id;
  std::optional<std::string> from_device_id;
  DirectSignalKind payload;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("targetDeviceId", it.target_device_id);
    f("fromDeviceId", it.from_device_id);
    f("payload", it.payload, required);
  }
};
struct Presence {
  static constexpr std::string_view tag = "presence";
  std::string room_id;
  std::string device_id;
  bool online = false;
  // Raw Json, so that the frame is read whole even if the payload isn't understood.
  // readable_presence then sorts out what can't be used.
  std::optional<Json> payload;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("deviceId", it.device_id, required);
    f("online", it.online, required);
    f("payload", it.payload);
  }
};
// The tag says it all. No room is named, so the receiver has to know from the connection which one
// is meant.
struct ResyncRequired {
  static constexpr std::string_view tag = "resync_required";
  static void fields(auto&, auto&) {}
};
struct Error {
  static constexpr std::string_view tag = "error";
  // Without a value given, this is the first code of the enum, bad_request.
  RoomRelayErrorCode code{};
  std::string message;
  static void fields(auto& f, auto& it) {
    f("code", it.code, required);
    f("message", it.message, required);
  }
};

}  // namespace room_frame

// One frame at a time, told apart by the key "t". Frames of both directions share this list, so
// that a frame could be read doesn't mean that it was due from the other side. The envelope in a
// RoomEvent has a "t" of its own, one level further in.
struct RoomRelayFrame
    : Tagged<"t", room_frame::Challenge, room_frame::Auth, room_frame::Ready, room_frame::Subscribe,
             room_frame::Subscribed, room_frame::RotateRoomAuthTag, room_frame::RoomAuthRotated,
             room_frame::RoomEvent, room_frame::DirectSignal, room_frame::Presence,
             room_frame::ResyncRequired, room_frame::Error> {
  using Tagged::Tagged;
};

}  // namespace brask
