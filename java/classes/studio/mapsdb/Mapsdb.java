package com.korvane.skyloom.vrx.mapsdb;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * The map source store, which keeps and edits maps; design/sourcestore/sourcestore.h tells what each method means. Map
 * sources are numbers, 0 none; maps, cards, rules, audits and remarks count from 1. Records are any objects with the
 * fields of those below.
 */
public final class Mapsdb {
    static {
        NativeLibrary.load("studiolink");
    }

    private Mapsdb() {}

    // Files

    public static native long CreateMapFile(String path);

    public static native long OpenMapFile(String path, byte access);

    public static native boolean SaveMapFile(long source, String path, short backup);

    public static native boolean CloseMapFile(long source);

    public static native boolean GetMSFChangedFlag(long source);

    public static native boolean IsSameMapFile(long source, long other);

    public static native boolean CheckMapStructure(long source);

    public static native boolean ExportMap(String path, long source);

    /** Maps, cards, files and rules as a text for people. */
    public static native boolean ReportMap(String path, long source);

    public static native boolean ImportMap(String document, String path);

    public static native String GetFullPath(String sourcePath, String filePath);

    public static native boolean InitResourceAliases(String path);

    public static native boolean ExitResourceAliases();

    // Maps

    public static native int GetMapCount(long source);

    public static native String GetMapName(long source, short map);

    public static native int GetMapNumber(long source, String name);

    public static native int CreateMap(long source, String name);

    public static native int InsertMap(long source, String name, String reference);

    public static native int CopyMap(long source, short map, long target, String name);

    public static native boolean RenameMap(long source, short map, String name);

    public static native boolean DeleteMap(long source, short map);

    public static native int GetLastMapUsed(long source);

    public static native boolean SetLastMapUsed(long source, short map);

    public static native int IsQMSInternational(long source);

    public static native boolean IsMapExternal(long source, short map);

    public static native boolean IsMapValid(long source, short map);

    public static native boolean IsQRMMap(long source, short map);

    public static native int GetMapRuntime(long source, short map);

    public static native boolean SetMapRuntime(long source, short map, int runtime);

    public static native String GetReferenceFile(long source, short map);

    public static native boolean SetReferenceFile(long source, short map, String path);

    public static native boolean RefreshReferenceFile(long source, String path);

    public static native boolean GetExecOptions(long source, short map, Object options);

    public static native boolean SetExecOptions(long source, short map, Object options);

    // What maps hold

    public static native int GetInputCardCount(long source, short map);

    public static native boolean GetInputCard(long source, short map, short number, Object card);

    public static native int CreateInputCard(long source, short map, Object card);

    public static native boolean SetInputCard(long source, short map, short number, Object card);

    public static native boolean DeleteInputCard(long source, short map, short number);

    public static native int GetOutputCardCount(long source, short map);

    public static native boolean GetOutputCard(long source, short map, short number, Object card);

    public static native int CreateOutputCard(long source, short map, Object card);

    public static native boolean SetOutputCard(long source, short map, short number, Object card);

    public static native boolean DeleteOutputCard(long source, short map, short number);

    public static native int GetRuleCount(long source, short map);

    public static native boolean GetRule(long source, short map, short number, Object rule);

    public static native int CreateRule(long source, short map, Object rule);

    public static native boolean SetRule(long source, short map, short number, Object rule);

    public static native boolean DeleteRule(long source, short map, short number);

    public static native int GetAuditCount(long source, short map);

    public static native boolean GetAudit(long source, short map, short number, Object audit);

    public static native int CreateAudit(long source, short map, Object audit);

    public static native boolean SetAudit(long source, short map, short number, Object audit);

    public static native boolean DeleteAudit(long source, short map, short number);

    public static native int GetRemarkCount(long source, short map);

    public static native boolean GetRemark(long source, short map, short number, Object remark);

    public static native int CreateRemark(long source, short map, Object remark);

    public static native boolean SetRemark(long source, short map, short number, Object remark);

    public static native boolean DeleteRemark(long source, short map, short number);

    public static native boolean ResolveTreePaths(long source, short map, Object card);

    // Names in rules

    public static native String[] ReadMapNamesFromRule(String rule);

    public static native String[] ReadTypeNamesFromRule(String rule);

    public static native String ChangeCardNameInRules(String before, String after, String rule);

    public static native String ChangeCardNameInLHS(String before, String after, String object);

    public static native String StripOutIndexes(String object);

    // Code of rules that a debugger was shown (RunQuil), while its run lasts

    /** The opcode, -1 when no run can stop there. */
    public static native short ObjectIsBreakable(long code);

    /** The place, from 1, among those where a run can stop. */
    public static native int GetStackPos(long code, long rule);

    /** A source or target. */
    public static class Card {
        public String lpszName, lpszTypeName, lpszTreeName, lpszFileLocation, lpszBackupFileName, lpszFileName;
        public String lpszDBQName, lpszDBTable, lpszDBCommand;
        public int dwFetchUnit;
        public byte bIntegralMode, bReuseWorkArea, bBackupSwitch, bBackupAlways, bMapDirectory, bAppendBackup;
        public byte bRollbackOnFailure, bRetrySwitch, bIgnoreAdapterWarnings, byDocVer;
        public int wMapSuccessAction, wScope, wRetryAttempts, wRetryInterval, byIOType;
        public byte byUpdateNo, byBackupIOType, bUniqueBackup;
        public String lpszXmlNameSpacePairs, lpszMetaDataLocation;
    }

    /** The object that it builds, and its text. */
    public static class Rule {
        public String lpszLValue, lpszRValue;
    }

    /** What the audit log tells of an object. */
    public static class Audit {
        public String lpszType;
        public int wForEach, wDetail, wItemData;
    }

    /** What people wrote about a map. */
    public static class Remark {
        public String lpszTopic, lpszRemark;
    }

    /** How a map runs; formats/calls/exec_options.h tells what the fields mean. */
    public static class ExecOptions {
        public int dwTraceFlags, dwTraceInStart, dwTraceInEnd, dwFailFlags, nWorkFileType;
        public boolean bAuditOn, bUniqueLog;
        public int dwDataLog;
        public boolean bAppendLog;
        public int dwAuditLog, dwMSAudit, dwCSAudit, dwBurstAudit;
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
        public byte byCPSubstitute;
    }
}
