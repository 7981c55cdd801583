/*
 * Estimates what an image costs in tokens from its width and height, by rules that differ between
 * providers. read_header decodes just the start of the inline data to get the size; fixed numbers
 * serve when that fails or when low detail is asked for.
 */
#include "agent/history/image_tokens.h"

#include <algorithm>
#include <cmath>

#include "base/crypto/encoding.h"
#include "base/text/ascii.h"
#include "base/text/image_header.h"
#include "base/text/trim.h"

namespace brask {

namespace {

std::optional<ImageHeader> read_header(std::string_view data) {
  constexpr std::size_t kEnough = 87'384;  // a whole number of groups of four
  std::string start(trim(data).substr(0, kEnough));
  // Fills up the last group of four: 10 characters get two signs, 8 get none because of the outer
  // remainder.
  start.append((4 - start.size() % 4) % 4, '=');
  const auto bytes = from_base64(start);
  return bytes ? read_image_header(*bytes) : std::nullopt;
}

std::uint64_t tiles(double width, double height, double side) {
  return static_cast<std::uint64_t>(std::ceil(width / side) * std::ceil(height / side));
}

}  // namespace

std::uint64_t estimate_image_tokens(const Json& part, ProviderKind kind) {
  constexpr std::uint64_t kUnknown = 1500;
  constexpr std::uint64_t kLowDetail = 85;
  const Json& detail = part["detail"].text() ? part["detail"] : part["image_url"]["detail"];
  if (equal_ignoring_case(detail.text().value_or(""), "low")) return kLowDetail;
  const auto image = inline_image(part);
  const auto header = image ? read_header(image->data) : std::nullopt;
  if (!header || header->width == 0) return kUnknown;

  double width = header->width;
  double height = header->height;
  // Factors of 1 or more do nothing, so a small image is never enlarged.
  const auto shrink = [&](double factor) {
    if (factor >= 1) return;
    width *= factor;
    height *= factor;
  };
  switch (kind) {
    case ProviderKind::anthropic:
      shrink(1568 / std::max(width, height));
      shrink(std::sqrt(1'150'000 / (width * height)));
      return std::max<std::uint64_t>(85, std::ceil(width * height / 750));
    case ProviderKind::gemini:
      return width < 385 && height < 385 ? 258 : 258 * tiles(width, height, 768);
    case ProviderKind::openai_responses:
    case ProviderKind::openai_chat:
      break;
  }
  // 4096 x 2048 becomes 2048 x 1024, then 1536 x 768, which takes 3 x 2 tiles: 85 + 170 * 6 =
  // 1105.
  shrink(2048 / std::max(width, height));
  shrink(768 / std::min(width, height));
  return 85 + 170 * tiles(width, height, 512);
}

}  // namespace brask
