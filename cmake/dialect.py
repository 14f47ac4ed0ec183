"""Prints each line that is written in another way than the rest of the system, and the usual way.

    dialect.py FOLDER...

The designer is left out: beside Qt's own numbers it casts the short way.
"""

import pathlib
import re
import sys

NUMBER = (r"(?:std::)?(?:u?int(?:8|16|32|64)_t|size_t|ptrdiff_t|u?intptr_t)"
          r"|int|unsigned|long|short|char|char16_t|char32_t|bool|double|float")
WAYS = [
    # Behind a name stands a declaration, behind "<" the type of a function.
    (rf"(?:^|[^\w<:.> ]|[^\w:.>)*&] |\breturn )({NUMBER})\((?!\s*(?:[*&]|\)))", r"static_cast<\1>(...)"),
    (r"\btemplate <.*\b(typename)(?= [A-Z]|\.\.\.)", "template <class ...>"),
    (r"\bauto ([A-Z]\w*) = \[", r"a small letter first, as in other variables: \1"),
    (r"^\s*(// ---) .* ---", "// -------- name, with the name at the end of the line"),
]
WAYS = [(re.compile(pattern), way) for pattern, way in WAYS]
TEXT = re.compile(r'"(?:\\.|[^"\\])*"|' + r"'(?:\\.|[^'\\])'")
COMMENT = re.compile(r"//(?! ---).*|/\*.*?\*/")
FUNCTION_TYPE = re.compile(r"^\s*using \w+ = .*")

faults = 0
for folder in sys.argv[1:]:
    for path in sorted(pathlib.Path(folder).rglob("*")):
        if path.suffix not in (".cpp", ".h") or {"designer", "build"} & set(path.parts):
            continue
        for number, line in enumerate(path.read_text(errors="replace").splitlines(), 1):
            code = FUNCTION_TYPE.sub("", COMMENT.sub("", TEXT.sub('""', line)))
            for pattern, way in WAYS:
                if match := pattern.search(code):
                    print(f"{path}:{number}: {line.strip()}\n    better: {match.expand(way)}")
                    faults += 1
sys.exit(faults != 0)
