"""Random maps of several shapes, each with data for its cards. Whatever comes out of a seed stays the same."""

from dataclasses import dataclass
from xml.sax.saxutils import escape

from trees import ODD_VALUES, TREE, Date, Map, Number, Text, choice, delimited, group, item, source, syntax, tree, xml


@dataclass
class Case:
    tree: str
    maps: list  # the first one is run
    data: dict  # by file

    def files(self):
        return {f"{TREE}.qts": self.tree, f"{TREE}.xml": source(self.maps), **self.data}


LINE = syntax(end="\n")


def value(r, of, odd):
    return r.choice(ODD_VALUES) if r.random() < odd else of.value(r)


def text_type(r):
    return Text(r.choice([0, 1, 1, 2]), r.choice([3, 8, 12, 20, 40, None]))


def number_type(r, forms=("whole", "cents", "decimal", "signed", "signed cents")):
    return Number(r.choice(forms), r.choice([4, 6, 9, 15]))


def date_type(r):
    return Date(r.choice(Date.PATTERNS))


MAKERS = {"text": text_type, "number": number_type, "date": date_type}


# ------------------------------------------------------------------------------------------------------------- records


def wild_type(r):
    """Of any kind, some of which take no short way."""
    kind = r.choice(["text", "text", "utf-8", "number", "number", "date"])
    if kind == "number":
        return Number(r.choice(list(Number.FORMS)), r.choice([4, 6, 9, 15]))
    if kind == "date":
        return Date(r.choice(Date.PATTERNS + ["YYMMDD", "CCYYMMDD}{HH24MM"]))
    none = r.choice(["", "", "", ",", ",,[<NONE>-]"])
    return Text(r.choice([0, 0, 1, 2]), r.choice([3, 8, 20, None]), "UTF8" if kind == "utf-8" else "ASCII", none)


def rule_for(r, name, of, fields, card, is_wild):
    """Of the field, and of others that are numbers, too."""
    own = f"{name}:{card}"
    if of.kind == "text":
        return r.choice([own, own, f"UPPERCASE({own})", f"LOWERCASE({own})"] + [f"PROPERCASE({own})"] * is_wild)
    if of.kind == "date":
        return own
    numbers = [other for other, type_ in fields.items() if type_.kind == "number"]
    b, c = (f"{r.choice(numbers)}:{card}" for _ in range(2))
    forms = [own, f"{own} * {b}", f"{own} + {b}", f"{own} * {b} + {c}", f"{own} * ({b} + {c})"]
    return r.choice(forms + [f"{own} - {b}", f"{own} * 2"] * is_wild)


def damaged(r, line, delimiter):
    return r.choice([line + delimiter + "x", line[:len(line) // 2], "", line * 3, "\x01" + line, delimiter])


def records(r, count):
    """Each record of one file becomes one of another."""
    is_wild = r.random() < 0.2
    odd, fault = r.choice([0, 0, 0.0005, 0.005, 0.05]), r.choice([0, 0, 0.002, 0.02])
    any_type = wild_type if is_wild else lambda r: MAKERS[r.choice(["text", "text", "number", "number", "date"])](r)
    fields = {f"I{i}": any_type(r) for i in range(r.randint(1, 7))}
    made, rules = {}, []
    for i in range(r.randint(1, 6)):
        name, of = r.choice(list(fields.items()))
        made[f"O{i}"] = Number("cents", r.choice([9, 15, 15])) if of.kind == "number" else MAKERS[of.kind](r)
        rules.append((f"O{i}:RowOut", rule_for(r, name, of, fields, "RecordIn", is_wild)))

    delimiter = r.choice("|;,/")
    places = ["INFIX"] * 5 + ["PREFIX", "POSTFIX"] * is_wild
    place = r.choice(places)
    form = r.choice(["Explicit"] * 4 + ["Implicit"])
    begin = "R:" if r.random() < 0.1 else ""
    in_body = r.random() < 0.2
    types = tree(
        *(item(name, of) for name, of in {**fields, **made}.items()),
        group("Record", [(name, r.choice(["1,1", "1,1", "0,1"])) for name in fields],
              delimited(delimiter, place, r.choice([",Places", ""]) if form == "Explicit" else "", form),
              syntax(begin, "\n")),
        group("Row", [(name, r.choice(["1,1", "0,1", "0,1"])) for name in made],
              delimited(r.choice("|;,"), r.choice(places)), LINE),
        group("Body", [("Record", "0,S")]),
        group("InFile", [("Body", "1,1") if in_body else ("Record", "0,S")]),
        group("OutFile", [("Row", "0,S")]),
    )
    maps = [
        Map("Main", [("FileIn", "InFile")], ("FileOut", "OutFile"), [("Row:FileOut", f"Each(Record:{'Body:' * in_body}FileIn)")],
            {"FileIn": "in.txt", "FileOut": "out.txt"}),
        Map("Each", [("RecordIn", "Record")], ("RowOut", "Row"), rules),
    ]

    def line():
        values = [value(r, of, odd) for of in fields.values()]
        text = {
            "INFIX": delimiter.join(values),
            "PREFIX": "".join(delimiter + one for one in values),
            "POSTFIX": "".join(one + delimiter for one in values),
        }[place]
        return damaged(r, begin + text, delimiter) if r.random() < fault else begin + text

    data = "".join(line() + "\n" for _ in range(count))
    return Case(types, maps, {"in.txt": data + line() if r.random() < 0.1 else data})


# ------------------------------------------------------------------------------------------------------------- baskets

PARTS = {
    "Id": Text(1, 12),
    "Who": Text(0, 20),
    "Day": Date("CCYYMMDD"),
    "Sku": Text(1, 12),
    "Count": Number("whole", 5),
    "Price": Number("cents", 9),
    "Note": Text(0, 15),
}
ROW = {"O0": Text(0, 20), "O1": Text(1, None), "O2": Number("cents", 15), "O3": Date("DD/MM/CCYY")}


def row_types(r):
    return [
        *(item(name, of) for name, of in ROW.items()),
        group("Row", [(name, r.choice(["1,1", "0,1", "0,1", "0,1"])) for name in ROW], delimited(","), LINE),
        group("OutFile", [("Row", "0,S")]),
    ]


def row_rules(r, sources):
    """`sources` are the references that each kind of value can come from."""
    rules = []
    for name, of in ROW.items():
        if not sources[of.kind] or r.random() < 0.1:
            rules.append((f"{name}:RowOut", "NONE"))
            continue
        a, b = r.choices(sources[of.kind], k=2)
        forms = {
            "text": [a, a, f"UPPERCASE({a})", f'{a} + "-" + {b}', f"IF({a} > {b}, {a}, {b})"],
            "number": [a, f"{a} * {b}", f"{a} + {b}"],
            "date": [a],
        }[of.kind]
        if name == "O1":
            forms.append("PACKAGE(LineIn)")
        rules.append((f"{name}:RowOut", r.choice(forms)))
    return rules


def some_parts(r, first, others):
    """The first one is always there, so that each group has something."""
    return [(first, "1,1")] + [(name, r.choice(["1,1", "1,1", "0,1"])) for name in others if r.random() < 0.7]


def references(parts, card):
    by_kind = {kind: [] for kind in MAKERS}
    for name in parts:
        by_kind[PARTS[name].kind].append(f"{name}:{card}")
    return by_kind


def present(r, parts, odd):
    """Values of the parts that a group has this time; None for those left out."""
    return [(name, None if count[0] == "0" and r.random() < 0.15 else value(r, PARTS[name], odd))
            for name, count in parts]


def basket_maps(r, head, line, way):
    """One row of each line, with something from around it; or one of each basket, with its lines counted and summed.
    `way` leads from a basket to its card."""
    head_names, line_names = [name for name, _ in head], [name for name, _ in line]
    files = {"FileIn": "in.txt", "FileOut": "out.txt"}
    if "Count" in line_names and r.random() < 0.3:
        count = "Count:Line:BasketIn"
        amount = f"{count} * Price:Line:BasketIn" if "Price" in line_names else count
        total = r.choice([f"SUM({amount})", f"SUM({count})", f"COUNT({count})", "COUNT(Line:BasketIn)"])
        values = {"O1": "Id:Head:BasketIn", "O2": total}
        rules = [(f"{name}:RowOut", values.get(name, "NONE")) for name in ROW]
        return [
            Map("Main", [("FileIn", "File")], ("FileOut", "OutFile"), [("Row:FileOut", f"Each(Basket:{way})")], files),
            Map("Each", [("BasketIn", "Basket")], ("RowOut", "Row"), rules),
        ]

    sources = references(line_names, "LineIn")
    arguments, inputs = [f"Line:Basket:{way}"], [("LineIn", "Line")]
    others = [name for name in ("Who", "Note") if name in head_names + line_names]
    other = r.choice(["", "Head", "Id", "Basket"] + others)
    if other:
        inside = {"Head": "Head", "Basket": "", "Note": "Note:Line"}.get(other, f"{other}:Head")
        arguments.append(":".join(filter(None, [inside, "Basket", way])))
        inputs.append(("OtherIn", other))
        if other == "Head":
            for kind, more in references(head_names, "OtherIn").items():
                sources[kind] += more
        else:
            sources["text"] += ["Id:Head:OtherIn"] if other == "Basket" else ["OtherIn"] * 3
        if r.random() < 0.2:
            arguments.reverse()
            inputs.reverse()
    return [
        Map("Main", [("FileIn", "File")], ("FileOut", "OutFile"), [("Row:FileOut", f"Each({', '.join(arguments)})")],
            files),
        Map("Each", inputs, ("RowOut", "Row"), row_rules(r, sources)),
    ]


def baskets(r, count):
    """Groups with a head and lines, as lines of a file or between tags."""
    is_tagged = r.random() < 0.5
    odd = r.choice([0, 0, 0.001, 0.01, 0.05])
    head, line = some_parts(r, "Id", ["Who", "Day"]), some_parts(r, "Sku", ["Count", "Price", "Note", "Day"])
    fewest, most = r.choice([(1, None), (0, None), (1, 3), (2, 5)])

    def around(name, mark, end="\n"):
        return syntax(f"<{name}>", f"</{name}>") if is_tagged else syntax(mark, end)

    order = "<Implicit>" if is_tagged else delimited("|")
    types = tree(
        *(item(name, of, syntax(f"<{name}>", f"</{name}>") if is_tagged else "") for name, of in PARTS.items()),
        group("Line", line, order, around("Line", "L|")),
        group("Head", head, order, around("Head", "H|")),
        group("Basket", [("Head", "1,1"), ("Line", f"{fewest},{most or 'S'}")],
              around=syntax("<B>", "</B>\n") if is_tagged else ""),
        group("File", [("Basket", "0,S")]),
        *row_types(r),
    )

    def text(name, parts):
        values = present(r, parts, odd)
        if is_tagged:
            return f"<{name}>{''.join(f'<{part}>{one}</{part}>' for part, one in values if one is not None)}</{name}>"
        while values[-1][1] is None and r.random() < 0.5:
            values.pop()
        return f"{name[0]}|{'|'.join(one or '' for _, one in values)}\n"

    def basket():
        lines = 0 if r.random() < odd / 5 else r.randint(fewest, most or 9)
        inside = text("Head", head) + "".join(text("Line", line) for _ in range(lines))
        return f"<B>{inside}</B>\n" if is_tagged else inside

    return Case(types, basket_maps(r, head, line, "FileIn"), {"in.txt": "".join(basket() for _ in range(count))})


# ----------------------------------------------------------------------------------------------------------- documents


def documents(r, count):
    """The same baskets as XML documents, written in many ways."""
    odd = r.choice([0, 0, 0, 0.001, 0.01])
    unusual = r.choice([0, 0, 0.01, 0.2])  # references, comments and the like
    head, line = some_parts(r, "Id", ["Who", "Day"]), some_parts(r, "Sku", ["Count", "Price", "Note", "Day"])
    fewest, most = r.choice([(1, None), (0, None), (1, 3)])
    has_kind = r.random() < 0.3
    blank = r.choice(["", "", "\n", "\n  ", "\r\n\t"])
    wrapper = r.random() < 0.3  # another level around the baskets

    types = tree(
        *(item(name, of, element=xml("ELEMENT", name)) for name, of in PARTS.items()),
        item("Kind", Text(0, 9), element=xml("ATTRIBUTE", "kind")),
        group("Attributes", [("Kind", "0,1")], element=xml("ATTRIBUTELIST")),
        group("Line", line, element=xml("ELEMENT", "Line")),
        group("Head", head, element=xml("ELEMENT", "Head")),
        group("Basket",
              [("Attributes", "0,1")] * has_kind + [("Head", "1,1"), ("Line", f"{fewest},{most or 'S'}")],
              element=xml("ELEMENT", "Basket")),
        group("Baskets", [("Basket", "0,S")], element=xml("ELEMENT", "Baskets")),
        group("Shop", [("Baskets", "1,1")], element=xml("ELEMENT", "Shop")),
        group("File", [("Shop" if wrapper else "Baskets", "1,1")], element=xml("DOCUMENT")),
        *row_types(r),
    )

    def is_unusual():
        return r.random() < unusual

    def escaped(text):
        text = text.replace("&", "&amp;").replace("<", "&lt;").replace("]]>", "]]&gt;").replace("\0", "0")
        if not is_unusual():
            return text
        in_section = text if "&" in text else f"<![CDATA[{text}]]>"
        by_number = f"&#{ord(text[0])};{text[1:]}" if text and text[0] != "&" else text
        return r.choice([in_section, by_number, f"<!-- <Basket> -->{text}", f"{text}<!---->"])

    prefix, declaration = r.choice([("", ""), ("", ""), ("x:", ' xmlns:x="urn:x"')])

    def element(name, inside, attributes=""):
        name = prefix + name
        if not inside and r.random() < 0.5:
            return f"<{name}{attributes}/>"
        return f"<{name}{attributes}>{inside}</{name}{' ' if is_unusual() else ''}>"

    def between():
        return r.choice(["<!-- </Basket><Basket> -->", "  ", "\n\n", "<?page 1?>"]) if is_unusual() else blank

    def text(name, parts):
        inside = [element(part, escaped(one)) for part, one in present(r, parts, odd) if one is not None]
        return element(name, "".join(between() + one for one in inside) + between())

    def basket():
        attributes = f""" kind={r.choice(["'a'", '"<Basket"'.replace("<", "&lt;"), '"x > y"'])}""" * has_kind
        if is_unusual():
            attributes += r.choice([' xmlns:a="urn:a"', " xmlns=''", "\n"])
        lines = 0 if r.random() < odd / 5 else r.randint(fewest, most or 9)
        inside = "".join(between() + one for one in [text("Head", head)] + [text("Line", line) for _ in range(lines)])
        whole = element("Basket", inside + between(), attributes)
        if r.random() < odd / 10:
            whole = r.choice([whole[:len(whole) // 2], whole + f"</{prefix}Basket>", "<Other/>" + whole, whole + "text",
                              "<Basket>" + whole])
        return between() + whole

    document = element("Baskets", "".join(basket() for _ in range(count)) + between(),
                       declaration + r.choice(["", "\n"]))
    if wrapper:
        document = element("Shop", between() + document + between(), declaration)
    before = r.choice(["", "", '<?xml version="1.0"?>\n', "<!-- <Baskets> -->", "\ufeff"])
    document = before + document + r.choice(["", "\n", "<!-- end -->"])
    way = "Baskets:Shop:FileIn" if wrapper else "Baskets:FileIn"
    return Case(types, basket_maps(r, head, line, way), {"in.txt": document})


# ------------------------------------------------------------------------------------------------------------- lookups


def lookups(r, count):
    """Records or elements of a document that look for others in a second card, and totals for each key."""
    is_document = r.random() < 0.3
    odd = r.choice([0, 0, 0.001, 0.02])
    keys = ["".join(r.choices("abcXYZ019", k=r.randint(1, 5))) for _ in range(r.choice([1, 5, 40]))]
    price = Number(r.choice(["cents", "decimal", "signed cents", "whole"]), 9)
    fields = {"Buyer": Text(0, 8), "Price": price, "Note": Text(0, 15)}

    def element(name):
        return xml("ELEMENT", name) if is_document else ""

    types = tree(
        *(item(name, of, element=element(name)) for name, of in fields.items()),
        item("Key", Text(0, 8)),
        item("Name", Text(1, 20)),
        item("Total", Number("signed cents", 15)),
        group("Order", [(name, r.choice(["1,1", "0,1"])) for name in fields],
              *([] if is_document else [delimited("|"), LINE]), element=element("Order")),
        group("Client", [("Key", "1,1"), ("Name", r.choice(["1,1", "0,1"]))], delimited("|"), LINE),
        group("Row", [("Key", "0,1"), ("Name", "0,1"), ("Total", "0,1")], delimited(","), LINE),
        group("Orders", [("Order", "0,S")], element=element("Orders")),
        *(group(f"{name}s", [(name, "0,S")]) for name in ("Client", "Row")),
    )
    client = "Client:ClientsIn"
    if r.random() < 0.5:
        each, inputs = "Order:OrdersIn, ClientsIn", [("OneIn", "Order"), ("ClientsIn", "Clients")]
        named = f"Key:{client} = Buyer:OneIn"
        rules = [
            ("Key:RowOut", "Buyer:OneIn"),
            ("Name:RowOut", r.choice([f"LOOKUP(Name:{client}, {named})", f"EXTRACT(Name:{client}, {named})"])),
            ("Total:RowOut", r.choice(["Price:OneIn", f"COUNT(EXTRACT({client}, {named}))"])),
        ]
    else:
        each, inputs = "Client:ClientsIn, OrdersIn", [("OneIn", "Client"), ("OrdersIn", "Orders")]
        own = "Buyer:Order:OrdersIn = Key:OneIn"
        amount = "Price:Order:OrdersIn"
        rules = [
            ("Key:RowOut", "Key:OneIn"),
            ("Name:RowOut", "Name:OneIn"),
            ("Total:RowOut", r.choice([f"{f}(EXTRACT({amount}, {own}))" for f in ("SUM", "COUNT", "MAX", "MIN")])),
        ]
    call, source = f"Each({each})", "Buyer:Order:OrdersIn" if each.startswith("Order") else "Key:Client:ClientsIn"
    if r.random() < 0.3:  # what is there so far has a say
        found = f"EXTRACT(Total:Row:RowsOut, Key:Row:RowsOut = {source})"
        condition = r.choice([f"NOT(MEMBER({source}, Key:Row:RowsOut))", f"OR(Key:Row:RowsOut = {source})",
                              f"COUNT({found}) < 3", f"SUM({found}) < 900", f"ABSENT(LOOKUP({found[8:]})"])
        call = f"IF({condition}, {call})"
    maps = [
        Map("Main", [("OrdersIn", "Orders"), ("ClientsIn", "Clients")], ("RowsOut", "Rows"),
            [("Row:RowsOut", call)],
            {"OrdersIn": "in.txt", "ClientsIn": "clients.txt", "RowsOut": "out.txt"}),
        Map("Each", inputs, ("RowOut", "Row"), rules),
    ]

    def key():
        return r.choice(ODD_VALUES + ["none"]) if r.random() < odd else r.choice(keys)

    def order():
        values = [key(), value(r, price, odd), value(r, fields["Note"], odd)]
        if not is_document:
            return "|".join(values) + "\n"
        inside = "".join(f"<{name}>{escape(one)}</{name}>" for name, one in zip(fields, values))
        return f"<Order>{inside}</Order>\n"

    orders = "".join(order() for _ in range(count))
    if is_document:
        orders = f"<Orders>{orders}</Orders>"
    clients = "".join(f"{one}|{Text(1, 20).value(r)}\n" for one in keys + r.choices(keys, k=r.choice([0, 0, 3])))
    return Case(types, maps, {"in.txt": orders, "clients.txt": clients})


# ------------------------------------------------------------------------------------------------------------ searches


def computed(r, of, row):
    """What a rule may make of a row's key, and the same of the wanted one."""
    both = {
        "text": ["UPPERCASE({})", "LEFT({}, 1)", 'SUBSTITUTE({}, "a", "b")', 'EITHER({}, "none")', 'FIND("a", {})',
                 '{} + "/" + NUMBERTOTEXT({other})', "IF({other} > 500, {})"],
        "number": ["MOD({}, 7)", "{} * 1000000000000", "ABS({})", "{} + {other}", "{} / 3", "SQRT({})",
                   "NUMBERTOTEXT({})", "{other} / MOD({}, 2)", "IF({other} > 500, {}, {other})"],
        "date": ['FROMDATETIME({}, "{{MM}}")', "ADDDAYS({}, 1)", "EITHER({}, CURRENTDATE())"],
    }
    form = r.choice(both[of.kind] + ["MOD({other}, 7)", "LEFT(NUMBERTOTEXT({other}), 2)"])
    return [form.format(f"Key:{card}", other=f"Other:{card}") for card in (row, "WantedIn")]


def search_forms(r, of, row, head):
    """Whatever may be asked about the rows that have a wanted key. `of`: its type. `head`: of the group around them, if
    there is one."""
    wanted, other = "Key:WantedIn", f"Other:{row}"
    keys = [f"Key:{row} = {wanted}", f"{wanted} = Key:{row}", f"Key:{row} = {wanted} & {other} > 500",
            f"{other} > 500 & Key:{row} = {wanted}", f"{other} = Other:WantedIn", f"{other} = ABS(Other:WantedIn - 9)",
            f"{other} = MAX({other})"]
    ours, theirs = computed(r, of, row)
    keys += [f"{ours} = {theirs}", f"{theirs} = {ours}", f"{ours} = {theirs} & {other} > 500",
             f"{ours} = {theirs} & {other} = Other:WantedIn", f"{other} = Other:WantedIn & {keys[0]}",
             f"{keys[0]} & {other} = ABS(Other:WantedIn - 9)", f'{keys[0]} & {other} = TEXTTONUMBER("7x")',
             f"INDEX({row}) = MOD(Other:WantedIn, 9)", f"{other} < Other:WantedIn & Key:{row} >= {wanted}"]
    texts = [f"Note:{row}", row]
    if head:
        keys += [f"Key:{head} = {wanted}", f"Key:{head} = {wanted} & {other} > 500"]
        texts.append(f"Note:{head}")
    key, text, amount = r.choice(keys), r.choice(texts), r.choice([f"Amount:{row}", other])
    found = f"EXTRACT({amount}, {key})"
    return [
        *(f"NUMBERTOTEXT({one})" for one in (
            f"SUM({found})", f"SUM({found})", f"SUM({found} * 2)", f"MAX({found})", f"COUNT({found})",
            f"COUNT(EXTRACT({row}, {key}))", f"LOOKUP({amount}, {key})",
            f"SUM(IF({key}, {amount}, 0))", f"MAX(IF({key}, {amount}))", f"COUNT(IF({key}, {amount}))",
            f"SUM({amount})", f"SUM({amount} * {other})", f"SUM({amount} + {other})", f"SUM({amount} - {other})",
            f"MIN({amount})", f"COUNT({row})", f"COUNT({amount})", f"CHOOSE({amount}, MOD({other}, 50))",
            f"CHOOSE({found}, MOD(Other:WantedIn, 40) + 1)", f"CHOOSE(SORTDOWN({found}), MOD(Other:WantedIn, 3) + 1)",
            f"CHOOSE(SORTUP({amount}), MOD(Other:WantedIn, 50))", f"CHOOSE(UNIQUE({found}), MOD(Other:WantedIn, 5))",
            f"COUNT(EXTRACT({row}, {ours} >= {theirs}))", f"SUM(EXTRACT({amount}, {keys[0]} & {ours} = {theirs}))")),
        f"LOOKUP({text}, {key})",
        *(f'IF({one}, "yes", "no")' for one in (
            f"MEMBER({wanted}, Key:{row})", f"MEMBER({wanted}, UNIQUE(Key:{row}))",
            f"MEMBER({wanted}, EXTRACT(Key:{row}, {other} > 500))", f"NOT(MEMBER({theirs}, {ours}))", f"OR({key})", f"ALL({key})")),
        *(f"SERIESTOTEXT({one})" for one in (
            f"IF({key}, {text})", f"EXTRACT({text}, {key})", f"SORTUP(EXTRACT({text}, {key}))",
            f"UNIQUE(EXTRACT({text}, {key}))", f"UNIQUE({text})", f"SORTDOWN(UNIQUE(Key:{row}))", f"UNIQUE({other})")),
    ]


def searches(r, count):
    """For each wanted key, what rows of another card tell, which may lie in groups inside groups."""
    key = r.choice([Text(0, 9), Text(0, 9, "UTF8"), Number("signed", 6), Number("decimal", 8),
                    Date(r.choice(Date.PATTERNS))])
    amount = Number(r.choice(["whole", "signed", "signed cents", "decimal"]), r.choice([6, 9, 15]))
    odd, fault, least = r.choice([0, 0, 0.01, 0.05]), r.choice([0, 0, 0.01, 0.1]), r.choice([0, 1])
    parts = {"Key": key, "Amount": amount, "Other": Number("whole", 5), "Note": Text(0, 20)}
    in_orders, in_body, has_wants = r.random() < 0.5, r.random() < 0.5, r.random() < 0.3
    begin = "R|" if in_orders or r.random() < 0.5 else ""
    inner = "Order" if in_orders else "Row"

    def line_type(name, names, mark=""):
        return group(name, [(one, f"{0 if one == 'Note' else least},1") for one in names], delimited("|"),
                     syntax(mark, "\n"))

    wanted = ("Wanted", "0,S", r.choice(["", ",,ON"]))
    types = tree(
        *(item(name, of) for name, of in parts.items()),
        item("Line", Text(0, None), LINE),
        line_type("Row", parts, begin),
        line_type("Head", ["Key", "Note"], "H|"),
        line_type("Wanted", ["Key", "Other"]),
        group("Order", [("Head", "1,1"), ("Row", r.choice(["0,S", "1,S"]))]),
        group("Body", [(inner, "0,S")]),
        group("File", [("Body", "1,1") if in_body else (inner, "0,S")]),
        group("Wants", [wanted]),
        group("WantedFile", [("Wants", "1,1") if has_wants else wanted]),
        group("Lines", [("Line", "0,S")]),
    )
    around = ":".join(["Order"] * in_orders + ["Body"] * in_body + ["GivenIn"])
    forms = search_forms(r, key, f"Row:{around}", f"Head:{around}" if in_orders else "")
    rule = " + \"/\" + ".join(f'EITHER({one}, "none")' for one in r.choices(forms, k=2))
    wants = "Wanted:Wants:WantsIn" if has_wants else "Wanted:WantsIn"
    arguments = [(wants, "WantedIn", "Wanted"), ("FileIn", "GivenIn", "File")]
    cards = [("WantsIn", "WantedFile"), ("FileIn", "File")]
    if r.random() < 0.3:
        arguments.reverse()
        cards.reverse()
    maps = [
        Map("Main", cards, ("LinesOut", "Lines"), [("Line:LinesOut", f"Each({', '.join(a for a, _, _ in arguments)})")],
            {"WantsIn": "in.txt", "FileIn": "given.txt", "LinesOut": "out.txt"}),
        Map("Each", [(card, of) for _, card, of in arguments], ("LineOut", "Line"), [("LineOut", rule)]),
    ]

    keys = [key.value(r) for _ in range(r.choice([2, 5, 30]))]

    def line(mark, names):
        values = ["" if least == 0 and r.random() < 0.1 else
                  r.choice(keys) if name == "Key" else value(r, parts[name], odd) for name in names]
        text = mark + "|".join(values)
        return (damaged(r, text, "|") if r.random() < fault else text) + "\n"

    def rows(number):
        return "".join(line(begin, parts) for _ in range(number))

    given = ("".join(line("H|", ["Key", "Note"]) + rows(r.randint(0, 6)) for _ in range(count // 4))
             if in_orders else rows(count))
    wants = "".join(line("", ["Key", "Other"]) for _ in range(r.choice([1, 8, 100])))
    return Case(types, maps, {"in.txt": wants, "given.txt": given})


# ------------------------------------------------------------------------------------------------------------- members


def member_forms(r, head, row):
    """About heads and rows: what is named, what is made of all, and what selects members for the whole rule."""
    one, other = r.sample([head, row], 2)
    text, amount = r.choice([f"Id:{one}", f"Kind:{row}"]), f"Amount:{row}"
    condition = r.choice([f'Kind:{row} = "a"', f"{amount} > 500", f'Id:{head} != "a"', f"ABSENT(Kind:{row})",
                          f"Id:{head} = Kind:{row}", f"PRESENT({other})"])
    selected = r.choice([f"EXTRACT({text}, {condition})", f"SORTUP({text})", f"UNIQUE({text})",
                         f"SORTDOWN(UNIQUE({text}))", f"SORTUP(EXTRACT({text}, {condition}))"])
    client = f"LOOKUP(Name:Client:ClientsIn, Key:Client:ClientsIn = {text})"
    named = [text, f"NUMBERTOTEXT({amount})", f'IF({condition}, {text}, "no")', client]
    made = [f'IF({f}({condition}), "yes", "no")' for f in ("ALL", "OR")]
    made += [f"NUMBERTOTEXT({one})" for one in (
        f"COUNT({other})", f"SUM({amount})", f"SUM({amount} * 2)", f"SUM(IF({condition}, 1, 0))",
        f"SUM(IF({condition}, {amount}, 0))", f"MAX(EITHER({amount}, 7))", f"COUNT(EXTRACT({one}, {condition}))")]
    made += [f'SERIESTOTEXT({x} + ";")' for x in (text, f"{selected} + Id:{other}", f"{text} + {client}")]
    return named, made, [selected, f"CLONE({selected}, 2)", f"EXTRACT({text}, {condition})",
                         f'IF(COUNT({other}) > 3, {selected}, {text})', f'EITHER({selected}, "none")']


def members(r, count):
    """Heads with rows, or both as records of one series; some have no rows."""
    are_kinds, odd = r.random() < 0.5, r.choice([0, 0, 0.02])
    names = {"Id": Text(0, 9), "Kind": Text(0, 3), "Amount": Number(r.choice(["whole", "cents", "signed"]), 9)}
    types = tree(
        *(item(name, of) for name, of in names.items()),
        item("Key", Text(0, 9)),
        item("Name", Text(1, 20)),
        item("Line", Text(0, None), LINE),
        group("Head", [("Id", "1,1"), ("Name", "0,1")], delimited("|"), syntax("H|", "\n")),
        group("Row", [(name, "0,1") for name in names], delimited("|"), syntax("R|", "\n")),
        choice("Record", ["Head", "Row"]) if are_kinds else group("Record", [("Head", "1,1"), ("Row", "0,S")]),
        group("File", [("Record", "0,S")]),
        group("Client", [("Key", "1,1"), ("Name", "0,1")], delimited("|"), LINE),
        *(group(f"{name}s", [(name, "0,S")]) for name in ("Client", "Line")),
    )
    named, made, selected = member_forms(r, "Head:Record:FileIn", "Row:Record:FileIn")
    parts = r.choices(named, k=r.choice([0, 1])) + r.choices(made, k=r.choice([0, 1, 1])) + r.choices(selected, k=1)
    r.shuffle(parts)
    maps = [Map("Main", [("FileIn", "File"), ("ClientsIn", "Clients")], ("LinesOut", "Lines"),
                [("Line:LinesOut", ' + "/" + '.join(['"="', *parts]))],
                {"FileIn": "in.txt", "ClientsIn": "clients.txt", "LinesOut": "out.txt"})]

    def line(mark, fields):
        values = (r.choice("abc") if of.kind == "text" and r.random() < 0.7 else value(r, of, odd) for of in fields)
        return mark + "|".join(values) + "\n"

    records = (line("H|", [names["Id"], Text(1, 9)]) +
               "".join(line("R|", names.values()) for _ in range(r.choice([0, 1, 1, 3]))) for _ in range(count // 4 + 1))
    return Case(types, maps, {"in.txt": "".join(records), "clients.txt": "a|Ann\nb|Bob\n"})


SHAPES = {"records": records, "baskets": baskets, "documents": documents, "lookups": lookups,
          "searches": searches, "members": members}
