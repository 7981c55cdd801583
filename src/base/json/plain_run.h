// The scan that reading and writing texts spend most of their time in.
#pragma once

#include <cstddef>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace brask {

// Whether a byte stands for itself in a JSON text: all but quotes, backslashes and
// control characters do.
constexpr bool is_plain(char byte) {
  return byte != '"' && byte != '\\' && static_cast<unsigned char>(byte) >= 0x20;
}

// Texts are looked at in pieces of this size.
inline constexpr std::size_t kPieceSize = 16;

// How many bytes of a piece are plain before the first that isn't.
inline std::size_t plain_bytes(const char* piece) {
#ifdef __SSE2__
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(piece));
  const __m128i last_control = _mm_set1_epi8(0x1F);
  const auto others = static_cast<unsigned>(_mm_movemask_epi8(
      _mm_or_si128(_mm_or_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')),
                                _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\'))),
                   _mm_cmpeq_epi8(_mm_max_epu8(bytes, last_control), last_control))));
  return static_cast<std::size_t>(__builtin_ctz(others | 1U << kPieceSize));
#else
  std::size_t plain = 0;
  while (plain < kPieceSize && is_plain(piece[plain])) ++plain;
  return plain;
#endif
}

}  // namespace brask
