package com.korvane.skyloom.vrx.buildmap;

/** A map, object or function that a rule names. */
public class RuleProperty {
    public String lpszName, lpszTree;
    public int htype, wRPtype;
}
