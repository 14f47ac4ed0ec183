package com.korvane.skyloom.kyx.typeTree.jni;

/** A syntax object. Trees of schemas have none. */
public final class StructControlChar {}
