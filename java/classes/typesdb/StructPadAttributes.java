package com.korvane.skyloom.kyx.typeTree.jni;

/** Padding. Items of schemas have none. */
public final class StructPadAttributes {}
