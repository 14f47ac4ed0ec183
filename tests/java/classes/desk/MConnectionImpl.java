package shop.desk;

import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MBase;
import com.korvane.skyloom.vrx.vrxpi.MConnection;

public class MConnectionImpl extends MConnection {
    public MConnectionImpl(long reserved) {
        super(reserved);
    }

    @Override
    public void connect(MAdapter adapter) {
        MAdapterImpl.log("connect " + (adapter instanceof MAdapterImpl));
    }

    @Override
    public void disconnect() {
        MAdapterImpl.log("disconnect");
    }

    @Override
    public void onNotify(int event, int value, MBase object) {
        MAdapterImpl.log("connection hears " + event);
    }
}
