# Makes the data of a job: awk -v job=orders -v records=1000000 -f data.awk. The same numbers give the same data.

function random(below) {
    seed = (seed * 16807) % 2147483647
    return seed % below
}

function date() {
    return sprintf("%d%02d%02d", 2000 + random(25), 1 + random(12), 1 + random(28))
}

function price() {
    return sprintf("%d.%02d", 1 + random(900), random(100))
}

function company() {
    return names[1 + random(10)] " & " names[1 + random(10)] " Ltd"
}

# A cell of a spreadsheet, in quotes where it needs some.
function cell(text) {
    if (text !~ /[",\n]/) return text
    gsub(/"/, "\"\"", text)
    return "\"" text "\""
}

function client(kind) {
    if (kind == 0) return company() "\nc/o " names[1 + random(10)]
    if (kind == 1) return "\"" names[1 + random(10)] "\" " company()
    return kind < 5 ? names[1 + random(10)] ", " company() : company()
}

BEGIN {
    seed = 20240131
    split("miller Smith O'Neil Garcia brown Nakamura Dubois Rossi keller Novak", names, " ")
    split("EUR USD GBP JPY CHF", currencies, " ")
    split("Bonn|Köln|Halle, Saale|Springfield|Trier", towns, "|")
    if (job == "customers") print "id,name,town"
    for (i = 1; i <= records; ++i) {
        if (job == "orders" || job == "accounts") {
            customer = job == "accounts" ? sprintf("C%05d", random(clients)) : company()
            printf "A%07d|%s|%s|%d|%s|%s|%s\n", i, customer, date(), 1 + random(999), price(),
                currencies[1 + random(5)], random(3) ? "deliver before noon, ring twice" : ""
        } else if (job == "clients") {
            printf "C%05d|%s %d|%s\n", i - 1, company(), i, random(3) ? "Springfield" : ""
        } else if (job == "customers") {  # one in a hundred has no number, when some are to be wrong
            printf "%s%d,%s,%s\n", wrong && !random(100) ? "x" : "", i, cell(client(random(15))),
                cell(towns[1 + random(5)])
        } else if (job == "tags") {
            printf "<order><id>B%07d</id>", i
            for (lines = 1 + random(9); lines > 0; --lines)
                printf "<line><product>P%05d</product><quantity>%d</quantity><price>%s</price></line>", random(99999),
                    1 + random(99), price()
            print "</order>"
        } else {
            printf "H|B%07d|%s\n", i, date()
            for (lines = 1 + random(9); lines > 0; --lines)
                printf "L|P%05d|%d|%s\n", random(99999), 1 + random(99), price()
        }
    }
}
