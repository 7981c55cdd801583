/*
 * Walks a file or directory with libarchive's disk reader and hands each entry on to its ZIP
 * writer: first the header under a shortened name, then, for regular files, the content in pieces.
 * Results of the library go through check(), which turns failures into exceptions, and the handles
 * free both archives on the way out. The descriptor stays the caller's to close, and after a
 * failure it may hold part of an archive.
 */
#include "base/files/archives/pack.h"

#include "base/failure.h"
#include "base/files/archives/libarchive.h"
#include "base/text/utf8_locale.h"

namespace brask {

namespace {

// Warnings, such as for an owner that can't be told, are none of ours.
int check(archive* archive, int result) {
  if (result != ARCHIVE_EOF && result < ARCHIVE_WARN) throw Failure(archive_fault(archive));
  return result;
}

}  // namespace

void pack_zip(const std::filesystem::path& source, int file) {
  // libarchive converts names by the current locale, so this has to live as long as both archives
  // are in use.
  const Utf8Locale names;
  const ArchiveHandle zip(::archive_write_new(), ::archive_write_free);
  check(zip.get(), ::archive_write_set_format_zip(zip.get()));
  check(zip.get(), ::archive_write_open_fd(zip.get(), file));
  const ArchiveHandle disk(::archive_read_disk_new(), ::archive_read_free);
  // The source itself may be a link to what is meant. Those in it stay links.
  check(disk.get(), ::archive_read_disk_set_symlink_hybrid(disk.get()));
  check(disk.get(), ::archive_read_disk_open(disk.get(), source.c_str()));

  const std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(::archive_entry_new(),
                                                                       ::archive_entry_free);
  // Names in the archive begin with that of the source: for "/home/x/docs" 7 characters go, and
  // "/home/x/docs/a.txt" becomes "docs/a.txt" once its slash is cut as well.
  const std::size_t skipped = source.parent_path().native().size();
  while (check(disk.get(), ::archive_read_next_header2(disk.get(), entry.get())) != ARCHIVE_EOF) {
    // Without this call the reader would give a directory but not what is in it.
    check(disk.get(), ::archive_read_disk_descend(disk.get()));
    const auto type = ::archive_entry_filetype(entry.get());
    if (type != AE_IFREG && type != AE_IFDIR && type != AE_IFLNK) continue;
    std::string name = std::string(::archive_entry_pathname(entry.get())).substr(skipped);
    name.erase(0, name.find_first_not_of('/'));
    ::archive_entry_set_pathname(entry.get(), name.c_str());
    check(zip.get(), ::archive_write_header(zip.get(), entry.get()));
    if (type != AE_IFREG) continue;
    const bool whole = read_entry(disk.get(), [&](std::string_view bytes) {
      if (::archive_write_data(zip.get(), bytes.data(), bytes.size()) < 0) {
        throw Failure(archive_fault(zip.get()));
      }
    });
    // Here reading has failed, so the fault is asked of `disk`. Failures to write are thrown
    // within the callback, with that of `zip`.
    if (!whole) throw Failure(archive_fault(disk.get()));
  }
  // Closing writes the directory at the end of the ZIP, without which it can't be opened. Left to
  // the handle, a failure, such as a full disk, would go unnoticed.
  check(zip.get(), ::archive_write_close(zip.get()));
}

}  // namespace brask
