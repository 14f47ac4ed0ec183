package com.korvane.skyloom.kyx.typeTree.jni;

/** The texts of a sign. Numbers of schemas have none. */
public final class StructSignString {}
