"""Types, maps and values as texts: what the shapes of random maps are made of."""

from dataclasses import dataclass, field
from xml.sax.saxutils import escape

TREE = "fuzz"
LINE_FEED = "<LF>"


def literal(text):
    """As a type tree script writes it."""
    return "".join({"<": "<<3C>>", ",": "\\,", "\n": LINE_FEED}.get(c, c) for c in text)


def syntax(begin="", end=""):
    parts = [
        f"[<{name}>[<Literal>[<Western>ASCII],{literal(text)},NO]]"
        for name, text in (("INITIATOR", begin), ("TERMINATOR", end))
        if text
    ]
    return f"[<TypeSyntax>{','.join(parts)}]" if parts else ""


def item(name, value, around="", element=""):
    return f"<ITEM>Fuzz,{name},,,,{around},NO,ASCENDING\n{element}{value.script()}\n"


def group(name, components, order="<Implicit>", around="", element=""):
    """`components` are names with how often they may occur: ("Line", "0,S"); with ",,ON" reading restarts there."""
    lines = [f"<SequenceComponent>{part},[<Range>{count}]{''.join(restart)}\n" for part, count, *restart in components]
    return f"<GROUP>Fuzz,{name},,,,{around},ASCENDING\n{element}<Sequence>NO,[{order}]\n{''.join(lines)}"


def choice(name, kinds):
    """A group that is one of these."""
    return f"<GROUP>Fuzz,{name}\n<Choice>\n" + "".join(f"<ChoiceComponent>{kind}\n" for kind in kinds)


def delimited(delimiter, place="INFIX", places=",Places", form="Explicit"):
    return f"<{form}>[<Delimited>[<DelimiterLiteral>[<Western>ASCII],{literal(delimiter)}],{place}]{places}"


def xml(kind, name=""):
    return f"<ASCTYPE_XML>{name},,XML_{kind}\n"


def tree(*types):
    return f"<PI>UTF-8,ANALYZE\n<NEWTREE>{TREE}.qtt,[<ROOT>Fuzz,DEFAULT,DELETE,,,ASCENDING]\n{''.join(types)}"


# -------------------------------------------------------------------------------------------------------------- values


@dataclass
class Text:
    least: int
    most: int  # None: no limit
    charset: str = "ASCII"
    none: str = ""

    kind = "text"

    def script(self):
        size = f"{self.least},{'S' if self.most is None else self.most}"
        return f"<CharTextWestern>[<SIZE>{size}],[<CHARSIZE>{size}],[<Western>{self.charset}]{self.none}"

    def value(self, r):
        letters = "abcdefXYZ 0-&zZaA{[@`"
        if self.charset != "ASCII" and r.random() < 0.1:
            letters = "abcXYZ mn0é-"
        return "".join(r.choices(letters, k=r.randint(self.least, min(self.most or 14, 25))))


@dataclass
class Number:
    form: str
    digits: int

    kind = "number"
    FORMS = {
        "whole": "<CharInt>{{####}},,[<TotalDigits>1,{0}]",
        "signed": "<CharInt>{{L-####}},,[<TotalDigits>1,{0}]",
        "cents": "<Decimal>{{####'.'2##2}},,,[<TotalDigits>3,{0}]",
        "signed cents": "<Decimal>{{L-####'.'2##2}},,,[<TotalDigits>3,{0}]",
        "decimal": "<Decimal>{{####'.'0##4}},,,[<TotalDigits>1,{0}]",
        "implied": "<Decimal>{{####V2}},,,[<TotalDigits>1,{0}]",
    }

    def script(self):
        return f"<CharNumber>[{self.FORMS[self.form].format(self.digits)}],[<Western>ASCII]"

    def value(self, r):
        count = r.randint(1, min(self.digits, 8))
        if self.form.endswith("cents"):
            whole = r.randrange(10 ** max(1, min(count, self.digits - 2)))
            text = f"{whole}.{r.choice([0, r.randint(0, 99)]):02}"
        else:
            text = str(r.randrange(10**count))
            if self.form == "decimal" and count < self.digits:
                text += "." + "".join(r.choices("0123450", k=r.randint(1, min(self.digits - count, 4))))
        return "-" + text if self.form.startswith("signed") and r.random() < 0.1 else text


@dataclass
class Date:
    pattern: str

    kind = "date"
    PATTERNS = ["CCYYMMDD", "CCYY-MM-DD", "DD/MM/CCYY", "DD.MM.CCYY", "MMDDCCYY"]

    def script(self):
        return f"<CharDatetime>[<Western>ASCII],{{{self.pattern}}}"

    def value(self, r):
        date, _, time = self.pattern.partition("}{")
        year, day = r.randint(1900, 2100), r.randint(1, 31 if r.random() < 0.01 else 28)
        parts = {"CCYY": f"{year:04}", "YY": f"{year % 100:02}", "MM": f"{r.randint(1, 12):02}", "DD": f"{day:02}"}
        for name, text in parts.items():
            date = date.replace(name, text)
        return date + f"{r.randint(0, 23):02}{r.randint(0, 59):02}" if time else date


ODD_VALUES = ["", "x", "-", "12a", "99999999", "0", "-5", "3.", ".5", "20240230", "20231301", "é", "\0", "0.00", "000",
              "1.2.3", "+7", " 5", "NULL", "x" * 30, "<", "|", "]]>"]


# ---------------------------------------------------------------------------------------------------------------- maps


@dataclass
class Map:
    name: str
    inputs: list  # of cards: (name, type)
    output: tuple
    rules: list  # (object, rule)
    files: dict = field(default_factory=dict)  # by card
    burst: int = 0  # so many records of an input card are read and mapped at once; 0: all


def source(maps):
    def card(kind, number, name, type_name, settings, rules=""):
        return (f'<{kind}><Schema cardnumber="{number}" cardname="{name}" typetree="{TREE}.qtt" '
                f'type="{type_name} Fuzz"/>{settings}{rules}</{kind}>\n')

    def file(one, name, outer, inner, kind, settings=""):
        if name not in one.files:
            return ""
        return (f"<{outer}>{settings}<{inner}><FILE_{kind}><FilePath>{one.files[name]}</FilePath></FILE_{kind}>"
                f"</{inner}></{outer}>")

    text = ('<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE QMS SYSTEM "qms.dtd">\n'
            f'<QMS mapcount="{len(maps)}" path="{TREE}.qms">\n')
    for one in maps:
        text += (f'<Map name="{one.name}" InputCount="{len(one.inputs)}" OutputCount="1" AuditCount="0" '
                 'RemarkCount="0" Source="" Runtime="KYX">\n')
        for i, (name, type_name) in enumerate(one.inputs):
            fetched = f'<FetchAs><Burst fetchunit="{one.burst}"/></FetchAs>' * (one.burst != 0)
            text += card("Input", i + 1, name, type_name, file(one, name, "SourceRule", "GET", "Source", fetched))
        rules = "".join(
            f'<MapRule rulenumber="{i + 1}"><objectset>{to}</objectset>'
            f'<objectrule>={escape(rule)}</objectrule></MapRule>\n'
            for i, (to, rule) in enumerate(one.rules))
        text += card("Output", 1, *one.output, file(one, one.output[0], "TargetRule", "PUT", "Target"), rules)
        text += "</Map>\n"
    return text + "</QMS>\n"
