package com.korvane.skyloom.kyx.typeTree.impl;

import com.korvane.skyloom.kyx.typeTree.impl.SchemaType.Kind;
import com.korvane.skyloom.kyx.typeTree.impl.SchemaType.Part;
import com.korvane.skyloom.kyx.typeTree.jni.StructComponent;
import com.korvane.skyloom.kyx.typeTree.jni.StructDateTimeAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructNumberAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTextAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTypeInfo;
import com.korvane.skyloom.kyx.typeTree.jni.TypesDB;
import java.io.File;
import java.util.ArrayList;
import java.util.List;
import java.util.stream.Collectors;

/** Hands types to the store: all of them are numbered first, as each one tells its neighbours. */
final class TreeWriter {
    private static final int FILES = 10, LOCATION = 11;
    private static final int UTF8 = 10;
    private static final byte ADD_LAST = 4;
    /** Year, month and day with dashes between them. */
    private static final byte[] DATE = {2, (byte) 0x81, '-', 6, (byte) 0x81, '-', 9, 0x60};

    private final TypesDB store = new TypesDB();
    private final List<SchemaType> types = new ArrayList<>();
    private final String location;
    private int tree;

    private TreeWriter(String location) {
        this.location = location;
    }

    /** Answers the tree's handle. `files` begins with the schema itself. */
    static int write(SchemaType root, List<String> files) throws SchemaException {
        // A blank would divide a namespace from a path.
        String path = files.get(0);
        TreeWriter writer = new TreeWriter(path.indexOf(' ') < 0 ? path : new File(path).toURI().toString());
        writer.number(root);
        writer.tree = writer.store.createTypeDBEx(files.get(0), root.subtypes.size(), first(root));
        if (writer.tree == 0) throw new SchemaException("The store makes no tree");
        writer.addTypes();
        for (SchemaType type : writer.types) writer.describe(type);
        writer.text(root, FILES, files.stream().map(file -> file.replace("&", "&&")).collect(Collectors.joining("&")));
        return writer.tree;
    }

    private void number(SchemaType type) {
        types.add(type);
        type.number = types.size();
        for (SchemaType subtype : type.subtypes) number(subtype);
    }

    /** Places are record numbers, which begin at 0; that is the root, and so none. */
    private static int first(SchemaType type) {
        return type.subtypes.isEmpty() ? 0 : type.subtypes.get(0).number - 1;
    }

    private void addTypes() throws SchemaException {
        for (SchemaType type : types) {
            if (type.parent == null) continue;
            List<SchemaType> siblings = type.parent.subtypes;
            int behind = siblings.indexOf(type) + 1;
            int next = behind == siblings.size() ? 0 : siblings.get(behind).number - 1;
            int typeClass = type.isGroup() ? 2 : 1;
            int added = store.addTypeEx(
                    tree, type.parent.number, type.name, typeClass, next, type.subtypes.size(), first(type), 0);
            if (added != type.number) throw new SchemaException("The store refuses the type " + type.name);
        }
    }

    private void describe(SchemaType type) throws SchemaException {
        StructTypeInfo info = new StructTypeInfo();
        info.TYPE_INFO__TYPE_CLASS = (byte) (type.isGroup() ? 2 : 1);
        info.TYPE_INFO__GROUP_SUB_CLASS = (byte) (type.kind == Kind.CHOICE ? 1 : type.kind == Kind.ALL ? 2 : 0);
        info.TYPE_INFO__TYPE_ORDER = ADD_LAST;
        info.TYPE_INFO__DOCUMENT_TYPE = type.kind.number;
        info.TYPE_INFO__METADATA = 1;
        info.TYPE_INFO__IS_XML_TYPE = true;
        check(type, store.setTypeInfo(tree, type.number, info));
        text(type, LOCATION, location);
        if (type.kind != Kind.ROOT) {
            byte[] names = XmlNames.write(type);
            check(type, store.setTypeXmlNames(tree, type.number, names, names.length, 0));
        }
        if (type.isGroup()) for (Part part : type.parts) add(type, part);
        else format(type);
    }

    private void text(SchemaType type, int kind, String text) throws SchemaException {
        check(type, store.setTypeStringEx(tree, type.number, kind, text, text.length(), 0));
    }

    private void add(SchemaType group, Part part) throws SchemaException {
        StructComponent component = new StructComponent();
        component.COMPONENT__MIN = part.minimum();
        component.COMPONENT__MAX = part.maximum();
        component.COMPONENT__NAME = part.type().name;
        component.COMPONENT__MAX_NAME_LENGTH = part.type().name.length();
        component.COMPONENT__TYPE_ID = part.type().number;
        check(group, store.addComponentEx(tree, group.number, component, (byte) 0));
    }

    private void format(SchemaType item) throws SchemaException {
        int done =
                switch (item.content) {
                    case INTEGER -> store.setNumberAttributesEx(tree, item.number, number(false));
                    case DECIMAL -> store.setNumberAttributesEx(tree, item.number, number(true));
                    case DATE -> store.setDateTimeAttributesEx(tree, item.number, date());
                    default -> store.setTextAttributesEx(tree, item.number, text());
                };
        check(item, done);
    }

    private static StructTextAttributes text() {
        StructTextAttributes text = new StructTextAttributes();
        text.TEXT_ATTR__CHAR_SET = UTF8;
        return text;
    }

    private static StructNumberAttributes number(boolean hasFraction) {
        StructNumberAttributes number = new StructNumberAttributes();
        number.NUMBER_ATTR__CHAR_SET = UTF8;
        if (!hasFraction) return number;
        number.NUMBER_ATTR__PRESENT = 1;
        number.NUMBER_ATTR__DEC_SEP = ".";
        number.NUMBER_ATTR__DEC_SEP_LEN = 1;
        number.NUMBER_ATTR__DEC_SEP_FLAGS = 1;
        return number;
    }

    private static StructDateTimeAttributes date() {
        StructDateTimeAttributes date = new StructDateTimeAttributes();
        date.DATE_TIME_ATTR__CHAR_SET = UTF8;
        date.DATE_TIME_ATTR__DT_STRING = DATE;
        date.DATE_TIME_ATTR__DT_LEN = DATE.length;
        return date;
    }

    private static void check(SchemaType type, int done) throws SchemaException {
        if (done == 0) throw new SchemaException("The store refuses what the schema says of " + type.name);
    }
}
