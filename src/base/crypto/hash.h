// SHA-256, and a quick hash for names.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace brask {

// The 32 bytes of the digest.
std::string sha256(std::string_view bytes);

// The digest's first hexadecimal digits.
std::string sha256_hex(std::string_view bytes, std::size_t digits = 64);

// The same for bytes that come one after the other.
class Sha256 {
 public:
  Sha256();
  void add(std::string_view bytes);
  // Of all that has come until now.
  std::string digest() const;

 private:
  struct Free {
    void operator()(evp_md_ctx_st* state) const;
  };
  std::unique_ptr<evp_md_ctx_st, Free> state_;
};

// FNV-1a with 64 bits. Anybody can find two texts with one hash. With `hash`, that of the bytes
// before these, it goes on.
constexpr std::uint64_t fnv1a(std::string_view bytes, std::uint64_t hash = 0xcbf29ce484222325) {
  for (const char byte : bytes) hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001b3;
  return hash;
}
// The same as 16 hexadecimal digits.
std::string fnv1a_hex(std::string_view bytes);

}  // namespace brask
