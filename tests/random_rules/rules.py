"""Random rules, as people write them."""
from model import Call, Ref, Text
from trees import MANY, NUMBERS, TEXTS


class Writer:
    """cards: name -> type. A rule is about the objects at one place of a card and about what lies around them."""

    def __init__(self, r, types, cards):
        self.r, self.types, self.cards = r, types, cards
        self.paths = [path for card, type in cards.items() for path in self.below((card,), type)]

    def below(self, path, type):
        yield path
        for name, _, _ in self.types[type].parts if type in self.types else ():
            yield from self.below((*path, name), name)

    def is_many(self, path):
        group = self.types[path[-2] if len(path) > 2 else self.cards[path[0]]]
        return group.choice or group.most(path[-1]) == MANY

    def place(self):
        paths = [p for p in self.paths if p[0] != "Two"]
        found = [p for p in paths if len(p) > 1 and self.is_many(p) and not self.types[p[-1]].choice]
        return self.r.choice(found or [p for p in paths if len(p) == 1])

    def field(self, place, names):
        """One of the objects at the place, or of what lies around them."""
        def is_near(path):
            shared = next((i for i, (a, b) in enumerate(zip(path, place)) if a != b), len(place))
            return not any(self.is_many(path[:i]) for i in range(shared + 1, len(path) + 1))
        near = [p for p in self.paths if p[-1] in names and p[0] == place[0] and is_near(p)]
        own = [p for p in near if p[:len(place)] == place]
        found = own if own and self.r.random() < .7 else near
        return Ref(*self.r.choice(found)) if found else Text("-" if names is TEXTS else 1)

    def text(self, place):
        return self.field(place, TEXTS)

    def number(self, place):
        return self.field(place, NUMBERS)

    def condition(self, place):
        r = self.r
        return r.choice([
            lambda: Call(r.choice(["=", "!="]), self.text(place), Text(r.choice("abc"))),
            lambda: Call(r.choice("<>"), self.number(place), Text(r.randint(2, 5))),
            lambda: Call(r.choice(["PRESENT", "ABSENT"]), self.field(place, r.choice([TEXTS, NUMBERS]))),
            lambda: Call(r.choice("&|"), *(Call(x, self.number(place), Text(3)) for x in "<>"))])()

    def selected(self, place, names):
        field = self.field(place, names)
        if isinstance(field, Text) or not any(self.is_many(field.path[:i]) for i in range(2, len(field.path) + 1)):
            return field
        if self.r.random() < .5:
            field = Call("EXTRACT", field, self.condition(field.path[:-1]))
            if self.r.random() < .7:
                return field
        return Call(self.r.choice(["UNIQUE", "SORTUP", "SORTDOWN"]), field)

    def chosen(self, place):
        found = self.selected(place, TEXTS)
        return Call("CHOOSE", found, Text(self.r.randint(1, 3))) if isinstance(found, Call) else found

    def lookup(self, place, name):
        if "Two" not in self.cards:
            return self.field(place, TEXTS if name == "Name" else NUMBERS)
        return Call("LOOKUP", Ref("Two", "Client", name), Call("=", Ref("Two", "Client", "Id"), self.text(place)))

    def folded(self):
        """A number made of a series."""
        r, place = self.r, self.place()
        return r.choice([
            lambda: Call("COUNT", Ref(*place)),
            lambda: Call(r.choice(["SUM", "MIN", "MAX"]), self.number(place)),
            lambda: Call("SUM", Call("*", self.number(place), self.number(place))),
            lambda: Call("SUM", Call("IF", self.condition(place), Text(1), Text(0))),
            lambda: Call(r.choice(["MIN", "MAX"]), Call("EITHER", self.number(place), Text(9))),
            lambda: Call("SUM", self.selected(place, NUMBERS)),
            lambda: Call("SUM", Call("*", self.selected(place, NUMBERS), self.lookup(place, "Rate")))])()

    def part(self, place):
        """A text, mostly about the objects at the place."""
        r, inner = self.r, self.place()
        return r.choice([
            lambda: self.text(place),
            lambda: self.text(place),
            lambda: Call("NUMBERTOTEXT", self.number(place)),
            lambda: Call("EITHER", self.text(place), Text("?")),
            lambda: Call("IF", self.condition(place), self.text(place), Text("no")),
            lambda: Call("IF", Call("PRESENT", self.selected(place, TEXTS)), Text("yes"), Text("no")),
            lambda: self.lookup(place, "Name"),
            lambda: Call("EITHER", self.lookup(place, "Name"), Text("?")),
            lambda: Call("IF", Call(r.choice(["ALL", "OR"]), self.condition(inner)), Text("yes"), Text("no")),
            lambda: self.chosen(inner),
            lambda: Call("EITHER", self.chosen(inner), Text("?")),
            lambda: Call("EITHER", self.selected(place, TEXTS), Text("?")),
            lambda: Call("SERIESTOTEXT", Call("+", self.text(inner), Text(";"))),
            lambda: Call("SERIESTOTEXT", Call("+", self.selected(inner, TEXTS), self.text(inner), Text(";"))),
            lambda: Call("NUMBERTOTEXT", self.folded()),
            lambda: Call("NUMBERTOTEXT", self.folded())])()

    def line(self, begin, end):
        r, place = self.r, self.place()
        parts = [self.part(place) for _ in range(r.choice([1, 1, 2, 2, 3]))]
        kind = r.random()
        if kind < .4:
            parts[-1] = self.selected(place, TEXTS)
        elif kind < .45:  # columns of the same rows
            condition = self.condition(place)
            texts = self.text(place), self.text(place)
            parts = [Call("EXTRACT", x, condition) if isinstance(x, Ref) else x for x in texts]
        elif kind < .55:  # one for each member of another one, mostly
            parts[-1:] = [self.selected(place, TEXTS), self.selected(self.place(), TEXTS)]
        elif kind > .9 and "Two" in self.cards:  # side by side with another list, or looked up there
            parts[0], condition = self.selected(place, TEXTS), Call(">", Ref("Two", "Client", "Rate"), Text(2))
            if kind > .95:
                condition = Call("=", Ref("Two", "Client", "Id"), self.text(place))
            parts.append(Call("EXTRACT", Ref("Two", "Client", "Name"), condition))
        if kind < .05 or .85 < kind < .9:
            parts[-1] = Call("CLONE", parts[-1], Text(2))
        r.shuffle(parts)
        return Call("+", Text(begin), *[x for part in parts for x in (part, Text(","))][:-1], Text(end))


def make_rule(r, types):
    """The rule, and the map that it calls: name -> (cards and their types, rule)."""
    writer = Writer(r, types, {"Src": "File", "Two": "List"})
    if r.random() < .7:
        return writer.line("[", "]"), {}
    place = writer.place()
    if r.random() < .2:  # what is there once, or may be
        place = r.choice([p for p in writer.paths if p[:-1] == place and p[-1] in types] or [place])
    object = Ref(*place)
    args = [Call("EXTRACT", object, writer.condition(place)) if r.random() < .4 and len(place) > 1 else object]
    args += [writer.part(place) for _ in range(r.choice([0, 1, 1, 2]))]
    cards = {"One": place[-1] if len(place) > 1 else "File", **{f"T{i}": "Text" for i in range(1, len(args))}}
    e = Writer(r, types, {"One": cards["One"]}).line("<", ">")
    e.args[-1:-1] = [x for card in list(cards)[1:] for x in (Text(","), Ref(card))]
    return Call("Show", *args), {"Show": (cards, e)}
