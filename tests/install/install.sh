#!/usr/bin/env bash
# install.sh BUILD-FOLDER yes|no      yes: tries the Debian package, too
set -euo pipefail
build=$1
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

# try PREFIX: the example that everybody begins with, without anything from the checkout
try() {
    cp -r "$1/share/doc/weftmaker/examples/orders" "$work/own"
    cd "$work/own"
    mv invoices.txt wanted.txt
    env -i "$1/bin/buildmap" trade.qts trade.xml MakeInvoices .
    env -i "$1/bin/lumo" MakeInvoices.qmc
    cmp invoices.txt wanted.txt
    [ -s "$1/lib/weftmaker/xvallog.xsl" ]  # logs name it
    # What the guide names is there, as seen from the project's folder or from the guide's own.
    cd "$1/share/doc/weftmaker"
    grep -rhoE '\b(adapters|formats|java|platform|tests)/[a-z_]+[a-z0-9_/.*]*[a-z]' examples --include=*.md | sort -u |
        while read -r named; do compgen -G "$named" >/dev/null || compgen -G "examples/$named" >/dev/null || { echo "$named is not installed"; exit 1; }; done
    # The Launcher starts with the settings that are installed, and finds nothing to run.
    ! env -i "$1/bin/launcherapp" -S0,0,0 2>"$work/said"
    grep -q 'no system to run' "$work/said" || { cat "$work/said"; exit 1; }
    cd "$work"
    rm -r own
}

# build_on PREFIX: the examples in C, a program and a function for rules; the headers serve C++, too
build_on() {
    cp -r "$1/share/doc/weftmaker/examples" "$work/own"
    cd "$work/own"
    "$1/bin/buildmap" orders/trade.qts orders/trade.xml MakeInvoices .
    cc -I"$1/include/weftmaker" c/orders.c -o own -L"$1/lib/weftmaker/bin" -lplatformapi -Wl,-rpath,"$1/lib/weftmaker/bin"
    ./own MakeInvoices.qmc | grep -x 'A1,SMITH.*'
    cc -shared -fPIC -I"$1/include/weftmaker" c/functions.c -o "$1/lib/weftmaker/function_libs/mine.so"
    sed -i 's/=UPPERCASE(Customer:OrderIn)/=mine->initials(Customer:OrderIn, OrderId:OrderIn)/' orders/trade.xml
    "$1/bin/buildmap" orders/trade.qts orders/trade.xml MakeInvoices .
    ./own MakeInvoices.qmc | grep -x 'A1,SA,.*'
    # An adapter of one's own: what a map puts into the queue comes out of it.
    cc -shared -fPIC -I"$1/include/weftmaker" c/queue.c -o libqueueadapter.so -L"$1/lib/weftmaker/bin" -lplatformapi
    printf '[160]\nName=QUEUE\nLibrary=%s/libqueueadapter.so\n' "$PWD" >"$1/lib/weftmaker/adapters.ini"
    mkdir queue
    "$1/bin/lumo" MakeInvoices.qmc -IF1 orders/orders.txt -OAQUEUE1 "$PWD/queue"
    "$1/bin/lumo" MakeInvoices.qmc -IF1 orders/orders.txt -OAQUEUE1 "$PWD/queue"
    cmp queue/000000000001 queue/000000000002
    "$1/bin/buildmap" formats/csv.qts formats/csv.xml CopyCsv .
    cp formats/customers.csv queue/000000000001
    "$1/bin/lumo" CopyCsv.qmc -IAQUEUE1 "$PWD/queue" -OF1 copy.csv
    cmp copy.csv formats/customers.csv
    [ "$(ls queue)" = 000000000002 ]
    cd "$1/include/weftmaker"
    { printf '#include "%s"\n' formats/calls/*.h maprun/*.h platform/platform.h; echo 'void (*release)(void*) = BlockFree;'; } |
        cc -I. -fsyntax-only -x c -
    shopt -s nullglob  # the designer is not built everywhere
    printf '#include "%s"\n' maprun/*.h platform/*.h design/*/*.h querycatalog/*.h host/blocks.h designer/*/*.h | c++ -std=c++20 -I. -fsyntax-only -x c++ -
    cd "$work"
    rm -r own
}

cmake --install "$build" --prefix "$work/usr" >/dev/null
try "$work/usr"
[ "$2" = yes ] || exit 0
build_on "$work/usr"
cpack --config "$build/CPackConfig.cmake" -B "$work/package" >"$work/log" || { cat "$work/log"; exit 1; }
dpkg-deb -x "$work"/package/weftmaker_*.deb "$work/unpacked"
try "$work/unpacked/usr"
dpkg-deb -f "$work"/package/weftmaker_*.deb Depends | grep -o 'libicu[0-9]*'
