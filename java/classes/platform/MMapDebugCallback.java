package com.korvane.skyloom.vrx.vrxpi;

/** Hears of a run that is debugged. Numbers that hold a place are for {@link MMap#GetStackPos}. */
public interface MMapDebugCallback {
    /** An object has its value, which comes as text. */
    boolean StartDebugRule(MMap map, int item, int valueLength, int offset, String mapName, int level, String value);

    /** A rule is reached. */
    boolean StopDebugRule(MMap map, int item, int level, int value, String mapName, int rule, int offset, long place);

    /** An expression within a rule has its value. */
    boolean StartDebugFunction(
            MMap map, long unused, int item, long unused2, int unused3, String value, int offset, String mapName);

    /** An expression within a rule begins. */
    boolean StopDebugFunction(MMap map, int item, long unused, String mapName, long place);

    /** Before the first rule. */
    boolean InitializeStack(MMap map, long place);

    /** The run is over. */
    boolean closeDebugger(MMap map);
}
