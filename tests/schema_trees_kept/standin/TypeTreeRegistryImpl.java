package com.korvane.skyloom.kyx.typeTree.impl;

import com.korvane.skyloom.kyx.typeTree.jni.StructComponent;
import com.korvane.skyloom.kyx.typeTree.jni.StructDateTimeAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructImpliedAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructMember;
import com.korvane.skyloom.kyx.typeTree.jni.StructNumberAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTextAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTypeInfo;

/** A registry that keeps one tree itself and answers with what it was asked. */
public final class TypeTreeRegistryImpl {
    private static final int TREE = 597;

    public int OpenTypeDB(String path, int access) {
        return TREE;
    }

    public boolean CloseTypeDB(int tree) {
        return tree == TREE;
    }

    public int GetLastError(int tree) {
        return tree + 1;
    }

    public String GetErrorMessage(int code) {
        return "error " + code;
    }

    public int GetLastWarning(int tree) {
        return tree + 2;
    }

    public String GetWarningMessage(int code) {
        return "warning " + code;
    }

    public int GetRootTypeHandle(int tree) {
        return 1;
    }

    public int GetTypeHandle(int tree, String path) {
        return path.length();
    }

    public int GetTypeHandleFromComponent(int tree, int group, String name, boolean check) {
        return group + name.length() + (check ? 100 : 0);
    }

    public int GetMaxHType(int tree) {
        return 65535;
    }

    public int GetTypeCount(int tree) {
        return 12;
    }

    public int GetSubTypeCount(int tree, int type) {
        return type + 1;
    }

    public String GetTreeFileName(int tree) {
        return "kept.xsd";
    }

    public int GetCommentHandle(int tree, int type) {
        return type + 2;
    }

    public int GetComponentCount(int tree, int type) {
        return type + 3;
    }

    public String GetComponentName(int tree, int type, int position) {
        return "part " + type + "." + position;
    }

    public StructComponent GetComponent(int tree, int type, int position) {
        StructComponent component = new StructComponent();
        component.COMPONENT__MIN = position;
        component.COMPONENT__MAX = 7;
        component.COMPONENT__NAME = "Größe of a part";
        component.COMPONENT__MAX_NAME_LENGTH = 15;
        component.COMPONENT__TYPE_ID = 9;
        component.COMPONENT__IS_IDENTIFIER = true;
        return component;
    }

    public int GetParentType(int tree, int type) {
        return type + 4;
    }

    public int GetFirstSubType(int tree, int type) {
        return type + 5;
    }

    public int GetMemberCount(int tree, int type) {
        return type + 6;
    }

    public StructMember GetMember(int tree, int type, int position) {
        StructMember member = new StructMember();
        member.MEMBER__MEMBER = "a".repeat(5000);
        member.MEMBER__MEMBER_LEN = 5000;
        return member;
    }

    public int GetNextSiblingType(int tree, int type) {
        return type + 7;
    }

    public String GetTypeName(int tree, int type) {
        return type == 8 ? null : "a name of twenty let";
    }

    public String GetPathName(int tree, int type) {
        return "XSD:a";
    }

    public String GetReversePathName(int tree, int type) {
        return "a XSD";
    }

    public StructTypeInfo GetTypeInfo(int tree, int type) {
        if (type == 8) throw new IllegalStateException("no such type");
        StructTypeInfo info = new StructTypeInfo();
        info.TYPE_INFO__TYPE_CLASS = 2;
        info.TYPE_INFO__DOCUMENT_TYPE = 259;
        info.TYPE_INFO__IS_XML_TYPE = true;
        return info;
    }

    public String GetTypeString(int tree, int type, int kind) {
        return "text " + kind;
    }

    public byte[] GetTypeXmlNames(int tree, int type, byte order) {
        return new byte[] {order, 1, 2, 3};
    }

    public StructTextAttributes GetTextAttributes(int tree, int type) {
        StructTextAttributes text = new StructTextAttributes();
        text.TEXT_ATTR__MAX = 40;
        text.TEXT_ATTR__CHAR_SET = 10;
        text.TEXT_ATTR__MAX_CHARS = 99;
        return text;
    }

    public StructNumberAttributes GetNumberAttributes(int tree, int type) {
        StructNumberAttributes number = new StructNumberAttributes();
        number.NUMBER_ATTR__MAX = 41;
        number.NUMBER_ATTR__DEC_SEP = ".";
        number.NUMBER_ATTR__DEC_SEP_LEN = 1;
        return number;
    }

    public StructDateTimeAttributes GetDateTimeAttributes(int tree, int type) {
        StructDateTimeAttributes date = new StructDateTimeAttributes();
        date.DATE_TIME_ATTR__DT_STRING = new byte[] {2, 6, 9};
        date.DATE_TIME_ATTR__DT_LEN = 100;
        return date;
    }

    public StructImpliedAttributes GetImpliedAttributes(int tree, int type) {
        return null;
    }
}
