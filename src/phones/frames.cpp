/*
 * Makes and checks the signatures of the frames with which a phone and this host prove who they
 * are, for pairing and for later connections. Both directions sign a text built by signed_text
 * from chosen fields, so signer and verifier must agree on those fields and their order to the
 * letter.
 */
#include "phones/frames.h"

#include <initializer_list>

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::ProtocolFrame>;

namespace brask {

namespace {

// What is signed: a text that both sides make in the same way, whatever their JSON looks like.
std::string signed_text(std::initializer_list<std::string_view> lines) {
  std::string text;
  for (const std::string_view line : lines) {
    if (!text.empty()) text += '\n';
    text += line;
  }
  return text;
}

}  // namespace

void PairInitFrame::verify_signature() const {
  // Decoded only to check its form and length; the bytes are not used here.
  b64u_decode_array(client_x25519, kDeviceKeySize, "client_x25519");
  verify_ed25519_b64u(client_id,
                      signed_text({"brask-pair-v1", host_id, client_id, client_x25519, pair_token,
                                   std::to_string(ts)}),
                      sig);
}

PairOkFrame PairOkFrame::new_signed(const IdentityKeyPair& identity, std::string_view client_id,
                                    std::string host_name, std::string session_salt,
                                    std::int64_t ts) {
  PairOkFrame frame = {.host_id = identity.device_id(),
                       .host_name = std::move(host_name),
                       .host_x25519 = identity.x25519_public_b64u(),
                       .session_salt = std::move(session_salt),
                       .ts = ts,
                       .sig = {}};
  // Reads the fields from the frame, as the arguments have been moved into it. The client id is
  // signed but not sent, so the phone has to put in its own; the host name is sent but not signed.
  frame.sig =
      identity.sign_b64u(signed_text({"brask-pair-ok-v1", frame.host_id, client_id,
                                      frame.host_x25519, frame.session_salt, std::to_string(ts)}));
  return frame;
}

void AuthHelloFrame::verify_signature() const {
  b64u_decode_array(client_ephemeral_x25519, kDeviceKeySize, "client_ephemeral_x25519");
  b64u_decode_array(client_nonce, 32, "client_nonce");
  verify_ed25519_b64u(client_id,
                      signed_text({"brask-auth-hello-v1", host_id, client_id,
                                   client_ephemeral_x25519, client_nonce, std::to_string(ts)}),
                      sig);
}

AuthOkFrame AuthOkFrame::new_signed(const IdentityKeyPair& identity, std::string_view client_id,
                                    std::string host_name, std::string host_ephemeral_x25519,
                                    std::string client_nonce, std::string session_salt,
                                    std::int64_t ts) {
  AuthOkFrame frame = {.host_id = identity.device_id(),
                       .host_name = std::move(host_name),
                       .host_ephemeral_x25519 = std::move(host_ephemeral_x25519),
                       .client_nonce = std::move(client_nonce),
                       .session_salt = std::move(session_salt),
                       .ts = ts,
                       .sig = {}};
  // The phone's own nonce is signed along with the rest, which ties this answer to the hello that
  // brought it.
  frame.sig = identity.sign_b64u(
      signed_text({"brask-auth-ok-v1", frame.host_id, client_id, frame.host_ephemeral_x25519,
                   frame.client_nonce, frame.session_salt, std::to_string(ts)}));
  return frame;
}

}  // namespace brask
