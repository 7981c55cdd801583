#include "remote/dispatch/baseline.h"

#include <fcntl.h>

#include <filesystem>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/file_digest.h"
#include "base/files/read_at.h"
#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "remote/dispatch/dispatch_rules.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Fetching and checking out a large repository takes its time.
Json ask_for_long(const DispatchHost& host, const std::string& method, const Json& params) {
  constexpr auto kLongest = std::chrono::minutes(30);
  auto reply = within(kLongest, [&] { return host.call(method, params, 2 * kLongest); });
  if (reply) return *std::move(reply);
  throw Failure("Target workspace operation timed out; retry with the same jobId");
}

// Sends all that the branch has, from where the host already has it.
void upload_bundle(const DispatchHost& host, const DispatchWorktree& worktree,
                   const std::string& job_id, std::uint64_t protocol_version) {
  constexpr std::size_t kPiece = 96 << 10;
  if (trim(git_text(worktree.path, {"rev-parse", "--is-shallow-repository"})) == "true") {
    throw Failure(
        "The repository is a shallow clone, which other machines can't work with; run `git fetch "
        "--unshallow` and try again");
  }
  const TemporaryDirectory directory;
  const std::string path = directory / "base.bundle";
  git_text(worktree.path, {"bundle", "create", path, "refs/heads/" + worktree.branch},
           {.changes = true, .writes = {directory.path()}});
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw std::system_error(errno, std::generic_category(), path);
  const std::uint64_t size = fs::file_size(path);

  const Json begun = host.call("__workspace_bundle_begin",
                               {{"protocolVersion", protocol_version},
                                {"jobId", job_id},
                                {"sha256", file_digest(file.get())},
                                {"size", size}},
                               kDispatchCallTime);
  if (begun["committed"] == true) return;
  const auto offset = begun["offset"].natural();
  if (begun["accepted"] != true || !offset || *offset > size) {
    throw Failure("Target refused the Git bundle or returned an invalid offset");
  }
  for (std::uint64_t at = *offset; at < size;) {
    const std::string bytes = read_at(file.get(), at, kPiece);
    if (bytes.empty()) throw Failure("Git bundle ended before its declared size");
    const Json received = host.call(
        "__workspace_bundle_chunk",
        {{"jobId", job_id}, {"offset", at}, {"dataBase64", to_base64(bytes)}}, kDispatchCallTime);
    at += bytes.size();
    if (received["accepted"] != true || received["offset"] != at) {
      throw Failure("Target returned a mismatched Git bundle receipt");
    }
  }
  if (ask_for_long(host, "__workspace_bundle_commit", {{"jobId", job_id}})["committed"] != true) {
    throw Failure("Target failed to import the dispatch Git bundle");
  }
}

}  // namespace

std::string DispatchBaseline::repository_key() const {
  const std::string identity = remote_url ? "remote:" + *remote_url : "local:" + worktree.project;
  return to_hex(sha256("marivex-dispatch-repo" + identity)).substr(0, 16);
}

DispatchBaseline make_baseline(const DispatchWorktree& worktree, bool with_changes) {
  const auto git = [&](std::vector<std::string> arguments, bool changes = false) {
    return std::string(trim(git_text(worktree.path, std::move(arguments), {.changes = changes})));
  };
  if (with_changes) {
    git({"add", "-A"}, true);
    if (!git({"diff", "--cached", "--name-only"}).empty()) {
      git({"-c", "commit.gpgsign=false", "-c", "user.name=Brask Dispatch", "-c",
           "user.email=dispatch@brask.invalid", "commit", "--no-verify", "-m", "Dispatch baseline"},
          true);
    }
  }
  DispatchBaseline baseline{.worktree = worktree, .commit = git({"rev-parse", "HEAD"})};
  const Output remote = run_git(worktree.path, {"remote", "get-url", "origin"});
  if (const auto url = trim(remote.text); remote.status.success() && is_shareable_remote(url)) {
    baseline.remote_url = url;
  }
  return baseline;
}

std::string provision_workspace(const DispatchHost& host, const DispatchBaseline& baseline,
                                const std::string& job_id, std::uint64_t protocol_version) {
  const std::string label = fs::path(baseline.worktree.project).filename();
  const Json wish = {
      {"protocolVersion", protocol_version},  {"jobId", job_id},
      {"repoKey", baseline.repository_key()}, {"projectLabel", label.empty() ? "project" : label},
      {"remoteUrl", baseline.remote_url},     {"baseCommit", baseline.commit},
      {"branch", baseline.worktree.branch}};
  Json receipt = ask_for_long(host, "__workspace_provision", wish);
  if (receipt["needsBundle"] == true && receipt["provisioned"] != true) {
    upload_bundle(host, baseline.worktree, job_id, protocol_version);
    receipt = ask_for_long(host, "__workspace_provision", wish);
  }
  const auto path = trimmed_text(receipt["workspacePath"]);
  if (!path || receipt["provisioned"] != true) {
    throw Failure("Target did not provision a managed worktree; check target disk and Git access");
  }
  return *path;
}

}  // namespace brask
