#include "settings/secret_places.h"

#include <re2/re2.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <system_error>

#include "base/async/cancel.h"
#include "base/async/deadline.h"
#include "base/files/directory_tree.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/trusted.h"
#include "base/text/address_logins.h"
#include "base/text/ascii.h"
#include "base/text/without_slashes.h"
#include "settings/config/redaction.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

constexpr std::string_view kProcesses = "/proc";

// Links are followed as far as there is something: what weakly_canonical() says. That asks for each
// folder on the way by a path of its own, and most of these places are looked up for every tool
// call and aren't there.
std::string real_path(const std::filesystem::path& path) {
  const std::string& whole = path.native();
  std::string there = whole;
  while (!there.empty()) {
    const std::unique_ptr<char, decltype(&std::free)> real(::realpath(there.c_str(), nullptr),
                                                           &std::free);
    if (real && there.size() == whole.size()) return real.get();
    if (real) {
      const std::filesystem::path all = real.get() + ("/" + whole.substr(there.size()));
      return std::string(directory_without_slashes(all.lexically_normal().native()));
    }
    if (errno != ENOENT && errno != ENOTDIR) break;
    const std::string_view above = std::string_view(there).substr(0, there.find_last_of('/') + 1);
    there = std::string(directory_without_slashes(above));
  }
  const std::filesystem::path plain = there.empty() ? path : std::filesystem::absolute(path);
  return std::string(directory_without_slashes(plain.lexically_normal().native()));
}

bool is_at_or_below(std::string_view path, std::string_view place) {
  return path == place || is_below(place, path);
}

}  // namespace

SecretPlaces::SecretPlaces(std::function<bool(const std::filesystem::path&)> also, Keys keys,
                           const std::filesystem::path& workspace)
    : also_(std::move(also)) {
  for (const auto& path : secret_paths(StorageRoots::from_env())) {
    places_.push_back(real_path(path));
  }
  const char* home = keys == Keys::users_too ? std::getenv("HOME") : nullptr;
  if (!home || !*home) return;
  for (const std::string_view place : usual_key_places()) {
    const std::filesystem::path path = std::filesystem::path(home) / place;
    std::error_code error;
    if (std::filesystem::exists(path, error)) places_.push_back(real_path(path));
  }
  if (workspace.empty()) return;
  home_ = real_path(home);
  workspace_ = real_path(workspace);
}

bool SecretPlaces::hide(std::string_view path) const {
  return !home_.empty() && is_hidden_at_home(path, home_, workspace_);
}

// What is hidden may be a link to what isn't.
bool SecretPlaces::hold(const std::filesystem::path& path) const {
  return hold_real(real_path(path)) ||
         (!home_.empty() && hide(std::filesystem::absolute(path).lexically_normal().native())) ||
         (also_ && also_(path));
}

bool SecretPlaces::hold_real(std::string_view path) const {
  // Memory holds what the environment holds.
  if (is_at_or_below(path, kProcesses) && (path.ends_with("/environ") || path.ends_with("/mem"))) {
    return true;
  }
  // A damaged file is set aside under a longer name.
  return hide(path) || (!home_.empty() && has_login_for_git(path)) ||
         std::ranges::any_of(places_, [&](const auto& place) {
           return is_at_or_below(path, place) ||
                  (path.starts_with(place) && path.substr(place.size()).starts_with('.'));
         });
}

bool SecretPlaces::lie_below(const std::filesystem::path& path) const {
  return lie_below_real(real_path(path)) || (!home_.empty() && may_have_logins_for_git(path));
}

bool SecretPlaces::lie_below_real(std::string_view real) const {
  return may_be_anywhere() || is_at_or_below(kProcesses, real) ||
         is_at_or_below(real, kProcesses) || hide(real) ||
         (!home_.empty() && is_at_or_below(home_, real)) ||
         std::ranges::any_of(places_,
                             [&](const auto& place) { return is_at_or_below(place, real); });
}

void keep_trust_at(const StorageRoots& roots) {
  const auto find_keys = [ours = roots.user_data_dir] {
    const SecretPlaces secrets({}, SecretPlaces::Keys::users_too);
    std::vector<std::filesystem::path> places(secrets.places().begin(), secrets.places().end());
    places.push_back(ours);
    // A filter needs other hidden folders at home, since programs lie there.
    const char* const home = std::getenv("HOME");
    for (const char* it : {".mozilla", ".thunderbird", ".config/google-chrome", ".config/chromium",
                           ".bash_history", ".zsh_history", ".env"}) {
      if (home && *home) places.push_back(std::filesystem::path(home) / it);
    }
    return places;
  };
  keep_trust_in(roots.user_data_dir / "trusted_repositories", {find_keys, without_keys});
}

Environment without_keys(Environment environment) {
  // "GH_PAT", "SSH_AUTH_SOCK", "MYSQL_PWD"; but "PWD" is the working directory.
  static const RE2 kName("(?i)pass|_pwd|(?:^|_)(?:auth|pat|pw|creds?|jwt)(?:_|$)");
  // An address with a login, what a database is opened with, or a key itself.
  static const RE2 kValue(
      "(?i)://[^/?#\\s]+@|^[^/@\\s]+:[^/@\\s]+@|(?:password|passwd|pwd|key|secret|token)=[^\\s]|"
      "^authorization: |-----begin [a-z ]*private key");
  // Git counts its settings, and ends when one is missing. So a secret one is only emptied.
  static const RE2 kGitSetting("GIT_CONFIG_(?:KEY|VALUE)_[0-9]+");
  for (auto it = environment.begin(); it != environment.end();) {
    auto& [name, value] = *it;
    const bool is_setting = RE2::FullMatch(name, kGitSetting);
    const bool is_secret =
        RE2::PartialMatch(value, kValue) ||
        (!is_setting && (is_sensitive_config_key(name) || RE2::PartialMatch(name, kName)));
    if (is_secret && is_setting) value = name.starts_with("GIT_CONFIG_KEY") ? "kept.back" : "";
    it = is_secret && !is_setting ? environment.erase(it) : std::next(it);
  }
  return environment;
}

bool has_login_for_git(std::string_view file) {
  constexpr std::size_t kLargest = 1 << 18;  // what people write is smaller
  const std::filesystem::path place = file;
  std::error_code error;
  if (file.find("/.git/") == file.npos &&
      !std::filesystem::exists(place.parent_path() / "HEAD", error)) {
    return false;
  }
  throw_if_cancelled();
  const std::string text = readable_file(place, kLargest).value_or("");
  return to_lower(text).find("extraheader") != text.npos || !passwords_in(text).empty();
}

bool may_have_logins_for_git(const std::filesystem::path& directory) {
  const auto repository = named_directories(directory.lexically_normal());
  // People have their projects side by side at home.
  const char* const home = std::getenv("HOME");
  if (!repository && !(home && *home && is_below(home, directory.native()))) return false;
  // Submodules lie in there by their names, which can have slashes, and have others. Somebody may
  // have put more there than anybody wants to wait for.
  const Deadline latest = after(std::chrono::seconds(1));
  std::vector<std::filesystem::path> places = {directory};
  if (repository) {
    places = {repository->shared, repository->shared / "worktrees", repository->shared / kApart};
  }
  while (!places.empty()) {
    const std::filesystem::path place = std::move(places.back());
    places.pop_back();
    std::error_code error;
    const bool is_repository = std::filesystem::exists(place / "HEAD", error);
    if (!is_repository) {
      list_directory(place.native(), [&](std::string_view name, bool is_directory) {
        if (is_directory) places.push_back(place / name);
      });
      if (Clock::now() > latest) return true;
      continue;
    }
    places.push_back(place / "modules");
    for (const std::filesystem::path& entry : entries_in(place)) {
      const auto type = std::filesystem::symlink_status(entry, error).type();
      if (type == std::filesystem::file_type::regular && has_login_for_git(entry.native())) {
        return true;
      }
      if (Clock::now() > latest) return true;
    }
  }
  return false;
}

namespace {

// Whether a program is written in the file, by its name: that is about passwords, and has none.
bool is_source(std::string_view lower) {
  constexpr std::string_view kEnds[] = {
      "astro", "c",    "cc",     "clj",   "cpp",   "cs",   "css",  "cxx",  "dart", "erb",  "erl",
      "ex",    "exs",  "fs",     "go",    "h",     "haml", "hbs",  "hpp",  "hs",   "htm",  "html",
      "hxx",   "java", "jl",     "js",    "jsx",   "kt",   "less", "lua",  "m",    "mjs",  "ml",
      "mm",    "php",  "pl",     "proto", "py",    "pyi",  "r",    "rb",   "rs",   "sass", "scala",
      "scss",  "sql",  "svelte", "svg",   "swift", "ts",   "tsx",  "twig", "vb",   "vue",  "zig"};
  const std::size_t dot = lower.rfind('.');
  return dot != lower.npos && dot > 0 &&
         std::ranges::find(kEnds, lower.substr(dot + 1)) != std::end(kEnds);
}

}  // namespace

bool is_named_like_secret(std::string_view name) {
  constexpr std::string_view kNames[] = {
      "kubeconfig", "known_hosts", "identity.json",  "authorized_keys",    ".netrc",
      ".npmrc",     ".pypirc",     "key.properties", "keystore.properties"};
  // Beginnings of words, as there are "passwd", "Passwort" and "Passwörter".
  constexpr std::string_view kWords[] = {"api-key",
                                         "api_key",
                                         "apikey",
                                         "logins.",
                                         "service-account",
                                         "service_account",
                                         "wachtwoord",
                                         "salasana",
                                         "lösenord",
                                         "adgangskode",
                                         "lozink",
                                         "hasla",
                                         "hasło",
                                         "hasła",
                                         "парол",
                                         "パスワード",
                                         "비밀번호",
                                         "id_rsa",
                                         "id_dsa",
                                         "id_ed25519",
                                         "id_ecdsa",
                                         "private_key",
                                         "private-key",
                                         "secret",
                                         "passw",
                                         "credential",
                                         "token.",
                                         "kennw",
                                         "zugang",
                                         "contrase",
                                         "senha.",
                                         "motdepasse",
                                         "mdp.",
                                         "mot-de-passe",
                                         "mot_de_passe",
                                         "密码",
                                         "密碼",
                                         "口令",
                                         "mots de passe",
                                         "mot de passe"};
  constexpr std::string_view kEnds[] = {".pem",      ".key", ".p12", ".pfx",  ".jks",
                                        ".keystore", ".ppk", ".env", ".ovpn", ".kdbx"};
  constexpr std::string_view kExamples[] = {".example", ".sample", ".template", ".dist"};
  const std::string lower = to_lower(name);
  const auto ends_with = [&](std::string_view end) { return lower.ends_with(end); };
  if (std::ranges::any_of(kExamples, ends_with)) return false;
  if (std::ranges::find(kNames, lower) != std::end(kNames) || lower.starts_with(".env") ||
      std::ranges::any_of(kEnds, ends_with)) {
    return true;
  }
  return !is_source(lower) &&
         std::ranges::any_of(kWords, [&](auto it) { return lower.find(it) != lower.npos; });
}

bool looks_secret(const std::filesystem::path& file) {
  const std::string name = file.filename();
  if (is_named_like_secret(name)) return true;
  return !is_source(to_lower(name)) && std::ranges::any_of(file.parent_path(), [](const auto& it) {
    return is_named_like_secret(it.native());
  });
}

std::span<const std::string_view> usual_key_places() {
  static constexpr std::string_view kPlaces[] = {
      ".ssh", ".gnupg", ".netrc", ".git-credentials", ".config/git/credentials", ".config/gh",
      ".config/glab-cli", ".aws", ".azure", ".config/gcloud", ".oci", ".kube",
      ".docker/config.json", ".npmrc", ".yarnrc.yml", ".pypirc", ".cargo/credentials",
      ".cargo/credentials.toml", ".gem/credentials", ".m2/settings.xml",
      ".gradle/gradle.properties", ".terraform.d/credentials.tfrc.json", ".vault-token", ".pgpass",
      ".my.cnf", ".password-store", ".local/share/keyrings",
      // Of other agents. Channels are shared with two.
      ".claude/.credentials.json", ".codex/auth.json", ".config/opencode/opencode.json",
      ".gemini/antigravity-cli/antigravity-oauth-token", ".local/share/opencode/auth.json",
      ".omp/agent/models.yml",
      // Of the machine, which whoever works as root can read.
      "/etc/shadow", "/etc/gshadow", "/etc/ssl/private", "/etc/ssh/ssh_host_rsa_key",
      "/etc/ssh/ssh_host_ecdsa_key", "/etc/ssh/ssh_host_ed25519_key", "/etc/letsencrypt/live",
      "/etc/letsencrypt/archive", "/etc/letsencrypt/accounts", "/etc/wireguard", "/etc/openvpn",
      "/etc/NetworkManager/system-connections", "/etc/ppp/chap-secrets", "/etc/ppp/pap-secrets",
      "/etc/ipsec.secrets", "/etc/kubernetes/pki", "/etc/kubernetes/admin.conf",
      "/etc/kubernetes/super-admin.conf", "/etc/kubernetes/kubelet.conf",
      "/etc/rancher/k3s/k3s.yaml", "/etc/krb5.keytab", "/etc/mysql/debian.cnf",
      // Of a container, and what a login to fetch them leaves. On other machines the user mostly
      // has one of these two numbers.
      "/run/secrets", "/run/containers/0/auth.json", "/run/user/0/containers/auth.json",
      "/run/user/1000/containers/auth.json"};
  static const std::string kOfThisUser =
      "/run/user/" + std::to_string(::getuid()) + "/containers/auth.json";
  static const auto kAll = [] {
    std::vector<std::string_view> all(std::begin(kPlaces), std::end(kPlaces));
    all.push_back(kOfThisUser);
    return all;
  }();
  return kAll;
}

bool is_hidden_at_home(std::string_view file, std::string_view home, std::string_view workspace) {
  // Who opens the whole home directory doesn't mean what is hidden there.
  const bool is_meant = is_below(home, workspace) && is_at_or_below(file, workspace);
  if (!is_below(home, file) || is_meant) return false;
  const std::string_view hidden = file.substr(home.size() + 1);
  // Snaps have their hidden files in there, and macOS doesn't begin their names with a dot.
  if (!hidden.starts_with('.') && !is_at_or_below(hidden, "snap") &&
      !is_at_or_below(hidden, "Library")) {
    return false;
  }
  // What we keep for agents is there for them as well. Our secrets have places of their own.
  const StorageRoots ours = StorageRoots::from_env();
  // Whoever has the whole home in our directory, as in a container with one volume, means nothing
  // by it.
  const auto is_ours = [&](const std::filesystem::path& root) {
    return is_below(home, root.native()) && is_at_or_below(file, root.native());
  };
  // Git reads these for every command, where the home directory is a working tree.
  constexpr std::string_view kForGit[] = {".gitignore", ".gitattributes", ".gitmodules"};
  if (std::ranges::find(kForGit, hidden) != std::end(kForGit)) return false;
  return std::ranges::none_of(kSkillPlaces,
                              [&](auto place) { return is_at_or_below(hidden, place); }) &&
         !is_at_or_below(hidden, ".brask") && !is_ours(ours.user_root) &&
         !is_ours(ours.product_home_dir);
}

}  // namespace brask
