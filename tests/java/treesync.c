/*
 * Each function prints one fixed word and flushes standard output at once.
 */
#include <stdio.h>

void ShowConvertWizard(void) {
    puts("converts");
    fflush(stdout);
}

void ShowAlignWizard(void) {
    puts("aligns");
    fflush(stdout);
}
