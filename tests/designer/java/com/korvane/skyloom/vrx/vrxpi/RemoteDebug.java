package com.korvane.skyloom.vrx.vrxpi;

/** What the client of a debug server calls in the designer. */
public class RemoteDebug {
    public native void closeDebugger(long debugger);

    public native void InitializeStack(long debugger, byte[] code);

    public native void startRule(
            long debugger, int row, int length, int offset, String map, int card, String value);

    public native void stopRule(
            long debugger, int breakpoint, int card, int rule, String map, int position, int unused, byte[] code);

    public native void startFunction(
            long debugger, int row, long unused, int length, String value, int offset, String map);

    public native void stopFunction(long debugger, int row, long unused, String map, byte[] rest);
}
