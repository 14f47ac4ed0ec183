package com.korvane.skyloom.kyx.typeTree.jni;

/** The class, format and order of a type. */
public final class StructTypeInfo {
    public boolean TYPE_INFO__IS_OPEN;
    public boolean TYPE_INFO__IS_READ_ONLY;
    public boolean TYPE_INFO__IS_PARTITIONED;
    public byte TYPE_INFO__TYPE_CLASS; // 0 category, 1 item, 2 group
    public byte TYPE_INFO__GROUP_SUB_CLASS; // 0 sequence, 1 choice, 2 unordered
    public int TYPE_INFO__GROUP_FORMAT; // 0 implicit, 1 fixed, 2 delimited
    public int TYPE_INFO__ITEM_FORMAT; // 0 character, 1 binary
    public byte TYPE_INFO__ITEM_TYPE; // 0 number, 1 text, 2 date and time, 3 syntax
    public byte TYPE_INFO__RESTRICTION_TYPE;
    public byte TYPE_INFO__TYPE_ORDER;
    public boolean TYPE_INFO__DO_IGNORE_CASE;
    public boolean TYPE_INFO__IS_RULE_EXCLUDE;
    public boolean TYPE_INFO__DO_ADD_TRACK;
    public int TYPE_INFO__DOCUMENT_TYPE; // what the type is in a document
    public int TYPE_INFO__METADATA;
    public boolean TYPE_INFO__IS_XML_TYPE;
}
