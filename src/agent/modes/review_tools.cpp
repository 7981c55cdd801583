/*
 * Gives a reviewing agent two tools: one that runs a few Git commands for looking at changes, and
 * one that writes its verdict as Markdown and returns it as structured data. A Git command is
 * checked word by word as it is put together, judged again as a whole together with the files the
 * user keeps back, and then run by a shell. A verdict is checked, its findings are sorted into
 * four levels, and the counts can turn a pass into a block. Review files follow the slug rules of
 * plans.
 */
#include "agent/modes/review_tools.h"

#include <algorithm>
#include <array>
#include <map>

#include "agent/engine_session.h"
#include "agent/modes/plan_session.h"
#include "agent/permission/judge.h"
#include "agent/permission/shown_files.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/shell_command.h"
#include "agent/tools/tool_arguments.h"
#include "base/crypto/random.h"
#include "base/git/hide_no_texts.h"
#include "base/git/ignore_line.h"
#include "base/git/linked_tree.h"
#include "base/json/record_code.h"
#include "base/json/schema.h"
#include "base/json/texts_in.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

constexpr std::string_view kReviews = ".brask/reviews";

// The same form as for plans but in another folder, so a plan and its review may share a slug.
std::string path_of(std::string_view slug) { return fill_in("{}/{}.md", kReviews, slug); }

// What is reviewed may be somebody else's: a verdict isn't to get onto his branch.
void keep_out_of_git(const std::filesystem::path& workspace) {
  // The workspace needn't lie in a repository; without one there is no Git to hide the verdict
  // from.
  const auto git = git_directories(workspace);
  if (!git) return;
  attempt("review", "Git will show the verdict", [&] {
    // The line is anchored at the top of the repository, which may lie above the workspace: with
    // the workspace `/r/app` and the top `/r` it reads `/app/.brask/reviews/`.
    ignore_folder(git->top,
                  "/" + (workspace / kReviews).lexically_relative(git->top).native() + "/");
  });
}

// An argument as the shell has to read it. Quotes around the format of a log are the model's own.
std::string shell_word(const std::string& argument) {
  // Without a `=` this is npos, and the key is then the whole argument.
  const std::size_t equals = argument.find('=');
  const std::string key = argument.substr(0, equals);
  std::string word = argument;
  if (equals != argument.npos && (key == "--format" || key == "--pretty")) {
    std::string value = argument.substr(equals + 1);
    for (const char quote : {'"', '\''}) {
      // The length is tested first: a lone quote is both front and back, and taking 2 from a size
      // of 1 would wrap around.
      if (value.size() < 2 || value.front() != quote || value.back() != quote) continue;
      value = value.substr(1, value.size() - 2);
      break;
    }
    // Only one outer pair is taken off. No quote may be left after that, because the word may be
    // put between single quotes below, and one inside would close them.
    if (value.find_first_of("\"'") != value.npos) {
      refuse(fill_in("nested quotes are not allowed in GitInspect argument `{}`", argument));
    }
    word = key + "=" + value;
  } else if (argument.find_first_of("\"'") != argument.npos) {
    refuse(fill_in("quotes are not allowed in GitInspect argument `{}`", argument));
  }
  // `--format='%h %s'` has lost its own quotes by now and, for its space, becomes `'--format=%h
  // %s'`. `HEAD~1..HEAD` is quoted as well, for its `~`, while `--stat` goes through bare.
  return is_plain_word(word, "-_./:@%^=,+") ? word : "'" + word + "'";
}

// Has no permission_intents() of its own; what it refuses, it refuses in execute(): first by the
// form of the command in build_readonly_git_command(), then by what it would show in only_looks().
class GitInspectTool final : public KernelTool {
 public:
  std::string name() const override { return "GitInspect"; }
  std::string description() const override {
    return "Run a strictly read-only git inspection command (`status`, `diff`, `log`, `show`, or "
           "`branch` listing) in the workspace.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"subcommand", described(one_of({"status", "diff", "log", "show", "branch"}),
                                             "Read-only git subcommand to execute.")},
                    {"args", described(kTexts,
                                       "Optional safe read-only flags or refs (e.g. [\"--stat\"], "
                                       "[\"HEAD~1..HEAD\"], [\"-n\", \"10\", \"--oneline\"]).")}},
                   {"subcommand"});
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::string display_description(const Json& arguments) const override {
    // `diff` is just a label for a call without a subcommand; execute() refuses such a call.
    return "Inspect git " + std::string(arguments["subcommand"].text().value_or("diff"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // The setting can lower this bound but not raise it: 20'000 stays as it is, 100'000 becomes
    // 48'000.
    constexpr std::size_t kMostCharacters = 48'000;
    const auto subcommand = arguments["subcommand"].text();
    if (!subcommand) refuse("GitInspect requires `subcommand`");
    const std::string command =
        build_readonly_git_command(*subcommand, texts_in(arguments["args"]));
    // Asks by the name `Read`, so that what the user keeps from that tool counts for Git's output
    // too. The test is empty without a permission port, and its presence also picks the wording of
    // the refusal.
    const auto kept = context.permissions
                          ? context.permissions->kept_files("Read", ".", context.agent)
                          : PermissionPort::FileTest();
    // Judges the bare command, before prepare_command() works on it and the shell text is put in
    // front.
    if (!only_looks({command, ""}, context.workspace, kept)) {
      throw ToolError(
          ToolError::Kind::permission_denied,
          kept ? "the user keeps some of these files from being read; GitInspect shows changes in "
                 "the others when they are named one by one behind `--`, and with `--stat` or "
                 "`--name-only` it tells which files have changed"
               : "GitInspect shows no files that may hold keys, and runs no program that the "
                 "settings of a repository name");
    }
    const PreparedCommand prepared = prepare_command(command, context, true);
    // With the session, agents on other machines can read it as well.
    const auto whole =
        EngineSession(context.session_directory).outputs() / ("git_" + new_hex_id() + ".txt");
    const ExecResult result = in_workspace("GitInspect `" + command + "` failed", [&] {
      return context.workspace.exec_command(
          {.command = "sh -c " + shell_quote(std::string(kHideNoTexts) + prepared.line),
           .output_path = whole,
           .shell = context.config.shell_executable,
           .env = prepared.environment,
           .login = prepared.login,
           .timeout_secs = 30,
           .max_output_chars = std::min(context.config.tool_output_max_chars, kMostCharacters)});
    });
    // Takes the error of the deletion below, so a file that can't be removed doesn't turn a
    // finished inspection into a failure.
    std::error_code ignored;
    // That the output was cut is told by its naming the file with the whole text; the random id
    // keeps Git's own output from matching by chance. If nothing was cut, the answer is complete
    // and the file isn't needed any more.
    const bool is_cut = result.output.find(whole.native()) != std::string::npos;
    if (!is_cut) std::filesystem::remove(whole, ignored);
    // Git may well say nothing, for instance for a `diff` without changes. The model then gets the
    // exit code instead of an empty answer.
    return {.text = is_blank(result.output) ? fill_in("(no output; exit_code={})", result.exit_code)
                                            : result.output,
            .full_output_path = is_cut ? std::optional(whole.native()) : std::nullopt,
            .structured = Json{{"command", command},
                               {"exit_code", result.exit_code},
                               {"total_chars", result.output_chars},
                               {"truncated", is_cut}},
            .is_error = result.exit_code != 0};
  }
};

// `severity` is free text at this point and is sorted by level_of(). File, line, detail and fix
// may be missing, and finding_text() leaves out what isn't there.
struct ReviewFindingInput {
  std::string severity;
  std::string title;
  std::string file;
  std::optional<std::uint32_t> line;
  std::string detail;
  std::string fix;

  static void fields(auto& f, auto& it) {
    f("severity", it.severity, required);
    f("title", it.title, required);
    f("file", it.file);
    f("line", it.line);
    f("detail", it.detail);
    f("fix", it.fix);
  }
};

// `verdict` is what the model asks for; the outcome is settled in
// SaveReviewVerdictTool::execute(), where the findings can overrule it.
struct SaveReviewVerdictInput {
  std::string slug;
  std::string title;
  std::string verdict;
  std::string summary;
  std::optional<std::string> verification_scope;
  std::vector<ReviewFindingInput> findings;

  static void fields(auto& f, auto& it) {
    f("slug", it.slug, required);
    f("title", it.title, required);
    f("verdict", it.verdict, required);
    f("summary", it.summary, required);
    f("verificationScope", it.verification_scope);
    f("findings", it.findings);
  }
};

// How bad a finding is.
struct Level {
  // One level has three spellings: `name` is the key of the counts and of the structured output,
  // `shown` goes into the Markdown, and `severity` is the plain word given with each issue.
  const char* name;
  const char* shown;
  const char* severity;
};
constexpr Level kP0{"p0", "P0", "critical"};
constexpr Level kP1{"p1", "P1", "high"};
constexpr Level kP2{"p2", "P2", "medium"};
constexpr Level kNit{"nit", "NIT", "low"};

const Level& level_of(std::string_view severity) {
  // Takes more words than the schema offers, such as `blocker`, `major` and `moderate`. Case and
  // outer spaces don't matter, so `Blocker` is P0. `low` and `nit` need no entry, because whatever
  // isn't found counts as a nit.
  static const std::map<std::string, const Level*, std::less<>> kWords = {
      {"p0", &kP0},    {"critical", &kP0}, {"blocker", &kP0}, {"p1", &kP1},      {"high", &kP1},
      {"major", &kP1}, {"p2", &kP2},       {"medium", &kP2},  {"moderate", &kP2}};
  const auto found = kWords.find(to_lower(trim(severity)));
  return found == kWords.end() ? kNit : *found->second;
}

std::string finding_text(std::size_t number, const ReviewFindingInput& finding) {
  const std::string file(trim(finding.file));
  std::string place;
  if (!file.empty()) {
    place = finding.line ? fill_in(" (`{}:{}`)", file, *finding.line) : fill_in(" (`{}`)", file);
  }
  std::string text = fill_in("{}. **[{}]** {}{}\n", number, level_of(finding.severity).shown,
                             trim(finding.title), place);
  if (!is_blank(finding.detail)) text += fill_in("   - **Issue**: {}\n", trim(finding.detail));
  if (!is_blank(finding.fix)) text += fill_in("   - **Recommended Fix**: {}\n", trim(finding.fix));
  return text;
}

// Throws ToolError unless all is there that a verdict needs.
SaveReviewVerdictInput read_verdict(const Json& arguments) {
  // As with plans, the permission and the writing both go through here and so agree on the path.
  // An unknown severity or verdict isn't refused here; level_of() and execute() settle what it
  // means.
  auto review = read_arguments<SaveReviewVerdictInput>(arguments, "SaveReviewVerdict");
  review.slug = validate_plan_slug(review.slug);
  if (is_blank(review.title) || is_blank(review.summary)) {
    refuse("SaveReviewVerdict requires non-empty `title` and `summary`");
  }
  return review;
}

class SaveReviewVerdictTool final : public KernelTool {
 public:
  std::string name() const override { return "SaveReviewVerdict"; }
  std::string description() const override {
    return "Persist a structured cold-eyed review verdict (`pass` or `blocked`) and P0/P1/P2 "
           "findings strictly under `<workspace>/.brask/reviews/<slug>.md` so both the task dock "
           "and follow-up fix sessions can act on it.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"slug", described(kText,
                            "ASCII filename slug (`1..=64` letters, digits, `-`, `_`). Saved to "
                            "`.brask/reviews/<slug>.md`.")},
         {"title", described(kText, "Short review title.")},
         {"verdict", described(one_of({"pass", "blocked"}),
                               "Overall verdict. Automatically upgraded to `blocked` if any "
                               "P0/critical finding is present.")},
         {"verificationScope", described(one_of({"static_only", "with_external_test_evidence"}),
                                         "Whether this review is static inspection only (default) "
                                         "or backed by verified test evidence.")},
         {"summary", described(kText, "Concise executive verdict summary.")},
         {"findings", list_of(members({{"severity", one_of({"p0", "p1", "p2", "nit", "critical",
                                                            "high", "medium", "low"})},
                                       {"title", kText},
                                       {"file", kText},
                                       {"line", kCount},
                                       {"detail", kText},
                                       {"fix", kText}},
                                      {"severity", "title"}))}},
        {"slug", "title", "verdict", "summary"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    return {WritePathIntent{path_of(read_verdict(arguments).slug)}};
  }
  std::string display_description(const Json& arguments) const override {
    return "Save review verdict " + path_of(arguments["slug"].text().value_or("review"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const SaveReviewVerdictInput review = read_verdict(arguments);
    const std::string& slug = review.slug;
    // operator[] makes a missing level 0, so a review without findings can still print all four
    // counts. The keys are views of Level::name, which points to literals and outlives the map.
    std::map<std::string_view, std::uint64_t> counts;
    JsonArray issues;
    std::string findings;
    for (const ReviewFindingInput& it : review.findings) {
      const Level& level = level_of(it.severity);
      ++counts[level.name];
      // The number comes from the issues already stored, so this has to stand before push_back():
      // with none stored, the first finding is 1.
      findings += finding_text(issues.size() + 1, it);
      // Detail and fix stand in the Markdown alone; the structured issues carry what is needed to
      // list and place a finding.
      issues.push_back({{"severity", level.severity},
                        {"level", level.name},
                        {"title", it.title},
                        {"file", it.file},
                        {"line", it.line}});
    }
    const std::string word = to_lower(trim(review.verdict));
    // One P0 blocks whatever the model said: `pass` with a `critical` finding becomes BLOCKED,
    // while `pass` with three `high` ones stays PASS. `fail` is taken for `blocked`, although the
    // schema doesn't offer it.
    const bool blocked = counts["p0"] > 0 || word == "blocked" || word == "fail";
    const char* verdict = blocked ? "BLOCKED" : "PASS";
    const std::string given(trim(review.verification_scope.value_or("")));
    // A missing or blank scope becomes `static_only`, the lesser claim, so test evidence is
    // mentioned only when the model stated it.
    const std::string scope = given.empty() ? "static_only" : given;

    const std::string path = path_of(slug);
    // Comes before the file is written, so that Git doesn't show the verdict in between. It is
    // skipped when here() gives no path.
    if (const auto here = context.config.workdir.here()) keep_out_of_git(*here);
    const std::string text = fill_in(
        "# {}\n\n- **Review ID**: `{}`\n- **Verdict**: `{}` (P0: {}, P1: {}, P2: {}, Nit: {})\n"
        "- **Verification Scope**: `{}`\n\n## Summary\n\n{}\n\n## Findings\n\n{}",
        trim(review.title), slug, verdict, counts["p0"], counts["p1"], counts["p2"], counts["nit"],
        scope, trim(review.summary),
        findings.empty() ? "No blocking or material defects found.\n" : findings);
    in_workspace("SaveReviewVerdict failed to write " + path,
                 [&] { write_document(context, path, text); });
    return {.text = fill_in(
                "Saved review verdict `{}` to `{}` (P0:{} P1:{} P2:{} Nit:{}, scope={}).", verdict,
                path, counts["p0"], counts["p1"], counts["p2"], counts["nit"], scope),
            .full_output_path = context.config.workdir.text + "/" + path,
            .structured = Json{{"slug", slug},
                               {"path", path},
                               {"verdict", blocked ? "blocked" : "pass"},
                               {"verificationScope", scope},
                               {"p0", counts["p0"]},
                               {"p1", counts["p1"]},
                               {"p2", counts["p2"]},
                               {"nit", counts["nit"]},
                               {"issues", std::move(issues)}}};
  }
};

}  // namespace

// Makes one shell line from the model's words, or throws. Each argument is tested for shell
// characters, then against the forbidden flags, then by the rules of its subcommand, and is quoted
// last by shell_word(). The arguments keep their order, which matters to Git for what stands
// behind `--`.
std::string build_readonly_git_command(std::string_view given,
                                       const std::vector<std::string>& arguments) {
  // The same five stand in input_schema() and in the text of the refusal below, so they have to be
  // changed together.
  constexpr std::array kSubcommands = {"status", "diff", "log", "show", "branch"};
  // Compared with the flag in lower case and without its value, so an entry has to be written that
  // way to match.
  constexpr std::array kForbidden = {"-d",     "--delete", "-m",      "--move",       "-c",
                                     "--copy", "-f",       "--force", "--ext-diff",   "--textconv",
                                     "-o",     "--output", "--exec",  "--upload-pack"};
  const std::string subcommand = to_lower(trim(given));
  if (std::ranges::find(kSubcommands, subcommand) == kSubcommands.end()) {
    refuse(fill_in(
        "unsupported GitInspect subcommand `{}`; allowed: status, diff, log, show, branch", given));
  }
  std::string command = "git --no-pager " + subcommand;
  for (const std::string& raw : arguments) {
    const std::string argument(trim(raw));
    // A blank argument is dropped; passed on, it would reach the shell as an empty word.
    if (argument.empty()) continue;
    // Refused even where shell_word() would quote them, so a format such as `--format=%h|%s` fails
    // here.
    if (argument.find_first_of(";|&`$<>\n\r") != argument.npos) {
      refuse(fill_in("disallowed shell metacharacter in GitInspect argument `{}`", argument));
    }
    // `--output=x` is looked up as `--output`. Lower case puts `-D` under `-d`, and likewise `-M`
    // under `-m`, whatever the subcommand is.
    const std::string flag = to_lower(argument.substr(0, argument.find('=')));
    if (std::ranges::find(kForbidden, flag) != kForbidden.end()) {
      refuse(fill_in("mutating or unsafe flag `{}` is not permitted in read-only GitInspect",
                     argument));
    }
    // `git branch` with a bare word creates a branch of that name. The rule is plain, so a pattern
    // that follows `--list` as an argument of its own is refused as well.
    if (subcommand == "branch" && !argument.starts_with('-')) {
      refuse(
          "GitInspect `branch` only permits read-only listing flags (e.g. `--list`, `-a`, `-v`), "
          "not creating branches");
    }
    // The refusal names the call that does give these figures, so the model can go on with it at
    // once.
    if (subcommand == "status" && (argument == "--stat" || argument == "--shortstat")) {
      refuse(
          fill_in("GitInspect `status` does not support `{}`; use `subcommand: \"diff\"` with "
                  "`args: [\"{}\"]` instead",
                  argument, argument));
    }
    command += " " + shell_word(argument);
  }
  // Short and joined forms of flags do the same as the long ones.
  if (!only_reads(command)) {
    refuse(
        fill_in("mutating or unsafe flag `{}` is not permitted in read-only GitInspect", command));
  }
  return command;
}

// Neither tool has fields, so it makes no difference how many instances there are or who shares
// one.
std::shared_ptr<const KernelTool> git_inspect_tool() { return std::make_shared<GitInspectTool>(); }
std::shared_ptr<const KernelTool> save_review_verdict_tool() {
  return std::make_shared<SaveReviewVerdictTool>();
}

}  // namespace brask
