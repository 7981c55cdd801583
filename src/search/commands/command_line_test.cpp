/*
 * Runs a small command tree through run_command and checks the status, both output streams and
 * what the command received. FindArgs has a member for each kind of value that options can be
 * bound to, and find() writes what it got into the global text ran. The helper run() clears that
 * text, captures the output and returns everything as one Result, so an empty ran proves that the
 * command was not started.
 */
#include "search/commands/command_line.h"

#include <gmock/gmock.h>

#include <array>

namespace brask::search {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

enum class Kind { trigram, sparse };
// In the order of the enumerators, because a word's position is cast to Kind. The second word
// differs from its enumerator, which shows that only the words count.
constexpr auto words(Kind) { return std::array{"trigram", "sparse-ngram"}; }

struct FindArgs {
  std::filesystem::path repo;
  std::string pattern;
  std::optional<std::string> language;
  std::uint32_t most = 1;
  Kind kind = Kind::sparse;
  bool hidden = false, ignore_case = false;
  std::vector<std::string> globs;
  std::vector<std::filesystem::path> paths;
  std::optional<double> ratio;

  void list(OptionList& options) {
    options.required("repo", repo);
    options.argument("PATTERN", pattern);
    options.optional("language", language);
    options.optional("max-segments", most);
    options.optional("tokenizer", kind);
    options.optional("hidden", hidden, '.');
    options.optional("ignore-case", ignore_case, 'i');
    // Needed for "-g -x" below: without it -x would be taken for an option and -g would lack its
    // value.
    options.optional("glob", globs, 'g').takes_hyphens = true;
    // Listed after PATTERN, so the first value that stands alone is the pattern and the others are
    // paths.
    options.argument("PATH", paths);
    options.optional("ratio", ratio);
  }
};

std::string ran;
void find(const FindArgs& args) {
  ran = args.repo.string() + " " + args.pattern + " " + args.language.value_or("none") + " " +
        std::to_string(args.most) + " " + words(args.kind)[static_cast<int>(args.kind)] +
        (args.hidden ? " hidden" : "") + (args.ignore_case ? " ignore-case" : "");
  for (const std::string& glob : args.globs) ran += " glob " + glob;
  for (const auto& path : args.paths) ran += " in " + path.string();
  if (args.ratio) ran += " ratio " + std::to_string(*args.ratio);
}

struct Result {
  int status;
  std::string ran, out, error;
};

Result run(const std::vector<std::string_view>& arguments) {
  const Command root{.name = "tool",
                     .about = "Does things",
                     .commands = {{.name = "engine", .commands = {command("find", find)}}}};
  // Otherwise a refused command would seem to have run with the text of an earlier one.
  ran.clear();
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  const int status = run_command(root, "1.2", arguments);
  return {status, ran, testing::internal::GetCapturedStdout(),
          testing::internal::GetCapturedStderr()};
}

TEST(CommandLine, ReadsOptionsInAnyOrderAndForm) {
  // Only what is required is given, so 1 and sparse-ngram are the defaults of FindArgs.
  EXPECT_EQ(run({"engine", "find", "foo", "--repo", "r"}).ran, "r foo none 1 sparse-ngram");
  // Covers a value that contains '=', two switches in one argument, and a pattern that starts with
  // '-' after "--".
  EXPECT_EQ(run({"engine", "find", "--repo=a=b", "-.i", "--max-segments", "12", "--tokenizer",
                 "trigram", "--language", "rs", "--", "-x"})
                .ran,
            "a=b -x rs 12 trigram hidden ignore-case");
  // Paths may stand between options, and globs keep their order whichever form they come in. A
  // comma doesn't split a value: a,b stays one glob.
  EXPECT_EQ(run({"engine", "find", "foo", "--repo", "r", "src", "-ig*.h", "lib", "-g", "-x",
                 "--glob=a,b", "--ratio", "0.25"})
                .ran,
            "r foo none 1 sparse-ngram ignore-case glob *.h glob -x glob a,b in src in lib ratio "
            "0.250000");
}

TEST(CommandLine, RefusesWhatItDoesNotUnderstand) {
  const std::vector<std::string_view> good = {"engine", "find", "--repo", "r", "foo"};
  const auto error_with = [&](std::vector<std::string_view> more) {
    // The valid arguments come first, so only the added ones can be at fault.
    more.insert(more.begin(), good.begin(), good.end());
    const Result result = run(more);
    EXPECT_EQ(result.status, 2);
    EXPECT_THAT(result.ran, IsEmpty());
    return result.error;
  };
  EXPECT_THAT(error_with({"--ratio", "1.5x"}), HasSubstr("'1.5x'"));
  EXPECT_THAT(error_with({"--unknown"}), HasSubstr("'--unknown'"));
  // A first --repo is already among the valid arguments.
  EXPECT_THAT(error_with({"--repo", "s"}), HasSubstr("multiple times"));
  EXPECT_THAT(error_with({"--hidden=yes"}), HasSubstr("unexpected value"));
  EXPECT_THAT(error_with({"--language"}), HasSubstr("a value is required"));
  // -1 looks like an option, so the complaint is about a missing value and names the option.
  EXPECT_THAT(error_with({"--max-segments", "-1"}), HasSubstr("--max-segments <MAX_SEGMENTS>"));
  // One more than the largest 32-bit value, 4294967295.
  EXPECT_THAT(error_with({"--max-segments", "4294967296"}), HasSubstr("invalid value"));
  EXPECT_THAT(error_with({"--tokenizer", "Trigram"}),
              HasSubstr("[possible values: trigram, sparse-ngram]"));
  EXPECT_THAT(run({"engine", "find", "foo"}).error, HasSubstr("--repo <REPO>"));
  EXPECT_THAT(run({"search"}).error, HasSubstr("unrecognized subcommand 'search'"));
  // Only the root knows the version, so further down the option is unexpected.
  EXPECT_EQ(run({"engine", "--version"}).status, 2);
}

// Required options appear in the usage line in the order of listing, --repo before PATTERN. Help
// must look the same whether asked for before the command's name or after it.
TEST(CommandLine, HelpsWhoeverAsks) {
  for (const auto& [arguments, usage] :
       std::vector<std::pair<std::vector<std::string_view>, std::string>>{
           {{"--help"}, "Does things\n\nUsage: tool <COMMAND>"},
           {{"help", "engine"}, "Usage: tool engine <COMMAND>"},
           {{"engine", "find", "-h"}, "Usage: tool engine find --repo <REPO> <PATTERN>"},
           {{"help", "engine", "find"}, "Usage: tool engine find --repo <REPO> <PATTERN>"},
           {{"-V"}, "tool 1.2\n"},
       }) {
    const Result result = run(arguments);
    EXPECT_EQ(result.status, 0);
    EXPECT_THAT(result.out, StartsWith(usage));
  }
  // Nothing at all is a question as well, but not what a script wanted.
  for (const Result& result : {run({}), run({"engine"})}) {
    // The same command list as in help, but on the error stream and with a failing status.
    EXPECT_EQ(result.status, 2);
    EXPECT_THAT(result.error, HasSubstr("Commands:"));
  }
}

}  // namespace
}  // namespace brask::search
