// For tests: somebody who does anything that can happen to files, in names so few that they meet.
#pragma once

#include <fcntl.h>
#include <stdio.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <system_error>

namespace brask {

class RandomWriter {
 public:
  RandomWriter(std::filesystem::path root, unsigned seed) : root_(std::move(root)), random_(seed) {}

  // `swaps`: two paths may change places in one step.
  void change(bool swaps = true) {
    namespace fs = std::filesystem;
    std::error_code error;  // half of it can't be done, which is fine
    const fs::path path = any_path();
    switch (pick(10)) {
      case 0:
        fs::remove_all(path, error);
        break;
      case 1:
      case 2:
        fs::rename(path, any_path(), error);
        break;
      case 3:
        if (swaps)
          ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, any_path().c_str(), RENAME_EXCHANGE);
        break;
      case 4:
        fs::create_symlink(pick(2) ? "a" : "../b", path, error);
        break;
      case 5:
      case 6:
        fs::create_directories(path, error);
        std::ofstream(path / "a") << text();
        break;
      case 7:
        std::ofstream(path, std::ios::app) << text();
        break;
      default:
        std::ofstream(path) << text();
    }
  }

 private:
  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
  std::string text() { return std::to_string(pick(1'000'000)); }
  std::filesystem::path any_path() {
    std::filesystem::path path = root_;
    for (int depth = 1 + pick(4); depth > 0; --depth) path /= std::string(1, "abc"[pick(3)]);
    return path;
  }

  const std::filesystem::path root_;
  std::mt19937 random_;
};

}  // namespace brask
