#include "agent/permission/programs.h"

#include <re2/re2.h>

#include <utility>

#include "agent/permission/git_call.h"
#include "agent/tool_effects.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/percent_decoded.h"
#include "base/text/shell_quote.h"

namespace brask {

namespace {

// A program is a row: its names, what its words are, and all its options.
//
// Words, of which the last letter holds for all that follow:
//   f  a file that it shows             c  a file or directory that it copies
//   t  a text, or a file that it names  v  the same, and the first one goes
//   p  a pattern                        w  a file that it writes
//   s  a script for sed                 D  a file that it removes
//   j  a program for jq                 x  anything may come of it
//   d  a time                           >  the last word of all: where it writes
//   %  what printf makes of the others  =  as for dd, "if=FILE" and "of=FILE"
//   l  files that it shows, with colons between them
//   g  a file of which it shows what it doesn't understand, where the line tells which one
//   b  a file that it shows and writes  K  the directory where it starts others
//   C  the command that it starts       L  a line for a shell
//   @  an address or a text, which can name a file as "file:///FILE" and "@FILE"
//   !  in front: it never passes for one that only reads
//
// An option takes what stands behind it or in the next word ("name:letters", one letter for each),
// or only what is joined to it ("name=letter"). Besides those above it can be
//   P  a pattern, so that no word is one      i e o  which files it looks into, which not, and
//   F  a file with patterns                          which directories not
//   I  names in any case, so that it may look into all
//   #  a number; less takes letters behind it, and what follows a "$", for more options
//   S  a script for sed in place of the word  y Y a  types of files in the same way, and new ones
//   X  the same for one that may do anything
// or change what the program does ("name!letter"):
//   r  goes through directories            N  tells names only, and takes no pattern
//   R  and through links there             E  writes the files that it would show
//   L  follows links                       x  writes or runs something
//   h  looks at hidden files               u  and at ignored ones
//   D  removes the files that it would name  n  means other files than those as well
//   k  removes none, though it mostly does  q  runs a program for each, which may remove it
//   T  removes what is where it writes
// "#" is a number for an option, and "*" any other option. Where that is missing, an option that
// isn't listed may do anything.
struct ProgramRow {
  std::string_view names, words, options;
};

constexpr std::string_view kShells = "sh bash dash zsh ksh fish";

constexpr ProgramRow kPrograms[] = {
    // Of files
    {"cat", "f",
     "A b e E l n s t T u v show-all number-nonblank show-ends number squeeze-blank show-tabs "
     "show-nonprinting help version"},
    {"tac", "f", "b r s:t before regex separator:t"},
    {"rev", "f", "0"},
    {"head", "f", "# c:t n:t q v z bytes:t lines:t quiet silent verbose zero-terminated"},
    {"tail", "f",
     "# c:t n:t f F q r v z s:t bytes:t lines:t follow=t retry pid:t quiet silent verbose "
     "sleep-interval:t max-unchanged-stats:t zero-terminated"},
    {"less", "f",
     "# N S R F X E e i I M m n s r g G c C f q Q u U w W J K L b:# h:# j:# p:# P:# x:# y:# z:# "
     "o:w O:w log-file:w LOG-FILE:w k:x T:x t:x lesskey-file:x lesskey-src:x lesskey-content:x "
     "tag:x tag-file:x cmd:x chop-long-lines quit-if-one-screen no-init RAW-CONTROL-CHARS "
     "raw-control-chars ignore-case IGNORE-CASE quit-at-eof QUIT-AT-EOF LINE-NUMBERS line-numbers "
     "squeeze-blank-lines pattern:#"},
    {"more", "f", "# d f l p c s u n:t"},
    {"nl", "f",
     "p b:t d:t f:t h:t i:t l:t n:t s:t v:t w:t body-numbering:t section-delimiter:t "
     "footer-numbering:t header-numbering:t line-increment:t join-blank-lines:t number-format:t "
     "no-renumber number-separator:t starting-line-number:t number-width:t"},
    {"cut", "f",
     "b:t c:t d:t f:t n s w z bytes:t characters:t delimiter:t fields:t complement "
     "only-delimited output-delimiter:t zero-terminated"},
    {"od", "f",
     "a b c d f i l o s x v A:t j:t N:t S:t t:t w=t address-radix:t skip-bytes:t read-bytes:t "
     "strings=t format:t output-duplicates width=t"},
    {"cmp", "f", "b i:t l n:t s print-bytes ignore-initial:t verbose bytes:t quiet silent"},
    {"comm", "f", "1 2 3 i z check-order nocheck-order output-delimiter:t total zero-terminated"},
    {"diff", "f",
     "r!r # N a b B c C:t d D:t e E F:t i I:t n p q s T t u U:t w W:t x:e X:f y Z recursive!r "
     "new-file text ignore-space-change ignore-blank-lines context=t unified=t brief normal ed rcs "
     "side-by-side width:t left-column suppress-common-lines show-c-function "
     "show-function-line:t label:t expand-tabs initial-tab tabsize:t "
     "report-identical-files no-dereference exclude:e exclude-from:f from-file:f to-file:f "
     "ignore-case ignore-all-space ignore-trailing-space ignore-matching-lines:t "
     "strip-trailing-cr minimal speed-large-files color=t"},
    {"wc", "t",
     "c m l L w bytes chars lines words max-line-length files0-from:f total:t help version"},
    {"file", "t", "* f:f files-from:f m:l magic-file:l d!x debug!x C!x compile!x"},
    {"du", "t", "* files0-from:f"},
    {"tree", "t",
     "* o:w output:w R!x fromfile!x fromtabfile!x gitfile:f infofile:f hintro:f houtro:f"},
    {"ls dir vdir pwd stat df realpath readlink which where type uname whoami id true false echo "
     "basename dirname md5sum sha1sum sha256sum get-childitem get-location test-path "
     "measure-object select-object sort-object write-output",
     "t", "*"},
    {"find", "t",
     "* not!n o!n or!n name:i iname:I exec!q execdir!q ok!q okdir!q delete!D fprint:w fprint0:w "
     "fls:w "
     "fprintf:w "
     "files0-from:f"},
    // In texts
    {"grep egrep fgrep", "pf",
     "# r!r R!R d:r A:t a b B:t c C:t D:t e:P E f:F F G h H i I l L m:t n o P q s T U v V w x y z "
     "Z "
     "recursive!r dereference-recursive!R directories:r regexp:P file:F after-context:t "
     "before-context:t context:t color=t colour=t include:i exclude:e exclude-dir:o "
     "exclude-from:f binary-files:t devices:t label:t max-count:t text byte-offset count "
     "extended-regexp fixed-strings basic-regexp perl-regexp no-filename with-filename ignore-case "
     "no-ignore-case files-with-matches files-without-match line-number only-matching quiet silent "
     "no-messages initial-tab binary invert-match version word-regexp line-regexp null-data null "
     "line-buffered help"},
    {"rg", "pf",
     "# L!L .!h u!u A:t a b B:t c C:t d:t e:P E:t f:F F g:i H i I j:t l m:t M:t n N o p P q r:t s "
     "S "
     "t:y T:Y U v V w x z 0 regexp:P file:F files!N type-list!N follow!L hidden!h unrestricted!u "
     "no-ignore!u no-ignore-dot!u no-ignore-exclude!u no-ignore-files!u no-ignore-global!u "
     "no-ignore-parent!u no-ignore-vcs!u glob:i iglob:I ignore-file:f pre:x hostname-bin:x "
     "after-context:t before-context:t context:t color:t colors:t column context-separator:t count "
     "count-matches crlf debug dfa-size-limit:t encoding:t engine:t field-context-separator:t "
     "field-match-separator:t files-with-matches files-without-match fixed-strings generate:t "
     "glob-case-insensitive!n heading help hyperlink-format:t ignore-case "
     "ignore-file-case-insensitive include-zero invert-match json line-buffered block-buffered "
     "byte-offset case-sensitive line-number line-regexp max-columns:t max-columns-preview "
     "max-count:t max-depth:t max-filesize:t mmap multiline multiline-dotall no-config no-filename "
     "no-heading no-hidden no-ignore-messages no-line-number no-messages no-mmap no-require-git "
     "no-unicode null null-data one-file-system only-matching passthru path-separator:t pcre2 "
     "pcre2-version pre-glob:t pretty quiet regex-size-limit:t replace:t search-zip smart-case "
     "sort:t sortr:t stats stop-on-nonmatch text threads:t trace trim type:y type-not:Y type-add:a "
     "type-clear:x version vimgrep with-filename word-regexp"},
    {"findstr", "pf", "*"},
    {"get-content select-string", "f", "*"},
    {"sed", "sf",
     "n E r s u z e:S i=E f:x expression:S in-place=E file:x quiet silent regexp-extended "
     "separate unbuffered null-data posix debug sandbox line-length=t"},
    {"sort", "f",
     "b c C d f g h i m M n r R s u V z k:t t:t S:t T:t o:w output:w compress-program:x "
     "files0-from:x key:t field-separator:t buffer-size:t temporary-directory:t parallel:t "
     "batch-size:t random-source:f sort:t check=t ignore-leading-blanks dictionary-order "
     "ignore-case general-numeric-sort human-numeric-sort ignore-nonprinting month-sort "
     "numeric-sort random-sort reverse version-sort debug merge stable unique zero-terminated"},
    {"uniq", "fw",
     "# c d D i u z f:t s:t w:t count repeated all-repeated=t group=t ignore-case skip-fields:t "
     "skip-chars:t check-chars:t unique zero-terminated"},
    {"tr", "t", "c C d s t complement delete squeeze-repeats truncate-set1"},
    {"jq", "jf",
     "r j a c C M S s n e R h f:x from-file:x L:x arg:tt argjson:tt slurpfile:tf rawfile:tf "
     "args jsonargs tab indent:t raw-output raw-output0 join-output ascii-output compact-output "
     "color-output monochrome-output sort-keys slurp null-input exit-status raw-input unbuffered "
     "stream stream-errors seq help version"},
    {"yq", "jf",
     "r j c C M N P S e n R y Y p:t o:t I:t w:t s:x i!E inplace!E in-place!E split-exp:x "
     "split-exp-file:x security-enable-system-operator!x from-file:x raw-output json-output "
     "compact-output color-output exit-status null-input prettyPrint colors no-colors no-doc "
     "unwrapScalar=t input-format:t output-format:t indent:t yaml-output width:t"},
    // About the system
    {"date", "d",
     "u R I=t d:t f:f r:t v:t j s:x set:x file:f date:t reference:t utc universal debug iso-8601=t "
     "rfc-3339:t rfc-email resolution"},
    {"printf", "%t", ""},
    {"printenv", "t", "0 null"},
    // Names of programs are for all to see. Their command lines can hold keys, and so "ps aux"
    // asks.
    {"ps", "x",
     "A a d e H j l L m N T w y C:t G:t g:t p:t q:t s:t t:t U:t u:t forest no-headers headers "
     "sort:t pid:t ppid:t user:t version"},
    {"uptime free nproc groups", "t", "*"},
    {"arch", "C", ""},  // which starts others on Macs
    {"hostname", "x", "A d f i I s"},
    {"pgrep pidof", "t", "c f i l n o s v w x d:t g:t G:t P:t t:t u:t U:t"},
    {"test [", "t", "b c d e f g G h k L n N O p r s S t u w x z"},  // "-v" can run commands

    // They show what is in files, and can do more.
    {"xxd", "fw",
     "a b c:t C d e E g:t i l:t n:t o:t p=t r s:t u v cols:t groupsize:t len:t name:t offset:t "
     "seek:t skip:t"},
    {"awk gawk mawk nawk", "!xf", "F:t v:t f:X e:X i:x o:w d:w p:w"},
    {"perl", "!xf", "a c l n p s w W 0=t F:t i=E e:X E:X I:t M:t m:t"},
    {"hexdump strings base64 base32 basenc paste fold fmt pr column expand unexpand join sdiff "
     "m4 groff zcat "
     "zless zmore bzcat bzless bzmore xzcat xzless xzmore lzcat zstdcat lz4cat bat batcat",
     "!f", "* o:w output:w"},
    {"zgrep zegrep zfgrep bzgrep xzgrep zstdgrep", "!pf", "* e:P f:F"},
    {"openssl", "!t", "* in:f inkey:f key:f out:w"},
    {"uuencode", "!ft", "*"},
    {"shuf iconv", "!f", "* o:w output:w n:t f:t t:t i:t e"},
    {"look", "!tf", "*"},
    {"source .", "!f", ""},
    {"ed ex vi vim nvim nano emacs", "!b", "* c:t"},
    {"view", "!f", "* c:t"},

    // They write files.
    {"cp", "!c>",
     "a b d f H i l L n p P r R s u v x S:t t:> Z backup=t archive force interactive link "
     "dereference no-clobber no-dereference preserve=t no-preserve:t parents recursive reflink=t "
     "remove-destination sparse:t strip-trailing-slashes symbolic-link suffix:t target-directory:> "
     "no-target-directory T update=t verbose one-file-system"},
    {"mv", "!v>",
     "b f i n u v S:t t:> T Z backup=t force interactive no-clobber strip-trailing-slashes "
     "suffix:t "
     "target-directory:> no-target-directory update=t verbose"},
    {"ln", "!c>",
     "b d f F h i L n P r s v S:t t:> T backup=t directory force interactive logical "
     "no-dereference physical relative symbolic suffix:t target-directory:> no-target-directory "
     "verbose"},
    {"install", "!c>", "* g:t m:t o:t S:t t:> group:t mode:t owner:t suffix:t target-directory:>"},
    {"rsync", "!c>",
     "* e:L rsh:L f:t filter:t B:t T:t exclude:t exclude-from:t include:t include-from:t "
     "files-from:f password-file:t remove-source-files!D del!T delete!T delete-before!T "
     "delete-during!T delete-delay!T delete-after!T delete-excluded!T"},
    {"scp", "!c>", "* c:t D:t F:t i:t J:t l:t o:t P:t S:L X:t"},
    {"curl", "!@",
     "* F:@ form:@ d:@ data:@ T:c upload-file:c K:f config:f b:f cookie:f o:w output:w c:w "
     "cookie-jar:w D:w dump-header:w"},
    {"wget", "!@",
     "* i:f input-file:f post-file:c body-file:c O:w output-document:w o:w output-file:w "
     "use-askpass:L"},
    {"gzip gunzip pigz unpigz bzip2 bunzip2 pbzip2 xz unxz lzma unlzma", "!v",
     "* c!k stdout!k to-stdout!k k!k keep!k l!k list!k t!k test!k S:t suffix:t"},
    {"zstd unzstd lz4 unlz4 brotli", "!c", "* rm!D o:w"},
    {"tar gtar bsdtar", "!c",
     "* f:c file:c C:t directory:t T:f files-from:f X:t exclude-from:t exclude:t transform:t "
     "to-command:L I:L use-compress-program:L F:L info-script:L new-volume-script:L "
     "checkpoint-action:L rsh-command:L remove-files!D"},
    {"zip", "!wc", "* b:t i:t n:t P:t t:t x:t exclude:t include:t m!D move!D unzip-command:L"},
    {"unzip 7z 7za 7zr 7zz", "!c", "* d:t P:t x:t"},
    {"split csplit", "!ct", "* a:t b:t C:t f:t l:t n:t t:t filter:L"},
    {"rm", "!D",
     "r!r R!r d f i I v W x recursive!r dir force interactive=t one-file-system no-preserve-root "
     "preserve-root=t verbose"},
    {"unlink rmdir", "!D", "*"},
    {"tee touch sponge", "!w", "a f i c m p d:t r:t t:t date:t reference:t time:t *"},
    {"truncate", "!w", "c o r:t s:t no-create io-blocks reference:t size:t"},
    {"shred", "!w", "f n:t s:t u v x z force iterations:t random-source:f size:t remove=t *"},
    {"dd", "!=", ""},

    // They start others.
    {"env", "C",
     "i 0 v u:t C:K S:L ignore-environment null unset:t chdir:K split-string:L debug "
     "block-signal=t default-signal=t ignore-signal=t list-signal-handling"},
    {"sudo doas", "!C",
     "A b B E e H i K k l N n P S s V v a:t C:t c:t D:K g:t h:t p:t R:t r:t T:t t:t U:t u:t "
     "askpass background preserve-env=t edit group:t set-home host:t login remove-timestamp "
     "reset-timestamp list non-interactive preserve-groups prompt:t chroot:t role:t stdin shell "
     "type:t command-timeout:t other-user:t user:t validate chdir:K close-from:t"},
    {"timeout", "!tC", "f p v k:t s:t foreground preserve-status verbose kill-after:t signal:t"},
    {"nice ionice chrt", "!C", "# t n:t c:t p:t P:t adjustment:t class:t classdata:t ignore"},
    {"time", "!C", "a l p q v f:t o:w append portability quiet verbose format:t output:w"},
    {"xargs", "!C",
     "0 o p r t x a:f d:t E:t e=t I:t i=t J:t L:t l=t n:t P:t R:t S:t s:t null arg-file:f "
     "delimiter:t eof=t replace=t max-lines=t max-args:t max-procs:t max-chars:t interactive "
     "no-run-if-empty open-tty process-slot-var:t show-limits verbose exit"},
    {"exec coproc", "!C", "c l a:t"},
    // Of their options nothing is known, so several words are tried.
    {"builtin busybox prlimit unshare setpriv choom runuser nsenter", "!C", ""},
    {"taskset setarch chroot", "!tC", ""},
    {"function", "!tC", ""},  // its name, and what it does
    {"command", "C", "p v!N V!N"},
    {"stdbuf", "!C", "i:t o:t e:t input:t output:t error:t"},
    {"nohup setsid strace ltrace caffeinate unbuffer", "!C",
     "c f w i d s t:t e:t o:w p:t fork ctty wait"},
    {"flock", "!tC",
     "e s x n u F o v w:t E:t c:L exclusive shared nonblock unlock timeout:t "
     "conflict-exit-code:t close no-fork verbose command:L"},
    {"su", "!t", "l m p c:L s:t g:t G:t login command:L shell:t group:t preserve-environment"},
    {"script", "!t", "* c:L command:L"},
    {"eval watch", "!L", "b c d e g p t x n:t interval:t differences=t no-title beep exec color"},
    {kShells, "!gt", "* o:t O:t rcfile:g init-file:g"},
    {"python python3 pypy node nodejs ruby php lua", "!gt", "* c:X e:X r:X m:t W:t X:t"},
    {"gcc g++ cc c++ cpp clang clang++ as", "!g", "* o:w"},
};

const ProgramRow* find_row(std::string_view name) {
  if (name.empty()) return nullptr;
  const auto* found = std::ranges::find_if(kPrograms, [&](const ProgramRow& program) {
    std::string_view names = program.names;
    while (!names.empty()) {
      if (take_until(' ', names) == name) return true;
    }
    return false;
  });
  if (found != std::end(kPrograms)) return found;
  // As in "perl5". What passes for one that only reads has to be called just so.
  const std::size_t version = name.find_last_not_of("0123456789") + 1;
  const auto* row = version < name.size() ? find_row(name.substr(0, version)) : nullptr;
  return row && row->words.starts_with('!') ? row : nullptr;
}

// One entry of a row's options.
struct ProgramOption {
  std::string_view name;
  char sign = 0;  // ":", "=" or "!"
  std::string_view letters = {};
};

void for_each_option(std::string_view options, auto&& visit) {
  while (!options.empty()) {
    const std::string_view entry = take_until(' ', options);
    const std::size_t sign = entry.find_first_of(":=!", 1);
    visit(sign == entry.npos
              ? ProgramOption{entry}
              : ProgramOption{entry.substr(0, sign), entry[sign], entry.substr(sign + 1)});
  }
}

std::optional<ProgramOption> find_option(std::string_view options, std::string_view name) {
  constexpr ProgramOption kHarmless{"*"};
  std::optional<ProgramOption> exact, begun;
  bool takes_any = false;
  for_each_option(options, [&](const ProgramOption& option) {
    takes_any |= option.name == "*";
    if (option.name == name) exact = option;
    if (name.size() < 2 || !option.name.starts_with(name)) return;
    // Who means another one gets an error from the program. What could do more counts here.
    if (!begun || contains_any(option.letters, {"w", "x", "E", "X"})) begun = option;
  });
  if (exact) return exact;
  if (begun) return begun;
  return takes_any ? std::optional(kHarmless) : std::nullopt;
}

// Whether one of its options, or of its words, has it write or run something.
bool can_do_more(const ProgramRow& program) {
  bool can = program.words.find('w') != program.words.npos;
  for_each_option(program.options, [&](const ProgramOption& option) {
    can |= option.letters.find_first_of("wxEX") != option.letters.npos;
  });
  return can;
}

// Whether a script only prints, deletes and replaces lines. All that it may hold is listed,
// so that no version of sed finds the end of an expression elsewhere.
bool is_plain_sed_script(const std::string& script) {
  static const RE2 plain([] {
    const auto expression = [](char end) {
      std::string text =
          R"((?:[^@\\\[\n]|\\[^\n]|\[\^?[^@\]\[\\\n^][^@\]\[\\\n]*\]|\[\^?\[:[a-z]+:\]\])*)";
      std::ranges::replace(text, '@', end);
      return text;
    };
    const std::string address = "(?:[0-9]+|\\$|/" + expression('/') + "/)";
    std::string command =
        "(?:" + address + "(?:,(?:" + address + "|\\+[0-9]+))? *!? *)?(?:[pdqDPNnGgHhx=]";
    for (const char end : {'/', '|', '#', ','}) {
      const std::string mark = end == '|' ? "\\|" : std::string(1, end);
      command += "|s" + mark + expression(end) + mark + expression(end) + mark + "[gpiI0-9]*";
    }
    command += ")";
    return " *" + command + "(?: *[;\n] *" + command + ")* *;? *";
  }());
  return RE2::FullMatch(script, plain);
}

// %n sets a variable, PATH for one, and zsh calculates numbers, which can run commands.
bool only_prints_texts(const std::string& format) {
  static const RE2 only_texts("(?:[^%]|%%|%[-0-9.]*[sbqc])*");
  return RE2::FullMatch(format, only_texts);
}

class WordsReader {
 public:
  explicit WordsReader(const ProgramRow& program)
      : letters_(program.words.substr(program.words.starts_with('!'))),
        options_(program.options),
        is_find_(program.names == "find"),
        has_long_options_(is_find_ || program.names == "openssl"),
        may_have_long_options_(program.names == "xxd"),
        is_rg_(program.names == "rg"),
        can_do_more_(can_do_more(program)) {
    touched.only_reads = letters_ == program.words;
    touched.searches = is_rg_ || program.names == "diff";
    touched.follows = program.names == "diff";
    touched.hidden = touched.ignored = !is_rg_;
    touched.shows_files = letters_.ends_with('f');
  }

  // `words` stand behind the name of the program.
  void read(std::span<const ShellWord> words) {
    rest_ = words;
    touched.only_reads &= !can_do_more_ || std::ranges::none_of(words, [](const ShellWord& word) {
      return word.may_be_more || word.is_unknown;
    });
    const std::size_t others_begin = letters_.find('C');
    while (!rest_.empty()) {
      const ShellWord word = take();
      const bool is_option = word.text.size() > 1 && word.text[0] == '-' && !is_behind_options_;
      if (word.text == "--" && !is_behind_options_) {
        is_behind_options_ = !is_find_;  // for which it ends nothing
      } else if (is_option) {
        read_option(word);
      } else if (words_.size() < others_begin) {
        words_.push_back(word);
      } else if (word.text.find('=') == word.text.npos) {
        // What follows belongs to another program.
        if (!only_names_) {
          command.push_back(word);
          command.insert(command.end(), rest_.begin(), rest_.end());
        }
        break;
      }
      // What is to be printed may look like an option.
      is_behind_options_ |= letters_.starts_with('%') && !words_.empty();
    }
    place_words();
  }

  Touched touched;
  std::vector<ShellWord> command;  // that it starts
  std::vector<std::string> scripts;
  std::optional<ShellWord> directory;  // where it starts others
  bool is_known = true;                // all of its options are

 private:
  ShellWord take() {
    const ShellWord word = rest_.front();
    rest_ = rest_.subspan(1);
    return word;
  }
  // What an option takes. Where the shell leaves nothing of it, the option takes another word, and
  // what follows may be files.
  ShellWord take_value() {
    ShellWord word = take();
    if (word.is_open) note_shift(rest_);
    return word;
  }
  void note_shift(std::span<const ShellWord> behind) {
    touched.may_shift = true;
    if (touched.shows_files) {
      touched.shown.insert(touched.shown.end(), behind.begin(), behind.end());
    }
  }

  static ShellWord part_of(const ShellWord& word, std::size_t begin) {
    ShellWord part = word;
    part.text.erase(0, begin);
    return part;
  }

  void read_option(const ShellWord& word) {
    const std::string_view text = word.text;
    // What stands behind "=" is nothing to xxd: it takes the next word.
    if (may_have_long_options_ && text.find('=') != text.npos) {
      touched.shown.insert(touched.shown.end(), rest_.begin(), rest_.end());
      touched.changed.insert(touched.changed.end(), rest_.begin(), rest_.end());
      return apply(std::nullopt, {});
    }
    if (text.starts_with("--") || has_long_options_) {
      const std::size_t begin = has_long_options_ ? 1 : 2;
      const std::size_t equals = has_long_options_ ? text.npos : text.find('=');
      return apply(find_option(options_, text.substr(begin, equals - begin)),
                   equals == text.npos ? std::nullopt : std::optional(part_of(word, equals + 1)));
    }
    if (may_have_long_options_ && text.size() > 2) {
      if (const auto option = find_option(options_, text.substr(1))) return apply(option, {});
    }
    for (std::size_t i = 1; i < text.size(); ++i) {
      auto option = find_option(options_, text.substr(i, 1));
      if (!option && text[i] >= '0' && text[i] <= '9') option = find_option(options_, "#");
      const bool takes_rest = !option || option->sign == ':' || option->sign == '=';
      const bool has_rest = takes_rest && i + 1 < text.size();
      apply(option, has_rest ? std::optional(part_of(word, i + 1)) : std::nullopt);
      if (has_rest) return;
    }
  }

  void apply(const std::optional<ProgramOption>& option, std::optional<ShellWord> joined) {
    if (!option) {
      is_known = touched.only_reads = false;
      if (joined) touched.shown.push_back(*std::move(joined));
    } else if (option->sign == '!' || option->letters == "E") {
      change(option->letters[0]);
    } else if (option->sign == '=') {
      if (joined) place(option->letters[0], *joined);
    } else {
      if (joined && joined->is_open && joined->is_unknown) note_shift(rest_);
      for (const char letter : option->letters) {
        if (!joined && rest_.empty()) {
          touched.only_reads = false;  // the program will complain
          return;
        }
        const bool is_next = !joined;
        const ShellWord value = joined ? *std::exchange(joined, std::nullopt) : take_value();
        place(letter, value);
        // On Macs many programs know no options behind the first file.
        const bool may_be_file = is_next && letter == 't' && option->name.size() == 1;
        if (may_be_file && touched.shows_files && !words_.empty()) touched.shown.push_back(value);
      }
    }
  }

  void change(char letter) {
    switch (letter) {
      case 'r':
      case 'R':
        touched.searches = touched.removes_below = true;
        touched.follows |= letter == 'R';
        return;
      case 'L':
        touched.follows = true;
        return;
      case 'h':
      case 'u':
        touched.hidden = true;
        touched.ignored |= letter == 'u';
        return;
      case 'N':
        only_names_ = true;
        return;
      case 'n':
        names_others_ = true;
        return;
      case 'E':
        edits_ = true;
        break;
      case 'q': {
        constexpr std::string_view kRemove[] = {"rm", "unlink", "shred", "truncate"};
        if (rest_.empty() || !contains(kRemove, program_name(rest_[0].text))) break;
        [[fallthrough]];
      }
      case 'D':
        removes_ = touched.removes_below = true;
        break;
      case 'k':
        keeps_ = true;
        return;
      case 'T':
        empties_target_ = true;
        break;
      default:
        break;
    }
    touched.only_reads = false;
  }

  void place(char letter, const ShellWord& word) {
    auto& scope = touched.scope;
    switch (letter) {
      case 't':
        return;
      case 'f':
      case 'F':
        has_pattern_ |= letter == 'F';
        touched.shown.push_back(word);
        return;
      case 'l':
        for (std::string_view rest = word.text; !rest.empty();) {
          ShellWord file = word;
          file.text = take_until(':', rest);
          touched.shown.push_back(std::move(file));
        }
        return;
      case 'p':
      case 'P':
        has_pattern_ = true;
        return;
      case 'r':
        return change('r');
      case 'i':
        if (is_rg_) return scope.globs.push_back(word.text);
        // For grep the last one counts that fits a file, so this may take back what was left out.
        names_others_ |= std::ranges::any_of(scope.globs, [](const std::string& glob) {
          return glob.starts_with('!') && !glob.ends_with('/');
        });
        // Who first leaves out directories looks into all others.
        if (scope.globs.empty() || !scope.globs[0].starts_with('!')) add_name("", word.text, "");
        return;
      case 'I':
        names_others_ = true;
        return;
      case 'e':
        return add_name("!", word.text, "");
      case 'o':
        return add_name("!", word.text, "/");
      case '#':
        touched.only_reads &= !word.text.empty() && !word.is_unknown &&
                              word.text.find_first_not_of("0123456789") == std::string::npos;
        return;
      case 'y':
        scope.types.push_back(word.text);
        return;
      case 'Y':
        scope.type_not.push_back(word.text);
        return;
      case 'a':
        scope.type_add.push_back(word.text);
        return;
      case 's':
      case 'S':
        has_pattern_ |= letter == 'S';
        if (!is_plain_sed_script(word.text)) {
          place_files_of_sed(word.text);
          touched.only_reads = false;
        }
        // Not everywhere an option counts as one behind the first file.
        touched.only_reads &= (letter == 's' || words_.empty()) && !word.is_unknown;
        return;
      case 'j':
        // Whatever it may open.
        touched.only_reads &= !contains_any(word.text, {"import", "include", "load", "eval"});
        touched.tells_keys |= contains_any(word.text, {"env", "ENV"});
        return;
      case 'd':
        touched.only_reads &= word.text.starts_with('+');  // a number sets the clock
        return;
      case '%':
        touched.only_reads &= !word.is_unknown && !word.may_be_more && only_prints_texts(word.text);
        return;
      case '=':
        if (word.text.starts_with("if=")) touched.shown.push_back(part_of(word, 3));
        if (word.text.starts_with("of=")) touched.changed.push_back(part_of(word, 3));
        return;
      case '@': {
        const bool is_local = word.text.starts_with("file://");
        const std::size_t begin =
            is_local ? word.text.find_first_of("/$", 7) : word.text.find_first_of("@<") + 1;
        if (begin == 0 || begin == word.text.npos) return;
        ShellWord file = part_of(word, begin);
        if (is_local) file.text = percent_decoded(file.text);
        file.text.resize(std::min(file.text.find(';'), file.text.size()));  // "@FILE;type=…"
        touched.shown.push_back(std::move(file));
        return;
      }
      case 'c':
      case 'v':
        touched.copied.push_back(word);
        if (letter == 'v') touched.removed.push_back(word);
        touched.removes_below |= letter == 'v';
        return;
      case '>':
        target_ = word;
        return;
      case 'g':
        if (!word.is_unknown) touched.shown.push_back(word);
        break;
      case 'b':
        touched.shown.push_back(word);
        [[fallthrough]];
      case 'w':
        touched.changed.push_back(word);
        break;
      case 'K':
        directory = word;
        break;
      case 'D':
        touched.removed.push_back(word);
        break;
      case 'L':
        scripts.push_back(word.text);
        break;
      case 'X':
        has_pattern_ = true;
        [[fallthrough]];
      default:
        touched.runs_texts |=
            contains_any(word.text, {"system", "exec", "popen", "spawn", "run", "`", "|"});
        break;
    }
    touched.only_reads = false;
  }

  // Those that a script names as "r FILE" and "w FILE", which go on to the end of their line.
  void place_files_of_sed(std::string_view script) {
    static const RE2 kFile("(?m)(?:^|[^A-Za-z\\\\])([rRwW])[ \t]*([^ \t\n][^\n]*)$");
    re2::StringPiece rest(script.data(), script.size());
    for (std::string sign, file; RE2::FindAndConsume(&rest, kFile, &sign, &file);) {
      const bool reads = sign == "r" || sign == "R";
      (reads ? touched.shown : touched.changed).push_back({.text = file});
    }
  }

  // For all but rg braces are letters like others, and only plain names mean the same to them.
  void add_name(const char* before, std::string name, const char* behind) {
    names_others_ |= name.starts_with('!') || contains_any(name, {"/", "\\"});
    for (std::size_t at = 0; (at = name.find_first_of("{}", at)) != name.npos; at += 3) {
      name.replace(at, 1, std::string{'[', name[at], ']'});
    }
    touched.scope.globs.push_back(before + name + behind);
  }

  void place_words() {
    constexpr std::string_view kOfYq[] = {"e", "ea", "eval", "eval-all"};
    std::string_view letters = letters_;
    const std::string_view first = letters.substr(0, 1);
    if (first == "j" && words_.size() > 1 && contains(kOfYq, words_[0].text)) {
      words_.erase(words_.begin());
    }
    if (only_names_) {
      letters = "t";
      touched.searches = touched.shows_files = false;
    }
    // "find . ! -name x" means all others.
    names_others_ |= is_find_ && std::ranges::find(words_, "!", &ShellWord::text) != words_.end();
    if (names_others_) touched.scope = {};
    if (has_pattern_ && (first == "p" || first == "s" || first == "x")) letters.remove_prefix(1);
    const bool has_target = letters.ends_with('>');
    if (has_target) letters.remove_suffix(1);
    if (has_target && !target_ && words_.size() > 1) {
      target_ = words_.back();
      words_.pop_back();
    }
    for (std::size_t i = 0; i < words_.size(); ++i) {
      const ShellWord& word = words_[i];
      const char letter = letters[std::min(i, letters.size() - 1)];
      // Several files can take the place of one word, and the second would be written.
      const bool may_be_several = word.text.find_first_of("*?[{") != std::string::npos;
      touched.only_reads &= !may_be_several || letters.find('w') == letters.npos;
      touched.names_place |= letter == 'f';
      const bool takes_any = i + 1 >= letters.size() && (letter == 'f' || letter == 't');
      if (word.is_open && !takes_any) note_shift(std::span(words_).subspan(i));
      place(letter, word);
      // Where nobody knows all options, any word may be a file.
      if (!is_known && touched.shows_files && letter != 'f') touched.shown.push_back(word);
    }
    if (edits_)
      touched.changed.insert(touched.changed.end(), touched.shown.begin(), touched.shown.end());
    if (removes_) touched.removed = words_.empty() ? std::vector{ShellWord{.text = "."}} : words_;
    if (keeps_) touched.removed.clear();
    if (!target_) return;
    if (empties_target_) touched.removed.push_back(*target_);
    touched.removes_below |= empties_target_;
    touched.changed.push_back(*target_);
    for (const ShellWord& copied : touched.copied) {
      ShellWord inside = *target_;
      inside.text += "/" + copied.text.substr(copied.text.rfind('/') + 1);
      touched.changed.push_back(std::move(inside));
    }
  }

  const std::string_view letters_, options_;
  const bool is_find_, has_long_options_, may_have_long_options_, is_rg_, can_do_more_;
  std::span<const ShellWord> rest_;
  std::vector<ShellWord> words_;
  std::optional<ShellWord> target_;
  bool is_behind_options_ = false, has_pattern_ = false, only_names_ = false, edits_ = false,
       removes_ = false, keeps_ = false, empties_target_ = false, names_others_ = false;
};

std::span<const ShellWord> arguments_of(const ShellCommand& command) {
  return std::span(command.words).subspan(1);
}

// Our own tools, called from a shell.
bool mcp_reads(std::span<const ShellWord> arguments) {
  if (arguments.empty()) return false;
  if (equal_ignoring_case(arguments[0].text, "tools")) return true;
  return equal_ignoring_case(arguments[0].text, "call") && arguments.size() >= 3 &&
         arguments[1].text == "brask-orchestration" &&
         reads_from_outside(arguments[2].text, OutsideCaller::shell_command);
}

bool is_shell(std::string_view name) {
  const ProgramRow* row = find_row(name);
  return row && row->names == kShells;
}

// Whether what it packs goes to its output, where everybody can read it.
bool prints_archive(const ProgramRow& program, std::span<const ShellWord> arguments) {
  const bool is_tar = program.names.starts_with("tar ");
  if ((!is_tar && program.names != "zip") || arguments.empty()) return false;
  const bool is_told = std::ranges::any_of(arguments, [](const ShellWord& word) {
    return word.text == "-" || word.text == "/dev/stdout";
  });
  // "tar cf FILE"
  const std::string& first = arguments[0].text;
  return is_told || (is_tar && !has_option(arguments, "f", {"file"}) &&
                     (first.starts_with('-') || first.find('f') == first.npos));
}

// "-c", also behind other letters.
bool takes_line(const ShellWord& word) {
  return word.text.starts_with('-') && !word.text.starts_with("--") &&
         word.text.find('c') != word.text.npos;
}

}  // namespace

std::optional<Touched> touched_by(const ShellCommand& command) {
  // Others look into the project first, and run or fetch the version that it names.
  constexpr std::string_view kTellVersion[] = {"python", "python3", "node", "gcc",     "g++",  "cc",
                                               "c++",    "clang",   "make", "clang++", "cmake"};
  if (command.words.empty()) return std::nullopt;
  const std::string name = program_name(command.words[0].text);
  const bool asks_version = command.words.size() == 2 && command.words[1].text == "--version";
  if (asks_version && contains(kTellVersion, name)) return Touched();
  if (name == "brask-mcp") return Touched{.only_reads = mcp_reads(arguments_of(command))};
  const ProgramRow* row = find_row(name);
  if (!row) return std::nullopt;
  WordsReader reader(*row);
  reader.read(arguments_of(command));
  Touched& touched = reader.touched;
  touched.only_reads &= reader.command.empty();
  if (is_shell(name) && std::ranges::any_of(arguments_of(command), takes_line)) {
    touched.shown.clear();  // the first word is no file, but a line
  }
  if (prints_archive(*row, arguments_of(command))) {
    touched.searches = true;
    std::ranges::move(touched.copied, std::back_inserter(touched.shown));
    touched.copied.clear();
  }
  touched.tells_keys |= reader.command.empty() && (name == "env" || name == "printenv");
  const bool has_more = std::ranges::any_of(arguments_of(command), [](const ShellWord& word) {
    return word.text.starts_with('+') &&
           word.text.find_first_not_of("0123456789", 1) != word.text.npos;
  });
  if (has_more && (name == "less" || name == "more")) touched.only_reads = false;  // "+!COMMAND"
  return std::move(touched);
}

std::vector<ShownWord> words_shown(const ShellCommand& command, const Touched& touched) {
  std::vector<ShownWord> words;
  // Whatever the program is for, the shell opens these.
  for (const ShellWord& word : command.inputs) words.push_back({word});
  for (const ShellWord& word : touched.shown) words.push_back({word, touched.searches});
  for (const ShellWord& word : touched.copied) words.push_back({.word = word, .is_copied = true});
  const bool reads_input = !touched.ignored && (command.reads_pipe || !command.inputs.empty());
  if (touched.searches && touched.shows_files && !touched.names_place && !reads_input) {
    words.push_back({{.text = "."}, true});
  }
  return words;
}

Started started_by(const ShellCommand& command) {
  Started started;
  if (command.words.empty()) return started;
  const std::string name = program_name(command.words[0].text);
  const auto arguments = arguments_of(command);
  if (is_shell(name)) {
    if (std::ranges::none_of(arguments, takes_line)) return started;
    for (const ShellWord& word : arguments) {
      if (!word.text.starts_with('-')) started.scripts.push_back(word.text);
    }
    return started;
  }
  if (name == "find") {
    constexpr std::string_view kRunForEach[] = {"-exec", "-execdir", "-ok", "-okdir"};
    std::string finds = "find";
    for (std::size_t i = 0; i < arguments.size(); ++i) {
      if (!contains(kRunForEach, arguments[i].text)) {
        // What is for the shell stays so.
        const auto& [text, is_unknown, may_be_more, is_open, end, lines] = arguments[i];
        finds += " " + (is_open || is_unknown ? text : shell_quote(text));
        continue;
      }
      ShellCommand each{.gets_more = true, .source = finds};
      while (++i < arguments.size() && arguments[i].text != ";" && arguments[i].text != "+") {
        each.words.push_back(arguments[i]);
      }
      started.commands.push_back(std::move(each));
    }
    return started;
  }
  if (const auto git = read_git_call(command, {})) {
    const auto& words = git->command.words;
    const std::string_view runs = git->subcommand() == "submodule" ? "foreach"
                                  : git->subcommand() == "bisect"  ? "run"
                                                                   : "";
    auto begin = std::ranges::find(words, runs, &ShellWord::text);
    if (runs.empty() || begin == words.end()) return started;
    begin = std::find_if(begin + 1, words.end(),
                         [](const ShellWord& word) { return !word.text.starts_with('-'); });
    if (words.end() - begin == 1) {
      started.scripts = {begin->text};
    } else if (begin != words.end()) {
      started.commands = {{.words = {begin, words.end()}}};
    }
    return started;
  }
  const ProgramRow* row = find_row(name);
  if (!row) return started;
  WordsReader reader(*row);
  reader.read(arguments);
  started.scripts = std::move(reader.scripts);
  if (reader.directory) {
    started.commands = {{.words = {{.text = "cd"}, *reader.directory}, .runs_for_all = false}};
  }
  const std::size_t most = started.commands.size() + 2;
  // "eval" takes its words as one line.
  if (name == "eval") started.scripts = {joined(started.scripts, " ")};
  for (auto words = std::move(reader.command); !words.empty(); words.erase(words.begin())) {
    started.commands.push_back({.words = words, .gets_more = name == "xargs"});
    // Where an option isn't known, the first word may belong to it.
    if (reader.is_known || started.commands.size() == most) break;
  }
  return started;
}

bool reads_commands(const ShellCommand& command) {
  constexpr std::string_view kInputs[] = {"/dev/stdin", "/dev/fd/0", "/proc/self/fd/0"};
  if (command.words.empty()) return false;
  const std::string name = program_name(command.words[0].text);
  // Of "source <(…)" the reader of lines makes a command without arguments.
  if (!is_shell(name) && name != "source" && name != ".") return false;
  return std::ranges::all_of(arguments_of(command), [&](const ShellWord& word) {
    return contains(kInputs, word.text) || (word.text.starts_with('-') && !takes_line(word));
  });
}

bool may_run_texts(const ShellCommand& command) {
  constexpr std::string_view kTexts[] = {"commit", "merge", "tag",  "stash", "notes", "log",
                                         "grep",   "show",  "diff", "am",    "blame"};
  if (command.words.empty()) return false;
  if (program_name(command.words[0].text) != "git") {
    const auto touched = touched_by(command);
    return !touched || touched->runs_texts;
  }
  return std::ranges::none_of(command.words,
                              [&](const ShellWord& word) { return contains(kTexts, word.text); });
}

bool has_option(std::span<const ShellWord> words, std::string_view letters,
                const std::vector<std::string_view>& names) {
  return std::ranges::any_of(words, [&](const ShellWord& word) {
    const std::string_view option = std::string_view(word.text).substr(0, word.text.find('='));
    if (!option.starts_with('-')) return false;
    if (!option.starts_with("--")) return option.find_first_of(letters, 1) != option.npos;
    return option != "--" && std::ranges::any_of(names, [&](std::string_view name) {
             return name.starts_with(option.substr(2));
           });
  });
}

}  // namespace brask
