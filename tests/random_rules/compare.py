#!/usr/bin/env python3
"""Random rules with random trees and data, held against README.md: the values are those that model.py works out.

    tests/random_rules/compare.py build/release/bin                   several hundred
    tests/random_rules/compare.py build/release/bin --count 100000 --first 4711

A rule that gives something else is shortened and printed as a case for `maptest`.
"""

import argparse
import concurrent.futures
import copy
import itertools
import os
import pathlib
import random
import sys
import tempfile

from engine import CARDS, Engine, case
from model import Call, Model, Ref, Text, TooMany
from rules import make_rule
from trees import NUMBERS, TEXTS, make_data, make_types

RULES, DATA = 60, 4  # rules of one map, sets of data for each


def wanted(engine, rule, data):
    return Model(engine.types, rule[1]).lines(rule[0], data)


def differs(engine, rule, data, given, is_filled=None):
    try:
        lines = wanted(engine, rule, data)
        return lines != given and is_filled in (None, bool(lines))
    except TooMany:
        return False


def kind(e):
    """What an expression gives: a text, a number, a condition or a group."""
    if isinstance(e, Text):
        return type(e.value)
    if isinstance(e, Ref):
        return str if e.path[-1] in TEXTS else int if e.path[-1] in NUMBERS else e.path[-1]
    if e.name in ("=", "!=", "<", ">", "&", "|", "PRESENT", "ABSENT", "ALL", "OR"):
        return bool
    if e.name in ("COUNT", "SUM", "MAX", "MIN", "*"):
        return int
    return str if e.name in ("+", "Show", "NUMBERTOTEXT", "SERIESTOTEXT") else kind(e.args[e.name == "IF"])


def shorter(e):
    """The expression with one part less."""
    for i, part in enumerate(e.args if isinstance(e, Call) else ()):
        if e.name == "+" and len(e.args) > 2:
            yield Call("+", *e.args[:i], *e.args[i + 1:])
        if kind(part) == kind(e) and e.name != "Show":
            yield part
        for less in shorter(part):
            yield Call(e.name, *e.args[:i], less, *e.args[i + 1:])


def without(data, types, number):
    """The objects without one of those that may be missing; None when there are not so many."""
    def removable(node):
        for name, least, _ in types[node.type].parts if node.type in types else ():
            for part in node.parts.get(name, []):
                yield from [] if least else [part]
                yield from removable(part)
    copied = copy.deepcopy(data)
    part = next(itertools.islice((part for node in copied.values() for part in removable(node)), number, None), None)
    if part:
        part.around.parts[part.type].remove(part)
    return part and copied


def shorten(engine, rule, data):
    """The smallest rule and data that still differ, and what comes."""
    best, is_filled = rule, bool(wanted(engine, rule, data))
    while best:
        rule = best
        rules = [(x, rule[1] if "Show(" in str(x) else {}) for x in shorter(rule[0])]
        rules += [(rule[0], {name: (cards, x)}) for name, (cards, inner) in rule[1].items() for x in shorter(inner)]
        rules.sort(key=lambda rule: sum(len(str(e)) for e in [rule[0], *(inner for _, inner in rule[1].values())]))
        engine.build(rules)
        given = engine.lines(data)
        best = next((rules[i] for i in engine.numbers if differs(engine, rules[i], data, given[i], is_filled)), None)
    engine.build([rule])
    number = 0
    while less := without(data, engine.types, number):
        if differs(engine, rule, less, engine.lines(less)[0], is_filled):
            data = less
        else:
            number += 1
    return rule, data, engine.lines(data)[0]


def compare(seed, programs, home):
    """What was wrong with the rules of one map."""
    r = random.Random(seed)
    in_rows = r.random() < .5
    types = make_types(r, in_rows)
    rules = [make_rule(r, types) for _ in range(RULES)]
    engine, different = Engine(home / str(seed), programs, types, in_rows), {}
    if told := engine.build(rules):
        return [f"does not build: {told}"]
    for _ in range(DATA):
        data = {card: make_data(r, types, type, in_rows) for card, type in CARDS.items()}
        for i, given in engine.lines(data).items():
            if i not in different and differs(engine, rules[i], data, given):
                different[i] = data
    if not different:
        return []
    i = min(different, key=lambda i: len(str(rules[i][0])))
    rule, data, given = shorten(engine, rules[i], different[i])
    shown = case(engine, rule, data, given, wanted(engine, rule, data))
    return [f"{len(different)} rules differ, as this one\n{shown}"]


parser = argparse.ArgumentParser()
parser.add_argument("programs", type=pathlib.Path)
parser.add_argument("--count", type=int, default=900)
parser.add_argument("--first", type=int, default=1)
options = parser.parse_args()
seeds = range(options.first, options.first + max(1, options.count // RULES))
isRight = True
with tempfile.TemporaryDirectory() as home, concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as threads:
    compared = threads.map(lambda seed: compare(seed, options.programs.resolve(), pathlib.Path(home)), seeds)
    for seed, faults in zip(seeds, compared):
        for fault in faults:
            isRight = False
            print(f"-- seed {seed}: {fault}", flush=True)
print(f"{len(seeds) * RULES} rules, each with {DATA} sets of data")
sys.exit(not isRight)
