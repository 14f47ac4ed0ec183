"""What a rule gives over objects, by the sentences of README.md and nothing else."""

LEADS = {"EXTRACT", "UNIQUE", "SORTUP", "SORTDOWN"}
FOLDS = {"COUNT", "SUM", "MAX", "MIN", "SERIESTOTEXT", "ALL", "OR"}
SERIES = LEADS | FOLDS | {"LOOKUP", "CHOOSE"}  # they go through objects for themselves
ONCE = "once"  # of a rule that gives one value


class Lost:
    """In place of objects: a function has found none."""

    def __bool__(self):
        return False


class TooMany(Exception):
    pass


class Node:
    """An object: an item with its value, or a group with its parts. `missing`: what occurs once, where it is not."""

    def __init__(self, type, value=None, missing=False):
        self.type, self.value, self.parts, self.around = type, value, {}, None
        self.missing, self.lacks = missing, {}

    def add(self, part):
        self.parts.setdefault(part.type, []).append(part)
        part.around = self


class Ref:
    """path: from the card inwards, ('Src', 'Order', 'Id')"""

    def __init__(self, *path):
        self.path = path

    def __str__(self):
        return ":".join(reversed(self.path))


class Text:
    """A text or a number that the rule gives itself."""

    def __init__(self, value):
        self.value = value

    def __str__(self):
        return f'"{self.value}"' if isinstance(self.value, str) else str(self.value)


class Call:
    """A function, an operator or a map."""

    def __init__(self, name, *args):
        self.name, self.args = name, list(args)

    def __str__(self):
        if self.name[0].isalpha():
            return f'{self.name}({", ".join(map(str, self.args))})'
        line = f" {self.name} ".join(map(str, self.args))
        return f"({line})" if self.name in "*&|" else line


def beside(e, asks=False, has_other=False, is_asked=False):
    """The parts of an expression but for those in functions that go through objects for themselves. `asks`: only
    whether it is there matters; `has_other`: EITHER has something else; `is_asked`: it is in a condition."""
    yield e, asks, has_other, is_asked
    if isinstance(e, Call) and e.name not in SERIES:
        for i, part in enumerate(e.args):
            yield from beside(part, e.name in ("PRESENT", "ABSENT"), has_other or (e.name == "EITHER" and i == 0),
                              is_asked or (e.name == "IF" and i == 0))


def references(e):
    return [(x, asks) for x, asks, _, _ in beside(e) if isinstance(x, Ref)]


def calls(e, names):
    return [(x, has_other) for x, _, has_other, is_asked in beside(e)
            if isinstance(x, Call) and x.name in names and not is_asked]


def cards(e):
    """In the order in which the rule names them."""
    return [e.path[0]] if isinstance(e, Ref) else [card for part in getattr(e, "args", ()) for card in cards(part)]


def is_in(path, other):
    """Whether what a path leads to is the other one's, or lies in it."""
    return None not in (path, other) and path[:len(other)] == other


def source(e):
    """The reference that a selecting function takes its members from."""
    return e if isinstance(e, Ref) else source(e.args[0])


class Model:
    def __init__(self, types, maps, limit=400):
        self.types, self.maps, self.limit = types, maps, limit  # maps: name -> (cards and their types, rule)

    def parts(self, o, name):
        """What lacks a field can still be told by it: the field is there without a value."""
        if not o:
            return [None]
        group = self.types.get(o.type)
        if name not in o.parts and group and not group.choice and group.most(name) == 1:
            if name not in o.lacks:
                o.lacks[name] = Node(name, missing=True)
                o.lacks[name].around = o
            return [o.lacks[name]]
        return o.parts.get(name) or [None]

    def around(self, path, at):
        return self.types[path[-2] if len(path) > 2 else at[path[:1]].type]

    def decides(self, path, at):
        """Whether nothing is there without this object: it is one of several, of one kind or of different ones."""
        group = self.around(path, at)
        return len(path) > 2 and self.decides(path[:-1], at) if group.choice else group.most(path[-1]) != 1

    def stands(self, ref, asks, at, first=2):
        steps = (ref.path[:i] for i in range(first, len(ref.path) + 1 - asks))
        return all(at.get(step) for step in steps if self.decides(step, at))

    def deciding(self, refs, at):
        """Those that make a member of a function's series. What lies above the members does not."""
        ways = [self.member(ref, at) for ref, _ in refs]
        return [r for r, p in zip(refs, ways) if not any(q != p and is_in(q, p) for q in ways)]

    def combinations(self, refs, at, is_rule=True):
        """All ways in which references stand on objects together; the first one named moves fastest."""
        steps, deciding = [], self.deciding(refs, at)
        for ref, _ in refs:
            steps += [p for i in range(2, len(ref.path) + 1) if (p := ref.path[:i]) not in at and p not in steps]
        steps.sort(key=lambda step: at[()].index(step[0]))

        def members(step, around):
            found = []
            for o in self.parts(around, step[-1]):
                found += [{step: o, **env} for env in together([p for p in steps if p[:-1] == step], o)]
                if len(found) > self.limit:
                    raise TooMany
            if is_rule:
                return found
            through = [r for r in deciding if is_in(r[0].path, step)]
            filled = [env for env in found if any(self.stands(*r, {**at, **env}, len(step)) for r in through)]
            return filled or found[:1]

        def together(roots, around=None):
            if not roots:
                return [{}]
            mine = members(roots[0], around or at.get(roots[0][:-1]))
            return [{**env, **rest} for rest in together(roots[1:], around) for env in mine]

        return [{**at, **env} for env in together([p for p in steps if p[:-1] not in steps])]

    def counts(self, refs, env, at):
        """Whether something stands there that a function has gone through."""
        def moves(path):
            return any(path[:i] not in at and self.decides(path[:i], env) for i in range(2, len(path) + 1))
        series = [r for r in self.deciding(refs, env) if moves(r[0].path)]
        if not series:  # of what occurs once, the object itself
            return not refs or any(asks or self.is_there(env.get(ref.path)) for ref, asks in refs)
        return any(self.stands(*r, env) for r in series)

    def member(self, ref, at):
        """The last objects on the way of a reference of which there may be several."""
        path = ref.path
        while len(path) > 1 and (self.around(path, at).choice or self.around(path, at).most(path[-1]) == 1):
            path = path[:-1]
        return path

    def anew(self, refs, at):
        """A function goes through its series from the start; what lies above it stays where it stands."""
        own = [p for ref in refs if len(p := self.member(ref, at)) > 1]
        own = [p for p in own if not any(q != p and is_in(q, p) for q in own)]
        is_beside = all(p in at for p in own)
        return {q: o for q, o in at.items() if not (is_beside and any(is_in(q, p) for p in own))}

    def each(self, e, at, is_rule=False):
        """What an expression stands on, one value after the other."""
        copies = calls(e, {"CLONE"})
        for env in self.led(references(e), calls(e, LEADS), at, is_rule):
            times = copies[0][0].args[1].value if copies and self.value(copies[0][0], env) is not None else 1
            yield from [env] * times

    def led(self, refs, leads, at, is_rule):
        """What references stand on together with functions that hand out members."""
        told = [x for x, _ in leads if not is_rule and self.series(x, at) in at]
        functions = [x for x, _ in leads if x not in told]
        first, counted = self.leading(functions, at), refs + [(source(x), False) for x in functions]
        for env in self.handed(refs, functions, at, is_rule):
            if first and all(isinstance(env[(x,)], Lost) for x in first):
                counts = all(has_other for x, has_other in leads if x in first)
            else:
                counts = is_rule or self.counts(counted, env, at)
            if is_rule or counts:
                yield {**env, **{(x,): self.valued(self.select(x, env, False)) for x in told}}

    def handed(self, refs, functions, at, is_rule):
        """With each member of the functions that lead, those that follow them hand out theirs."""
        leading = self.leading(functions, at)
        members = [self.series(x, at) for x in leading]
        inner = [x for x in functions if x not in leading and not any(is_in(m, self.series(x, at)) for m in members)]
        further = [r for r in refs if any(is_in(r[0].path, self.series(x, at)) for x in inner)]
        through = [r for r in refs if r not in further and any(is_in(r[0].path, m) for m in members)]
        free = [r for r in refs if r not in further + through]
        for env in self.combinations(free, at, is_rule or bool(leading)):
            found = [(self.places if is_rule == ONCE else self.select)(x, env) for x in leading]
            for i in range(max(map(len, found), default=1) or 1):
                stand, lost = {}, Lost()  # where two lie in one object, the first one found tells
                for x, member, objects in reversed(list(zip(leading, members, found))):
                    o = objects[i] if i < len(objects) else None if objects else lost
                    stand[(x,)], way = o, source(x).path
                    for step in (way[:k] for k in range(len(way), 1, -1)):
                        if o:
                            stand[step] = o
                        elif member and (is_in(step, member) or step not in env):
                            stand.setdefault(step, o)
                        o = o.around if o else o
                for each in self.combinations(through, {**env, **stand}, is_rule):
                    yield from self.handed(further, inner, each, is_rule) if inner else [each]

    def series(self, e, at):
        """The objects that a selecting function goes through; None for what occurs once."""
        member = self.member(source(e), at)
        return member if len(member) > 1 else None

    def leading(self, functions, at):
        """Those that follow no other one. Of two that follow each other the first one leads."""
        leading = []
        for x in functions:
            after = [y for y in functions if y is not x and self.follows(x, y, at)]
            if not any(y in leading or not self.follows(y, x, at) for y in after):
                leading.append(x)
        return leading

    def follows(self, e, other, at):
        """Whether a function selects from what another one stands on, or asks about that from elsewhere."""
        mine, its = self.series(e, at), self.series(other, at)
        if not its:
            return False
        outermost = next(its[:i] for i in range(2, len(its) + 1) if self.member(Ref(*its[:i]), at) == its[:i])
        asked = its if is_in(mine, outermost) else outermost
        return is_in(its, mine) or any(is_in(path, asked) for path in self.named(e))

    def named(self, e):
        parts = getattr(e, "args", ())
        return [e.path] if isinstance(e, Ref) else [path for part in parts for path in self.named(part)]

    def first(self, e, at):
        """What a selecting function gives that does not lead: the member that stands there when it would select that
        one, else its first. Beside one that has found nothing it is as if it were alone."""
        way = source(e).path
        lost = [at[way[:i]] for i in range(len(way), 1, -1) if isinstance(at.get(way[:i]), Lost)][:1]
        at = {step: o for step, o in at.items() if not any(at.get(step[:i]) in lost for i in range(2, len(step) + 1))}
        is_beside = any(is_in(self.series(key[0], at), self.series(e, at))
                        for key, o in at.items() if key and isinstance(key[0], Call) and not isinstance(o, Lost))
        return self.valued(self.select(e, at, not is_beside))

    def valued(self, found):
        """Where one value is all that is wanted of a list, it is the first one that is there."""
        return next((o for o in found if self.content(o) is not None), None)

    def places(self, e, at):
        """What a function finds for who takes one of them by its place: sorted ones by their values."""
        found = self.select(e, at)
        return [o for o in found if e.name != "SORTUP" or self.content(o) is not None]

    def select(self, e, at, is_first=True):
        """The objects that a function finds, in its order."""
        if isinstance(e.args[0], Ref):
            ref, *condition = e.args
            found, refs = [], [(ref, False)] + [r for c in condition for r in references(c)]
            name = ref.path[-1]
            is_part = self.series(ref, at) and (name not in self.types or self.around(ref.path, at).has(name))
            for env in self.combinations(refs, self.anew([ref], at) if is_first else at):
                o = env.get(ref.path)
                is_found = o if is_part else self.is_there(o)
                if is_found and o not in found and all(self.holds(c, env) for c in condition):
                    found.append(o)
        else:
            found = self.select(e.args[0], at, is_first)
        if e.name == "UNIQUE":
            return [o for i, o in enumerate(found) if o.value not in [None, *(other.value for other in found[:i])]]
        if e.name[:4] != "SORT":
            return found
        return sorted(found, key=lambda o: (o.value is not None, o.value or 0), reverse=e.name == "SORTDOWN")

    def fold(self, e, at):
        """The values of all members."""
        inner = e.args[0]
        if isinstance(inner, Call) and inner.name in LEADS:
            return [self.content(o) for o in self.select(inner, at)]
        at = self.anew([r for r, _ in references(inner)] + [source(x) for x, _ in calls(inner, LEADS)], at)
        return [(self.holds if e.name in ("ALL", "OR") else self.value)(inner, env) for env in self.each(inner, at)]

    def holds(self, e, at):
        if e.name in ("&", "|"):
            return (all if e.name == "&" else any)(self.holds(a, at) for a in e.args)
        if e.name in ("ALL", "OR"):
            return (all if e.name == "ALL" else any)(self.fold(e, at))
        if e.name in ("PRESENT", "ABSENT"):
            return (self.value(e.args[0], at) is None) == (e.name == "ABSENT")
        a, b = (self.value(x, at) for x in e.args)
        order = (a is not None) - (b is not None) if a is None or b is None else (a > b) - (a < b)
        return {"=": order == 0, "!=": order != 0, "<": order < 0, ">": order > 0}[e.name]

    def is_there(self, o):
        return bool(o) and not o.missing

    def content(self, o):
        return (o if o.parts else None) if o and o.type in self.types else o.value if o else None

    def value(self, e, at):
        """None for what is not there."""
        if isinstance(e, Text):
            return e.value
        if isinstance(e, Ref):
            return self.content(at.get(e.path))
        if e.name in LEADS:
            return self.content(at[(e,)] if (e,) in at else self.first(e, at))
        if e.name == "LOOKUP":
            return self.content(next(iter(self.select(e, at)), None))
        if e.name == "CHOOSE":
            return self.content(dict(enumerate(self.places(e.args[0], at), 1)).get(e.args[1].value))
        if e.name in FOLDS:
            values = [v for v in self.fold(e, at) if v is not None]
            return {"COUNT": len, "SUM": sum, "SERIESTOTEXT": lambda x: "".join(x) or None}.get(
                e.name, lambda x: (max if e.name == "MAX" else min)(x, default=None))(values)
        if e.name == "IF":
            return self.value(e.args[1 if self.holds(e.args[0], at) else 2], at)
        values = [self.value(a, at) for a in e.args]
        if e.name in self.maps:
            return self.called(e, values, at)
        if e.name in ("EITHER", "CLONE", "NUMBERTOTEXT"):
            value = values[1] if e.name == "EITHER" and values[0] is None else values[0]
            return str(value) if e.name == "NUMBERTOTEXT" and value is not None else value
        if all(v is None for v in values):
            return None
        return (values[0] or 0) * (values[1] or 0) if e.name == "*" else "".join(v for v in values if v is not None)

    def called(self, call, values, at):
        """A map gives one object: it has a value though nothing counts. It is not called without a member."""
        hands_out = [a for a, v in zip(call.args, values) if v is None and getattr(a, "name", "") in LEADS | {"CLONE"}]
        if all(v is None for v in values) or not all(at.get((a,)) for a in hands_out):
            return None
        types, e = self.maps[call.name]
        at = {(card,): v if isinstance(v, Node) else Node(type, v) for (card, type), v in zip(types.items(), values)}
        at[()] = cards(e)
        return self.value(e, next(self.each(e, at, ONCE), None) or self.combinations(references(e), at)[0])

    def lines(self, e, data):
        """All values of a rule. data: card -> object"""
        at = {(): cards(e), **{(name,): o for name, o in data.items()}}
        return [v for env in self.each(e, at, True) if (v := self.value(e, env)) is not None]
