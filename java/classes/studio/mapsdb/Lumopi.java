package com.korvane.skyloom.vrx.mapsdb;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * Settings of compiled maps; platform/maps.h tells what each method means. Maps are numbers, 0 none; cards count from 1
 * in each direction. Results below 0 are errors. Records are any objects with the fields of those below.
 */
public final class Lumopi {
    static {
        NativeLibrary.load("studiolink");
    }

    private Lumopi() {}

    public static native int qpiInitAPI(int ignored);

    public static native int qpiTermAPI();

    public static native long qpiMapLoadFile(String path);

    public static native int qpiMapUnload(long map);

    /** Null when the text is longer than 131,071 bytes. */
    public static native String qpiPropertyGetAllPropertiesXML(long map);

    public static native void qpiPropertySetPropertiesXML(long map, String xml);

    public static native int qpiMapGetInputCardNumber(long map);

    public static native int qpiMapGetOutputCardNumber(long map);

    public static native int qpiMapGetInputCardObject(long map, int card, Object options);

    public static native int qpiMapGetOutputCardObject(long map, int card, Object options);

    public static native int qpiMapGetMapOptions(long map, int ignored, Object options);

    public static native int qpiUpdateMapOptionsFunc(long map, Object options);

    /** A java.util.List, or any object with its size and get: input cards first, in the order of the map. */
    public static native int qpiUpdateCardOptionsFunc(long map, Object cards);

    /** How a map runs; formats/calls/exec_options.h tells what the fields mean. */
    public static class MapOptions {
        public int dwTraceFlags, dwTraceInStart, dwTraceInEnd, dwFailFlags, nWorkFileType;
        public boolean bAuditOn, bUniqueLog;
        public int dwDataLog;
        public boolean bAppendLog;
        public int dwMSAudit, dwCSAudit, dwBurstAudit;
        public boolean bUseQMCforAudit, bTraceOn, bUseQMCforTrace, bDefaultAuditFileName, bTraceMemory, bTraceIn;
        public boolean bTraceOut, bCardSummary, bStopOnFirstError;
        public int nRestrictions;
        public boolean bOmitPresentation, bOmitSize, bDeleteWorkFiles, bUseQMCforWork, bBurstRestart, bMemoryLog;
        public boolean bMemoryActionSized, bMapRetry, bCustomValidation, bCenturySwitch, bEveryMapWarning;
        public boolean bUniqueWorkFilePrefix, bDefaultTraceFileName;
        public int wDateResolution, wTraceICardNo, wTraceOCardNo, wRetryCount, wRetryInterval, wPageSizeInK;
        public int wPageCount, wBurstErrorLimit;
        public String szAuditDir, szTraceDir, szWorkDir, szAdptTraceFile;
        public int wAdptTraceSwitch, wAdptTraceAction;
    }

    /** A source or target; formats/calls/card_info.h tells what the fields mean. */
    public static class CardOptions {
        public String szCardName, szFileName, szBackupFile;
        public int wCard;
        public byte byFlag, wIOType;
        public boolean bIntegralMode, bSourceEvent, bBackupSwitch, bBackupAlways, bMapDirectory, bAppendBackup;
        public boolean bRollBackOnFailure, bRetrySwitch, bIgnoreAdapterWarnings;
        public int wMapSuccessAction, wScope, wRetryAttempts, wRetryInterval;
        public boolean bUniqueBackup;
        public int wBackupIOType;
        public byte byDocVer;
        public String szMetaDataLocation;
    }
}
