package com.korvane.skyloom.kyx.typeTree.jni;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * The type-tree store, for who turns schemas into trees. Types are numbered from 1, the root, in the order in which they
 * are added; places of subtypes are record numbers, which begin at 0, also the root. Each method answers 0 when it is
 * refused.
 */
public final class TypesDB {
    static {
        NativeLibrary.load("treestore");
    }

    /** A tree for the schema with the root "XSD", which has these subtypes. Answers its handle. */
    public native int createTypeDBEx(String schema, int subtypes, int firstSubtype);

    /** Answers the new type. */
    public native int addTypeEx(
            int tree, int parent, String name, int typeClass, int next, int subtypes, int firstSubtype, int attribute);

    /** A group has one component of a type: a second one changes nothing. */
    public native int addComponentEx(int tree, int group, StructComponent component, byte resolve);

    /** The type's names in documents: three texts with their lengths, a key and flags. */
    public native int setTypeXmlNames(int tree, int type, byte[] names, int length, int unused);

    public native int setTypeStringEx(int tree, int type, int kind, String text, int length, int unused);

    public native int setTypeInfo(int tree, int type, StructTypeInfo info);

    public native int setTextAttributesEx(int tree, int type, StructTextAttributes attributes);

    public native int setNumberAttributesEx(int tree, int type, StructNumberAttributes attributes);

    public native int setDateTimeAttributesEx(int tree, int type, StructDateTimeAttributes attributes);
}
