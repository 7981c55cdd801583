/*
 * Works out from the words of a shell command what it would read, write, remove and start.
 * touched_by and started_by find the program's row in the table and have a WordsReader go over the
 * words: options are handled as they come, and then the other words are sorted by the row's
 * letters. words_shown makes one list of paths from the result of touched_by, and needs the same
 * command with it. The remaining functions answer single questions, several of them from the same
 * row or result. Where touched_by gives nothing, the command is unknown, which isn't the same as
 * touching nothing.
 */
#include "agent/permission/programs.h"

#include <re2/re2.h>

#include <set>
#include <utility>

#include "agent/permission/git_call.h"
#include "agent/permission/program_table.h"
#include "agent/tool_effects.h"
#include "base/process/find_program.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/percent_decoded.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// The pattern for scripts with which sed only prints, deletes and replaces lines. To some versions
// a bracket hides what would end the text around it, as in "s/[/]/x/": no such script fits
// `everywhere`.
std::string plain_sed(bool everywhere) {
  std::string text, replace;
  // The order matters: "/" comes last, because text is used again behind the loop, for addresses
  // such as "/a/", which end with a slash.
  for (const std::string end : {",", "#", "|", "/"}) {
    // With everywhere the end is barred from brackets too. "s/[/]/x/" fits without it, where "[/]"
    // is one bracket, but not with it.
    const std::string in_set = R"([^\]\[\\\n)" + (everywhere ? end : "") + "]";
    text = R"((?:[^\\\[\n)" + end + R"(]|\\.|\[\^?\]?(?:)" + in_set +
           R"(|\\[^\]\n]|\[:\w+:\])*\])*[)" + end + "]";
    // Each round adds one way to write a replacement and ends with "|", to which the next one, or
    // at last the list of other commands, is joined. The flags "e" and "w" are left out, as with
    // them sed runs or writes something.
    replace +=
        "s[" + end + "]" + text + R"((?:[^\\\n)" + end + R"(]|\\.|\\\n)*[)" + end + "][gpiIm0-9]*|";
  }
  // Up to two addresses, then "{" or a command that ends at a semicolon, a brace or the end of the
  // line. "1,5p" fits. "1r a.txt" doesn't, as "r", "w" and "e" aren't among the commands. An empty
  // script fits too.
  return R"((?:[\s;}]*(?:(?:[0-9+~]+|\$|/)" + text + R"()[, ]*){0,2}[! ]*(?:\{|(?:)" + replace +
         R"([pdqDPNnGgHhx=][0-9]*|[:bt] *\w*|[aic] *(?:\\\n)?[^\n\\]*|#.*)[ \t]*(?:[;\n}]|$)))*[\s;}]*)";
}

bool is_plain_sed(const ShellWord& word, bool everywhere) {
  static const RE2 kVariable("\\$(\\{[^}]*\\}|\\w+)"), kHere(plain_sed(false)),
      kEverywhere(plain_sed(true));
  // This is a copy, so the word itself keeps its text. In an unknown word "${N}p" becomes "1p" and
  // fits. In others "$" is left alone, as "$p" has sed print the last line.
  std::string script = word.text;
  if (word.is_unknown) RE2::GlobalReplace(&script, kVariable, "1");  // most hold a number
  return script == "*" || RE2::FullMatch(script, everywhere ? kEverywhere : kHere);  // of a rule
}

// %n sets a variable, PATH for one, and zsh calculates numbers, which can run commands.
bool only_prints_texts(const std::string& format) {
  static const RE2 only_texts("(?:[^%]|%%|%[-0-9.]*[sbqc])*");
  return RE2::FullMatch(format, only_texts);
}

// What a path ends with. A variable may hold a whole path.
std::string last_name(const std::string& path) {
  static const RE2 kVariable("\\$\\{?([A-Za-z_][A-Za-z0-9_]*)\\}?");
  const std::string name = path.substr(path.rfind('/') + 1);
  std::string variable;
  return RE2::FullMatch(name, kVariable, &variable) ? "${" + variable + "##*/}" : name;
}

ShellWord part_of(const ShellWord& word, std::size_t begin) {
  ShellWord part = word;
  part.text.erase(0, begin);
  return part;
}

// Whether make runs something of the word in a shell: what stands behind "!=" or in "$(…)", and a
// command that a variable has for the Makefile. This may also be what another program says.
bool holds_command(const ShellWord& word) {
  const std::string_view value = trim(std::string_view(word.text).substr(word.text.find('=') + 1));
  const std::string_view first = value.substr(0, value.find_first_of(" \t"));
  // "CFLAGS=-O2 -g" and "NAMES=a b" start nothing, and "CC=gcc -m32" what "CC=gcc" does.
  static const RE2 kCompiler("(s?ccache )?(g?cc|[gc]\\+\\+|clang(\\+\\+)?)(-[0-9.]+)?( +-\\S*)*");
  // A value of several words counts if the first is a program that the table or the search path
  // knows, or has quotes or "=" in it. "SHOW=cat a" does, as cat has a row.
  const bool names_program =
      first.size() < value.size() && !first.starts_with('-') && !RE2::FullMatch(value, kCompiler) &&
      (contains_any(first, {"=", "'", "\"", "\\"}) || find_row(program_name(first)) ||
       find_program(first, split_search_path(own_search_path())));
  // "-" is a Makefile from the input, whose text isn't in the command. In a word that isn't
  // unknown a "$" stands for itself and gets to make, which expands it.
  return names_program || word.text == "-" || word.text.starts_with(".SHELLFLAGS") ||
         contains_any(word.text, {"!", ";", "|", "&", "<", ">", "(", "`", "\n", "-wrapper"}) ||
         (!word.is_unknown && word.text.find('$') != word.text.npos);
}

// Serves one command: make it from the row, call read() once, then take the results. Other words
// than options are kept until the end, because an option behind them can still change what they
// are. In "grep a b -e c" the pattern is c, and both a and b are files.
class WordsReader {
 public:
  explicit WordsReader(const ProgramRow& program)
      : letters_(program.words.substr(program.words.find_first_not_of("!+"))),
        options_(program.options),
        is_find_(program.names == "find"),
        has_long_options_(is_find_ || program.names == "openssl" || program.names == "go"),
        is_rg_(program.names == "rg"),
        is_tar_(program.names.starts_with("tar ")),
        can_do_more_(can_do_more(program)) {
    fills_ = program.words.starts_with("!+");
    // A row without "!" begins as one that only reads. From here on this is only taken back and
    // never given again, so a check that is added later can't undo an earlier one.
    touched.only_reads = letters_ == program.words;
    touched.searches = is_rg_ || program.names == "diff";
    touched.follows = program.names == "diff";
    touched.hidden = touched.ignored = !is_rg_;
    touched.shows_files = letters_.ends_with('f') || letters_.ends_with('W');
  }

  // `words` stand behind the name of the program.
  void read(std::span<const ShellWord> words) {
    rest_ = words;
    // A word whose text isn't settled may turn out to be an option. For a program that could write
    // by one, as sort does with "-o", that is enough.
    touched.only_reads &= !can_do_more_ || std::ranges::none_of(words, [](const ShellWord& word) {
      return word.may_be_more || word.is_unknown;
    });
    // The number of the program's own words before the command. "tC" gives 1: in "timeout 5 ls"
    // the 5 is kept and "ls" begins the command. Without "C" it is npos, and no command is looked
    // for.
    const std::size_t others_begin = letters_.find('C');
    for (bool is_first = true; !rest_.empty(); is_first = false) {
      ShellWord word = take();
      if (is_tar_ && is_first && !word.text.starts_with('-')) word.text.insert(0, "-");
      const bool is_option = word.text.size() > 1 && word.text[0] == '-' && !is_behind_options_;
      if (word.text == "--" && !is_behind_options_) {
        is_behind_options_ = !is_find_;  // for which it ends nothing
      } else if (is_option) {
        read_option(word);
      } else if (words_.size() < others_begin) {
        words_.push_back(word);
      } else if (word.text.find('=') == word.text.npos) {
        // What follows belongs to another program.
        if (!has("N")) {
          // Words with "=" have been passed over, so "env A=1 ls -l" starts "ls -l". For "command
          // -v ls" has("N") holds and nothing is started.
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
  bool starts_shell = false;  // for what stands in its words
  // In whose place it puts each word that it gives to others.
  std::optional<std::string> placeholder;
  bool is_known = true;  // all of its options are

 private:
  // Needs a word to be left, as the front of an empty span is undefined. The callers look at rest_
  // first.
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
  // The words are listed in addition to what they turn out to be later, so one may be there twice.
  // The result names too much rather than too little.
  void note_shift(std::span<const ShellWord> behind) {
    touched.may_shift = true;
    if (touched.shows_files) {
      touched.shown.insert(touched.shown.end(), behind.begin(), behind.end());
    }
  }

  void read_option(const ShellWord& word) {
    const std::string_view text = word.text;
    if (text.starts_with("--") || has_long_options_) {
      const std::size_t begin = text.starts_with("--") ? 2 : 1;
      // "--max-count=5" gives the name "max-count" and the joined part "5". For find, openssl and
      // go one dash begins such a name too, so "-name" isn't read letter by letter.
      const std::size_t equals = text.find('=');
      return apply(find_option(options_, text.substr(begin, equals - begin)),
                   equals == text.npos ? std::nullopt : std::optional(part_of(word, equals + 1)));
    }
    // Each letter is an option until one takes the rest: in "grep -nA3" n takes nothing and A gets
    // "3". An unknown letter takes the rest too, as it may be its value.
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
    touched.does_more |= option && option->does_more();
    if (!option) {
      is_known = touched.only_reads = false;
      if (joined) touched.shown.push_back(*std::move(joined));
    } else if (option->sign == '!' || option->letters == "E") {
      changes_ += option->letters[0];
    } else if (option->sign == '=') {
      if (joined) place(option->letters[0], *joined);
    } else {
      if (joined && joined->is_open && joined->is_unknown) note_shift(rest_);
      // One value for each letter, and a joined one goes to the first. "--arg a b" of jq has "tt"
      // and takes both, so that neither is read as the filter or a file.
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

  // Whether such options have come up as stand in the table with one of these letters behind "!".
  bool has(std::string_view letters) const {
    return changes_.find_first_of(letters) != changes_.npos;
  }

  // Handles the values of options and, called from place_words, the other words by the same
  // letters. A case that ends with return leaves only_reads to what it has set itself. One that
  // ends with break gets to the last line, which takes only_reads back. A new letter for something
  // harmless therefore has to return.
  void place(char letter, const ShellWord& word) {
    auto& scope = touched.scope;
    switch (letter) {
      case 't':
        return;
      case 'Q':
        touched.reached.push_back({.text = "$()", .is_unknown = true});
        [[fallthrough]];
      case 'f':
      case 'F':
        has_pattern_ |= letter == 'F';
        touched.shown.push_back(word);
        return;
      case 'p':
      case 'P':
        has_pattern_ = true;
        return;
      case 'r':
        changes_ += 'r';
        return;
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
      case 'y':
        scope.types.push_back(word.text);
        return;
      case 'Y':
        scope.type_not.push_back(word.text);
        return;
      case 's':
      case 'S': {
        static const RE2 kFile("([rRwW])\\s*([^\\s;}]+)");
        has_pattern_ |= letter == 'S';
        // Not everywhere an option counts as one behind the first file.
        touched.only_reads &= (letter == 's' || words_.empty()) && !word.is_unknown;
        // Two measures: only_reads needs a script that is plain everywhere, but one that is plain
        // here already returns before it counts as doing more.
        touched.only_reads &= is_plain_sed(word, true);
        if (is_plain_sed(word, false)) return;
        touched.does_more = true;
        // Looks for letters, not for sed's commands. "w b.txt" gives b.txt as changed and "r
        // a.txt" gives a.txt as shown, but parts of other texts may be taken for files as well.
        re2::StringPiece rest(word.text);
        for (std::string how, file; RE2::FindAndConsume(&rest, kFile, &how, &file);) {
          (to_lower(how) == "r" ? touched.shown : touched.changed).push_back({.text = file});
        }
        return;
      }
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
      case 'A':
        if (!word.text.starts_with("file://")) touched.reached.push_back(word);
        [[fallthrough]];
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
      case 'V':
        // The archive counts as copied in either case. Whether it is written is decided in
        // place_words, when all options are known.
        archive_ = word;
        [[fallthrough]];
      case 'c':
      case 'v':
        touched.copied.push_back(word);
        if (letter == 'v') touched.removed.push_back(word);
        touched.removes_below |= letter == 'v';
        return;
      case '>':
        target_ = word;
        return;
      case 'U':
        unpacks_in_ = word;
        return;
      case 'g':
        if (!word.is_unknown) touched.shown.push_back(word);
        place_files_in_quotes(word.text);  // "-p" of node is an option like others
        break;
      case 'b':
        touched.shown.push_back(word);
        [[fallthrough]];
      case 'w':
        touched.changed.push_back(word);
        touched.does_more = true;
        break;
      case 'J':
        // An empty one would be found at the start of every word when started_by looks for it.
        if (!word.text.empty()) placeholder = word.text;
        break;
      case 'M':
        starts_shell |= holds_command(word);
        break;
      case 'D':
        touched.removed.push_back(word);
        break;
      case 'L':
        scripts.push_back(with_lines(word));
        break;
      case 'X':
        has_pattern_ = true;
        [[fallthrough]];
      default:
        touched.runs_texts |=
            contains_any(word.text, {"system", "exec", "popen", "spawn", "run", "`", "|"});
        place_files_in_quotes(word.text);
        break;
    }
    touched.only_reads = false;
  }

  // A script mostly reads a file that it names.
  void place_files_in_quotes(const std::string& script) {
    // A name in quotes without spaces or wildcards is taken for a file, even where it is none.
    // "open('a.txt').read(); open('b.txt', 'w')" shows a.txt, b.txt and also w. The 'w' makes it a
    // script that writes.
    static const RE2 kName("[\"'`][+<>]*([^\"'`*?{$\\s\\[]+)[\"'`]");
    // As in 'open("a", "w")', 'print > "a"' and 'open F, ">a"'.
    static const RE2 kWrites(
        "[\"'](?:[wax]|r?[bt]?\\+)[bt+]*[\"']|(?:^|[^=])>\\s*[\"']|[\"']\\+?>|"
        "write_(?:text|bytes)|(?:write|append|copy)File|WriteStream|File\\.write|put_contents|"
        "truncate|shutil\\.copy");
    static const RE2 kRemoves(
        "unlink|rmtree|rmdir|rmSync|rename|(?:os\\.|^|[^.\\w])remove\\(|os\\.replace|"
        "\\brm\\(|FileUtils\\.|File\\.delete|shutil\\.move");
    // Who takes a text from one file may write it into another.
    static const RE2 kOnlyReads(
        "(?:\\bopen|readFile(?:Sync)?)\\(\\s*[\"'][^\"']*[\"']\\s*"
        "(?:,\\s*(?:encoding=)?[\"'](?:r[bt]?|utf-?8)[\"']\\s*)?\\)|"
        "Path\\([\"'][^\"']*[\"']\\)\\.read_");
    // Plain reads are cut from a copy. A name that is still found in the rest is used in another
    // way too. Of the names in "open('a.txt').read(); open('b.txt', 'w')" just a.txt counts as
    // only read.
    std::string others = script;
    RE2::GlobalReplace(&others, kOnlyReads, "");
    // A text without a space or "(" is more likely a file's name than a script, so "rename.py"
    // doesn't count as removing something.
    if (script.find_first_of(" (") != script.npos) {
      touched.script_writes |= RE2::PartialMatch(script, kWrites);
      touched.script_removes |= RE2::PartialMatch(script, kRemoves);
    }
    re2::StringPiece rest(script);
    for (std::string name; RE2::FindAndConsume(&rest, kName, &name);) {
      touched.shown.push_back({.text = name});
      if (others.find(name) == others.npos) touched.only_read.push_back(name);
    }
  }

  // For all but rg braces are letters like others, and only plain names mean the same to them.
  void add_name(const char* before, std::string name, const char* behind) {
    names_others_ |= name.starts_with('!') || contains_any(name, {"/", "\\"});
    // Each brace gets a set of its own: "a{b}" becomes "a[{]b[}]". The step of 3 passes what was
    // just put in, or the same brace would be found again without end.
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
    // These letters leave reading as it is. A letter that is new in the table takes only_reads
    // back until it is added here.
    touched.only_reads &= changes_.find_first_not_of("rRLhuNnk") == changes_.npos;
    touched.searches |= has("rR");
    touched.removes_below |= has("rRD");
    touched.follows |= has("RL");
    touched.hidden |= has("hu");
    touched.ignored |= has("u");
    names_others_ |= has("n");
    fills_ |= has("B");
    if (has("N")) {
      letters = "t";
      touched.searches = touched.shows_files = false;
    }
    // "find . ! -name x" means all others.
    names_others_ |= is_find_ && std::ranges::find(words_, "!", &ShellWord::text) != words_.end();
    if (names_others_) touched.scope = {};
    // This has to come before the loop, since placing a "p" there sets has_pattern_ as well.
    if (has_pattern_ && (first == "p" || first == "s" || first == "x")) letters.remove_prefix(1);
    const bool has_target = letters.ends_with('>');
    if (has_target) letters.remove_suffix(1);
    // In "cp a b d" the target is d, unless an option has named one. A single word stays what is
    // copied.
    if (has_target && !target_ && words_.size() > 1) {
      target_ = words_.back();
      words_.pop_back();
    }
    for (std::size_t i = 0; i < words_.size(); ++i) {
      const ShellWord& word = words_[i];
      const char letter = letters[std::min(i, letters.size() - 1)];
      // Several files can take the place of one word, and the second would be written.
      const bool may_write =
          word.text.find_first_of("*?[{") != std::string::npos && letters.find('w') != letters.npos;
      touched.only_reads &= !may_write;
      // Who allows "uniq *" thinks of reading.
      touched.does_more |= may_write && word.text != "*";
      touched.names_place |= letter == 'f';
      const bool takes_any = i + 1 >= letters.size() && (letter == 'f' || letter == 't');
      // If the shell leaves nothing of a word, the later ones move up to other letters: in "uniq
      // $A b" b is written, but without $A it is read. Where the last letter holds already and is
      // "f" or "t", moving up changes nothing.
      if (word.is_open && !takes_any) note_shift(std::span(words_).subspan(i));
      place(letter, word);
      // Where nobody knows all options, any word may be a file.
      if (!is_known && touched.shows_files && letter != 'f') touched.shown.push_back(word);
    }
    // Editing in place writes the files that would be shown, so this has to follow the loop that
    // lists them.
    if (has("E"))
      touched.changed.insert(touched.changed.end(), touched.shown.begin(), touched.shown.end());
    if (has("D")) touched.removed = words_.empty() ? std::vector{ShellWord{.text = "."}} : words_;
    if (has("k")) touched.removed.clear();
    // "tar cf a.tar d" writes the archive. "x" sets fills_ and "t" has "Z", so "xf" and "tf" leave
    // it alone. This stands before the search for "-" among the changed files, which has to find
    // the archive there.
    if (archive_ && !fills_ && !has("Z")) touched.changed.push_back(*archive_);
    const auto is_output = [](const ShellWord& it) {
      return it.text == "-" || it.text == "/dev/stdout";
    };
    if ((is_tar_ && !archive_) || std::ranges::any_of(touched.copied, is_output) ||
        std::ranges::any_of(touched.changed, is_output)) {
      // Everybody can read there what it packs.
      touched.searches |= !touched.copied.empty();
      // What is packed into the output is shown, not copied. The list is cleared because its words
      // can't be used after the move.
      std::ranges::move(touched.copied, std::back_inserter(touched.shown));
      touched.copied.clear();
    }
    const bool names_file = letters.starts_with('b') && !words_.empty();
    fills_ &= !has("Z") && !names_file;
    if (fills_ && !has_target) touched.filled = {unpacks_in_.value_or(ShellWord{.text = "."})};
    if (!target_) return;
    if (has("T")) touched.removed.push_back(*target_);
    touched.removes_below |= has("T");
    // Whether the target is a directory isn't known, so both cases count: "cp a/b.txt d" changes d
    // and d/b.txt. The loop adds one entry for each copied word, in their order and at the very
    // end of the list. words_shown counts back from there to pair them, so nothing may be added
    // behind.
    touched.changed.push_back(*target_);
    for (const ShellWord& copied : touched.copied) {
      ShellWord inside = *target_;
      if (!has("O")) {
        inside.text += "/" + last_name(copied.text);
        inside.is_unknown |= copied.is_unknown;
        inside.lines.insert(inside.lines.end(), copied.lines.begin(), copied.lines.end());
      }
      if (fills_) touched.filled.push_back(inside);
      touched.changed.push_back(std::move(inside));
    }
  }

  const std::string_view letters_, options_;
  // is_find_ has to stand before has_long_options_, which is computed from it: members are set in
  // the order in which they are declared.
  const bool is_find_, has_long_options_, is_rg_, is_tar_, can_do_more_;
  std::span<const ShellWord> rest_;
  std::vector<ShellWord> words_;
  std::optional<ShellWord> target_, unpacks_in_, archive_;
  std::string changes_;
  bool is_behind_options_ = false, has_pattern_ = false, names_others_ = false, fills_ = false;
};

// Needs a command that has at least its name. The span looks at the command's own words and
// mustn't outlive it.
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

// "-c", also behind other letters.
bool takes_line(const ShellWord& word) {
  // "-lc" takes a line. "--rcfile" has a "c" too, but it is one name and not a row of letters.
  return word.text.starts_with('-') && !word.text.starts_with("--") &&
         word.text.find('c') != word.text.npos;
}

}  // namespace

// Gives nothing for programs without a row, for those with "?" and for make, unless just the
// version is asked for. A command that the program starts isn't judged here: it takes only_reads
// back, and started_by tells what it is.
std::optional<Touched> touched_by(const ShellCommand& command) {
  // Others look into the project first, and run or fetch the version that it names.
  constexpr std::string_view kTellVersion[] = {"python", "python3", "node", "gcc",     "g++",  "cc",
                                               "c++",    "clang",   "make", "clang++", "cmake"};
  const std::string name = program_name(command);
  const bool asks_version = command.words.size() == 2 && command.words[1].text == "--version";
  if (asks_version && contains(kTellVersion, name)) return Touched();
  if (name == "brask-mcp") return Touched{.only_reads = mcp_reads(arguments_of(command))};
  const ProgramRow* row = find_row(name);
  if (!row || row->words == "!?" || row->words == "!M") return std::nullopt;
  WordsReader reader(*row);
  reader.read(arguments_of(command));
  Touched& touched = reader.touched;
  touched.only_reads &= reader.command.empty();
  touched.runs_file = row->words == "!gt";
  if (is_shell(name) && std::ranges::any_of(arguments_of(command), takes_line)) {
    touched.shown.clear();  // the first word is no file, but a line
  }
  touched.tells_keys |= reader.command.empty() && (name == "env" || name == "printenv");
  const auto& words = command.words;
  const bool takes_commands = name == "less" || name == "more";  // "less '+!rm x'"
  touched.only_reads &= !takes_commands || std::ranges::none_of(words, [](const ShellWord& word) {
    return word.text.starts_with('+');
  });
  return std::move(touched);
}

bool does_more(const ShellCommand& command) {
  if (const auto git = read_git_call(command, {})) return git->does_more();
  const ProgramRow* row = find_row(program_name(command));
  // The order guards the arrow: touched_by gives nothing without a row and for "!?" and "!M", and
  // both have been answered before it is called.
  return !row || row->words.starts_with('!') || touched_by(command)->does_more;
}

// For commands that merely help others of the same line: plain settings, short outputs, those that
// start another one and filters behind a pipe. A redirection or a path among the words shown is
// enough to say no.
bool only_serves_others(const ShellCommand& command) {
  constexpr std::string_view kPassOn[] = {"tr", "uniq", "wc"};  // beside those that show files
  constexpr std::string_view kSayLittle[] = {"cd", "echo", "true", "date", "pwd", "sleep"};
  constexpr std::string_view kStart[] = {"time", "timeout", "nice"};
  const auto& words = command.words;
  if (words.empty() || !command.inputs.empty() || !command.outputs.empty()) return false;
  const std::string name = system_program(words[0].text);
  if (name == "exit" || (name == "set" && words.size() > 1)) {
    static const RE2 kPlain("-[euo]+|pipefail|[0-9]+|\\$\\?");
    return std::ranges::all_of(arguments_of(command), [](const ShellWord& word) {
      return RE2::FullMatch(word.text, kPlain);
    });
  }
  const auto touched = name.empty() ? std::nullopt : touched_by(command);
  const bool starts = contains(kStart, name);
  if (starts || contains(kSayLittle, name)) {
    const auto started = starts ? started_by(command).commands : std::vector<ShellCommand>();
    // In "timeout 5 grep x" four words minus two leave "timeout 5", and just these have to be
    // plain. The command that is started isn't judged here.
    const std::size_t own = words.size() - (started.empty() ? 0 : started[0].words.size());
    const bool is_plain =
        std::ranges::all_of(std::span(words).first(own), [](const ShellWord& word) {
          return (!word.is_unknown && !word.is_open) ||
                 (word.text.ends_with("$?") && word.text.find('$') == word.text.size() - 2);
        });
    if (name == "cd") return is_plain && words.size() == 2 && !words[1].text.starts_with('-');
    // time, timeout and nice don't count as only reading, as one has "x" for an unknown format and
    // the others "!" in the table. So it is enough that they do no more themselves.
    return is_plain && touched && (starts ? !touched->does_more : touched->only_reads) &&
           words_shown(command, *touched).empty();
  }
  // "grep x" behind a pipe passes. "grep x a.txt" doesn't, as a.txt is a word that is shown.
  return command.reads_pipe && touched && touched->only_reads && !touched->tells_keys &&
         (touched->shows_files || contains(kPassOn, name)) &&
         words_shown(command, *touched).empty();
}

std::vector<ShownWord> words_shown(const ShellCommand& command, const Touched& touched) {
  std::vector<ShownWord> words;
  // Whatever the program is for, the shell opens these.
  for (const ShellWord& word : command.inputs) words.push_back({word});
  for (const ShellWord& word : touched.shown) words.push_back({word, touched.searches});
  const std::size_t copies = touched.copied.size(), changed = touched.changed.size();
  for (std::size_t i = 0; i < copies; ++i) {
    words.push_back({.word = touched.copied[i], .is_copied = true});
    const bool links = program_name(command) == "ln";
    // Pairs from the end of the list, where place_words has put one goal for each copied word. "cp
    // a b d" changes d, d/a and d/b, so a gets index 3 - 2 + 0 = 1, which is d/a.
    if (changed > copies && !links) words.back().goal = touched.changed[changed - copies + i];
  }
  // rg alone begins with ignored off, and behind a pipe it reads the input instead of the
  // directory. "grep -r x" looks into "." even there.
  const bool reads_input = !touched.ignored && (command.reads_pipe || !command.inputs.empty());
  if (touched.searches && touched.shows_files && !touched.names_place && !reads_input) {
    words.push_back({{.text = "."}, true});
  }
  return words;
}

// Gives commands, whose words are known, and scripts, which are lines for a shell. Shells, find
// and git are answered on their own, and what is left goes by the table.
Started started_by(const ShellCommand& command) {
  Started started;
  if (command.words.empty()) return started;
  const std::string name = program_name(command);
  const auto arguments = arguments_of(command);
  if (is_shell(name)) {
    if (std::ranges::none_of(arguments, takes_line)) return started;
    for (const ShellWord& word : arguments) {
      if (!word.text.starts_with('-')) started.scripts.push_back(with_lines(word));
    }
    return started;
  }
  if (name == "find") {
    constexpr std::string_view kRunForEach[] = {"-exec", "-execdir", "-ok", "-okdir"};
    std::string finds = "find";
    for (std::size_t i = 0; i < arguments.size(); ++i) {
      if (arguments[i].text == "-delete") {
        // With "-delete" find removes files and empty directories, as "rm -d" does. The source
        // holds the tests before it, which tell what it gets.
        started.commands.push_back(
            {.words = {{.text = "rm"}, {.text = "-d"}}, .gets_more = true, .source = finds});
        continue;
      }
      if (!contains(kRunForEach, arguments[i].text)) {
        finds += " " + as_word(arguments[i]);
        continue;
      }
      // "find . -name a -exec rm {} ;" gives the command "rm {}" with the source "find . -name a".
      // The action isn't added to finds, so a second one gets the same source. Where no end is
      // found, the rest of the words belong to it.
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
    // A single word is a line for a shell, as in "git submodule foreach 'git pull'". Several are a
    // command: "git bisect run make test" starts "make test".
    if (words.end() - begin == 1) {
      started.scripts.push_back(begin->text);
    } else if (begin != words.end()) {
      started.commands = {{.words = {begin, words.end()}}};
    }
    return started;
  }
  if (name == "npm") {
    // It has a script "env" of its own, which starts what follows.
    static const RE2 kRun("ru[mn](-script)?|urn");
    const auto run = std::ranges::find_if(
        arguments, [](const ShellWord& it) { return RE2::FullMatch(it.text, kRun); });
    const auto script = std::find_if(run + (run < arguments.end()), arguments.end(),
                                     [](const ShellWord& it) { return !it.text.starts_with('-'); });
    // "npm run env ls" starts "env ls". "npm run env" has nothing behind it to start.
    const bool is_env = arguments.end() - script > 1 && script->text == "env";
    if (is_env) started.commands = {{.words = {script, arguments.end()}}};
  }
  const ProgramRow* row = find_row(name);
  if (!row) return started;
  WordsReader reader(*row);
  reader.read(arguments);
  started.scripts = std::move(reader.scripts);
  if (reader.starts_shell) started.commands = {{.words = {{.text = "sh"}, {.text = "-c"}}}};
  // "eval" takes all its words as one line.
  if (name == "eval") {
    std::vector<std::string> line;
    for (const ShellWord& word : arguments) {
      if (!line.empty() || word.text != "--") line.push_back(with_lines(word));
    }
    started.scripts = {joined(line, " ")};
  }
  if (name == "xargs" && reader.placeholder) {
    for (ShellWord& word : reader.command) {
      const std::size_t at = word.text.find(*reader.placeholder);
      // "xargs -I X cp X d" gives "cp {} d", so the place looks as it does for find. In each word
      // the first one is replaced.
      if (at != word.text.npos) word.text.replace(at, reader.placeholder->size(), "{}");
    }
  }
  const auto& named = reader.touched.shown;  // by "xargs -a FILE"
  const std::string list =
      name == "xargs" && !named.empty() ? "cat " + shell_quote(named[0].text) : "";
  for (auto words = std::move(reader.command); !words.empty(); words.erase(words.begin())) {
    // "sudo -Z a rm b" has an unknown option, so both "a rm b" and "rm b" are given. Two tries are
    // the most.
    started.commands.push_back({.words = words, .gets_more = name == "xargs", .source = list});
    // Where an option isn't known, the first word may belong to it.
    if (reader.is_known || started.commands.size() == 2) break;
  }
  return started;
}

bool looks_for_texts(const ShellCommand& command) {
  if (const auto git = read_git_call(command, {})) return git->subcommand() == "grep";
  const ProgramRow* row = find_row(program_name(command));
  return row && row->words.ends_with("pf");
}

// Whether the commands come from the input, as for "bash -s" behind a pipe. Without arguments it
// holds too, as all_of does for an empty list. "bash a.sh" names its script and "-c" brings its
// line, so neither counts.
bool reads_commands(const ShellCommand& command) {
  constexpr std::string_view kInputs[] = {"/dev/stdin", "/dev/fd/0", "/proc/self/fd/0"};
  const std::string name = program_name(command);
  // Of "source <(…)" the reader of lines makes a command without arguments.
  if (!is_shell(name) && name != "source" && name != ".") return false;
  return std::ranges::all_of(arguments_of(command), [&](const ShellWord& word) {
    return contains(kInputs, word.text) || (word.text.starts_with('-') && !takes_line(word));
  });
}

// For git the subcommands that take messages or patterns are looked for among all words, as
// options such as "-C DIR" may stand before them. Other programs count if touched_by gives nothing
// or has noticed words such as "exec".
bool may_run_texts(const ShellCommand& command) {
  constexpr std::string_view kTexts[] = {"commit", "merge", "tag",  "stash", "notes", "log",
                                         "grep",   "show",  "diff", "am",    "blame"};
  if (command.words.empty()) return false;
  if (program_name(command) != "git") {
    const auto touched = touched_by(command);
    return !touched || touched->runs_texts;
  }
  return std::ranges::none_of(command.words,
                              [&](const ShellWord& word) { return contains(kTexts, word.text); });
}

// Gives what follows from each place where a value may begin, with the whole word first. "-I../x"
// gives itself, "../x", "./x" and "/x". The set keeps a place from being used twice, and an empty
// word gives nothing.
std::vector<ShellWord> values_in(const ShellWord& word) {
  std::vector<ShellWord> values;
  std::set<std::size_t> begins = {0, word.text.find('=') + 1};
  // Other letters may stand before the one that takes a value. In "--prefix=a/" the path goes on.
  const std::size_t place = word.text.find_first_of("./~$");
  // In "--prefix=a/b" the slash at 10 follows a letter, so the path begins earlier, at 9 behind
  // the "=". Then 0 is put in, which is there already. The two dashes make sure that place - 1 is
  // within the word.
  const bool goes_on = word.text.starts_with("--") && place < word.text.size() &&
                       is_letter_or_digit(word.text[place - 1]);
  if (word.text.starts_with('-')) begins.insert({2, 3, 4, goes_on ? 0 : place});
  for (const std::size_t begin : begins) {
    if (begin < word.text.size()) values.push_back(part_of(word, begin));
  }
  return values;
}

// Letters are looked for anywhere behind one dash, so "-rf" has both r and f. Long names may be
// cut short: "--forc" finds "force". Words behind "--" are looked at as well.
bool has_option(std::span<const ShellWord> words, std::string_view letters,
                const std::vector<std::string_view>& names) {
  return std::ranges::any_of(words, [&](const ShellWord& word) {
    const std::string_view option = std::string_view(word.text).substr(0, word.text.find('='));
    if (!option.starts_with('-')) return false;
    if (!option.starts_with("--")) return option.find_first_of(letters, 1) != option.npos;
    // Without its dashes "--" is empty, and every name begins with that.
    return option != "--" && std::ranges::any_of(names, [&](std::string_view name) {
             return name.starts_with(option.substr(2));
           });
  });
}

}  // namespace brask
