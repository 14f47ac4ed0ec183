import com.korvane.skyloom.vrx.vrxpi.MMap;
import com.korvane.skyloom.vrx.vrxpi.MStream;
import java.util.List;

/** Runs the map of examples/orders over one order in memory after the other. Its argument is the compiled map. */
public class Orders {
    static final int STREAM = 31, ERROR_CODE = 0, ERROR_MSG = 1, CARD_IS_DONE = 2 + 8;

    public static void main(String[] arguments) {
        MMap.initializeAPI(null);
        MMap map = new MMap(arguments[0]);
        map.getInputCardObject(1).overrideAdapter(null, STREAM);
        map.getOutputCardObject(1).overrideAdapter(null, STREAM);
        MStream orders = map.getInputCardObject(1).getAdapter().getOutputStream();
        MStream invoices = map.getOutputCardObject(1).getAdapter().getInputStream();

        map.setStatusCallback((m, event, burst, card) -> System.out.println("card " + card + " is done"), CARD_IS_DONE);
        for (String order : List.of("A1,Smith & Sons,20240131,3,12.25\n", "A2,miller,20240301,12,9.99\n")) {
            orders.setSize(0); // else the order before would be mapped again
            orders.write(order);
            map.run();
            System.out.println(map.getTextProperty(ERROR_MSG, 0)); // also says why it failed
            if (map.getIntegerProperty(ERROR_CODE, 0) != 0) break; // what it has written by then is no result
            System.out.print(invoices.readString());
        }

        map.unload();
        MMap.terminateAPI();
    }
}
