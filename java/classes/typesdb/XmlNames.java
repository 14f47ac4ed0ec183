package com.korvane.skyloom.kyx.typeTree.impl;

import java.nio.ByteBuffer;
import java.nio.ByteOrder;

/** The bytes that say how a type is named in documents; formats/xml_type_info.h describes them. */
final class XmlNames {
    private XmlNames() {}

    static byte[] write(SchemaType type) {
        String[] texts = {type.xmlName, type.nameSpace, type.schemaType};
        int size = 12;
        for (String text : texts) size += text.isEmpty() ? 0 : 2 * (text.length() + 1);
        ByteBuffer bytes = ByteBuffer.allocate(size).order(ByteOrder.LITTLE_ENDIAN);
        for (String text : texts) {
            bytes.putShort((short) (text.isEmpty() ? 0 : 2 * (text.length() + 1)));
            for (char c : text.toCharArray()) bytes.putChar(c);
            if (!text.isEmpty()) bytes.putChar('\0');
        }
        boolean isQualified = (type.flags & SchemaType.QUALIFIED) != 0;
        return bytes.putInt(key(type.xmlName, isQualified ? type.nameSpace : "")).putShort((short) type.flags).array();
    }

    /** Names and namespaces as one number, the same as in the compiler. */
    static int key(String name, String nameSpace) {
        if (name.isEmpty()) return 0;
        String all = name + nameSpace;
        int key = all.charAt(0);
        for (int i = 1; i < all.length(); i++) key = all.charAt(i) + key * 38 + (key >> 24);
        return key < 0 && key != Integer.MIN_VALUE ? -key : key;
    }
}
