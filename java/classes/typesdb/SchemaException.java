package com.korvane.skyloom.kyx.typeTree.impl;

/** Why a schema does not become a type tree. */
final class SchemaException extends Exception {
    private static final long serialVersionUID = 1L;

    SchemaException(String message) {
        super(message);
    }

    /** People read it. */
    @Override
    public String toString() {
        return getMessage();
    }
}
