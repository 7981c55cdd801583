// FreshFile: new content beside the file whose place it is to take. It has no name until it is
// whole, if the system allows that: so a writer that is killed leaves none behind.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string_view>

#include "base/async/descriptor.h"
#include "base/files/half_written.h"

namespace brask {

class FreshFile {
 public:
  // Writes it under that name, which nobody else may use. The umask counts. Unless it may be lost,
  // it is on the disk then. Throws std::system_error.
  FreshFile(std::filesystem::path path, std::string_view bytes, mode_t mode,
            bool may_be_lost = false);
  FreshFile(const FreshFile&) = delete;
  FreshFile& operator=(const FreshFile&) = delete;
  ~FreshFile();  // removes it, unless it has got to its place

  // Whose it is and who may do what with it is changed by this name: those who watch the directory
  // would hear of a nameless file otherwise.
  const std::filesystem::path& path() const { return path_; }

  // These give the error number, or 0 when the content is in place.
  int replace(const std::filesystem::path& target);
  int place_as_new(const std::filesystem::path& target);

 private:
  void open_named(mode_t mode);
  void write(std::string_view bytes, bool may_be_lost) const;
  bool give_name() const;

  const std::filesystem::path path_;
  const HalfWritten on_record_;
  Descriptor file_;
  bool has_name_ = false;
};

}  // namespace brask
