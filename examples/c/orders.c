/* Runs the map of examples/orders over one order in memory after the other. Its argument is the compiled map. */
#include <stdio.h>
#include <string.h>

#include "platform/platform.h"

int main(int count, char** arguments) {
    const char* const order[] = {"A1,Smith & Sons,20240131,3,12.25\n", "A2,miller,20240301,12,9.99\n"};
    const char* message;
    char part[1000];
    int i, code = 0, length;
    QPIOBJ *map, *card, *adapter, *orders, *invoices;

    qpiInitAPI(NULL);
    if (count != 2 || qpiMapLoadFile(&map, arguments[1]) != 0) {
        fputs("orders MAP: there is no such map\n", stderr);
        return 1;
    }
    /* Adapters give a map their output, and take its results as their input. */
    qpiMapGetInputCardObject(map, 1, &card);
    qpiCardOverrideAdapter(card, NULL, CARD_ADAPTER_STREAM);
    qpiCardGetAdapterObject(card, &adapter);
    qpiAdaptGetOutputStreamObject(adapter, &orders);
    qpiMapGetOutputCardObject(map, 1, &card);
    qpiCardOverrideAdapter(card, NULL, CARD_ADAPTER_STREAM);
    qpiCardGetAdapterObject(card, &adapter);
    qpiAdaptGetInputStreamObject(adapter, &invoices);

    for (i = 0; i < 2; ++i) {
        qpiStreamSetSize(orders, 0); /* else the order before would be mapped again */
        qpiStreamWrite(orders, order[i], (int)strlen(order[i]));
        qpiMapRun(map);
        qpiPropertyGetInteger(map, QPI_ERROR_CODE, 0, &code);
        qpiPropertyGetText(map, QPI_ERROR_MSG, 0, &message, NULL);
        puts(message);        /* also says why it failed */
        if (code != 0) break; /* what it has written by then is no result */
        qpiStreamSeek(invoices, 0, QPI_SEEK_START);
        while (qpiStreamRead(invoices, part, sizeof part, &length) == 0 && length > 0)
            fwrite(part, 1, (size_t)length, stdout);
    }

    qpiMapUnload(map);
    qpiTermAPI();
    return code;
}
