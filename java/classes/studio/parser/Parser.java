package com.korvane.skyloom.vrx.parser;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * The rule parser, for editors of rules; design/ruleparse/ruleparse.h tells what each method means. Tokens, brackets and
 * errors are those of the text that was parsed last.
 */
public final class Parser {
    static {
        NativeLibrary.load("studiolink");
    }

    private Parser() {}

    public static native boolean IsTypeName(String text);

    public static native boolean IsReservedWord(String text);

    /** The range is an object with the fields of Range. */
    public static native boolean IsComponentName(String text, Object range);

    public static native boolean ParseMapRule(String rule);

    public static native boolean ParseComponentRule(String rule);

    /** 0, or what ruleparse.h calls a ParseResult. */
    public static native int IsRuleValid(String rule);

    public static native String GetLastParseError();

    public static native int GetLastLanguage();

    public static native int GetParserSuggestion();

    public static native void initParser();

    public static native void exitParser();

    /** Null without tokens, and unless the parser is initialized. */
    public static native TokenList[] GetAllTokens();

    public static native int GetMatchingParen(int position);

    public static native String GetPrintabletoken(int token);

    public static native int NameType(String name);

    public static native int IsReserved(int token);

    public static native int GetFType(int token, int unused);

    /** Adds an ExternalLibrary for each that describes its functions, to any object with "boolean add(Object)". */
    public static native int GetExternalFunctions(Object list);

    // Code of rules that a debugger was shown (RunQuil), while its run lasts

    public static native int GetWordFromRuleStack(long code);

    public static native String GetTextRuleStack(long code, int length);

    /** Does nothing: the code belongs to the run. */
    public static native void FreeRuleStack(long code);

    /** How often a component occurs. */
    public static class Range {
        public int lMin, lMax;
    }
}
