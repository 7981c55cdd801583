/*
 * Encodes a text with libqrencode into a square grid of dark and light, and draws that grid as SVG
 * or PNG. The constructor builds the margin into the grid, so both drawings go over it from 0 to
 * size() and need no margin of their own.
 */
#include "base/image/qr_code.h"

#include <png.h>
#include <qrencode.h>

#include <cstdint>
#include <memory>

#include "base/failure.h"

namespace brask {

namespace {

constexpr std::size_t kMargin = 4;

}  // namespace

QrCode::QrCode(std::string_view text) {
  // The library reads up to a zero.
  const std::unique_ptr<QRcode, decltype(&::QRcode_free)> code(
      text.find('\0') == text.npos
          ? ::QRcode_encodeString(std::string(text).c_str(), 0, QR_ECLEVEL_M, QR_MODE_8, 1)
          : nullptr,
      ::QRcode_free);
  if (!code) throw Failure("no QR code can hold that text");
  const auto width = static_cast<std::size_t>(code->width);
  // The smallest code has 21 squares on a side, which makes 29 here. The resize leaves everything
  // light, so the margin needs no further step.
  size_ = width + 2 * kMargin;
  dark_.resize(size_ * size_);
  for (std::size_t y = 0; y < width; ++y) {
    for (std::size_t x = 0; x < width; ++x) {
      // The lowest bit of a byte holds the colour; the others tell what the square is for.
      dark_[(y + kMargin) * size_ + x + kMargin] = code->data[y * width + x] & 1;
    }
  }
}

std::string to_svg(const QrCode& code, std::size_t square, std::string_view dark,
                   std::string_view light) {
  const std::string size = std::to_string(code.size());
  const std::string pixels = std::to_string(code.size() * square);
  std::string svg = R"(<svg xmlns="http://www.w3.org/2000/svg" width=")" + pixels +
                    R"(" height=")" + pixels + R"(" viewBox="0 0 )" + size + " " + size +
                    R"(" shape-rendering="crispEdges"><path fill=")";
  svg.append(light).append(R"(" d="M0 0h)" + size + "v" + size + "H0z\"/><path fill=\"");
  svg.append(dark).append("\" d=\"");
  for (std::size_t y = 0; y < code.size(); ++y) {
    // Joins neighbouring dark squares of a row into one rectangle. With 4, 5 and 6 dark in row 2,
    // `end` stops at 7 and gives "M4 2h3v1h-3z". The next start is 8, as 7 is light or past the
    // edge.
    for (std::size_t x = 0, end = 0; x < code.size(); x = end + 1) {
      for (end = x; end < code.size() && code.is_dark(end, y);) ++end;
      if (end == x) continue;
      const std::string width = std::to_string(end - x);
      svg += "M" + std::to_string(x) + " " + std::to_string(y) + "h" + width + "v1h-" + width + "z";
    }
  }
  return svg + "\"/></svg>";
}

std::string to_png(const QrCode& code, std::size_t square) {
  const std::size_t size = code.size() * square;
  std::vector<std::uint8_t> pixels;
  pixels.reserve(size * size);
  for (std::size_t y = 0; y < size; ++y) {
    for (std::size_t x = 0; x < size; ++x) {
      // The division repeats a square over `square` pixels, across and down: at 8, pixels 0 to 7
      // belong to square 0.
      pixels.push_back(code.is_dark(x / square, y / square) ? 0 : 255);
    }
  }
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = image.height = static_cast<png_uint_32>(size);
  image.format = PNG_FORMAT_GRAY;
  // An upper bound for the buffer. Writing sets it to the real length, to which the string is cut
  // below.
  png_alloc_size_t bytes = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::string png(bytes, '\0');
  if (!png_image_write_to_memory(&image, png.data(), &bytes, 0, pixels.data(), 0, nullptr)) {
    throw Failure(image.message);
  }
  png.resize(bytes);
  return png;
}

}  // namespace brask
