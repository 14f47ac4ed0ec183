#!/usr/bin/env python3
"""Random maps and data, some of them wrong, run the long way and by all short ones: code, messages and bytes agree.

    tests/random_maps/compare.py build/release/bin                    a few of each shape
    tests/random_maps/compare.py build/release/bin --count 5000       for as long as you like
    tests/random_maps/compare.py build/release/bin --shape records --first 4711 --count 1 --keep

Maps that differ stay in a folder of their own, whose name tells shape and seed.
"""

import argparse
import collections
import concurrent.futures
import os
import pathlib
import random
import subprocess
import sys
import tempfile

from quotes import QUOTED
from shapes import SHAPES

SHAPES = {**QUOTED, **SHAPES}

# A trace turns all short ways off but for indexes. The others: the card as a whole, and in slices of few records.
WAYS = {
    "the long way": (["-TIO"], {"WEFT_THREADS": "1", "WEFT_NO_INDEXES": "1"}),
    "one thread": ([], {"WEFT_THREADS": "1"}),
    "one thread, cells recorded when asked for": ([], {"WEFT_THREADS": "1", "WEFT_BARE_ROWS": "1"}),
    "one thread, in slices": ([], {"WEFT_THREADS": "1", "WEFT_SLICE": "300"}),
    "eight threads, in slices": ([], {"WEFT_THREADS": "8", "WEFT_SLICE": "300"}),
}


def run(programs, folder, options, variables):
    """What came of it: the program's code, what it said, and the output."""
    output = folder / "out.txt"
    output.unlink(missing_ok=True)
    command = [programs / "lumo", "-R0", "Main.qmc", *options]
    # The long way may take long: nobody is told of that.
    variables = {**os.environ, "WEFT_LONG_WALK": "1000000", **variables}
    try:
        done = subprocess.run(command, cwd=folder, capture_output=True, timeout=120, env=variables)
    except subprocess.TimeoutExpired:
        return "of a run without end", b"", None
    return done.returncode, done.stdout + done.stderr, output.read_bytes() if output.exists() else None


def compare(programs, home, shape, seed, keeps):
    """A word for the outcome, and what differs."""
    r = random.Random(f"{shape} {seed}")
    case = SHAPES[shape](r, r.choice([2, 50, 300, 900]))
    folder = home / f"{shape}-{seed}"
    folder.mkdir()
    for name, text in case.files().items():
        (folder / name).write_bytes(text.encode())
    command = [programs / "buildmap", "fuzz.qts", "fuzz.xml", "Main", "."]
    made = subprocess.run(command, cwd=folder, capture_output=True, text=True)
    if not (folder / "Main.qmc").exists():
        return "no map", made.stdout + made.stderr

    results = {way: run(programs, folder, *how) for way, how in WAYS.items()}
    expected = results["the long way"]
    different = [way for way, result in results.items() if result != expected]
    if not different and not keeps:
        for file in folder.iterdir():
            file.unlink()
        folder.rmdir()
    if different:
        return "different", "\n".join(
            f"    {way}: code {code}, {len(output or b'')} bytes, {said.decode(errors='replace').strip()[:300]!r}"
            for way, (code, said, output) in results.items())
    return f"code {expected[0]}" if expected[2] else f"code {expected[0]}, empty", ""


def main():
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("programs", type=pathlib.Path, help="the folder of lumo and buildmap")
    options.add_argument("--shape", choices=SHAPES, help="only this one")
    options.add_argument("--first", type=int, default=0, help="the first seed")
    options.add_argument("--count", type=int, default=60, help="seeds for each shape")
    options.add_argument("--jobs", type=int, default=os.cpu_count(), help="maps at the same time")
    options.add_argument("--keep", action="store_true", help="the folders of maps that agree, too")
    chosen = options.parse_args()

    programs = chosen.programs.resolve()
    home = pathlib.Path(tempfile.mkdtemp(prefix="random-maps-"))
    seeds = range(chosen.first, chosen.first + chosen.count)
    jobs = [(shape, seed) for seed in seeds for shape in ([chosen.shape] if chosen.shape else SHAPES)]
    outcomes, failed = {shape: collections.Counter() for shape, _ in jobs}, 0
    with concurrent.futures.ThreadPoolExecutor(chosen.jobs) as pool:
        done = pool.map(lambda job: compare(programs, home, *job, chosen.keep), jobs)
        for (shape, seed), (outcome, text) in zip(jobs, done):
            outcomes[shape][outcome] += 1
            if outcome in ("different", "no map"):
                failed += 1
                print(f"{shape} {seed}: {outcome}\n{text}", flush=True)
    for shape, counts in outcomes.items():
        print(f"{shape}: {', '.join(f'{count} {outcome}' for outcome, count in sorted(counts.items()))}")
    if failed or chosen.keep:
        print(f"They are in {home}")
    else:
        home.rmdir()
    return 1 if failed else 0


if __name__ == "__main__":
    sys.exit(main())
