// Character packs: the figures that the application shows for its agents, as far as users add them.
#pragma once

#include <filesystem>
#include <string>

#include "base/rpc/router.h"

namespace brask {

// For any number of tasks. What fails throws Failure.
class CharacterPacks {
 public:
  // `data` is the directory that holds the directories of packs.
  explicit CharacterPacks(std::filesystem::path data) : data_(std::move(data)) {}

  // A pack is a directory or a ZIP archive; the application reads what is in it.
  JsonArray list() const;
  Json import(const std::filesystem::path& source) const;
  void remove(const std::string& pack) const;
  // The content of a file in a pack.
  std::string load_asset(const std::string& pack, const std::string& file) const;

 private:
  std::filesystem::path managed_path(const std::string& pack) const;

  const std::filesystem::path data_;
};

void add_character_pack_commands(Router& router, const CharacterPacks& packs);

}  // namespace brask
