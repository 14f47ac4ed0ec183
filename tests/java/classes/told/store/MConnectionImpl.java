package told.store;

import com.korvane.skyloom.vrx.vrxpi.MConnection;

public class MConnectionImpl extends MConnection {
    public MConnectionImpl(long reserved) {
        super(reserved);
    }
}
