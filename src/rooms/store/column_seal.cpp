#include "rooms/store/column_seal.h"

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/crypto/seal.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "rooms/store/room_error.h"

namespace brask {

namespace {

constexpr std::string_view kMark = "sealed:1:";

Secret read_key(const std::filesystem::path& path) {
  std::string key = read_or_make(path, [] { return std::string(new_device_secret()); });
  if (key.size() != kSealKeySize) throw Failure("The key in " + path.string() + " is damaged");
  return Secret(std::move(key));
}

}  // namespace

std::string read_or_make(const std::filesystem::path& path,
                         const std::function<std::string()>& make) {
  if (auto content = read_file(path)) return *std::move(content);
  std::filesystem::create_directories(path.parent_path());
  create_file(path, make(), kOwnerOnly);
  auto content = read_file(path);
  if (!content) throw Failure("Can't keep " + path.string());
  return *std::move(content);
}

ColumnSeal::ColumnSeal(const std::filesystem::path& directory)
    : key_(read_key(directory / "journal_seal.key")) {}

std::string ColumnSeal::seal(std::string_view text) const {
  if (text.empty()) return "";
  return std::string(kMark) + to_base64url(::brask::seal(key_, text));
}

std::string ColumnSeal::open(std::string_view stored, std::string_view column) const {
  if (!stored.starts_with(kMark)) return std::string(stored);
  const auto sealed = from_base64url(stored.substr(kMark.size()));
  auto text = sealed ? unseal(key_, *sealed) : std::nullopt;
  if (!text) {
    throw RoomError(RoomError::Kind::invalid_state,
                    "the secret in " + std::string(column) + " can't be opened");
  }
  return *std::move(text);
}

}  // namespace brask
