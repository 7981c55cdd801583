/*
 * Copies the AI models set up here into the app.json of another machine. sync_models() finds the
 * connected target, asks it by script where its settings are, reads them if they exist, and writes
 * back what merge_models() makes of both. The merging itself touches no machine, only text and
 * JSON. Whatever can't be read or understood ends in a Failure before anything is written.
 */
#include "remote/dispatch/model_sync.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "remote/dispatch/machine_facts.h"
#include "ssh/remote_files.h"

namespace brask {

namespace {

constexpr const char* kModels = "models";
// With how applications may spell them.
constexpr std::array<std::pair<const char*, const char*>, 4> kChoices = {
    {{"default_models", "defaultModels"},
     {"agent_model_defaults", "agentModelDefaults"},
     {"agent_model_selections", "agentModelSelections"},
     {"model_pools", "modelPools"}}};

// Where the program there has its settings, which isn't the same everywhere.
constexpr const char* kFindSettings = R"sh(LC_ALL=C
case "$(uname -s 2>/dev/null)" in
  Darwin) base="$HOME/Library/Application Support" ;;
  Linux) base="${XDG_CONFIG_HOME:-$HOME/.config}" ;;
  *) echo os=unsupported; exit 0 ;;
esac
if [ -d "$base/brask/config" ] || [ -x "$HOME/.local/bin/brask" ]; then
  dir="$base/brask/config"
else
  dir="$base/marivex/config"
fi
echo os=supported
printf 'dir=%s\n' "$dir"
if [ -f "$dir/app.json" ]; then echo config=1; else echo config=0; fi
)sh";

// Prints no "os" line, and no "config" line when the file is missing. The callers get an empty
// text for either, which counts as neither unsupported nor present.
constexpr const char* kFindOwnSettings = R"sh(dir="$HOME/.config/brask/config"
printf 'dir=%s\n' "$dir"
if [ -f "$dir/app.json" ]; then echo config=1; fi
)sh";

MachineFacts find_settings(const SshConnections::Active& machine) {
  const Output output =
      machine.target.run(machine.target.is_this_machine() ? kFindOwnSettings : kFindSettings);
  if (!output.status.success()) {
    // Some shells complain on the ordinary output, so that is quoted when the error output is
    // blank.
    const std::string said = to_utf8(is_blank(output.errors) ? output.text : output.errors);
    throw Failure(fill_in("inspect SSH dispatch target config failed (exit {}): {}",
                          output.status.code, trim(said)));
  }
  MachineFacts facts = read_facts(output.text);
  // Has to come before the look at "dir": on such a system the script leaves without printing one,
  // and the other message would mislead.
  if (facts["os"] == "unsupported") {
    throw Failure("model configuration sync supports only Linux and macOS SSH targets");
  }
  if (facts["dir"].empty()) {
    throw Failure("could not resolve the target Marivex/Brask config directory");
  }
  return facts;
}

}  // namespace

// Starts from the whole document there and replaces single entries of its "ai" section, so that
// all other settings survive. A missing or blank document counts as an empty object.
std::string merge_models(const std::optional<std::string>& there, const Json& here) {
  const Json& ours = here["ai"];
  if (!ours.object()) throw Failure("exported model configuration has no AI section");
  const JsonArray* const models = ours[kModels].array();
  if (!models) throw Failure("the controller has no configured AI models to sync");
  // Only an explicit false switches a model off; one that doesn't say counts as enabled.
  const auto is_enabled = [](const Json& model) { return model["enabled"] != false; };
  if (std::ranges::none_of(*models, is_enabled)) {
    throw Failure("no enabled AI model is configured on this device to sync");
  }
  Json merged = JsonObject();
  if (there && !is_blank(*there)) {
    try {
      merged = parse_json(*there);
    } catch (const JsonError& error) {
      throw Failure(std::string("target app.json exists but is not valid JSON; refusing to "
                                "overwrite it: ") +
                    error.what());
    }
  }
  if (!merged.object()) {
    throw Failure("target app.json is not a JSON object; refusing to overwrite it");
  }
  // Only a missing section is made. One of another type is refused below rather than replaced.
  if (!merged.find("ai")) merged.set("ai", JsonObject());
  JsonObject* const theirs = merged.object("ai");
  if (!theirs) {
    throw Failure("target app.json has a non-object `ai` section; refusing to overwrite it");
  }
  // The list is replaced, not joined: models that only the other machine had are gone afterwards.
  // Disabled ones are sent along too.
  theirs->set(kModels, *models);
  for (const auto& [name, other_name] : kChoices) {
    // Either spelling is read, the first one preferred, and the first is what gets written. So
    // "modelPools" here becomes "model_pools" there. A choice that is missing here leaves the one
    // there as it is.
    const Json* const choice = ours.find(name) ? ours.find(name) : ours.find(other_name);
    if (choice) theirs->set(name, *choice);
  }
  return write_json_pretty(merged);
}

void sync_models(const ConfigStore& config, const SshConnections& ssh,
                 const std::string& connection_id) {
  SshConnections::Active machine;
  try {
    machine = ssh.connected(connection_id);
  } catch (const Failure&) {
    throw Failure("SSH connection '" + connection_id + "' is not connected");
  }
  if (machine.target.container) {
    throw Failure("SSH dispatch does not support Docker-container connection targets");
  }
  const auto here = config.document();
  const MachineFacts facts = find_settings(machine);
  const std::string file = facts["dir"] + "/app.json";
  const RemoteFiles files(machine.target);
  std::optional<std::string> there;
  // Without a file, `there` stays empty and the merge starts afresh. A file that exists but can't
  // be read must not be taken for a missing one, or its other settings would be overwritten.
  if (facts["config"] == "1") {
    there = or_say("read existing target app.json; refusing to overwrite it blindly",
                   [&] { return files.read(file); });
  }
  const std::string merged = merge_models(there, *here);
  // The hash is that of the text the merge started from, so it has to be taken from `there` and
  // not from `merged`.
  or_say("Failed to sync model configuration to SSH target", [&] {
    // Keys may be among it. What has changed there meanwhile isn't lost.
    files.write_secret(file, merged, there ? to_hex(sha256(*there)) : "");
  });
}

}  // namespace brask
