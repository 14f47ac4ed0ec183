/* Marks what a shared library offers; everything else in it stays hidden. */
#pragma once

#ifndef WEFT_EXPORT
#define WEFT_EXPORT __attribute__((visibility("default")))
#endif
