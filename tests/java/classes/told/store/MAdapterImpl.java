package told.store;

import com.korvane.skyloom.kyx.extDataHandler.jni.CoreEngineHandler;
import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MCard;
import com.korvane.skyloom.vrx.vrxpi.MConnection;
import told.Orders;

/** An adapter whose cards are documents: it tells the one that its command is, and keeps what it hears. */
public class MAdapterImpl extends MAdapter {
    private static final int HANDLE = 330, COMMAND_LINE = 318;
    private static String kept = "";

    public MAdapterImpl(MCard card, long reserved) {
        super(card, reserved);
    }

    public static String takeKept() {
        return kept;
    }

    @Override
    public int get(MConnection connection) {
        if (CoreEngineHandler.initiateInputTraversal("12345", null) != -1) return -1;
        return CoreEngineHandler.initiateInputTraversal(getTextProperty(HANDLE, 0), null);
    }

    public void traverseInput() {
        Orders.tell(getTextProperty(HANDLE, 0), getTextProperty(COMMAND_LINE, 0));
    }

    @Override
    public void put(MConnection connection) {
        Orders listener = new Orders(this, "");
        CoreEngineHandler.initiateOutputTraversal(getTextProperty(HANDLE, 0), listener);
        kept = listener.heard();
    }
}
