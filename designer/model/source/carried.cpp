#include "designer/model/source/carried.h"

#include "moc_carried.cpp"
