package shop.shelf;

/** Transactions are possible, bursts are not. */
public class MAdapterSettingsImpl {
    public String getCommandMask() {
        return "%";
    }

    public int getTransMode() {
        return 25;
    }

    public int getBurstType() {
        return 28;
    }

    public int getListener() {
        return 0;
    }

    public int getCombinedListener() {
        return 0;
    }

    public int getListenerBlocks() {
        return 0;
    }

    public int getListenerTrans() {
        return 0;
    }

    public int getRetries() {
        return 0;
    }

    public int getSourceManage() {
        return 0;
    }

    public int getSourceWarnings() {
        return 0;
    }

    public int getSourceScopes() {
        return 0;
    }

    public int getSourceOnSuccess() {
        return 0;
    }

    public int getSourceOnFailure() {
        return 0;
    }

    public int getDefSourceScope() {
        return 0;
    }

    public int getDefSourceOnSuccess() {
        return 0;
    }

    public int getDefSourceOnFailure() {
        return 0;
    }

    public int getTargetManage() {
        return 0;
    }

    public int getTargetWarnings() {
        return 0;
    }

    public int getTargetScopes() {
        return 0;
    }

    public int getTargetOnSuccess() {
        return 0;
    }

    public int getTargetOnFailure() {
        return 0;
    }

    public int getDefTargetScope() {
        return 0;
    }

    public int getDefTargetOnSuccess() {
        return 0;
    }

    public int getDefTargetOnFailure() {
        return 0;
    }
}
