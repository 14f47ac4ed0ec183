package com.korvane.skyloom.kyx.extDataHandler;

/**
 * One element, attribute or piece of text of a document that a handler hears. The same object is filled again for the
 * next event.
 */
public class KyxItemInformation {
    private boolean isComplex, isAttribute;
    private byte dataType;
    private int iteration, level, codePage;
    private String typeName, typeUri, typePrefix;

    /** It has parts. */
    public boolean getIsComplex() {
        return isComplex;
    }

    public void setIsComplex(boolean isComplex) {
        this.isComplex = isComplex;
    }

    public boolean getIsAttribute() {
        return isAttribute;
    }

    public void setIsAttribute(boolean isAttribute) {
        this.isAttribute = isAttribute;
    }

    /** 2 to 5 and 8 to 11 are texts in the character set of the code page. */
    public byte getDataType() {
        return dataType;
    }

    public void setDataType(byte dataType) {
        this.dataType = dataType;
    }

    /** Which occurrence in the element around it, from 1. */
    public int getIteration() {
        return iteration;
    }

    public void setIteration(int iteration) {
        this.iteration = iteration;
    }

    /** How deep it lies, from 1. */
    public int getLevel() {
        return level;
    }

    public void setLevel(int level) {
        this.level = level;
    }

    public int getCodePage() {
        return codePage;
    }

    public void setCodePage(int codePage) {
        this.codePage = codePage;
    }

    public String getTypeName() {
        return typeName;
    }

    public void setTypeName(String typeName) {
        this.typeName = typeName;
    }

    /** The namespace, or null. */
    public String getTypeUri() {
        return typeUri;
    }

    public void setTypeUri(String typeUri) {
        this.typeUri = typeUri;
    }

    public String getTypePrefix() {
        return typePrefix;
    }

    public void setTypePrefix(String typePrefix) {
        this.typePrefix = typePrefix;
    }
}
