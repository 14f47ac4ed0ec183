package com.korvane.skyloom.vrx.runquil;

/** How far a run has come. */
public class MapStatus {
    public int nInputCards, nCurInputCard, nOutputCards, nCurOutputCard;
    public int dwObjectsFound, dwObjectsBuilt, nWarnings, nErrors, nCallInterval;
    public boolean bInput, b2ndPass;
    public String statusMessage;
    /** Minutes and seconds, after an hour hours as well; empty when they are those of the status before. */
    public String elapsedTime;
}
