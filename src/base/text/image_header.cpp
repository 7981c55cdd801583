/*
 * Tells the format of an image by its first bytes and then looks for width and height where that
 * format keeps them. The functions for the sizes read through Bytes, whose numbers are 0 when the
 * data ends too early. read_image_header() gives both sizes as 0 if either is, so the beginning of
 * a file can still yield its format.
 */
#include "base/text/image_header.h"

#include <cstdlib>
#include <limits>

namespace brask {

namespace {

using std::string_view_literals::operator""sv;

struct Size {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
};

class Bytes {
 public:
  explicit Bytes(std::string_view bytes) : bytes_(bytes) {}

  std::size_t size() const { return bytes_.size(); }
  std::uint8_t operator[](std::size_t at) const { return static_cast<std::uint8_t>(bytes_[at]); }
  bool has(std::size_t at, std::string_view part) const {
    // The check of the place comes first because substr() throws behind the end.
    return at <= size() && bytes_.substr(at).starts_with(part);
  }

  // Numbers of `width` bytes; 0 when not all of them are there.
  std::uint32_t big(std::size_t at, std::size_t width) const {
    std::uint32_t number = 0;
    if (at + width > size()) return 0;
    // The highest byte comes first: 01 2C gives 300. little() goes from the last byte to the
    // first, so there 2C 01 gives 300.
    for (std::size_t end = at + width; at < end; ++at) number = number << 8 | (*this)[at];
    return number;
  }
  std::uint32_t little(std::size_t at, std::size_t width) const {
    std::uint32_t number = 0;
    if (at + width > size()) return 0;
    for (std::size_t end = at + width; end > at; --end) number = number << 8 | (*this)[end - 1];
    return number;
  }

 private:
  std::string_view bytes_;
};

Size png_size(const Bytes& bytes) {
  // The literal needs its sv, as it begins with zero bytes and would otherwise end at once.
  if (!bytes.has(8, "\0\0\0\x0DIHDR"sv)) return {};
  return {bytes.big(16, 4), bytes.big(20, 4)};
}

// Goes from segment to segment until one describes the frame.
Size jpeg_size(const Bytes& bytes) {
  std::size_t at = 2;
  while (at < bytes.size() && bytes[at] == 0xFF) {
    while (at < bytes.size() && bytes[at] == 0xFF) ++at;
    if (at == bytes.size()) break;
    const std::uint8_t marker = bytes[at++];
    // Behind the start of a scan (0xDA) come compressed data rather than segments, so a frame has
    // to be found before it.
    if (marker == 0x00 || marker == 0xD9 || marker == 0xDA) break;
    if (marker == 0x01 || (marker >= 0xD0 && marker <= 0xD7)) continue;  // stands alone
    const std::uint32_t length = bytes.big(at, 2);
    // The length counts its own two bytes, so less than 2 is invalid; a length that is cut off
    // reads as 0 and ends here too.
    if (length < 2 || length > bytes.size() - at) break;
    // These three lie among the frame markers but describe no frame.
    const bool is_frame =
        marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
    if (is_frame && length < 7) break;
    // Behind the length and one byte of precision stands the height, and only then the width.
    if (is_frame) return {bytes.big(at + 5, 2), bytes.big(at + 3, 2)};
    at += length;
  }
  return {};
}

Size gif_size(const Bytes& bytes) { return {bytes.little(6, 2), bytes.little(8, 2)}; }

Size webp_size(const Bytes& bytes) {
  if (bytes.has(12, "VP8 ") && bytes.has(23, "\x9D\x01\x2A")) {
    // The size takes the lower 14 bits; the upper two are for scaling.
    return {bytes.little(26, 2) & 0x3FFF, bytes.little(28, 2) & 0x3FFF};
  }
  // Sizes are stored less one here and in VP8X, so 99 means 100. Without the check of the size,
  // missing bytes would read as 0 and become 1, which looks like a known size.
  if (bytes.has(12, "VP8L") && bytes.has(20, "\x2F") && bytes.size() >= 25) {
    const std::uint32_t both = bytes.little(21, 4);
    return {(both & 0x3FFF) + 1, (both >> 14 & 0x3FFF) + 1};
  }
  if (bytes.has(12, "VP8X") && bytes.size() >= 30) {
    return {bytes.little(24, 3) + 1, bytes.little(27, 3) + 1};
  }
  return {};
}

Size bmp_size(const Bytes& bytes) {
  const std::uint32_t header = bytes.little(14, 4);
  // The oldest header, of 12 bytes, has sizes of 16 bits; the later ones have signed sizes of 32
  // bits.
  if (header == 12) return {bytes.little(18, 2), bytes.little(20, 2)};
  const auto width = static_cast<std::int32_t>(bytes.little(18, 4));
  const auto height = static_cast<std::int32_t>(bytes.little(22, 4));
  // The height is negative when the rows go from top to bottom.
  if (header < 40 || width < 0 || height == std::numeric_limits<std::int32_t>::min()) return {};
  // abs() can take any height here, as the smallest number, which has no positive counterpart, is
  // ruled out above.
  return {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(std::abs(height))};
}

}  // namespace

std::optional<ImageHeader> read_image_header(std::string_view file) {
  const Bytes bytes(file);
  const auto header = [](std::string_view format, Size size) {
    const bool known = size.width > 0 && size.height > 0;
    return known ? ImageHeader{format, size.width, size.height} : ImageHeader{format};
  };
  if (bytes.has(0, "\x89PNG\r\n\x1A\n")) return header("png", png_size(bytes));
  if (bytes.has(0, "\xFF\xD8\xFF")) return header("jpeg", jpeg_size(bytes));
  if (bytes.has(0, "GIF87a") || bytes.has(0, "GIF89a")) return header("gif", gif_size(bytes));
  if (bytes.has(0, "RIFF") && bytes.has(8, "WEBP")) return header("webp", webp_size(bytes));
  if (bytes.has(0, "BM")) return header("bmp", bmp_size(bytes));
  return std::nullopt;
}

}  // namespace brask
