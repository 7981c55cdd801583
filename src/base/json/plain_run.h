// The scan that reading and writing texts spend most of their time in.
#pragma once

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace brask {

#ifdef __SSE2__
// A bit for each of sixteen bytes that is a quote, a backslash or a control character.
inline unsigned specials(__m128i bytes) {
  const __m128i last_control = _mm_set1_epi8(0x1F);
  return static_cast<unsigned>(_mm_movemask_epi8(
      _mm_or_si128(_mm_or_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')),
                                _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\'))),
                   _mm_cmpeq_epi8(_mm_max_epu8(bytes, last_control), last_control))));
}
#endif

struct PlainRun {
  const char* end;  // the first quote, backslash or control character
  bool ascii;
};

// How far from `at` a text stands for itself in JSON.
inline PlainRun plain_run(const char* at, const char* end) {
  bool ascii = true;
#ifdef __SSE2__
  for (; end - at >= 16; at += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
    const unsigned found = specials(bytes);
    const auto high = static_cast<unsigned>(_mm_movemask_epi8(bytes));
    if (found) {
      // Only the bytes before the first special one count.
      return {at + __builtin_ctz(found), ascii && !(high & ((found & -found) - 1))};
    }
    ascii = ascii && !high;
  }
#endif
  for (; at != end; ++at) {
    const auto byte = static_cast<unsigned char>(*at);
    if (byte == '"' || byte == '\\' || byte < 0x20) break;
    ascii = ascii && byte < 0x80;
  }
  return {at, ascii};
}

}  // namespace brask
