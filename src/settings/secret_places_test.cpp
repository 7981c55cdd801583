/*
 * Checks what counts as secret from three sides: where a path really leads, how a file and its
 * directories are called, and where it lies in a home directory. Only the first makes links on
 * disk; the others ask about paths that needn't exist.
 */
#include "settings/secret_places.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "settings/storage_roots.h"

namespace brask {
namespace {

TEST(SecretPlaces, AreFoundByAllWaysThatLeadThere) {
  const TemporaryDirectory directory;
  const std::filesystem::path secret = secret_paths(StorageRoots::from_env()).front();
  // Through this link each absolute path has a second way to it, as "top/etc" for "/etc". The link
  // below leads to itself, so it can't be resolved; its path is then taken as written instead of
  // failing.
  std::filesystem::create_symlink("/", directory / "top");
  std::filesystem::create_symlink("loop", directory / "loop");
  const std::string top = directory / "top";
  const SecretPlaces places;
  // Where "none" is missing, only the part before it can be resolved. The rest is joined on as
  // text, and that takes "none/.." away again.
  for (const auto& [path, is_held] : std::vector<std::pair<std::string, bool>>{
           {secret, true},
           {secret.native() + "/", true},
           {secret / "none/new", true},
           {top + secret.native(), true},
           {top + secret.native() + "//none/../new", true},
           {top + "/none/.." + secret.native(), true},
           {top + secret.parent_path().native() + "/other", false},
           {directory / "none" / "new", false},
           {directory / "loop" / "new", false},
           {"/", false},
           {"none/new", false},
           {"", false}}) {
    EXPECT_EQ(places.hold(path), is_held) << path;
  }
}

// What a search shows to a model, and what it only names.
TEST(SecretPlaces, AreToldFromProgramsAboutSecrets) {
  // "secrets/shop.yaml" is secret only by its directory, "prod.env" by its ending, and
  // "my-token.txt" by "token." with the dot.
  for (const char* secret :
       {"ftp-password.txt", "zugang-neu.txt", "docs/Kunde Passwörter.ods", "passwords.txt", ".env",
        "prod.env", "app/.env.local", "db_credentials.json", "client_secret_1.json", "my-token.txt",
        "backup/id_rsa.old", "secrets/shop.yaml", "密码.txt", "wifi password", "api-keys.txt",
        "logins.csv", "Wachtwoorden.txt"}) {
    EXPECT_TRUE(looks_secret(secret)) << secret;
  }
  // That dot keeps "tokenizer.json" and "design-tokens.json" out. "src/credentials/store.go" has a
  // telling directory, but its ending makes it a program.
  for (const char* plain :
       {"password_reset_test.py", "secrets.rs", "src/PasswordField.tsx", "src/password/reset.ts",
        ".env.example", "secrets.yaml.sample", "design-tokens.json", "tokenizer.json", "README.md",
        "keys.md", "src/credentials/store.go"}) {
    EXPECT_FALSE(looks_secret(plain)) << plain;
  }
}

TEST(SecretPlaces, AreWhereProgramsHideThingsAtHome) {
  // Names count from the home directory on: "snap" below "notes" is nothing special, and a folder
  // that is merely called "skills" frees nothing.
  for (const auto& [file, is_hidden] : std::initializer_list<std::pair<const char*, bool>>{
           {"/h/.bash_history", true},
           {"/h/snap/browser/common/cookies.sqlite", true},
           {"/h/Library/Application Support/Browser/Cookies", true},
           {"/h/.config/browser/skills/Cookies", true},
           {"/h/.claude/skills/x/SKILL.md", false},
           {"/h/.pi/agent/skills/x", false},
           {"/h/notes/snap/x", false},
           {"/h/.work/project/.env", false},
           {"/etc/.hidden", false}}) {
    EXPECT_EQ(is_hidden_at_home(file, "/h", "/h/.work/project"), is_hidden) << file;
    // With all of the home open nothing hidden is meant.
    const bool is_in_project = std::string_view(file).starts_with("/h/.work/");
    for (const char* workspace : {"/h", "/"}) {
      // Neither "/h" nor "/" is below the home, so the exception for a workspace falls away, and
      // the project in ".work" is hidden like the rest.
      EXPECT_EQ(is_hidden_at_home(file, "/h", workspace), is_hidden || is_in_project) << file;
    }
  }
}

}  // namespace
}  // namespace brask
