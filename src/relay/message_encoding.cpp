#include "relay/message_encoding.h"

#include <zstd.h>

#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>

#include "base/failure.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// No text in UTF-8 has such a byte.
constexpr char kFirstByte = '\xFF';
constexpr std::string_view kMagic = "\xFFOZ\x01";
constexpr std::size_t kHeader = 8;
constexpr std::size_t kShortest = 257;
constexpr std::size_t kLongest = 64 * 1024 * 1024;
constexpr int kLevel = 1;
constexpr int kLargestWindow = 26;  // a power of two

static_assert(std::endian::native == std::endian::little);

std::string checked(std::string text) {
  if (!is_utf8(text)) throw Failure("The message is no valid UTF-8");
  return text;
}

std::size_t checked(std::size_t result) {
  if (ZSTD_isError(result)) throw Failure(ZSTD_getErrorName(result));
  return result;
}

}  // namespace

bool is_encoded_relay_message(std::string_view bytes) { return bytes.starts_with(kFirstByte); }

std::string encode_relay_message(std::string text, bool accepts_encoding) {
  if (!accepts_encoding || text.size() < kShortest || text.size() > kLongest) return text;
  std::string encoded(kHeader + ZSTD_compressBound(text.size()), '\0');
  const std::size_t size = checked(ZSTD_compress(encoded.data() + kHeader, encoded.size() - kHeader,
                                                 text.data(), text.size(), kLevel));
  if (kHeader + size >= text.size()) return text;
  encoded.resize(kHeader + size);
  const auto length = static_cast<std::uint32_t>(text.size());
  std::memcpy(encoded.data(), kMagic.data(), kMagic.size());
  std::memcpy(encoded.data() + kMagic.size(), &length, sizeof length);
  return encoded;
}

std::string decode_relay_message(std::string bytes) {
  if (!is_encoded_relay_message(bytes)) return checked(std::move(bytes));
  if (!bytes.starts_with(kMagic)) throw Failure("Unknown Relay message encoding");
  if (bytes.size() < kHeader) throw Failure("Incomplete Relay encoding header");
  std::uint32_t length = 0;
  std::memcpy(&length, bytes.data() + kMagic.size(), sizeof length);
  if (length == 0 || length > kLongest) throw Failure("Invalid Relay decoded size");
  const std::string_view frame = std::string_view(bytes).substr(kHeader);
  const std::size_t size = ZSTD_findFrameCompressedSize(frame.data(), frame.size());
  if (ZSTD_isError(size)) throw Failure("Invalid Relay Zstd frame");
  if (size != frame.size()) throw Failure("Trailing data in Relay Zstd message");

  // Only this interface heeds the limit of the window.
  const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(),
                                                                     &ZSTD_freeDCtx);
  checked(ZSTD_DCtx_setParameter(context.get(), ZSTD_d_windowLogMax, kLargestWindow));
  ZSTD_inBuffer input{frame.data(), frame.size(), 0};
  std::string text;
  std::size_t rest = 1;
  while (rest != 0 && text.size() < length) {
    // It grows with what has come, not with what was claimed.
    const std::size_t filled = text.size();
    text.resize(std::min<std::size_t>(length, filled + std::max(filled, ZSTD_DStreamOutSize())));
    ZSTD_outBuffer output{text.data(), text.size(), filled};
    rest = checked(ZSTD_decompressStream(context.get(), &output, &input));
    text.resize(output.pos);
  }
  if (rest != 0 || text.size() != length) throw Failure("Relay decoded size mismatch");
  return checked(std::move(text));
}

}  // namespace brask
