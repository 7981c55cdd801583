#include "workspaces/files/archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <locale.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "workspaces/files/copy_tree.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Names in archives are UTF-8 only for a thread whose locale says so.
class Utf8Locale {
 public:
  Utf8Locale() : locale_(::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)) {
    if (locale_) before_ = ::uselocale(locale_);
  }
  ~Utf8Locale() {
    if (!locale_) return;
    ::uselocale(before_);
    ::freelocale(locale_);
  }
  Utf8Locale(const Utf8Locale&) = delete;
  Utf8Locale& operator=(const Utf8Locale&) = delete;

 private:
  const locale_t locale_;
  locale_t before_ = nullptr;
};

using Archive = std::unique_ptr<archive, int (*)(archive*)>;
using Entry = std::unique_ptr<archive_entry, void (*)(archive_entry*)>;

// Warnings, such as for an owner that can't be set, are none of ours.
int check(archive* archive, int result) {
  if (result != ARCHIVE_EOF && result < ARCHIVE_WARN) {
    const char* text = ::archive_error_string(archive);
    throw Failure(text ? text : "unknown archive error");
  }
  return result;
}

// Gives the content of the current entry in pieces.
void read_data(archive* from, const std::function<void(std::string_view)>& take) {
  std::array<char, 64 * 1024> buffer;
  for (;;) {
    throw_if_cancelled();
    const la_ssize_t count = ::archive_read_data(from, buffer.data(), buffer.size());
    if (count == 0) return;
    if (count < 0) check(from, static_cast<int>(count));
    take({buffer.data(), static_cast<std::size_t>(count)});
  }
}

void pack(const fs::path& source, int file) {
  const Utf8Locale locale;
  const Archive zip(::archive_write_new(), ::archive_write_free);
  check(zip.get(), ::archive_write_set_format_zip(zip.get()));
  check(zip.get(), ::archive_write_open_fd(zip.get(), file));
  const Archive disk(::archive_read_disk_new(), ::archive_read_free);
  check(disk.get(), ::archive_read_disk_set_symlink_physical(disk.get()));
  check(disk.get(), ::archive_read_disk_open(disk.get(), source.c_str()));

  const Entry entry(::archive_entry_new(), ::archive_entry_free);
  const std::size_t skipped = source.parent_path().native().size();
  while (check(disk.get(), ::archive_read_next_header2(disk.get(), entry.get())) != ARCHIVE_EOF) {
    check(disk.get(), ::archive_read_disk_descend(disk.get()));
    const auto type = ::archive_entry_filetype(entry.get());
    if (type != AE_IFREG && type != AE_IFDIR && type != AE_IFLNK) continue;
    std::string name = std::string(::archive_entry_pathname(entry.get())).substr(skipped);
    name.erase(0, name.find_first_not_of('/'));
    ::archive_entry_set_pathname(entry.get(), name.c_str());
    check(zip.get(), ::archive_write_header(zip.get(), entry.get()));
    if (type != AE_IFREG) continue;
    read_data(disk.get(), [&](std::string_view bytes) {
      if (::archive_write_data(zip.get(), bytes.data(), bytes.size()) < 0) {
        check(zip.get(), ARCHIVE_FATAL);
      }
    });
  }
  check(zip.get(), ::archive_write_close(zip.get()));
}

// The place of a member, which has to lie in the directory.
fs::path place_of(const char* name, const fs::path& directory) {
  const fs::path path = name ? name : "";
  if (path.empty() || path.is_absolute() || std::ranges::find(path, "..") != path.end()) {
    throw Failure("member leads out of the directory: " + to_utf8(path.native()));
  }
  return directory / path;
}

void write_member(archive* from, archive_entry* entry, const fs::path& place) {
  const mode_t mode = ::archive_entry_perm(entry) & 0777;
  const Descriptor file(::open(place.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode));
  if (!file) throw Failure(os_error(errno));
  read_data(from, [&](std::string_view bytes) { write_all(file.get(), bytes); });
  const timespec modified = {::archive_entry_mtime(entry), ::archive_entry_mtime_nsec(entry)};
  const timespec times[] = {modified, modified};
  if (::archive_entry_mtime_is_set(entry)) ::futimens(file.get(), times);
}

void unpack(const fs::path& file, const fs::path& directory) {
  const Utf8Locale locale;
  const Archive from(::archive_read_new(), ::archive_read_free);
  check(from.get(), ::archive_read_support_format_zip(from.get()));
  check(from.get(), ::archive_read_support_format_tar(from.get()));
  check(from.get(), ::archive_read_support_filter_all(from.get()));
  check(from.get(), ::archive_read_open_filename(from.get(), file.c_str(), 64 * 1024));

  // Links are made in the end, so that nothing is ever written through one.
  std::map<fs::path, std::string> links;
  archive_entry* entry;
  while (check(from.get(), ::archive_read_next_header(from.get(), &entry)) != ARCHIVE_EOF) {
    const fs::path place = place_of(::archive_entry_pathname(entry), directory);
    const auto type = ::archive_entry_filetype(entry);
    fs::create_directories(type == AE_IFDIR ? place : place.parent_path());
    if (const char* original = ::archive_entry_hardlink(entry)) {
      fs::create_hard_link(place_of(original, directory), place);
    } else if (type == AE_IFREG) {
      write_member(from.get(), entry, place);
    } else if (const char* target = ::archive_entry_symlink(entry); type == AE_IFLNK && target) {
      links[place] = target;
    }
  }
  for (const auto& [place, target] : links) fs::create_symlink(target, place);
}

// The first name that is free, as `make` finds out.
fs::path make_new(const fs::path& wanted, const std::function<bool(const fs::path&)>& make) {
  fs::path place = wanted;
  for (int number = 1; !make(place); ++number) place = numbered_path(wanted, number);
  return place;
}

// Removes what was made unless it is whole, also when the work was cancelled.
class Unfinished {
 public:
  explicit Unfinished(fs::path path) : path_(std::move(path)) {}
  ~Unfinished() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove_all(path_, ignored);
  }
  Unfinished(const Unfinished&) = delete;
  Unfinished& operator=(const Unfinished&) = delete;
  fs::path finish() { return std::exchange(path_, {}); }

 private:
  fs::path path_;
};

// What the name of the archive says about its content; nothing when it is no archive.
std::optional<std::string> stem_of_archive(const std::string& name) {
  const std::string folded = to_lower(name);
  for (const std::string_view suffix : {".tar.gz", ".tgz", ".zip", ".tar"}) {
    if (folded.ends_with(suffix)) return name.substr(0, name.size() - suffix.size());
  }
  return std::nullopt;
}

}  // namespace

fs::path compress_path(const fs::path& given) {
  const fs::path source = given.has_filename() ? given : given.parent_path();
  if (std::error_code error; !fs::exists(source, error)) {
    throw Failure(fill_in("Path does not exist: '{}'", given.string()));
  }
  if (source.parent_path().empty()) {
    throw Failure("Cannot determine parent directory for compression");
  }
  const std::string name = source.filename();
  if (name.empty() || !is_utf8(name)) throw Failure("Invalid file name for compression");

  Descriptor file;
  Unfinished archive(make_new(source.parent_path() / (name + ".zip"), [&](const fs::path& place) {
    file = Descriptor(::open(place.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file && errno != EEXIST) {
      throw Failure(fill_in("Failed to create file '{}': {}", place.string(), os_error(errno)));
    }
    return static_cast<bool>(file);
  }));
  try {
    pack(source, file.get());
  } catch (const Failure& failure) {
    log_warning("workspaces", std::string("Can't compress: ") + failure.what());
    throw Failure(
        fill_in("Failed to compress '{}': archive utility ('tar'/'zip') unavailable or failed",
                source.string()));
  }
  return archive.finish();
}

fs::path decompress_path(const fs::path& archive) {
  if (std::error_code error; !fs::is_regular_file(archive, error)) {
    throw Failure(fill_in("Archive file does not exist: '{}'", archive.string()));
  }
  if (archive.parent_path().empty()) {
    throw Failure("Cannot determine parent directory for archive");
  }
  const std::string name = archive.filename();
  if (!is_utf8(name)) throw Failure("Invalid archive filename");
  const auto stem = stem_of_archive(name);
  if (!stem) {
    throw Failure(
        fill_in("Unsupported archive format for '{}': expected .zip, .tar.gz, .tgz, or .tar",
                archive.string()));
  }
  const fs::path wanted = archive.parent_path() / (stem->empty() ? "archive" : *stem);
  const fs::path directory = make_new(wanted, [](const fs::path& place) {
    std::error_code error;
    const bool made = fs::create_directory(place, error);
    if (!error || error == std::errc::file_exists) return made;
    throw Failure(fill_in("Failed to create extraction directory: {}", os_error(error)));
  });
  Unfinished unpacked(directory);
  try {
    unpack(archive, directory);
  } catch (const std::exception& error) {
    log_warning("workspaces", std::string("Can't decompress: ") + error.what());
    throw Failure(
        fill_in("Failed to decompress '{}': extraction utility failed", archive.string()));
  }
  return unpacked.finish();
}

}  // namespace brask
