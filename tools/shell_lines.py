#!/usr/bin/python3
"""Finds lines that the judge of commands (src/agent/permission) reads otherwise than a shell.

    tools/shell_lines.py [--lines 100000] [--seed 1] [--build build/checked] [SCRIPTS]

Makes random lines of what agents write, or takes those of SCRIPTS. Debian's shfmt tells which commands a shell sees
there. The judge has to find each of them, with the same words, or to say that it is lost. Prints one line of each shape
that it misreads, and where it is lost. shfmt 3.6 itself takes "#b" for a comment in "$x#b", and a here-document for
commands when "]]" stands before it, or a "case" around its text: no random line has that, but scripts may. What braces
stand for bash tells itself.
"""
import argparse, collections, concurrent.futures, functools, json, pathlib, random, re, shlex, subprocess


class Grammar:
    """Random lines. What stands in a here-document follows at the next end of a line."""
    NAMES = ["a", "notes.txt", "src/a.cpp", "data", "*.o", "~/x", "-r", "-n1", "--all", "./x", "{}", "a=b", "x:y", "@", "%s", "1", "a.#b", "+", "^x",
             "{a,b}", "{-{x,y}z,}", "{1..3}", "*", "src/**/*.h", "-", "--", "HEAD~1", "a,b", "if", "in", "done", "case", "!", "esac", "}"]
    TEXTS = ["don't", "(", ")", "a)", "#", " # b", ";", "|", "&", "<<", "<", ">", "x", " ", "a b", "()", "case", "{", "}", "[^)]*", "*", "~", "!", "%", "\n",
             "rm b", "(x", "é", "]", "[", "EOF", "<<EOF", "&&"]
    PROGRAMS = ["rm", "ls", "cat", "echo", "git", "grep", "sed", "printf", "make", "cp", "test"]

    def __init__(self, dice):
        self.dice = dice
        self.documents = []
        self.depth = 0

    def any(self, *ways):
        return self.dice.choice(ways)()

    def some(self, least, most, part, between=" "):
        return between.join(part() for _ in range(self.dice.randint(least, most)))

    def space(self):
        return self.dice.choice([" "] * 12 + ["  ", " \\\n", " \\\n  "])

    def text(self, without):
        return "".join(it for it in self.dice.choices(self.TEXTS, k=self.dice.randint(0, 3)) if not set(it) & set(without))

    def inner(self):
        """A line within another, with its own here-documents."""
        if self.depth > 1:
            return "ls"
        outer, self.documents = self.documents, []
        self.depth += 1
        line = self.line(2)
        self.depth -= 1
        if self.documents or "#" in line.split("\n")[-1]:
            line += self.end()
        self.documents = outer
        return line

    def end(self):
        documents, self.documents = self.documents, []
        return "\n" + "".join(documents)

    def variable(self):
        return self.dice.choice(["$x", "$1", "$?", "${x}", "${x%.c}", "${x:-b}", "${x// /_}", "${#x}", "${x[@]}", "$@", "${x:-$(ls a)}", "${x##*/}",
                                 "${x%)}", "${x//\\'/}", "$$", "$#", "${x#\"a\"}", "${x:-'a b'}", "${x/#a/b}"])

    def called(self):
        inner = self.inner()
        return "$(" + (" " if inner.startswith("(") else "") + inner + self.dice.choice(["", "", " "]) + ")"

    def called_old(self):
        return "`" + self.dice.choice(["ls a", "git rev-parse HEAD", "cat 'a b'", "rm \"a\"", "ls | cat", "echo \\`ls c\\`", "ls \\$x"]) + "`"

    def sum(self):
        return "$((" + self.dice.choice(["1 + 2", "x+1", "x << 2", "(x + 1) * 2", "x > 1 ? 2 : 3", "$x % 2", "$(ls a) + 1", "x&1", "x|1", "${#x}-1"]) + "))"

    def double(self):
        def part():
            return self.any(*[lambda: self.text("\"\\$`")] * 5, lambda: self.dice.choice(['\\"', "\\\\", "\\$", "\\`", "\\n", "\\\n", "$", "\\'"]),
                            self.variable, self.called, self.called, self.called_old, self.sum)
        return '"' + self.some(0, 3, part, "") + '"'

    def single(self):
        return "'" + self.text("'") + self.dice.choice(["", "", "", '"', "$x", "\\", "`", "$("]) + "'"

    def escaped(self):
        return self.dice.choice(["\\(", "\\)", "\\;", "\\'", '\\"', "\\ ", "\\#", "\\$x", "\\|", "\\&", "a\\ b", "\\\\", "\\<", "$'a\\'b'", "$'\\n'", "\\*", "\\{\\}"])

    def word(self):
        part = [lambda: self.dice.choice(self.NAMES)] * 8 + [self.double] * 3 + [self.single] * 3 + [self.variable, self.called, self.called_old, self.escaped, self.sum]
        return "".join(self.any(*part) for _ in range(self.dice.choice([1, 1, 1, 1, 2, 3])))

    def redirection(self):
        mark = self.dice.choice(["EOF", "END", "E1"])
        def document(begin="<<", quote=""):
            texts = self.some(0, 3, lambda: self.text("\\$`") if not quote else self.text("") + self.dice.choice(["", "$(rm a", "`", "\\"]), "\n")
            if not quote:
                texts += self.any(lambda: "", lambda: "", self.variable, self.called, lambda: '"', lambda: "'")
            texts = "\n".join(it for it in texts.split("\n") if it.strip() not in ("EOF", "END", "E1"))
            self.documents.append(texts + "\n" + mark + "\n")
            return begin + self.dice.choice(["", " "]) + quote + mark + quote
        return self.any(lambda: "> " + self.word(), lambda: "2>/dev/null", lambda: "2>&1", lambda: ">> out.txt", lambda: "< notes.txt", lambda: "&> log", lambda: ">&2",
                        lambda: ">a", lambda: "<<< " + self.word(), lambda: "2> " + self.dice.choice(["err", '"$x"']), document, lambda: document("<<", "'"),
                        lambda: document("<<", '"'), lambda: document("<<-", "'"), lambda: ">| a", lambda: "1>&2", lambda: "2>>log", lambda: "<>a")

    def process(self):
        return self.dice.choice(["<(", "<(", ">("]) + self.inner() + ")"

    def assignment(self):
        return self.any(lambda: "x=" + self.word(), lambda: "x=" + self.any(self.double, self.called, self.single), lambda: "x=", lambda: "x+=" + self.word(),
                        lambda: "x=(a " + self.some(0, 3, self.word) + ")", lambda: "x[1]=" + self.word(), lambda: "x+=(a " + self.some(1, 2, self.word) + ")")

    def command(self):
        words = [self.dice.choice(self.PROGRAMS)]
        for _ in range(self.dice.choice([0, 1, 1, 2, 2, 3, 4])):
            words.append(self.any(*[self.word] * 12, self.redirection, self.redirection, self.process))
        if self.dice.random() < 0.08:
            words.insert(0, "x=" + self.dice.choice(["1", "'a b'", '"$y"', "$(ls b)"]))
        return "".join(word + self.space() for word in words[:-1]) + words[-1]

    def pipeline(self):
        return self.some(1, self.dice.choice([1, 1, 2, 3]), lambda: self.any(*[self.command] * 9, self.compound), self.dice.choice([" | ", " | ", "|", " |& "]))

    def body(self):
        self.depth += 1
        line = self.line(2) if self.depth < 2 else "ls"
        self.depth -= 1
        # A comment, and "&", end what they stand in.
        if "#" in line.split("\n")[-1] or self.documents:
            return line + self.end()
        return line + ("" if re.search(r"[&\n]\s*$", line) else self.dice.choice([";", ";", "\n"])) + " "

    def test(self):
        if self.documents:
            return "[ -f a ]"
        return self.dice.choice(["[ -f a ]", '[[ $x == a* ]]', '[[ "$x" =~ ^(a|b)$ ]]', "[[ -n $x && $x != b ]]", "grep -q a b", "! ls a", '[ "$x" = "(" ]', "((x < 3))", "(( x++ ))",
                                 "[[ $x < b ]]", '[[ ! -e "a b" || -d c ]]'])

    def compound(self):
        body = self.body
        def case():
            if self.documents:
                return "ls"
            patterns = ["a)", "a|b)", "(a)", "*)", "'a b')", '"$x")', "-h|--help)", "[a-z]*)"]
            return f"case {self.word()} in" + "".join(self.dice.choice([" ", "\n"]) + self.dice.choice(patterns) + " " + body().rstrip(" ;") + self.dice.choice([" ;;", "\n;;"])
                                                      for _ in range(self.dice.randint(1, 2))) + " esac"
        text = self.any(lambda: "( " + self.inner() + " )", lambda: "(" + re.sub(r"^\(", " (", self.inner()) + ")", lambda: "{ " + body() + "}",
                        lambda: f"if {self.test()}; then {body()}fi", lambda: f"if {self.test()}; then {body()}else {body()}fi",
                        lambda: f"for x in {self.some(0, 3, self.word)}; do {body()}done", lambda: f"while read -r x; do {body()}done",
                        lambda: f"until {self.test()}; do {body()}done", case, lambda: "for ((x=0; x<3; x++)); do " + body() + "done")
        return text + (self.dice.choice([" > a", " < b", " < <(ls a)", " 2>&1", " >> a"]) if self.dice.random() < 0.2 else "")

    def function(self):
        return self.dice.choice(["f() ", "function f ", "f () "]) + "{ " + self.body() + "}"

    def declaration(self):
        return self.dice.choice(["export ", "local ", "readonly ", "declare -a "]) + self.assignment()

    def statement(self):
        return self.any(*[self.pipeline] * 10, self.compound, self.compound, self.assignment, self.assignment, self.declaration, self.test, self.function)

    def line(self, most=3):
        line = self.statement()
        for _ in range(self.dice.randint(0, most - 1)):
            joint = self.dice.choice([" && ", "; ", " || ", " & ", "\n", "\n", " && ", "; ", "comment"])
            if joint == "comment":
                joint = self.dice.choice([" # don't", " # a)", " # (", ' # "', " # `", " #", "\n# isn't <<EOF"]) + "\n"
            if "\n" in joint:
                joint = joint[:-1] + self.end()
            line += joint + self.statement()
        return line

    def whole(self):
        self.documents, self.depth = [], 0
        line = self.line()
        line = (line + self.end()).rstrip("\n") if self.documents else line
        return line + "a" if line.endswith(" ") else line


def tree_of(script):
    """What a shell sees there, or None where it sees a mistake."""
    done = subprocess.run(["shfmt", "-ln", "bash", "--to-json"], input=script, capture_output=True)
    return None if done.returncode else json.loads(done.stdout)


def text_of(parts, is_quoted=False):
    """The text of a word, or None where only the shell knows it."""
    text = ""
    for part in parts:
        kind, value = part["Type"], part.get("Value", "")
        if kind == "Lit":
            text += re.sub(r"\\([$`\"\\\n])" if is_quoted else r"(?s)\\(.)", lambda found: found[1].replace("\n", ""), value)
        elif kind == "SglQuoted" and not part.get("Dollar"):
            text += value
        elif kind == "SglQuoted" and not re.search(r"\\[^nt'\\]", value):
            text += re.sub(r"\\(.)", lambda found: {"n": "\n", "t": "\t"}.get(found[1], found[1]), value)
        elif kind == "DblQuoted":
            inner = text_of(part.get("Parts", []), True)
            if inner is None:
                return None
            text += inner
        elif kind == "ProcSubst":
            text += "-"
        else:
            return None
    return text


@functools.cache
def opened(word):
    told = subprocess.run(["bash", "-c", f"set -f; HOME='~'; printf '%s\\0' first {word}"], capture_output=True).stdout
    return [None if "\2" in text else text for text in told.decode(errors="replace").split("\0")[1:-1]]


def words_of(parts):
    """The texts of the words that a shell makes of one by its braces."""
    plain = "".join(part["Value"] for part in parts if part["Type"] == "Lit")
    if not re.search(r"(?s)\{.*(,|\.\.).*\}", plain):
        return [text_of(parts)]
    texts = [text_of([part]) for part in parts]
    return opened("".join(part["Value"] if part["Type"] == "Lit" else "'\2'" if text is None else shlex.quote(text) for part, text in zip(parts, texts)))


def commands_in(tree):
    """The words of each command."""
    if isinstance(tree, list):
        for it in tree:
            yield from commands_in(it)
    elif isinstance(tree, dict):
        command = tree.get("Cmd") or {}
        if command.get("Type") == "CallExpr" and command.get("Args"):
            yield [text for word in command["Args"] for text in words_of(word["Parts"])]
        for it in tree.values():
            if isinstance(it, (dict, list)):
                yield from commands_in(it)


def seen_in(lines):
    """For each line the commands that a shell sees, or None where it sees a mistake."""
    script, begins = b"", []
    for line in lines:
        begins.append(len(script))
        script += line.encode() + b"\n"
    tree = tree_of(script)
    if tree is None:
        if len(lines) == 1:
            return [None]
        middle = len(lines) // 2
        return seen_in(lines[:middle]) + seen_in(lines[middle:])
    seen = [[] for _ in lines]
    at = 0
    for statement in tree.get("Stmts") or []:
        while at + 1 < len(begins) and begins[at + 1] <= statement["Pos"]["Offset"]:
            at += 1
        seen[at].extend(commands_in(statement))
    return seen


def found_in(reader, lines):
    """For each line the commands that the reader finds, or None where it says that it is lost."""
    told = subprocess.run([reader], input="".join(line + "\0" for line in lines).encode(), capture_output=True, check=True).stdout.decode(errors="replace").split("\0")
    def commands(text):
        begin, *found = text.split("\x1e")
        return None if begin == "lost" else [command.split("\x1f")[1:] for command in found]
    return [commands(text) for text in told[:-1]]


def is_same(seen, found):
    # shfmt leaves two backslashes between backticks, where a shell has one. What only the shell knows the reader has to call so.
    def plain(text):
        return re.sub(r"\\+", "", text)
    return len(seen) == len(found) and all(word[0] == "?" if text is None else plain(word[1:]) == plain(text) for text, word in zip(seen, found))


def misread(reader, lines):
    """For each line the first command that the reader doesn't find, "lost", or None; "mistake" where it's no line for a shell."""
    answers = []
    for seen, found in zip(seen_in(lines), found_in(reader, lines)):
        if seen is None:
            answers.append("mistake")
        elif found is None:
            answers.append("lost")
        else:
            answers.append(next((command for command in seen if not any(is_same(command, it) for it in found)), None))
    return answers


def check(reader, lines):
    """The same with the lines. A mistake in one can change what shfmt sees in the next, so what differs is looked at by itself."""
    return [(line, answer if answer in (None, "mistake") else misread(reader, [line])[0]) for line, answer in zip(lines, misread(reader, lines))]


def lines_of(script):
    """The statements of a script, each a line."""
    statements = (tree_of(script) or {}).get("Stmts") or []
    begins = [it["Pos"]["Offset"] for it in statements] + [len(script)]
    return [script[begin:end].decode(errors="replace").rstrip() for begin, end in zip(begins, begins[1:])]


def main():
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("--lines", type=int, default=100000)
    options.add_argument("--seed", type=int, default=1)
    options.add_argument("--build", default="build/checked", help="made by ./dev test")
    options.add_argument("scripts", nargs="*", type=pathlib.Path)
    options = options.parse_args()
    subprocess.run(["ninja", "-C", options.build, "--quiet", "read_lines"], check=True)
    reader = options.build + "/bin/read_lines"
    grammar = Grammar(random.Random(options.seed))
    lines = [line for it in options.scripts for line in lines_of(it.read_bytes())] or [grammar.whole() for _ in range(options.lines)]
    counts, shapes = collections.Counter(), set()
    with concurrent.futures.ProcessPoolExecutor(3) as pool:
        for some in concurrent.futures.as_completed(pool.submit(check, reader, lines[at:at + 50]) for at in range(0, len(lines), 50)):
            for line, answer in some.result():
                kind = answer if isinstance(answer, str) else "misread" if answer else "same"
                counts[kind] += 1
                shape = re.sub(r"\w+", "w", line)
                if kind in ("misread", "lost") and shape not in shapes:
                    print(f"{kind}: {line!r} {answer if kind == 'misread' else ''}", flush=True)
                shapes.add(shape)
    print(dict(counts))


if __name__ == "__main__":
    main()
