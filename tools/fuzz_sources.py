"""What the daemon's commands take, as their code reads it."""
import collections, pathlib, re

STRINGS = r'((?:"\w+"(?:,\s*)?)+)'
READERS = [(rf'\b(?:optional_)?(?:filled_|deciding_|first_)?text\(\s*{STRINGS}', "text"), (rf'\bflag\(\s*{STRINGS}', "flag"),
           (rf'first_(?:filled_)?text\([^"{{}};]*\{{{STRINGS}\}}', "text"), (rf'first_boolean\([^"{{}};]*\{{{STRINGS}\}}', "flag"),
           (rf'first_(?:integer|natural)\([^"{{}};]*\{{{STRINGS}\}}', "number"), (rf'\bvalue\(\s*{STRINGS}', "any"),
           (rf'\{{{STRINGS}\}}', "any"), (r'\b(?!answer|result|event|data)\w+(?:\(\))?\[("\w+")\]', "any"), (r'\.find\(("\w+")\)', "any")]


def blocks_of(text):
    """Functions, types and tables of a file by name: those that begin in the first column."""
    found, start, lines = collections.defaultdict(str), None, text.split("\n")
    for at, line in enumerate(lines):
        start = at if start is None and re.match(r"(?!namespace|using)[A-Za-z]", line) else start
        block = "\n".join(lines[start:at + 1]) if start is not None and line.endswith((";", "}")) else ""
        if line.startswith("}") or block and block.count("{") == block.count("}"):
            if name := re.match(r"(?:struct|enum class) (\w+)", block) or re.search(r"(\w+)(?:\(|\[\] = |\{| = )", block):
                found[name[1]] += block + "\n"
            if re.match("class|struct", block) and "(" in block:
                inner = re.sub("^ {1,2}", "", block.partition("\n")[2], flags=re.M)
                [found.update({name: found[name] + method}) for name, method in blocks_of(inner).items()]
            start = None
    return found


def enclosing(text, at):
    """Where the brackets around a place begin and end."""
    ends = []
    for step, opening, closing in ((-1, ")}", "({"), (1, "({", ")}")):
        place, depth = at, 1
        while 0 < place < len(text) - 1 and depth:
            place += step
            depth += (text[place] in opening) - (text[place] in closing)
        ends.append(place)
    return ends[0], ends[1] + 1


class Sources:
    def __init__(self, folder):
        self.files = {path: path.read_text(errors="replace") for path in sorted(pathlib.Path(folder, "src").rglob("*.*"))
                      if path.suffix in (".h", ".cpp") and not re.search(r"_(test|benchmark)\.", str(path))}
        # Some names of commands are put together: "family_" + name.
        self.beginnings = {path: re.findall(r'"([a-z]+_\w*)"\)? \+ ', text) for path, text in self.files.items()}
        self.blocks, self.enums, self.names, self.said = collections.defaultdict(list), {}, {}, {}
        for path, text in self.files.items():
            for name, block in blocks_of(text).items():
                self.blocks[name].append((path, block))
                for shown in re.findall(r'record_name = "(\w+)"', block):
                    self.names[shown] = name
            for name, words in re.findall(r"words\((\w+)\)\s*\{\s*return std::array\{([^}]*)\}", text):
                self.enums[name] = re.findall(r'"([^"]+)"', words)

    def type_of(self, kind, depth=0):
        kind = re.sub(r"^(const |std::optional<)+|[>\s&]+$", "", kind.strip())
        if inner := re.match(r"std::vector<(.*)", kind):
            return [self.type_of(inner[1], depth)]
        for pattern, name in ((r"std::string|.*::path$", "text"), ("bool$", "flag"), (r"(std::)?(u?int|size_t|double|float)", "number")):
            if re.match(pattern, kind):
                return name
        if kind in self.enums:
            return {"one of": self.enums[kind]}
        block = next((block for _, block in self.blocks.get(self.names.get(kind, kind), []) if re.search(r"^struct[^;]*\{.*(fields\(|Tagged<)", block, re.S)), "")
        if depth > 4 or not block:
            return "any"
        if tagged := re.search(r'Tagged<"(\w+)",([^>]+)>', block):
            return {"choice": [{tagged[1]: {"one of": re.findall(r' tag = "(\w+)"', inner[0][1])}} | self.members(inner[0][1], depth + 1)
                               for name in tagged[2].split(",") if (inner := self.blocks.get(name.strip()))]}
        return {"record": self.members(block, depth + 1)}

    def members(self, block, depth=0):
        kinds = {name: kind for kind, name in re.findall(r"^\s+([\w:<>, ]+?) (\w+)(?:\{\}| = [^;]*)?;", block, re.M)}
        return {name: self.type_of(kinds.get(member, "Json"), depth) for name, member in re.findall(r'f\("(\w+)",\s*\w+\.(\w+)', block)}

    def said_beside(self, message):
        """The words that the code names which says this."""
        beginning = re.split("['`:]", message)[0]
        if beginning not in self.said:
            blocks = [block for all in self.blocks.values() for _, block in all if len(beginning) > 9 and f'"{beginning}' in block]
            blocks += [block for name in re.findall(r"\bk[A-Z]\w+", "".join(blocks)) for _, block in self.blocks.get(name, [])]
            text = "".join(blocks)
            compared = re.findall(r'[!=]= "([\w.-]+)"|^ +\{"([\w.-]+)",\s', text, re.M)
            self.said[beginning] = sorted({word for pair in compared for word in pair if word} or set(re.findall(r'"([\w.-]+)"', text)))
        return self.said[beginning]

    def collect(self, path, text, found, words, seen, depth):
        """Adds the parameters that a piece of code reads, and those that the functions read that it names."""
        for pattern, kind in READERS:
            for name in [name for match in re.finditer(pattern, text) for name in re.findall(r'"(\w+)"', match[1])]:
                found[name] = kind if found.get(name, "any") == "any" else found[name]
        words.update(re.findall(r'== "([\w-]+)"', text) + (re.findall(r'^ +\{"([\w.-]+)",\s', text, re.M) if text.startswith("constexpr") else []))
        if "fields(" in text:
            return found.update(self.members(text))
        called = set(re.findall(r"\b(\w{4,})\b(?=[(,})<>]|\s*$)", text))
        for name in sorted(set(re.findall(r"\b\w{4,}\b", text)) - seen - {"Json"}):
            places = self.blocks.get(name, [])
            places = [place for place in places if place[0] == path] or (places if name in called else [])
            if depth and len(places) <= 3:
                seen.add(name)
                for where, block in places:
                    if re.search(r"\bCall\b|Json& |\bauto& params|fields\(", block) and len(block) < 20000:
                        self.collect(where, block, found, words, seen, depth - 1)

    def table(self, commands):
        """For each command its parameters with their types, and the words that its code compares with."""
        table = {}
        for command in commands:
            found, words = {}, set()
            for path, text in self.files.items():
                names = [command, *(command.removeprefix(beginning) for beginning in self.beginnings[path] if command.startswith(beginning))]
                for match in re.finditer(f'"({"|".join(names)})"', text):
                    start, end = enclosing(text, match.start())
                    if record := re.search(r"<\w+>\($", text[max(0, start - 80):start + 1]):  # add<Record>("command", …)
                        start -= len(record[0]) - 1
                    if not re.search(r"\b[a-z]\w+\b", re.sub(r'"[^"]*"', "", text[start:end])):  # only a list of names
                        end = text.find("});", start) + 1
                    self.collect(path, text[start:end], found, words, set(), 4)
                    if "router.add" not in text[start - 12:end]:  # the names of a table share a handler
                        for shared in re.finditer(r'router\.add\((?!")', text):
                            self.collect(path, text[slice(*enclosing(text, shared.end()))], found, words, set(), 2)
            table[command] = {name: kind for name, kind in found.items() if name not in commands}, sorted(words)
        return table
