package shop.desk;

/** Listens together with others. */
public class MAdapterSettingsImpl extends shop.shelf.MAdapterSettingsImpl {
    @Override
    public String getCommandMask() {
        return "-desk %";
    }

    @Override
    public int getCombinedListener() {
        return 1;
    }
}
