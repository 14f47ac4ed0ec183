"""Random types, their script, and random data."""
from model import Node

TEXTS, NUMBERS, MANY = ("Id", "Name", "Kind", "Town"), ("Qty", "Price", "Rate"), "S"


class Group:
    def __init__(self, parts, choice=False):
        self.parts, self.choice = parts, choice  # [(name, least, most)]
        self.has_marks = not choice and parts[0][2] != MANY
        self.is_row = not choice and all(name in TEXTS + NUMBERS for name, _, _ in parts)

    def most(self, name):
        return next(most for part, _, most in self.parts if part == name)

    def has(self, name):
        return any(part == name and least for part, least, _ in self.parts)


def make_types(r, in_rows):
    """Two cards: File with nested series, and List with rows to look things up in. `in_rows`: groups of fields are
    lines with commas; else each field has a mark."""
    types = {"List": Group([("Client", 0, MANY)]), "Client": Group([("Id", 1, 1), ("Name", 0, 1), ("Rate", 0, 1)])}
    series, once, mixed = (r.sample(names, len(names)) for names in (
        ("Order", "Item", "Lot", "Note", "Stop", "Pack"), ("Delivery", "Payment"), ("Record", "Entry")))

    def fields():
        names = ["Id", *r.sample(TEXTS[1:], r.randint(0, 1)), *r.sample(NUMBERS, r.randint(1, 2))]
        return [("Id", 1, 1)] + [(name, r.choice([0, 0, 1]), 1) for name in names[1:]]

    def group(depth, name):
        parts = fields()
        if depth < 3 and series and r.random() < (.9, .7, .4)[depth]:
            if in_rows:
                types[name + "Head"], parts = Group(parts), [(name + "Head", 1, 1)]
            if once and r.random() < .4:
                types[once[-1]] = Group(fields())
                parts.append((once.pop(), 0, 1))
            parts += [(member(depth + 1), 0, MANY) for _ in range(r.choice([1, 1, 2])) if series]
        types[name] = Group(parts)
        return name

    def member(depth):
        if not mixed or len(series) < 2 or r.random() < .7:
            return group(depth, series.pop())
        name, kinds = mixed.pop(), [series.pop(), series.pop()]
        types[name] = Group([(group(depth + 1, kind), 1, 1) for kind in kinds], True)
        return name

    types["File"] = Group([(member(0), 0, MANY)])
    return types


def make_data(r, types, name, in_rows):
    """Lines have blank fields, and may end before the last ones."""
    if name not in types:
        return Node(name, r.choice("abc") if name in TEXTS else r.randint(1, 6))
    node, group = Node(name), types[name]
    for part, least, most in [r.choice(group.parts)] if group.choice else group.parts:
        for _ in range(r.choice([0, 1, 2, 2, 3]) if most == MANY else max(least, r.randint(0, 2) > 0)):
            node.add(make_data(r, types, part, in_rows))
    if in_rows and group.is_row:
        names = [part for part, _, _ in group.parts]
        length = r.choice([len(names), 1 + max(names.index(part) for part in node.parts)])
        for part in names[:length]:
            if part not in node.parts:
                node.add(Node(part))
    return node


def script(types, in_rows):
    def syntax(before, after):
        marks = (("INITIATOR", before), ("TERMINATOR", after))
        return ",,,,[<TypeSyntax>" + ",".join(f"[<{x}>[<Literal>[<Western>ASCII],{y}]]" for x, y in marks if y) + "]"

    places = r"NO,[<Explicit>[<Delimited>[<DelimiterLiteral>[<Western>ASCII],\,]],Places]"
    text = "<CharTextWestern>[<SIZE>{},S],,[<Western>ASCII]"
    lines = ["<PI>UTF-8,ANALYZE", "<NEWTREE>t.qtt,[<ROOT>T]"]
    for name in TEXTS + NUMBERS:
        lines += [f"<ITEM>T,{name}" + ("" if in_rows else syntax(name + "(", ")")), text.format(1) if name in TEXTS else
                  "<CharNumber>[<CharInt>{L-####},,[<TotalDigits>1,9]],[<Western>ASCII]"]
    for name, group in reversed(types.items()):
        is_row = in_rows and group.is_row
        marks = (name + ":", "<LF>") if is_row else (name + "(", ")")
        lines += [f"<GROUP>T,{name}" + (syntax(*marks) if group.has_marks else ""), "<Choice>" if group.choice else
                  "<Sequence>" + places * is_row]
        lines += [f"<ChoiceComponent>{part}" if group.choice else f"<SequenceComponent>{part},[<Range>{least},{most}]"
                  for part, least, most in group.parts]
    return "\n".join([*lines, "<ITEM>T,Text", text.format(0), "<ITEM>T,Line" + syntax("", "<LF>"), text.format(0),
                      "<GROUP>T,Lines", "<Sequence>", "<SequenceComponent>Line,[<Range>0,S]", ""])


def written(node, types, in_rows):
    if node.type not in types:
        value = "" if node.value is None else str(node.value)
        return value if in_rows else f"{node.type}({value})"
    group = types[node.type]
    if in_rows and group.is_row:
        fields = ["," + "".join(written(part, types, in_rows) for part in node.parts.get(name, []))
                  for name, _, _ in group.parts]
        while group.parts[len(fields) - 1][0] not in node.parts:
            fields.pop()
        return f'{node.type}:{"".join(fields)[1:]}\n'
    parts = [written(part, types, in_rows) for name, _, _ in group.parts for part in node.parts.get(name, [])]
    return f'{node.type}({"".join(parts)})' if group.has_marks else "".join(parts)
