/*
 * Encrypts single texts of a database under one key of this device and puts a mark before each
 * result, so that sealed and plain texts can stand in the same column. The constructor reads or
 * makes the key; seal and open then share it unchanged. The mark also shows, from the raw bytes of
 * a room's database, whether that room depends on the key.
 */
#include "rooms/store/column_seal.h"

#include <algorithm>
#include <array>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/crypto/seal.h"
#include "base/files/read_file.h"
#include "rooms/store/lasting_files.h"
#include "rooms/store/room_error.h"

namespace brask {

namespace {

constexpr std::string_view kMark = "sealed:1:";

// Rooms of older versions have their secrets in the clear.
bool is_sealed(const std::filesystem::path& room) {
  // The write-ahead log is searched as well: rows that were just committed may stand only there
  // until a checkpoint.
  return std::ranges::any_of(
      std::array{"journal.sqlite3", "journal.sqlite3-wal"}, [&](const char* file) {
        return read_file(room / file).value_or("").find(kMark) != std::string::npos;
      });
}

Secret read_key(const std::filesystem::path& directory) {
  constexpr const char* kName = "journal_seal.key";
  const auto is_needed = [&](const std::string& room) {
    return is_sealed(directory / "rooms" / room);
  };
  std::string key = read_or_make(
      directory, kName, [] { return std::string(new_device_secret()); }, is_needed);
  if (key.size() != kSealKeySize) {
    throw Failure("The key in " + (directory / kName).string() + " is damaged");
  }
  return Secret(std::move(key));
}

}  // namespace

ColumnSeal::ColumnSeal(const std::filesystem::path& directory) : key_(read_key(directory)) {}

std::string ColumnSeal::seal(std::string_view text) const {
  if (text.empty()) return "";
  return std::string(kMark) + to_base64url(::brask::seal(key_, text));
}

std::string ColumnSeal::open(std::string_view stored, std::string_view column) const {
  if (!stored.starts_with(kMark)) return std::string(stored);
  // Text that isn't base64url and text that unseal refuses both end as an empty optional, and so
  // in the same error.
  const auto sealed = from_base64url(stored.substr(kMark.size()));
  auto text = sealed ? unseal(key_, *sealed) : std::nullopt;
  if (!text) {
    throw RoomError(RoomError::Kind::invalid_state,
                    "the secret in " + std::string(column) + " can't be opened");
  }
  return *std::move(text);
}

}  // namespace brask
