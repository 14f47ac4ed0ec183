package shop.shelf;

import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MCard;
import com.korvane.skyloom.vrx.vrxpi.MConnection;
import com.korvane.skyloom.vrx.vrxpi.MException;
import java.io.IOException;
import java.io.UncheckedIOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.StandardCopyOption;
import java.nio.file.StandardOpenOption;

/** Shelves are files beside the map, and the command names one. NAME.log tells what was done with it. */
public class MAdapterImpl extends MAdapter {
    private static final int MAP_NAME = 100, COMMAND_LINE = 318, ALL_DATA = 2, FILE_OPEN_FAILED = -14;

    public MAdapterImpl(MCard card, long reserved) {
        super(card, reserved);
    }

    private Path path(String ending) {
        Path map = Path.of(getCard().getMap().getTextProperty(MAP_NAME, 0));
        return map.resolveSibling(getTextProperty(COMMAND_LINE, 0) + ending);
    }

    void log(String line) {
        try {
            Files.writeString(path(".log"), line + "\n", StandardOpenOption.CREATE, StandardOpenOption.APPEND);
        } catch (IOException failure) {
            throw new UncheckedIOException(failure);
        }
    }

    @Override
    public int get(MConnection connection) {
        try {
            getOutputStream().write(Files.readAllBytes(path("")));
        } catch (IOException failure) {
            setTextProperty(1, 0, "There is no shelf " + getTextProperty(COMMAND_LINE, 0));
            throw new MException("There is no such shelf", FILE_OPEN_FAILED);
        }
        return ALL_DATA;
    }

    @Override
    public void put(MConnection connection) {
        try {
            Files.write(path(".open"), getInputStream().readString().getBytes("UTF-8"));
        } catch (IOException failure) {
            throw new UncheckedIOException(failure);
        }
    }

    @Override
    public void endTransaction(MConnection connection, int rollsBack) {
        log(rollsBack == 0 ? "commit" : "roll back");
        try {
            if (!Files.exists(path(".open"))) return;
            if (rollsBack == 0) Files.move(path(".open"), path(""), StandardCopyOption.REPLACE_EXISTING);
            else Files.delete(path(".open"));
        } catch (IOException failure) {
            throw new UncheckedIOException(failure);
        }
    }
}
