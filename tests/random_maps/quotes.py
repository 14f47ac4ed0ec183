"""Random maps about rows as spreadsheets write them: texts may stand in quotes, where commas and line ends are data."""

import re
from dataclasses import dataclass

from shapes import LINE, MAKERS, Case, search_forms, value
from trees import Map, Number, Text, delimited, group, item, syntax, tree

RELEASE = ',[<RELEASE>[<OneByteLiteral>",[<Western>ASCII]]]'


def in_quotes(is_released=True):
    marks = (f'[<{name}>[<Literal>[<Western>ASCII],"]]' for name in ("INITIATOR", "TERMINATOR"))
    return f"[<TypeSyntax>{','.join(marks)}{RELEASE * is_released}]"


@dataclass
class Column:
    name: str
    types: str
    value: str  # how rules call what is in it, without the row
    write: object  # a cell
    is_text: bool
    count: str = "1,1"


def text_column(r, name, odd, is_plain=False):
    """Quoted or plain, perhaps in a group, where it may be empty. `is_plain`: as the guide has it."""
    in_group = r.random() < 0.5
    least = [0, 0] if is_plain or r.random() < 0.8 else [r.choice([0, 1, 2]) for _ in range(2)]
    sets = ["UTF8", "UTF8"] if is_plain or r.random() < 0.8 else [r.choice(["UTF8", "ASCII"]) for _ in range(2)]
    text = f"{name}Text" if in_group else name
    quoted, plain = (Text(size, None, charset).script() for size, charset in zip(least, sets))
    types = (f"<ITEM>Fuzz,{text},,,,,YES,ADDLAST\n{Text(0, None, sets[0]).script()}\n"
             f"<ITEM>{text} Fuzz,Quoted,,,,{in_quotes(is_plain or r.random() < 0.85)}\n{quoted}\n"
             f"<ITEM>{text} Fuzz,Plain\n{plain}\n")
    if in_group:
        types += (f"<GROUP>Fuzz,{name},,,,[<TypeSyntax>[<EMPTY>[<Western>ASCII],,,Always]]\n<Sequence>\n"
                  f"<SequenceComponent>{text},[<Range>0,1]\n")
    write = lambda: cell(r, odd)
    return Column(name, types, f"{text}:{name}" if in_group else name, write, True, "1,1" if in_group else "0,1")


def item_column(r, name, odd):
    """A text, a number or a date, some always in quotes."""
    of, quote = MAKERS[r.choice(["text", "number", "date"])](r), '"' * (r.random() < 0.2)
    types = item(name, of, in_quotes(r.random() < 0.8) if quote else "")
    write = lambda: quote + value(r, of, odd) + quote
    return Column(name, types, name, write, of.kind == "text", r.choice(["1,1", "0,1"]))


def cell(r, odd):
    if r.random() < 0.4:
        return r.choice(["Ann", "Jörg", "", 'a "b"', "x y"])
    if r.random() < odd:
        return r.choice(['"', 'a"', '"a"b', '"a', ' "a"'])
    return '"' + "".join(r.choices(["a", "b", ",", "\n", "\r\n", '""', "ö", " "], k=r.choice([0, 1, 3, 5, 70]))) + '"'


class Sheet:
    """Rows of such columns, and the types of their file: a head, and rows that end themselves or stand between ends."""

    def __init__(self, r, columns, odd):
        self.r, self.columns, self.odd = r, columns, odd
        self.ends_itself = r.random() < 0.5
        self.in_parts = self.ends_itself and r.random() < 0.4  # each with a head and rows
        self.around = "Part:" * self.in_parts
        rest = [("Rest", "0,9")] if r.random() < 0.3 else []  # refused, or taken
        restart = r.choice(["", "", ",,ON"])
        line_end = "<ITEM>Fuzz,LineEnd,,,,,,,,<LF>\n<SyntaxItem>[<SIZE>1,2],,[<Western>ASCII],NO\n" \
                   "<ValueRestrictions>NO,INCLUDE\n<Value><CR><LF>\n<Value><LF>\n"
        between = "<Explicit>[<Delimited>[<Variable>LineEnd,<LF>,YES]]"
        own = LINE if self.ends_itself else ""
        self.types = [
            line_end, *(one.types for one in columns), item("Rest", Text(0, None)),
            item("Head", Text(1, 5), syntax("H|", "\n") if self.in_parts else own),
            group("Row", [*((one.name, one.count) for one in columns), *rest], delimited(","), own),
            group("Part" if self.in_parts else "File", [("Head", "1,1"), ("Row", "0,S", restart)],
                  *([] if self.ends_itself else [between])),
            *([group("File", [("Part", "0,S", restart)])] if self.in_parts else []),
            group("Copy", [("Row", "0,S")], *([] if self.ends_itself else [delimited("\n", "POSTFIX")])),
        ]

    def line(self):
        cells = [one.write() for one in self.columns]
        return ",".join(cells[:self.r.randint(1, len(cells))] if self.r.random() < self.odd else cells)

    def data(self, count):
        ends = ["\n"] if self.ends_itself else self.r.choice([["\n"], ["\r\n"], ["\n", "\r\n"]])
        head = "H|head" if self.in_parts else "head"
        lines = [head, *(head if self.in_parts and self.r.random() < 0.2 else self.line() for _ in range(count))]
        text = "".join(one + self.r.choice(ends) for one in lines)
        return text.rstrip("\r\n") if self.r.random() < 0.2 else text


def told(r, row, columns):
    """What functions say about a row and what is in it."""
    one, other = r.choice(columns), r.choice(columns)
    whole, inside = f"{one.name}:{row}", f"{one.value}:{row}"
    text = inside if one.is_text else f"TEXT({inside})"
    return [
        *(f"NUMBERTOTEXT({asked})" for asked in (
            f"INDEX({row})", f"INDEX({inside})", f"COUNT({inside})", f"COUNT({whole})", f"SIZE({row})", f"SIZE({text})")),
        *(f'IF({asked}, "yes", "no")' for asked in (
            f"ISERROR({row})", f"CONTAINSERRORS({row})", f"PRESENT({inside})", f"PRESENT({whole})", f"ABSENT({row})",
            f"{text} = {other.value}:{row}" if other.is_text else f"PRESENT({other.name}:{row})", f'{text} > "b"')),
        f"PACKAGE({row})", f"TEXT({row})", f"PACKAGE({whole})", f"TEXT({whole})", f"PACKAGE({inside})",
        text, f"UPPERCASE({text})", f'EITHER({text}, "none")', f'SUBSTITUTE({text}, "a", "b")',
    ]


def quotes(r, count):
    """Rows are copied, made anew or told about."""
    odd = r.choice([0, 0, 0.002, 0.02])
    texts = [text_column(r, f"T{i}", odd) for i in range(r.randint(1, 3))]
    columns = texts + [item_column(r, f"I{i}", odd) for i in range(r.randint(0, 3))]
    r.shuffle(columns)
    sheet = Sheet(r, columns, odd)
    made = {f"O{i}": Text(0, None, "UTF8") for i in range(len(texts))}
    types = tree(*sheet.types, *(item(name, of) for name, of in made.items()),
                 item("Line", Text(0, None, "UTF8"), LINE),
                 group("Record", [(name, "0,1") for name in made], delimited("|"), LINE),
                 group("Records", [("Record", "0,S")]), group("Lines", [("Line", "0,S")]))

    row = f"Row:{sheet.around}FileIn"
    chosen, first = row, texts[0]
    if r.random() < 0.4:
        condition = r.choice([f'{first.value}:{row} != "Ann"', f"PRESENT({first.name}:{row})", f"NOT(ISERROR({row}))",
                              f'FIND("a", PACKAGE({row})) > 0', f"CONTAINSERRORS({row})"])
        chosen = f"EXTRACT({row}, {condition})"
    # What a map gets besides the row: the same one, another card's object, or nothing.
    others = r.choice([[], [], [("OtherIn", "Row", row)], [("OtherIn", "Head", f"Head:{sheet.around}FileIn")],
                       [("OtherIn", "File", "FileIn")]])
    arguments = [("RowIn", "Row", chosen), *others]
    if r.random() < 0.3:
        arguments.reverse()
    call = f"Each({', '.join(given for _, _, given in arguments)})"
    has_other, has_file = (bool(others) and others[0][1] == of_type for of_type in ("Row", "File"))
    rows = f"Row:{sheet.around}OtherIn"
    looked_up = [f"LOOKUP({texts[-1].value}:{rows}, {first.value}:{rows} = {{0}})"] * has_file
    of = lambda: "OtherIn" if has_other and r.random() < 0.4 else "RowIn"

    way = r.choice(["copy", "whole", "anew", "values", "tell", "tell", "tell all"])
    if way in ("copy", "anew", "whole"):
        out, to, object_out = "Copy", "Row", "Row"
        rules = [(f"{one.name}:RowOut", f"{one.name}:{of()}") for one in columns]
        if way == "anew":
            to_text = f"Quoted<>{first.value}:RowOut"
            form = r.choice(['{0} + "!"', '{0}', 'IF({0} != "Ann", {0})', *looked_up, *looked_up])
            rules = [(to_text, form.format(f"{first.value}:{of()}")) if one == f"{first.name}:RowOut" else (one, rule)
                     for one, rule in rules]
        if way == "whole":
            call = chosen
    elif way == "values":
        out, to, object_out = "Records", "Record", "Record"
        forms = ["{0}", "{0}", "UPPERCASE({0})", '{0} + "-"', 'IF({0} = "Ann", "A", {0})', *looked_up]
        rules = [(f"{name}:RowOut", r.choice(forms).format(f"{one.value}:{of()}")) for name, one in zip(made, texts)]
    else:
        out, to, object_out = "Lines", "Line", "Line"
        rules = [("RowOut", ' + "/" + '.join(r.choices(told(r, of(), columns), k=r.randint(1, 3))))]
        if way == "tell all":
            call = ' + "/" + '.join(['"="', *r.choices(told(r, row, columns), k=r.randint(1, 3))])
    burst = r.choice([0, 0, 0, 1, 7, 100])
    maps = [
        Map("Main", [("FileIn", "File")], ("FileOut", out), [(f"{object_out}:FileOut", call)],
            {"FileIn": "in.txt", "FileOut": "out.txt"}, burst),
        Map("Each", [(name, of_type) for name, of_type, _ in arguments], ("RowOut", to), rules),
    ]
    return Case(types, maps, {"in.txt": sheet.data(count)})


def quoted_searches(r, count):
    """For each wanted key, what rows tell whose key and note may stand in quotes."""
    odd = r.choice([0, 0, 0.01])
    keys = [cell(r, 0) for _ in range(r.choice([2, 5, 30]))]
    key, note = (text_column(r, name, odd, is_plain=True) for name in ("Key", "Note"))
    key.write = lambda: r.choice(keys) if r.random() < 0.9 else cell(r, odd)
    amount, other = Number(r.choice(["whole", "signed cents"]), r.choice([6, 9])), Number("whole", 5)
    numbers = {"Amount": amount, "Other": other}
    columns = [key, note]
    for name, of in numbers.items():
        quote = '"' * (r.random() < 0.2)
        columns.append(Column(name, item(name, of, in_quotes() if quote else ""), name,
                              lambda of=of, quote=quote: quote + value(r, of, odd) + quote, False, "0,1"))
    r.shuffle(columns)
    sheet = Sheet(r, columns, odd)
    types = tree(*sheet.types, item("Line", Text(0, None, "UTF8"), LINE), group("Lines", [("Line", "0,S")]))
    forms = search_forms(r, Text(0, 9), f"Row:{sheet.around}GivenIn", "")
    rule = ' + "/" + '.join(f'EITHER({one}, "none")' for one in r.choices(forms, k=2))
    for one in (key, note):
        rule = re.sub(rf"\b{one.name}:(Row|WantedIn)", rf"{one.value}:\1", rule)
    maps = [
        Map("Main", [("WantsIn", "File"), ("FileIn", "File")], ("LinesOut", "Lines"),
            [("Line:LinesOut", f"Each(Row:{sheet.around}WantsIn, FileIn)")],
            {"WantsIn": "in.txt", "FileIn": "given.txt", "LinesOut": "out.txt"}),
        Map("Each", [("WantedIn", "Row"), ("GivenIn", "File")], ("LineOut", "Line"), [("LineOut", rule)]),
    ]
    return Case(types, maps, {"in.txt": sheet.data(r.choice([1, 8, 60])), "given.txt": sheet.data(count)})


QUOTED = {"quotes": quotes, "quoted searches": quoted_searches}
