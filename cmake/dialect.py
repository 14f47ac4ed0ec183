"""Prints what one folder writes in another way than the others, and how it is written: `dialect.py FOLDER...`"""

import pathlib
import re
import sys

NUMBER = (r"(?:std::)?(?:u?int(?:8|16|32|64)_t|size_t|ptrdiff_t|u?intptr_t)"
          r"|int|unsigned|long|short|char|char16_t|char32_t|bool|double|float")
WAYS = [
    # Behind a name stands a declaration, behind "<" the type of a function.
    (rf"(?:^|[^\w<:.> ]|[^\w:.>)*&] |\breturn )({NUMBER})\((?!\s*(?:[*&]|\)))", r"static_cast<\1>(...)"),
    (r"\btemplate <.*\btypename(?= [A-Z]|\.\.\.)", "template <class ...>"),
    (r"\bauto [A-Z]\w* = \[", "names of lambdas begin small"),
    (r"^\s*// --- .* ---", "// ------ name, with the name at the end"),
]
WAYS = [(re.compile(pattern), way) for pattern, way in WAYS]
TEXT = re.compile(r'"(?:\\.|[^"\\])*"|' + r"'(?:\\.|[^'\\])'")
COMMENT = re.compile(r"(?<!^)(?<!^ )//.*|/\*.*?\*/")

found = 0
for folder in sys.argv[1:]:
    for path in sorted(pathlib.Path(folder).rglob("*")):
        if path.suffix not in (".cpp", ".h") or "build" in path.parts:
            continue
        for number, line in enumerate(path.read_text(errors="replace").splitlines(), 1):
            code = line if line.lstrip().startswith("// ---") else COMMENT.sub("", TEXT.sub('""', line))
            if code.lstrip().startswith(("//", "*")):
                code = code if "---" in code else ""
            for pattern, way in WAYS:
                if match := pattern.search(code):
                    print(f"{path}:{number}: {match.expand(way) if match.groups() else way}\n    {line.strip()}")
                    found += 1
sys.exit(found != 0)
