#include "remote/host/hear_once.h"

#include "base/failure.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"

namespace brask {

namespace {

constexpr std::size_t kMostBytes = 20'000 * (16 + 1);  // a nonce in base64, and the end of its line

}  // namespace

void hear_once(const std::filesystem::path& file, const std::string& nonce) {
  std::filesystem::create_directories(file.parent_path());
  const FileLock held = FileLock::acquire(std::filesystem::path(file) += ".lock");
  std::string heard = read_file(file).value_or("");
  if (heard.find(nonce) != heard.npos) throw Failure("The message has come before");
  heard += nonce + "\n";
  if (heard.size() > kMostBytes) heard.erase(0, heard.size() - kMostBytes);
  replace_file(file, heard, {.mode = kOwnerOnly});
}

}  // namespace brask
