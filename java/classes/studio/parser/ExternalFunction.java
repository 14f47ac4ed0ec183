package com.korvane.skyloom.vrx.parser;

/** A function that rules call as library->function(...). */
public class ExternalFunction {
    public String m_strFunctionName, m_strFunctionDescription;
}
