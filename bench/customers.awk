# Copies a CSV file whose texts may stand in quotes, as spreadsheets write it: awk -f customers.awk IN >OUT. With -v
# wrong=FILE rows whose first column is no number go there.

# A row may have line ends in quotes.
{
    row = row == "" ? $0 : row "\n" $0
    if (gsub(/"/, "\"", row) % 2) next
    if (wrong != "" && NR > 1 && row !~ /^[0-9]+,/) print row > wrong
    else print row
    row = ""
}
