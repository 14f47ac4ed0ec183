package com.korvane.skyloom.vrx.parser;

/** One token of a rule. */
public class TokenList {
    /** From 1, in characters of Java. */
    public int wStartPos, wLength;
    /** Whether it stands before the rule's error. */
    public byte flValid;
    public byte byTokenType;
}
