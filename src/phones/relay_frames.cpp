#include "phones/relay_frames.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"

template struct brask::RecordCode<brask::RelayFrame>;

namespace brask {

namespace {

// "peer_status" becomes "PeerStatus".
std::string in_camel_case(std::string_view words) {
  std::string name;
  bool begins = true;
  for (const char letter : words) {
    if (letter != '_') name += begins ? to_upper(letter) : letter;
    begins = letter == '_';
  }
  return name;
}

// "peerId" becomes "peer_id".
std::string in_snake_case(std::string_view name) {
  std::string words;
  for (const char letter : name) {
    if (to_lower(letter) != letter) words += '_';
    words += to_lower(letter);
  }
  return words;
}

// Lists the members of a frame.
struct Description {
  std::string text;

  template <class Member>
  void operator()(std::string_view name, const Member& member, auto...) {
    text += (text.empty() ? "" : ", ") + in_snake_case(name) + ": ";
    if constexpr (std::same_as<Member, RelayErrorCode>) {
      text += describe(member);
    } else {
      text += write_json(member);
    }
  }
};

}  // namespace

RelayAuthFrame RelayAuthFrame::answer_to(const RelayChallengeFrame& challenge,
                                         const IdentityKeyPair& identity) {
  return {identity.sign_b64u("brask-relay-v1\nhost\n" + identity.device_id() + "\n" +
                             challenge.challenge)};
}

std::string describe(const RelayFrame& frame) {
  return std::visit(
      []<class Frame>(const Frame& it) {
        Description members;
        Frame::fields(members, it);
        const std::string_view name =
            std::same_as<Frame, RelayForwardFrame> ? "forward" : Frame::tag.substr(6);
        return in_camel_case(name) + " { " + members.text + " }";
      },
      static_cast<const RelayFrame::variant&>(frame));
}

std::string describe(RelayErrorCode code) { return in_camel_case(to_word(code)); }

}  // namespace brask
