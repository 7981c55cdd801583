// ColumnSeal: keeps the secrets of databases out of their files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"

namespace brask {

class ColumnSeal {
 public:
  // With the key in that directory, which is made when there is none.
  explicit ColumnSeal(const std::filesystem::path& directory);

  // An empty text stays empty.
  std::string seal(std::string_view text) const;
  // Texts that were stored before there was a seal are given as they are. `column` stands in the
  // RoomError when the text is damaged.
  std::string open(std::string_view stored, std::string_view column) const;

 private:
  const Secret key_;
};

}  // namespace brask
