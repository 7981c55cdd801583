#include "base/files/living_processes.h"

#include <fcntl.h>

#include <system_error>
#include <utility>

#include "base/crypto/random.h"

namespace brask {

namespace fs = std::filesystem;

LivingProcesses::LivingProcesses(fs::path directory)
    : directory_(std::move(directory)), name_(new_uuid()) {}

LivingProcesses::~LivingProcesses() {
  std::error_code ignored;
  if (*life_.lock()) fs::remove(directory_ / name_, ignored);
}

const std::string& LivingProcesses::mine() {
  const auto life = life_.lock();
  const fs::path file = directory_ / name_;
  // Somebody may have seen the file before it was locked, and removed it.
  while (!*life || !(*life)->is_at(file)) {
    fs::create_directories(directory_);
    *life = FileLock::try_acquire(file);
  }
  return name_;
}

std::set<std::string> LivingProcesses::all() const {
  std::set<std::string> living = {name_};
  std::error_code error;
  const fs::directory_iterator entries(directory_, error);
  // Without it nobody else has begun. Else nobody knows who lives.
  if (error && error != std::errc::no_such_file_or_directory) {
    throw std::system_error(error, "Can't read " + directory_.string());
  }
  for (const auto& entry : entries) {
    const std::string name = entry.path().filename();
    if (name == name_) continue;
    Descriptor file(::open(entry.path().c_str(), O_RDWR | O_CLOEXEC));
    // Held until the file is gone, or its owner might lock it meanwhile and never know. If somebody
    // else has removed this one, the owner may have made another.
    const auto dead =
        file ? FileLock::try_acquire(std::move(file), FileLockMode::exclusive) : std::nullopt;
    if (dead && dead->is_at(entry.path())) {
      fs::remove(entry.path(), error);
    } else {
      living.insert(name);
    }
  }
  return living;
}

}  // namespace brask
