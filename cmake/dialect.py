"""Prints each line that is written in another way than the rest of the system, and the usual way.

    dialect.py FOLDER...

The designer casts the short way, `int(x)`, as it does so beside Qt's numbers everywhere.
"""

import pathlib
import re
import sys

NUMBER = (r"(?:std::)?(?:u?int(?:8|16|32|64)_t|size_t|ptrdiff_t|u?intptr_t)"
          r"|int|unsigned|long|short|char|char16_t|char32_t|bool|double|float")
# Behind a name stands a declaration, behind "<" the type of a function.
CAST = (rf"(?:^|[^\w<:.> ]|[^\w:.>)*&] |\breturn )({NUMBER})\((?!\s*(?:[*&]|\)))", r"static_cast<\1>(...)")
NAME = r"(?!k[A-Z])[a-z][\w.>\[\]-]*"  # no constant: those of one kind are declared in one row
SET = rf"{NAME} [-+*/|&^]?= "
WAYS = [
    (rf"^\s*(?:if \(.*\) |else )?{SET}[^;{{]*, {SET}[^;]*;$", "one statement does one thing"),
    (r"\btemplate <.*\b(typename)(?= [A-Z]|\.\.\.)", "template <class ...>"),
    (r"\bauto ([A-Z]\w*) = \[", r"a small letter first, as in other variables: \1"),
    (r"^\s*(// ---) \S", "// -------- name, with the name at the end of the line"),
]
WAYS = [(re.compile(pattern), way) for pattern, way in (CAST, *WAYS)]
TEXT = re.compile(r'"(?:\\.|[^"\\])*"|' + r"'(?:\\.|[^'\\])'")
COMMENT = re.compile(r"//(?! ---).*|/\*.*?\*/")
FUNCTION_TYPE = re.compile(r"^\s*using \w+ = .*")

faults = 0
for folder in sys.argv[1:]:
    for path in sorted(pathlib.Path(folder).rglob("*")):
        if path.suffix not in (".cpp", ".h") or "build" in path.parts:
            continue
        ways = WAYS[1:] if "designer" in path.parts else WAYS
        for number, line in enumerate(path.read_text(errors="replace").splitlines(), 1):
            code = FUNCTION_TYPE.sub("", COMMENT.sub("", TEXT.sub('""', line)))
            for pattern, way in ways:
                if match := pattern.search(code):
                    print(f"{path}:{number}: {line.strip()}\n    better: {match.expand(way)}")
                    faults += 1
sys.exit(faults != 0)
