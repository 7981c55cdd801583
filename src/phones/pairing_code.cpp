#include "phones/pairing_code.h"

#include "base/crypto/encoding.h"
#include "base/image/qr_code.h"
#include "base/json/record_code.h"

template struct brask::RecordCode<brask::PairingQrPayload>;

namespace brask {

std::string PairingQrPayload::to_uri() const {
  return "brask://pair/v1?d=" + to_base64url(write_record(*this));
}

std::string pairing_svg(const std::string& uri) {
  constexpr std::size_t kPixels = 240;  // at least, on each side
  try {
    const QrCode code(uri);
    return to_svg(code, (kPixels + code.size() - 1) / code.size(), "#111111", "#ffffff");
  } catch (const Failure& failure) {
    throw Failure("Failed to render pairing QR matrix: " + std::string(failure.what()));
  }
}

}  // namespace brask
