package told.store;

public class MAdapterSettingsImpl extends shop.shelf.MAdapterSettingsImpl {}
