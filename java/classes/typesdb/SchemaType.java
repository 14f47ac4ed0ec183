package com.korvane.skyloom.kyx.typeTree.impl;

import java.util.ArrayList;
import java.util.HashMap;
import java.util.HashSet;
import java.util.List;
import java.util.Locale;
import java.util.Map;
import java.util.Set;

/** A type of the tree that a schema becomes, before the store has it. */
final class SchemaType {
    /** What a type stands for in a document. */
    enum Kind {
        ROOT(256),
        DOCUMENT(257),
        ELEMENT(259),
        ATTRIBUTE(260),
        TEXT(261),
        COMPLEX_TYPE(262),
        SIMPLE_CONTENT(263),
        DECLARATION(270),
        ALL(290),
        CHOICE(291),
        SEQUENCE(292),
        ENCODING(294),
        ANY_ELEMENT(295);

        final int number;

        Kind(int number) {
            this.number = number;
        }
    }

    /** GROUP has parts, all others are items. */
    enum Content {
        GROUP,
        TEXT,
        INTEGER,
        DECIMAL,
        DATE
    }

    /** What documents say of it, as bits of the type's names. */
    static final int SIMPLE_CONTENT = 0x0002, WILDCARDS = 0x0004, MIXED = 0x0008, ABSTRACT = 0x0010, RECURSIVE = 0x0020;
    static final int CHOSEN_BY_TYPE = 0x0040, QUALIFIED = 0x0080, NILLABLE = 0x0100, NEVER_EMPTY = 0x4000;

    static final int UNBOUNDED = 0;

    record Part(SchemaType type, int minimum, int maximum) {}

    private static final int MAX_NAME = 120;
    /** Words that rules use otherwise. */
    private static final Set<String> RESERVED = Set.of("ANY", "NONE", "WHERE", "TRUE", "FALSE", "IN", "COMPONENT");

    final String name;
    final Kind kind;
    final Content content;
    /** Null of the root. */
    final SchemaType parent;

    /** The last one of what documents may hold there: a type of the schema, or namespaces. */
    String xmlName = "", nameSpace = "", schemaType = "";
    int flags;

    final List<SchemaType> subtypes = new ArrayList<>();
    final List<Part> parts = new ArrayList<>();
    /** As the store counts: 1 is the root. */
    int number;

    /** Of the subtypes, with the last number that was put behind each. */
    private final Map<String, Integer> names = new HashMap<>();
    private final Set<String> namesOfParts = new HashSet<>();

    private SchemaType(SchemaType parent, String name, Kind kind, Content content) {
        this.parent = parent;
        this.name = name;
        this.kind = kind;
        this.content = content;
    }

    static SchemaType root() {
        return new SchemaType(null, "XSD", Kind.ROOT, Content.GROUP);
    }

    /** A new subtype; when a subtype or a part has its name already, with the ending or a number behind it. */
    SchemaType add(String wanted, String ending, Kind kind, Content content) {
        String clean = clean(wanted), free = clean;
        if (knows(free)) free = clean + ending;
        while (knows(free)) free = clean + names.merge(clean, 1, Integer::sum);
        names.put(free, 1);
        SchemaType type = new SchemaType(this, free, kind, content);
        subtypes.add(type);
        return type;
    }

    boolean isGroup() {
        return content == Content.GROUP;
    }

    void addPart(int place, Part part) {
        parts.add(place, part);
        namesOfParts.add(part.type.name);
    }

    boolean has(SchemaType type) {
        return parts.stream().anyMatch(part -> part.type == type);
    }

    /** Whether a subtype or a part has this name. */
    boolean knows(String name) {
        return names.containsKey(name) || namesOfParts.contains(name);
    }

    /** XML allows characters in names that rules do not. */
    private static String clean(String name) {
        StringBuilder clean = new StringBuilder(name);
        clean.setLength(Math.min(clean.length(), MAX_NAME));
        for (int i = 0; i < clean.length(); i++) {
            char c = clean.charAt(i);
            if (c < 0x80 && !Character.isLetterOrDigit(c) && c != '_' && c != '.') clean.setCharAt(i, '#');
        }
        if (RESERVED.contains(name.toUpperCase(Locale.ROOT))) clean.append('#');
        return clean.toString();
    }
}
