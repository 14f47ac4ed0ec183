"""Runs rules on the engine, and writes a difference as a case."""
import os
import re
import subprocess
from xml.sax.saxutils import escape

from trees import script, written

CARDS = {"Src": "File", "Two": "List"}


class Engine:
    """A folder with one set of types and a compiled map with many rules, each for an output card of its own."""

    def __init__(self, folder, programs, types, in_rows):
        self.folder, self.programs, self.types, self.in_rows = folder, programs, types, in_rows
        self.numbers = []
        os.makedirs(folder)
        self.put("t.qts", script(types, in_rows))

    def put(self, name, text):
        with open(os.path.join(self.folder, name), "w") as file:
            file.write(text)

    def run(self, program, *options):
        done = subprocess.run([os.path.join(self.programs, program), *options], cwd=self.folder, capture_output=True)
        return done.returncode, (done.stdout + done.stderr).decode(errors="replace")

    def build(self, rules):
        """Leaves out rules that the compiler refuses, and gives what it says; the others stand in `numbers`."""
        self.numbers, said = list(range(len(rules))), ""
        while self.numbers:
            self.put("t.xml", self.maps([(i, *rules[i]) for i in self.numbers]))
            code, told = self.run("buildmap", "t.qts", "t.xml", "Main", ".")
            if code == 0:
                break
            wrong = {int(i) for i in re.findall(r"\b(?:O|Show)(\d+)\b", told)}
            if not wrong:
                raise RuntimeError(told)
            said += told
            self.numbers = [i for i in self.numbers if i not in wrong]
        return said

    def maps(self, rules):
        def card(kind, name, type, inside=""):
            return f'<{kind}><Schema cardname="{name}" typetree="t.qtt" type="{type} T"/>{inside}</{kind}>\n'

        def file(rule, way, name):
            adapter = f"FILE_{rule}"
            return f"<{rule}Rule><{way}><{adapter}><FilePath>{name}</FilePath></{adapter}></{way}></{rule}Rule>"

        def filled(object, e):
            return f"<MapRule><objectset>{object}</objectset><objectrule>={escape(str(e))}</objectrule></MapRule>"

        main, others = "".join(card("Input", c, t, file("Source", "GET", c)) for c, t in CARDS.items()), ""
        for i, e, called in rules:
            e = str(e).replace("Show(", f"Show{i}(")
            main += card("Output", f"O{i}", "Lines", file("Target", "PUT", f"O{i}") + filled(f"Line:O{i}", e))
            for cards, inner in called.values():
                inputs = "".join(card("Input", c, t) for c, t in cards.items())
                others += f'<Map name="Show{i}">{inputs}{card("Output", "Out", "Line", filled("Out", inner))}</Map>\n'
        return (f'<?xml version="1.0"?>\n<!DOCTYPE QMS>\n'
                f'<QMS path="t.qms"><Map name="Main">\n{main}</Map>\n{others}</QMS>\n')

    def lines(self, data):
        """What each rule gives for these objects: card -> object."""
        for card, node in data.items():
            self.put(card, written(node, self.types, self.in_rows))
        code, _ = self.run("lumo", "Main.qmc") if self.numbers else (0, "")
        found = {}
        for i in self.numbers:
            with open(os.path.join(self.folder, f"O{i}")) as file:
                found[i] = [f"The run ends with {code}."] if code else file.read().split("\n")[:-1]
        return found


def case(engine, rule, data, given, wanted):
    """The difference in the form of tests/cases."""
    e, called = rule
    needed, waiting = set(), ["File", "List", *(type for cards, _ in called.values() for type in cards.values())]
    while waiting:
        needed.add(name := waiting.pop())
        waiting += [part for part, _, _ in engine.types[name].parts] if name in engine.types else []
    types = {name: group for name, group in engine.types.items() if name in needed}
    lines = ["== about", "The rule gives: " + " | ".join(given or ["nothing"]), "== tree t",
             script(types, engine.in_rows) + "== map Main", *(f"input {c} t {t} T" for c, t in CARDS.items()),
             "output Out t Lines T", f"rule Line:Out = {e}"]
    for name, (cards, inner) in called.items():
        lines += [f"== map {name}", *(f"input {c} t {t} T" for c, t in cards.items())]
        lines += ["output Out t Line T", f"rule Out = {inner}"]
    texts = {f"data {card}": written(node, types, engine.in_rows) for card, node in data.items()}
    for name, text in {**texts, "run": None, "expect Out": "".join(line + "\n" for line in wanted)}.items():
        lines += [f"== {name}"] + ([] if text is None else [re.sub(r"\n$", r"\\n", text)])
    return "\n".join(lines) + "\n"
