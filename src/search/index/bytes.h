// Numbers and texts as they stand in index files: little-endian, packed, and a text
// behind its length.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>

#include "search/index/app_error.h"

namespace brask::search {

static_assert(std::endian::native == std::endian::little);

template <std::integral T>
T number_at(std::string_view bytes, std::size_t offset) {
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

template <std::integral T>
void append_number(std::string& out, T value) {
  out.append(reinterpret_cast<const char*>(&value), sizeof value);
}

inline void append_text(std::string& out, std::string_view text) {
  if (text.size() > std::numeric_limits<std::uint32_t>::max()) {
    throw out_of_range("string length exceeds u32 range");
  }
  append_number(out, static_cast<std::uint32_t>(text.size()));
  out += text;
}

// Takes one thing after the other; throws AppError when the bytes end before it.
struct ByteReader {
  std::string_view left;

  std::string_view bytes(std::size_t count) {
    if (count > left.size()) throw cut_off();
    const std::string_view taken = left.substr(0, count);
    left.remove_prefix(count);
    return taken;
  }
  template <std::integral T>
  T number() {
    return number_at<T>(bytes(sizeof(T)), 0);
  }
  std::string_view text() { return bytes(number<std::uint32_t>()); }
};

// Seven bits a byte, the lowest first; the high bit says that another follows.
inline void append_varint(std::string& out, std::uint32_t value) {
  for (; value >= 0x80; value >>= 7) out += static_cast<char>(value | 0x80);
  out += static_cast<char>(value);
}

// What every index file begins with.
struct FileKind {
  std::string_view magic;
  std::uint32_t version;
  std::string_view name;          // in messages
  std::string_view version_name;  // the same where the version is meant
};
inline constexpr FileKind kPathMap = {"CGPATH01", 1, "segment file", "segment file"};
inline constexpr FileKind kPathOffsets = {"CGPTOF01", 1, "path offsets", "path offsets"};
inline constexpr FileKind kDocs = {"CGDOCS01", 4, "segment file", "docs file"};
inline constexpr FileKind kTermDictionary = {"CGTERM01", 5, "term dict", "term dict"};
inline constexpr FileKind kPostings = {"CGPSTG01", 3, "postings", "postings"};
inline constexpr FileKind kDeleteRecords = {"CGDELS01", 1, "delete records", "delete records"};
inline constexpr FileKind kBlockSums = {"CGSUMS01", 1, "block sums", "block sums"};

// Magic, version and a count.
inline constexpr std::size_t kHeaderSize = 16;
inline constexpr std::size_t kCountOffset = 12;

inline void append_header(std::string& out, const FileKind& kind, std::uint32_t count = 0) {
  out += kind.magic;
  append_number(out, kind.version);
  append_number(out, count);
}

struct Header {
  std::uint32_t version;
  std::uint32_t count;
};
// `oldest` is the first version that can still be read.
inline Header take_header(ByteReader& in, const FileKind& kind, std::uint32_t oldest) {
  if (in.bytes(kind.magic.size()) != kind.magic) {
    throw bad_index(std::string(kind.name) + " magic mismatch");
  }
  const auto version = in.number<std::uint32_t>();
  if (version < oldest || version > kind.version) {
    throw bad_index("unsupported " + std::string(kind.version_name) +
                    " version: " + std::to_string(version));
  }
  return {version, in.number<std::uint32_t>()};
}
inline std::uint32_t take_header(ByteReader& in, const FileKind& kind) {
  return take_header(in, kind, kind.version).count;
}

}  // namespace brask::search
