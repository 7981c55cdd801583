/*
 * Unpacks ZIP and tar archives, from a file or from memory, into a directory, within the limits
 * that the rules set. Both entry points only differ in how they open the archive; unpack_from()
 * prepares the reader and Unpacking goes through the entries once, in their order. Each name is
 * decoded, judged and turned into a path below the directory before anything is written for it.
 * Symbolic links are only collected on the way and made at the end. Failures of the archive, the
 * rules or the disk come out as UnpackError with a kind, and what was written before stays.
 */
#include "base/files/archives/unpack.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <map>
#include <optional>
#include <ranges>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/archives/libarchive.h"
#include "base/text/charset.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/text/utf8_locale.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using Kind = UnpackError::Kind;

// What ZIP archives name their files in, unless they say that it is UTF-8.
std::string from_code_page_437(std::string_view text) {
  // From 128 on. All before are those of ASCII.
  constexpr std::u32string_view kLetters =
      U"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒ"
      U"áíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
      U"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
      U"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0";
  std::string result;
  for (const char byte : text) {
    const auto code = static_cast<unsigned char>(byte);
    if (code < 128) {
      result += byte;
    } else {
      // The table begins at 128: byte 156 is at index 28, "£".
      append_utf8(result, kLetters[code - 128]);
    }
  }
  return result;
}

[[noreturn]] void fail_outside(const char* name) {
  throw UnpackError(Kind::outside, "Archive contains unsafe path entry: " + std::string(name));
}

// Whether a link at `place`, which is a path in the directory, leads to something in there. It may
// climb only at its beginning: behind a name, "." and ".." could mean what another link says.
bool leads_inside(const fs::path& place, const fs::path& target) {
  if (target.empty() || target.is_absolute()) return false;
  const fs::path parent = place.parent_path();
  // How many directories the link lies below the top, which is how often it may climb: 2 for
  // "a/b/link".
  auto depth = std::distance(parent.begin(), parent.end());
  bool climbs = true;
  for (const fs::path& part : target) {
    if (part == "..") {
      // From "a/b/link", "../../c" passes and "../../../c" fails at its third step. "x/../y" fails
      // too, since it climbs behind a name.
      if (!climbs || depth-- == 0) return false;
    } else if (part != ".") {
      climbs = false;
    }
  }
  return true;
}

// The state of one run over one archive. It owns neither the reader nor the directory and the
// rules, which have to outlive it.
class Unpacking {
 public:
  Unpacking(archive* from, const fs::path& directory, const UnpackRules& rules)
      : from_(from), directory_(directory), rules_(rules) {}

  void run() {
    std::uint64_t count = 0;
    for (archive_entry* entry; next(entry, count == 0);) {
      // Counted before the entry is taken: with a limit of 2, nothing of the third is written.
      // Entries that are skipped later count as well.
      if (++count > rules_.most_entries) {
        throw UnpackError(Kind::too_many,
                          fill_in("Archive exceeds maximum entry count ({})", rules_.most_entries));
      }
      // take() and what it calls let errors of the system through as they are, including those
      // that std::filesystem throws, and they get their kind here.
      try {
        take(entry);
      } catch (const std::system_error& refused) {
        throw UnpackError(Kind::not_written, os_error(refused.code()));
      }
    }
    // Links are made in the end, so that nothing is ever written through one, and the innermost
    // first, so that none is made behind another.
    for (const auto& [path, target] : links_ | std::views::reverse) {
      std::error_code error;
      // Fails when something has the place already: if "a" is a link and "a/b" a file, "a" has
      // become a real directory for the file by now.
      fs::create_symlink(target, directory_ / path, error);
      if (error) throw UnpackError(Kind::not_written, os_error(error));
    }
  }

 private:
  bool next(archive_entry*& entry, bool is_first) {
    throw_if_cancelled();
    const int result = ::archive_read_next_header(from_, &entry);
    // ARCHIVE_RETRY lies above ARCHIVE_WARN, so it has to be named by itself. Mere warnings pass,
    // and the entry is used.
    if (result == ARCHIVE_RETRY || result < ARCHIVE_WARN) {
      throw UnpackError(is_first ? Kind::no_archive : Kind::damaged_entry, archive_fault(from_));
    }
    return result != ARCHIVE_EOF;
  }

  // Archives from Windows often don't say that a name is UTF-8, and then it isn't.
  std::string name_of(const char* text) const {
    // The low bits tell variants of a format and are masked out. The format is known only once a
    // header has been read, so this can't be asked before next().
    const bool is_zip = (::archive_format(from_) & ARCHIVE_FORMAT_BASE_MASK) == ARCHIVE_FORMAT_ZIP;
    if (!is_zip || is_utf8(text)) return text;
    // Chinese is tried only when the rules ask for it. Code page 437 comes last, because it
    // accepts any bytes and so would hide a failure.
    const auto chinese = rules_.has_chinese_names ? from_chinese(text) : std::nullopt;
    return chinese ? *chinese : from_code_page_437(text);
  }

  void take(archive_entry* entry) {
    const char* const text = ::archive_entry_pathname(entry);
    if (!text) fail_outside("");
    const std::string name = name_of(text);
    const auto type = ::archive_entry_filetype(entry);
    const char* const original = ::archive_entry_hardlink(entry);
    // Some archives mark a directory only by the slash at the end of its name. A hard link is
    // never taken for one.
    const bool is_directory = !original && (type == AE_IFDIR || name.ends_with('/'));
    // Sees the name decoded but whole, before leading directories are dropped, and also for
    // entries that are skipped further down.
    if (rules_.judge) rules_.judge(name, is_directory);
    const bool is_link = original || type == AE_IFLNK;
    if (is_link && rules_.links == ArchiveLinks::refused) {
      throw UnpackError(Kind::link, "Archive contains disallowed link entry: " + name);
    }
    const auto path = path_of(name.c_str());
    if (!path) return;
    if (is_directory) {
      fs::create_directories(directory_ / *path);
      return;
    }
    // Devices, pipes and the like are passed over in silence.
    if (!is_link && type != AE_IFREG) return;
    // An archive needn't list a directory before the files in it, or at all.
    fs::create_directories((directory_ / *path).parent_path());
    // Of a name that comes again the last content counts.
    links_.erase(*path);
    // write() opens only files that don't exist yet, so the earlier one has to go. Removing it
    // also leaves the content alone that other hard links share. A directory with something in it
    // can't be removed and ends the run.
    fs::remove(directory_ / *path);
    if (original) {
      link(*path, original);
    } else if (is_link) {
      const char* const target = ::archive_entry_symlink(entry);
      add_link(*path, target ? name_of(target) : "");
    } else {
      write(entry, directory_ / *path);
    }
  }

  // Where a member goes in the directory; nothing when only its content would.
  std::optional<fs::path> path_of(const char* name) const {
    const fs::path whole = name;
    // An absolute name is accepted only where the rules cut its root: "/top/a" then counts as
    // "top/a".
    if (whole.empty() || (whole.is_absolute() && !rules_.cut_root)) fail_outside(name);
    fs::path path;
    std::size_t dropped = 0;
    for (const fs::path& part : whole.relative_path()) {
      // Refused anywhere in the name, even in "a/../b", which would stay inside, and among the
      // directories to be dropped.
      if (part == "..") fail_outside(name);
      if (part.empty() || part == ".") continue;
      if (dropped < rules_.dropped_directories) {
        // With one directory to drop, "top/./src/a.c" becomes "src/a.c", while "top/" and a file
        // "README" at the top leave nothing.
        ++dropped;
      } else {
        path /= part;
      }
    }
    if (path.empty()) return std::nullopt;
    return path;
  }

  void link(const fs::path& path, const char* original) {
    // The original is named by its path in the archive, so it goes through the same checks and
    // loses the same directories as a member's own name.
    const auto first = path_of(original);
    if (!first) fail_outside(original);
    if (const auto same = links_.find(*first); same != links_.end()) {
      // The original is a symbolic link that isn't on the disk yet, so its target is recorded a
      // second time. It is judged anew, because the same text means something else elsewhere:
      // "../x" is fine in "a/l" but not in "m".
      add_link(path, std::string(same->second));
    } else {
      // The original has to come earlier in the archive. Otherwise there is nothing to link to and
      // the error ends the run.
      fs::create_hard_link(directory_ / *first, directory_ / path);
    }
  }

  void add_link(const fs::path& path, const std::string& target) {
    if (rules_.links != ArchiveLinks::any && !leads_inside(path, target)) {
      throw UnpackError(Kind::link,
                        "Archive contains a link out of its directory: " + path.string());
    }
    // Only noted here. run() makes the link once all files are written.
    links_[path] = target;
  }

  void write(archive_entry* entry, const fs::path& place) {
    const auto too_large = [&] {
      return UnpackError(
          Kind::too_large,
          fill_in("Archive entry exceeds single-file limit ({} bytes)", rules_.largest_file));
    };
    // Spares the work when the archive admits the size. The size may be missing or untrue, so the
    // bytes are counted below all the same.
    if (::archive_entry_size_is_set(entry) &&
        static_cast<std::uint64_t>(::archive_entry_size(entry)) > rules_.largest_file) {
      throw too_large();
    }
    // Leaves the permissions for reading, writing and executing, and drops the set-user-ID,
    // set-group-ID and sticky bits.
    const mode_t mode = ::archive_entry_perm(entry) & 0777;
    // O_EXCL makes this fail if anything has that name, a link included, instead of writing to it.
    const Descriptor file(::open(place.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!file) throw std::system_error(errno, std::generic_category());
    std::uint64_t size = 0;
    const bool whole = read_entry(from_, [&](std::string_view bytes) {
      // A subtraction, because a sum could overflow. It can't go below zero, as `size` never
      // passes the limit: with 100000 allowed and 65536 written, 34464 more still fit.
      if (bytes.size() > rules_.largest_file - size) throw too_large();
      size += bytes.size();
      if (bytes.size() > rules_.largest_total - total_) {
        throw UnpackError(
            Kind::too_large_total,
            fill_in("Archive exceeds total extracted size limit ({} bytes)", rules_.largest_total));
      }
      // Runs on over all files of the archive, unlike `size`. Hard links add nothing to it.
      total_ += bytes.size();
      write_all(file.get(), bytes);
    });
    if (!whole) throw UnpackError(Kind::damaged_content, archive_fault(from_));
    // Done on the open file, and after open(), whose mode the umask narrows; fchmod() sets the
    // bits exactly.
    if (rules_.permissions && ::fchmod(file.get(), rules_.permissions(mode)) != 0) {
      throw std::system_error(errno, std::generic_category());
    }
    const timespec modified = {::archive_entry_mtime(entry), ::archive_entry_mtime_nsec(entry)};
    const timespec times[] = {modified, modified};
    // Comes after the content, since writing would change the time again. If it can't be set, the
    // file is kept as it is.
    if (::archive_entry_mtime_is_set(entry)) ::futimens(file.get(), times);
  }

  archive* const from_;
  const fs::path& directory_;
  const UnpackRules& rules_;
  std::uint64_t total_ = 0;
  // Being sorted, it has a directory's path before those below it, which run() relies on when it
  // goes backwards.
  std::map<fs::path, std::string> links_;  // by their paths in the directory
};

void unpack_from(const std::function<int(archive*)>& open, const fs::path& directory,
                 const UnpackRules& rules) {
  const Utf8Locale names;
  const ArchiveHandle from(::archive_read_new(), ::archive_read_free);
  // Only what the library reads itself: for other formats it would start programs.
  for (const auto support :
       {::archive_read_support_format_zip, ::archive_read_support_format_tar,
        ::archive_read_support_filter_gzip, ::archive_read_support_filter_xz,
        ::archive_read_support_filter_bzip2, ::archive_read_support_filter_zstd}) {
    support(from.get());
  }
  // Formats and filters have to be registered before this. What isn't an archive may show only at
  // the first header, which is why next() reports that kind too.
  if (open(from.get()) != ARCHIVE_OK) {
    throw UnpackError(Kind::no_archive, archive_fault(from.get()));
  }
  Unpacking(from.get(), directory, rules).run();
}

}  // namespace

void unpack(const fs::path& archive, const fs::path& directory, const UnpackRules& rules) {
  // `struct` is needed because the parameter `archive` hides the library's type of that name.
  const auto open = [&](struct archive* from) {
    return ::archive_read_open_filename(from, archive.c_str(), 64 * 1024);
  };
  unpack_from(open, directory, rules);
}

void unpack_bytes(std::string_view archive, const fs::path& directory, const UnpackRules& rules) {
  const auto open = [&](struct archive* from) {
    // libarchive reads straight from these bytes without copying them, so they have to stay until
    // unpack_from() returns.
    return ::archive_read_open_memory(from, archive.data(), archive.size());
  };
  unpack_from(open, directory, rules);
}

}  // namespace brask
