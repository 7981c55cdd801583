/*
 * Keeps named secrets in a versioned JSON file, each as the base64 of its sealed bytes, with the
 * key in a file of its own. Every public operation takes the exclusive lock first and then works
 * from what is on the disk, so reading, changing and writing back are one step to others who hold
 * to the same lock. The private methods that read and write take no lock themselves and rely on
 * the caller's. Errors of the system and of the parser become a Failure that names the path and
 * carries the cause.
 */
#include "base/files/vault.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <system_error>
#include <utility>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/crypto/seal.h"
#include "base/failure.h"
#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"

namespace brask {

namespace {

using std::filesystem::path;

// read() takes this number and no other, so raising it makes the vaults that exist unreadable
// unless read() learns to convert them.
constexpr std::uint8_t kVersion = 1;

struct VaultFile {
  std::uint8_t version = kVersion;
  std::map<std::string, std::string, std::less<>> entries;

  static void fields(auto& f, auto& it) {
    // Without `required`, "{}" would pass as an empty vault of the current version and the next
    // set() would replace it. Missing entries are accepted: {"version":1} is an empty vault.
    f("version", it.version, required);
    f("entries", it.entries);
  }
};

std::system_error last_error() { return {std::error_code(errno, std::generic_category())}; }

// Opened as it is, without following a link or waiting at a named pipe, and the
// owner's alone from then on.
Descriptor open_private(const path& file, int flags) {
  flags |= O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  Descriptor descriptor(::open(file.c_str(), flags, kOwnerOnly));
  // The mode passed to open() counts only for a file that it creates, so one that was there with
  // wider rights is narrowed here. If opening failed, the empty descriptor goes back and the
  // caller looks at errno.
  if (descriptor && ::fchmod(descriptor.get(), kOwnerOnly) != 0) {
    throw Failure("restrict local credential file permissions " + file.string(), last_error());
  }
  return descriptor;
}

// Nothing means that there is no such file. Any other trouble throws, so that set() can't take an
// unreadable vault for a new one.
std::optional<std::string> read_private_file(const path& file) {
  const Descriptor descriptor = open_private(file, O_RDONLY);
  if (!descriptor) {
    if (errno == ENOENT) return std::nullopt;
    throw Failure("open local credential file " + file.string(), last_error());
  }
  std::string content;
  std::array<char, 4096> buffer;
  try {
    // A size of 0 is the end of the file. One of 5000 bytes takes at least two reads before that,
    // as the buffer holds 4096.
    while (const std::size_t size = read_some(descriptor.get(), buffer)) {
      content.append(buffer.data(), size);
    }
  } catch (const std::system_error& error) {
    throw Failure("read local credential file " + file.string(), error);
  }
  return content;
}

std::string decrypt(std::string_view key, std::string_view entry) {
  const auto sealed = from_base64(entry);
  if (!sealed) throw Failure("decode local credential entry");
  // Something must be left beyond the nonce: "AAAA" decodes to three bytes and ends here, before
  // unseal().
  if (sealed->size() <= kSealNonceSize) throw Failure("local credential entry is too short");
  const auto secret = unseal(key, *sealed);
  if (!secret)
    throw Failure("decrypt local credential: the key is another one or the entry was changed");
  return *secret;
}

}  // namespace

// The lock's path comes from the vault's, accounts.json giving accounts.lock, so vault_path_ must
// stay declared before lock_path_. Vaults that share only a key therefore have different locks.
Vault::Vault(path key, path vault)
    : key_path_(std::move(key)),
      vault_path_(std::move(vault)),
      lock_path_(path(vault_path_).replace_extension("lock")) {}

std::optional<std::string> Vault::get(std::string_view name) const {
  const FileLock held = lock();
  const auto entries = read();
  // The empty iterator is only a filler: without entries, the next condition is true before it
  // gets to compare.
  const auto entry = entries ? entries->find(name) : Entries::const_iterator();
  if (!entries || entry == entries->end()) return std::nullopt;
  // The key is read only once there is an entry to decrypt, so asking for an unknown name works
  // before any key exists. With an entry, a missing key is an error, since a new one couldn't open
  // it.
  const auto key = read_key();
  if (!key) {
    throw Failure("read local credential key " + key_path_.string(),
                  Failure("local credential key " + key_path_.string() + " is missing"));
  }
  try {
    return decrypt(*key, entry->second);
  } catch (const Failure& failure) {
    throw Failure("decrypt local credential vault entry", failure);
  }
}

void Vault::set(std::string_view name, std::string_view secret) const {
  const FileLock held = lock();
  auto key = read_key();
  if (!key) key = make_key();
  // Only a missing file gives empty entries here. One that can't be read or parsed throws before
  // write() is reached.
  auto entries = read().value_or(Entries());
  entries.insert_or_assign(std::string(name), to_base64(seal(*key, secret)));
  write(entries);
}

void Vault::remove(std::string_view name) const {
  const FileLock held = lock();
  auto entries = read();
  const auto entry = entries ? entries->find(name) : Entries::iterator();
  if (!entries || entry == entries->end()) return;
  entries->erase(entry);
  if (!entries->empty()) return write(*entries);
  // The key stays, so the next set() uses it again.
  std::error_code error;
  std::filesystem::remove(vault_path_, error);
  if (error) {
    throw Failure("remove local credential vault " + vault_path_.string(),
                  std::system_error(error));
  }
}

void Vault::set_aside(const std::string& why) const {
  const FileLock held = lock();
  for (const path& file : {vault_path_, key_path_}) {
    std::error_code error;
    // The link itself is looked at and not its target, so a dangling link is put aside too, while
    // a missing file is passed over.
    if (std::filesystem::exists(std::filesystem::symlink_status(file, error))) {
      // Needs the qualified name, since set_aside alone means this method here.
      brask::set_aside(file, why);
    }
  }
}

FileLock Vault::lock() const {
  std::error_code error;
  const path directory = lock_path_.parent_path();
  if (!directory.empty()) std::filesystem::create_directories(directory, error);
  if (error) {
    throw Failure("create local credential vault directory " + directory.string(),
                  std::system_error(error));
  }
  // remove() and set_aside() leave this file in place: if it were deleted, one process could lock
  // a new file while another still holds the old one.
  Descriptor file = open_private(lock_path_, O_RDWR | O_CREAT);
  if (!file) throw Failure("open local credential vault lock " + lock_path_.string(), last_error());
  try {
    return FileLock::acquire(std::move(file), FileLockMode::exclusive);
  } catch (const std::system_error& failure) {
    throw Failure("acquire local credential vault lock " + lock_path_.string(), failure);
  }
}

std::optional<Vault::Entries> Vault::read() const {
  std::optional<std::string> text;
  try {
    text = read_private_file(vault_path_);
  } catch (const Failure& failure) {
    throw Failure("read local credential vault " + vault_path_.string(), failure);
  }
  if (!text) return std::nullopt;
  VaultFile file;
  try {
    file = parse_record<VaultFile>(*text);
  } catch (const JsonError& error) {
    throw Failure("parse local credential vault " + vault_path_.string(), error);
  }
  if (file.version != kVersion) {
    throw Failure("unsupported local credential vault version " + std::to_string(file.version) +
                  " at " + vault_path_.string());
  }
  return std::move(file.entries);
}

void Vault::write(const Entries& entries) const {
  try {
    // The whole map is written and not just the change, so it must come from a read() under the
    // same lock, or another process's entries would be lost.
    replace_file(vault_path_, write_record_pretty(VaultFile{kVersion, entries}),
                 {.mode = kOwnerOnly, .refuse_link = true});
  } catch (const std::system_error& error) {
    throw Failure("commit local credential vault " + vault_path_.string(), error);
  }
}

std::optional<std::string> Vault::read_key() const {
  std::optional<std::string> key;
  try {
    key = read_private_file(key_path_);
  } catch (const Failure& failure) {
    throw Failure("read local credential key " + key_path_.string(), failure);
  }
  if (key && key->size() != kSealKeySize) {
    throw Failure("invalid local credential key length at " + key_path_.string() + ": expected " +
                  std::to_string(kSealKeySize) + ", got " + std::to_string(key->size()));
  }
  return key;
}

// Another vault may share the key and make it at the same time: the first one counts.
std::string Vault::make_key() const {
  try {
    if (key_path_.has_parent_path()) std::filesystem::create_directories(key_path_.parent_path());
    const auto random = random_value<std::array<char, kSealKeySize>>();
    const std::string key(random.data(), random.size());
    // The lock doesn't help against a vault with another lock file. If that one has made the key
    // meanwhile, ours is dropped unused and theirs is read below, so that both seal with the same
    // key.
    if (create_file(key_path_, key, kOwnerOnly)) return key;
  } catch (const std::system_error& error) {
    throw Failure("create local credential key " + key_path_.string(), error);
  }
  const auto key = read_key();
  if (!key) throw Failure("open concurrently-created credential key " + key_path_.string());
  return *key;
}

}  // namespace brask
