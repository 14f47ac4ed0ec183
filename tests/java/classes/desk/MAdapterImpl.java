package shop.desk;

import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MAdapterCollection;
import com.korvane.skyloom.vrx.vrxpi.MBase;
import com.korvane.skyloom.vrx.vrxpi.MCard;
import com.korvane.skyloom.vrx.vrxpi.MConnection;
import com.korvane.skyloom.vrx.vrxpi.MException;
import com.korvane.skyloom.vrx.vrxpi.MMessage;
import com.korvane.skyloom.vrx.vrxpi.MMessageCollection;

/** Writes down what it is asked for. */
public class MAdapterImpl extends MAdapter {
    private static MAdapterImpl broken;
    private static final int CARD_NAME = 200, MESSAGES = 316, MAP_RUN_FAILED = -26;
    private static final StringBuilder heard = new StringBuilder();

    public MAdapterImpl(MCard card, long reserved) {
        super(card, reserved);
        log("made for " + card.getAdapterType());
        if (!card.getTextProperty(CARD_NAME, 0).equals("broken")) return;
        broken = this;
        throw new IllegalStateException("a leg is missing");
    }

    /** The code of what an adapter throws that could not be made. */
    public static int askBroken() {
        try {
            return broken.getType();
        } catch (MException failure) {
            return failure.getRC();
        }
    }

    static void log(String line) {
        heard.append(line).append('\n');
    }

    /** What was heard since the last call. */
    public static String takeLog() {
        String all = heard.toString();
        heard.setLength(0);
        return all;
    }

    @Override
    public int compareWatches(MAdapter other) {
        return other == this ? 1 : 0;
    }

    @Override
    public int compareResources(MAdapter other) {
        throw new IllegalStateException("not now");
    }

    @Override
    public void put(MConnection connection) {
        throw new MException("full", MAP_RUN_FAILED);
    }

    @Override
    public void beginTransaction(MConnection connection) {
        throw new MException("no code", 0);
    }

    @Override
    public void validateProperties() {
        log("validate");
    }

    @Override
    public int validateConnection(MConnection connection) {
        return connection instanceof MConnectionImpl ? 0 : -13;
    }

    @Override
    public int listen(MConnection connection) {
        MMessageCollection messages = (MMessageCollection) getQpiObjectProperty(MESSAGES, 0);
        messages.newMsg(new byte[] {1, 0, 2}, "Käse");
        messages.gotoFirst();
        MMessage message = messages.getNext();
        log("message " + message.getResourceID().length + message.getWildcard() + messages.getCount() + messages.isEnd());
        message.setResourceID(new byte[0], null);
        log(message.getResourceID().length + "<" + message.getWildcard() + ">" + messages.getIndex());
        messages.empty();
        return 0;
    }

    public static int combinedListen(MAdapterCollection adapters, MConnection connection) {
        StringBuilder types = new StringBuilder();
        adapters.gotoFirst();
        for (MAdapter adapter; (adapter = adapters.getNext()) != null;) types.append(adapter.getIntegerProperty(300, 0));
        log("listen for " + adapters.getCount() + ": " + types);
        return 2;
    }

    @Override
    public void onNotify(int event, int value, MBase object) {
        log("hears " + event + " " + value + " " + (object == null ? "nothing" : object == this ? "itself" : "other"));
    }
}
