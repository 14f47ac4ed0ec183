// Marks what a shared library of the system offers to others; everything else stays hidden.
#pragma once

#define WEFT_EXPORT __attribute__((visibility("default")))
