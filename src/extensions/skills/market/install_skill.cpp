/*
 * Installs a skill from a local folder, from SkillHub or from a repository, and reports its name
 * and what was said on the way. install_skill() picks the way; each way works out the folder name
 * and a receipt, gets hold of the content, and hands publish() a Delivery that can fill a folder.
 * publish() is the same for all: it fills, checks SKILL.md, writes the receipt, and leaves the
 * exchange with what is there to publish_skill(). All failures that are foreseen here are thrown
 * as Failure with a text for the user.
 */
#include "extensions/skills/market/install_skill.h"

#include <chrono>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/place_for_programs.h"
#include "base/files/temporary_directory.h"
#include "base/net/http_client.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/os_error.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "extensions/skills/market/market_client.h"
#include "extensions/skills/market/skill_market.h"
#include "extensions/skills/market/skill_package.h"
#include "extensions/skills/skill_document.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_names.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Where a skill comes from, and how it gets into an empty folder.
struct Delivery {
  std::string package;
  SkillReceipt receipt;
  // The functions given here refer to local variables of whoever makes the Delivery, so it must
  // not outlive that call.
  std::function<void(const fs::path& folder)> fill;
};

std::string read_document(const fs::path& folder) {
  const std::string text = read_regular_text(folder / "SKILL.md", kLargestSkillDocument);
  if (is_blank(text)) throw Failure("Local SKILL.md must not be empty");
  return text;
}

// Throws for a skill that no list would have.
std::string name_in(const std::string& document, const SkillReceipt& receipt) {
  std::string name;
  try {
    name = parse_skill_markdown(document).name;
  } catch (const Failure& failure) {
    throw Failure(std::string("Invalid SKILL.md: ") + failure.what());
  }
  const std::string package = receipt.installation_id.value_or("");
  // Only a skill from a repository must be called like its folder. One from SkillHub or from a
  // local folder may have another name in its document, and that name is the one reported.
  if (package.starts_with("plumira:") && name != receipt.dir_name) {
    throw Failure(
        fill_in("Expected Skill '{}', found '{}' in staged SKILL.md", receipt.dir_name, name));
  }
  return name;
}

InstalledSkill publish(const SkillTarget& target, SkillLocation level, const Delivery& delivery,
                       std::string output = "") {
  if (output.empty()) output = "Installed skill into " + target.folder().string();
  InstalledSkill installed{.package = delivery.package, .output = std::move(output)};
  // The receipt is written last, so a folder whose SKILL.md is empty or can't be parsed never gets
  // one. The second function compares whole receipts: a skill in the same folder that came from
  // another source, or for another level, doesn't count as the same.
  const auto kept = publish_skill(
      target,
      [&](const fs::path& folder) {
        delivery.fill(folder);
        const std::string document = read_document(folder);
        installed.name = name_in(document, delivery.receipt);
        write_skill_receipt(folder, delivery.receipt);
      },
      [&] { return installed_skill_receipt(target.folder(), level) == delivery.receipt; });
  if (kept) installed.output += "\nThe version that was changed here is kept in " + kept->string();
  return installed;
}

// Makes a name for the target folder out of any path: "-my skill!." becomes "-my-skill-." and then
// "my-skill". If nothing but dashes and dots is left, it is "skill". A leading dot has to go,
// because find_skills() passes over such folders in our directories.
std::string folder_name(const fs::path& source) {
  std::string name = source.filename();
  if (!is_utf8(name)) name = "skill";
  for (char& c : name) {
    if (!is_letter_or_digit(c) && c != '.' && c != '_') c = '-';
  }
  const std::size_t begin = name.find_first_not_of("-.");
  if (begin == name.npos) return "skill";
  return name.substr(begin, name.find_last_not_of("-.") - begin + 1);
}

InstalledSkill install_folder(const fs::path& given, const fs::path& directory,
                              SkillLocation level) {
  // Asked before canonical(), which would hide that the path given is a link.
  if (!is_real_directory(given)) throw Failure("Local Skill source must be a directory");
  std::error_code error;
  const fs::path source = fs::canonical(given, error);
  if (error) throw Failure("Cannot resolve local Skill: " + os_error(error));
  const std::string name = folder_name(source);
  // The target needn't exist yet, which canonical() would refuse.
  const fs::path place = fs::weakly_canonical(directory / name, error);
  // Both directions matter. With /a/skills as source and as directory, the target would be
  // /a/skills/skills, and the copy would land in what is being copied. The other way round, the
  // source would lie in the folder that is to be replaced.
  if (is_within(place, source) || is_within(source, place)) {
    throw Failure("Local Skill source and install target overlap");
  }
  const SkillTarget target(directory, name);
  // It has the resolved path in place of an installation id, so the same folder written in another
  // way gives an equal receipt.
  const SkillReceipt receipt{
      .level = std::string(to_word(level)), .dir_name = name, .local_source = source.native()};
  return publish(target, level, {given.native(), receipt, [&](const fs::path& folder) {
                                   copy_skill_tree(source, folder);
                                 }});
}

std::string download(const MarketInstallation& market, const std::string& slug) {
  WholeReply reply;
  try {
    reply = ask_market(fill_in("{}/api/v1/skills/{}/download", market.base, hub_path(slug)),
                       market.source.api_token, std::chrono::seconds(60), kLargestSkillPackage);
  } catch (const HttpError& error) {
    if (error.kind == HttpError::Kind::too_large) throw Failure("SkillHub package exceeds 20 MiB");
    if (error.kind == HttpError::Kind::broken) throw Failure("Failed to download SkillHub package");
    throw Failure("Could not reach SkillHub. Check the URL and network connection.");
  }
  // Looked at before the text is handed on, so that the page of a refusal isn't unpacked as a
  // package.
  check_hub_status(reply.status);
  return std::move(reply.text);
}

InstalledSkill install_from_hub(const std::string& package, const MarketInstallation& market,
                                const fs::path& directory, SkillLocation level) {
  const auto id = split_market_id(package);
  if (!id) throw Failure("Invalid SkillHub skill coordinate");
  const std::string slug(id->item);
  const SkillTarget target(directory, slug);
  const SkillReceipt receipt{
      .level = std::string(to_word(level)), .dir_name = slug, .installation_id = package};
  // Fetched before publish() is called, so a failed download ends the installation before any
  // folder is filled.
  const std::string bytes = download(market, slug);
  return publish(target, level, {package, receipt, [&](const fs::path& folder) {
                                   unpack_skill_package(bytes, folder);
                                   write_hub_origin(folder, package);
                                 }});
}

// The installer of the skills' own makers, with a home of its own that it can't do any harm in.
Command installer(const std::string& coordinate, const fs::path& sandbox,
                  const ManagedRuntimes& runtimes) {
  const auto npx = runtimes.resolve("npx");
  if (!npx) {
    throw Failure("Command 'npx' is not available. Install Node.js or configure Marivex runtimes.");
  }
  // The first -y is for npx, which may otherwise ask before it fetches a package, the second for
  // the installer itself. It works in the project folder of the sandbox, where
  // install_from_repository() looks for the result.
  Command command{.program = npx->program,
                  .arguments = {"-y", "skills", "add", coordinate, "-y", "-a", "universal"},
                  .directory = sandbox / "project",
                  .pipe_output = true,
                  .pipe_errors = true};
  // Programs find their home by different variables, depending on the platform and on their
  // habits, so all of these lead into the sandbox.
  for (const char* name : {"HOME", "USERPROFILE", "APPDATA", "LOCALAPPDATA", "XDG_CONFIG_HOME",
                           "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"}) {
    command.environment[name] = sandbox / "home";
  }
  for (const char* name : {"TMPDIR", "TMP", "TEMP"}) command.environment[name] = sandbox / "tmp";
  // Git fails at once instead of asking for a password that nobody could type.
  command.environment["GIT_TERMINAL_PROMPT"] = "0";
  // npx starts other programs in turn, and they have to be found as well.
  if (const auto path = runtimes.search_path(own_search_path())) {
    command.environment["PATH"] = *path;
  }
  return command;
}

// The second text only counts when the first is blank: after a failure the errors go first, after
// a success the ordinary output.
std::string preview(std::string_view first, std::string_view second) {
  return shortened(to_utf8(is_blank(first) ? trim(second) : trim(first)), 2000, "...");
}

std::string run_installer(Command command) {
  Output output;
  try {
    output = run(std::move(command), {.time = std::chrono::seconds(120), .output = 65536});
  } catch (const TimedOut&) {
    throw Failure("Skill installer timed out");
  } catch (const std::system_error& error) {
    throw Failure("Failed to start skills installer: " + os_error(error.code()));
  }
  if (!output.status.success()) {
    throw Failure(fill_in("Skill installer failed ({}): {}", output.status.describe(),
                          preview(output.errors, output.text)));
  }
  const std::string said = preview(output.text, output.errors);
  // Never empty, so publish() doesn't put its own sentence in place of this one.
  return said.empty() ? "Skill downloaded successfully." : said;
}

InstalledSkill install_from_repository(const std::string& package, const MarketInstallation& market,
                                       const fs::path& directory, SkillLocation level,
                                       const ManagedRuntimes& runtimes) {
  // The coordinate may come with this prefix or without it. The receipt has it in both cases, so
  // owner/repository@lint and its long form count as the same installation.
  const std::string prefix = "plumira:" + market.base + "#";
  const std::string text = package.starts_with(prefix) ? package.substr(prefix.size()) : package;
  const auto coordinate = repository_coordinate(text);
  if (!coordinate) throw Failure("Expected an owner/repository@skill coordinate");
  const std::string name(coordinate->skill);
  // It has to last until publish() has returned, since the skill is copied out of it there.
  const TemporaryDirectory sandbox(place_for_programs());  // the installer downloads some
  for (const char* part : {"project", "home", "tmp"}) fs::create_directory(sandbox / part);
  Command command = installer(text, sandbox.path(), runtimes);
  const SkillTarget target(directory, name);
  const SkillReceipt receipt{
      .level = std::string(to_word(level)), .dir_name = name, .installation_id = prefix + text};
  std::string output = run_installer(std::move(command));
  // Links on the way to the sandbox are resolved first. Below it, each step must be a real
  // directory, so a link that the installer has left can't lead the copy elsewhere.
  fs::path source = fs::canonical(sandbox / "project");
  for (const std::string& part : {std::string(".agents"), std::string("skills"), name}) {
    source /= part;
    if (!is_real_directory(source)) throw Failure("Expected Skill directory: " + source.string());
  }
  return publish(target, level,
                 {*receipt.installation_id, receipt,
                  [&](const fs::path& folder) { copy_skill_tree(source, folder); }},
                 std::move(output));
}

}  // namespace

InstalledSkill install_skill(const std::string& package, const fs::path& directory,
                             SkillLocation level, const SkillMarketConfig& markets,
                             const ManagedRuntimes& runtimes) {
  // The prefix decides before the disk is asked, so a folder that happens to be called like a
  // market id isn't taken for the source. Without a prefix, an existing directory goes before a
  // coordinate, even if it is called owner/repository@skill.
  const bool is_from_market = package.starts_with("skillhub:") || package.starts_with("plumira:");
  std::error_code error;
  if (!is_from_market && fs::is_directory(package, error)) {
    return install_folder(package, directory, level);
  }
  const MarketInstallation market = resolve_market_installation(markets, package);
  return market.source.provider == "skillhub"
             ? install_from_hub(package, market, directory, level)
             : install_from_repository(package, market, directory, level, runtimes);
}

}  // namespace brask
