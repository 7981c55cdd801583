// KeyEnvelope: the keys of a room for one of its members, whom nobody can read them before.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/devices/device_identity.h"
#include "base/json/record.h"
#include "rooms/protocol/canonical_bytes.h"
#include "rooms/protocol/event_payloads.h"

namespace brask {

struct KeyEnvelope {
  std::string room_id;
  std::uint64_t epoch = 0;
  std::string sender_device_id;
  std::string sender_x25519;
  std::string recipient_device_id;
  std::string nonce;
  std::string ciphertext;
  std::string sig;

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("epoch", it.epoch, required);
    f("senderDeviceId", it.sender_device_id, required);
    f("senderX25519", it.sender_x25519, required);
    f("recipientDeviceId", it.recipient_device_id, required);
    f("nonce", it.nonce, required);
    f("ciphertext", it.ciphertext, required);
    f("sig", it.sig, required);
  }
  bool operator==(const KeyEnvelope&) const = default;
};

struct EpochKeyEntry {
  std::uint64_t epoch = 0;
  std::string key_b64u;

  static void fields(auto& f, auto& it) {
    f("epoch", it.epoch, required);
    f("keyB64u", it.key_b64u, required);
  }
  bool operator==(const EpochKeyEntry&) const = default;
};

struct MemberSnapshotEntry {
  std::string device_id;
  std::string principal_id;
  std::string x25519_pub;
  std::string display_name;
  MemberRole role{};
  std::uint64_t joined_epoch = 0;
  std::vector<MountedAgentInfo> mounted_agents;

  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id, required);
    f("principalId", it.principal_id, required);
    f("x25519Pub", it.x25519_pub, required);
    f("displayName", it.display_name, required);
    f("role", it.role, required);
    f("joinedEpoch", it.joined_epoch, required);
    f("mountedAgents", it.mounted_agents, omit_if(it.mounted_agents.empty()));
  }
  bool operator==(const MemberSnapshotEntry&) const = default;
};

// What is inside a KeyEnvelope.
struct WrappedRoomKeys {
  std::string room_id;
  std::uint64_t current_epoch = 0;
  std::vector<EpochKeyEntry> keys;
  std::optional<std::string> routing_key_b64u;
  std::uint64_t routing_generation = 0;
  std::vector<MemberSnapshotEntry> members_snapshot;

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("currentEpoch", it.current_epoch, required);
    f("keys", it.keys, required);
    f("routingKeyB64u", it.routing_key_b64u);
    f("routingGeneration", it.routing_generation);
    f("membersSnapshot", it.members_snapshot, omit_if(it.members_snapshot.empty()));
  }
  bool operator==(const WrappedRoomKeys&) const = default;
};

// Both throw CollabProtocolError or ProtocolError. Only the recipient can open it, and it is signed
// by its sender then.
KeyEnvelope seal_key_envelope(const IdentityKeyPair& sender, const std::string& recipient_device_id,
                              std::string_view recipient_x25519, const WrappedRoomKeys& keys);
WrappedRoomKeys open_key_envelope(const IdentityKeyPair& recipient, const KeyEnvelope& envelope);

// A digest that tells the envelope from all others.
std::string key_envelope_digest(const KeyEnvelope& envelope);

// What a member signs who has the keys of an envelope, and of these epochs by now.
CanonicalBytes key_ack_bytes(std::string_view device_id, std::string_view room_id,
                             std::uint64_t epoch, std::string_view digest,
                             const std::vector<std::uint64_t>& epochs);

}  // namespace brask
