// What the libraries export whose databases can start maps.
#include "adapters/db/triggers/table_watch.h"

extern "C" {

int32_t DBS_BuildTrigger(DBTRIGGER* trigger, int32_t build) {
    return trigger ? weft::db::BuildTrigger(*trigger, build != 0) : 0;
}
int32_t DBS_WaitForTrigger(DBTRIGGER* trigger) {
    return weft::db::WaitForTrigger(*trigger);
}
void DBS_InterruptTrigger(DBTRIGGER* trigger) {
    weft::db::InterruptTrigger(*trigger);
}
}
