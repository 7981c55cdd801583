/*
 * Answers what is known of a program from its name, and of an option from the option's name. The
 * knowledge is one constant table, with a map from names to rows that is filled once. A caller
 * first gets the row from find_row, since the other lookups need its texts, and then hands the
 * row's options to find_option for an option that it meets. These texts are cut into entries anew
 * at each call. The rows and names that come out point into constant data, so nobody has to free
 * them.
 */
#include "agent/permission/program_table.h"

#include <unordered_map>

#include "base/text/contains_any.h"
#include "base/text/lines.h"

namespace brask {

namespace {

// The pieces of a long text are joined with nothing between them, so a piece that another one
// follows needs a space at its end, or two entries become one. "!" has to be the first of the
// letters for words and "+" the second, and a row needs one letter besides these. The reader of
// words knows find, openssl, go, rg and diff by the whole text of their names, and tar by how its
// row begins. Another name in such a row would change how its words are read.
constexpr ProgramRow kPrograms[] = {
    // Of files
    // What stands behind their other options passes for files that aren't there.
    {"cat tac rev nl od cmp comm", "f", "*"},
    {"head", "f", "* c:t n:t bytes:t lines:t"},
    {"tail", "f", "* c:t n:t s:t bytes:t lines:t"},
    {"less more", "f", "# N S R F X E e i I M m n s r g G"},
    {"cut", "f", "* b:t c:t d:t f:t"},
    {"diff", "f", "* r!r recursive!r x:e exclude:e X:f exclude-from:f from-file:f to-file:f"},
    {"wc", "t", "* files0-from:f"},
    {"file", "t", "* f:f files-from:f m:x magic-file:x d!x debug!x C!x compile!x"},
    {"du", "t", "* files0-from:f"},
    {"tree", "t",
     "* o:w output:w R!x fromfile!x fromtabfile!x gitfile:f infofile:f hintro:f houtro:f"},
    {"ls dir vdir pwd stat df realpath readlink which where type uname whoami id true false echo "
     "basename dirname md5sum sha1sum sha256sum get-childitem get-location test-path "
     "measure-object select-object sort-object write-output",
     "t", "*"},
    {"find", "t",
     "* not!n o!n or!n name:i iname:I exec!x execdir!x ok!x okdir!x delete!x fprint:w fprint0:w "
     "fls:w fprintf:w files0-from:f"},
    // In texts
    {"grep egrep fgrep", "pf",
     "* r!r R!R d:r recursive!r dereference-recursive!R directories:r e:P regexp:P f:F file:F A:t "
     "B:t C:t D:t m:t after-context:t before-context:t context:t include:i exclude:e exclude-dir:o "
     "exclude-from:f binary-files:t devices:t label:t max-count:t"},
    {"rg", "pf",
     "# L!L .!h u!u A:t a b B:t c C:t d:t e:P E:t f:F F g:i H i I j:t l m:t M:t n N o p P q r:t s "
     "S "
     "t:y T:Y U v V w x z 0 regexp:P file:F files!N type-list!N follow!L hidden!h unrestricted!u "
     "no-ignore!u no-ignore-vcs!u glob:i iglob:I glob-case-insensitive!n ignore-file:f pre:x "
     "hostname-bin:x type:y type-not:Y type-add:x type-clear:x after-context:t before-context:t "
     "context:t color:t count count-matches files-with-matches files-without-match fixed-strings "
     "heading help ignore-case invert-match json case-sensitive column line-number max-columns:t "
     "max-count:t max-depth:t max-filesize:t multiline multiline-dotall no-config no-filename "
     "no-heading no-line-number no-messages null only-matching passthru pcre2 pretty replace:t "
     "smart-case sort:t sortr:t stats text threads:t trim version vimgrep with-filename "
     "word-regexp line-regexp"},
    {"findstr", "pf", "*"},
    {"get-content select-string", "f", "*"},
    {"sed", "sf",
     "a b n E r s u z e:S i=E I=E f:x l:x binary expression:S in-place=E file:x quiet silent "
     "regexp-extended separate unbuffered null-data posix debug sandbox line-length=t"},
    {"sort", "f",
     "* k:t t:t S:t T:t key:t field-separator:t buffer-size:t temporary-directory:t parallel:t "
     "batch-size:t random-source:f o:w output:w compress-program:x files0-from:x"},
    {"uniq", "fw", "* f:t s:t w:t skip-fields:t skip-chars:t check-chars:t"},
    {"tr", "t", "*"},
    {"jq", "jf",
     "r j a c C M S s n e R h f:x from-file:x L:x arg:tt argjson:tt slurpfile:tf rawfile:tf "
     "args jsonargs tab indent:t raw-output raw-output0 join-output ascii-output compact-output "
     "color-output monochrome-output sort-keys slurp null-input exit-status raw-input unbuffered "
     "stream stream-errors seq help version"},
    {"yq", "jf",
     "r j c C M N P S e n R y Y p:t o:t I:t w:t s:x i!E inplace!E in-place!E split-exp:x "
     "from-file:x"},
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
    {"uptime free nproc groups seq sleep", "t", "*"},
    {"pdfinfo pdffonts", "f", "*"},
    {"arch", "C", ""},  // which starts others on Macs
    {"hostname", "x", "A d f i I s"},
    {"pgrep pidof", "t", "c f i l n o s v w x d:t g:t G:t P:t t:t u:t U:t"},
    {"test [", "t", "b c d e f g G h k L n N O p r s S t u v!x w x z"},

    // They show what is in files, and can do more.
    // Its long options have one dash: then what follows may be a file as well.
    {"xxd", "fb", "a b c:f C d e E g:f i l:f n:f o:f p r s:f u v"},
    {"awk gawk mawk nawk", "!xf", "F:t v:t f:X e:X i:x o:w d:w p:w"},
    {"perl", "!xf", "a c l n p s w W 0=t F:t i=E e:X E:X I:t M:t m:t"},
    {"hexdump strings base64 base32 basenc paste fold fmt pr column expand unexpand join sdiff "
     "m4 groff zcat "
     "zless zmore bzcat bzless bzmore xzcat xzless xzmore lzcat zstdcat lz4cat bat batcat",
     "!f", "* o:w output:w pager:L"},
    {"zgrep zegrep zfgrep bzgrep xzgrep zstdgrep", "!pf", "* e:P f:F"},
    {"openssl", "!t", "* in:f inkey:f key:f out:w"},
    {"shuf iconv", "!f", "* o:w output:w n:t f:t t:t i:t e"},
    {"source .", "!f", ""},
    {"ed ex vi vim nvim nano emacs", "!b", "* c:t"},
    {"view", "!f", "* c:t"},

    // They write files.
    {"cp", "!c>",
     "* a!B r!B R!B archive!B recursive!B n!Z no-clobber!Z S:t suffix:t t:> target-directory:> T!O "
     "no-target-directory!O"},
    {"mv", "!v>", "* S:t suffix:t t:> target-directory:>"},
    {"ln install", "!c>",
     "* g:t m:t o:t S:t t:> group:t mode:t owner:t suffix:t target-directory:>"},
    {"rsync", "!+c>",
     "* n!Z dry-run!Z list-only!Z ignore-existing!Z e:L rsh:L f:t filter:t B:t T:t exclude:t "
     "exclude-from:t include:t include-from:t "
     "files-from:f password-file:t remove-source-files!D del!T delete!T delete-before!T "
     "delete-during!T delete-delay!T delete-after!T delete-excluded!T"},
    {"scp", "!c>", "* c:t D:t F:t i:t J:t l:t o:t P:t S:L X:t"},
    {"curl", "!A",
     "* F:@ form:@ d:@ data:@ data-ascii:@ data-binary:@ "
     "data-raw:t data-urlencode:@ json:@ T:c upload-file:c K:Q config:Q b:f cookie:f o:w output:w "
     "c:w cookie-jar:w D:w dump-header:w H:@ header:@ u:t user:t A:t user-agent:t e:t referer:t "
     "X:t request:t m:t max-time:t w:@ write-out:@ r:t range:t C:t retry:t retry-delay:t "
     "connect-timeout:t E:t cert:t key:t cacert:t oauth2-bearer:t x:A proxy:A preproxy:A"},
    {"wget", "!A",
     "* i:Q input-file:Q post-file:c post-data:t body-file:c body-data:t header:t user:t "
     "password:t U:t user-agent:t t:t T:t P:t e:t execute:t O:w output-document:w o:w "
     "output-file:w use-askpass:L"},
    {kCompressors, "!v",
     "* c!k stdout!k to-stdout!k k!k keep!k l!k list!k t!k test!k S:t suffix:t"},
    {"zstd unzstd lz4 unlz4 brotli", "!c", "* rm!D o:w"},
    {"tar gtar bsdtar", "!c",
     "* x!B extract!B get!B t!Z list!Z O!Z to-stdout!Z k!Z keep-old-files!Z skip-old-files!Z "
     "f:V file:V C:U directory:U T:f files-from:f X:t exclude-from:t exclude:t transform:t "
     "to-command:L I:L use-compress-program:L F:L info-script:L new-volume-script:L "
     "checkpoint-action:L rsh-command:L remove-files!D"},
    {"cpio", "!+U",
     "* o!Z create!Z t!Z list!Z D:U directory:U F:c file:c H:t format:t E:f pattern-file:f"},
    {"zip", "!wc", "* b:t i:t n:t P:t t:t x:t exclude:t include:t m!D move!D unzip-command:L"},
    {"unzip", "!+c", "* d:U P:t x:t c!Z l!Z n!Z p!Z t!Z v!Z z!Z Z!Z"},
    {"patch", "!+bt",
     "* i:f input:f o:w output:w d:U directory:U r:t reject-file:t B:t prefix:t D:t ifdef:t F:t "
     "fuzz:t p:t strip:t V:t Y:t z:t suffix:t dry-run!Z"},
    {"split csplit", "!ct", "* a:t b:t C:t f:t l:t n:t t:t filter:L"},
    {"rm", "!D", "* r!r R!r recursive!r"},
    {"unlink rmdir", "!D", "*"},
    {"rimraf", "!v", "*"},
    {"tee touch sponge truncate shred", "!w",
     "* d:t n:t r:t s:t t:t date:t iterations:t reference:t size:t time:t"},
    {"dd", "!=", ""},

    // They start others.
    {"env", "C",
     "i 0 v u:t C:x S:L ignore-environment null unset:t chdir:x split-string:L debug "
     "block-signal=t default-signal=t ignore-signal=t list-signal-handling"},
    {"sudo doas", "!C",
     "A b B E e H i K k l N n P S s V v a:t C:t c:t D:x g:t h:t p:t R:t r:t T:t t:t U:t u:t "
     "askpass background preserve-env=t edit group:t set-home host:t login remove-timestamp "
     "reset-timestamp list non-interactive preserve-groups prompt:t chroot:t role:t stdin shell "
     "type:t command-timeout:t other-user:t user:t validate chdir:x close-from:t"},
    {"timeout", "!tC", "f p v k:t s:t foreground preserve-status verbose kill-after:t signal:t"},
    {"nice ionice chrt", "!C", "# t n:t c:t p:t P:t adjustment:t class:t classdata:t ignore"},
    {"time", "!C", "a l p q v f:t o:w append portability quiet verbose format:t output:w"},
    {"xargs", "!C",
     "0 o p r t x a:f d:t E:t e=t I:J i=J J:J L:t l=t n:t P:t R:t S:t s:t null arg-file:f "
     "delimiter:t eof=t replace=J max-lines=t max-args:t max-procs:t max-chars:t interactive "
     "no-run-if-empty open-tty process-slot-var:t show-limits verbose exit"},
    {"exec coproc", "!C", "c l a:t"},
    // Of their options nothing is known, so several words are tried.
    {"builtin busybox prlimit unshare setpriv choom runuser nsenter", "!C", ""},
    {"taskset setarch chroot", "!tC", ""},
    {"function", "!tC", ""},  // its name, and what it does
    {"command", "C", "p v!N V!N"},
    {"npx bunx", "!C", "y q yes quiet no p:t package:t c:L call:L"},
    {"stdbuf", "!C", "i:t o:t e:t input:t output:t error:t"},
    {"nohup setsid strace ltrace caffeinate unbuffer", "!C",
     "c f w i d s t:t e:t o:w p:t fork ctty wait"},
    {"flock", "!tC",
     "e s x n u F o v w:t E:t c:L exclusive shared nonblock unlock timeout:t "
     "conflict-exit-code:t close no-fork verbose command:L"},
    {"su", "!t", "l m p c:L s:t g:t G:t login command:L shell:t group:t preserve-environment"},
    {"script", "!t", "* c:L command:L"},
    {"eval watch", "!L", "b c d e g p t x n:t interval:t differences=t no-title beep exec color"},
    {"trap", "!Lt", "l p"},
    {"make gmake", "!M", "* E:L eval:L C:t f:M file:M makefile:M I:t j=t l=t o:t W:t"},
    {"cmake", "!M", "* E:L A:t B:t C:t D:t G:t P:t S:t T:t U:t W:t"},
    {"ctest", "!?", "* build-makeprogram:L overwrite:L test-command:L"},
    {"cargo", "!?", "* config:L"},
    {"go", "!?", "* exec:L toolexec:L vet vettool:L"},
    {"npm pnpm", "!?", "* browser:L editor:L git:L node-options:L script-shell:L shell:L viewer:L"},
    {"fd fdfind", "!?", "* d:t e:t E:t j:t S:t t:t x:L X:L exec:L exec-batch:L"},
    {kShells, "!gt", "* o:t O:t rcfile:g init-file:g"},
    {"python python3 pypy node nodejs ruby php lua", "!gt",
     "* c:X e:X r:X m:t W:t X:t env-file=f env-file-if-exists=f eval:X print:X"},
    {"gcc g++ cc c++ cpp clang clang++ as", "!g", "* o:w"},
};

// Hands over the entries in the order of the table. There is no way to stop early, so a visitor
// sees what stands behind a match too. The view is a copy, and the caller's own doesn't get
// shorter.
void for_each_option(std::string_view options, auto&& visit) {
  while (!options.empty()) {
    const std::string_view entry = take_until(' ', options);
    // The search begins at the second character, so the first one belongs to the name whatever it
    // is. "arg:tt" gives the name "arg", the sign ":" and the letters "tt". ".!h" gives ".", "!"
    // and "h".
    const std::size_t sign = entry.find_first_of(":=!", 1);
    visit(sign == entry.npos
              ? ProgramOption{entry}
              : ProgramOption{entry.substr(0, sign), entry[sign], entry.substr(sign + 1)});
  }
}

}  // namespace

// Looks for the name as it stands, then for what is left without the digits at its end. The second
// call ends there, as nothing remains to be cut. "perl5" becomes "perl", whose letters begin with
// "!", and its row is found. "head2" becomes "head", which has no "!", and so gives nothing.
// "base64" is in the table itself and isn't cut.
const ProgramRow* find_row(std::string_view name) {
  // A name of digits alone, such as "123", comes back here as an empty one: find_last_not_of gives
  // npos, and one more than that is 0.
  if (name.empty()) return nullptr;
  // Each command of a line is looked up for each rule.
  static const auto rows = [] {
    // The keys are views of the table's texts and the values point to its rows, which last as long
    // as the process. As a static of the function the map is filled at the first call, by one
    // thread even if several come at once.
    std::unordered_map<std::string_view, const ProgramRow*> all;
    for (const ProgramRow& row : kPrograms) {
      for (std::string_view names = row.names; !names.empty();) {
        // take_until also shortens names, which is what ends the loop. If a name stood in two
        // rows, the first would keep it, as try_emplace leaves what is there.
        all.try_emplace(take_until(' ', names), &row);
      }
    }
    return all;
  }();
  if (const auto found = rows.find(name); found != rows.end()) return found->second;
  // As in "perl5". What passes for one that only reads has to be called just so.
  const std::size_t version = name.find_last_not_of("0123456789") + 1;
  const auto* row = version < name.size() ? find_row(name.substr(0, version)) : nullptr;
  return row && row->words.starts_with('!') ? row : nullptr;
}

// An exact name wins, then one that begins with the given text, then "*". So "--arg" of jq is
// "arg:tt", though "args" and "argjson" begin with it too. The name has to come without its dashes
// and without a joined value.
std::optional<ProgramOption> find_option(std::string_view options, std::string_view name) {
  // What "*" stands for has no letters and so takes no value: the word behind it is read as one of
  // the program's own.
  constexpr ProgramOption kHarmless{"*"};
  // begun keeps the first entry that begins with the name until one comes that writes or runs
  // something. For sudo "--ch" begins "chroot:t", but "chdir:x" stands further on and takes its
  // place.
  std::optional<ProgramOption> exact, begun;
  bool takes_any = false;
  for_each_option(options, [&](const ProgramOption& option) {
    takes_any |= option.name == "*";
    if (option.name == name) exact = option;
    // One letter is no shortened name: jq has "version", but "-v" doesn't mean it here. An empty
    // name, as in "--=x", would otherwise begin every entry.
    if (name.size() < 2 || !option.name.starts_with(name)) return;
    // Who means another one gets an error from the program. What could do more counts here.
    if (!begun || contains_any(option.letters, {"w", "x", "E", "X"})) begun = option;
  });
  if (exact) return exact;
  if (begun) return begun;
  // The difference matters to the reader of words: with "*" the option changes nothing, and
  // without it the command no longer counts as one that only reads.
  return takes_any ? std::optional(kHarmless) : std::nullopt;
}

// Looks at what the program could do with other words, not at what a given command does. The
// reader needs this for words whose text isn't settled: "sort $X" might become "sort -o FILE", and
// sort has "o:w". For uniq the "w" among the letters for its words is enough.
bool can_do_more(const ProgramRow& program) {
  bool can = program.words.find('w') != program.words.npos;
  for_each_option(program.options, [&](const ProgramOption& option) {
    // does_more() doesn't look for "L", so a line for a shell is asked for on its own.
    can |= option.does_more() || option.letters == "L";
  });
  return can;
}

}  // namespace brask
