package com.korvane.skyloom.vrx.typesdb;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * The type-tree store, which keeps and edits type trees; design/treestore/treestore.h tells what each method means. Trees
 * and types are numbers, 0 none. Records are any objects with the fields of those below.
 */
public final class Typesdb {
    static {
        NativeLibrary.load("studiolink");
    }

    private Typesdb() {}

    // Files and the whole tree

    public static native long CreateTypeDB(String path);

    public static native long OpenTypeDB(String path, byte mode);

    /** The type and all below it, type 1 the whole tree, as a script that TTmaker reads. */
    public static native boolean MakeMTS(long hTree, String path, short type);

    public static native boolean SaveTypeDB(long hTree, String path, short kind, boolean flag);

    public static native boolean CloseTypeDB(long hTree);

    public static native boolean JustCompress(long hTree);

    public static native boolean GetDBChangedFlag(long hTree);

    public static native boolean DBAnalyzedOK(long hTree);

    public static native String GetTreeFileName(long hTree, int unused, int unused2);

    public static native int TDBGetLastError(long hTree);

    /** What the last answer of TDBGetLastError means; without one, why no tree was opened. */
    public static native String TDBGetErrorMessage();

    public static native boolean IsTreeXMLSchema(long hTree);

    public static native int GetPartitionInfo(long hTree, int hType);

    public static native boolean ValidateTypeDB(long hTree, Object listener, int options);

    // Navigation and names

    public static native int GetRootTypeHandle(long hTree);

    public static native int GetTypeCount(long hTree);

    public static native int GetMaxHType(long hTree);

    public static native int GetFirstSubType(long hTree, int hType);

    public static native int GetNextSiblingType(long hTree, int hType);

    public static native int GetPrevSiblingType(long hTree, int hType);

    public static native int GetParentType(long hTree, int hType);

    public static native int GetLastSubType(long hTree, int hType);

    public static native int GetSubTypeCount(long hTree, int hType);

    public static native String GetTypeName(long hTree, int hType, int unused, int unused2);

    public static native String GetPathName(long hTree, int hType, int unused, int unused2);

    public static native String GetReversePathName(long hTree, int hType, int unused, int unused2);

    public static native String GetRelativeTypeName(long hTree, int hType, int hType2, int unused);

    public static native int GetTypeHandle(long hTree, String name);

    public static native int[] GetTypeHandleFromString(long hTree, String path);

    public static native int GetCommentHandle(long hTree, int hType);

    public static native boolean GetWhereUsed(long hTree, int hType, Object usage, byte wanted);

    /**
     * The name of an object, from the innermost type to the card, with "." for the types between that no rule needs.
     * The type is that of the card.
     */
    public static native String ShortenTypeName(String name, long hTree, int unused, int hType);

    /** Where the search for a shorter name has ended. */
    public static native int ShortenType(String name, long hTree, int unused, int hType);

    // Types

    public static native boolean GetTypeInfo(long hTree, int hType, Object info);

    public static native boolean SetTypeInfo(long hTree, int hType, Object info);

    public static native boolean IsSubTypeLegal(long hTree, int hType, String name);

    public static native int AddType(long hTree, int hParent, String name, short kind);

    public static native int InsertType(
            long hTree, int hType, long hTree2, int hType2, String name, byte byOrder, byte before);

    public static native int CopyType(
            long hTree, int hType, long hTree2, int hType2, byte mode, byte byOrder, byte before);

    public static native int MergeType(long hTree, long hTree2, int hType, byte subtypes);

    public static native int MoveType(long hTree, int hType, int hTarget, byte into, byte before);

    public static native int RenameType(long hTree, int hType, String name);

    public static native int DeleteType(long hTree, int hType);

    public static native void ToggleType(long hTree, int hType, byte open);

    public static native int FreeGroup(long hTree, int hType);

    public static native int FreeItem(long hTree, int hType);

    public static native int GetTypeStringLen(long hTree, int hType, short which);

    public static native String GetTypeString(long hTree, int hType, short which, int unused, int unused2);

    public static native int SetTypeString(long hTree, int hType, short which, String text);

    public static native int TestINFunc(long hTree, String text, short value);

    public static native int DTLength(long hTree, int hType);

    // Components and members

    public static native int GetComponentCount(long hTree, int hType);

    public static native boolean GetComponent(long hTree, int hType, short index, Object component);

    public static native boolean AddComponent(long hTree, int hType, Object component, byte resolve);

    public static native boolean SetComponent(long hTree, int hType, short index, Object component);

    public static native boolean InsertComponent(long hTree, int hType, short index, Object component);

    public static native boolean DeleteComponent(long hTree, int hType, short index);

    public static native boolean DeleteComponentList(long hTree, int hType);

    public static native boolean IsComponentLegal(long hTree, int hType, int hComponentType);

    public static native int GetTypeHandleFromComponent(long hTree, int hType, String componentName, byte check);

    public static native short GetComponentName(long hTree, int hType, short hComponentType, int unused, short size);

    public static native int GetMemberCount(long hTree, int hType);

    public static native boolean GetMember(long hTree, int hType, short index, Object member);

    public static native boolean AddMember(long hTree, int hType, Object member);

    public static native boolean SetMember(long hTree, int hType, Object member, short index);

    public static native boolean DeleteMember(long hTree, int hType, short index);

    public static native boolean DeleteMemberList(long hTree, int hType);

    public static native short GetMemberIndex(long hTree, int hType, String member);

    // Syntax, languages and character sets

    public static native boolean GetTextAttributes(long hTree, int hType, Object record);

    public static native boolean SetTextAttributes(long hTree, int hType, Object record);

    public static native boolean GetSyntaxAttributes(long hTree, int hType, Object record);

    public static native boolean SetSyntaxAttributes(long hTree, int hType, Object record);

    public static native boolean GetDateTimeAttributes(long hTree, int hType, Object record);

    public static native boolean SetDateTimeAttributes(long hTree, int hType, Object record);

    public static native boolean GetNumberAttributes(long hTree, int hType, Object record);

    public static native boolean SetNumberAttributes(long hTree, int hType, Object record);

    public static native boolean GetControl(long hTree, int hType, short which, Controlchar control);

    public static native boolean SetControl(long hTree, int hType, short which, Controlchar control);

    public static native boolean GetDelimitedAttributes(long hTree, int hType, Object record);

    public static native boolean SetDelimitedAttributes(long hTree, int hType, Object record);

    public static native boolean GetImpliedAttributes(long hTree, int hType, Object record);

    public static native boolean SetImpliedAttributes(long hTree, int hType, Object record);

    public static native boolean GetXmlAttributes(long hTree, int hType, Object record);

    public static native boolean SetXmlAttributes(long hTree, int hType, Object record);

    public static native boolean ClearSyntax(long hTree, int hType, short which);

    public static native boolean IsSyntaxLegal(long hTree, int hType, short candidate, short kind);

    public static native int GetSyntaxLength(String syntax, short length);

    public static native boolean SetFixedAttributes(long hTree, int hType);

    public static native boolean GetLanguageAttributes(long hTree, Object record);

    public static native byte GetbyLocale(String name);

    public static native byte GetbyCharSet(String name);

    public static native String GetStringLocale(byte code);

    public static native String GetStringCharSet(byte code);

    public static native byte GetbyLocaleW(int unused);

    public static native byte GetbyCharSetW(int unused);

    public static native String GetStringLocaleW(int unused, int unused2);

    public static native String GetStringCharSetW(int unused, int unused2);

    // Schemas and other XML files. Lists are any objects with "boolean add(Object)", which gets an XMLPair each.

    public static native long InitializeXML();

    public static native boolean TerminateXML(long hXml);

    /** Reads the file in place of the one before. */
    public static native boolean ParseXml(long hXml, String file);

    /** Names match with their prefix, or without any. */
    public static native String GetAttributeValue(long hXml, String element, String attribute);

    /** The values as namespaces, with the prefixes that the file gives them. */
    public static native boolean GetAttributeValueList(long hXml, String element, String attribute, Object list);

    public static native boolean GetPrefixNSPairList(String file, Object list);

    /** What a type is. */
    public static class TypeInfo {
        public boolean bOpen, bReadOnly, bPartitioned;
        public byte byClass, byGroupSubClass;
        public int wGroupFormat, wItemFormat;
        public byte byItemType, byRestrictionType, byTypeOrder;
        public boolean bIgnoreCase, bRuleExclude, bAddTrack;
        public int wDocumentType, wMetadata;
        public boolean bXmlType;
    }

    /** A text item. */
    public static class TextAttributes {
        public int wMin, wMax, wMinBytes, wMaxBytes, wMinChars, wMaxChars, byLanguage, byCharSet, wPresent;
        public String lpbyBuildNone;
        public int nBuildNoneLen;
        public boolean bNoneRequired, bRelease;
        public int hReleaseItem;
        public String lpbyReleaseName;
        public int nReleaseLen;
        public String lpbyDefault;
        public int nDefaultLen;
        public Padattrib paPad = new Padattrib();
        public byte byBidiFlags, byBidiProperties;
    }

    /** An item whose values are syntax objects. */
    public static class SyntaxAttributes {
        public int wMin, wMax, wMinBytes, wMaxBytes, wMinChars, wMaxChars, byLanguage, byCharSet;
        public String lpbyDefault;
        public int nDefaultLen;
    }

    /** A date and time item. Its format is a string of codes, one character each; what is set comes from the array. */
    public static class DateTimeAttributes {
        public int byLanguage, byCharset;
        public String byDTDString;
        public char[] array;
        public int nDTLen, nPresent;
        public String byBuildZero;
        public int nBuildZeroLen;
        public boolean bZeroRequired;
        public String byBuildNone;
        public int nBuildNoneLen;
        public boolean bNoneRequired;
        public String byDefault;
        public int nDefaultLen;
        public Padattrib padattrib = new Padattrib();
    }

    /** A number item. */
    public static class NumberAttributes {
        public int wMin, wMax, wLeftMin, wLeftMax, wRightMin, wRightMax, wPresent, byLanguage, byCharSet;
        public byte bySign;
        public Signstring ssSignPlus = new Signstring();
        public Signstring ssSignMinus = new Signstring();
        public Signstring ssSignZero = new Signstring();
        public byte bySignFlags;
        public String lpbyBuildZero;
        public int nBuildZeroLen;
        public boolean bZeroRequired;
        public String lpbyBuildNone;
        public int nBuildNoneLen;
        public boolean bNoneRequired;
        public int wNumSepItem, wDecSepItem;
        public String lpbyNumSep, lpbyDecSep;
        public int nNumSepLen, nDecSepLen;
        public String lpbyNumDefault, lpbyDecDefault;
        public int nNumDefLen, nDecDefLen;
        public byte byNumSepFlags, byDecSepFlags;
        public String lpbyDefault;
        public int nDefaultLen;
        public Padattrib paPad = new Padattrib();
        public byte byBidiFlags;
    }

    /** A group whose components have delimiters. */
    public static class DelimitedAttributes {
        public Controlchar ccDelimiter = new Controlchar();
        public byte byDelimiterLoc;
        public String lpszComment;
        public int nCommentLen, hCommentType;
        public boolean bPlaceHolder;
    }

    /** A group whose components follow each other. */
    public static class ImpliedAttributes {
        public String lpszComment;
        public int nCommentLen, hCommentType;
        public boolean bWhiteSpace;
        public String lpszWhiteSpace;
        public int nWhiteSpaceLen, byWSCharSet;
    }

    /** How a type is written in XML. */
    public static class XmlAttributes {
        public byte byMixed, byFlags, byElementForm, byAttribForm;
    }

    /** A value that an item may have, or a range of values. */
    public static class Member {
        public String byMember;
        public int nMemberLen;
        public String byMember2;
        public int nMember2Len;
        public String byDesc;
        public int nDescLen;
        public boolean bExcludeLowLimit, bExcludeHighLimit;
    }

    /** A part of a group. */
    public static class Component {
        public int lMin, lMax;
        public String lpszComponent;
        public int nMaxComponent;
        public String lpszRule;
        public int nMaxRule, hType;
        public boolean bIDFlag, bRecover, bSized, bIncludeSelf, bInitDistinguish, bContDistinguish;
        public String lpszPathName;
        public int nMaxPathName;
    }

    /** How a type uses another one. A search goes on behind the type that it found last. */
    public static class WhereUsed {
        public int hType, byUsage;
    }

    /** What holds for all of a tree. */
    public static class LanguageAttributes {
        public int byLanguage, byCharSet;
    }
}
