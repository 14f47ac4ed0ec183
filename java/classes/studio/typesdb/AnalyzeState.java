package com.korvane.skyloom.vrx.typesdb;

/**
 * How far the analysis of a type tree has come, for {@code void showStatus(AnalyzeState)} of its listener. Setting the
 * listener's field {@code boolean bStopAnalysis} stops it.
 */
public class AnalyzeState {
    public int nWarnings, nErrors;
    public int wCurTask, wTaskCount, wCurItem, wItemCount;
    /** What the message is about: a type, and the type of one of its components. */
    public int hType, wCompIndex;
    public boolean bError;
    public String lpszCurrentTask;
    /** The message just written, else null. */
    public String lpszError;
}
