/*
 * Turns a pairing payload into a link whose data is its JSON record in base64url, and such a link
 * into an SVG picture of a QR code.
 */
#include "phones/pairing_code.h"

#include "base/crypto/encoding.h"
#include "base/image/qr_code.h"
#include "base/json/record_code.h"
#include "base/or_say.h"

template struct brask::RecordCode<brask::PairingQrPayload>;

namespace brask {

std::string PairingQrPayload::to_uri() const {
  return "brask://pair/v1?d=" + to_base64url(write_record(*this));
}

std::string pairing_svg(const std::string& uri) {
  constexpr std::size_t kPixels = 240;  // at least, on each side
  return or_say("Failed to render pairing QR matrix", [&] {
    const QrCode code(uri);
    // Rounded up to keep the minimum: 33 modules get 8 pixels each and make 264, while 7 would
    // make only 231.
    return to_svg(code, (kPixels + code.size() - 1) / code.size(), "#111111", "#ffffff");
  });
}

}  // namespace brask
