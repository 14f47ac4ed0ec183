package com.korvane.skyloom.vrx.qrmworks.qrmclient;

import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;

/** Plays the client of the appliance: notes the request beside the map that it names, and gives the code of its URL. */
public class QrmworksClient {
    private final String request;
    private final String told;
    private final int result;

    public QrmworksClient(String request, String url, int flags, int retries, int interval) {
        this.request = request;
        told = request + "\n" + url + " " + flags + " " + retries + " " + interval;
        result = Integer.parseInt(url.substring(url.lastIndexOf(':') + 1));
    }

    public int deployAndRun() throws IOException {
        String map = request.substring(request.indexOf('*', 2) + 1, request.indexOf('|'));
        Files.writeString(Path.of(map + ".request"), told);
        return result == 8 ? -8 : result;
    }
}
