package shop.shelf;

import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MConnection;

public class MConnectionImpl extends MConnection {
    MAdapterImpl connected;

    public MConnectionImpl(long reserved) {
        super(reserved);
    }

    @Override
    public void connect(MAdapter adapter) {
        connected = (MAdapterImpl) adapter;
        connected.log("connect");
    }
}
