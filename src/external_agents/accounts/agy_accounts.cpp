/*
 * Keeps the registry of accounts as one entry of a vault, and readies commands so that an agent
 * works in the home of one account. Reading goes through load, which rejects a registry that
 * breaks its rules. Writing goes through change, which holds the registry lock from reading to
 * saving. Switching, removing and adding a key first take the lease, and the registry lock only
 * within it, so that order has to stay. Homes are compared without links, to keep accounts apart
 * from each other and from the user's own directory.
 */
#include "external_agents/accounts/agy_accounts.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <system_error>

#include "base/crypto/random.h"
#include "base/crypto/seal.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The whole registry lies in the vault under this name. Under another one, load would report
// existing accounts as unreadable.
constexpr const char* kEntry = "registry-v1";
constexpr const char* kUnreadable = "antigravity.vault_unreadable";
constexpr const char* kNoStore = "antigravity.secret_store_unavailable";
constexpr const char* kUnverified = "antigravity.switch_unverified";
constexpr const char* kNotFound = "antigravity.account_not_found";

[[noreturn]] void fail(const std::string& code, const std::string& words = "") {
  throw AgyFailure(words.empty() ? code : code + ": " + words);
}

// Gives what `work` gives. The application hears no more of a failure than that code.
auto or_fail(const char* code, const auto& work) {
  try {
    return work();
  } catch (const std::exception&) {
    fail(code);
  }
}

// In the form that we write. Empty for what is no id.
std::string canonical_id(std::string_view text) {
  std::string digits = to_lower(text);
  if (digits.starts_with("urn:uuid:")) digits.erase(0, 9);
  if (digits.starts_with('{') && digits.ends_with('}'))
    digits = digits.substr(1, digits.size() - 2);
  // Hyphens go wherever they stand; what counts is that 32 hex digits remain. "adc" and "native"
  // fail that and give "", so they can't be mistaken for an account's id.
  std::erase(digits, '-');
  if (digits.size() != 32 || digits.find_first_not_of("0123456789abcdef") != digits.npos) return "";
  // From back to front, so that an inserted hyphen doesn't shift the places still to come. The
  // groups get 8, 4, 4, 4 and 12 digits.
  for (const std::size_t at : {20, 16, 12, 8}) digits.insert(at, "-");
  return digits;
}

bool is_valid_key(std::string_view key) { return key.size() <= 16384 && is_one_word(key); }

bool is_safe(const fs::path& path) {
  // Judges the text alone, without a look at the disk: "/a/../b" is refused even where it would
  // lead to a harmless place.
  return path.is_absolute() && path != path.root_path() && is_utf8(path.native()) &&
         !has_control_character(path.native()) &&
         std::ranges::find(path, fs::path("..")) == path.end();
}

// Either way round, since a directory that contains the other would share its files just as well.
bool overlap(const fs::path& a, const fs::path& b) { return is_within(a, b) || is_within(b, a); }

void require_safe(const fs::path& home) {
  if (!is_safe(home)) fail(kUnverified, "Gemini directory must be a safe absolute host path");
}

// Without links, as far as it exists.
fs::path resolved(const fs::path& path) {
  require_safe(path);
  std::error_code error;
  fs::path real = fs::weakly_canonical(path, error);
  // A trailing slash leaves an empty last part. Without this, "/a/b/" and "/a/b" would count as
  // two homes when paths are compared.
  if (real.filename().empty()) real = real.parent_path();
  // A link that leads nowhere would be followed later.
  if (error || (!fs::exists(path, error) && fs::is_symlink(fs::symlink_status(path, error)))) {
    fail(kUnverified);
  }
  // Once more, because the links may have led to a path that the first check would refuse, such as
  // the root.
  require_safe(real);
  if (fs::exists(real, error) && !fs::is_directory(real, error)) fail(kUnverified);
  return real;
}

Presence file_presence(const fs::path& file) {
  std::error_code error;
  const auto status = fs::status(file, error);
  // Asked before the error, which a missing file can set as well. Other errors, such as a
  // directory that may not be searched, leave the answer open.
  if (status.type() == fs::file_type::not_found) return Presence::missing;
  if (error) return Presence::unknown;
  return status.type() == fs::file_type::regular ? Presence::present : Presence::missing;
}

std::optional<std::string> variable(const AcpClientConfig& client, const char* name) {
  // An entry of the client wins even when it's empty, and so can hide a variable of this process.
  if (const auto found = client.env.find(name); found != client.env.end()) return found->second;
  const char* value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void check(const AccountRegistry& registry) {
  std::set<std::string> ids;
  for (const SavedAccount& it : registry.accounts) {
    const bool has_key = it.kind == AgyAuthKind::api_key;
    // Two spellings of one id count as duplicates, since find couldn't tell them apart.
    if (canonical_id(it.id).empty() || !ids.insert(canonical_id(it.id)).second ||
        !is_safe(it.gemini_dir) || (has_key && !is_valid_key(it.api_key.value_or("")))) {
      fail(kUnreadable);
    }
  }
  const auto& active = registry.active;
  // "native" is accepted though no account has that id. As find gives null for it, active then
  // falls back to the first account.
  if (active && *active != kMachineAccount && *active != "native" && !registry.find(*active)) {
    fail(kUnreadable);
  }
}

// Which service the agent asks depends on how the account signs in.
void write_provider(const fs::path& home, bool has_key) {
  const fs::path directory = home / "antigravity-cli";
  const fs::path file = directory / "settings.json";
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) fail(kNoStore);
  // Looks at the entry itself instead of following it. A link in place of the file or its
  // directory is refused below, as writing through it would change something outside this home.
  const auto kind = fs::symlink_status(file, error).type();
  const bool is_there = kind != fs::file_type::not_found;
  if (!fs::is_directory(fs::symlink_status(directory, error)) ||
      (is_there && kind != fs::file_type::regular)) {
    fail(kUnverified);
  }
  // Starts from what the file already holds, so that all other settings survive. A missing file
  // counts as an empty object.
  Json settings = or_fail(kUnverified, [&] {
    return is_there ? read_json_file(file).value_or(JsonObject()) : Json(JsonObject());
  });
  if (!settings.object()) fail(kUnverified);
  const Json before = settings;
  if (has_key) {
    settings.set("modelProvider", "gemini");
  } else {
    settings.object()->erase("modelProvider");
  }
  // Nothing is written without a change. For a Google login without a settings file, the object
  // stays empty and no file appears.
  if (settings == before) return;
  or_fail(kNoStore, [&] { write_json_file(file, settings); });
}

}  // namespace

template struct RecordCode<AccountRegistry>;

const SavedAccount* AccountRegistry::find(const std::string& id) const {
  const std::string wanted = canonical_id(id);
  const auto found = std::ranges::find_if(
      accounts, [&](const SavedAccount& it) { return canonical_id(it.id) == wanted; });
  // The pointer leads into `accounts` and holds only until that vector changes.
  return wanted.empty() || found == accounts.end() ? nullptr : &*found;
}

const SavedAccount* AccountRegistry::with_home(const fs::path& home) const {
  // Compares the paths as they are written, so the caller has to pass one without links, as
  // prepare_home gives it.
  const auto found = std::ranges::find_if(
      accounts, [&](const SavedAccount& it) { return fs::path(it.gemini_dir) == home; });
  return found == accounts.end() ? nullptr : &*found;
}

void use_isolated_home(Command& command, const fs::path& home) {
  Environment& environment = command.environment;
  const std::string name = home.filename();
  environment["GEMINI_HOME"] = home;
  environment["AGY_CLI_FORCE_FILE_TOKEN_STORAGE"] = "1";
  environment["ANTIGRAVITY_CREDENTIAL_SCOPE"] = "brask-" + (is_blank(name) ? "isolated" : name);
  // Merging keeps the entries that are already there, so this process's environment only fills
  // gaps and can't replace the home set above.
  if (command.inherit_environment) environment.merge(own_environment());
  // With inheritance still on, the agent could get AGY_ACCOUNT from this process again, in spite
  // of the erasing below. That has to come after the merge, which may bring the variable in.
  command.inherit_environment = false;
  environment.erase("AGY_ACCOUNT");
  // The same directory name as in write_provider and token_file; they have to change together.
  command.arguments.insert(command.arguments.end(), {"--app-data-dir", "antigravity-cli"});
}

// The vault's paths are built from root_, which has to be declared before vault_ for that.
AgyAccounts::AgyAccounts(fs::path root)
    : root_(std::move(root)), vault_(root_ / "accounts.key", root_ / "accounts.json") {}

AccountRegistry AgyAccounts::load() const {
  std::error_code error;
  // Without the file there are simply no accounts yet. A file that lacks the entry is a failure
  // instead, so that change can't save an empty registry over it.
  if (fs::status(root_ / "accounts.json", error).type() == fs::file_type::not_found) return {};
  return or_fail(kUnreadable, [&] {
    const auto stored = vault_.get(kEntry);
    if (!stored) fail(kUnreadable);
    auto registry = parse_record<AccountRegistry>(*stored);
    check(registry);
    return registry;
  });
}

FileLock AgyAccounts::lock() const {
  std::error_code error;
  fs::create_directories(root_, error);
  // Guards one reading and writing of the registry. An error in creating the directory is left to
  // show here, when the lock file can't be made.
  return or_fail(kNoStore, [&] { return lock_json_file(root_ / "registry"); });
}

void AgyAccounts::begin_anew_if_unreadable() const {
  const FileLock alone = lock();
  const fs::path key = root_ / "accounts.key";
  std::error_code error;
  try {
    load();
    // Without accounts.json, load succeeds and never looks at the key, so the key is judged here
    // by itself: it's either absent or of the right size. A link that leads nowhere counts as
    // there, but has no size and is set aside.
    if (!fs::exists(fs::symlink_status(key, error)) || fs::file_size(key, error) == kSealKeySize) {
      return;
    }
  } catch (const AgyFailure&) {  // nobody can read them
  }
  or_fail(kNoStore, [&] { vault_.set_aside("The Antigravity accounts can't be read"); });
}

void AgyAccounts::change(const std::function<void(AccountRegistry&)>& change) const {
  const FileLock alone = lock();
  // Read only under the lock, or another daemon could save in between and its change would be
  // lost. If the callback throws, nothing is written.
  AccountRegistry registry = load();
  change(registry);
  or_fail(kNoStore, [&] { vault_.set(kEntry, write_record(registry)); });
}

void AgyAccounts::remove_unfinished() const {
  std::error_code error;
  if (!fs::is_directory(root_ / "homes", error)) return;
  try {
    // Held until the end, because a home that's being signed in to has no account yet and would be
    // removed as a leftover.
    const FileLock alone = lease();
    const AccountRegistry registry = load();
    // Accounts that were set aside may be read again some day.
    for (const auto& file : fs::directory_iterator(root_)) {
      if (file.path().filename().string().find(".unreadable-") != std::string::npos) return;
    }
    for (const auto& home : fs::directory_iterator(root_ / "homes")) {
      const fs::path name = home.path().filename();
      // By its name, since the whole directory may have moved.
      const bool is_named = std::ranges::any_of(registry.accounts, [&](const SavedAccount& it) {
        // If the root has moved from /a to /b, an account may still say /a/homes/x; the last part,
        // x, matches all the same.
        return it.id == name || fs::path(it.gemini_dir).filename() == name;
      });
      if (!is_named) fs::remove_all(home);
    }
  } catch (const AgyFailure&) {
    // Somebody signs in, or the accounts can't be read: whoever needs them hears of it.
  } catch (const std::system_error& failure) {
    log_warning("acp", failure.what());
  }
}

FileLock AgyAccounts::lease() const {
  std::error_code error;
  fs::create_directories(root_, error);
  // Doesn't wait: a sign-in can take long, so a second one is told at once that another is under
  // way.
  auto lock = or_fail(kNoStore, [&] { return FileLock::try_acquire(root_ / "sign-in.lock"); });
  if (!lock) fail("antigravity.flow_in_progress");
  return *std::move(lock);
}

std::optional<std::string> AgyAccounts::active(const AccountRegistry& registry,
                                               const AcpClientConfig& client) const {
  // A machine account that was chosen is given without a look at its credential; use checks that.
  // Only when it's the last resort, with no accounts saved, does it have to be present.
  if (registry.active == kMachineAccount) return kMachineAccount;
  const SavedAccount* chosen = registry.active ? registry.find(*registry.active) : nullptr;
  if (!chosen && !registry.accounts.empty()) chosen = &registry.accounts.front();
  if (chosen) return chosen->id;
  if (machine_credential(client) == Presence::present) return kMachineAccount;
  return std::nullopt;
}

std::string AgyAccounts::use(const AcpClientConfig& client, Command& command) const {
  constexpr const char* kSignedOut = "antigravity.not_signed_in";
  const AccountRegistry registry = load();
  const auto id = active(registry, client);
  if (!id) {
    fail(kSignedOut, "no isolated Antigravity account is signed in; add an account in Brask");
  }
  if (id == kMachineAccount) {
    // The command stays as it is, without a home of ours.
    if (machine_credential(client) == Presence::present) return *id;
    fail(kSignedOut, "Application Default Credentials are unavailable on the execution host");
  }
  // Can't be null: active took the id from this same registry.
  const SavedAccount& account = *registry.find(*id);
  // Checked at each start, since links on the way may have changed after the account was saved.
  const fs::path home = isolated(client, account.gemini_dir);
  if (credential(account) != Presence::present) {
    fail(kSignedOut, "the selected Antigravity account has no readable credential");
  }
  // Comes after the credential check, so an account that's signed out keeps its settings
  // untouched.
  write_provider(home, account.kind == AgyAuthKind::api_key);
  use_isolated_home(command, home);
  if (account.api_key) command.environment["GEMINI_API_KEY"] = *account.api_key;
  return *id;
}

bool AgyAccounts::is_elsewhere(const AcpClientConfig& client, const std::string& conversation,
                               const std::string& id) const {
  const std::string name(trim(conversation));
  // The name becomes part of a path below, and must not lead out of the two directories searched.
  if (name.empty() || name.find_first_of("/\\") != name.npos || name.find("..") != name.npos)
    return false;
  const auto lies_with = [&](const SavedAccount& account) {
    std::error_code error;
    try {
      const fs::path home = isolated(client, account.gemini_dir) / "antigravity-cli";
      return fs::exists(home / "brain" / name, error) ||
             fs::exists(home / "conversations" / (name + ".pb"), error);
    } catch (const AgyFailure&) {
      return false;
    }
  };
  const AccountRegistry registry = load();
  const SavedAccount* own = registry.find(id);
  // The account's own copy settles it, even if others have one too. Where `id` names no saved
  // account, as with "adc", a copy with any account counts as elsewhere.
  return !(own && lies_with(*own)) && std::ranges::any_of(registry.accounts, lies_with);
}

fs::path AgyAccounts::isolated(const AcpClientConfig& client, const fs::path& home) const {
  const fs::path own = resolved(home);
  std::vector<fs::path> others;
  if (client.gemini_dir) others.emplace_back(*client.gemini_dir);
  if (const char* user = std::getenv("HOME"); user && *user) {
    others.push_back(fs::path(user) / ".gemini");
  }
  for (const fs::path& other : others) {
    // With HOME=/home/u, both /home/u/.gemini/x and /home/u are refused: one lies in the user's
    // directory, the other contains it. Both sides are resolved, so a link can't hide that.
    if (overlap(own, resolved(other))) {
      fail(kUnverified, "an isolated account cannot use the native Gemini directory");
    }
  }
  return own;
}

fs::path AgyAccounts::prepare_home(const AcpClientConfig& client,
                                   const std::optional<std::string>& wish,
                                   const std::string& id) const {
  // Checked before anything is created, so that a refused wish leaves no directory behind in the
  // user's own.
  const fs::path home = isolated(client, wish ? fs::path(*wish) : root_ / "homes" / id);
  std::error_code error;
  fs::create_directories(home, error);
  if (error) fail(kNoStore);
  // Again, now that the directory exists, and to give the form without links that gets saved.
  return isolated(client, home);
}

void AgyAccounts::require_free(const AccountRegistry& registry, const fs::path& home) {
  for (const SavedAccount& it : registry.accounts) {
    if (overlap(home, it.gemini_dir)) {
      fail(kUnverified, "another saved account already uses this Gemini directory");
    }
  }
  std::error_code error;
  // Fails for a directory that doesn't exist, so prepare_home has to come first.
  const bool is_empty = fs::is_empty(home, error);
  if (error) fail(kUnverified);
  if (!is_empty) fail(kUnverified, "a new isolated account requires an empty Gemini directory");
}

void AgyAccounts::switch_to(const AcpClientConfig& client, const std::string& id) const {
  const FileLock alone = lease();
  const AccountRegistry registry = load();
  const SavedAccount* account = registry.find(id);
  if (!account && id != kMachineAccount) fail(kNotFound);
  // Called only for its exception.
  if (account) isolated(client, account->gemini_dir);
  switch (account ? credential(*account) : machine_credential(client)) {
    case Presence::present:
      break;
    case Presence::missing:
      fail(kUnverified);
    case Presence::unknown:
      fail(kNoStore, "credential presence could not be read without unlocking the host store");
  }
  change([&](AccountRegistry& now) {
    const SavedAccount* still = now.find(id);
    // The registry is read anew within change, and may differ from the one checked above. An
    // account that has gone or moved to another home since then isn't made active.
    if (account && (!still || still->gemini_dir != account->gemini_dir)) fail(kNotFound);
    now.active = still ? still->id : kMachineAccount;
  });
}

void AgyAccounts::remove(const AcpClientConfig& client, const std::string& id,
                         const std::function<bool(const SavedAccount&)>& is_used) const {
  constexpr const char* kInUse = "antigravity.account_in_use";
  const FileLock alone = lease();
  const AccountRegistry registry = load();
  const SavedAccount* account = registry.find(id);
  // The machine account has no entry that could be removed. While it's active, the answer is that
  // it's in use; otherwise it's not found.
  if (!account) fail(active(registry, client) == id ? kInUse : kNotFound);
  if (is_used(*account)) fail(kInUse);
  change([&](AccountRegistry& now) {
    const SavedAccount* chosen = now.active ? now.find(*now.active) : nullptr;
    // There has to be another to which he could switch first.
    if (chosen && chosen->id == account->id && now.accounts.size() > 1) fail(kInUse);
    // Has to go along with the account, since check would refuse a registry whose active id names
    // nobody. It comes before the erasing, after which `chosen` no longer points to this account.
    if (chosen && chosen->id == account->id) now.active.reset();
    std::erase_if(now.accounts, [&](const SavedAccount& it) { return it.id == account->id; });
  });
  // What the user has chosen as its home stays.
  std::error_code error;
  // Files go only after the registry is saved. `account` still holds here, as it points into the
  // copy read above and not into the one that was changed.
  const fs::path homes = fs::weakly_canonical(root_ / "homes", error);
  const fs::path home = fs::weakly_canonical(account->gemini_dir, error);
  // Only what lies below our own `homes` is deleted, and never `homes` itself.
  if (!error && home != homes && is_within(home, homes)) fs::remove_all(home, error);
}

void AgyAccounts::set_api_key(const AcpClientConfig& client, const std::string& key,
                              const std::optional<std::string>& wish) const {
  const std::string api_key(trim(key));
  if (!is_valid_key(api_key)) {
    fail("antigravity.invalid_response", "expected a nonempty, single-line Gemini API key");
  }
  const FileLock alone = lease();
  begin_anew_if_unreadable();
  const std::string id = new_uuid();
  const fs::path home = prepare_home(client, wish, id);
  change([&](AccountRegistry& now) {
    // A second key for the same home replaces the first: the account keeps its id, and the new one
    // is dropped.
    if (const SavedAccount* found = now.with_home(home)) {
      if (found->kind != AgyAuthKind::api_key) fail(kUnverified);
      // `found` points to const, so its distance from the start serves as the index: the third
      // account gives 2.
      SavedAccount& account = now.accounts[static_cast<std::size_t>(found - now.accounts.data())];
      account.api_key = api_key;
      // That time belonged to the old key.
      account.last_verified_at.reset();
      now.active = account.id;
      return;
    }
    require_free(now, home);
    now.accounts.push_back(
        {.id = id, .gemini_dir = home, .kind = AgyAuthKind::api_key, .api_key = api_key});
    now.active = id;
  });
}

Presence AgyAccounts::credential(const SavedAccount& account) {
  require_safe(account.gemini_dir);
  // A key needs no look at the disk: it's stored with the account, and check has refused accounts
  // without a valid one.
  return account.kind == AgyAuthKind::api_key ? Presence::present
                                              : file_presence(token_file(account.gemini_dir));
}

Presence AgyAccounts::machine_credential(const AcpClientConfig& client) {
  const auto in_absolute = [](const fs::path& file) {
    // A relative path depends on the directory in which the agent will run, so nothing can be said
    // about it here.
    return file.is_absolute() ? file_presence(file) : Presence::unknown;
  };
  const auto file = variable(client, "GOOGLE_APPLICATION_CREDENTIALS");
  // Once set, this variable decides alone. If its file is missing, the usual places below aren't
  // tried.
  if (file && !file->empty()) return in_absolute(*file);
  fs::path directory = variable(client, "CLOUDSDK_CONFIG").value_or("");
  if (directory.empty()) {
    const char* home = std::getenv("HOME");
    if (!home || !*home) return Presence::unknown;
    directory = fs::path(home) / ".config" / "gcloud";
  }
  return in_absolute(directory / "application_default_credentials.json");
}

fs::path AgyAccounts::token_file(const fs::path& home) {
  return home / "antigravity-cli" / "antigravity-oauth-token";
}

GoogleIdentity AgyAccounts::stored_identity(const fs::path& home) {
  if (file_presence(token_file(home)) != Presence::present) return {};
  try {
    const auto login = read_file(token_file(home));
    // A login that can't be read or understood gives an empty identity, just like a missing one.
    return read_google_identity(login.value_or("")).value_or(GoogleIdentity());
  } catch (const std::system_error&) {
    return {};
  }
}

}  // namespace brask
