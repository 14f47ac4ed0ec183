package com.korvane.skyloom.vrx.typesdb;

/** What stands in front of a number and behind it. */
public class Signstring {
    public String lpbyLeading, lpbyTrailing;
    public int nLeadingLen, nTrailingLen;
}
