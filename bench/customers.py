"""Copies a CSV file: customers.py IN OUT. With a third file, rows whose first column is no number go there."""

import csv
import sys

with open(sys.argv[1], newline="") as source, open(sys.argv[2], "w", newline="") as target:
    rows, out = csv.reader(source), csv.writer(target, lineterminator="\n")
    out.writerow(next(rows))
    if len(sys.argv) > 3:
        with open(sys.argv[3], "w", newline="") as rest:
            wrong = csv.writer(rest, lineterminator="\n")
            for row in rows:
                (out if row[0].isdecimal() else wrong).writerow(row)
    else:
        for row in rows:
            row[0] = int(row[0])
            out.writerow(row)
