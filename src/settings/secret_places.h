// SecretPlaces: the files that no agent gets to see, because keys and passwords are in them.
#pragma once

#include <array>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/process/environment.h"

namespace brask {

struct StorageRoots;

// The daemon's own, and the environments of all processes. Where they lie is looked up when
// this is made, which is cheap; so make a new one for every operation.
class SecretPlaces {
 public:
  enum class Keys { ours, users_too };

  // `also` tells of other files that are to be treated like them, wherever they may lie. `keys` may
  // add the usual places of the user's own, and whoever knows the workspace adds all that is hidden
  // in the home directory, but for a workspace that lies there.
  explicit SecretPlaces(std::function<bool(const std::filesystem::path&)> also = {},
                        Keys keys = Keys::ours, const std::filesystem::path& workspace = {});

  // Whether the path leads to one of them, also by links.
  bool hold(const std::filesystem::path& path) const;
  // The same for a path that is known to be absolute and without links.
  bool hold_real(std::string_view path) const;
  // Whether one of them is there, or in a directory below.
  bool lie_below(const std::filesystem::path& path) const;
  bool lie_below_real(std::string_view path) const;
  bool may_be_anywhere() const { return also_ != nullptr; }
  // Those that have places of their own, without links.
  const std::vector<std::string>& places() const { return places_; }

 private:
  bool hide(std::string_view path) const;

  std::function<bool(const std::filesystem::path&)> also_;
  std::vector<std::string> places_;
  std::string home_, workspace_;  // empty when what is hidden counts for nothing
};

// Notes which repositories the user trusts (base/git/trusted.h), and hides his keys from all
// others.
void keep_trust_at(const StorageRoots& roots);

// The environment for programs that get none of the user's keys: without what is called like one or
// holds a login.
Environment without_keys(Environment environment);

// Whether a file lies among those that git keeps for a repository, and has a login in it, as in the
// address of a remote.
bool has_login_for_git(std::string_view file);
// Whether there may be such a file of the repository that a directory is in, or of its submodules;
// or of those that lie below a directory at home.
bool may_have_logins_for_git(const std::filesystem::path& directory);

// Whether a file or directory is called as those are that hold keys and passwords, wherever it
// lies: such things of a project go neither to others nor to a model that nobody has shown them to.
// "ftp-password.txt" is; "PasswordField.tsx" is a program, and ".env.example" shows how to write
// one.
bool is_named_like_secret(std::string_view name);
// The same for a file by its whole path: also any but a program in a directory that is called so.
bool looks_secret(const std::filesystem::path& file);

// Where programs keep the keys and passwords of their user, from his home directory, and the system
// those of all. An agent may read these when the user allows it.
std::span<const std::string_view> usual_key_places();
// Where skills lie there, which are for agents.
inline constexpr std::array<std::string_view, 7> kSkillPlaces = {
    ".claude/skills", ".codex/skills",    ".cursor/skills",  ".agents/skills",
    ".dsh/skills",    ".pi/agent/skills", ".opencode/skills"};
// Whether a file is hidden in the home directory, and outside of a workspace that lies there.
// Whatever programs keep there is as private as keys: cookies, sign-ins, what the user has typed.
// All paths are absolute.
bool is_hidden_at_home(std::string_view file, std::string_view home, std::string_view workspace);

}  // namespace brask
