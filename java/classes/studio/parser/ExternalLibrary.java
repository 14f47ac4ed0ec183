package com.korvane.skyloom.vrx.parser;

import java.util.ArrayList;
import java.util.List;

/** A library whose functions rules may call. */
public class ExternalLibrary {
    public String name;
    public final List<ExternalFunction> functions = new ArrayList<>();

    public void SetExternalLibrary(String name) {
        this.name = name;
    }

    public void addExternalFunction(ExternalFunction function) {
        functions.add(function);
    }
}
