package com.korvane.skyloom.vrx.typesdb;

/** A namespace and the prefix that stands for it; without a prefix an empty one. */
public class XMLPair {
    public String wcPrefix, wcNamespace;
}
